/*
 * Turns a job that has to be printed plate by plate into one waiting job for each separated file.
 * splitJob asks whether the job separates, cuts up its imaged page if so, and hands the finished
 * parts back without queueing them. From the moment a part's job is built it answers for its file,
 * so a failure has to clear bare files and built parts in different ways. replaceByParts comes
 * afterwards: it queues the parts and finishes the original in one change, and takes the parts
 * back if that or the report to render_slave fails.
 */
#include "shared/render/steps/split_job.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/preprocess.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/setups.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "shared/render/job/job_step.h"
#include "shared/render/previews/preview.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <span>

namespace {

// The job of one plate, with its file as imaged page. Its name says which plate it is.
std::optional<KXJOB> partOf(const KXJOB& job, const RIPJOBPAGE& whole, const PATHENTRY& part)
{
    if (imagingSettings().mipmaps && OVIMG_GenerateMipmapsForFile(part.path)) return {};
    const auto file = OVIMG_Open(part.path);
    // The part's name uses the first colour, so a file without colours is refused here, before
    // front() is called.
    if (!file || OVIMG_Header(*file).colours.empty()) return {};
    const OVIMGHEADER& header = OVIMG_Header(*file);

    KXJOB copy = job;
    // The number is that of the whole job, not of the part: "shirt" with id 12 gives "shirt
    // (Magenta)_12".
    copy.name = job.name + " (" + header.colours.front().name + ")_" + std::to_string(job.id);
    copy.id = newJobId();
    copy.origin_id = originOfParts(job);
    copy.status = JOBSTATUS_WAITING;
    copy.queue = QUEUE_RENDER;
    copy.submit_time = std::time(nullptr);
    copy.percent = 0;
    copy.process_time = 0;
    copy.flags |= JOB_SEPARATED;
    copy.imaged_preview.clear();
    copy.rendered_preview.clear();
    // The hash is made from the name, so both change together. A job without a publication stays
    // without one.
    if (!copy.publication_name.empty()) {
        copy.publication_name += " (Separations)";
        copy.publication_hash = StringHash(copy.publication_name);
    }

    RIPJOBPAGE page;
    page.type = PAGE_IMAGED;
    page.width = header.width;
    page.height = header.height;
    page.x_resolution = header.x_resolution;
    page.y_resolution = header.y_resolution;
    page.page_number = part.number;
    page.x_scale = whole.x_scale;
    page.y_scale = whole.y_scale;
    page.flags = whole.flags;
    page.icc_profile_name = whole.icc_profile_name;
    page.bits.assign(header.colours.size(), header.bits);
    page.colours = header.colours;
    PAGEFILE& raster = page.files.emplace_back();
    raster.path = part.path;
    for (const CMYKCOLOUR& colour : page.colours) raster.plates.push_back({colour.channel, colour.channel});
    copy.output_pages = {std::move(page)};
    recountJobSize(copy);
    return copy;
}

int finishPart(KXJOB& part, const PAGESETUP& pagesetup)
{
    if (generatePreviewAndCountInk(part, pagesetup)) return -1;
    if (!imagingSettings().fixed_jobtickets || !loadJobticketIntoKXJOB(part)) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Failed to resolve jobticket");
    return -1;
}

std::optional<std::vector<KXJOB>> separate(KXJOB& job, const PAGESETUP& pagesetup, const ABORTFLAG& abort)
{
    const RIPJOBPAGE* const page = imagedPageOf(job);
    if (!page) {
        KXLOG(LOG_LEVEL_ERROR, "job %s contains no imaged pages", job.name.c_str());
        return {};
    }
    // Copied, so that the scale, flags and profile given to the parts don't depend on what becomes
    // of the job's own page list.
    const RIPJOBPAGE whole = *page;
    const std::vector<PATHENTRY> files = AutoSeparateFile(whole.files.front().path, job, pagesetup,
                                                          KXGetVariables()->print_dir, abort, KXUpdateJobProgress);
    std::vector<KXJOB> parts;
    // Stops at the first file that fails. A part enters the list before it is finished, so one
    // that fails in finishPart is cleaned up with the others.
    const bool complete = std::ranges::all_of(files, [&](const PATHENTRY& file) {
        std::optional<KXJOB> part = abort ? std::nullopt : partOf(job, whole, file);
        return part && !finishPart(parts.emplace_back(std::move(*part)), pagesetup);
    });
    if (complete && !parts.empty() && !abort) return parts;

    std::error_code ignored;
    // Parts are made in the order of the files, so their number tells where the bare files begin.
    // If the third of four files can't be opened, two parts exist and the last two files are
    // removed here.
    for (const PATHENTRY& file : std::span(files).subspan(parts.size())) std::filesystem::remove(file.path, ignored);
    for (KXJOB& part : parts) cleanupImageJobPages(part);
    return {};
}

}  // namespace

std::optional<std::vector<KXJOB>> splitJob(KXJOB& job, const PAGESETUP& pagesetup, const ABORTFLAG& abort)
{
    const int separates = AutoSeparateCheckIfKXJobWillSeparate(job, pagesetup);
    if (separates < 0) return {};
    return separates ? separate(job, pagesetup, abort) : std::vector<KXJOB>();
}

unsigned originOfParts(const KXJOB& job) { return isDraxelNestedKXJOB(job) ? job.origin_id : job.id; }

int replaceByParts(const KXJOB& job, std::vector<KXJOB> parts)
{
    const auto reported = [&job](const KXJOB& part) {
        return !render_slave || render_slave.job_added(job, part.id) >= 0;
    };
    // The parts are reported once the queues have changed. A report that fails undoes the split as
    // well.
    if (KXJobsChange({{.id = job.id, .to = QUEUE_DONE}}, parts) == 0 && std::ranges::all_of(parts, reported)) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot add job to queue");
    for (KXJOB& part : parts)
        if (KXJobRemove(part.id, false)) cleanupImageJobPages(part);
    return -1;
}
