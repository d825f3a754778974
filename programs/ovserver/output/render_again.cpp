#include "programs/ovserver/output/render_again.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/draxel.h"
#include "programs/ovserver/output/former_paper.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <optional>
#include <tuple>
#include <utility>

namespace {

using JOB = std::shared_ptr<const KXJOB>;

constexpr const char* is_busy = "it is being worked on";
constexpr const char* others_are_busy = "other copies of its pages are being worked on; move it when they are done";
constexpr const char* has_ended = "it has ended; print its file once more";
constexpr const char* is_for_template = "it is being laid out on its template; cancel it, and print its file once more";
constexpr const char* lacks_pages = "not all of its pages are there any more";
constexpr const char* is_in_frame = "it was imaged for a frame of its template";
constexpr const char* has_its_colours = "its template's sheet has the colours of its printer; print its file once more";
constexpr const char* is_film = "it is the film of one colour; print its file once more";
constexpr const char* lost_colours =
    "can't keep its pure colours and black text: its new printer needs another drawing, and the document is gone";
constexpr const char* lost_drawing =
    "can't be drawn anew for its page set-up: its margins, sharpness or colours may be wrong. Print its file once more";
constexpr const char* lacks_document =
    "it can't be drawn anew for that page set-up's template; print its file once more";

bool isImaged(const KXJOB& job)
{
    return job.queue != QUEUE_SPOOL && job.queue != QUEUE_AUTODETECT && job.queue != QUEUE_IMAGE;
}

// Earlier versions made an asset of a document that a start had rescued, when somebody released it.
bool isRescuedAsset(const KXJOB& job) { return job.queue == QUEUE_ASSET && isRescued(job); }

// Jobs that share pages, and so change together.
struct GROUP {
    std::vector<JOB> jobs;
    std::map<unsigned, unsigned> pages;  // with the copies of each that the sheets among the jobs still have to print
};

// The jobs for a template's frames, by the page that they show. One of them alone would leave a sheet that is never
// complete.
using FRAMES = std::map<unsigned, std::vector<JOB>>;

FRAMES framesOfTemplates()
{
    FRAMES frames;
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST})  // in the order of the road: no job slips by
        for (const JOB& job : KXJobGetGenericQueue(queue))
            if (job->draxel_frame) frames[job->origin_id].push_back(job);
    return frames;
}

GROUP groupOf(const JOB& job, const FRAMES& frames)
{
    const bool is_page = !isImaged(*job) || imagedPageOf(*job);
    GROUP group{{job}, is_page ? std::map<unsigned, unsigned>{{job->id, 0}} : copiesOnSheet(*job)};
    if (const auto page = frames.find(job->origin_id); job->draxel_frame && page != frames.end())
        for (const JOB& frame : page->second) group.pages[frame->id] = 0;
    return group;
}

void add(const JOB& job, const FRAMES& frames, std::vector<GROUP>& groups)
{
    GROUP group = groupOf(job, frames);
    const auto sharesPages = [own = group.pages](const GROUP& other) {
        return std::ranges::any_of(own, [&](const auto& page) { return other.pages.contains(page.first); });
    };
    for (const GROUP& other : groups) {
        if (!sharesPages(other)) continue;
        group.jobs.insert(group.jobs.end(), other.jobs.begin(), other.jobs.end());
        for (const auto& [page, copies] : other.pages) group.pages[page] += copies;
    }
    std::erase_if(groups, sharesPages);
    groups.push_back(std::move(group));
}

// Without pages, so that it stays, if one of them has none.
GROUP joined(const std::vector<GROUP>& groups)
{
    GROUP all;
    for (const GROUP& group : groups) {
        all.jobs.insert(all.jobs.end(), group.jobs.begin(), group.jobs.end());
        all.pages.insert(group.pages.begin(), group.pages.end());
    }
    if (std::ranges::any_of(groups, [](const GROUP& group) { return group.pages.empty(); })) all.pages.clear();
    return all;
}

// Where a page goes, and how it changes.
using NEXTSTEP = std::function<KXJOBCHANGE(const KXJOB& page)>;

// Null, or why nothing has changed.
const char* goOn(const GROUP& group, const NEXTSTEP& next)
{
    std::vector<KXJOBCHANGE> changes;
    std::vector<std::string> files;  // that nobody needs afterwards
    const auto drop = [&](const KXJOB& job) {
        const std::vector<std::string> its = deletableFiles(job, false);
        files.insert(files.end(), its.begin(), its.end());
    };
    if (group.pages.empty()) return "it came as data for its printer, which no other one reads";
    for (const auto& [id, copies] : group.pages) {
        const JOB page = KXJobFindByJobIDReadonly(id);
        if (!page) return lacks_pages;
        const auto asked = std::ranges::find(group.jobs, id, &KXJOB::id);
        const bool is_asked = asked != group.jobs.end();
        const bool is_callers_work = is_asked && (*asked)->status == JOBSTATUS_ACTIVE;
        if (copies == 0 && hasEnded(*page)) return has_ended;  // since somebody asked for it
        if (page->draxel_frame && isImaged(*page) && !is_asked) return is_in_frame;
        KXJOBCHANGE change = next(*page);
        const bool for_template = change.to == QUEUE_AUTODETECT;
        if (for_template && isImaged(*page) && !canBeImagedAgain(*page)) return lacks_document;
        // A chart has no imaged page, but can wait for another sheet.
        const bool gave_way = isImaged(*page) && !imagedPageOf(*page) && change.to != QUEUE_NEST && !for_template;
        if (gave_way && !canBeImagedAgain(*page)) return lacks_pages;
        const bool is_held = page->status == JOBSTATUS_HELD && !hasEnded(*page) && !is_asked;
        if (gave_way) change.to = QUEUE_IMAGE;
        const bool is_drawn_anew = for_template || change.to == QUEUE_IMAGE;
        change.id = id;
        if (!is_callers_work) change.seen = page;
        change.edit = [=, copies = copies, edit = std::move(change.edit)](KXJOB& job) {
            if (copies) setCopiesToDo(job, copiesToDo(job) + copies);
            edit(job);
            if (is_drawn_anew) forgetPages(job);
            if (is_held) job.status = JOBSTATUS_HELD;  // somebody holds its other copies
        };
        if (is_drawn_anew) drop(*page);
        changes.push_back(std::move(change));
    }
    for (const JOB& job : group.jobs) {
        if (group.pages.contains(job->id)) continue;
        changes.push_back({.id = job->id, .to = out_of_the_queues, .seen = job});
        drop(*job);
    }
    if (KXJobsChange(changes) != 0) return changes.size() == 1 ? is_busy : others_are_busy;
    deleteFiles(files);
    return nullptr;
}

// Gives the jobs that stay, each with the reason. Together: all of them or none.
std::vector<std::pair<JOB, const char*>> goOn(const std::vector<JOB>& jobs, const NEXTSTEP& next,
                                              const FRAMES& frames = {}, bool together = false)
{
    std::vector<GROUP> groups;
    for (const JOB& job : jobs) add(job, frames, groups);
    if (together) groups = {joined(groups)};
    std::vector<std::pair<JOB, const char*>> staying;
    for (const GROUP& group : groups)
        if (const char* const why = goOn(group, next))
            for (const JOB& job : group.jobs) staying.emplace_back(job, why);
    return staying;
}

// Takes from a job what came of its page set-up so far. With another one, that one's media, ticket, flags and way of
// joining pages count, but a page in a frame stays on the sheet of its template.
KXJOBEDIT forgetRendering(const KXJOB& page, KXKEY_ELEMENT pagesetup, KXKEYTO<TYPE_PAGESETUPPOOL> pool)
{
    const unsigned flags = KXGetJobFlagsForPagesetup(pagesetup), flags2 = KXGetJobFlags2ForPagesetup(pagesetup);
    const unsigned former_flags =
        page.pagesetup ? page.pagesetup->job_flags : KXGetJobFlagsForPagesetup(page.pagesetup_key);
    // Whichever printer of a pool gets it, what its sender has asked for stays.
    const bool sender_wants_both_sides =
        pool.isSet() && page.flags2 & ~KXGetJobFlags2ForPagesetup(page.pagesetup_key) & JOB2_DUPLEX;
    const bool is_moved_by_hand = pagesetup.isSet() && !pool.isSet() && page.status != JOBSTATUS_ACTIVE;
    // Whoever has released it knew what the former paper cuts off.
    const bool is_judged_anew = pagesetup.isSet() || (page.flags2 & JOB2_CUT_OFF && isForFormerSize(page));
    return [=](KXJOB& job) {
        // Numbered prints share the file of their logo. The page set-up that a job has already draws it with the new
        // one.
        if (is_moved_by_hand && job.kept_pagesetup) {
            const KEPTPAGESETUP& kept = *job.kept_pagesetup;
            if (job.pagesetup_key == pagesetup) job.kept_pagesetup.reset();
            else job.kept_pagesetup = KEPTPAGESETUP{{}, kept.logo_path, kept.logo_picture};
        }
        if (pagesetup.isSet()) {
            const bool waited_for_member = pool.isSet() && job.pagesetup_key == pool;
            if (!waited_for_member) job.media_key = {};
            job.pagesetup_key = pagesetup;
            job.pool_key = pool;
            if (job.media_key.isSet()) job.pool_key = {};  // it may not fit the other members
            if (!job.draxel_frame) {
                if (!job.jobticket_key.isSet() && !(job.flags2 & JOB2_OWN_TICKET)) job.jobticket.reset();
                job.flags &= ~unsigned(JOB_NEST);
            }
            job.flags = (job.flags & ~former_flags) | flags;
            if (!sender_wants_both_sides) job.flags2 &= ~unsigned(JOB2_DUPLEX);
            job.flags2 |= flags2;
        }
        if (is_judged_anew) job.flags2 &= ~unsigned(JOB2_CUT_OFF);
        job.pagesetup.reset();
        job.media.reset();
        job.printer_id = 0;
        job.driver_file_name.clear();
        job.waits_for.clear();
        const bool is_held = job.status == JOBSTATUS_HELD && !pagesetup.isSet();
        if (!pool.isSet() && !is_held) job.status = JOBSTATUS_WAITING;  // else somebody may hold it at this moment
        job.percent = 0;
        job.done_time = 0;
        forgetErrors(job);
        forgetRenderingMessages(job);
    };
}

// As the page was drawn, or is to be drawn. Empty: the job's set-ups can't be read.
std::optional<PAGESETUP> imagingPagesetupFor(const KXJOB& job)
{
    std::optional<PAGESETUP> pagesetup = job.pagesetup ? std::optional(*job.pagesetup) : storedPagesetupOf(job);
    if (!pagesetup || loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job) ||
        loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job))
        return {};
    if (!job.pagesetup) GetResolutionFromOutputDriver(*pagesetup);
    return pagesetup;
}

// What a document's drawing depends on, beside IMAGINGCOLOURS.
auto drawingOf(const KXJOB& job, const PAGESETUP& pagesetup)
{
    const PAGESCALE scale = scaleOf(pagesetup);
    std::array crop{pagesetup.crop_left, pagesetup.crop_top, pagesetup.crop_right, pagesetup.crop_bottom};
    const bool fills = pagesetup.image_width > 0 || pagesetup.image_height > 0;
    if (!fills && !(pagesetup.options2 & OPTION2_TRIM)) crop = {};  // rendering alone crops it
    return std::tuple(job.flags & JOB_ICC_TARGET, pagesetup.options1 & (OPTION1_COMPOSE_ALPHA | OPTION1_NEGATIVE),
                      pagesetup.options2 & (OPTION2_SCREENPRINT | OPTION2_TRIM | OPTION2_BLACK_POINT),
                      pagesetup.options3 & (OPTION3_16BIT | OPTION3_GREY_AS_BLACK), hasMulticolourProfile(pagesetup),
                      pagesetup.press_profile, pagesetup.rgb_profile, pagesetup.intent_rgb, pagesetup.x_resolution,
                      pagesetup.y_resolution, pagesetup.antialiasing, scale.x, scale.y, pagesetup.image_width,
                      pagesetup.image_height, crop);
}

// Only detection lays documents out on the template that their ticket names.
bool comesOnTemplate(KXJOB job)
{
    return !isDraxelKXJOB(job) && !isDraxelNestedKXJOB(job) && loadJobticketIntoKXJOB(job) == 0 && job.jobticket &&
           asksForDraxelTemplate(*job.jobticket);
}

std::vector<BANDTYPE> inksFor(PAGESETUP& pagesetup)
{
    std::vector<BANDTYPE> inks;
    if (const std::optional<PAPERPROFILE> profile = GetPaperProfileForPagesetup(pagesetup))
        for (const PAPERPROFILEBAND& band : profile->bands) inks.push_back(band.band_type);
    return inks;
}

// The colours of a template's sheet are converted already, and distributed to the inks. In another space or with other
// inks it would fail, or print in wrong colours.
bool keepsColours(const KXJOB& job, const KXJOBEDIT& change)
{
    if (!isDraxelNestedKXJOB(job)) return true;
    KXJOB changed = job;
    change(changed);
    std::optional<PAGESETUP> before = imagingPagesetupFor(job), now = imagingPagesetupFor(changed);
    return !before || !now || (before->colourspace == now->colourspace && inksFor(*before) == inksFor(*now));
}

bool printsFilms(KXKEYTO<TYPE_PAGESETUP> key)
{
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(KXDBFindIdFromKey(key, TYPE_PAGESETUP));
    return pagesetup && pagesetup->options2 & OPTION2_SCREENPRINT;
}

// A print file that came ready, and a page set-up whose printer reads it, too.
bool isReadyFor(const KXJOB& job, KXKEY_ELEMENT pagesetup)
{
    const RIPJOBPAGE* const print = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
    const bool came_ready = print && !print->files.empty() && print->files[0].path == receivedFile(job).path;
    const auto printer = came_ready ? KXPeekDBFile<TYPE_PRINTER>(KXJobPrinterId(job)) : nullptr;
    const std::optional<PAGESETUPREF> next = printer ? findPagesetupRef(pagesetup) : std::nullopt;
    return next && next->printer_id && next->driver_file_name == printer->driver_file_name;
}

// What is lost if the page isn't drawn anew for its changed set-ups. Null: nothing.
const char* lossOfDrawing(const KXJOB& page, const KXJOB& changed)
{
    const std::optional<PAGESETUP> before = imagingPagesetupFor(page), now = imagingPagesetupFor(changed);
    if (!before || !now) return nullptr;
    const IMAGINGCOLOURS drawn = imagingColoursOf(*before);
    IMAGINGCOLOURS wanted = imagingColoursOf(*now);
    // In inks, a set-up's spot colours change only how mixtures are drawn. What has no document stays as it is.
    if (!drawn.in_light && !wanted.in_light && !canBeImagedAgain(page)) wanted.spot_plates = drawn.spot_plates;
    if (drawn != wanted) return lost_colours;
    if (isDraxelNestedKXJOB(page)) return nullptr;  // its pages were drawn for their frames
    return drawingOf(page, *before) == drawingOf(changed, *now) ? nullptr : lost_drawing;
}

KXJOBEDIT warnOf(const char* loss, const KXJOB& page)
{
    const KXSTEPLOG log(page.id);
    KXLOG(LOG_LEVEL_WARNING, "Job %s %s", page.name.c_str(), loss);
    std::vector<LOGMESSAGE> messages = log.messages();
    for (LOGMESSAGE& message : messages) message.queue = QUEUE_RENDER;  // the next move forgets it
    return [messages](KXJOB& job) {
        forgetRenderingMessages(job);
        job.log.insert(job.log.end(), messages.begin(), messages.end());
    };
}

// Null: it may go.
const char* whyItStays(const JOB& job, KXKEY_ELEMENT pagesetup, KXKEYTO<TYPE_PAGESETUPPOOL> pool, bool by_worker)
{
    constexpr KXQUEUE unfinished[] = {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER,
                                      QUEUE_NEST,  QUEUE_DUPLEX,     QUEUE_PRINT};
    if (job && job->queue == QUEUE_ASSET && job->jobticket && asksForDraxelTemplate(*job->jobticket))
        return is_for_template;
    if (!job || (std::ranges::count(unfinished, job->queue) == 0 && !isRescuedAsset(*job))) return has_ended;
    if (job->status == JOBSTATUS_ACTIVE && !by_worker) return is_busy;
    const bool is_as_chosen = job->pool_key == pool && job->status == JOBSTATUS_WAITING;
    if (pool.isSet() && !is_as_chosen) return is_busy;  // somebody has moved or held it since the pool chose
    if (isImaged(*job) && job->draxel_frame && pagesetup.isSet()) return is_in_frame;
    if (job->flags & JOB_SEPARATED && pagesetup.isSet() && !printsFilms(pagesetup)) return is_film;
    return keepsColours(*job, forgetRendering(*job, pagesetup, pool)) ? nullptr : has_its_colours;
}

// The first step that the page needs once more.
KXJOBCHANGE stepFor(const KXJOB& page, KXKEY_ELEMENT pagesetup, KXKEYTO<TYPE_PAGESETUPPOOL> pool)
{
    const KXJOBEDIT forget_rendering = forgetRendering(page, pagesetup, pool);
    KXJOB changed = page;
    forget_rendering(changed);
    keepPagesetup(changed);  // here, since it reads files, and edits hold up the queue
    const KXJOBEDIT forget = [forget_rendering, kept = changed.kept_pagesetup](KXJOB& job) {
        forget_rendering(job);
        job.kept_pagesetup = kept;
    };
    const KXJOBEDIT forget_imaging = [forget](KXJOB& job) {
        forget(job);
        std::erase_if(job.log, [](const LOGMESSAGE& message) { return message.queue == QUEUE_IMAGE; });
    };
    const bool is_detected = page.queue != QUEUE_SPOOL && page.queue != QUEUE_AUTODETECT;
    if (is_detected && comesOnTemplate(changed)) return {.to = QUEUE_AUTODETECT, .edit = forget_imaging};
    if (!isImaged(page)) return {.edit = forget_imaging};
    const char* const loss = page.queue == QUEUE_ASSET ? lost_colours : lossOfDrawing(page, changed);
    if (!loss) return {.to = QUEUE_RENDER, .edit = forget};
    if (canBeImagedAgain(page)) return {.to = QUEUE_IMAGE, .edit = forget_imaging};
    return {.to = QUEUE_RENDER, .edit = [forget, warn = warnOf(loss, page)](KXJOB& job) {
                forget(job);
                warn(job);
            }};
}

}  // namespace

void drawAnew(const KXJOB& page, const KXJOB& changed)
{
    const char* const loss = lossOfDrawing(page, changed);
    if (!loss || KXJobGiveWay(page.id) == 0 || canBeImagedAgain(page)) return;
    KXJobUpdate(page.id, warnOf(loss, page));
}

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

std::map<unsigned, const char*> renderAgain(const std::vector<unsigned>& job_ids, KXKEY_ELEMENT pagesetup,
                                            KXKEYTO<TYPE_PAGESETUPPOOL> pool, bool by_worker)
{
    std::vector<JOB> jobs;
    std::map<unsigned, const char*> staying;
    for (const unsigned id : job_ids) {
        const JOB job = KXJobFindByJobIDReadonly(id);
        const auto change = [&](KXQUEUE to, const KXJOBEDIT& edit) {
            if (KXJobsChange({{.id = id, .to = to, .edit = edit, .seen = job}}) != 0) staying[id] = is_busy;
        };
        if (const char* const why = whyItStays(job, pagesetup, pool, by_worker)) staying[id] = why;
        else if (copiesToDo(*job) == 0) change(along_its_route, {});
        else if (isReadyFor(*job, pagesetup)) change({}, forgetRendering(*job, pagesetup, pool));
        else jobs.push_back(job);
    }
    const bool together = pool.isSet() || KXGetJobFlags2ForPagesetup(pagesetup) & JOB2_DUPLEX;
    if (together && !staying.empty()) return staying;
    const bool has_frames =
        pagesetup.isSet() && std::ranges::any_of(jobs, [](const JOB& job) { return job->draxel_frame.has_value(); });
    const FRAMES frames = has_frames ? framesOfTemplates() : FRAMES();
    // A document's further pages have higher numbers than the documents that came soon after it.
    std::ranges::stable_sort(jobs, {}, [](const JOB& job) { return std::pair(job->document, job->document_page); });
    const auto next = [&](const KXJOB& page) { return stepFor(page, pagesetup, pool); };
    for (const auto& [job, why] : goOn(jobs, next, frames, together)) staying[job->id] = why;
    return staying;
}

std::set<unsigned> renderForNewPaper(const std::vector<JOB>& jobs, std::set<unsigned>* busy)
{
    const auto setups = [](const KXJOB& job) {
        return std::tuple(job.printer_id, job.pagesetup_key, job.media_key, job.pagesetup.shared(), job.media.shared());
    };
    std::map<decltype(setups(KXJOB())), bool> answers;  // some drivers take long, and hundreds of labels are alike
    std::set<unsigned> changed;
    for (const JOB& job : jobs) {
        const auto [answer, is_new] = answers.try_emplace(setups(*job));
        if (is_new) answer->second = isForFormerPaper(*job);
        if (answer->second) changed.insert(job->id);
    }
    for (const auto& [id, why] : renderAgain({changed.begin(), changed.end()})) {
        changed.erase(id);
        if (busy && (why == is_busy || why == others_are_busy)) busy->insert(id);
    }
    for (const JOB& job : jobs)
        if (changed.contains(job->id))
            KXLOG(LOG_LEVEL_JOB, "Job %s is rendered anew: its paper has changed", job->name.c_str());
    return changed;
}

void takeOffSheets(const JOBPLACES& pages)
{
    std::vector<JOB> sheets;
    std::set<unsigned> held;
    for (const auto& [id, places] : pages)
        for (const JOB& place : places) {
            if (place->id == id || place->status == JOBSTATUS_ACTIVE) continue;
            held.insert(id);
            if (std::ranges::count(sheets, place->id, &KXJOB::id) > 0) continue;
            sheets.push_back(place);
            if (place->status == JOBSTATUS_HELD)
                for (const auto& [other, copies] : copiesOnSheet(*place)) held.insert(other);
        }
    goOn(sheets, [&](const KXJOB& page) {
        constexpr std::pair<RIPJOBPAGETYPE, KXQUEUE> queues[] = {
            {PAGE_NEST, QUEUE_NEST}, {PAGE_DUPLEX, QUEUE_DUPLEX}, {PAGE_PRINT, QUEUE_PRINT}};
        KXJOBCHANGE change{.edit = [is_held = held.contains(page.id)](KXJOB& job) {
            job.status = is_held ? JOBSTATUS_HELD : JOBSTATUS_WAITING;
            job.percent = 0;
            job.waits_for.clear();
        }};
        if (!isImaged(page)) return change;
        // One that was moved meanwhile is still to be rendered, or was rendered for another printer.
        change.to = QUEUE_RENDER;
        const bool is_rendered = page.queue != QUEUE_RENDER && page.printer_id != 0;
        for (const auto& [type, queue] : queues)
            if (is_rendered && KXFindRipJobPageOfType(page.output_pages, type)) change.to = queue;
        return change;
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
            if (KXJobGiveWay(job->id) != 0) renderAgain({job->id});
        }
}
