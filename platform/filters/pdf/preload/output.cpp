// Ghostscript's way to the server: the output "%pipe%..." is standard output itself, without a shell and a program in
// between.

#include "replaced.h"

#include "filters/common/limits.h"
#include "kxlib/files/full_disk.h"
#include "kxlib/system/decoder.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>

namespace {

[[gnu::constructor]] void limitGhostscript() { keepToLimits(); }

constexpr std::size_t PIECE = 128 << 10, LARGEST_PIPE = 1 << 20;

// The pipe is lent our memory instead of taking its own for each byte, which costs both ends more than the drawing of a
// plain page. The ring is larger than the pipe, so a place has been read before its turn comes again.
ssize_t lend(void*, const char* bytes, std::size_t count)
{
    alignas(4096) static char ring[LARGEST_PIPE + 2 * PIECE];
    static std::size_t at = 0;
    restartTimeLimit();
    // also false for what is no pipe
    const bool fits = std::size_t(::fcntl(STDOUT_FILENO, F_GETPIPE_SZ)) <= LARGEST_PIPE;
    for (std::size_t done = 0; done < count;) {
        const iovec piece{ring + at, std::min({count - done, PIECE, sizeof ring - at})};
        std::memcpy(piece.iov_base, bytes + done, piece.iov_len);
        ssize_t taken = fits ? ::vmsplice(STDOUT_FILENO, &piece, 1, 0) : -1;
        if (taken < 0)  // some containers forbid the call
            taken = ::write(STDOUT_FILENO, piece.iov_base, piece.iov_len);
        if (taken < 0 && errno != EINTR) return 0;
        done += std::size_t(std::max<ssize_t>(taken, 0));
        at = (at + std::size_t(std::max<ssize_t>(taken, 0))) % sizeof ring;
    }
    return ssize_t(count);
}

bool writes_page = false;

}  // namespace

FILE* popen(const char*, const char* mode)
{
    writes_page = true;
    static char buffer[PIECE];  // one output is open at a time
    FILE* const stream = ::fopencookie(nullptr, mode, {.write = lend});
    if (stream) std::setvbuf(stream, buffer, _IOFBF, sizeof buffer);
    return stream;
}

int pclose(FILE* stream)
{
    writes_page = false;
    return std::fclose(stream);
}

// While Ghostscript reads a page, it may get over a lack of memory without a word: PostScript catches the error, or
// gets a smaller page than it asks for. While it writes the page, it does with fewer threads.
extern "C" void* __libc_malloc(std::size_t size);
void* malloc(std::size_t size) noexcept
{
    void* const memory = __libc_malloc(size);
    if (!memory && size && !writes_page) ::_exit(EXIT_MEMORY_IS_FULL);
    return memory;
}

// Without its scratch files Ghostscript would crash or say that the page can't be drawn.
int mkstemp64(char* name)
{
    const int file = REPLACED(mkstemp64)(name);
    if (file < 0 && isDiskFull(errno)) ::_exit(EXIT_DISK_IS_FULL);
    return file;
}

// The device for spot colours expects a file and seeks after each line, but its lines come in the order that a pipe
// needs.
int fseeko64(FILE* stream, off64_t to, int whence)
{
    if (::fileno(stream) < 0) return std::ferror(stream) ? -1 : 0;  // only ours has no descriptor
    return REPLACED(fseeko64)(stream, to, whence);
}
