#pragma once
// A daemon goes on printing when its server manager is killed. The next manager finds it here and takes it over; one
// that was started in another way belongs to others.

#include "kxlib/files/unique_fd.h"

#include <QString>
#include <chrono>
#include <optional>

namespace manager {

// A manager starts the daemon with its own process id in this variable of the environment.
inline constexpr const char* manager_variable = "ORVANE_SERVER_MANAGER";

struct LEFTSERVER {
    UniqueFd process;  // a process descriptor: poll() finds it readable when the daemon has ended
    std::chrono::seconds age{};
    bool cluster_node = false, safe_mode = false;

    void signal(int number) const;
    bool waitForEnd(std::chrono::milliseconds at_most) const;
};

// The daemon that holds the installation's lock, if its manager has left it behind. The working directory is the
// installation.
std::optional<LEFTSERVER> findLeftServer();

}  // namespace manager
