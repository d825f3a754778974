#pragma once
// Streams keep their first write error until the close, so print files are written without looking at each call:
// KX_fclose tells the truth at the end, and a page whose file it refuses has failed.

#include <cstdio>
#include <memory>
#include <string>

struct KXCLOSEFILE {
    std::unique_ptr<char[]> buffer;  // the stream's own, when it has a large one
    void operator()(FILE* file) const { std::fclose(file); }
};
using KXFILE = std::unique_ptr<FILE, KXCLOSEFILE>;           // closes on every way out
KXFILE KX_fopen(const std::string& path, const char* mode);  // close-on-exec, 1 MiB buffer for writing
int KX_fclose(KXFILE& file);  // 0 only when every byte was written: flush, error flag, close
bool KXWriteAll(int file, const char* bytes, std::size_t size);         // into a descriptor; false: errno tells why
KXFILE OpenSpoolFile(const std::string& extension, std::string& path);  // new file in the spool directory
bool GetLineLevel2(FILE* file, std::string& line);                      // LF, CR LF and CR end a line; false at the end

class KXREPLACEFILE {  // written beside the target, renamed by commit; else removed
public:
    explicit KXREPLACEFILE(const std::string& path);
    ~KXREPLACEFILE();
    KXREPLACEFILE(const KXREPLACEFILE&) = delete;
    FILE* stream() { return file_.get(); }  // null: can't be made
    int commit();

private:
    std::string path_;
    KXFILE file_;
};
