#pragma once
// Programs that ours start.

#include "kxlib/threads/abort.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct KXPROGRAM {
    std::string path;                                  // absolute, or found on PATH when it holds no slash; never a shell
    std::vector<std::string> arguments = {};
    std::vector<std::string> environment = {};         // "NAME=value", beside what is inherited
    std::string directory = {};                        // to run in; empty: this process's own
    int pixels = -1;                                   // descriptor number in the child that `pixels()` reads; -1: none
};
class KXCHILD {                                        // in a process group of its own; stopped when the object goes
public:
    static std::unique_ptr<KXCHILD> start(const KXPROGRAM& program);   // null: it can't be started, logged with the reason
    ~KXCHILD();
    int output() const, errors() const, pixels() const;   // read ends of its pipes, for KXPoll
    std::optional<int> wait(std::chrono::milliseconds atMost, const ABORTFLAG* abort);   // exit code, 128 + signal; empty: still running
    void stop();                                       // SIGTERM to the group, SIGKILL after 2 seconds; reaps it
};
