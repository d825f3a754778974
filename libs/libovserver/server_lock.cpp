#include "libs/libovserver/server_lock.h"

#include "kxlib/files/files.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

// The process that held the lock before may have removed the file after we opened it.
static bool pathNames(const char* path, int descriptor)
{
    struct stat named, open;
    return ::stat(path, &named) == 0 && ::fstat(descriptor, &open) == 0 && named.st_ino == open.st_ino &&
           named.st_dev == open.st_dev;
}

SERVERLOCK::~SERVERLOCK()
{
    if (descriptor_ >= 0) ::close(descriptor_);
}

SERVERLOCK::RESULT SERVERLOCK::take()
{
    for (;;) {
        descriptor_ = ::open(path, O_RDWR | O_CREAT | O_CLOEXEC, 0664);
        if (descriptor_ < 0) return FAILED;
        const bool taken = LockFileNonBlocking_KX(descriptor_) == 0;
        if (taken && pathNames(path, descriptor_)) return TAKEN;
        ::close(descriptor_);
        descriptor_ = -1;
        if (!taken) return HELD;
    }
}

int SERVERLOCK::writeProcessId()
{
    const std::string text = std::to_string(::getpid()) + '\n';
    if (::ftruncate(descriptor_, 0) != 0) return -1;
    return ::pwrite(descriptor_, text.data(), text.size(), 0) == static_cast<ssize_t>(text.size()) ? 0 : -1;
}

void SERVERLOCK::removeFile()
{
    if (descriptor_ < 0) return;
    ::unlink(path);
    ::close(descriptor_);
    descriptor_ = -1;
}

bool isServerRunning()
{
    std::error_code error;
    if (!fs::exists("lock", error)) {
        fs::create_directory("lock", error);
        return false;
    }
    if (!fs::exists(SERVERLOCK::path, error)) return false;
    SERVERLOCK lock;
    if (lock.take() != SERVERLOCK::TAKEN) return true;
    lock.removeFile();
    return false;
}

void createEssentialServerDirectories()
{
    std::error_code error;
    if (!fs::exists("bin", error)) return;
    for (const char* name : {"lock", "drop", "etc", "raster", "spool", "tmp"}) fs::create_directory(name, error);
}
