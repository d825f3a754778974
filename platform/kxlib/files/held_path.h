#pragma once

#include "kxlib/files/unique_fd.h"

#include <fcntl.h>
#include <filesystem>
#include <string>

// The file or directory that a path leads to now. Everybody may write in a drop folder, and so can put a link into a
// path between its test and its use: test `real()` and use `path()`, and both mean the same file.
class HELDPATH {
public:
    explicit HELDPATH(const std::string& path) : held_(::open(path.c_str(), O_PATH | O_CLOEXEC)) {}
    // A folder below that one, reached without following a link.
    HELDPATH(const HELDPATH& top, const std::filesystem::path& below) : HELDPATH(top.path())
    {
        for (const std::filesystem::path& name : below)
            held_ = UniqueFd(::openat(held_.get(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    }

    explicit operator bool() const { return bool(held_); }  // false: there is nothing at that path
    std::string path() const { return "/proc/self/fd/" + std::to_string(held_.get()); }
    std::string real() const  // absolute and without links; empty if nothing is held
    {
        std::error_code error;
        return std::filesystem::read_symlink(path(), error);
    }

private:
    UniqueFd held_;
};
