// Jobs: list, hand in, hold, cancel.
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/finished_jobs.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/net/packet.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/item_checks.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/output/chart_print.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/draxel.h"
#include "programs/ovserver/output/former_paper.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/queues/spool.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"
#include "shared/render/job/job_pagesetup.h"

#include <filesystem>
#include <lz4.h>
#include <set>
#include <sys/stat.h>

namespace {

REPLY listJobs(REQUEST& request)
{
    const auto readable = [&](const OWNERSHIP& owner) {
        return isOperationPermitted(owner, request.login.uid, request.login.gid, PERMISSION_READ);
    };
    if (request.db.value < 1 || request.db.value > static_cast<int>(QUEUE_ASSET)) return refused();
    return data<TYPE_JOBIDLIST>(
        {KXJobGetQueueAsJobids(static_cast<KXQUEUE>(request.db.value), request.login.j4, readable)});
}

// The copy names the printer that the job would have now, and why it stands.
REPLY getJob(REQUEST& request)
{
    KXJOB copy = *request.job;
    copy.waits_for = whyJobStands(copy);
    copy.printer_id = KXJobPrinterId(copy);
    dropHiddenSetups(request, copy);
    return data<TYPE_KXJOB>(std::move(copy));
}

REPLY getGoneJobs(REQUEST& request)
{
    const JOBREQUEST* const asked = request.item<TYPE_JOBREQUEST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    std::vector<KXJOB> jobs;
    for (const auto& job : goneJobsOf(asked->job_id))
        if (mayDoWithJob(request.login, *job, PERMISSION_READ)) jobs.push_back(*job);
    return dataList<TYPE_KXJOB>(std::move(jobs));
}

REPLY getThumbnail(REQUEST& request)
{
    const KXJOB& job = *request.job;
    const std::string& path = request.item<TYPE_JOBREQUEST>()->value == 1 ? job.rendered_preview : job.imaged_preview;
    const std::unique_ptr<OVIMG> preview = path.empty() ? nullptr : OVIMG_Open(path);
    if (!preview) return refused();
    const OVIMGHEADER& header = OVIMG_Header(*preview);
    const SCANLINEBUF format = OVIMG_Format(header);
    if (format.bits != 8 || scanlinebufColours(format) != 3) return refused();  // a render node may have sent anything
    THUMBNAIL thumbnail{.job_id = job.id, .width = header.width, .height = header.height};
    const auto stored = scanlinebufAlloc(format),
               on_paper = scanlinebufAlloc({.width = header.width, .channels = 3, .fill = 255});
    const std::size_t line_bytes = on_paper->bytes_per_line();
    if (!request.line.hold(2 * line_bytes * header.height)) return refused();
    std::vector<std::uint8_t> pixels(line_bytes * header.height);
    for (unsigned y = 0; y < header.height; ++y) {
        if (OVIMG_ReadScanline(*preview, stored->pixels, y) != 0) return refused();
        const bool transparent = scanlinebufHaveAlpha(format);
        scanlinebufClear(*on_paper);
        if (transparent && scanlinebufCompose(*on_paper, *stored) != 0) return refused();
        const std::uint8_t* const planes = (transparent ? on_paper : stored)->pixels;
        std::uint8_t* to = pixels.data() + y * line_bytes;
        std::uint8_t before[3] = {};
        for (unsigned x = 0; x < header.width; ++x)
            for (unsigned channel = 0; channel < 3; ++channel) {
                const std::uint8_t sample = planes[channel * std::size_t(header.width) + x];
                *to++ = static_cast<std::uint8_t>(sample - std::exchange(before[channel], sample));
            }
    }
    thumbnail.data.resize(pixels.size());
    const int size =
        LZ4_compress_fast(reinterpret_cast<const char*>(pixels.data()), reinterpret_cast<char*>(thumbnail.data.data()),
                          static_cast<int>(pixels.size()), static_cast<int>(pixels.size()), 5);
    thumbnail.compressed = size > 0;
    if (size > 0) thumbnail.data.resize(static_cast<std::size_t>(size));
    else thumbnail.data = std::move(pixels);
    return data<TYPE_THUMBNAIL>(std::move(thumbnail));
}

// For a request that has one. Somebody who has logged in needs no address.
KXARRIVAL arrivalOf(const REQUEST& request)
{
    return KXARRIVAL(request.login.uid >= 0 ? std::string() : request.line.peer().address,
                     request.item<TYPE_JOBREQUEST>()->flags & JOB_ASSET ? KXARRIVAL::ASSET : KXARRIVAL::DOCUMENT);
}

// Finished jobs make room only for what has arrived, whatever size was announced.
int receiveFile(REQUEST& request, KXARRIVAL& arrival, std::uint64_t size, FILE* file)
{
    constexpr std::uint64_t largest_piece = 16 << 20;
    bool whole = file != nullptr;
    for (std::uint64_t piece; size > 0; size -= piece) {
        piece = std::min(size, largest_piece);
        whole = whole && arrival.take(piece, size);
        if (KXReadPacketFile(request.line, piece, whole ? file : nullptr, request.abort) == 0) continue;
        // after a full disk the rest is still read
        request.broken = !(whole && std::ferror(file));
        if (request.broken) return -1;
        whole = false;
    }
    return whole ? 0 : -1;
}

// Whether the page set-up can print so once.
bool isPossible(const JOBREQUEST& asked, const PAGESETUP& wanted)
{
    const int id = KXDBFindIdFromKey(asked.pagesetup_key);
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(id);
    if (!pagesetup) return false;
    const auto ticket =
        getJobticketUsingKey(asked.jobticket_key.isSet() ? asked.jobticket_key : pagesetup->jobticket_key);
    if (ticket && asksForDraxelTemplate(*ticket)) {
        KXLOG(LOG_LEVEL_ERROR, "The template of its ticket decides how large pages are and how they lie");
        return false;
    }
    return areJobsPossible(PACKETITEM::make<TYPE_PAGESETUP>(forOnePrint(*pagesetup, wanted)), id);
}

// `take` fills the spool file; the reply follows the last step, so a client that got an id has handed its document
// over.
template <class Take> REPLY submit(REQUEST& request, KXARRIVAL& arrival, std::uint64_t size, Take take)
{
    JOBREQUEST asked = *request.item<TYPE_JOBREQUEST>();
    // For this print alone. It names the page set-up, which the request doesn't: so earlier versions refuse that.
    const PAGESETUP* const wanted = request.item<TYPE_PAGESETUP>();
    if (wanted) asked.pagesetup_key = wanted->key;
    const int pagesetup = KXDBFindIdFromKey(asked.pagesetup_key);
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(pagesetup);
    const bool is_for_pool = info && info->storage_class == TYPE_PAGESETUPPOOL && !wanted;
    if (!info || (info->storage_class != TYPE_PAGESETUP && !is_for_pool)) return refused();
    OWNERSHIP owner;
    if (setOwnerByConnectionid(owner, request.id()) != 0 ||
        !mayUseKeys(request.login, {asked.pagesetup_key, asked.media_key, asked.jobticket_key}))
        return refused(KXLP_ERR_PERMISSION);
    if (asked.copies > unsigned{most_copies}) {
        KXLOG(LOG_LEVEL_ERROR, "%u copies are too many; %d are the most", asked.copies, most_copies);
        return refused();
    }
    if (wanted && !isPossible(asked, *wanted)) return refused();

    const std::string source = CmdPortGetAndAllocateOriginatorString(request.id(), "");
    if (!arrival.take(0, size)) return refused();
    const std::string name = MakeValidFilename(asked.name);
    const std::string path = GetScratchFile(KXGetVariables()->spool_dir + '/' + name, spoolEndingFor(name, ".spl"));
    if (path.empty()) return refused();
    const JOBORIGIN from{source, request.line.peer().address, userOfConnection(request.id())};
    KXJOB job = makeIncomingJob(StripTrailingFileExtensions(name), from, path, size, asked.pagesetup_key, owner);
    job.copies = asked.copies ? asked.copies : KXGetCopiesForPagesetup(asked.pagesetup_key);
    job.media_key = asked.media_key;
    job.jobticket_key = asked.jobticket_key;
    job.flags = (asked.flags & ~unsigned(JOB_J4)) | KXGetJobFlagsForPagesetup(asked.pagesetup_key) |
                (request.login.j4 ? unsigned(JOB_J4) : 0u);
    job.flags2 = (asked.flags2 & ~flags2_of_server) | KXGetJobFlags2ForPagesetup(asked.pagesetup_key);
    fixJobTicket(job);  // a missing one fails the job
    if (wanted) keepForOnePrint(job, *wanted);
    if (KXJobAddToQueue(job) != 0) {
        std::remove(path.c_str());
        return refused();
    }
    if (take(path) != 0 || !arrival.moveOn(job.id)) {
        KXJobRemove(job.id);
        return refused();
    }
    return data<TYPE_INTVALUE>({static_cast<int>(job.id)});
}

REPLY submitJob(REQUEST& request)
{
    if (!request.item<TYPE_JOBREQUEST>() || !request.packet.file_size) return refused(KXLP_ERR_BAD_PACKET);
    KXARRIVAL arrival = arrivalOf(request);
    return submit(request, arrival, *request.packet.file_size, [&](const std::string& path) {
        KXFILE file = KX_fopen(path, "wb");
        const std::uint64_t size = *std::exchange(request.packet.file_size, std::nullopt);
        const int result = receiveFile(request, arrival, size, file.get());
        const bool written = file && KX_fclose(file) == 0;
        if (!written) KXLOG(LOG_LEVEL_ERROR, "Cannot write spool file %s", path.c_str());
        return written ? result : -1;
    });
}

REPLY listTestPrints(REQUEST&)
{
    std::vector<PATHENTRY> names;
    for (const DIRENTRY& entry : KXGetDirList(KXGetVariables()->testprint_dir))
        if (S_ISREG(entry.mode)) names.push_back({entry.name});
    return dataList<TYPE_PATHENTRY>(std::move(names));
}

REPLY submitTestPrint(REQUEST& request)
{
    const JOBREQUEST* const asked = request.item<TYPE_JOBREQUEST>();
    if (!asked || !isPlainFileName(asked->name)) return refused(KXLP_ERR_BAD_PACKET);
    const std::string print = KXGetVariables()->testprint_dir + '/' + asked->name;
    std::error_code error;
    const std::uint64_t size = std::filesystem::file_size(print, error);
    if (error) return refused();
    KXARRIVAL arrival = arrivalOf(request);
    return submit(request, arrival, size,
                  [&](const std::string& path) { return arrival.take(size) ? KX_CopyFile(print, path) : -1; });
}

// ---- Commands for jobs that are there. Copies of a page may wait with the page itself and on several sheets.

using JOB = std::shared_ptr<const KXJOB>;
using REASONS = std::map<unsigned, std::string>;  // why jobs, or some of their copies, are left as they were
using IS_MEANT = std::function<bool(const KXJOB& place)>;

constexpr const char *of_somebody_else = "it belongs to somebody else",
                     *holds_others_pages = "pages of somebody else are on it; your own can be named by their numbers",
                     *has_ended = "it has ended; print its file once more", *is_gone = "it is gone";

bool isTwoSided(const KXJOB& sheet) { return KXFindRipJobPageOfType(sheet.output_pages, PAGE_DUPLEX) != nullptr; }

// Null: no copies of the job are left.
const char* whyCopiesAreLeft(unsigned id, const std::vector<JOB>& places, const IS_MEANT& isLeft)
{
    const auto left = std::ranges::count_if(places, [&](const JOB& place) { return isLeft(*place); });
    if (left == 0) return nullptr;
    if (places.front()->id == id && isLeft(*places.front())) return "it is being worked on";
    return left == std::ssize(places) ? "its sheet is being worked on"
                                      : "copies of it are on a sheet that is being worked on, so only the others are";
}

void addReasons(REPLY& reply, const REASONS& left)
{
    for (const auto& [id, why] : left)
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>({.text = why, .job_id = id}));
}

// Behind the list of the jobs that are left, a message for each says why.
REPLY listOfLeft(const REASONS& left)
{
    JOBIDLIST list;
    for (const auto& [id, why] : left) list.ids.push_back(id);
    REPLY reply = data<TYPE_JOBIDLIST>(std::move(list));
    addReasons(reply, left);
    return reply;
}

// What a client may change of a job. A sheet belongs to the owner of its first page, but all pages go with it.
enum PERMITTED { NOTHING, SOME_PAGES, EVERYTHING };
PERMITTED permittedOf(const KXJOB& job, const LOGIN& client)
{
    unsigned all = 1, permitted = mayDoWithJob(client, job, PERMISSION_WRITE);
    if (job.queue == QUEUE_PRINT)
        for (const auto& [id, copies] : copiesOnSheet(job))
            if (const JOB page = KXJobFindByJobIDReadonly(id)) {
                ++all;
                permitted += mayDoWithJob(client, *page, PERMISSION_WRITE);
            }
    return permitted == all ? EVERYTHING : permitted ? SOME_PAGES : NOTHING;
}

// Those that the client may change. A number without a job may be somebody else's in the next moment.
std::set<unsigned> permittedJobs(const REQUEST& request, const JOBIDLIST& asked, REASONS& left)
{
    std::set<unsigned> permitted;
    for (const unsigned id : asked.ids) {
        const JOB job = KXJobFindByJobIDReadonly(id);
        const PERMITTED changes = job ? permittedOf(*job, request.login) : NOTHING;
        if (changes == EVERYTHING) permitted.insert(id);
        else left[id] = !job ? is_gone : changes == SOME_PAGES ? holds_others_pages : of_somebody_else;
    }
    return permitted;
}

// A page that was laid out on a template or separated into films has ended. What is asked of it, or of one of its
// frames, is meant for its sheet, for the jobs of all frames that become that, or for the films.
JOBIDLIST withWhatPagesBecame(const JOBIDLIST& asked)
{
    std::set<unsigned> meant(asked.ids.begin(), asked.ids.end()), sheets;
    std::multimap<unsigned, unsigned> asked_for;  // by page
    for (const unsigned id : meant)
        if (const JOB job = KXJobFindByJobIDReadonly(id)) {
            if (job->draxel_frame) asked_for.emplace(job->origin_id, id);
            else if (hasEnded(*job)) asked_for.emplace(id, id);
        }
    if (asked_for.empty()) return asked;
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST, QUEUE_PRINT})
        for (const JOB& job : KXJobGetGenericQueue(queue)) {
            const auto [first, last] = asked_for.equal_range(job->origin_id);
            const bool is_part = job->draxel_frame || isDraxelNestedKXJOB(*job) || job->flags & JOB_SEPARATED;
            if (first == last || !is_part) continue;
            sheets.insert(job->id);
            for (auto each = first; each != last; ++each) meant.erase(each->second);
        }
    meant.merge(sheets);
    return {{meant.begin(), meant.end()}};
}

// Those of the documents that stand on sheets. On held sheets, `held` counts in place of `documents`.
std::set<unsigned> pagesOnSheets(const std::set<unsigned>& documents, const std::set<unsigned>& held)
{
    std::set<unsigned> pages;
    for (const JOB& sheet : KXJobGetGenericQueue(QUEUE_PRINT))
        for (const auto& [id, copies] : copiesOnSheet(*sheet))
            if (const JOB page = KXJobFindByJobIDReadonly(id);
                page && (sheet->status == JOBSTATUS_HELD ? held : documents).contains(page->document))
                pages.insert(id);
    return pages;
}

// The number after the list is a KXCANCELSCOPE.
REPLY cancelJobs(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    const INTVALUE* const value = request.item<TYPE_INTVALUE>();
    const auto scope = static_cast<KXCANCELSCOPE>(value ? value->value : CANCEL_PAGE);
    REASONS left;
    const bool by_number = value && scope == CANCEL_PAGE;  // else somebody may tidy up the queue of what has ended
    JOBIDLIST meant = by_number ? withWhatPagesBecame(*asked) : *asked;
    if (scope == CANCEL_DOCUMENT) {
        const std::map<unsigned, unsigned> others = jobsLeftOf({meant.ids.begin(), meant.ids.end()});
        for (unsigned& id : meant.ids)
            if (const auto other = others.find(id); other != others.end()) id = other->second;
    }
    const std::set<unsigned> ids = permittedJobs(request, meant, left);
    std::set<unsigned> documents, pages = ids;
    if (scope == CANCEL_DOCUMENT) {
        for (const unsigned id : ids)
            if (const JOB job = KXJobFindByJobIDReadonly(id)) documents.insert(job->document);
        pages.merge(pagesOnSheets(documents, documents));
    }
    const auto endsAsAWhole = [&](const KXJOB& job) {
        return ids.contains(job.id) || documents.contains(job.document);
    };

    JOBPLACES sheets = placesOf(pages);
    for (auto& [id, places] : sheets) {
        const bool tidies = scope == CANCEL_REST && (places.empty() || places.front()->id != id);
        std::erase_if(places, [&](const JOB& place) { return endsAsAWhole(*place); });
        if (!tidies || places.empty()) continue;
        left[id] = "its sheet is still to be printed";  // somebody tidies up the queue of all pages that were joined
        places.clear();
        pages.erase(id);
    }
    takeOffSheets(sheets);
    // A page whose next sheet is being made takes no copies back. Sheets on which nothing else stands end after it.
    const auto endsAfterPages = [&](const KXJOB& sheet) {
        const auto isMeant = [&](const auto& page) { return pages.contains(page.first); };
        return sheet.status != JOBSTATUS_ACTIVE && std::ranges::all_of(copiesOnSheet(sheet), isMeant);
    };
    for (const auto& [id, places] : placesOf(pages)) {
        const char* const why = whyCopiesAreLeft(
            id, places, [&](const KXJOB& place) { return !endsAsAWhole(place) && !endsAfterPages(place); });
        if (!why || !left.try_emplace(id, why).second || places.front()->id != id) continue;
        // The page stays as one that has left for that sheet.
        const KXQUEUE joined = isTwoSided(*places.back()) ? QUEUE_DUPLEXED : QUEUE_NESTED;
        if (KXJobsChange({{.id = id, .to = joined, .seen = places.front()}}) != 0) KXJobCancel(id);
    }
    // What has ended or failed goes first: the last of the others stays with the only copy of its document.
    std::vector<unsigned> in_order(ids.begin(), ids.end());
    std::ranges::stable_partition(in_order, [](unsigned id) {
        const JOB job = KXJobFindByJobIDReadonly(id);
        return !job || hasEnded(*job) || job->status == JOBSTATUS_FAILED;
    });
    for (const unsigned id : in_order) {
        if (scope == CANCEL_DOCUMENT) KXJobCancel(id, scope);  // one page ends the others, too
        else if (!left.contains(id) && KXJobCancel(id, scope) != 0) left.try_emplace(id, is_gone);
    }
    for (const auto& [id, places] : placesOf(pages))
        for (const JOB& place : places)
            if (place->id != id && endsAfterPages(*place)) KXJobCancel(place->id);
    KXSyncJobs();  // else a power cut would bring them back, and they would be printed
    return listOfLeft(left);
}

// The job's ticket as it is stored now. One that came with the document stays, and so does the template of a page that
// was laid out on it. A document that is about to be laid out keeps a ticket with a template.
void renewTicket(KXJOB& job)
{
    if (!job.jobticket || job.flags2 & JOB2_OWN_TICKET) return;
    KXJOB stored{.pagesetup_key = job.pagesetup_key, .jobticket_key = job.jobticket_key};
    const bool is_laid_out = job.queue == QUEUE_IMAGE || job.queue == QUEUE_RENDER;
    if (loadJobticketIntoKXJOB(stored) == 0 && stored.jobticket &&
        (!is_laid_out || stored.jobticket->draxel_template_key == job.jobticket->draxel_template_key) &&
        (job.queue != QUEUE_ASSET || asksForDraxelTemplate(*stored.jobticket) == asksForDraxelTemplate(*job.jobticket)))
        job.jobticket = stored.jobticket;
}

// A set-up that was mended meanwhile counts, unless the page is rendered already.
void renewSetups(KXJOB& job)
{
    if (job.pagesetup) {
        job.flags = (job.flags & ~job.pagesetup->job_flags) | KXGetJobFlagsForPagesetup(job.pagesetup_key);
        job.flags2 = (job.flags2 & ~job.pagesetup->job_flags2) | KXGetJobFlags2ForPagesetup(job.pagesetup_key);
    }
    job.pagesetup.reset();
    job.media.reset();
    renewTicket(job);
}

// The page doesn't fit on its paper, and nobody has decided yet what becomes of it. One that was held meanwhile, or has
// given way on a full disk, keeps the reason.
bool isUndecided(const KXJOB& job)
{
    const bool is_held = job.status == JOBSTATUS_HELD && job.flags2 & JOB2_CUT_OFF && !job.waits_for.empty();
    return job.status == JOBSTATUS_WAITING_MEDIA || is_held;
}

// Whoever holds a page takes it off the sheets that it shares with others, but those for both sides wait as a whole. A
// page is released with the sheets that keep it waiting, whoever else has pages on them. JOBSTATUS_WAITING_MEDIA
// releases all but pages that don't fit on their paper: whoever lets a queue go on hasn't decided about each of these.
REPLY setJobStatus(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    const INTVALUE* const status = request.item<TYPE_INTVALUE>();
    const auto isAsked = [&](JOBSTATUS one) { return status && status->value == static_cast<int>(one); };
    const bool hold = isAsked(JOBSTATUS_HELD), leaves_cut_off = isAsked(JOBSTATUS_WAITING_MEDIA);
    if (!asked || !(hold || leaves_cut_off || isAsked(JOBSTATUS_WAITING))) return refused(KXLP_ERR_BAD_PACKET);
    const JOBIDLIST meant = withWhatPagesBecame(*asked);
    const std::set<unsigned> ids(meant.ids.begin(), meant.ids.end());
    REASONS left;
    std::set<unsigned> changing, affected = ids;
    JOBPLACES sheets;
    std::map<unsigned, PERMITTED> permitted;  // of sheets: thousands of the jobs may stand on one
    const auto canOthersRelease = [&](const KXJOB& sheet) {
        const auto [known, is_new] = permitted.try_emplace(sheet.id);
        if (is_new) known->second = permittedOf(sheet, request.login);
        return known->second != EVERYTHING;
    };
    for (const auto& [id, places] : placesOf(ids)) {
        if (places.empty()) left[id] = KXJobFindByJobIDReadonly(id) ? has_ended : is_gone;
        for (const JOB& place : places) {
            const bool stands = place->status > JOBSTATUS_WAITING;
            if (ids.contains(place->id)) changing.insert(place->id);
            else if (hold && !isTwoSided(*place) && (!stands || canOthersRelease(*place))) sheets[id].push_back(place);
            else if (hold != stands) changing.insert(place->id);
        }
    }
    affected.insert(changing.begin(), changing.end());
    for (const unsigned id : affected) {
        const JOB job = KXJobFindByJobIDReadonly(id);
        if (job && permittedOf(*job, request.login) < (hold ? EVERYTHING : SOME_PAGES))
            return refused(KXLP_ERR_PERMISSION);
    }
    takeOffSheets(sheets);
    std::vector<unsigned> for_former_driver;
    std::vector<JOB> waiting_for_media;
    for (const unsigned id : changing) {
        JOB failed = hold ? nullptr : KXJobFindByJobIDReadonly(id);
        if (failed && isUndecided(*failed) && failed->queue != QUEUE_IMAGE) {
            KXJobSetStatus(id, JOBSTATUS_WAITING_MEDIA);  // as before somebody held it
            failed = KXJobFindByJobIDReadonly(id);
        }
        if (failed && failed->status == JOBSTATUS_WAITING_MEDIA && isForFormerSize(*failed))
            waiting_for_media.push_back(failed);
        if (!failed || failed->status != JOBSTATUS_FAILED) continue;
        KXJOB renewed = *failed;
        renewSetups(renewed);
        renewed.kept_pagesetup.reset();
        keepPagesetup(renewed);
        const auto& kept = failed->kept_pagesetup;
        const bool is_for_one_print = kept && kept->pagesetup.edited;
        if (is_for_one_print && storedPagesetupOf(renewed)) keepForOnePrint(renewed, kept->pagesetup);
        else if (is_for_one_print) renewed.kept_pagesetup = kept;  // its page set-up is removed, and may be restored
        KXJobUpdate(id, [&](KXJOB& job) { job.kept_pagesetup = renewed.kept_pagesetup; });
        if (isForFormerDriver(*failed)) for_former_driver.push_back(id);
        else if (failed->queue == QUEUE_RENDER) {
            KXJobUpdate(id, renewSetups);  // before it loses the former page set-up, whose flags go
            drawAnew(*failed, renewed);
        }
    }
    for (const auto& [id, why] : renderAgain(for_former_driver)) left[id] = why;
    for (const unsigned id : for_former_driver) changing.erase(id);
    for (const unsigned id : renderForNewPaper(waiting_for_media)) changing.erase(id);  // it is judged anew
    if (leaves_cut_off)
        std::erase_if(changing, [&](unsigned id) {
            const JOB job = KXJobFindByJobIDReadonly(id);
            if (!job || !isUndecided(*job)) return false;
            left[id] = job->waits_for;
            return true;
        });
    // At once, or a printer that waits would begin with the first one that is released.
    KXJobsUpdate(changing, [&](KXJOB& job) {
        if (hold && job.status == JOBSTATUS_FAILED) return;  // it stands anyway, and its release sees what has changed
        const bool is_undecided = isUndecided(job);
        if (is_undecided) {
            job.flags2 |= JOB2_CUT_OFF;
            job.pool_key = {};  // for another printer it would wait anew
        }
        if (job.status == JOBSTATUS_FAILED && (job.queue == QUEUE_IMAGE || job.queue == QUEUE_RENDER)) renewSetups(job);
        if (job.status == JOBSTATUS_FAILED && (job.queue == QUEUE_AUTODETECT || job.queue == QUEUE_ASSET))
            renewTicket(job);
        const bool is_ready = !hold && job.status == JOBSTATUS_AVAILABLE;  // released, an asset would be drawn anew
        if (job.status == JOBSTATUS_ACTIVE || is_ready || hasEnded(job)) return;  // it is left alone
        job.status = hold ? JOBSTATUS_HELD : JOBSTATUS_WAITING;
        if (!hold || !is_undecided) job.waits_for.clear();
    });
    for (const auto& [id, places] : placesOf(ids)) {
        const auto isLeft = [&](const KXJOB& place) { return hold && place.status <= JOBSTATUS_WAITING; };
        if (const char* const why = whyCopiesAreLeft(id, places, isLeft)) left[id] = why;
        // It lacks a page set-up.
        if (!hold && !places.empty() && places.front()->status == JOBSTATUS_HELD && !places.front()->waits_for.empty())
            left[id] = places.front()->waits_for;
    }
    KXSyncJobs();  // a held job stays held after a power cut
    CmdBroadcastJobsChanged({affected.begin(), affected.end()});
    REPLY reply;
    addReasons(reply, left);
    return reply;
}

// What is still to be printed of their documents; the job itself if nothing is. Held pages stay, unless one of them was
// named.
JOBIDLIST withTheirDocuments(const JOBIDLIST& asked)
{
    std::set<unsigned> jobs, documents, held;
    for (const auto& [id, places] : placesOf({asked.ids.begin(), asked.ids.end()})) {
        const JOB job = KXJobFindByJobIDReadonly(id);
        if (!job) continue;
        documents.insert(job->document);
        if (!places.empty()) jobs.insert(id);
        if (std::ranges::count(places, JOBSTATUS_HELD, &KXJOB::status) > 0) held.insert(job->document);
    }
    for (const KXQUEUE queue :
         {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT})
        for (const JOB& job : KXJobGetGenericQueue(queue))
            if ((job->status == JOBSTATUS_HELD ? held : documents).contains(job->document)) jobs.insert(job->id);
    jobs.merge(pagesOnSheets(documents, held));
    std::set<unsigned> moving;  // documents; of the others, users read why nothing moves
    for (const unsigned id : jobs)
        if (const JOB job = KXJobFindByJobIDReadonly(id)) moving.insert(job->document);
    for (const unsigned id : asked.ids)
        if (const JOB job = KXJobFindByJobIDReadonly(id); !job || !moving.contains(job->document)) jobs.insert(id);
    return {{jobs.begin(), jobs.end()}};
}

// The jobs go on with another page set-up, and so on its printer. With a 1 behind the list, their whole documents do.
REPLY moveJobs(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    if (!asked || !request.info || request.info->storage_class != TYPE_PAGESETUP) return refused(KXLP_ERR_BAD_PACKET);
    if (!mayDoWithItem(request.login, *request.info, PERMISSION_READ)) return refused(KXLP_ERR_PERMISSION);
    const bool both_sides = KXGetJobFlags2ForPagesetup(request.info->key) & JOB2_DUPLEX;
    const INTVALUE* const value = request.item<TYPE_INTVALUE>();
    const bool whole = value && value->value;  // else its small pages go to the office printer without its plans
    const JOBIDLIST meant = withWhatPagesBecame(*asked);
    REASONS left;
    const std::set<unsigned> ids = permittedJobs(request, whole ? withTheirDocuments(meant) : meant, left);
    JOBPLACES sheets = placesOf(ids);
    for (auto& [id, places] : sheets) {
        const bool waits = !places.empty() && places.front()->id == id && places.front()->status == JOBSTATUS_WAITING;
        std::erase_if(places, [&](const JOB& place) {
            const bool stands = place->status > JOBSTATUS_WAITING;
            return ids.contains(place->id) || (waits && stands);
        });
    }
    takeOffSheets(sheets);
    std::map<unsigned, std::vector<unsigned>> moving;  // by document, if that goes as a whole
    for (const auto& [id, places] : placesOf(ids)) {
        const auto isLeft = [&](const KXJOB& place) {
            return !ids.contains(place.id) && place.status <= JOBSTATUS_WAITING;
        };
        if (const char* const why = whyCopiesAreLeft(id, places, isLeft)) left[id] = why;
        if (!places.empty() && places.front()->id != id) continue;
        // While a document is printed, one of its pages is always coming out. It doesn't keep the others.
        const bool comes_out =
            !places.empty() && places.front()->queue == QUEUE_PRINT && places.front()->status == JOBSTATUS_ACTIVE;
        moving[both_sides && !places.empty() && !comes_out ? places.front()->document : 0].push_back(id);
    }
    for (const auto& [document, pages] : moving) {
        const std::map<unsigned, const char*> staying = renderAgain(pages, request.info->key);
        for (const auto& [id, why] : staying) left[id] = why;
        if (document == 0 || staying.empty()) continue;
        for (const unsigned id : pages)
            left.try_emplace(id, std::string("both sides go together, and another page must stay: ") +
                                     staying.begin()->second);
    }
    KXSyncJobs();  // after a power cut they don't go to the former printer
    CmdBroadcastJobsChanged(asked->ids);
    return listOfLeft(left);
}

}  // namespace

std::span<const COMMAND> jobCommands()
{
    static constexpr COMMAND commands[] = {
        {KXLP_LIST_JOBS, LOGGED_IN, listJobs},
        {KXLP_GET_JOB, JOB_READ, getJob},
        {KXLP_GET_GONE_JOBS, LOGGED_IN, getGoneJobs},
        {KXLP_GET_JOB_THUMBNAIL, JOB_READ, getThumbnail},
        {KXLP_SUBMIT_JOB, HANDLER_DECIDES, submitJob, WITH_REASONS},
        {KXLP_CANCEL_JOBS, HANDLER_DECIDES, cancelJobs},
        {KXLP_SET_JOB_STATUS, HANDLER_DECIDES, setJobStatus},
        {KXLP_MOVE_JOBS, HANDLER_DECIDES, moveJobs},
        {KXLP_LIST_TEST_PRINTS, LOGGED_IN, listTestPrints},
        {KXLP_SUBMIT_TEST_PRINT, HANDLER_DECIDES, submitTestPrint, WITH_REASONS},
    };
    return commands;
}
