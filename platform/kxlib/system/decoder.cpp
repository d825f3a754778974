/*
 * Has pictures decoded in a separate process and hands the result to the caller as a stream of
 * bytes. A task goes out over a socket together with the descriptors of the file and of a shared
 * ring; the process fills blocks of the ring and announces them by messages, which receive() takes
 * one at a time. read() copies from the current block and gives it back with a one-byte packet.
 * When a decoder is destroyed, a process that finished cleanly joins a small locked pool, from
 * which the next start() with equal limits takes it.
 */
#include "kxlib/system/decoder.h"

#include "kxlib/jobs/disk_room.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/system/process.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <sys/mman.h>
#include <sys/socket.h>

struct KXDECODER::PROCESS {
    // Its environment at the start. A running process can't be given another, so it is reused only
    // for equal limits.
    std::vector<std::string> limits;
    UniqueFd socket, ring;
    const std::uint8_t* memory = nullptr;  // of the ring
    std::unique_ptr<KXCHILD> program;
    bool has_worked = false;  // for another file before

    ~PROCESS()
    {
        if (memory) ::munmap(const_cast<std::uint8_t*>(memory), RING_SIZE);
    }
    bool give(std::string task, int file);
};

namespace {

using PROCESS = KXDECODER::PROCESS;

// Installations and build trees have one layout: this library lies in local/lib.
std::string decodingProgram()
{
    // The address of this function leads to the library's own path, whatever the working directory
    // is. From /srv/kx/local/lib/a.so three steps up give /srv/kx, where the program's path
    // begins.
    Dl_info library{};
    ::dladdr(reinterpret_cast<void*>(&decodingProgram), &library);
    const std::filesystem::path path = std::filesystem::absolute(library.dli_fname ? library.dli_fname : "");
    return path.parent_path().parent_path().parent_path() / "lib/inputfilters/images.decode";
}

// Null after logging.
std::unique_ptr<PROCESS> startProcess(std::vector<std::string> limits)
{
    auto process = std::make_unique<PROCESS>();
    process->limits = std::move(limits);
    // Without MFD_ALLOW_SEALING the seals below would be refused.
    process->ring.reset(::memfd_create("pictures", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    int sockets[2];
    // Reading what the other process has cut off would end this one.
    const bool keeps_size = process->ring && ::ftruncate(process->ring.get(), KXDECODER::RING_SIZE) == 0 &&
                            ::fcntl(process->ring.get(), F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL) == 0;
    // Mapped for reading only, as this side never writes to the ring.
    void* const memory =
        keeps_size ? ::mmap(nullptr, KXDECODER::RING_SIZE, PROT_READ, MAP_SHARED, process->ring.get(), 0) : MAP_FAILED;
    if (memory == MAP_FAILED || ::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, sockets) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot share memory with a process for pictures: %s", std::strerror(errno));
        return nullptr;
    }
    process->memory = static_cast<const std::uint8_t*>(memory);
    process->socket.reset(sockets[0]);
    // Our copy of the other end closes on return. If it stayed open, the socket wouldn't report
    // that the process has ended.
    const UniqueFd theirs(sockets[1]);
    process->program =
        KXCHILD::start({.path = decodingProgram(), .environment = process->limits, .input = theirs.get()});
    return process->program ? std::move(process) : nullptr;
}

// Processes that wait for a picture.
struct IDLE {
    static constexpr std::size_t most = 4;
    std::mutex mutex;
    std::vector<std::unique_ptr<PROCESS>> processes;

    // Removes what it returns, so two decoders never share a process. Null when none was started
    // with exactly these limits.
    std::unique_ptr<PROCESS> take(const std::vector<std::string>& limits)
    {
        const std::lock_guard lock(mutex);
        const auto found = std::ranges::find(processes, limits, [](const auto& process) { return process->limits; });
        if (found == processes.end()) return nullptr;
        std::unique_ptr<PROCESS> process = std::move(*found);
        processes.erase(found);
        return process;
    }
    void add(std::unique_ptr<PROCESS> process)
    {
        // Locals go in reverse order: declared before the lock, this one is destroyed after the
        // lock is released. A fifth process pushes out the one at the front, which has waited
        // longest.
        std::unique_ptr<PROCESS> oldest;  // goes without the lock
        const std::lock_guard lock(mutex);
        if (processes.size() == most) {
            oldest = std::move(processes.front());
            processes.erase(processes.begin());
        }
        processes.push_back(std::move(process));
    }
    bool isEmpty()
    {
        const std::lock_guard lock(mutex);
        return processes.empty();
    }
    void clear()
    {
        // Declared before the lock for the same reason as in add().
        std::vector<std::unique_ptr<PROCESS>> all;
        const std::lock_guard lock(mutex);
        all.swap(processes);
    }
};
IDLE& idle = *new IDLE;  // never destroyed: jobs may end until the process is gone, and the others end with it

}  // namespace

std::vector<std::string> KXLimitsOfDocuments(unsigned seconds, const std::string& scratch)
{
    const SERVERVARIABLES& server = *KXGetVariables();
    // Pages of other jobs are written meanwhile, and may go below the reserve themselves.
    const std::int64_t reserve = KXDiskReserve(scratch) / 2;
    // These strings are also the key by which waiting processes are found, so a changed setting
    // leaves the old ones unused. The shift turns bytes into MB: half of a 1 GB reserve is passed
    // on as 512.
    return {"KX_MEMORY_LIMIT=" + std::to_string(server.ghostscript_memory_limit),
            "KX_TIME_LIMIT=" + std::to_string(seconds), "KX_DISK_RESERVE=" + std::to_string(reserve >> 20),
            "KX_SCRATCH=" + std::filesystem::absolute(scratch).string()};
}

// What is kept of them may be as large as their pages, and lies there.
static std::vector<std::string> limitsOfPictures()
{
    return KXLimitsOfDocuments(KXGetVariables()->ghostscript_time_limit, KXGetVariables()->print_dir);
}

// False: it is gone.
bool KXDECODER::PROCESS::give(std::string task, int file)
{
    iovec data{task.data(), task.size()};
    // The kernel reads a cmsghdr at the start of this buffer, hence the alignment. CMSG_SPACE
    // includes the padding at the end, CMSG_LEN below doesn't.
    alignas(cmsghdr) char control[CMSG_SPACE(2 * sizeof(int))] = {};
    msghdr message{.msg_iov = &data, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
    cmsghdr* const head = CMSG_FIRSTHDR(&message);
    head->cmsg_level = SOL_SOCKET;
    head->cmsg_type = SCM_RIGHTS;
    head->cmsg_len = CMSG_LEN(2 * sizeof(int));
    // The order is part of the protocol: first the picture, then the ring.
    const int descriptors[] = {file, ring.get()};
    std::memcpy(CMSG_DATA(head), descriptors, sizeof descriptors);
    // With MSG_NOSIGNAL a process that died while waiting makes this return false instead of
    // raising SIGPIPE here.
    return ::sendmsg(socket.get(), &message, MSG_NOSIGNAL) >= 0;
}

KXDECODER::KXDECODER() = default;

// Null when no process could be given the task. The flag is kept as a pointer and must outlive the
// decoder; it may be null.
std::unique_ptr<KXDECODER> KXDECODER::start(const std::string& task, int file, const ABORTFLAG* abort)
{
    const std::vector<std::string> limits = limitsOfPictures();
    std::unique_ptr<KXDECODER> decoder(new KXDECODER);
    decoder->abort_ = abort;
    decoder->process_ = idle.take(limits);
    // A waiting process may have ended unnoticed. Then the same task goes to a new one.
    if (decoder->process_ && decoder->process_->give(task, file)) return decoder;
    decoder->process_ = startProcess(limits);
    return decoder->process_ && decoder->process_->give(task, file) ? std::move(decoder) : nullptr;
}

KXDECODER::~KXDECODER()
{
    // Whoever has read the last line needn't have asked for more.
    constexpr std::chrono::milliseconds last_words(100);
    pollfd socket{process_ ? process_->socket.get() : -1, POLLIN, 0};
    // Takes the remaining messages up to the final one, as only that makes the process reusable.
    // Each wait is limited, so a caller that stops in mid-picture isn't held up for long.
    while (process_ && !done_ && KXPoll({&socket, 1}, last_words, abort_) > 0 && receive()) {}
    if (reusable_) {
        process_->has_worked = true;
        idle.add(std::move(process_));
    } else if (process_) {
        prepare();  // the next picture doesn't wait for a new one
    }
}

// Starts a process without a task, unless one is waiting already, whatever its limits.
void KXDECODER::prepare()
{
    if (!idle.isEmpty()) return;
    if (auto process = startProcess(limitsOfPictures())) idle.add(std::move(process));
}

// Fills the whole buffer or returns -1, perhaps after filling part of it. With 100 bytes left and
// 250 wanted, it copies 100, releases the block, and takes the other 150 from what follows.
int KXDECODER::read(void* to, std::size_t size)
{
    for (auto* at = static_cast<std::uint8_t*>(to); size;) {
        // A loop, because receive() also succeeds for a log line, which brings no bytes.
        while (!left_)
            if (!receive()) return -1;
        const std::size_t part = std::min(size, left_);
        std::memcpy(at, next_, part);
        at += part;
        next_ += part;
        size -= part;
        left_ -= part;
        // When the process has ended, nobody needs the block.
        if (!left_) ::send(process_->socket.get(), "", 1, MSG_DONTWAIT | MSG_NOSIGNAL);
    }
    return 0;
}

// Never waits: a full socket counts as a failure, like a process that is gone.
int KXDECODER::answer(const void* data, std::size_t size)
{
    return ::send(process_->socket.get(), data, size, MSG_DONTWAIT | MSG_NOSIGNAL) == ssize_t(size) ? 0 : -1;
}

// True after a log line or a new block, false at the end, on abort or on failure.
bool KXDECODER::receive()
{
    MESSAGE message;
    ssize_t got;
    while ((got = ::recv(process_->socket.get(), &message, sizeof message, MSG_DONTWAIT)) < 0) {
        // A process that ends leaves packets unread; its last ones are still here.
        if (errno == EINTR || errno == ECONNRESET) continue;
        pollfd socket{process_->socket.get(), POLLIN, 0};
        if (errno != EAGAIN || KXPoll({&socket, 1}, std::chrono::milliseconds::max(), abort_) < 0) return false;
    }
    // Leaves done_ and reusable_ unset, so an aborted picture's process doesn't return to the
    // pool.
    if (abort_ && *abort_) return false;
    if (got == sizeof message && message.kind == SAID) {
        // The strings come from another process and may lack their end.
        message.module[sizeof message.module - 1] = message.text[sizeof message.text - 1] = '\0';
        LogError(message.module, "decode", std::clamp<int>(int(message.value), LOG_LEVEL_ERROR, LOG_LEVEL_DETAIL),
                 message.text);
        return true;
    }
    // The size is checked before use, so read() can't run past the block. The block's place comes
    // from our own count, not from the message: both sides go round the ring in the same order.
    if (got == SHORTEST_MESSAGE && message.kind == FILLED && message.value && message.value <= BLOCK_SIZE && !done_) {
        left_ = message.value;
        next_ = process_->memory + block_ * BLOCK_SIZE;
        block_ = (block_ + 1) % BLOCKS;
        return true;
    }
    const bool has_finished = got == SHORTEST_MESSAGE && message.kind == DONE;
    // Anything that arrives after the final message withdraws the reuse.
    reusable_ = has_finished && message.value && !done_;
    if (!has_finished && !done_) explainEnd();
    done_ = true;
    return false;
}

// Why the process hasn't finished.
void KXDECODER::explainEnd() const
{
    const SERVERVARIABLES& server = *KXGetVariables();
    // A process still running after two seconds counts as 0 and ends up in the default case. Death
    // by a signal appears as 128 plus its number, 137 for SIGKILL.
    const int result = process_->program->wait(std::chrono::seconds(2), abort_).value_or(0);
    switch (result) {
    case EXIT_FAILURE: return;  // it has said why
    case EXIT_DOCUMENT_IS_LOST: return KXNoteFailureCause(FAILURE_OF_DOCUMENT);
    case EXIT_MEMORY_IS_FULL:
        KXLOG(
            LOG_LEVEL_ERROR,
            "The picture needs more than %u MB of memory (ghostscript_memory_limit in etc/kx.conf). Save it with fewer "
            "pixels, or in another format",
            server.ghostscript_memory_limit);
        return;
    case EXIT_DISK_IS_FULL:
        KXLOG(LOG_LEVEL_ERROR, "There is no room on the disk for the picture");
        return KXNoteFailureCause(FAILURE_NO_ROOM);
    case 128 + SIGPROF:
        KXLOG(
            LOG_LEVEL_ERROR,
            "The picture took %u seconds without a further line (ghostscript_time_limit in etc/kx.conf). Save it again "
            "in an image editor",
            server.ghostscript_time_limit);
        return;
    case 128 + SIGKILL:
    case 128 + SIGTERM:
        KXLOG(LOG_LEVEL_ERROR, "The picture's decoder was ended from outside, as the system does when this machine's "
                               "memory is full. Release the job when there is less to do");
        break;
    default:
        KXLOG(LOG_LEVEL_ERROR,
              "The picture can't be read: its decoder has ended (%d). Save it again in an image editor", result);
        // A fresh process failed because of this picture, so no killed program is noted.
        if (!process_->has_worked) return;  // else an earlier picture may have damaged it
    }
    // The next try gets a new process.
    idle.clear();
    KXNoteFailureCause(FAILURE_PROGRAM_KILLED);
}
