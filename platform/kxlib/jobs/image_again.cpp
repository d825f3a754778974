#include "kxlib/jobs/image_again.h"

#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"

#include <algorithm>
#include <filesystem>

bool canBeImagedAgain(const KXJOB& job)
{
    std::error_code error;
    return job.document_page > 0 && !(job.flags & JOB_SEPARATED) &&
           std::filesystem::exists(receivedFile(job).path, error);
}

bool hasWholePages(const KXJOB& job)
{
    const auto isWhole = [](const PAGEFILE& file) {
        std::error_code error;
        const bool is_on_disk = !file.path.empty();  // a description of the rendered page has none
        return !is_on_disk || (std::filesystem::file_size(file.path, error) >= file.size && !error);
    };
    return std::ranges::all_of(job.output_pages,
                               [&](const RIPJOBPAGE& page) { return std::ranges::all_of(page.files, isWhole); });
}

void forgetPages(KXJOB& job)
{
    job.size = receivedFile(job).size;
    job.output_pages.clear();
    job.imaged_preview.clear();
    job.rendered_preview.clear();
    job.pagesetup.reset();
    job.media.reset();
    job.printer_id = 0;
    job.driver_file_name.clear();
    job.done_time = 0;
    if (job.status == JOBSTATUS_WAITING_MEDIA) {  // only a rendered page can: whoever releases it has read the reason
        job.status = JOBSTATUS_HELD;
        job.flags2 |= JOB2_CUT_OFF;
    } else if (job.status != JOBSTATUS_HELD) {  // a page that waited so keeps the reason when it is held
        job.waits_for.clear();
    }
}

int KXJobGiveWay(unsigned id)
{
    const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
    if (!job || !canBeImagedAgain(*job)) return -1;
    if (KXJobsChange({{.id = id, .to = QUEUE_IMAGE, .edit = forgetPages, .seen = job}}) != 0) return -1;
    deleteFiles(deletableFiles(*job, false));
    return 0;
}
