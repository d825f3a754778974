#pragma once
// Programs that ours start.

#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

struct KXPROGRAM {
    std::string path;  // absolute, or found on PATH when it holds no slash; never a shell
    std::vector<std::string> arguments = {};
    std::vector<std::string> environment = {};  // "NAME=value", beside what is inherited
    std::string directory = {};                 // to run in; empty: this process's own
    int pixels = -1;                            // descriptor number in the child that `pixels()` reads; -1: none
    int input = -1;                             // descriptor that becomes its standard input; -1: an empty one
};

// Runs in a process group of its own and is stopped when the object goes. Only its pipes and its input reach the
// child.
class KXCHILD {
public:
    // null: it can't be started, logged with the reason
    static std::unique_ptr<KXCHILD> start(const KXPROGRAM& program);
    ~KXCHILD();
    int output() const { return output_.get(); }  // read ends of its pipes, for KXPoll
    int errors() const { return errors_.get(); }
    int pixels() const { return pixels_.get(); }
    // exit code, 128 + signal; empty: still running
    std::optional<int> wait(std::chrono::milliseconds atMost, const ABORTFLAG* abort);
    void stop();  // SIGTERM to the group, SIGKILL after 2 seconds; reaps it

private:
    KXCHILD() = default;
    pid_t process_ = -1;
    UniqueFd ended_;  // readable once the process has ended
    UniqueFd output_, errors_, pixels_;
    std::optional<int> result_;
};
