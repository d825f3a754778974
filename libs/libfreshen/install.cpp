// Verifying a package, unpacking it and recording it.
#include "kxapp/files.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QScopeGuard>
#include <QTemporaryDir>
#include <cstdio>

using namespace freshen;
namespace fs = std::filesystem;

namespace {

// These are the values of the progress bar.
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

// Unpacks an archive in place of what lies at `replaced`, which is put back when that fails.
bool extractInPlaceOf(const fs::path& replaced, const std::string& archive, const fs::path& directory)
{
    std::error_code error;
    std::optional<QTemporaryDir> shelf;
    fs::path old_copy;
    if (fs::exists(replaced, error)) {
        shelf.emplace(QString::fromStdString(replaced.parent_path() / ".replaced-XXXXXX"));
        if (!shelf->isValid()) return false;
        old_copy = shelf->path().toStdString() / replaced.filename();
        fs::rename(replaced, old_copy, error);
        if (error) return false;
    }
    if (paxFile::extract(archive, directory) == 0) return true;
    if (!replaced.empty()) fs::remove_all(replaced, error);
    if (shelf) {
        fs::rename(old_copy, replaced, error);
        shelf->setAutoRemove(!error);
    }
    return false;
}

bool succeedsBesideEventLoop(const std::function<bool()>& work)
{
    bool succeeded = false;
    runBesideEventLoop([&] { succeeded = work(); });
    return succeeded;
}

}  // namespace

int Freshen::install(const QDomNode& update, const QString& package, const QString& target)
{
    if (productRoot().isNull()) {
        std::fputs("could not find productinfo node\n", stderr);
        return setError(UNKNOWN_PRODUCT);
    }
    const int result = updateDeprecated(update) ? OK : unpack(update, package, target);
    delete progress_;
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
    const QString basepath = update.toElement().attribute("basepath");
    const QString extra = isDownloadExtras(update) ? update.toElement().attribute("id") : QString();
    const std::optional<fs::path> directory = pathInside(target.isEmpty() ? productDir() : target, basepath);
    const std::optional<fs::path> replaced = extra.isEmpty() ? fs::path() : pathInside(productDir(), extra);
    if (!directory || !replaced || replaced == pathInside(productDir(), {})) {
        std::fprintf(stderr, "the paths of %s lead out of the product directory\n", qUtf8Printable(package));
        return NOT_EXTRACTED;
    }

    beginProgress({}, LAST_STEP);
    // False: the user has cancelled.
    const auto begin = [&](STEP step, const QString& label) {
        if (progress_->wasCanceled()) return false;
        progress_->setLabelText("    " + label + ' ' + softwareUpdateName(update));
        progress_->setValue(step);
        return true;
    };
    begin(CHECK_DIGEST, tr("Verifying"));
    const QString expected = softwareUpdateSHA256(update), digest = digestOf(package);
    if (expected.isEmpty() || digest != expected) {
        std::fprintf(stderr, "sha256 mismatch expected %s, got %s\n", qUtf8Printable(expected), qUtf8Printable(digest));
        return WRONG_DIGEST;
    }

    const std::string original = package.toStdString();
    const bool compressed = gzipFile::isGzipFile(original);
    const std::string archive = compressed ? KXFileInfo::scratchfile() : original;
    const auto remove_scratch = qScopeGuard([&] {
        if (compressed) std::remove(archive.c_str());
    });
    if (compressed) {
        if (!begin(DECOMPRESS, tr("Decompressing"))) return CANCELLED;
        if (!succeedsBesideEventLoop([&] { return gzipFile::unzipFile(archive, original) == 0; }))
            return NOT_DECOMPRESSED;
    }

    if (!begin(CHECK_ARCHIVE, tr("Verifying"))) return CANCELLED;
    if (!succeedsBesideEventLoop([&] { return paxFile::verify(archive) == 0; })) {
        std::fprintf(stderr, "file %s could not be verified\n", archive.c_str());
        return DAMAGED_ARCHIVE;
    }

    if (!begin(EXTRACT, tr("Installing"))) return CANCELLED;
    progress_->setCancelButton(nullptr);
    if (succeedsBesideEventLoop([&] { return extractInPlaceOf(*replaced, archive, *directory); })) return OK;
    std::fprintf(stderr, "could not extract archive %s into %s\n", archive.c_str(), directory->c_str());
    return NOT_EXTRACTED;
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
