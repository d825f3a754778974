#pragma once
// A network drive whose server is gone: whoever asks it for anything waits. Only root can have one.

#include "kxlib/files/unique_fd.h"

#include <fcntl.h>
#include <filesystem>
#include <string>
#include <sys/mount.h>

class HUNGDRIVE {
public:
    explicit HUNGDRIVE(std::filesystem::path folder)
        : folder_(std::move(folder)), server_(::open("/dev/fuse", O_RDWR | O_CLOEXEC))
    {
        const std::string options = "fd=" + std::to_string(server_.get()) + ",rootmode=40000,user_id=0,group_id=0";
        is_mounted_ = server_ && ::mount("away", folder_.c_str(), "fuse", 0, options.c_str()) == 0;
    }
    HUNGDRIVE(const HUNGDRIVE&) = delete;
    ~HUNGDRIVE()
    {
        giveErrors();
        if (is_mounted_) ::umount2(folder_.c_str(), MNT_DETACH);
    }

    explicit operator bool() const { return is_mounted_; }
    void giveErrors() { server_.reset(); }  // from now on, in place of waits

private:
    const std::filesystem::path folder_;
    UniqueFd server_;
    bool is_mounted_ = false;
};
