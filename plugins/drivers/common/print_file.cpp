/*
 * Writes print data and turns failures into a logged -1. WRITEBEHIND fills one buffer while a task
 * writes the other; waiting for that task is what makes the buffers and the result safe to touch.
 */
#include "plugins/drivers/common/print_file.h"

#include "kxlib/files/stream.h"

namespace {

int resultOf(bool written)
{
    if (!written) KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    return written ? 0 : -1;
}

int writePrintData(FILE* file, std::string_view bytes)
{
    return resultOf(std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size());
}

}  // namespace

int checkPrintFile(FILE* file) { return resultOf(std::fflush(file) == 0 && !std::ferror(file)); }

int WRITEBEHIND::passOn(FILE* file)
{
    constexpr std::size_t enough = 2 << 20;
    if (collected_.size() < enough) return 0;
    // Has to come before reading `result_` and swapping, as the running task uses `result_` and
    // `passed_`. After a failure nothing more is handed over.
    writing_.wait();
    if (result_ != 0) return result_;
    passed_.swap(collected_);
    collected_.clear();
    writing_.run([this, file] { result_ = writePrintData(file, passed_); });
    return 0;
}

int WRITEBEHIND::finish(FILE* file)
{
    writing_.wait();
    // The rest, below 2 MiB or not, is written on the calling thread.
    if (result_ == 0) result_ = writePrintData(file, collected_);
    return result_ == 0 ? checkPrintFile(file) : -1;
}

int writeMaintenanceFile(const std::string& path, std::string_view bytes, const char* failure)
{
    KXFILE file = KX_fopen(path, "wb");
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "%s", failure);
        return -1;
    }
    std::fwrite(bytes.data(), 1, bytes.size(), file.get());
    return resultOf(KX_fclose(file) == 0);
}
