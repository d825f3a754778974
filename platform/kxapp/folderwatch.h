#pragma once
// Changes in a folder and everything below it. One object for each watched folder, used by one thread.

#include "kxlib/threads/abort.h"

#include <chrono>
#include <map>
#include <memory>
#include <string>

class FolderWatch {
public:
    // null: it can't be watched, logged with the reason
    static std::unique_ptr<FolderWatch> open(const std::string& folder);
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;

    // True: something may have changed; the first call answers so at once. False: the time is over, or the abort flag
    // is set. A change after a quiet time is told at once, further ones at most every 2 seconds.
    bool wait(std::chrono::milliseconds atMost, const ABORTFLAG* abort);

private:
    explicit FolderWatch(std::string folder, int descriptor) : folder_(std::move(folder)), descriptor_(descriptor) {}
    bool watch(const std::string& folder);  // it and its subfolders
    bool read();                            // false: no event was there

    std::string folder_;
    int descriptor_;
    std::map<int, std::string> watched_;  // by watch descriptor
    bool changed_ = true;
    std::chrono::steady_clock::time_point told_{};
};
