#include "programs/ovserver/output/render_again.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "shared/render/job/job_step.h"

#include <algorithm>

namespace {

bool isImaged(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    return page && !page->files.empty();
}

// One of the jobs whose pages a sheet holds, without the copies that stand there.
KXJOB takenOff(const RIPJOBPAGE& part_of_sheet, const KXJOB& source)
{
    KXJOB job = source;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(source.output_pages, PAGE_NEST);
    if (!page || page->height == 0) return job;
    const unsigned placed = source.queue == QUEUE_NESTED ? std::max(1u, source.copies) : source.copies_printed;
    job.copies_printed = placed - std::min(placed, part_of_sheet.height / page->height);
    return job;
}

// The job itself, or those whose pages it holds. Empty: not all are there any more.
std::vector<KXJOB> imagedJobsOf(const KXJOB& job)
{
    if (isImaged(job)) return {job};
    std::vector<KXJOB> jobs;
    for (const RIPJOBPAGE& part : job.output_pages) {
        if (part.type != PAGE_NEST && part.type != PAGE_DUPLEX) continue;
        const std::shared_ptr<const KXJOB> source = KXJobFindByJobIDReadonly(part.page_number);
        if (!source || !isImaged(*source)) return {};
        jobs.push_back(takenOff(part, *source));
    }
    return jobs;
}

// What came of its page set-up so far. With another one, that one's media, ticket and way of joining pages count.
void forgetRendering(KXJOB& job, KXKEY_ELEMENT pagesetup)
{
    if (pagesetup.isSet()) {
        job.pagesetup_key = pagesetup;
        job.media_key = {};
        if (!job.jobticket_key.isSet()) job.jobticket.reset();
        job.flags = (job.flags & ~unsigned(JOB_NEST)) | KXGetJobFlagsForPagesetup(pagesetup);
        job.flags2 = (job.flags2 & ~unsigned(JOB2_DUPLEX)) | KXGetJobFlags2ForPagesetup(pagesetup);
    }
    job.pagesetup.reset();
    job.media.reset();
    job.printer_id = 0;
    job.driver_file_name.clear();
    job.waits_for.clear();
    job.status = JOBSTATUS_WAITING;
    job.percent = 0;
    job.done_time = 0;
    forgetErrors(job);
}

}  // namespace

bool isForFormerDriver(const KXJOB& job)
{
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(job.printer_id);
    return printer && !job.driver_file_name.empty() && printer->driver_file_name != job.driver_file_name;
}

bool refuseFormerDriver(const KXJOB& job)
{
    if (!isForFormerDriver(job)) return false;
    KXLOG(LOG_LEVEL_ERROR,
          "Job %s was rendered for the driver %s, but printer %s has %s now. Release it to render it anew",
          job.name.c_str(), job.driver_file_name.c_str(),
          KXGetDBFINFO(job.printer_id).value_or(DBASEFILEINFO()).name.c_str(),
          KXPeekDBFile<TYPE_PRINTER>(job.printer_id)->driver_file_name.c_str());
    return true;
}

bool renderAgain(unsigned job_id, KXKEY_ELEMENT pagesetup)
{
    constexpr KXQUEUE before_imaging[] = {QUEUE_AUTODETECT, QUEUE_IMAGE},
                      after_imaging[] = {QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT};
    JOBSTATUS before = JOBSTATUS_ACTIVE;
    KXJobChange(job_id, [&](KXJOB& job) {
        before = job.status;
        if (before != JOBSTATUS_ACTIVE) job.status = JOBSTATUS_HELD;  // so that nobody takes it now
    });
    const std::shared_ptr<const KXJOB> job = before == JOBSTATUS_ACTIVE ? nullptr : KXJobFindByJobIDReadonly(job_id);
    if (!job) return false;

    std::vector<KXJOB> pages;
    const bool is_sheet = !isImaged(*job), of_template = job->draxel_frame && pagesetup.isSet();
    if (std::ranges::count(before_imaging, job->queue)) pages = {*job};
    else if (std::ranges::count(after_imaging, job->queue) && !of_template) pages = imagedJobsOf(*job);
    for (KXJOB& page : pages) forgetRendering(page, pagesetup);
    const bool done = !pages.empty() && (std::ranges::count(before_imaging, job->queue)
                                             ? KXJobUpdate(job_id, pages.front())
                                             : KXJobRenderAgain(std::move(pages), is_sheet ? job_id : 0)) == 0;
    if (!done) KXJobSetStatus(job_id, before);
    return done;
}
