// Verifying a package, unpacking it and recording it.
#include "kxapp/files.h"
#include "kxlib/files/files.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"
#include "libs/libovserver/server_lock.h"

#include <QScopeGuard>
#include <QTemporaryDir>
#include <cstdio>

using namespace freshen;
namespace fs = std::filesystem;

namespace {

// The progress bar shows these values.
enum STEP { CHECK_DIGEST = 1, DECOMPRESS, CHECK_ARCHIVE, EXTRACT, LAST_STEP = 7 };

// The path that a catalog names below a directory; nothing if it leads out of it, also by way of a link.
std::optional<fs::path> pathInside(const QString& directory, const QString& named)
{
    const fs::path relative = named.toStdString();
    if (relative.is_absolute() || std::ranges::find(relative, "..") != relative.end()) return std::nullopt;
    std::error_code error;
    const fs::path root = fs::weakly_canonical(fs::absolute(directory.toStdString(), error) / "", error);
    if (error) return std::nullopt;
    const fs::path path = fs::weakly_canonical(root / relative, error);
    const fs::path way = path.lexically_relative(root);
    if (error || way.empty() || *way.begin() == "..") return std::nullopt;
    return path.has_filename() ? path : path.parent_path();
}

// Where an extra lies; nothing if that is outside the product directory. An extra that is a link is the link itself,
// not what it leads to.
std::optional<fs::path> placeOfExtra(const QString& product_directory, const QString& id)
{
    fs::path relative = id.toStdString();
    if (!relative.has_filename()) relative = relative.parent_path();
    if (!isPlainFileName(relative.filename().string())) return std::nullopt;
    const std::optional<fs::path> parent =
        pathInside(product_directory, QString::fromStdString(relative.parent_path()));
    if (!parent) return std::nullopt;
    return *parent / relative.filename();
}

bool isPresent(const fs::path& path)
{
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

// Moves the old copy of an extra aside while `extract` brings the new one, and puts it back when that fails.
bool replaceExtra(const fs::path& extra, const std::function<bool()>& extract)
{
    std::error_code error;
    fs::create_directories(extra.parent_path(), error);
    QTemporaryDir aside(QString::fromStdString(extra.parent_path() / ".replaced-XXXXXX"));
    if (!aside.isValid()) return false;
    const fs::path old_copy = aside.path().toStdString() / extra.filename();
    if (isPresent(extra)) fs::rename(extra, old_copy, error);
    if (error) return false;

    if (extract()) return true;
    fs::remove_all(extra, error);
    if (isPresent(old_copy)) fs::rename(old_copy, extra, error);
    aside.setAutoRemove(!isPresent(old_copy));
    return false;
}

// A package file of that name and digest.
struct PACKAGE {
    QString name, file, digest;
};

// Leaves the package's uncompressed archive at the scratch path `archive`. Others can write to the cache, so the
// digest is taken from a private copy, and only that copy is used afterwards.
int makeVerifiedArchive(TASK& task, const PACKAGE& package, const std::string& archive)
{
    const std::string original = package.file.toStdString(), copy = KXFileInfo::scratchfile();
    const auto remove_copy = qScopeGuard([&] { std::remove(copy.c_str()); });
    std::error_code error;

    if (!task.beginStep(Freshen::tr("Verifying") + ' ' + package.name, CHECK_DIGEST)) return CANCELLED;
    if (!fs::copy_file(original, copy, error) && QFile::exists(package.file)) {
        std::fprintf(stderr, "could not copy %s to %s: %s\n", original.c_str(), copy.c_str(), error.message().c_str());
        return NOT_STORED;
    }
    const std::string expected = package.digest.toStdString(), digest = Calc::sha256sumFile(copy);
    if (expected.empty() || digest != expected) {
        std::fprintf(stderr, "sha256 mismatch expected %s, got %s\n", expected.c_str(), digest.c_str());
        return WRONG_DIGEST;
    }

    if (gzipFile::isGzipFile(copy)) {
        if (!task.beginStep(Freshen::tr("Decompressing") + ' ' + package.name, DECOMPRESS)) return CANCELLED;
        if (gzipFile::unzipFile(archive, copy) != 0) return NOT_DECOMPRESSED;
    } else if (std::rename(copy.c_str(), archive.c_str()) != 0) return NOT_STORED;

    if (!task.beginStep(Freshen::tr("Verifying") + ' ' + package.name, CHECK_ARCHIVE)) return CANCELLED;
    if (paxFile::verify(archive) == 0) return OK;
    std::fprintf(stderr, "file %s could not be verified\n", original.c_str());
    return DAMAGED_ARCHIVE;
}

}  // namespace

int Freshen::install(const QDomNode& update, const QString& package, const QString& target)
{
    if (productRoot().isNull()) {
        std::fputs("could not find productinfo node\n", stderr);
        return setError(UNKNOWN_PRODUCT);
    }
    const int result = updateDeprecated(update) ? OK : unpack(update, package, target);
    setError(result == CANCELLED ? OK : result);
    if (result != OK) return result;
    record(update);
    return updateProductXmlFile();
}

int Freshen::unpack(const QDomNode& update, const QString& package, const QString& target)
{
    if (productDir().isEmpty()) {
        std::fputs("Could not determine product directory\n", stderr);
        return UNKNOWN_PRODUCT;
    }
    const QString basepath = update.toElement().attribute("basepath"), id = update.toElement().attribute("id");
    const bool replaces_extra = isDownloadExtras(update) && !id.isEmpty();
    const std::optional<fs::path> directory = pathInside(target.isEmpty() ? productDir() : target, basepath);
    const std::optional<fs::path> extra = replaces_extra ? placeOfExtra(productDir(), id) : std::nullopt;
    if (!directory || (replaces_extra && !extra)) {
        std::fprintf(stderr, "the paths of %s lead out of the product directory\n", qUtf8Printable(package));
        return NOT_EXTRACTED;
    }

    const PACKAGE source{softwareUpdateName(update), package, softwareUpdateSHA256(update)};
    // An archive that lacks the extra that it is meant for must not cost the old copy.
    const bool must_bring_extra = extra && target.isEmpty();
    int result = CANCELLED;
    const auto work = [&](TASK& task) {
        const std::string archive = KXFileInfo::scratchfile();
        const auto remove_archive = qScopeGuard([&] { std::remove(archive.c_str()); });
        const int verified = makeVerifiedArchive(task, source, archive);
        if (verified == OK && !task.beginStep(tr("Installing") + ' ' + source.name, EXTRACT, true)) return;
        result = verified;
        if (result != OK) return;
        const auto extract = [&] {
            return paxFile::extract(archive, *directory) == 0 && (!must_bring_extra || isPresent(*extra));
        };
        // A server that starts meanwhile would run with old and new files. Additional software is in use only while
        // something is printed with it.
        SERVERLOCK server(productDir().toStdString());
        const bool server_runs = !extra && target.isEmpty() && server.take() == SERVERLOCK::HELD;
        const bool extracted = !server_runs && (extra ? replaceExtra(*extra, extract) : extract());
        server.removeFile();
        if (extracted) return;
        std::fprintf(stderr, "could not extract archive %s into %s\n", qUtf8Printable(package), directory->c_str());
        result = NOT_EXTRACTED;
    };
    runAndWait(showProgress({}, LAST_STEP), work);
    return result;
}

void Freshen::record(QDomNode update)
{
    catchUpWithProductFile();
    const bool extra = isDownloadExtras(update);
    if (extra) detach(findDownloadExtras(update.toElement().attribute("id")));
    detach(update.firstChildElement("installdate"));
    appendTextElement(update, "installdate", QString::number(timing_.clock()));
    recordList(extra ? "installed_extras" : "installed_updates").appendChild(product_.importNode(update, true));
    product_changed_ = true;
}
