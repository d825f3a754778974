#include "programs/ovserver/output/render_again.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "shared/render/job/job_step.h"

#include <algorithm>

namespace {

// The copies of a page that stand on the sheet are still to be printed.
void takeOffSheet(KXJOB& source, const KXJOB& sheet)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(source.output_pages, PAGE_NEST);
    const auto part = std::ranges::find_if(sheet.output_pages, [&](const RIPJOBPAGE& each) {
        return each.type == PAGE_NEST && each.page_number == source.id;
    });
    if (!page || page->height == 0 || part == sheet.output_pages.end()) return;
    const unsigned placed = source.queue == QUEUE_NESTED ? std::max(1u, source.copies) : source.copies_printed;
    source.copies_printed = placed - std::min(placed, part->height / page->height);
}

// The pages of a sheet take its place: they move to that queue, changed. False, and nothing has changed: somebody works
// on one of them, or not all are there any more.
bool replaceByPages(const std::shared_ptr<const KXJOB>& sheet, KXQUEUE queue, const KXJOBEDIT& change)
{
    const auto takeOff = [&](KXJOB& page) {
        takeOffSheet(page, *sheet);
        change(page);
    };
    std::vector<KXJOBCHANGE> changes;
    for (const auto& page : jobsOnSheet(*sheet)) {
        if (!page || !imagedPageOf(*page)) return false;
        changes.push_back({.id = page->id, .to = queue, .edit = takeOff, .seen = page});
    }
    if (changes.empty()) return false;
    changes.push_back({.id = sheet->id, .to = out_of_the_queues, .seen = sheet});
    if (KXJobsChange(changes) != 0) return false;
    deleteFiles(deletableFiles(*sheet, false));
    return true;
}

// Takes from a job what came of its page set-up so far. With another one, that one's media, ticket and way of joining
// pages count.
KXJOBEDIT forgetRendering(KXKEY_ELEMENT pagesetup)
{
    const unsigned flags = KXGetJobFlagsForPagesetup(pagesetup), flags2 = KXGetJobFlags2ForPagesetup(pagesetup);
    return [=](KXJOB& job) {
        if (pagesetup.isSet()) {
            job.pagesetup_key = pagesetup;
            job.media_key = {};
            if (!job.jobticket_key.isSet()) job.jobticket.reset();
            job.flags = (job.flags & ~unsigned(JOB_NEST)) | flags;
            job.flags2 = (job.flags2 & ~unsigned(JOB2_DUPLEX)) | flags2;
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
        forgetRenderingMessages(job);
    };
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
          job.name.c_str(), job.driver_file_name.c_str(), nameOfItem(job.printer_id).c_str(),
          KXPeekDBFile<TYPE_PRINTER>(job.printer_id)->driver_file_name.c_str());
    return true;
}

bool renderAgain(unsigned job_id, KXKEY_ELEMENT pagesetup)
{
    constexpr KXQUEUE before_imaging[] = {QUEUE_AUTODETECT, QUEUE_IMAGE},
                      after_imaging[] = {QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT};
    const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(job_id);
    if (!job) return false;
    const KXJOBEDIT forget = forgetRendering(pagesetup);
    if (std::ranges::count(before_imaging, job->queue))
        return KXJobsChange({{.id = job_id, .edit = forget, .seen = job}}) == 0;
    const bool of_template = job->draxel_frame && pagesetup.isSet();
    if (!std::ranges::count(after_imaging, job->queue) || of_template) return false;

    if (!imagedPageOf(*job)) return replaceByPages(job, QUEUE_RENDER, forget);
    return KXJobsChange({{.id = job_id, .to = QUEUE_RENDER, .edit = forget, .seen = job}}) == 0;
}

std::vector<std::shared_ptr<const KXJOB>> jobsOnSheet(const KXJOB& sheet)
{
    std::vector<std::shared_ptr<const KXJOB>> jobs;
    for (const RIPJOBPAGE& part : sheet.output_pages)
        if (part.type == PAGE_NEST || part.type == PAGE_DUPLEX)
            jobs.push_back(KXJobFindByJobIDReadonly(part.page_number));
    return jobs;
}

bool takeSheetApart(const std::shared_ptr<const KXJOB>& sheet, const std::vector<unsigned>& held)
{
    const bool nested = KXFindRipJobPageOfType(sheet->output_pages, PAGE_NEST) != nullptr;
    return replaceByPages(sheet, nested ? QUEUE_NEST : QUEUE_DUPLEX, [&](KXJOB& page) {
        page.status =
            sheet->status == JOBSTATUS_HELD || std::ranges::count(held, page.id) ? JOBSTATUS_HELD : JOBSTATUS_WAITING;
        page.percent = 0;
    });
}

void makeLostPagesAgain()
{
    // The pages of a lost sheet go back to the render queue.
    for (const KXQUEUE queue : {QUEUE_PRINT, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX})
        for (const auto& job : KXJobGetGenericQueue(queue)) {
            if (hasWholePages(*job)) continue;
            KXLOG(LOG_LEVEL_WARNING,
                  "Files of job %s didn't reach the disk before the power failed. They are made again",
                  job->name.c_str());
            if (KXJobGiveWay(job->id) != 0) renderAgain(job->id);
        }
}
