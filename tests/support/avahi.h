#pragma once
// The machine's name service. Where none runs, the test's own: avahi-daemon on the loopback interface, with a message
// bus that nobody else uses.

#include "kxlib/system/process.h"
#include "kxlib/threads/abort.h"
#include "tests/support/avahi_files.h"

#include <cstdlib>
#include <dns_sd.h>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <string>
#include <sys/file.h>
#include <unistd.h>

class AVAHIDAEMON {
public:
    AVAHIDAEMON() : lock_(::open("/usr/sbin/avahi-daemon", O_RDONLY | O_CLOEXEC))
    {
        ::flock(lock_, LOCK_EX);  // one runs on a machine at a time
        ::setenv("AVAHI_COMPAT_NOWARN", "1", 1);
        // Asked by another process, since this one would keep the first address of the bus that it tries.
        if (std::system("avahi-browse -t _test._tcp >/dev/null 2>&1") == 0) return;
        writeAvahiFiles(directory_, "lo");
        const std::string bus = "unix:path=" + (directory_ / "bus").string();
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", bus.c_str(), 1);
        bus_ = KXCHILD::start(
            {.path = "dbus-daemon", .arguments = {"--config-file=" + (directory_ / "bus.conf").string(), "--nofork"}});
        for (int i = 0; i < 100 && !std::filesystem::exists(directory_ / "bus"); ++i)
            KX_sleepCancelAllowed(std::chrono::milliseconds(50), nullptr);
        start();
    }
    ~AVAHIDAEMON()
    {
        daemon_.reset();
        bus_.reset();
        std::filesystem::remove_all(directory_);
        ::close(lock_);
    }
    void start()
    {
        daemon_ = KXCHILD::start(
            {.path = "avahi-daemon",
             .arguments = {"-f", directory_ / "avahi.conf", "--no-drop-root", "--no-chroot", "--no-rlimits"}});
        for (int i = 0; i < 100 && !works(); ++i) KX_sleepCancelAllowed(std::chrono::milliseconds(50), nullptr);
    }
    bool stop()  // false: it is the machine's own, which goes on
    {
        if (!daemon_) return false;
        daemon_.reset();
        return true;
    }
    static bool works()  // false: it isn't installed, or this user may not run it
    {
        DNSServiceRef ref = nullptr;
        const bool answers = DNSServiceBrowse(
                                 &ref, 0, 0, "_test._tcp", nullptr, [](auto...) {}, nullptr) == kDNSServiceErr_NoError;
        if (answers) DNSServiceRefDeallocate(ref);
        return answers;
    }

private:
    const int lock_;
    const std::filesystem::path directory_ =
        std::filesystem::temp_directory_path() / ("avahi_test_" + std::to_string(::getpid()));
    std::unique_ptr<KXCHILD> bus_, daemon_;
};
