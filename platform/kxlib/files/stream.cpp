/*
 * Builds stdio streams that remember why a write failed, and files that replace their target only
 * when complete. Write-only modes get a stream whose output passes through KXWriteAll, where the
 * error number is noted; reading and mixed modes use plain fopen. KXREPLACEFILE writes to a
 * ".part" file, and its commit closes, syncs and renames in that order, so a failure at any step
 * leaves the target as it was.
 */
#include "kxlib/files/stream.h"

#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/log/step.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>

namespace {

// The stream of a file that is only written. stdio keeps no more of a failed write than that there was one; this one
// notes its error number. Its cookie is the descriptor.
int descriptor(void* cookie) { return static_cast<int>(reinterpret_cast<std::intptr_t>(cookie)); }

ssize_t writeToFile(void* cookie, const char* bytes, std::size_t size)
{
    // A stream of this kind expects 0 for a failed write, not a negative number.
    return KXWriteAll(descriptor(cookie), bytes, size) ? static_cast<ssize_t>(size) : 0;
}

int seekInFile(void* cookie, off64_t* place, int from)
{
    *place = ::lseek(descriptor(cookie), *place, from);
    return *place < 0 ? -1 : 0;
}

// Some file systems store a new name before the content. A power cut in between would leave an empty file.
bool isStored(const std::string& path)
{
    // The stream is closed by now, but a sync through a new descriptor covers the file's data
    // whichever descriptor wrote it.
    const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    return file && (::fdatasync(file.get()) == 0 || errno == EINVAL);  // some have nothing to sync
}

int closeFile(void* cookie) { return ::close(descriptor(cookie)); }

FILE* openToWrite(const std::string& path, bool append)
{
    UniqueFd file(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | (append ? O_APPEND : O_TRUNC), 0666));
    if (!file) {
        KXNoteWriteError(errno);
        return nullptr;
    }
    FILE* const stream = ::fopencookie(reinterpret_cast<void*>(std::intptr_t{file.get()}), append ? "a" : "w",
                                       {.read = nullptr, .write = writeToFile, .seek = seekInFile, .close = closeFile});
    // The stream closes the descriptor from now on. Without a stream, UniqueFd still owns it and
    // closes it.
    if (stream) static_cast<void>(file.release());
    return stream;
}

}  // namespace

bool KXWriteAll(int file, const char* bytes, std::size_t size)
{
    while (size > 0) {
        // May take only a part of the bytes; the loop goes on with the rest. A signal before the
        // first byte is no failure.
        const ssize_t written = ::write(file, bytes, size);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) {
            KXNoteWriteError(errno);
            return false;
        }
        bytes += written;
        size -= static_cast<std::size_t>(written);
    }
    return true;
}

KXFILE KX_fopen(const std::string& path, const char* mode)
{
    // "w" and "a" qualify, while "r", "r+" and "w+" also read, which the write-only stream can't.
    const bool only_written = mode[0] != 'r' && std::string_view(mode).find('+') == std::string_view::npos;
    KXFILE file(only_written ? openToWrite(path, mode[0] == 'a')
                             : std::fopen(path.c_str(), (std::string(mode) + 'e').c_str()));
    if (file && mode[0] != 'r') {
        constexpr std::size_t size = 1 << 20;
        // Kept in the deleter, because stdio uses the buffer until fclose has returned. Plain new
        // leaves the 1 MiB unfilled, where make_unique would zero it.
        file.get_deleter().buffer.reset(new char[size]);
        std::setvbuf(file.get(), file.get_deleter().buffer.get(), _IOFBF, size);
    }
    return file;
}

int KX_fclose(KXFILE& file)
{
    if (!file) return -1;
    // The flush brings out late errors, the flag those of earlier writes. The close below comes
    // first in its condition so that it happens even after a failure.
    const bool failed = std::fflush(file.get()) != 0 || std::ferror(file.get());
    return std::fclose(file.release()) != 0 || failed ? -1 : 0;
}

KXFILE OpenSpoolFile(const std::string& extension, std::string& path)
{
    path = GetScratchFile(KXGetVariables()->spool_dir + "/spool", extension);
    if (path.empty()) return nullptr;
    KXFILE file = KX_fopen(path, "wb");
    if (!file) KXLOG(LOG_LEVEL_ERROR, "Cannot open spool file %s: %s", path.c_str(), std::strerror(errno));
    return file;
}

bool GetLineLevel2(FILE* file, std::string& line)
{
    line.clear();
    int c;
    while ((c = getc_unlocked(file)) != EOF && c != '\n' && c != '\r') line.push_back(static_cast<char>(c));
    // Looks one byte ahead: an LF belongs to this line end, anything else goes back for the next
    // line. Putting back EOF does nothing.
    if (c == '\r')
        if (const int next = getc_unlocked(file); next != '\n') std::ungetc(next, file);
    // A last line without an ending still counts; the call after it returns false.
    return c != EOF || !line.empty();
}

KXREPLACEFILE::KXREPLACEFILE(const std::string& path) : path_(path), file_(KX_fopen(path + ".part", "wb"))
{
    if (!file_) KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", path.c_str(), std::strerror(errno));
    else ::chmod((path + ".part").c_str(), 0660);
}

KXREPLACEFILE::~KXREPLACEFILE()
{
    // Empty after any commit too, as KX_fclose releases the stream, so a renamed file is not
    // touched again.
    if (!file_) return;
    file_.reset();
    ::unlink((path_ + ".part").c_str());
}

int KXREPLACEFILE::commit()
{
    if (!file_) return -1;
    const std::string beside = path_ + ".part";
    if (KX_fclose(file_) == 0 && isStored(beside) && std::rename(beside.c_str(), path_.c_str()) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", path_.c_str(), std::strerror(errno));
    ::unlink(beside.c_str());
    return -1;
}
