#pragma once
// A module writes the printer's data stream itself and hands it to a callback, in pieces of any size.

#include "plugins/drivers/common/print_file.h"

#include "kxlib/files/stream.h"

#include <string>
#include <string_view>

namespace epson_modules {

// The other end of that callback, for one page and one thread at a time. The file is made or emptied with the first
// piece and written on another core, so a full disk shows some pieces later, or in Close. The file is never removed
// here. The spooler must outlive the module's job.
class CFileSpooler {
public:
    explicit CFileSpooler(std::string path) : path_(std::move(path)) {}

    // The callbacks of the HTM2 modules and of the E-modules. `user` is the spooler, or null. They answer 1 or true
    // when the bytes were taken.
    static int CallBackFileWriter(void* user, signed char* data, int length);
    static bool CallBackFileWriter(void* user, char* data, unsigned length);

    // The result is 0 when every piece is in the file, else -1: also when the module has passed over a refusal.
    [[nodiscard]] int Close();

    // Refuses all further pieces, so that a module doesn't write out the rest of a page that nobody wants.
    void Abandon() { failed_ = true; }

private:
    bool Write(std::string_view piece);

    std::string path_;
    KXFILE file_;
    bool failed_ = false;
    WRITEBEHIND writer_;  // last: it ends before the file
};

}  // namespace epson_modules
