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
    // `second_disk` is a folder of the installation that lies on another one.
    POWERSUPPLY(const INSTALLATION& server, const std::string& second_disk) : root_(server.root)
    {
        works_ = ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                 add(root_) && add(root_ / second_disk);
    }
    ~POWERSUPPLY()
    {
        switchOff();
        for (const DISK& disk : disks_) std::filesystem::remove(disk.file);
    }
    POWERSUPPLY(const POWERSUPPLY&) = delete;

    bool works() const { return works_; }  // false: this user may mount no disk

    void syncAll() const
    {
        for (const DISK& disk : disks_) EXPECT_EQ(shell("sync -f " + KXShellWord(disk.folder)).status, 0);
    }

    void fill() const
    {
        const std::string block(1 << 16, 'x');
        for (std::ofstream other(root_ / "other data", std::ios::app); other << block << std::flush;) {}
        for (std::ofstream other(root_ / "other data", std::ios::app); other << 'x' << std::flush;) {}
    }

    void cut(INSTALLATION& server)
    {
        ::kill(server.process(), SIGSTOP);  // so that the copies are of one moment
        for (const DISK& disk : disks_)
            EXPECT_EQ(
                shell("cp --sparse=always --reflink=auto " + KXShellWord(disk.file) + ' ' + KXShellWord(disk.then()))
                    .status,
                0);
        server.end(SIGKILL);
        switchOff();
        for (const DISK& disk : disks_) {
            std::filesystem::rename(disk.then(), disk.file);
            EXPECT_TRUE(disk.switchOn());
        }
    }

private:
    struct DISK {
        std::filesystem::path folder, file;
        std::string then() const { return file.string() + ".then"; }
        // Left alone the file system would store what has changed every five seconds, and a file's content before a
        // name that it takes over, which others don't.
        bool switchOn() const
        {
            return shell("mount -o loop,commit=1000,noauto_da_alloc " + KXShellWord(file) + ' ' + KXShellWord(folder))
                       .status == 0;
        }
    };
    bool add(const std::filesystem::path& folder)
    {
        std::filesystem::create_directories(folder);
        const DISK& disk = disks_.emplace_back(folder, root_.string() + ".disk" + std::to_string(disks_.size()));
        const std::string file = KXShellWord(disk.file);
        return shell("truncate -s 500M " + file + " && /sbin/mkfs.ext4 -q -b 4096 -d " + KXShellWord(folder) + ' ' +
                     file)
                       .status == 0 &&
               disk.switchOn();
    }
    void switchOff() const
    {
        for (auto disk = disks_.rbegin(); disk != disks_.rend(); ++disk) ::umount2(disk->folder.c_str(), MNT_DETACH);
    }

    const std::filesystem::path root_;
    std::vector<DISK> disks_;
    bool works_ = false;
};
