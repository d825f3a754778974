#pragma once
// Makes jobs of the files in one drop folder, one at a time. A kill or a power cut at any moment loses and doubles
// nothing:
// 1. The job enters the spool queue. As long as it lacks its document, the next start removes it.
// 2. The document is moved into the spool.
// Where it can't be moved, as from another disk or when it has another name elsewhere, it is copied:
// 1. The file is entered in a list, with the number of its job.
// 2. The document is copied and then removed from the folder. After a start, a listed file whose job has it is removed
//    when it is seen, since the drive may come later.
// 3. The file leaves the list. Only one that the server may not remove stays in both.

#include "kxlib/files/unique_fd.h"
#include "kxlib/items/keys.h"
#include "programs/ovserver/inputs/inputs.h"

#include <chrono>
#include <filesystem>
#include <map>
#include <string>
#include <sys/stat.h>

class FILETAKER {
public:
    explicit FILETAKER(std::shared_ptr<const KXINPUT> input);

    const std::string source;  // that of its jobs

    // `path` leads to the file, `opened` is that file and `rested` its status when it had rested; `name` is its path
    // below the folder. Gives the reason why it is still to be taken, or empty text.
    std::string take(const UniqueFd& opened, const struct stat& rested, const std::filesystem::path& path,
                     const std::string& name, std::chrono::seconds receive_time);

    // Whether the file was taken and is still there, perhaps under another name. `device` is the folder's: what stays
    // on a share is remembered while that isn't mounted.
    bool hasTaken(const std::filesystem::path& folder, const std::filesystem::path& path, const std::string& name,
                  const DIRENTRY& entry, dev_t device);
    void forgetMissing(const std::filesystem::path& folder, dev_t device);

private:
    struct TAKEN {
        std::int64_t size = 0, seconds = 0, nanoseconds = 0;  // the last two: when it was changed
        unsigned job_id = 0;                                  // while it is being taken
        bool seen = false;                                    // since the last call of forgetMissing
        bool to_remove = false;                               // when it is seen
    };
    enum REMOVAL {
        REMOVED,
        MUST_STAY,     // the server isn't allowed to remove it
        OUT_OF_REACH,  // its drive doesn't answer
        IS_GONE        // there is none or a newer one under that name
    };
    std::string copy(const UniqueFd& opened, const std::filesystem::path& path, const std::string& name,
                     const TAKEN& file, const std::string& spool_path);  // the reason why it can't, or empty text
    static REMOVAL remove(const std::filesystem::path& path, const TAKEN& taken);
    bool wasRenamed(const std::filesystem::path& folder, const std::filesystem::path& path, const std::string& name);
    bool writeList() const;

    const std::shared_ptr<const KXINPUT> input_;
    const std::string list_;
    std::map<std::string, TAKEN> taken_;  // by path below the folder
    dev_t device_ = 0;                    // where they were seen last
};
