/*
 * Spreads the waiting documents of a pool over its printers. shareOutPools takes a snapshot of
 * printers and their documents, first empties printers that have left the pool, then lets a free
 * printer take at most one document of another. The pool key in a job is what lets it move: mayGo
 * asks for it, and keepDocumentTogether clears it to tie pages to their printer. goToOtherPrinter
 * is a separate way in, for a single job that fails. Jobs can change meanwhile, so they are looked
 * up by id again before a move.
 */
#include "programs/ovserver/scheduler/pool_jobs.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/render_again.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <span>
#include <vector>

namespace {

using POOL = KXKEYTO<TYPE_PAGESETUPPOOL>;
using DOCUMENTS = std::map<unsigned, KXDOCUMENTJOBS>;

// A printer as one round of sharing sees it. Without a pagesetup it is no member of the pool and
// can only give documents away.
struct MEMBER {
    int printer = 0;
    KXKEY_ELEMENT pagesetup = {};
    bool can_print = false;
    DOCUMENTS documents = {};

    // Documents that wait for others to share a sheet with don't count: three of them alone give
    // 0.
    auto hasToDo() const
    {
        return std::ranges::count_if(documents, [](const auto& document) { return !document.second.waits_for_sheet; });
    }
};

// Also printers that were taken out of the pool or deleted: its jobs may still wait for them.
std::vector<MEMBER> membersOf(int pool)
{
    std::vector<MEMBER> members;
    const auto isNew = [&](int printer) { return std::ranges::count(members, printer, &MEMBER::printer) == 0; };
    const auto stored = KXPeekDBFile<TYPE_PAGESETUPPOOL>(pool);
    for (const PAGESETUPREF& member : stored ? stored->members : std::vector<PAGESETUPREF>()) {
        // A page set-up without a printer is left out, and of two for the same printer the first
        // counts.
        const std::optional<PAGESETUPREF> found = findPagesetupRef(member.key);
        if (found && found->printer_id && isNew(found->printer_id))
            members.push_back({found->printer_id, member.key, KXPrinterCanPrint(found->printer_id)});
    }
    // This may bring in printers of other pools too; mayGo turns their documents down by the pool
    // key.
    for (const int printer : KXPrintersWithJobs())
        if (isNew(printer)) members.push_back({.printer = printer});
    return members;
}

// A page among the ids that is gone, isn't waiting or lacks this pool's key keeps the whole
// document here. A document may leave held pages behind, but not a two-sided one, where they share
// sheets with the rest.
bool mayGo(const KXDOCUMENTJOBS& document, POOL pool)
{
    return std::ranges::all_of(document.ids, [&](unsigned id) {
        const auto job = KXJobFindByJobIDReadonly(id);
        const bool would_be_torn = job && document.is_held_in_part && job->flags2 & JOB2_DUPLEX;
        return job && job->status == JOBSTATUS_WAITING && job->pool_key == pool && !would_be_torn;
    });
}

// False: that printer can't make it.
bool hand(const KXDOCUMENTJOBS& document, const MEMBER& to, POOL pool)
{
    // Looked up before the move, as the log needs the name. An empty answer of renderAgain means
    // that it worked.
    const auto first = KXJobFindByJobIDReadonly(document.ids.front());
    if (!first || !renderAgain(document.ids, to.pagesetup, pool).empty()) return false;
    KXLOG(LOG_LEVEL_JOB, "Job %s goes to the printer %s", first->name.c_str(), nameOfItem(to.printer).c_str());
    return true;
}

// The first document that may go has left `from` then.
bool take(const MEMBER& free, MEMBER& from, POOL pool)
{
    // The search itself does the move: hand comes last in the condition, and if it fails the next
    // document is tried. The map is sorted by number, so the lowest goes first.
    const auto taken = std::ranges::find_if(from.documents, [&](const auto& entry) {
        const KXDOCUMENTJOBS& document = entry.second;
        return !(from.can_print && document.waits_for_sheet) && mayGo(document, pool) && hand(document, free, pool);
    });
    if (taken == from.documents.end()) return false;
    // Keeps the count of `from` right for the next free printer.
    from.documents.erase(taken);
    return true;
}

// Documents of a printer that has left the pool. The others get them at once, also if they are busy or off, or what
// comes later would overtake them.
void handOver(const DOCUMENTS& documents, std::span<MEMBER> members, POOL pool)
{
    for (const auto& [number, document] : documents) {
        if (members.empty() || !mayGo(document, pool)) continue;
        // Sorted anew for each document: printers that can print first, then those with least to
        // do. If two that can print have 2 and 0 documents, the next two go to the second one.
        std::ranges::sort(members, {},
                          [](const MEMBER& member) { return std::pair(!member.can_print, member.hasToDo()); });
        const auto taker =
            std::ranges::find_if(members, [&](const MEMBER& member) { return hand(document, member, pool); });
        // The taker's count grows for the next sorting. If nobody took it, mayGo is asked again,
        // since a page may have begun meanwhile.
        if (taker != members.end()) taker->documents.emplace(number, document);
        else if (const auto first = KXJobFindByJobIDReadonly(document.ids.front()); first && mayGo(document, pool))
            keepDocumentTogether(*first);  // nobody else can print it
    }
}

void shareOut(POOL pool, std::vector<MEMBER> members)
{
    for (MEMBER& member : members) member.documents = KXJobsOfPrinter(member.printer);
    const auto isMember = [](const MEMBER& printer) { return printer.pagesetup.isSet(); };
    // Members keep the pool's order at the front; `former` begins where they end.
    const auto former = std::ranges::stable_partition(members, isMember);
    for (const MEMBER& printer : former) handOver(printer.documents, {members.begin(), former.begin()}, pool);
    // Left in, they would count below as members that can't print.
    members.erase(former.begin(), members.end());

    const auto isFree = [](const MEMBER& member) {
        return member.can_print && KXPrinterHasNothingToPrint(member.printer);
    };
    const auto others = std::ranges::stable_partition(members, isFree);
    for (auto free = members.begin(); free != others.begin(); ++free) {
        // Sorted again for each free printer, as take changes the counts: those that can't print
        // first, then those with most to do.
        std::ranges::sort(others, std::greater(),
                          [](const MEMBER& member) { return std::pair(!member.can_print, member.hasToDo()); });
        for (MEMBER& other : others) {
            // With a difference of one, they would hand it to and fro.
            const bool has_more = other.hasToDo() > free->hasToDo() + 1;
            // With 2 against 0 one goes and both have 1; with 1 against 0 it stays. A printer that
            // can't print gives up its last one too. If nothing of this one may go, the next is
            // asked.
            if ((has_more || !other.can_print) && take(*free, other, pool)) break;
        }
    }
}

}  // namespace

void shareOutPools()
{
    for (const DBASEFILEINFO& pool : KXGetDBListNonPacket(TYPE_PAGESETUPPOOL)) shareOut(pool.key, membersOf(pool.id));
}

void keepDocumentTogether(const KXJOB& begun)
{
    if (!KXGetFirstDBFileId(TYPE_PAGESETUPPOOL)) return;
    // A document that isn't found there gives an empty entry, and the loop does nothing.
    const KXDOCUMENTJOBS pages = KXJobsOfPrinter(KXJobPrinterId(begun))[begun.document];
    for (const unsigned id : pages.ids)  // one by one, since any of them may end meanwhile
        if (const auto job = KXJobFindByJobIDReadonly(id); job && job->pool_key.isSet())
            KXJobUpdate(id, [](KXJOB& page) { page.pool_key = {}; });
}

bool goToOtherPrinter(unsigned job_id, const std::string& why)
{
    const auto job = KXJobFindByJobIDReadonly(job_id);
    if (!job || !job->pool_key.isSet() || job->queue == QUEUE_AUTODETECT || job->queue == QUEUE_PRINT) return false;
    if (job->draxel_frame || isDraxelNestedKXJOB(*job)) return false;  // the sheet of its template would fall apart
    const int printer = KXJobPrinterId(*job);
    std::vector<MEMBER> others = membersOf(KXDBFindIdFromKey(job->pool_key, TYPE_PAGESETUPPOOL));
    std::erase_if(others, [=](const MEMBER& m) { return m.printer == printer || !m.pagesetup.isSet(); });
    if (others.empty()) return false;
    const LOGMESSAGE warning{.module = "pool",
                             .text = "The printer " + nameOfItem(printer) + " can't print it: " + why,
                             .time = std::time(nullptr),
                             .level = LOG_LEVEL_WARNING,
                             .job_id = job_id};
    // Written before the move, so the warning stays in the log even if renderAgain refuses.
    KXJobUpdate(job_id, [&](KXJOB& queued) { queued.log.push_back(warning); });
    // The first that can print, or the first of all if none can: false is less than true, and of
    // equals max_element gives the first.
    const KXKEY_ELEMENT pagesetup = std::ranges::max_element(others, {}, &MEMBER::can_print)->pagesetup;
    // No pool is passed on, so the job isn't shared out again.
    return renderAgain({job_id}, pagesetup, {}, true).empty();
}
