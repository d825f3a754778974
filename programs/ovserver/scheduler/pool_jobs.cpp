#include "programs/ovserver/scheduler/pool_jobs.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/render_again.h"

#include <map>
#include <mutex>

namespace {

int printerOf(KXKEY_ELEMENT pagesetup)
{
    const std::optional<PAGESETUPREF> found = findPagesetupRef(pagesetup);
    return found ? found->printer_id : 0;
}

// `member` for the first page of a document that goes, and for the others what that one has got.
KXKEY_ELEMENT sameForDocument(const KXJOB& job, KXKEY_ELEMENT member)
{
    constexpr std::size_t most_known = 1000;
    static std::mutex mutex;
    static std::map<std::pair<unsigned, int>, KXKEY_ELEMENT> members;  // by document and the printer that it leaves
    const std::lock_guard lock(mutex);
    if (members.size() >= most_known) members.clear();
    KXKEY_ELEMENT& same = members[{job.document, KXJobPrinterId(job)}];
    if (!KXPrinterCanPrint(printerOf(same))) same = member;
    return same;
}

bool waitsForItsOtherSides(const KXJOB& job)
{
    const bool has_begun = job.queue == QUEUE_RENDER || job.document_page > 1;
    return job.flags2 & JOB2_DUPLEX && job.queue != QUEUE_PRINT && has_begun;
}

}  // namespace

bool goToOtherMember(const KXJOB& job)
{
    if (job.status != JOBSTATUS_WAITING || waitsForItsOtherSides(job)) return false;
    KXKEY_ELEMENT member = KXJobOtherMember(job);
    if (member.isSet()) member = sameForDocument(job, member);
    if (!member.isSet() || !renderAgain({job.id}, member, job.pool_key).empty()) return false;
    KXLOG(LOG_LEVEL_JOB, "Job %s goes to the printer %s, since %s can't print now", job.name.c_str(),
          nameOfItem(printerOf(member)).c_str(), nameOfItem(KXJobPrinterId(job)).c_str());
    return true;
}

void leavePrintersThatCannotPrint()
{
    if (!KXGetFirstDBFileId(TYPE_PAGESETUPPOOL)) return;
    for (const DBASEFILEINFO& printer : KXGetDBListNonPacket(TYPE_PRINTER)) {
        if (KXPrinterCanPrint(printer.id)) continue;
        for (const auto& job : KXJobGetPrintQueue(printer.id)) goToOtherMember(*job);
        for (const auto& job : KXJobGetGenericQueue(QUEUE_NEST))
            if (KXJobPrinterId(*job) == printer.id) goToOtherMember(*job);
    }
}
