#pragma once

#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct KXJOBCALLBACKS {                                // may be empty; run after the lock is released
    std::function<void(KXQUEUE queue, int printer_id)> queue_changed;  // 0 = every printer
    std::function<void(unsigned id, const OWNERSHIP* owner, unsigned flags)> job_changed;
    std::function<void(const std::vector<unsigned>& ids)> jobs_changed;
};
int  KXInitialiseJobQueue(KXJOBCALLBACKS callbacks);
void KXShutdownJobQueue();                             // later calls fail softly

int  KXJobAddToQueue(KXJOB job, bool front = false);   // -1: not taken: no space, or the id is there
int  KXJobUpdate(unsigned id, KXJOB job);              // keeps queue and place; -1: the job is gone
int  KXJobChange(unsigned id, const std::function<void(KXJOB& job)>& change);   // a short change that no other may cross; -1: gone
int  KXJobSetStatus(unsigned id, JOBSTATUS status);    // -1: gone; for JOBSTATUS_ACTIVE also when it no longer waits
void KXJobSetPercentage(unsigned id, double percent);                  // cut to 0 to 100
void KXJobSetPercentageProcessTimeAndFlags(unsigned id, unsigned percent, std::int64_t process_time, unsigned flags);
int  KXJobPushNextQueue(unsigned id, std::optional<KXJOB> further = {});   // with a further job: adds that in the same step
int  KXJobPushToDoneQueue(unsigned id);
int  KXJobPlotPushToPrintQueue(unsigned id);
int  KXJobRemove(unsigned id, bool input_files = true);
void KXJobMakeRoom(std::uint64_t bytes = 0);                           // removes finished jobs
void KXJobSetQueueState(KXQUEUE queue, bool running);

std::shared_ptr<const KXJOB> KXJobGetNextJob(KXQUEUE queue, int printer_id = 0);           // or null
std::shared_ptr<const KXJOB> KXJobFindByJobIDReadonly(unsigned id);                        // or null
std::vector<std::shared_ptr<const KXJOB>> KXJobGetGenericQueue(KXQUEUE queue);             // in queue order
std::vector<std::shared_ptr<const KXJOB>> KXJobGetPrintQueue(int printer_id);
std::vector<unsigned> KXJobGetQueueAsJobids(KXQUEUE queue, bool j4, const std::function<bool(const OWNERSHIP&)>& allowed = {});   // those with that J4 flag whose owner passes
bool KXJobWaiting(KXQUEUE queue, int printer_id);                      // KXJobGetNextJob would give one
int  KXJobPrinterId(const KXJOB& job);                                 // 0 = none

int  KXJOBAddQueueListener(KXQUEUE queue, KXEVENT& event);             // id above 0
void KXJOBRemoveQueueListener(int id);
void KXJOBNotifyQueueListeners(KXQUEUE queue);
void KXJobSystemsettingsChanged();                     // wakes every listener

RIPJOBPAGE* KXFindRipJobPageOfType(std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type);   // first one or null, also const
const RIPJOBPAGE* KXFindRipJobPageOfType(const std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type);
void KXCleanupJobInputPages(KXJOB& job);               // deletes received files that no other job names
void KXJobPageRemoveFiles(RIPJOBPAGE& page);
void KXJobPageRemoveFilesForDeleteJob(std::vector<RIPJOBPAGE>& pages);
std::string ElapsedTime(std::int64_t seconds);         // "%02d:%02d:%02d", from a day on "%02d days %02d:%02d:%02d"
