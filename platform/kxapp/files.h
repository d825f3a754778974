#pragma once
// Files, archives and digests. An int is 0 or -1.

#include "kxlib/files/unique_fd.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

struct archive;

// Long work asks this before each block. False ends the work with -1 or an empty text, and nothing is logged.
using GOON = std::function<bool()>;

namespace KXFileInfo {
// A new name in a private directory of this process; the caller makes a file or a directory of it. Empty on failure.
std::string scratchfile();
}  // namespace KXFileInfo

namespace KXDir {
std::vector<std::filesystem::directory_entry> entrylist(const std::string& directory);  // by name
std::int64_t size(const std::string& directory);  // bytes of all files below; links are not followed
// "<installation>/<name>", found from the program's own path, else from the working directory; empty when missing.
std::string findProgramLibResourceDirectory(const std::string& name);
// Eight hexadecimal digits that tell directories apart, the same for every way to name one.
std::string shortDigest(const std::string& directory);
}  // namespace KXDir

// An archive in the POSIX interchange format. Failures are logged.
class paxFile {
public:
    int openForWrite(const std::string& archive);  // mode 0600
    // Adds a file or a tree under its relative path. For a link it stores what the link leads to.
    int add(const std::string& path, const GOON& go_on = {});
    int finish();  // the only proof that all is on disk

    // These two read a compressed archive too.
    static int verify(const std::string& archive, const GOON& go_on = {});  // 0: complete, readable to its end
    // Replaces files of the same names. Nothing is written if the archive is incomplete, or holds absolute names, "..",
    // links that lead out, devices or pipes. Links to folders that are in the directory already are followed. With
    // `onlyBelow`, entries outside those paths are passed over, and an archive with nothing else fails.
    static int extract(const std::string& archive, const std::string& directory,
                       const std::vector<std::string>& onlyBelow = {}, const GOON& go_on = {});

private:
    int addTree(const std::filesystem::path& path, std::vector<std::filesystem::path> above, const GOON& go_on);

    UniqueFd file_;
    std::shared_ptr<archive> writer_;
};

// A failure leaves no destination file.
namespace gzipFile {
bool isGzipFile(const std::string& path);  // by its first two bytes
// The destination has mode 0600 and is on disk when the call returns.
int zipFile(const std::string& destination, const std::string& source, const GOON& go_on = {});
int unzipFile(const std::string& destination, const std::string& source);  // -1 for a cut source
}  // namespace gzipFile

namespace Calc {
// Lower-case hexadecimal digits; empty when the file is unreadable.
std::string sha256sumFile(const std::string& path, const GOON& go_on = {});
// A file as above; for a tree the digest over "relative path NUL digest LF" of its files, in byte order of the paths.
std::string sha256sumPath(const std::string& path, const GOON& go_on = {});
}  // namespace Calc
