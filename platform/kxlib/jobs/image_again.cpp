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

int KXJobGiveWay(unsigned id)
{
    const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
    if (!job || !canBeImagedAgain(*job)) return -1;
    const auto forgetPages = [](KXJOB& page) {
        page.size = receivedFile(page).size;
        page.output_pages.clear();
        page.imaged_preview.clear();
        page.rendered_preview.clear();
        page.pagesetup.reset();
        page.media.reset();
        page.printer_id = 0;
        page.driver_file_name.clear();
        page.done_time = 0;
        page.waits_for.clear();
    };
    if (KXJobsChange({{.id = id, .to = QUEUE_IMAGE, .edit = forgetPages, .seen = job}}) != 0) return -1;
    deleteFiles(deletableFiles(*job, false));
    return 0;
}
