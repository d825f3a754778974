// Ghostscript's way to the server. The device for spot colours writes its lines in the order that a pipe needs, but expects a file.

#include "replaced.h"

#include <cstdio>
#include <poll.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

// The output "%pipe%..." is standard output itself, without a shell and a program in between.
FILE* popen(const char*, const char* mode)
{
    const int out = ::dup(STDOUT_FILENO);
    FILE* const stream = out < 0 ? nullptr : ::fdopen(out, mode);
    if (stream) std::setvbuf(stream, nullptr, _IOFBF, 1 << 18);
    return stream;
}

int pclose(FILE* stream) { return std::fclose(stream); }

// The device seeks after each line to where it is already.
int fseeko64(FILE* stream, off64_t to, int whence)
{
    struct stat status;
    if (::fstat(::fileno(stream), &status) == 0 && S_ISFIFO(status.st_mode)) return std::ferror(stream) ? -1 : 0;
    return REPLACED(fseeko64)(stream, to, whence);
}

// A server that is killed can stop nobody, and a document may compute for ever: Ghostscript ends when its pipe has lost its reader.
[[gnu::constructor]] static void endWithTheServer()
{
    std::thread([] {
        pollfd pipe{STDOUT_FILENO, 0, 0};
        while (::poll(&pipe, 1, -1) < 0) {}
        if (pipe.revents & POLLERR) ::_exit(1);
    }).detach();
}
