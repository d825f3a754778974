/*
 * Changes the working copy of a job while a step runs and carries it back into the queue. Set-ups,
 * messages and output pages change in the copy first; progress and failure are written to the
 * queue here, the other changes wait for their caller. On the way to rendering, choosePrinter has
 * to come before dropFormerMedia, which compares the attached media set-up's driver with the one
 * entered there. Times count from submit_time, which beginJobStep renews outside a render slave.
 */
#include "shared/render/job/job_step.h"

#include "kxlib/colour/icc.h"
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/step.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <filesystem>
#include <initializer_list>

void replaceJob(KXJOB& queued, const KXJOB& job)
{
    const auto pool = queued.pool_key;
    queued = job;
    queued.pool_key = pool;  // the printer may have begun with the document since the copy was made
}

int writeJobBack(const KXJOB& job)
{
    return KXJobUpdate(job.id, [&](KXJOB& queued) { replaceJob(queued, job); });
}

static void writeProgressBack(KXJOB& job)
{
    job.process_time = std::time(nullptr) - job.submit_time;
    writeJobBack(job);
    if (render_slave) render_slave.job_updated(job);
}

void updateJobStep(KXJOB& job, unsigned percent)
{
    job.percent = percent;
    job.flags &= ~JOB_SECOND_PHASE;
    writeProgressBack(job);
}

void stopJobStep(KXJOB& job)
{
    job.status = JOBSTATUS_WAITING;
    updateJobStep(job, 0);
}

// The old errors have to go first. addMessages skips a text that the job has already, so an error
// that happens again would else stay as the earlier entry.
void takeErrors(KXJOB& job, const KXSTEPLOG& log)
{
    forgetErrors(job);
    addMessages(job, log.messages());
}

void addMessages(KXJOB& job, const std::vector<LOGMESSAGE>& messages)
{
    for (const LOGMESSAGE& message : messages) {
        if (std::ranges::count(job.log, message.text, &LOGMESSAGE::text) != 0) continue;
        job.log.push_back(message);
        job.log.back().queue = job.queue;
    }
}

// A lower level is a graver one: what lies below LOG_LEVEL_WARNING goes, warnings and milder
// messages stay.
void forgetErrors(KXJOB& job)
{
    std::erase_if(job.log, [](const LOGMESSAGE& message) { return message.level < LOG_LEVEL_WARNING; });
}

// Goes by the queue that addMessages has stamped on a message, whatever its level. Messages from
// QUEUE_IMAGE stay.
void forgetRenderingMessages(KXJOB& job)
{
    std::erase_if(job.log, [](const LOGMESSAGE& message) {
        constexpr KXQUEUE queues[] = {QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT};
        return std::ranges::count(queues, message.queue) != 0;
    });
}

// Adds before it forgets, so errors that the step logged on its way go too. takeErrors has the
// other order and keeps them.
void keepWarnings(KXJOB& job, const KXSTEPLOG& log)
{
    addMessages(job, log.messages());
    forgetErrors(job);
}

// Sets single fields of the queue's record, so that set-ups and pages half made in the working
// copy don't reach it. takeErrors comes first because the log is copied from there.
void AddErrorMessagesToKXJOBAndUpdate(KXJOB& job, const KXSTEPLOG& log)
{
    takeErrors(job, log);
    const unsigned rest_failed = log.cause() == FAILURE_OF_DOCUMENT ? JOB2_REST_FAILED : 0u;
    KXJobUpdate(job.id, [&](KXJOB& queued) {
        queued.flags2 = (queued.flags2 & ~unsigned(JOB2_REST_FAILED)) | rest_failed;
        queued.status = JOBSTATUS_FAILED;
        queued.percent = 0;
        queued.process_time = std::time(nullptr) - queued.submit_time;
        queued.waits_for.clear();
        queued.log = job.log;
    });
}

// Takes phase and urgency out of the value: 1245 is first cut to 245 and forced, then to 45
// percent with JOB_SECOND_PHASE.
int KXUpdateJobProgress(KXJOB& job, double value)
{
    constexpr double least_step = 7, second_phase = 200, at_once = 1000;
    const bool forced = value >= at_once;
    // Unforced values have to differ by 7. In the first phase a fall counts as well as a rise. In
    // the second, 200 is still part of the value: with 40 stored, 246 is left out (206 < 207) and
    // 247 passes.
    if (forced) value -= at_once;
    else if (value >= second_phase ? value - job.percent < second_phase + least_step
                                   : std::fabs(value - job.percent) < least_step)
        return 0;

    job.process_time = std::time(nullptr) - job.submit_time;
    if (value >= second_phase) {
        value -= second_phase;
        job.flags |= JOB_SECOND_PHASE;
    } else {
        job.flags &= ~JOB_SECOND_PHASE;
    }
    job.percent = static_cast<unsigned>(value + 0.5);
    if (forced) writeProgressBack(job);
    else {
        KXJobSetPercentageProcessTimeAndFlags(job.id, job.percent, job.process_time, job.flags);
        if (render_slave) render_slave.job_updated(job);
    }
    return 0;
}

// The pointer leads into job.output_pages, so it is for use before pages are added or dropped
// there.
const RIPJOBPAGE* imagedPageOf(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    return page && !page->files.empty() ? page : nullptr;
}

// The queue of a render slave holds jobs under their masters' ids, so its own begin far above those.
unsigned newJobId()
{
    for (;;) {
        // Bit 30 adds 1,073,741,824 on a slave. An id that a queued job still has is passed over
        // and the next one drawn.
        const unsigned id = AllocateJobNo() | (render_slave ? 1u << 30 : 0);
        if (!KXJobFindByJobIDReadonly(id)) return id;
    }
}

void recountJobSize(KXJOB& job)
{
    job.size = 0;
    for (RIPJOBPAGE& page : job.output_pages) {
        page.size = 0;
        for (PAGEFILE& file : page.files) {
            std::error_code missing;
            // Where the size can't be read, the one entered earlier still counts.
            if (const auto size = std::filesystem::file_size(file.path, missing); !missing) file.size = size;
            page.size += file.size;
        }
        job.size += page.size;
    }
}

static void cleanup(KXJOB& job, std::string& preview, std::initializer_list<RIPJOBPAGETYPE> types)
{
    std::error_code ignored;
    if (!preview.empty()) std::filesystem::remove(preview, ignored);
    preview.clear();
    std::erase_if(job.output_pages, [&](RIPJOBPAGE& page) {
        if (std::find(types.begin(), types.end(), page.type) == types.end()) return false;
        // Files go inside the condition, while the page still names them.
        KXJobPageRemoveFiles(page);
        return true;
    });
    recountJobSize(job);
}

void cleanupImageJobPages(KXJOB& job) { cleanup(job, job.imaged_preview, {PAGE_IMAGED, PAGE_IMAGED_INK}); }

void cleanupRenderJobPages(KXJOB& job)
{
    cleanup(job, job.rendered_preview,
            {PAGE_PRINT, PAGE_NEST, PAGE_DUPLEX, PAGE_PRINT_PREVIEW, PAGE_RENDERED, PAGE_RENDERED_INFO,
             PAGE_RENDERED_INK, PAGE_CALCHECK, PAGE_DUMP_CONTONE, PAGE_DUMP_SCREENED});
}

// 0 also means that nothing was entered, because the page has no profile or one that doesn't fit.
int updateEmbeddedICCInfoForPage(RIPJOBPAGE& page, SERVER_COLOURSPACE colourspace)
{
    if (!page.icc_profile || page.icc_profile->empty() ||
        !ICCProfileCompatibleWithColourspaceMembased(*page.icc_profile, colourspace))
        return 0;
    if (!ICCReadHeaderFromProfileMembased(*page.icc_profile)) {
        KXLOG(LOG_LEVEL_ERROR, "Error while checking embed ICC profile");
        return -1;
    }
    page.flags |= PAGEFLAG_ICC_EMBEDDED;
    page.icc_profile_name = iccDescription(*page.icc_profile);
    return 0;
}

// The options that the driver keeps for the media set-up. Nodes have no access to the item that holds them.
static std::optional<USERGUI> driverCustomData(const MEDIASETUP& media, KXKEYTO<TYPE_MEDIASETUP> key)
{
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(media.driver_file_name);
    if (!info || !(info->flags & OUTPUTDRIVER_CUSTOM_DATA)) return {};
    const PLUGIN driver(KXDllOpen(kxdrivers, info->file_name));
    if (!driver) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load printer %s", media.driver_file_name.c_str());
        return {};
    }
    const auto get = KXDllSymbol<decltype(::OutputDriverGetCustomData)>(driver.get(), "OutputDriverGetCustomData");
    if (!get) KXLOG(LOG_LEVEL_ERROR, "Cannot find OutputDriverGetCustomData in %s", info->file_name.c_str());
    // An id below 1 means that no item was found for the key. The options kept under
    // driver_options_key then stand in, even if the driver lacks the function.
    const int id = KXDBFindIdFromKey(key, TYPE_MEDIASETUP);
    if (id < 1) return KXGetDBFileUsingKey(media.driver_options_key);  // deleted since the page was rendered
    return get ? get(id) : std::nullopt;
}

void attachPagesetupAndMediaToKXJOB(KXJOB& job, const PAGESETUP& pagesetup)
{
    // A copy, so that `pagesetup` may be the job's own. The job's media key goes before that of
    // the page set-up and is entered in it, where dropFormerMedia looks it up.
    PAGESETUP copy = pagesetup;
    if (job.media_key.isSet()) copy.media_key = job.media_key;
    const KXKEYTO<TYPE_MEDIASETUP> key = copy.media_key;
    job.pagesetup = std::move(copy);
    // Empty from here on, so a failure below leaves the job with its page set-up and no media of
    // an earlier run.
    job.media.reset();
    if (!key.isSet()) return;

    auto media = KXGetDBFileUsingKey(key);
    if (!media) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load requested mediasetup");
        return;
    }
    if (loadHardwareMarginsIntoMedia(*media)) return;
    if (job.queue != QUEUE_IMAGE) media->driver_custom_data = driverCustomData(*media, key);
    media->calcheck_charts.clear();
    media->calcheck_results.clear();
    job.media = std::move(*media);
}

void choosePrinter(KXJOB& job, KXKEYTO<TYPE_PRINTER> printer)
{
    job.printer_id = KXDBFindIdFromKey(printer, TYPE_PRINTER);
    const auto stored = KXPeekDBFile<TYPE_PRINTER>(job.printer_id);
    job.driver_file_name = stored ? stored->driver_file_name : "";
}

// A set-up chosen for the job is never dropped. Otherwise one made for driver A goes when
// choosePrinter has entered B, while an empty driver name fits any printer. What stays is replaced
// by its stored state, if there is one and the job isn't nested.
void dropFormerMedia(KXJOB& job)
{
    if (!job.media) return;
    const bool is_chosen = job.media_key.isSet();  // for this job
    const std::string& driver = job.media->driver_file_name;
    const bool of_earlier_printer = !is_chosen && !driver.empty() && driver != job.driver_file_name;
    const KXKEYTO<TYPE_MEDIASETUP> key = job.pagesetup ? job.pagesetup->media_key : KXKEYTO<TYPE_MEDIASETUP>();
    auto stored = KXGetDBFileUsingKey(key);
    const bool was_deleted = !is_chosen && key.isSet() && !stored;
    if (was_deleted && !of_earlier_printer)
        KXLOG(LOG_LEVEL_WARNING,
              "The media set-up of job %s was deleted; it is printed with that of its page set-up now",
              job.name.c_str());
    if (of_earlier_printer || was_deleted) job.media.reset();
    // The driver reads its options as they are now. With an earlier profile they would print the colours of neither.
    else if (stored && !isDraxelNestedKXJOB(job)) job.media = std::move(*stored);
}

void beginJobStep(KXJOB& job, const PAGESETUP& pagesetup)
{
    forgetErrors(job);
    job.waits_for.clear();
    attachPagesetupAndMediaToKXJOB(job, pagesetup);
    if (!render_slave) job.submit_time = std::time(nullptr);
}
