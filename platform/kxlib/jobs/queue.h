#pragma once
// What the files of the job queue share; nobody else includes it. Each of them answers one question:
//   lists.cpp    Which jobs are there, in which order, and what do their records say?
//   changes.cpp  How does a change get to the disk, and who hears of it?
//   route.cpp    Where does a job go next?
//   workers.cpp  Who works on a job, and how is he stopped?
//   restart.cpp  What goes on after a stop or a crash?

#include "kxlib/jobs/finished_jobs.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/queue_file.h"

#include <array>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace jobqueue {

inline bool isQueue(KXQUEUE queue) { return queue >= QUEUE_SPOOL && queue <= QUEUE_ASSET; }
inline bool isFinished(KXQUEUE queue)
{
    return queue == QUEUE_DONE || queue == QUEUE_NESTED || queue == QUEUE_DUPLEXED;
}
inline bool belongsToPrinters(KXQUEUE queue)
{
    return queue == QUEUE_PRINT || queue == QUEUE_NEST || queue == QUEUE_DUPLEX;
}

// The lists of a queue: that of all its jobs, and one for each printer and for the jobs without one.
inline constexpr int all_printers = 0, no_printer = -1;
inline int printerListOf(const JOBROW& row) { return row.printer == 0 ? no_printer : row.printer; }

// Jobs in queue order, those of one printer and those of all.
class JOBORDER {
public:
    void add(const JOBROW& row);
    void remove(const JOBROW& row);
    // 0: none. Several may share a position.
    unsigned first(KXQUEUE queue, int printer, std::int64_t from = before_all_jobs, unsigned from_id = 0) const;
    std::vector<unsigned> ids(KXQUEUE queue, int printer) const;
    std::vector<int> printers(KXQUEUE queue) const;  // that have jobs there

private:
    struct PLACE {
        KXQUEUE queue;
        int printer;
        std::int64_t position;
        unsigned id;
        auto operator<=>(const PLACE&) const = default;
    };
    std::set<PLACE> places_;
};

// Documents in the order in which they came, and their pages in their order. A page may be several jobs.
struct PAGEAGE {
    unsigned document, page, id;
    explicit PAGEAGE(const JOBROW& row) : document(row.document), page(row.page), id(row.id) {}
    auto operator<=>(const PAGEAGE&) const = default;
};

struct ENTRY {
    JOBROW row;
    std::shared_ptr<const KXJOB> record;  // once it was asked for; not for finished jobs
    std::weak_ptr<const KXJOB> lent;      // the same, as long as anybody holds it
    bool outdated = false;                // the record doesn't show the row or the progress yet
    unsigned version = 0;                 // counts the records on disk
    std::optional<unsigned> percent;      // told since the record was written
    std::optional<std::int64_t> process_time;
    ABORTFLAG* worker = nullptr;  // the flag of whoever works on the job
};

// What others hear of a change.
struct NEWS {
    struct JOB {
        unsigned id;
        OWNERSHIP owner;
        unsigned flags;
    };
    std::vector<JOB> jobs;
    std::set<std::pair<KXQUEUE, int>> lists;
    bool wake = false;                 // those who wait for jobs
    std::vector<std::string> printed;  // documents of which no job is left to be printed
    bool must_last = false;            // it must outlive a power cut
};

using CHANGES = std::map<unsigned, JOBCHANGE>;  // by job

// What a printer has printed last.
struct BEGUNDOCUMENT {
    unsigned document = 0;
    std::chrono::steady_clock::time_point waits_until;  // for its next page
};

struct LISTS {  // what memory holds from a start to a stop
    std::unordered_map<unsigned, ENTRY> jobs;
    JOBORDER all, waiting;
    std::set<unsigned> failed;
    std::map<std::pair<KXQUEUE, int>, std::uint64_t> last_turns;  // of each list, by the number of the turn
    std::uint64_t turns = 0;
    std::map<int, BEGUNDOCUMENT> begun;                   // by printer
    std::unordered_map<std::string, unsigned> received;   // how many jobs name the file,
    std::unordered_map<std::string, unsigned> unprinted;  // and how many of them aren't finished
    std::set<PAGEAGE> to_print;                           // pages and sheets on their way to a printer,
    std::set<PAGEAGE> to_join;                            // and pages of which a sheet is made first
    std::map<int, std::set<PAGEAGE>> coming;              // by printer: what is still made for it
    std::unordered_map<unsigned, unsigned> on_sheets;     // on how many sheets that aren't printed yet a job stands
    CHANGES unwritten;                                    // on a full disk
    std::map<unsigned, std::int64_t> suspects;            // jobs that may be what ends the daemon, until they move on
    std::unordered_set<unsigned> cancelled_documents;
    std::set<unsigned> ending;                      // cancelled jobs that nobody works on any more
    std::deque<std::shared_ptr<const KXJOB>> gone;  // how the last jobs have ended, the newest last
    std::array<bool, QUEUE_ASSET + 1> stopped{};
    std::shared_ptr<const KXJOBCALLBACKS> callbacks;
    // Printers that stand still for what is coming, although something is ready: until when at most.
    std::map<int, std::chrono::steady_clock::time_point> standing;
    // By printer and document that is coming: until when later ones of its sender wait for it. After that none does,
    // however many pages it has.
    std::map<int, std::map<unsigned, std::chrono::steady_clock::time_point>> awaited_until;
};

struct JOBQUEUE : LISTS {
    // Held through a whole change, so that memory and disk see the changes in one order. Taken before `mutex`.
    std::mutex changing;
    QUEUEFILE file;  // its readers need no lock
    bool open = false;
    bool is_restored = false;  // the item store came from a backup without jobs
    std::int64_t last = 0;     // position given so far, but for those in front or to be printed
    NEWS news;                 // of the change

    std::mutex mutex;  // of the lists and what follows; held for moments, never while a disk works
    std::condition_variable changed;
    std::uint64_t changes = 0;      // that whoever waits for jobs has to look at
    std::set<std::string> emptied;  // folders that hold a removed document again should the power fail
    std::set<int> passed_over;      // printers
    std::set<int> out_of_reach;     // printers to which the last delivery couldn't begin
    // Printers that are sent data now, and when they last took some.
    std::map<int, std::int64_t> taking;
};
extern JOBQUEUE& q;

// lists.cpp. The first five need `mutex`, the others take it or don't need it.
ENTRY* entryOf(unsigned id);  // null: there is no such job
void list(const JOBROW& row);
void unlist(const JOBROW& row);
void keep(ENTRY& entry, const std::shared_ptr<const KXJOB>& record);
std::int64_t placeToPrint(const JOBROW& row);
std::optional<JOBROW> rowOf(unsigned id);
std::shared_ptr<const KXJOB> recordOf(unsigned id);  // with all that the row says; null: there is no such job
std::vector<unsigned> pagesOf(const KXJOB& sheet);   // the jobs that stand on it; other jobs have none
void rememberEnd(const KXJOB& job);                  // before it goes, for goneJobsOf

// changes.cpp. `change` takes `changing`, runs one change and tells of it when the lock is free. The others belong into
// it, or into the start.
int change(const std::function<int()>& change);  // its result; -1 also when the queue is shut down
JOBCHANGE changeOf(const KXJOB& job, KXQUEUE to, const KXJOBEDIT& edit = {});  // to: as in KXJOBCHANGE
JOBCHANGE entering(KXJOB job, bool in_front);
// Writes the changes, then shows them. Active jobs among them get that worker. With `must_fit` nothing happens when
// there is no room: -1.
int commit(CHANGES changes, bool must_fit = false, ABORTFLAG* worker = nullptr);
int remove(unsigned id, bool input_files);

// route.cpp
KXQUEUE alongRoute(const KXJOB& job, std::optional<KXJOB>& record);  // `record` is the job as it needs to be there
bool goesInFront(const KXJOB& job, KXQUEUE queue);
// The pools whose documents wait for another printer: this one has left the pool, or can't print while that one can.
std::set<KXKEY_ELEMENT> poolsThatSpare(int printer_id);

// workers.cpp. The first two need `mutex`, and the last three belong into a change; the last one to its end.
void keepWorker(ENTRY& entry, ABORTFLAG* worker);  // after a change of the job
// Jobs that may be what ends the daemon are tried one at a time, so that only the guilty one fails. Those that this
// worker has already don't count, since a sheet is made of several.
bool anotherSuspectRuns(const JOBROW& row, const ABORTFLAG* worker = nullptr);
ABORTFLAG* workerOf(unsigned id);  // his flag; null: nobody works on the job
// A cancel that comes while a job moves on also ends what it becomes: the parts of a page, or the rest of a document.
// Empty: nothing else is to end with the job.
std::optional<KXCANCELSCOPE> cancelOfWhatFollows(const KXJOB& job);
int cancel(unsigned id, KXCANCELSCOPE scope);
void endCancelledJobs();  // of which their workers have let go

}  // namespace jobqueue
