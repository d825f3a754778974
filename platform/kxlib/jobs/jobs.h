#pragma once
// The jobs of all queues. A record is never changed in place: callers hold a job as it was when they looked. Whoever
// changes a job gives a function, which the queue applies to the job as it is by then. It sets what its caller has made
// or decided and leaves the rest, so that nobody undoes what others have done meanwhile.
//
// Any thread may call any function. What a call has changed outlives the daemon when it returns, so a restart resumes
// where that stopped; progress alone is not written. A power cut may take the last changes, but no document that has
// left the spool queue and no copy that was printed: these calls wait for the disk. Callbacks hear of a change when the
// queue's locks are free.

#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

struct KXJOBCALLBACKS {                                                // may be empty
    std::function<void(KXQUEUE queue, int printer_id)> queue_changed;  // its list; printer 0 = every printer
    std::function<void(unsigned id, const OWNERSHIP* owner, unsigned flags)> job_changed;
    std::function<void(const std::vector<unsigned>& ids)> jobs_changed;  // several at once
};

// Loads the queues of "<item database>.jobs". Jobs that a stop or a crash interrupted are waiting again. What a crash
// left of files that no job names is removed, but a document that is still to be printed gets a job, which is held. The
// item store must be open. -1: the file can't be used.
int KXInitialiseJobQueue(KXJOBCALLBACKS callbacks);
void KXShutdownJobQueue();  // later calls fail softly
int KXSyncJobs();           // all changes so far outlive a power cut when it returns. -1: they may not

// A change to a job. It runs under the queue's lock: it does no input or output and takes no other lock.
using KXJOBEDIT = std::function<void(KXJOB& job)>;

// -1: not taken: no space, no such queue, or the id is there.
int KXJobAddToQueue(KXJOB job, bool front = false);
// From here on a change is never refused for want of space: on a full disk it holds in memory and is written later.
int KXJobUpdate(unsigned id, const KXJOBEDIT& edit);  // keeps queue and place; -1: the job is gone
// The same for several. Whoever looks for his next job sees all of them changed or none. One that is gone is left out.
int KXJobsUpdate(const std::set<unsigned>& ids, const KXJOBEDIT& edit);
// Begins a step: the job becomes active, and while it is, only its worker changes it; a client may still send the
// results of its chart. Gives the job as it is now. Null: it no longer waits in the queue where it was seen. Who has
// added an active job takes it in the same way.
//
// `abort` is the worker's flag, which lives until the job is no longer active. When it is set, the worker gives up and
// lets the job wait again, whether it was cancelled or the server stops: the queue knows what becomes of it.
//
// `printer_id`: the job must still wait for that printer. Since it was seen, it may have been moved to another one and
// rendered anew.
std::shared_ptr<const KXJOB> KXJobTake(const KXJOB& seen, ABORTFLAG& abort, int printer_id = 0);
// How much a cancel ends of a document, whose pages are jobs of their own. Until its first page is imaged, the job that
// brought it stands for all of it.
enum KXCANCELSCOPE : int {
    CANCEL_PAGE = 0,
    CANCEL_DOCUMENT = 1,  // all of its jobs that aren't finished, and those that are still to come
    CANCEL_REST = 2       // of a page in imaging also those after it
};
// Ends a job for good, wherever it is. One that nobody works on goes at once, with its files. A worker is told to stop,
// and when he has let go of the job, it ends; from rendering on it is then kept as a cancelled one. So is one that has
// the only copy of a hot folder's document, unless it has failed. -1: the job is gone.
int KXJobCancel(unsigned id, KXCANCELSCOPE scope = CANCEL_PAGE);
int KXJobSetStatus(unsigned id, JOBSTATUS status);     // -1: the job is gone
void KXJobSetPercentage(unsigned id, double percent);  // cut to 0 to 100
void KXJobSetPercentageProcessTimeAndFlags(unsigned id, unsigned percent, std::int64_t process_time, unsigned flags);

// A change of several jobs is one thing: all of it is on disk when KXJobsChange returns, or nothing has happened.
inline constexpr KXQUEUE along_its_route{~0u}, out_of_the_queues{~1u};
struct KXJOBCHANGE {
    unsigned id = 0;
    // Where it goes; one that was worked on arrives waiting. It stands at the end, but in the print queue where its
    // document belongs, and a page that is imaged again in front. 0: it keeps its place. On a render slave jobs stay
    // where they are.
    KXQUEUE to = {};
    KXJOBEDIT edit = {};
    std::shared_ptr<const KXJOB> seen = {};  // given: only if it stands there as it was, and nobody works on it
};
// -1: a job is gone or not as it should be, or a further one's id is there. Further jobs are made of the changed ones:
// active ones have their worker, and all stay with the printer that has begun with one of them.
int KXJobsChange(const std::vector<KXJOBCHANGE>& changes, std::vector<KXJOB> further = {});
// The step is done. Finished jobs make room for what the next one writes. -1: the job is gone, or the document that has
// arrived can't be put on the disk.
int KXJobPushNextQueue(unsigned id, std::optional<KXJOB> further = {}, const KXJOBEDIT& edit = {});
int KXJobPlotPushToPrintQueue(unsigned id);  // as a plot file; -1 also without a received file or a printer
// with its files; a received file goes with the last job that names it
int KXJobRemove(unsigned id, bool input_files = true);
// The same for a job that was made for one page more than its document has. After a cancel of the others it stays with
// the only copy of a hot folder's document, as they would have done.
int KXJobEndDocument(unsigned id);
void KXJobMakeRoom(std::uint64_t bytes = 0);  // removes finished jobs, the oldest first, while a disk lacks that room
// At first all run. A stopped queue gives no job, and those in work are let go.
void KXJobSetQueueState(KXQUEUE queue, bool running);

// The first waiting job of a running queue, or null. It changes nothing: a job that finds no slot stays where it is.
// The queue's one taker takes it with KXJobTake and after null asks for the next.
std::shared_ptr<const KXJOB> KXJobGetNextJob(KXQUEUE queue, int printer_id = 0);
// The same, but the first that `wanted` takes: one that nobody can take now doesn't hold up those behind it. The
// printers take turns, so many jobs of one don't hold up those of another. `wanted` is asked without a lock of the
// queue, and of each printer's first thousand jobs only.
std::shared_ptr<const KXJOB> KXJobGetNextWantedJob(KXQUEUE queue, const std::function<bool(const KXJOB& job)>& wanted);
// The same for the print queue, where documents stand in the order in which they came. Their pages are rendered side by
// side, but reach their printer in their order: a page is passed over while an earlier one is waiting or active in the
// render or print queue, or is imaged again. A document also waits for earlier ones of its sender that are still coming
// to the printer, which stands still for them for half a minute at the most. A printer that can't print begins no
// document of a pool that has one which can, and one that has left a pool begins none of its documents.
std::shared_ptr<const KXJOB> KXJobGetNextToPrint(int printer_id);
// After a page was printed: its document's next one comes first from here on. Papers of two customers mustn't mix in a
// tray, so a printer of cut sheets gets nothing else while that page is drawn or rendered, for half a minute at the
// most. A roll is cut apart anyway, and a nested sheet may hold other documents.
void KXJobFinishFirst(const KXJOB& printed);
std::shared_ptr<const KXJOB> KXJobFindByJobIDReadonly(unsigned id);  // or null
// In queue order; those of one printer, or of all.
std::vector<std::shared_ptr<const KXJOB>> KXJobGetGenericQueue(KXQUEUE queue, int printer_id = 0);
std::vector<std::shared_ptr<const KXJOB>> KXJobGetPrintQueue(int printer_id);
std::vector<std::shared_ptr<const KXJOB>> KXJobGetFailedJobs();  // of all queues
// Those with that J4 flag whose owner passes.
std::vector<unsigned> KXJobGetQueueAsJobids(KXQUEUE queue, bool j4,
                                            const std::function<bool(const OWNERSHIP&)>& allowed = {});

// A job has one printer, which is chosen when rendering begins and stored with the job.
int KXJobPrinterId(const KXJOB& job);  // its own, else its page set-up's; 0 = none
// The job's printer was deleted, or before rendering a set-up that leads to it. Such a job waits and is passed over
// until the item is restored or the job gets another.
bool KXJobLacksPrinter(const KXJOB& job);

// Printers that are known not to print now: they are silent, have an error or can't be reached. This replaces the last
// list.
void KXJobPassOverPrinters(std::set<int> printers);
bool KXPrinterCanPrint(int printer_id);  // false: it is one of those, or switched off

// The printer has all of a copy: from here on a kill doesn't repeat it, though its delivery may still go on.
void KXJobCopyPrinted(KXJOB& job);

// Whoever waits for jobs looks for one, waits here when there is none, and looks again. This returns when any job has
// entered or left a queue or changed its status since the last look, which had the number `seen`; at the latest after
// two seconds, since a disk that has room again tells nobody. It gives the number of the next look; the first one is 0.
std::uint64_t KXJobsAwait(std::uint64_t seen);
void KXJOBNotifyQueueListeners();  // for other news, such as a free slot or changed settings: everybody looks again

RIPJOBPAGE* KXFindRipJobPageOfType(std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type);  // first one or null
const RIPJOBPAGE* KXFindRipJobPageOfType(const std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type);

// Deleting files. Paths count only below the spool, print, production-temporary and drop directories, since a record
// can name those of another machine. The records forget what was deleted.
void KXJobPageRemoveFiles(RIPJOBPAGE& page);
void KXJobPageRemoveFilesForDeleteJob(std::vector<RIPJOBPAGE>& pages);  // for JOB_DELETE_INPUT_FILES: allowed ones too

std::string ElapsedTime(std::int64_t seconds);  // "%02d:%02d:%02d", from a day on "%02d days %02d:%02d:%02d"
