#include "programs/ovserver/job_names.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/store/store.h"

static std::string nameOf(KXKEY_ELEMENT key, unsigned storage_class)
{
    std::string name;
    if (key.isSet()) KXDBFindIdFromKey(key, storage_class, &name);
    return name;
}

JOBNAMES namesForJob(const KXJOB& job)
{
    return {nameOf(job.pagesetup_key, TYPE_PAGESETUP), nameOf(mediaKeyOfJob(job), TYPE_MEDIASETUP),
            KXGetDBFINFO(KXJobPrinterId(job)).value_or(DBASEFILEINFO()).name};
}

KXKEYTO<TYPE_MEDIASETUP> mediaKeyOfJob(const KXJOB& job)
{
    if (job.media_key.isSet()) return job.media_key;
    if (job.pagesetup) return job.pagesetup->media_key;
    const auto stored = KXPeekDBItemUsingKey(job.pagesetup_key, TYPE_PAGESETUP);
    return stored ? stored->get<TYPE_PAGESETUP>()->media_key : KXKEYTO<TYPE_MEDIASETUP>();
}
