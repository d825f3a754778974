#pragma once
// Changes in a folder and everything below it, also when another file system is mounted there. One object for each
// watched folder, used by one thread.

#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <map>
#include <memory>
#include <string>

class FolderWatch {
public:
    // The folder may come later. null: it can't be watched, logged with the reason
    static std::unique_ptr<FolderWatch> open(const std::string& folder);
    // True: something may have changed; the first call answers so at once. False: the time is over, or the abort flag
    // is set. A change after a quiet time is told at once, further ones at most every 2 seconds.
    bool wait(std::chrono::milliseconds atMost, const ABORTFLAG* abort);

    // What the last wait knew of a file's writer. Nothing is known of files that lay there before the watch began, and
    // of writers on other machines.
    enum WRITER { UNKNOWN, WRITING, CLOSED };
    WRITER writerOf(const std::string& path) const;

private:
    explicit FolderWatch(std::string folder, int descriptor);
    bool watch(const std::string& folder);  // it and its subfolders
    bool read();                            // false: no event was there
    bool isReplaced();                      // another folder lies at its path, or none

    std::string folder_;
    UniqueFd descriptor_;
    UniqueFd mounts_;
    std::map<std::string, WRITER> writers_;  // by path
    std::map<int, std::string> watched_;     // by watch descriptor
    bool changed_ = true;
    std::chrono::steady_clock::time_point told_{};
};
