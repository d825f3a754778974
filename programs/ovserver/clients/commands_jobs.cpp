// Jobs: list, hand in, hold, cancel.
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/net/packet.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/output/chart_print.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/queues/spool.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"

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

// Empty for somebody who has logged in.
std::string addressOfStranger(const REQUEST& request)
{
    return request.login.uid >= 0 ? std::string() : request.line.peer().address;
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

// `take` fills the spool file; the reply follows the last step, so a client that got an id has handed its document
// over.
template <class Take> REPLY submit(REQUEST& request, KXARRIVAL& arrival, std::uint64_t size, Take take)
{
    const JOBREQUEST& asked = *request.item<TYPE_JOBREQUEST>();
    const int pagesetup = KXDBFindIdFromKey(asked.pagesetup_key);
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(pagesetup);
    if (!info || (info->storage_class != TYPE_PAGESETUP && info->storage_class != TYPE_PAGESETUPPOOL)) return refused();
    OWNERSHIP owner;
    if (setOwnerByConnectionid(owner, request.id()) != 0 ||
        !mayUseKeys(request.login, {asked.pagesetup_key, asked.media_key, asked.jobticket_key}))
        return refused(KXLP_ERR_PERMISSION);
    if (asked.copies > unsigned{most_copies}) {
        KXLOG(LOG_LEVEL_ERROR, "%u copies are too many; %d are the most", asked.copies, most_copies);
        return refused();
    }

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
    KXARRIVAL arrival(addressOfStranger(request));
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
    KXARRIVAL arrival(addressOfStranger(request));
    return submit(request, arrival, size,
                  [&](const std::string& path) { return arrival.take(size) ? KX_CopyFile(print, path) : -1; });
}

// Pages that are to be cancelled may lie on sheets that wait for their printer, and are taken off them first. Gives
// those that stay: the printer has the sheet, or somebody tidies up the queue of all pages that were joined.
std::set<unsigned> takeOffSheets(const std::function<bool(const KXJOB& job)>& isMeant, KXCANCELSCOPE scope)
{
    std::vector<std::shared_ptr<const KXJOB>> sheets;
    std::set<unsigned> cancelled, staying;
    for (const auto& sheet : KXJobGetGenericQueue(QUEUE_PRINT)) {
        if (isMeant(*sheet)) continue;  // it ends as a whole
        std::vector<unsigned> pages;
        bool tidies = false;
        for (const auto& [id, copies] : copiesOnSheet(*sheet)) {
            const auto page = KXJobFindByJobIDReadonly(id);
            if (!page || !isMeant(*page)) continue;
            pages.push_back(id);
            tidies = tidies || (scope == CANCEL_REST && page->queue != QUEUE_NEST);
        }
        if (!pages.empty() && !tidies) sheets.push_back(sheet);
        (tidies ? staying : cancelled).insert(pages.begin(), pages.end());
    }
    staying.merge(takeSheetsApart(sheets, cancelled));
    return staying;
}

// The number after the list is a KXCANCELSCOPE.
REPLY cancelJobs(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    const INTVALUE* const value = request.item<TYPE_INTVALUE>();
    const auto scope = static_cast<KXCANCELSCOPE>(value ? value->value : CANCEL_PAGE);
    const auto numberOf = [scope](const KXJOB& job) { return scope == CANCEL_DOCUMENT ? job.document : job.id; };
    JOBIDLIST left;
    std::vector<unsigned> ids;
    std::set<unsigned> numbers;
    for (const unsigned id : asked->ids) {
        const auto job = KXJobFindByJobIDReadonly(id);
        if (!job) continue;
        if (!mayDoWithJob(request.login, *job, PERMISSION_WRITE)) {
            left.ids.push_back(id);
            continue;
        }
        ids.push_back(id);
        numbers.insert(numberOf(*job));
    }
    const std::set<unsigned> staying =
        takeOffSheets([&](const KXJOB& job) { return numbers.contains(numberOf(job)); }, scope);
    left.ids.insert(left.ids.end(), staying.begin(), staying.end());
    for (const unsigned id : ids)
        if ((scope == CANCEL_DOCUMENT || !staying.contains(id)) && KXJobCancel(id, scope) != 0) left.ids.push_back(id);
    KXSyncJobs();  // else a power cut would bring them back, and they would be printed
    return data<TYPE_JOBIDLIST>(std::move(left));
}

REPLY setJobStatus(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    const INTVALUE* const status = request.item<TYPE_INTVALUE>();
    if (!asked || !status || (status->value != JOBSTATUS_WAITING && status->value != JOBSTATUS_HELD))
        return refused(KXLP_ERR_BAD_PACKET);
    for (const unsigned id : asked->ids) {
        const auto job = KXJobFindByJobIDReadonly(id);
        if (job && !mayDoWithJob(request.login, *job, PERMISSION_WRITE)) return refused(KXLP_ERR_PERMISSION);
    }
    std::vector<unsigned> for_former_driver;
    for (const unsigned id : asked->ids) {
        const auto failed = status->value == JOBSTATUS_WAITING ? KXJobFindByJobIDReadonly(id) : nullptr;
        if (failed && failed->status == JOBSTATUS_FAILED && isForFormerDriver(*failed)) for_former_driver.push_back(id);
    }
    std::set<unsigned> rendered_anew(for_former_driver.begin(), for_former_driver.end());
    for (const auto& [id, why] : renderAgain(for_former_driver)) rendered_anew.erase(id);
    for (const unsigned id : asked->ids) {
        if (rendered_anew.contains(id)) continue;
        KXJobUpdate(id, [&](KXJOB& job) {
            // A set-up that was mended meanwhile counts, unless the page is rendered already.
            if (job.status == JOBSTATUS_FAILED && (job.queue == QUEUE_IMAGE || job.queue == QUEUE_RENDER)) {
                job.pagesetup.reset();
                job.media.reset();
            }
            if (job.status == JOBSTATUS_ACTIVE) return;  // it is left alone
            job.status = static_cast<JOBSTATUS>(status->value);
            job.waits_for.clear();
        });
    }
    KXSyncJobs();  // a held job stays held after a power cut
    CmdBroadcastJobsChanged(asked->ids);
    return {};
}

// The jobs go on with another page set-up, and so on its printer. Behind the list of those that stay, a message for
// each says why.
REPLY moveJobs(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    if (!asked || !request.info || request.info->storage_class != TYPE_PAGESETUP) return refused(KXLP_ERR_BAD_PACKET);
    if (!mayDoWithItem(request.login, *request.info, PERMISSION_READ)) return refused(KXLP_ERR_PERMISSION);
    std::vector<unsigned> permitted, of_others;
    for (const unsigned id : asked->ids) {
        const auto job = KXJobFindByJobIDReadonly(id);
        (!job || mayDoWithJob(request.login, *job, PERMISSION_WRITE) ? permitted : of_others).push_back(id);
    }
    std::map<unsigned, const char*> staying = renderAgain(permitted, request.info->key);
    for (const unsigned id : of_others) staying[id] = "it belongs to somebody else";
    KXSyncJobs();  // after a power cut they don't go to the former printer
    CmdBroadcastJobsChanged(asked->ids);
    JOBIDLIST left;
    for (const auto& [id, why] : staying) left.ids.push_back(id);
    REPLY reply = data<TYPE_JOBIDLIST>(std::move(left));
    for (const auto& [id, why] : staying)
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>({.text = why, .job_id = id}));
    return reply;
}

}  // namespace

std::span<const COMMAND> jobCommands()
{
    static constexpr COMMAND commands[] = {
        {KXLP_LIST_JOBS, LOGGED_IN, listJobs},
        {KXLP_GET_JOB, JOB_READ, getJob},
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
