#pragma once
// A drop folder turns the files that users copy into a directory into jobs of one page set-up. A file is taken once it
// has rested for 9 seconds and nobody has it open; where nobody can tell that, as on network drives, it rests for a
// minute, and for ten while the document lacks its end. What happens in between is safe against a kill: the job stands
// in the spool queue before its file moves there, and a file whose job never got that far lies in the folder again
// after the next start.

#include "kxapp/folderwatch.h"
#include "kxlib/files/unique_fd.h"
#include "programs/ovserver/inputs/inputs.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <sys/types.h>
#include <vector>

struct DIRENTRY;

int DropFolderAdd(const std::shared_ptr<KXINPUT>& input);
void DropFolderTidy(const KXINPUT& input);  // removes a default folder that is empty and that no input serves any more
std::string dropFolderPath(const KXINPUT& input);
// Whether the input's folder is, holds or lies in one whose files are others': of another of these inputs, of a
// destination, or of all of them. That is logged, and the input must not be served.
bool wouldTakeFilesOfOthers(const KXINPUT& input, const std::vector<std::shared_ptr<KXINPUT>>& inputs);
bool isDropFolderServed(const KXINPUT& input);  // for this input's item

// The files of one drop folder, seen and not yet taken. Used by one thread.
class DROPFOLDER {
public:
    using CLOCK = std::chrono::steady_clock;
    // `watch` is the folder's and outlives this; it may be null.
    DROPFOLDER(std::shared_ptr<const KXINPUT> input, std::string folder, const ABORTFLAG& abort,
               const FolderWatch* watch = nullptr);

    void putBackInterrupted();  // files that a kill caught on their way to another file system
    // Looks at every file and takes those that have rested. Gives the time when the next look is due without a change
    // in the folder.
    CLOCK::time_point pass(CLOCK::time_point now);

private:
    struct TRACKED {
        std::uint64_t size = 0;
        std::int64_t modified_time = 0;
        CLOCK::time_point first_seen, last_change, next_try;
        unsigned pass = 0;    // the last one that saw it
        dev_t device = 0;     // of the drop folder at that time
        bool copied = false;  // its job has a copy, since the server may not take the file out of its folder
    };
    // `top` leads to the folder for as long as the pass lasts.
    void scan(const std::string& top, const std::string& prefix, CLOCK::time_point now);
    void look(const std::string& name, const DIRENTRY& entry, CLOCK::time_point now);
    bool take(const std::string& top, const std::string& name, TRACKED& file, CLOCK::time_point now);
    UniqueFd openRested(const std::string& path, const std::string& name, const TRACKED& file, CLOCK::time_point now);
    void forgetMissing();
    void due(CLOCK::time_point time) { next_ = std::min(next_, time); }
    void refuse(const std::string& name, const std::string& cause);  // logged once while the file or folder exists

    // The files that were copied are remembered beyond a restart, or they would be printed again.
    std::string copiedList() const;
    void recallCopied();
    void recordCopied(const std::string& name, const TRACKED& file) const;

    const std::shared_ptr<const KXINPUT> input_;
    const std::string folder_;
    const ABORTFLAG& abort_;
    const FolderWatch* const watch_;
    std::map<std::string, TRACKED> files_;  // by path below the folder
    std::set<std::string> refusals_;        // paths below the folder
    unsigned pass_ = 0;
    dev_t device_ = 0;         // what lies at the folder's path: a share may come and go
    bool listed_all_ = false;  // in this pass
    bool refused_ = false;     // the spool takes no job, so the other files wait as well
    CLOCK::time_point next_;
};
