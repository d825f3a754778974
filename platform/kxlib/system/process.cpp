/*
 * Starts a program with posix_spawn and follows it to its end. The parent keeps only the read ends
 * of the child's pipes, so a reader meets the end of a pipe once the child and what it started
 * have closed theirs. A pidfd lets wait() poll with a time limit before it reaps the process and
 * keeps the result. stop() builds on wait(), and the destructor calls it.
 */
#include "kxlib/system/process.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace {

// The child's end lies above the numbers that the child gives its descriptors.
struct PIPE {
    UniqueFd read, write;
    bool open()
    {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) return false;
        read.reset(ends[0]);
        const UniqueFd low(ends[1]);
        // This takes the lowest free number from 64 up. A write end at 1 or 2 could otherwise be
        // overwritten while the child's standard descriptors are put in place, before its own turn
        // came.
        write.reset(::fcntl(low.get(), F_DUPFD_CLOEXEC, 64));
        return bool(write);
    }
};

}  // namespace

std::unique_ptr<KXCHILD> KXCHILD::start(const KXPROGRAM& program)
{
    PIPE output, errors, pixels;
    if (!output.open() || !errors.open() || (program.pixels >= 0 && !pixels.open())) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot start %s: %s", program.path.c_str(), std::strerror(errno));
        return nullptr;
    }
    std::vector<char*> arguments{const_cast<char*>(program.path.c_str())}, environment;
    for (const std::string& argument : program.arguments) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    for (const std::string& value : program.environment) environment.push_back(const_cast<char*>(value.c_str()));
    for (char** inherited = environ; *inherited; ++inherited) {
        // The length includes the "=", so PATH= is compared with 5 characters and doesn't match
        // PATHEXT=. Values of the program win over inherited ones.
        const std::size_t name = std::strcspn(*inherited, "=") + 1;
        bool replaced = false;
        for (const std::string& value : program.environment)
            replaced = replaced || value.compare(0, name, *inherited, name) == 0;
        if (!replaced) environment.push_back(*inherited);
    }
    environment.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    ::posix_spawn_file_actions_init(&files);
    ::posix_spawnattr_init(&attributes);
    if (program.input >= 0) ::posix_spawn_file_actions_adddup2(&files, program.input, STDIN_FILENO);
    else ::posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    ::posix_spawn_file_actions_adddup2(&files, output.write.get(), STDOUT_FILENO);
    ::posix_spawn_file_actions_adddup2(&files, errors.write.get(), STDERR_FILENO);
    if (program.pixels >= 0) ::posix_spawn_file_actions_adddup2(&files, pixels.write.get(), program.pixels);
    // With pixels at 5 this closes 3 and 4, and the next call closes everything from 6 up. With -1
    // the loop does nothing and closing begins at 3.
    for (int descriptor = STDERR_FILENO + 1; descriptor < program.pixels; ++descriptor)
        ::posix_spawn_file_actions_addclose(&files, descriptor);
    ::posix_spawn_file_actions_addclosefrom_np(&files, std::max(program.pixels, STDERR_FILENO) + 1);
    if (!program.directory.empty()) ::posix_spawn_file_actions_addchdir_np(&files, program.directory.c_str());
    // Blocked and ignored signals would pass on to the new program, such as the SIGPIPE that
    // KXStartLibrary ignores. The child begins with none blocked and with standard handling.
    sigset_t none, standard;
    ::sigemptyset(&none);
    ::sigfillset(&standard);
    ::posix_spawnattr_setsigmask(&attributes, &none);
    ::posix_spawnattr_setsigdefault(&attributes, &standard);
    ::posix_spawnattr_setpgroup(&attributes, 0);
    ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);

    std::unique_ptr<KXCHILD> child(new KXCHILD);
    const int error = ::posix_spawnp(&child->process_, program.path.c_str(), &files, &attributes, arguments.data(),
                                     environment.data());
    ::posix_spawn_file_actions_destroy(&files);
    ::posix_spawnattr_destroy(&attributes);
    if (error != 0) {
        // After a failure the number is unspecified; -1 keeps the destructor from signalling a
        // process that isn't ours.
        child->process_ = -1;
        KXLOG(LOG_LEVEL_ERROR, "Cannot start %s: %s", program.path.c_str(), std::strerror(error));
        return nullptr;
    }
    child->ended_.reset(static_cast<int>(::syscall(SYS_pidfd_open, child->process_, 0)));
    if (!child->ended_) {  // nobody could wait for it
        KXLOG(LOG_LEVEL_ERROR, "Cannot start %s: %s", program.path.c_str(), std::strerror(errno));
        ::kill(-child->process_, SIGKILL);
        ::waitpid(std::exchange(child->process_, -1), nullptr, 0);
        return nullptr;
    }
    child->output_ = std::move(output.read);
    child->errors_ = std::move(errors.read);
    child->pixels_ = std::move(pixels.read);
    return child;
}

KXCHILD::~KXCHILD() { stop(); }

std::optional<int> KXCHILD::wait(std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    // A process can be reaped only once, so later calls get the kept result, even after stop().
    if (result_ || process_ < 0) return result_;
    pollfd ended{ended_.get(), POLLIN, 0};
    if (KXPoll({&ended, 1}, atMost, abort) <= 0) return std::nullopt;
    int status = 0;
    while (::waitpid(process_, &status, 0) < 0 && errno == EINTR) {}
    // Exit code 3 stays 3; an end by SIGKILL, signal 9, gives 137.
    result_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return result_;
}

void KXCHILD::stop()
{
    if (process_ < 0) return;
    // A process that has already ended is reaped here and spares the wait for SIGTERM to work.
    if (!wait(std::chrono::milliseconds(0), nullptr)) {
        ::kill(-process_, SIGTERM);
        if (!wait(std::chrono::seconds(2), nullptr)) {
            ::kill(-process_, SIGKILL);
            wait(std::chrono::milliseconds::max(), nullptr);
        }
    }
    ::kill(-process_, SIGKILL);  // what it started itself
    process_ = -1;
}
