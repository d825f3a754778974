#pragma once
// Cuts the power of a server: it goes on with what its disk holds at that moment. What was still on its way there is
// lost.

#include "tests/support/installation.h"
#include "tests/support/peers.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

// A disk of its own for an installation whose server doesn't run yet. It ends with the test program, whatever happens
// to that, since no other process sees it.
class POWERSUPPLY {
public:
    explicit POWERSUPPLY(const INSTALLATION& server) : root_(server.root), disk_(server.root.string() + ".disk")
    {
        const std::string disk = KXShellWord(disk_);
        works_ =
            ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
            shell("truncate -s 500M " + disk + " && /sbin/mkfs.ext4 -q -d " + KXShellWord(root_) + ' ' + disk).status ==
                0 &&
            switchOn();
    }
    ~POWERSUPPLY()
    {
        if (works_) ::umount2(root_.c_str(), MNT_DETACH);
        std::filesystem::remove(disk_);
    }
    POWERSUPPLY(const POWERSUPPLY&) = delete;

    bool works() const { return works_; }  // false: this user may mount no disk

    void syncAll() const { EXPECT_EQ(shell("sync -f " + KXShellWord(root_)).status, 0); }

    void fill() const
    {
        const std::string block(1 << 16, 'x');
        for (std::ofstream other(root_ / "other data", std::ios::app); other << block << std::flush;) {}
        for (std::ofstream other(root_ / "other data", std::ios::app); other << 'x' << std::flush;) {}
    }

    void cut(INSTALLATION& server)
    {
        const std::string disk = KXShellWord(disk_), then = KXShellWord(disk_.string() + ".then");
        ::kill(server.process(), SIGSTOP);  // so that the copy is of one moment
        EXPECT_EQ(shell("cp --sparse=always --reflink=auto " + disk + ' ' + then).status, 0);
        server.end(SIGKILL);
        ::umount2(root_.c_str(), MNT_DETACH);
        EXPECT_EQ(shell("mv " + then + ' ' + disk).status, 0);
        EXPECT_TRUE(switchOn());
    }

private:
    // Left alone the file system would store what has changed every five seconds.
    bool switchOn() const
    {
        return shell("mount -o loop,commit=1000 " + KXShellWord(disk_) + ' ' + KXShellWord(root_)).status == 0;
    }

    const std::filesystem::path root_, disk_;
    bool works_ = false;
};
