#pragma once
// One daemon for each installation: a server or a render slave holds "lock/ovserver.lock" for its whole life.
// Paths count from the working directory, which is the installation.

#include <string>

// The lock of this process.
class SERVERLOCK {
public:
    static constexpr const char* path = "lock/ovserver.lock";
    // HELD: another process has it. FAILED: the file can't be opened, errno says why
    enum RESULT { TAKEN, HELD, FAILED };
    SERVERLOCK() = default;
    explicit SERVERLOCK(const std::string& installation) : path_(installation + '/' + path) {}  // another directory
    SERVERLOCK(const SERVERLOCK&) = delete;
    ~SERVERLOCK();  // gives the lock up; the file stays

    RESULT take();
    int writeProcessId();  // 0, or -1
    void removeFile();     // a stop: removes the file while it is locked, then gives the lock up

private:
    std::string path_ = path;
    int descriptor_ = -1;
};

// A daemon or a restore holds the lock. Asking never gets in the way of who takes it. True when it can't be told
bool isServerRunning();

// In safe mode a login with this path as the name and the file's content as the password may do everything. So the
// installation's owner and root, who can read it, can replace a forgotten password.
inline constexpr const char* owners_key_file = "lock/owners-key";

void createEssentialServerDirectories();  // those that a fresh installation lacks; nothing outside an installation
