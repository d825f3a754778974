#pragma once
// A drop folder turns the files that users copy into a directory into jobs of one page set-up. A file is taken once it
// has rested for 9 seconds and nobody has it open; where nobody can tell that, as on network drives, it rests for a
// minute, and for ten while the document lacks its end.

#include "kxapp/folderwatch.h"
#include "kxlib/files/held_path.h"
#include "kxlib/files/unique_fd.h"
#include "programs/ovserver/inputs/file_taker.h"
#include "programs/ovserver/inputs/inputs.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>

int DropFolderAdd(const std::shared_ptr<KXINPUT>& input);
void DropFolderRemove(KXINPUT& input);

// The files of one drop folder, seen and not yet taken. Used by one thread.
class DROPFOLDER {
public:
    using CLOCK = std::chrono::steady_clock;
    // `watch` is the folder's and outlives this; it may be null.
    DROPFOLDER(std::shared_ptr<const KXINPUT> input, std::string folder, const ABORTFLAG& abort,
               const FolderWatch* watch = nullptr);

    // Looks at every file and takes those that have rested. Gives the time when the next look is due without a change
    // in the folder.
    CLOCK::time_point pass(CLOCK::time_point now);

private:
    struct TRACKED {
        std::uint64_t size = 0;
        std::int64_t modified_time = 0;
        CLOCK::time_point first_seen, last_change, next_try;
        unsigned pass = 0;  // the last one that saw it
    };
    // `top` leads to the folder for as long as the pass lasts.
    void scan(const HELDPATH& top, const std::string& prefix, CLOCK::time_point now);
    void look(const std::filesystem::path& top, const std::filesystem::path& path, const std::string& name,
              const DIRENTRY& entry, CLOCK::time_point now);
    bool take(const HELDPATH& top, const std::string& name, const TRACKED& file, CLOCK::time_point now);
    UniqueFd openRested(const std::string& path, const std::string& name, const TRACKED& file, CLOCK::time_point now,
                        struct stat& status);
    bool hasRoomFor(std::uint64_t size);
    void due(CLOCK::time_point time) { next_ = std::min(next_, time); }
    // Both are logged once while the file or folder exists, or until there is another cause.
    void refuse(const std::string& name, const std::string& cause);
    void tellOfPassedOver(const std::string& name, const DIRENTRY& entry);

    const std::shared_ptr<const KXINPUT> input_;
    const std::string folder_;
    const ABORTFLAG& abort_;
    const FolderWatch* const watch_;
    FILETAKER taker_;
    std::map<std::string, TRACKED> files_;         // by path below the folder
    std::map<std::string, std::string> refusals_;  // causes, by path below the folder
    std::set<std::string> emptied_;                // subfolders from which files were taken, with a slash at the end
    // Of the pass:
    unsigned pass_ = 0;
    dev_t device_ = 0;             // what lies at the folder's path: a share may come and go
    std::uint64_t too_large_ = 0;  // the size of the smallest file that found no room
    CLOCK::time_point next_;
};
