// images.decode: decodes the files that the server gives it, one after the other (kxlib/system/decoder.h). Its standard
// input is the server's socket.

#include "tasks.h"

#include "filters/common/limits.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/items/server.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/system/start.h"

#include <cstring>
#include <exception>
#include <fcntl.h>
#include <malloc.h>
#include <new>
#include <optional>
#include <sstream>
#include <sys/socket.h>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// Each library has its own words for the end of the memory, or none. So the process ends there, and the server tells
// it.
extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* memory, std::size_t size);
void* __libc_memalign(std::size_t alignment, std::size_t size);

static void* orEnd(void* memory, std::size_t size)
{
    if (!memory && size) ::_exit(EXIT_MEMORY_IS_FULL);
    return memory;
}
void* malloc(std::size_t size) noexcept { return orEnd(__libc_malloc(size), size); }
void* calloc(std::size_t count, std::size_t size) noexcept { return orEnd(__libc_calloc(count, size), count && size); }
void* realloc(void* memory, std::size_t size) noexcept { return orEnd(__libc_realloc(memory, size), size); }
void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept
{
    return orEnd(__libc_memalign(alignment, size), size);
}
}
#endif

namespace {

struct TASK {
    std::string words;
    UniqueFd file, ring;
};

// False: the server needs no more.
bool receive(TASK& task)
{
    char text[1000];
    int descriptors[2];
    for (;;) {
        iovec data{text, sizeof text};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof descriptors)];
        msghdr message{.msg_iov = &data, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
        const ssize_t got = ::recvmsg(STDIN_FILENO, &message, MSG_CMSG_CLOEXEC);
        if (got <= 0) return false;
        if (got == 1) continue;  // a block of the last picture
        const cmsghdr* const head = CMSG_FIRSTHDR(&message);
        if (!head || head->cmsg_len != CMSG_LEN(sizeof descriptors)) return false;
        std::memcpy(descriptors, CMSG_DATA(head), sizeof descriptors);
        task.file.reset(descriptors[0]);
        task.ring.reset(descriptors[1]);
        task.words.assign(text, std::size_t(got));
        return true;
    }
}

int work(const TASK& task, OUTPUT& output)
{
    std::istringstream words(task.words);
    std::string name;
    words >> name;
    const std::string path = "/proc/self/fd/" + std::to_string(task.file.get());
    try {
        const auto decode = name == "logo" ? decodeLogo : name == "profile" ? tryProfile : decodePictures;
        return decode(words, path, output) == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
    } catch (const std::bad_alloc&) {
        return EXIT_MEMORY_IS_FULL;
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "The picture can't be read: %s", error.what());
        return EXIT_FAILURE;
    }
}

// What a large picture leaves would count for the next one.
bool isSmall()
{
    constexpr std::size_t small = 64 << 20;  // bytes
    const struct mallinfo2 memory = ::mallinfo2();
    return memory.arena + memory.hblkhd < small;
}

}  // namespace

int main()
{
    KXStartLibrary(KXROLE_TOOL);
    keepToLimits();
    ::dup2(::open("/dev/null", O_WRONLY), STDERR_FILENO);  // nobody reads it
    // Nothing has asked for it yet.
    const_cast<SERVERVARIABLES&>(*KXGetVariables()).print_dir = ::getenv("KX_SCRATCH");
    std::set_terminate([] { ::_exit(EXIT_MEMORY_IS_FULL); });  // there is none for a further thread
    ::mallopt(M_MMAP_THRESHOLD, 16 << 20);                     // small pictures find the memory of the last one
    ::mallopt(M_TRIM_THRESHOLD, 16 << 20);
    TASK task;
    std::optional<OUTPUT> kept;
    for (unsigned number = 1; receive(task); ++number) {
        const KXSTEPLOG log(number);  // each picture may say as much as the one before
        if (!kept) kept.emplace(STDIN_FILENO, task.ring.get());
        OUTPUT& output = *kept;
        restartTimeLimit();
        if (const int failure = work(task, output))
            ::_exit(log.cause() == FAILURE_NO_ROOM       ? EXIT_DISK_IS_FULL
                    : log.cause() == FAILURE_OF_DOCUMENT ? EXIT_DOCUMENT_IS_LOST
                                                         : failure);
        task.file.reset();  // while it is open, the disk keeps its room
        output.end(isSmall());
    }
    ::_exit(EXIT_SUCCESS);
}
