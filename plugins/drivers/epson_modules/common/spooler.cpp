/*
 * Takes the data stream from a module's callback and passes it through the write-behind buffer to
 * a file that is opened with the first piece. Both callbacks end in Write, and a failure is
 * remembered until Close reports it.
 */
#include "plugins/drivers/epson_modules/common/spooler.h"

#include "kxlib/threads/guarded.h"

namespace epson_modules {

int CFileSpooler::CallBackFileWriter(void* user, signed char* data, int length)
{
    // A negative length is refused before the cast, which would turn it into a huge one.
    return length >= 0 && CallBackFileWriter(user, reinterpret_cast<char*>(data), unsigned(length));
}

bool CFileSpooler::CallBackFileWriter(void* user, char* data, unsigned length)
{
    auto* const spooler = static_cast<CFileSpooler*>(user);
    if (!spooler || spooler->failed_) return false;
    // No exception may pass through the module's code.
    spooler->failed_ = !guarded(false, [&] { return spooler->Write({data, length}); });
    return !spooler->failed_;
}

bool CFileSpooler::Write(std::string_view piece)
{
    if (!file_) file_ = KX_fopen(path_, "w");
    if (!file_) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to open file %s for writing", path_.c_str());
        return false;
    }
    writer_.bytes().append(piece);
    return writer_.passOn(file_.get()) == 0;
}

int CFileSpooler::Close()
{
    if (file_) {
        // The buffered rest has to reach the file before it is closed.
        if (writer_.finish(file_.get()) != 0) failed_ = true;
        if (KX_fclose(file_) != 0) failed_ = true;
    }
    return failed_ ? -1 : 0;
}

}  // namespace epson_modules
