#include "programs/ovserver/scheduler/pool_jobs.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/render_again.h"

bool goToOtherMember(const KXJOB& job)
{
    const KXKEY_ELEMENT member = job.status == JOBSTATUS_WAITING ? KXJobOtherMember(job) : KXKEY_ELEMENT();
    if (!member.isSet() || !renderAgain({job.id}, member).empty()) return false;
    const std::optional<PAGESETUPREF> chosen = findPagesetupRef(member);
    KXLOG(LOG_LEVEL_JOB, "Job %s goes to the printer %s, since %s can't print now", job.name.c_str(),
          nameOfItem(chosen ? chosen->printer_id : 0).c_str(), nameOfItem(KXJobPrinterId(job)).c_str());
    return true;
}
