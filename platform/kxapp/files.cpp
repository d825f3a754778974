/*
 * Names scratch files, lists and measures directories, and computes SHA-256 digests. KXDir::size
 * and Calc::sha256sumPath share one recursive walk over regular files, which is built on
 * KXDir::entrylist. File system errors are taken as error codes and end in a shorter list, a
 * skipped file or an empty text.
 */
#include "kxapp/files.h"

#include "kxlib/files/files.h"
#include "kxlib/system/crypto.h"

#include <QCryptographicHash>
#include <QFile>
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <map>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// At exit the directory goes only when it is empty: what is left belongs to a program that we started.
struct SCRATCHDIRECTORY {
    SCRATCHDIRECTORY()
    {
        // mkdtemp writes the chosen letters over the X's in `path`. An empty path tells
        // scratchfile() of the failure.
        if (!::mkdtemp(path.data())) path.clear();
    }
    ~SCRATCHDIRECTORY() { ::rmdir(path.c_str()); }

    std::string path = getOSTempDirectory() + "/orvane-XXXXXX";
    std::atomic<unsigned> names_given = 0;
};

// Links to directories are not followed.
template <class Visit> void forEachFileBelow(const std::string& directory, const Visit& visit)
{
    std::error_code error;
    for (const fs::directory_entry& entry : KXDir::entrylist(directory)) {
        // symlink_status describes the link itself, so a link to a folder above can't make the
        // walk endless. Links to files are passed over too.
        const fs::file_status status = entry.symlink_status(error);
        if (fs::is_directory(status)) forEachFileBelow(entry.path(), visit);
        else if (fs::is_regular_file(status)) visit(entry);
    }
}

}  // namespace

std::string KXFileInfo::scratchfile()
{
    static SCRATCHDIRECTORY directory;
    // The counter is atomic, so that threads calling at once get different names.
    return directory.path.empty() ? "" : directory.path + '/' + std::to_string(++directory.names_given);
}

std::vector<fs::directory_entry> KXDir::entrylist(const std::string& directory)
{
    std::vector<fs::directory_entry> entries;
    std::error_code error;
    for (fs::directory_iterator entry(directory, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(*entry);
    std::ranges::sort(entries);
    return entries;
}

std::int64_t KXDir::size(const std::string& directory)
{
    std::int64_t bytes = 0;
    forEachFileBelow(directory, [&](const fs::directory_entry& file) {
        std::error_code error;
        const std::uintmax_t size = file.file_size(error);
        if (!error) bytes += static_cast<std::int64_t>(size);
    });
    return bytes;
}

std::string KXDir::findProgramLibResourceDirectory(const std::string& name)
{
    std::error_code error;
    const fs::path program = fs::read_symlink("/proc/self/exe", error);
    // The first root is two levels above the program: /opt/x/bin/app gives /opt/x. It is empty if
    // the link can't be read, and is then skipped.
    for (const fs::path& root : {program.parent_path().parent_path(), fs::current_path(error)})
        if (!root.empty() && fs::is_directory(root / name, error)) return (root / name).string();
    return {};
}

std::string KXDir::shortDigest(const std::string& directory)
{
    std::error_code error;
    // canonical resolves links, "." and "..", but only for a path that exists; otherwise the name
    // is hashed as given.
    const fs::path canonical = fs::canonical(directory.empty() ? "." : directory, error);
    return sha256Hex(error ? directory : canonical.string()).substr(0, 8);
}

std::string Calc::sha256sumFile(const std::string& path, const GOON& go_on)
{
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly)) return {};
    QCryptographicHash digest(QCryptographicHash::Sha256);
    std::vector<char> block(1 << 18);
    // read gives 0 at the end and -1 on an error, which also enters the loop and is caught there.
    while (const qint64 length = file.read(block.data(), static_cast<qint64>(block.size()))) {
        if (length < 0 || (go_on && !go_on())) return {};
        digest.addData(block.data(), static_cast<int>(length));
    }
    return digest.result().toHex().toStdString();
}

std::string Calc::sha256sumPath(const std::string& path, const GOON& go_on)
{
    std::error_code error;
    if (!fs::is_directory(path, error)) return sha256sumFile(path, go_on);
    // The map puts the paths in byte order, which the walk doesn't: it visits "a/c" before "a-b",
    // yet '-' sorts before '/'.
    std::map<std::string, std::string> digests;
    forEachFileBelow(path, [&](const fs::directory_entry& file) {
        digests[file.path().lexically_relative(path)] = sha256sumFile(file.path(), go_on);
    });
    // A file stopped midway leaves an empty digest in the map, so the list must not be hashed
    // then.
    if (go_on && !go_on()) return {};
    std::string list;
    for (const auto& [name, digest] : digests) list += name + '\0' + digest + '\n';
    return sha256Hex(list);
}
