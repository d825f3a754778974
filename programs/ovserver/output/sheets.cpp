/*
 * Turns waiting pages into joined jobs for the print queue, with one thread at a time for each
 * printer and way of joining. A question is noted in a list of outputinfo under its lock, either
 * by a forced start or by the look for waiting jobs, and KXDuplexingAndNestingManager starts a
 * thread for a note that has none. That thread plans a joined job, takes its sources, has it
 * written and queues it, until nothing more can be planned. The sources then move on, wait again
 * or fail together. The thread removes its note under the same lock.
 */
#include "programs/ovserver/output/sheets.h"

#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <set>

namespace {

// A page that was done at second 1000 is due from second 1180 on, complete or not. The second
// value is the pause before a thread looks again for jobs that found no room or were in other
// hands.
constexpr std::chrono::seconds longest_wait(180), between_looks_for_room(1);

// What differs between the two ways of joining: the queue read, the list in outputinfo that holds
// the questions, and the planner. The rest of the code gets one of these and never asks which it
// is.
struct KIND {
    KXQUEUE queue;
    std::list<SHEETWORK> OUTPUTINFO::*work;
    std::unique_ptr<JOINEDJOB> (*next)(int printer_id, const std::set<unsigned>& due, const HASROOM& hasRoom);
};
constexpr KIND nesting{QUEUE_NEST, &OUTPUTINFO::nesting, nextSheet};
constexpr KIND duplexing{QUEUE_DUPLEX, &OUTPUTINFO::duplexing, nextDuplexJob};
constexpr const KIND* kinds[] = {&nesting, &duplexing};

// Keeps one entry for each printer, so a second question is added to the first and starts no
// second thread. The entries must not move in memory, because a running thread holds a reference
// to its own; a std::list leaves them where they are.
void ask(const KIND& kind, int printer_id, std::set<unsigned> due)
{
    const std::lock_guard lock(outputinfo.lock);
    std::list<SHEETWORK>& list = outputinfo.*kind.work;
    auto work = std::ranges::find(list, printer_id, &SHEETWORK::printer_id);
    if (work == list.end()) work = list.insert(list.end(), SHEETWORK{.printer_id = printer_id});
    work->asked = true;
    work->due.merge(due);
}

// Only notes the question; the joining itself happens later in a thread. Without OUTPUT_WHAT_WAITS
// nothing is declared due, so only what is complete gets printed. An id of 0 or less is accepted
// and ignored, an unknown printer gives -1.
int force(const KIND& kind, int printer_id, unsigned flags)
{
    if (printer_id <= 0) return 0;
    if (!KXPeekDBFile<TYPE_PRINTER>(printer_id)) return -1;
    std::set<unsigned> due;
    if (flags & OUTPUT_WHAT_WAITS)
        for (const auto& job : KXJobGetGenericQueue(kind.queue, printer_id)) due.insert(job->id);
    ask(kind, printer_id, std::move(due));
    KXJOBNotifyQueueListeners();
    return 0;
}

// Expects at least one source. What the sources may differ in is taken from the first, except
// where a value holds only if all agree: document, pool and arrival without login. Three sources,
// the first named "a", give "a and 2 more".
KXJOB joinedJob(const JOINEDJOB& joined)
{
    const KXJOB& first = *joined.sources.front();
    KXJOB job;
    job.ownership = first.ownership;
    job.name = first.name;
    if (joined.sources.size() > 1) job.name += " and " + std::to_string(joined.sources.size() - 1) + " more";
    job.id = AllocateJobNo();
    const bool is_of_one =
        std::ranges::all_of(joined.sources, [&](const auto& source) { return source->document == first.document; });
    job.document = is_of_one ? first.document : job.id;
    std::set<unsigned> named;  // documents: for the month's bills, where all of them have one row
    for (const auto& source : joined.sources)
        if (!is_of_one && named.insert(source->document).second)
            job.comment += (job.comment.empty() ? "" : ", ") + source->name;
    job.status = JOBSTATUS_WAITING;
    job.queue = QUEUE_PRINT;
    job.submit_time = std::time(nullptr);
    job.printer_id = KXJobPrinterId(first);
    job.driver_file_name = first.driver_file_name;
    job.pagesetup_key = first.pagesetup_key;
    const auto is_of_pool = [&](const auto& source) { return source->pool_key == first.pool_key; };
    if (std::ranges::all_of(joined.sources, is_of_pool)) job.pool_key = first.pool_key;
    const auto came_without_login = [](const auto& source) { return (source->flags2 & JOB2_WITHOUT_LOGIN) != 0; };
    if (std::ranges::all_of(joined.sources, came_without_login)) job.flags2 = JOB2_WITHOUT_LOGIN;
    job.pagesetup = first.pagesetup;
    job.kept_pagesetup = first.kept_pagesetup;
    job.media_key = first.media_key;
    job.media = first.media;
    job.jobticket_key = first.jobticket_key;
    job.jobticket = first.jobticket;
    job.source = first.source;
    job.user = first.user;
    // Only the value to begin with: make gets the job by reference and can set another, as when a
    // front and back are wanted twice.
    job.copies = 1;
    job.flags = first.flags & sheet_flags;
    return job;
}

// Puts the new job in the queue and settles its sources in a single change, so that no copy is
// both on the sheet and still waiting. If a source has 4 copies to do and the sheet took 3, it
// goes back to waiting with 1; if all were taken, it moves on along its route.
int queueJoined(const JOINEDJOB& joined, KXJOB job)
{
    std::vector<KXJOBCHANGE> changes;
    for (std::size_t i = 0; i < joined.sources.size(); ++i) {
        const KXJOB& source = *joined.sources[i];
        if (const unsigned all = copiesToDo(source); joined.copies[i] < all) {
            changes.push_back({.id = source.id, .edit = [left = all - joined.copies[i]](KXJOB& rest) {
                                   rest.status = JOBSTATUS_WAITING;
                                   rest.percent = 0;
                                   setCopiesToDo(rest, left);
                               }});
        } else {
            changes.push_back({.id = source.id, .to = along_its_route});
            KXJobSetPercentage(source.id, 100);
        }
    }
    return KXJobsChange(changes, {std::move(job)});
}

// All at once: whoever cancels one of them finds the others waiting already.
void letWait(const std::vector<unsigned>& jobs, const char* for_what)
{
    std::vector<KXJOBCHANGE> changes;
    for (const unsigned id : jobs)
        changes.push_back({.id = id, .edit = [=](KXJOB& job) {
                               job.status = JOBSTATUS_WAITING;
                               job.percent = 0;
                               // An empty text also clears the reason of an earlier attempt.
                               job.waits_for = for_what;
                           }});
    KXJobsChange(changes);
}

// For sources that are active. DONE: they aren't any more.
enum RESULT { DONE, ABORTED, WAITS_FOR_ROOM, TOO_LARGE };
// The former driver is checked before anything is written. After a failure the order of the tests
// matters: an abort outranks a full disk, another try outranks a smaller job, and only when none
// of these applies do the sources fail.
RESULT makeJoinedJob(JOINEDJOB& joined, KXPAGEWRITER& writer, ABORTFLAG& abort)
{
    KXJOB job = joinedJob(joined);
    const KXSTEPLOG log(job.id);
    for (const auto& source : joined.sources)
        if (!source->waits_for.empty()) KXJobUpdate(source->id, [](KXJOB& queued) { queued.waits_for.clear(); });
    const int result =
        guarded(-1, [&] { return refuseFormerDriver(*joined.sources.front()) ? -1 : joined.make(job, abort); });
    const bool aborted = abort;  // read once: a later abort finds the job queued
    if (!aborted && result == 0 && queueJoined(joined, job) == 0) return DONE;
    // Reached when writing failed, was aborted or the job couldn't be queued. The new job lists
    // only its own files, so those of the sources remain for the next attempt.
    deleteFiles(deletableFiles(job, false));
    const bool ran_out_of_room = log.cause() == FAILURE_NO_ROOM;
    if (aborted) return ABORTED;
    if (ran_out_of_room && writer.mayTryAgain(*joined.sources.front())) return WAITS_FOR_ROOM;
    if (ran_out_of_room && joined.firstHalf()) return TOO_LARGE;
    // The failure belongs to the sheet as a whole, so all its sources get it with the same log,
    // not just the one that caused it.
    for (const auto& source : joined.sources) {
        KXJOB failed = *source;
        failJob(failed, log);
    }
    return DONE;
}

// False: somebody else works on one of them, or it was rendered anew since the sheet was planned, maybe for another
// printer.
bool join(JOINEDJOB& joined, KXPAGEWRITER& writer)
{
    ABORTFLAG abort = 0;  // also when only one of them is cancelled: the others make a sheet without it
    std::vector<unsigned> taken;
    bool as_planned = true;
    for (auto& source : joined.sources)
        if (const auto job = KXJobTake(*source, abort)) {
            taken.push_back(job->id);
            // Compared with the pages as planned: a job rendered anew since then has other files
            // or sizes, and the plan no longer fits it.
            as_planned = as_planned && job->output_pages == source->output_pages;
            source = job;  // which may have got copies back from a sheet meanwhile
        }
    const bool took_all = as_planned && taken.size() == joined.sources.size();
    const RESULT result = took_all ? makeJoinedJob(joined, writer, abort) : ABORTED;
    // Must come before the half is tried, since that takes some of the same jobs again and they
    // have to be waiting for it.
    if (result != DONE) letWait(taken, result == WAITS_FOR_ROOM ? room_on_the_disk : "");
    if (result == TOO_LARGE) return join(*joined.firstHalf(), writer);  // it has the disk to itself, too
    return took_all;
}

// Ends when nothing more is asked of it, so that no question is lost between its last look and its end.
void work(const KIND& kind, SHEETWORK& self, ABORTFLAG& abort)
{
    const int printer_id = self.printer_id;
    for (;;) {
        std::set<unsigned> due;
        {
            // Looking at the question and removing the entry happen under one lock. A question
            // asked just before is seen here, and one asked just after finds no entry and makes a
            // new one.
            const std::lock_guard lock(outputinfo.lock);
            if (abort || !self.asked) {
                (outputinfo.*kind.work).remove_if([&](const SHEETWORK& each) { return &each == &self; });
                return;
            }
            due = std::exchange(self.due, {});
            self.asked = false;
        }
        bool some_wait = false;
        guarded([&] {
            const auto next = [&] {
                // Reset for each plan, so that only the last look counts: jobs passed over earlier
                // may have found room since.
                some_wait = false;
                return kind.next(printer_id, due, [&, room = KXRoomForSteps(kind.queue)](const KXJOB& job) {
                    const bool has_room = room(job);
                    some_wait = some_wait || !has_room;
                    return has_room;
                });
            };
            // The same due jobs hold for all plans of this round, so they can fill several sheets
            // in turn. If join couldn't take all sources, the loop ends, or the same plan might
            // come up again at once.
            while (const auto joined = abort ? nullptr : next())
                if (KXPAGEWRITER writer(*joined->sources.front()); !join(*joined, writer)) {
                    some_wait = true;
                    break;
                }
        });
        // When the sleep is cut short by an abort, the top of the loop ends the thread. Otherwise
        // the thread asks itself again, and gives back the due jobs so that they don't start
        // waiting afresh.
        if (!some_wait || KX_sleepCancelAllowed(between_looks_for_room, &abort)) continue;
        const std::lock_guard lock(outputinfo.lock);
        self.asked = true;
        self.due.merge(due);
    }
}

// For each printer with waiting jobs: what is complete, and what has waited long enough.
void askForWaiting(const KIND& kind)
{
    const auto jobs = KXJobGetGenericQueue(kind.queue);
    const std::int64_t now = std::time(nullptr), latest = now - longest_wait.count();
    std::map<int, std::set<unsigned>> printers;
    for (const auto& job : jobs) {
        if (!waitsIn(kind.queue, *job)) continue;
        // Makes an entry even if no job is due, so that the printer is still asked for what is
        // complete.
        std::set<unsigned>& due = printers[KXJobPrinterId(*job)];
        // With the time at 1000, a job done at 820 is due and one done at 821 is not.
        if (job->done_time <= latest || job->done_time > now) due.insert(job->id);  // > now: the clock was set
    }
    // A printer that is switched off gets an empty set: its overdue jobs go on waiting for others.
    // One that no longer exists isn't asked at all.
    for (const auto& [printer_id, due] : printers)
        if (const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id))
            ask(kind, printer_id, printer->flags & PRINTER_ENABLED ? due : std::set<unsigned>());
}

}  // namespace

// Expects the job to have its PAGE_PRINT already, whose size and resolution the ink page takes
// over. Ink is summed by colour name: 3 copies of a page that uses 2 of a colour add 6.
void JOINEDJOB::addPage(KXJOB& job, const KXJOB& source, unsigned times)
{
    for (const RIPJOBPAGETYPE type : {PAGE_NEST, PAGE_DUPLEX})
        if (const RIPJOBPAGE* const page = KXFindRipJobPageOfType(source.output_pages, type))
            job.output_pages.push_back(pageOnSheet(source, *page, times));
    const RIPJOBPAGE* const used = KXFindRipJobPageOfType(source.output_pages, PAGE_RENDERED_INK);
    if (!used) return;
    if (!KXFindRipJobPageOfType(job.output_pages, PAGE_RENDERED_INK)) {
        const RIPJOBPAGE& print = *KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
        job.output_pages.push_back({.width = print.width,
                                    .height = print.height,
                                    .x_resolution = print.x_resolution,
                                    .y_resolution = print.y_resolution,
                                    .type = PAGE_RENDERED_INK});
    }
    // Looked up only now, since adding to output_pages may move its elements.
    std::vector<CMYKCOLOUR>& inks = KXFindRipJobPageOfType(job.output_pages, PAGE_RENDERED_INK)->colours;
    for (const CMYKCOLOUR& ink : used->colours) {
        auto sum = std::ranges::find(inks, ink.name, &CMYKCOLOUR::name);
        if (sum == inks.end()) {
            sum = inks.insert(sum, ink);
            // The copied entry already holds the use of one copy, which would otherwise be counted
            // in addition to the product below.
            sum->ink_usage = 0;
        }
        sum->ink_usage += ink.ink_usage * times;
    }
}

// Passes on steps of 5 percent or more, to spare the queue an update for each line: of 1000 lines,
// the 50th is the first reported. `all` must not be 0. The end may go unreported here, as after 96
// percent; queueJoined sets 100 itself.
void JOINEDJOB::reportProgress(unsigned done, unsigned all)
{
    constexpr unsigned least_step = 5;
    const auto percent = static_cast<unsigned>(100.0 * done / all);
    if (percent < percent_ + least_step) return;
    percent_ = percent;
    for (const auto& source : sources) KXJobSetPercentage(source->id, percent);
}

int KXOutputForceNestingJob(int printer_id, unsigned flags) { return force(nesting, printer_id, flags); }
int KXOutputForceDuplexingJob(int printer_id, unsigned flags) { return force(duplexing, printer_id, flags); }

std::vector<std::shared_ptr<const KXJOB>> jobsWaitingFor(int printer_id, KXQUEUE queue, RIPJOBPAGETYPE type)
{
    // Spares building the whole list when the printer has nothing in that queue.
    if (!KXJobGetNextJob(queue, printer_id)) return {};
    auto jobs = KXJobGetGenericQueue(queue);
    std::erase_if(jobs, [&](const auto& job) {
        const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job->output_pages, type);
        return !waitsIn(queue, *job) || !page || page->files.empty() || KXJobPrinterId(*job) != printer_id;
    });
    return jobs;
}

void KXDuplexingAndNestingManager()
{
    for (const KIND* const kind : kinds) askForWaiting(*kind);
    // Taken only after the look above, in which ask locks for itself. It is held until all threads
    // are started: a new thread needs it before it can remove its entry, so `each` stays valid
    // here. If the pool takes no thread, `runs` stays false and the next call tries again.
    const std::lock_guard lock(outputinfo.lock);
    for (const KIND* const kind : kinds)
        for (SHEETWORK& each : outputinfo.*kind->work)
            if (!each.runs)
                each.runs =
                    threadpoolExecute([kind, &each](ABORTFLAG& abort) { work(*kind, each, abort); }).has_value();
}
