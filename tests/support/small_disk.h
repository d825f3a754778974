#pragma once
// A file system of its own for one directory. Only a test run by root gets it.

#include <filesystem>
#include <fstream>
#include <string>
#include <sys/mount.h>

struct SMALLDISK {
    SMALLDISK(std::filesystem::path place, const std::string& size) : path(std::move(place))
    {
        std::filesystem::create_directories(path);
        mounted = ::mount("tmpfs", path.c_str(), "tmpfs", 0, ("size=" + size).c_str()) == 0;
    }
    ~SMALLDISK() { ::umount2(path.c_str(), MNT_DETACH); }
    SMALLDISK(const SMALLDISK&) = delete;

    std::filesystem::path otherData() const { return path / "other data"; }
    void fill() const
    {
        const std::string block(1 << 16, 'x');
        for (std::ofstream other(otherData()); other << block;) {}
    }

    const std::filesystem::path path;
    bool mounted = false;
};
