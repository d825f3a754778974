#pragma once
// Files, archives and digests. An int is 0 or -1.

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace KXFileInfo {
std::string scratchfile();
}
namespace KXDir {
std::vector<std::filesystem::directory_entry> entrylist(const std::string& directory);  // by name
std::int64_t size(const std::string& directory);  // bytes of all files below; links are not followed
// "<installation>/<name>", found from the program's own path, else from the working directory; empty when missing.
std::string findProgramLibResourceDirectory(const std::string& name);
}  // namespace KXDir
class paxFile {
public:
    int openForWrite(const std::string& archive);   // mode 0600
    int add(const std::string& path);               // file or tree under its relative path
    int finish();                                   // the only proof that all is on disk
    static int verify(const std::string& archive);  // 0: complete, readable to its end
    static int extract(const std::string& archive, const std::string& directory,
                       const std::vector<std::string>& onlyBelow = {});
};
namespace gzipFile {
bool isGzipFile(const std::string& path);  // by its first two bytes
int zipFile(const std::string& destination, const std::string& source);
int unzipFile(const std::string& destination, const std::string& source);  // -1 for a cut source
}  // namespace gzipFile
namespace Calc {
std::string sha256sumFile(const std::string& path);  // lower-case hex; empty when unreadable
// file as above; tree: digest over "path NUL digest LF", paths in byte order
std::string sha256sumPath(const std::string& path);
}  // namespace Calc
