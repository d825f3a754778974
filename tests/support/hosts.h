#pragma once
// A network of the test's own: a switch, and hosts that are plugged into it. Each is a network namespace without a
// name, so nothing of it outlives the test. While it exists, the thread that made it, and all that this starts, is the
// host 10.77.0.1.

#include <cstdint>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <list>
#include <sched.h>
#include <stdexcept>
#include <string>
#include <unistd.h>

// As GTEST_SKIP(), also from what the test calls.
[[noreturn]] inline void skipTest(const char* reason)
{
    [&] { GTEST_SKIP() << reason; }();
    throw testing::AssertionException({testing::TestPartResult::kSkip, nullptr, -1, reason});  // it is told already
}

class NETWORK {
    static int here() { return ::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC); }
    static bool succeeds(const std::string& command)
    {
        return std::system(("PATH=$PATH:/usr/sbin:/sbin; " + command).c_str()) == 0;
    }
    static void run(const std::string& command)
    {
        if (!succeeds(command)) throw std::runtime_error("failed: " + command);
    }

public:
    class HOST {
    public:
        HOST(int number, int network)
            : address("10.77.0." + std::to_string(number)), port_("port" + std::to_string(number)), network_(network)
        {
            if (::unshare(CLONE_NEWNET) != 0) throw std::runtime_error("cannot make a host");
            own_ = here();
            const std::string other_end = "/proc/" + std::to_string(::getpid()) + "/fd/" + std::to_string(network);
            run("ip link set lo up && ip link add name eth0 type veth peer name " + port_ + " netns " + other_end +
                " && ip address add " + address + "/24 dev eth0 && ip link set eth0 up");
            ::setns(network_, CLONE_NEWNET);
            plugIn();
        }
        HOST(const HOST&) = delete;
        ~HOST() { ::close(own_); }

        // What `work` starts runs on this host.
        template <class Work> void on(Work work) const
        {
            ::setns(own_, CLONE_NEWNET);
            work();
            ::setns(network_, CLONE_NEWNET);
        }

        // The switch passes nothing on any more. Nobody is told: no link goes down, no connection is closed.
        void pullPlug() const { run("ip link set " + port_ + " nomaster"); }
        void plugIn() const { run("ip link set " + port_ + " master switch up"); }

        // In both directions; "8mbit".
        void limitTo(const std::string& rate) const
        {
            const std::string limit = " root tbf burst 64k latency 100ms rate " + rate;
            run("tc qdisc replace dev " + port_ + limit);
            on([&] { run("tc qdisc replace dev eth0" + limit); });
        }

        std::uint64_t bytesReceived() const
        {
            std::uint64_t bytes = 0;
            on([&] {
                std::ifstream counters("/proc/thread-self/net/dev");
                for (std::string word; counters >> word && word != "eth0:";) {}
                counters >> bytes;
            });
            return bytes;
        }

        const std::string address;

    private:
        const std::string port_;
        const int network_;
        int own_ = -1;
    };

    static constexpr const char* missing =
        "network namespaces can't be had here: they need root, and the package iproute2";

    NETWORK()
    {
        if (::unshare(CLONE_NEWNET) != 0) return;
        network_ = here();
        works_ = succeeds(
            "ip link set lo up && ip link add name switch type bridge mcast_snooping 0 && "
            "ip link set switch address 02:00:00:00:77:01 && ip address add 10.77.0.1/24 dev switch && ip link set switch up");
    }
    NETWORK(const NETWORK&) = delete;
    ~NETWORK()
    {
        if (network_ >= 0) ::setns(machine_, CLONE_NEWNET);
        ::close(network_);
        ::close(machine_);
    }

    bool works() const { return works_; }
    const HOST& addHost() { return hosts_.emplace_back(static_cast<int>(hosts_.size()) + 2, network_); }

private:
    const int machine_ = here();
    int network_ = -1;
    bool works_ = false;
    std::list<HOST> hosts_;
};
