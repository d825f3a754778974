#include "shared/render/job/job_step.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/files/membuf.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/step.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"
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

ABORTFLAG server_shutting_down = 0;
std::atomic<int> interpolator_static = 0;
std::atomic<bool> use_sbm_3_4_merging_static = false;
std::atomic<bool> jobtickets_are_immutable_static = true;
std::atomic<bool> screening_pipeline_dump_static = false;
std::atomic<bool> colourspace_pipeline_dump_static = false;
RENDERSLAVEHOOKS render_slave;

int writeJobBack(const KXJOB& job)
{
    return KXJobUpdate(job.id, [&](KXJOB& queued) { queued = job; });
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

void takeErrors(KXJOB& job, const KXSTEPLOG& log)
{
    forgetErrors(job);
    addMessages(job, log.messages());
}

void addMessages(KXJOB& job, const std::vector<LOGMESSAGE>& messages)
{
    for (const LOGMESSAGE& message : messages)
        if (std::ranges::count(job.log, message.text, &LOGMESSAGE::text) == 0) job.log.push_back(message);
}

void forgetErrors(KXJOB& job)
{
    std::erase_if(job.log, [](const LOGMESSAGE& message) { return message.level < LOG_LEVEL_WARNING; });
}

void keepWarnings(KXJOB& job, const KXSTEPLOG& log)
{
    addMessages(job, log.messages());
    forgetErrors(job);
}

void AddErrorMessagesToKXJOBAndUpdate(KXJOB& job, const KXSTEPLOG& log)
{
    takeErrors(job, log);
    KXJobUpdate(job.id, [&](KXJOB& queued) {
        queued.status = JOBSTATUS_FAILED;
        queued.percent = 0;
        queued.process_time = std::time(nullptr) - queued.submit_time;
        queued.waits_for.clear();
        queued.log = job.log;
    });
}

int KXUpdateJobProgress(KXJOB& job, double value)
{
    constexpr double least_step = 7, second_phase = 200, at_once = 1000;
    const bool forced = value >= at_once;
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

const RIPJOBPAGE* imagedPageOf(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    return page && !page->files.empty() ? page : nullptr;
}

// The queue of a render slave holds jobs under their masters' ids, so its own begin far above those.
unsigned newJobId()
{
    for (;;) {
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
    const int id = KXDBFindIdFromKey(key, TYPE_MEDIASETUP);
    if (id < 1) return KXGetDBFileUsingKey(media.driver_options_key);  // deleted since the page was rendered
    return get ? get(id) : std::nullopt;
}

void attachPagesetupAndMediaToKXJOB(KXJOB& job, const PAGESETUP& pagesetup)
{
    PAGESETUP copy = pagesetup;
    if (job.media_key.isSet()) copy.media_key = job.media_key;
    const KXKEYTO<TYPE_MEDIASETUP> key = copy.media_key;
    job.pagesetup = std::move(copy);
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

void dropMediaOfEarlierPrinter(KXJOB& job)
{
    if (job.media && !job.media_key.isSet() && !job.media->driver_file_name.empty() &&
        job.media->driver_file_name != job.driver_file_name)
        job.media.reset();
}

static bool mediaFits(const OUTPUTDRIVERINFO& driver, const PAGESETUP& pagesetup, const KXJOB& job)
{
    const KXKEYTO<TYPE_MEDIASETUP> key = job.media_key.isSet() ? job.media_key : pagesetup.media_key;
    std::string name;
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(KXDBFindIdFromKey(key, TYPE_MEDIASETUP, &name));
    if (!media || media->driver_file_name.empty() || media->driver_file_name == driver.file_name) return true;
    KXLOG(LOG_LEVEL_ERROR, "Media set-up %s was made for the driver %s, but the printer of job %s has %s", name.c_str(),
          media->driver_file_name.c_str(), job.name.c_str(), driver.file_name.c_str());
    return false;
}

std::string objectionToResolution(const OUTPUTDRIVERINFO& driver, double x, double y)
{
    if (!(y > 0)) y = x;
    const std::size_t count = driver.flags & OUTPUTDRIVER_RESOLUTION ? 0 : driver.x_resolutions.size();
    bool listed = count == 0;
    KXMEMBUF others;
    for (std::size_t i = 0; i < count; ++i) {
        const double its_x = driver.x_resolutions[i];
        const double its_y = i < driver.y_resolutions.size() ? driver.y_resolutions[i] : its_x;
        listed = listed || (x == its_x && y == its_y);
        others.printf("%s%g x %g", i ? ", " : "; it has ", its_x, its_y);
    }
    if (x > 0 && listed) return {};
    others.putc(0);
    KXMEMBUF objection;
    objection.printf("The driver %s can't print at the media set-up's resolution of %g x %g dpi%s",
                     driver.file_name.c_str(), x, y, reinterpret_cast<const char*>(others.ptr()));
    objection.putc(0);
    return reinterpret_cast<const char*>(objection.ptr());
}

static bool resolutionFits(const OUTPUTDRIVERINFO& driver, const PAGESETUP& pagesetup)
{
    const std::string objection = objectionToResolution(driver, pagesetup.x_resolution, pagesetup.y_resolution);
    if (!objection.empty()) KXLOG(LOG_LEVEL_ERROR, "%s", objection.c_str());
    return objection.empty();
}

// A spot for an ink that the printer lacks is printed like any other colour. White and clear ones print nothing then.
// The job says so, if its page has that spot.
static bool takeOutMissingInks(PAGESETUP& pagesetup, const KXJOB& job)
{
    if (pagesetup.device_spots.empty()) return true;
    const auto driver = CreatePrinterDriverObject(pagesetup);
    const auto profile =
        driver ? GetPaperProfileFromOutputDriver(*driver, pagesetup, 8, PROFILEBANDS::SEPARATED) : std::nullopt;
    if (!profile) return false;
    // planes of light come first and are no inks
    const bool light = isAdditiveColourspace(pagesetup.colourspace);
    const std::size_t first = light ? NumberofBandsFromColourSpace(pagesetup.colourspace) : 0;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    std::erase_if(pagesetup.device_spots, [&](const CMYKCOLOUR& spot) {
        for (std::size_t i = first; i < profile->bands.size(); ++i)
            if (profile->bands[i].band_type == spot.band_type) return false;
        const auto same = [&](const CMYKCOLOUR& colour) { return isSameInkName(colour.name, spot.name); };
        const bool can_be_mixed = spot.band_type != BAND_WHITE && spot.band_type != BAND_CLEAR;
        if (page && std::ranges::any_of(page->colours, same))
            KXLOG(LOG_LEVEL_WARNING, "The printer has no %s ink in this mode. The colour \"%s\" is %s",
                  KXBandTypeToColour(spot.band_type).value_or(spot).name.c_str(), spot.name.c_str(),
                  can_be_mixed ? "mixed of its other inks" : "left out");
        return can_be_mixed;
    });
    return true;
}

// A document's own name for an ink says nothing of the printer's until the set-up ties them together.
static void tellOfUnusedInks(PAGESETUP& pagesetup, const KXJOB& job)
{
    constexpr std::pair<const char*, BANDTYPE> usual_names[] = {
        {"White", BAND_WHITE}, {"Varnish", BAND_CLEAR}, {"Clear", BAND_CLEAR}, {"Metallic", BAND_METALLIC}};
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    std::vector<CMYKCOLOUR> named;
    for (const CMYKCOLOUR& colour : page ? page->colours : std::vector<CMYKCOLOUR>{})
        for (const auto& [name, ink] : usual_names) {
            const auto isColour = [&](const CMYKCOLOUR& spot) { return isSameInkName(spot.name, colour.name); };
            if (isSameInkName(colour.name, name) && std::ranges::none_of(pagesetup.device_spots, isColour))
                named.push_back({.name = colour.name, .band_type = ink});
        }
    if (named.empty()) return;

    const auto driver = CreatePrinterDriverObject(pagesetup);
    const auto profile =
        driver ? GetPaperProfileFromOutputDriver(*driver, pagesetup, 8, PROFILEBANDS::SEPARATED) : std::nullopt;
    std::erase_if(named, [&](const CMYKCOLOUR& colour) {
        return !profile || findBandindexInPaperprofile(*profile, colour.band_type) < 0;
    });
    if (named.empty()) return;
    std::string media, names, spots;
    KXDBFindIdFromKey(job.media_key.isSet() ? job.media_key : pagesetup.media_key, TYPE_MEDIASETUP, &media);
    for (const CMYKCOLOUR& colour : named) names += (names.empty() ? "" : ", ") + colour.name;
    named.insert(named.begin(), pagesetup.device_spots.begin(), pagesetup.device_spots.end());
    for (const CMYKCOLOUR& spot : named)
        spots += (spots.empty() ? "" : ", ") + ("{\"name\": \"" + spot.name + "\", \"band_type\": ") +
                 std::to_string(spot.band_type) + '}';
    KXLOG(
        LOG_LEVEL_WARNING,
        "The printer has an ink for the document's colour %s, but prints the colour that stands for it on the screen. "
        "To print it with that ink: kxclient set media '%s' 'device_spots=[%s]'",
        names.c_str(), media.c_str(), spots.c_str());
}

bool fitPagesetupToDriver(PAGESETUP& pagesetup, const KXJOB& job)
{
    const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByPagesetup(pagesetup);
    if (driver && !mediaFits(*driver, pagesetup, job)) return false;
    if (GetResolutionFromOutputDriver(pagesetup) == 0) {
        if (driver && !resolutionFits(*driver, pagesetup)) return false;
        tellOfUnusedInks(pagesetup, job);
        return takeOutMissingInks(pagesetup, job);
    }
    KXLOG(LOG_LEVEL_ERROR, "Unable to get printer for job %s", job.name.c_str());
    return false;
}

void beginJobStep(KXJOB& job, const PAGESETUP& pagesetup)
{
    forgetErrors(job);
    job.waits_for.clear();
    attachPagesetupAndMediaToKXJOB(job, pagesetup);
    if (!render_slave) job.submit_time = std::time(nullptr);
}
