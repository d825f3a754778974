#include "libs/libovserver/server_lock.h"

#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

// This kind of lock belongs to the open file, so no child keeps it, and others can ask for it without taking it.
static struct flock wholeFile() { return {.l_type = F_WRLCK, .l_whence = SEEK_SET}; }

// The process that held the lock before may have removed the file after we opened it.
static bool pathNames(const std::string& path, int descriptor)
{
    struct stat named, open;
    return ::stat(path.c_str(), &named) == 0 && ::fstat(descriptor, &open) == 0 && named.st_ino == open.st_ino &&
           named.st_dev == open.st_dev;
}

SERVERLOCK::~SERVERLOCK()
{
    if (descriptor_ >= 0) ::close(descriptor_);
}

SERVERLOCK::RESULT SERVERLOCK::take()
{
    for (;;) {
        descriptor_ = ::open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0664);
        if (descriptor_ < 0) return FAILED;
        const struct flock whole_file = wholeFile();
        // A server that was started before an update may hold the other kind of lock, as earlier versions did.
        const bool taken =
            LockFileNonBlocking_KX(descriptor_) == 0 && ::fcntl(descriptor_, F_OFD_SETLK, &whole_file) == 0;
        if (taken && pathNames(path_, descriptor_)) return TAKEN;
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
    // A configuration may have led into another installation, where a server has a lock of its own.
    if (pathNames(path_, descriptor_)) ::unlink(path_.c_str());
    ::close(descriptor_);
    descriptor_ = -1;
}

bool isServerRunning()
{
    const UniqueFd file(::open(SERVERLOCK::path, O_RDWR | O_CLOEXEC));
    if (!file) return errno != ENOENT;
    struct flock held = wholeFile();
    return ::fcntl(file.get(), F_OFD_GETLK, &held) != 0 || held.l_type != F_UNLCK;
}

void createEssentialServerDirectories()
{
    std::error_code error;
    if (!fs::exists("bin", error)) return;
    for (const char* name : {"lock", "drop", "etc", "raster", "spool", "tmp"}) fs::create_directory(name, error);
}
