#pragma once
// Jobs that are printed together: pages that share a sheet, and the front and back sides of a document. They wait in
// queues of their own until they are complete, or until somebody says that what waits is to be printed.

#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

// What is asked of a printer, and the thread that does it. Guarded by the lock of outputinfo.
struct SHEETWORK {
    int printer_id = 0;
    bool asked = false;      // since the thread looked last
    std::set<unsigned> due;  // jobs that wait no longer for others, as asked since then
    bool runs = false;
};

// Several jobs that become one.
class JOINEDJOB {
public:
    virtual ~JOINEDJOB() = default;
    // Writes the files and adds them to the job, which begins like the first source, bound for the print queue.
    // Negative: failed, or aborted.
    virtual int make(KXJOB& job, ABORTFLAG& abort) = 0;
    // Of one that is too large for the disk: a part that can be printed by itself. Null: there is none.
    virtual std::unique_ptr<JOINEDJOB> firstHalf() const { return nullptr; }

    std::vector<std::shared_ptr<const KXJOB>> sources;
    std::vector<unsigned> copies;  // that it takes of each source, which goes on waiting with the others

protected:
    // The job, which has its page to print, holds that of a source so many times: it gets the ink, and an entry by
    // which it can be taken apart again.
    static void addPage(KXJOB& job, const KXJOB& source, unsigned times);
    void reportProgress(unsigned done, unsigned all);  // as that of the sources; may be called for every line

private:
    unsigned percent_ = 0;
};

// What a sheet's job has of its pages' flags; they are alike on all of them.
constexpr unsigned sheet_flags = JOB_J4 | JOB_ICC_TARGET;

// Null: nothing is complete, and nothing incomplete has a job that is due. What has no room, by its first job, is
// passed over.
using HASROOM = std::function<bool(const KXJOB& first)>;
std::unique_ptr<JOINEDJOB> nextSheet(int printer_id, const std::set<unsigned>& due, const HASROOM& hasRoom);
std::unique_ptr<JOINEDJOB> nextDuplexJob(int printer_id, const std::set<unsigned>& due, const HASROOM& hasRoom);
std::unique_ptr<JOINEDJOB> nextDraxelSheet(int printer_id, const HASROOM& hasRoom);

// pixels
struct SHEETSIZE {
    unsigned width = 0, height = 0;
};
// for a job with a page for nesting. Empty: its media set-up gives none
std::optional<SHEETSIZE> mediaSheetSize(const KXJOB& job);
unsigned pixelsOnSheet(double inches, double resolution);  // 0 to 2^30

// A list of a queue's jobs may hold one that has left it meanwhile: that is rendered for another printer, and would be
// printed twice.
inline bool waitsIn(KXQUEUE queue, const KXJOB& job) { return job.queue == queue && job.status == JOBSTATUS_WAITING; }

// A printer's waiting jobs of that queue, in order.
std::vector<std::shared_ptr<const KXJOB>> jobsWaitingFor(int printer_id, KXQUEUE queue, RIPJOBPAGETYPE type);

void KXDuplexingAndNestingManager();  // looks for what is complete, or has waited long enough, and starts its threads
