#include "programs/ovserver/queues/autodetect.h"

#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/plugins/table.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/threads/guarded.h"
#include "programs/ovserver/output/draxel.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <string>
#include <vector>

namespace {

// Modules stay mapped, so asking one costs no loading after the first time.
bool claims(const std::string& file_name, KXJOB& job)
{
    const PLUGIN filter(KXDllOpen(kxinputfilters, file_name));
    if (!filter) {
        KXLOG(LOG_LEVEL_ERROR, "Could not load DLL %s", file_name.c_str());
        return false;
    }
    const auto autodetect =
        KXDllSymbol<decltype(InputFilterAutodetectJobtype)>(filter.get(), "InputFilterAutodetectJobtype");
    if (!autodetect) KXLOG(LOG_LEVEL_ERROR, "Could not resolve AutoDetectJobtye for %s", file_name.c_str());
    job.autodetect_error = 0;
    return autodetect && autodetect(job) != 0;
}

// The input filter that claims the job; empty: none does. The last winner is asked first, since jobs come in runs of
// one kind.
std::string findInputFilter(KXJOB& job)
{
    static std::vector<std::string> order = [] {
        std::vector<std::string> names;
        for (const INPUTFILTERINFO& info : kxinputfilters.infos) names.push_back(info.file_name);
        return names;
    }();
    const auto found =
        std::find_if(order.begin(), order.end(), [&](const std::string& name) { return claims(name, job); });
    if (found == order.end()) return {};
    std::rotate(order.begin(), found, found + 1);
    return order.front();
}

// Whether a printer's driver has written it, in PJL, PCL, ESC/P or the like. Some put zeros in front.
bool isForAPrinter(const std::string& path)
{
    std::string head(4096, '\0');
    std::ifstream(path, std::ios::binary).read(head.data(), static_cast<std::streamsize>(head.size()));
    const std::size_t first = head.find_first_not_of('\0');
    return first != head.npos && head[first] == '\x1B';
}

std::string printableKinds()
{
    std::string kinds;
    for (const INPUTFILTERINFO& info : kxinputfilters.infos) kinds += (kinds.empty() ? "" : "; ") + info.display_name;
    return kinds;
}

// To be imaged, or to be laid out on the template that its ticket names. -1: the job fails.
int moveOn(KXJOB& job)
{
    if (!isDraxelKXJOB(job) && !isDraxelNestedKXJOB(job)) {
        if (loadJobticketIntoKXJOB(job) != 0) {  // also one that isn't fixed: it may ask for a template
            KXLOG(LOG_LEVEL_ERROR, "Unable to resolve jobticket for job %s", job.name.c_str());
            return -1;
        }
        if (job.jobticket && asksForDraxelTemplate(*job.jobticket)) return jobConvertToDraxelJob(job);
    }
    KXJobPushNextQueue(job.id);
    return 0;
}

void autodetect(KXJOB& job, const KXSTEPLOG& log)
{
    job.inputfilter_file_name = findInputFilter(job);
    if (job.inputfilter_file_name.empty()) {
        const std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
        if (settings && !(settings->options & SETTING_PLOT_UNDETECTED)) {
            KXLOG(LOG_LEVEL_WARNING, "Unknown job type job %s", job.name.c_str());
            const std::string& path = receivedFile(job).path;
            std::error_code error;
            if (std::filesystem::is_empty(path, error)) KXLOG(LOG_LEVEL_ERROR, "The file is empty");
            else if (isForAPrinter(path))
                KXLOG(LOG_LEVEL_ERROR, "The file is in the language of a printer, such as PCL or ESC/P. If it comes "
                                       "from a print dialogue, choose a driver there that writes PostScript");
            else
                KXLOG(LOG_LEVEL_ERROR, "The file is damaged or of a kind that can't be printed. These can: %s",
                      printableKinds().c_str());
            failJob(job, log);
            return;
        }
        KXLOG(LOG_LEVEL_JOB, "Unknown job type job %s submitting as plot file", job.name.c_str());
        if (KXJobPlotPushToPrintQueue(job.id) == 0) return;
        if (KXJobLacksPrinter(job)) KXJobSetStatus(job.id, JOBSTATUS_WAITING);  // it was deleted a moment ago
        else {
            KXLOG(LOG_LEVEL_ERROR,
                  "The file is damaged or of a kind that can't be printed: there is no printer to take it as it is");
            failJob(job, log);
        }
        return;
    }
    if (job.autodetect_error != 0) {
        failJob(job, log);
        return;
    }
    if (imagingSettings().fixed_jobtickets) loadJobticketIntoKXJOB(job);
    keepPagesetup(job);  // a pool has chosen one by now
    writeJobBack(job);
    if (moveOn(job) != 0) failJob(job, log);
}

}  // namespace

int autodetectNextJob(KXQUEUE queue)
{
    if (kxinputfilters.infos.empty()) {  // every document would count as a plot file
        static std::once_flag told;
        std::call_once(told,
                       [] { KXLOG(LOG_LEVEL_WARNING, "No inputfilters are available, jobs will not autodetect"); });
        return 0;
    }
    const std::shared_ptr<const KXJOB> next = KXJobGetNextJob(queue);
    if (!next) return 0;
    static ABORTFLAG abort = 0;  // it takes too little time to be looked at
    const std::shared_ptr<const KXJOB> job = KXJobTake(*next, abort);
    if (!job) return 1;
    const KXSTEPLOG log(job->id);
    KXJOB copy = *job;
    if (!guarded([&] { autodetect(copy, log); })) failJob(copy, log);
    return 1;
}
