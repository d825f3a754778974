/*
 * Answers the calls that a node makes on the connection of one job. The constructor fills the sets
 * of items and paths that may be given out, and getItem() and listData() widen them while the node
 * reads, so a node has to ask for an item before it asks for what that item names. Files that come
 * in are noted in received_ and removed at the end unless keepFilesOf() was called first. Finished
 * work gathers in report_, except the pages of a document, which go to page_imaged_ at once. A
 * handler that returns -1 ends the service.
 */
#include "programs/ovserver/cluster/node_calls.h"

#include "kxlib/colour/icc.h"
#include "kxlib/files/allowed.h"
#include "kxlib/files/held_path.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/broadcast.h"

#include <algorithm>
#include <filesystem>

namespace {

// For a call that leaves nothing to go on with. A plain `return node.WriteRPC(RPC_ERROR)` refuses
// just the one call, and the node may make the next.
int refuseAndEnd(KXRPC& node)
{
    node.WriteRPC(RPC_ERROR);
    return -1;
}

// Empty when nothing could be read as well as when the item is of another type.
std::optional<KXJOB> readJob(KXRPC& node)
{
    PACKETITEM item;
    if (node.ReadPacketable(item) || item.type() != TYPE_KXJOB) return std::nullopt;
    return std::move(*item.get<TYPE_KXJOB>());
}

// The next step reads the file of the imaged page, or of the page to print. A job that has become parts has no such
// page.
bool hasFilesForNextStep(const KXJOB& made, bool is_rendered)
{
    const auto isRead = [&](const RIPJOBPAGE& page) {
        return is_rendered ? isToPrint(page) : page.type == PAGE_IMAGED;
    };
    const auto hasFile = [](const RIPJOBPAGE& page) { return !page.files.empty() && !page.files[0].path.empty(); };
    // all_of alone would accept a job without pages, so an imaged one must have at least one page
    // of that type. A rendered job with nothing to print passes here, as its parts may carry the
    // pages; takeRendered() judges that when all results are in.
    return (is_rendered || std::ranges::any_of(made.output_pages, isRead)) &&
           std::ranges::all_of(made.output_pages, [&](const auto& page) { return !isRead(page) || hasFile(page); });
}

int broadcastChange(KXRPC& node, const ABORTFLAG&)
{
    unsigned mask = 0;
    if (node.ReadULong(mask)) return -1;
    if (mask) CmdBroadcastChange(mask);
    return node.WriteRPC(RPC_OK);
}

}  // namespace

bool isToPrint(const RIPJOBPAGE& page)
{
    return page.type == PAGE_PRINT || page.type == PAGE_NEST || page.type == PAGE_DUPLEX;
}

NODECALLS::NODECALLS(KXJOB job, const SYSTEMSETTINGS& settings, const PAGENEEDS& needs,
                     std::function<std::optional<KXJOB>(const KXJOB& page)> page_imaged)
    : job_(std::move(job)), settings_(settings), started_id_(job_.id), page_imaged_(std::move(page_imaged))
{
    // Only the entries go in here. The files below them may be fetched once listData() has named
    // them.
    for (const PAGENEEDS::ENTRY& entry : needs.data) data_.insert(entry.path);
    for (const std::string* const path : pathsOf(job_)) job_files_.insert(*path);
    allowWhatIsNamedBy(PACKETITEM::make<TYPE_SYSTEMSETTINGS>(settings));
    allowWhatIsNamedBy(PACKETITEM::make<TYPE_KXJOB>(job_));
    eachAttachedItem(job_, [this](const PACKETITEM& item) { allowWhatIsNamedBy(item); });
}

NODECALLS::~NODECALLS()
{
    std::error_code ignored;
    for (const std::string& path : received_) std::filesystem::remove(path, ignored);
}

// Call it once the queue's record names the files, and before this object goes. Paths that the
// node hasn't sent are passed over.
void NODECALLS::keepFilesOf(KXJOB result)
{
    for (const std::string* const path : pathsOf(result)) received_.erase(*path);
}

void NODECALLS::serve(KXRPC& node, const ABORTFLAG& abort)
{
    const auto call = [this](int (NODECALLS::*run)(KXRPC&)) {
        return [this, run](KXRPC& peer, const ABORTFLAG&) { return (this->*run)(peer); };
    };
    const auto end = [this](bool REPORT::*what) {  // the node's last word
        return [this, what](KXRPC& peer, const ABORTFLAG&) {
            // Set before the answer is written, so the report holds even when the node no longer
            // hears it.
            report_.*what = true;
            peer.WriteRPC(RPC_OK);
            return -1;
        };
    };
    serveCalls(node,
               {
                   {SLAVEPROC_JOB_UPDATE, call(&NODECALLS::jobUpdate)},
                   {SLAVEPROC_GET_DBITEM, call(&NODECALLS::getItem)},
                   {SLAVEPROC_JOB_FAILED, call(&NODECALLS::jobFailed)},
                   {SLAVEPROC_CANCEL_JOB, call(&NODECALLS::jobCancelled)},
                   {SLAVEPROC_GET_FILE, call(&NODECALLS::getFile)},
                   {SLAVEPROC_PUT_FILE, call(&NODECALLS::putFile)},
                   {SLAVEPROC_BROADCAST_CHANGE, broadcastChange},
                   {SLAVEPROC_JOB_DONE, end(&REPORT::done)},
                   {SLAVEPROC_JOB_FINALISE, call(&NODECALLS::finalise)},
                   {SLAVEPROC_GET_PATH, [](KXRPC& peer, const ABORTFLAG&) { return SlaveProcGetPath(peer); }},
                   {SLAVEPROC_NOOP, [](KXRPC&, const ABORTFLAG&) { return 0; }},
                   {SLAVEPROC_GET_FILE_DIGEST, call(&NODECALLS::getFileDigest)},
                   {SLAVEPROC_LIST_DATA, call(&NODECALLS::listData)},
                   {SLAVEPROC_NODE_STOPS, end(&REPORT::node_stops)},
                   {SLAVEPROC_OTHER_FONTS, end(&REPORT::other_fonts)},
               },
               abort);
}

void NODECALLS::allowWhatIsNamedBy(PACKETITEM item)
{
    for (const ITEMNAME& name : itemsNamedBy(item)) items_.insert(name);
    // Comes before profilesOf(), so that a profile entered here is allowed, too. It works on this
    // function's own copy of the item, not on the caller's.
    nameUsualProfile(item, settings_);
    // Stored in the form in which gives() compares them: "a.icc" is allowed as "lib/icc/a.icc".
    for (const ICCFILE* const profile : profilesOf(item))
        if (!iccPath(*profile).empty()) profiles_.insert("lib/icc/" + *profile);
    if (const std::string* const logo = logoOf(item)) logos_.insert(*logo);
}

// `path` is what the node has asked for and `real` is where it leads. A logo must be named by an
// item and also lie where allowedPath() lets it; for the others the exact name is enough.
bool NODECALLS::gives(const std::string& path, const std::string& real) const
{
    return job_files_.contains(path) || data_files_.contains(path) || profiles_.contains(path) ||
           (logos_.contains(path) && !allowedPath(real).empty());
}

// After the key the node may list the digests of the copies that it has. When one of them is ours, an empty item stands
// for it, and that digest follows the name.
int NODECALLS::getItem(KXRPC& node)
{
    ITEMNAME wanted;
    unsigned flags = 0;
    if (node.ReadULong(wanted.type) || node.ReadULong(flags) || node.ReadKXKEY(wanted.key)) return -1;
    std::string name;
    // An item that nothing has named yet is refused just like one that isn't in the store.
    const bool given = items_.contains(wanted) && KXDBFindIdFromKey(wanted.key, wanted.type, &name);
    const auto item = given ? KXPeekDBItemUsingKey(wanted.key, wanted.type) : nullptr;
    if (!item) return node.WriteRPC(RPC_ERROR);
    // This opens the next link of the chain: the job names an item, and that item may name others.
    allowWhatIsNamedBy(*item);
    // Kept for the results, which are put together from the items as they were at this moment.
    given_.emplace_back(wanted.key, item);

    const std::string digest = digestOf(*item);
    bool has_it = false;
    // The list has no count: a failed read is its end and no error. Without a match the whole item
    // is sent.
    for (std::string had; !has_it && node.ReadString(had) == 0;) has_it = had == digest;
    node.WriteRPC(RPC_OK);
    node.WritePacketable(has_it ? PACKETITEM() : *item);
    node.WriteString(name);
    return node.WriteString(digest);
}

int NODECALLS::getFile(KXRPC& node)
{
    return SlaveProcGetFile(node,
                            [this](const std::string& path, const std::string& real) { return gives(path, real); });
}

int NODECALLS::getFileDigest(KXRPC& node)
{
    std::string path;
    if (node.ReadString(path)) return -1;
    const HELDPATH file(path);
    // A file that can't be held, one that isn't given and one that can't be digested all come to
    // the same refusal.
    const std::optional<std::string> digest =
        file && gives(path, file.real()) ? digestOfFile(file.path()) : std::nullopt;
    if (!digest) return node.WriteRPC(RPC_ERROR);
    node.WriteRPC(RPC_OK);
    return node.WriteString(*digest);
}

// From here on the job may have them.
int NODECALLS::listData(KXRPC& node)
{
    std::string path;
    if (node.ReadString(path)) return -1;
    // Only an entry itself can be listed, not a folder or file below it.
    if (!data_.contains(path)) return node.WriteRPC(RPC_ERROR);
    node.WriteRPC(RPC_OK);
    for (const std::string& file : filesIn(path)) {
        data_files_.insert(file);
        node.WriteString(file);
    }
    return 0;
}

int NODECALLS::putFile(KXRPC& node)
{
    std::string target;
    const int result = SlaveProcPutFile(node, target);
    // Noted whatever the result is, so that a file that came only in part is removed as well.
    if (!target.empty()) received_.insert(target);
    return result;
}

// How far the job is, and what the node has logged for it.
int NODECALLS::jobUpdate(KXRPC& node)
{
    const std::optional<KXJOB> job = readJob(node);
    if (!job) return refuseAndEnd(node);
    // The node keeps to the number it began with, while job_ moves on with the pages. If it
    // started with 12 and now works on the page of job 15, its update for 12 is stored at 15.
    // Updates for other numbers are answered, but change nothing.
    if (job->id == started_id_) {
        for (const LOGMESSAGE& message : job->log)
            LogError(message.module, message.routine, message.level, message.text);
        // Just one flag is taken from the node; all others stay as they are here. A percentage of
        // 130 would be stored as 100.
        const unsigned flags = (job_.flags & ~JOB_SECOND_PHASE) | (job->flags & JOB_SECOND_PHASE);
        KXJobSetPercentageProcessTimeAndFlags(job_.id, std::min(job->percent, 100u), job->process_time, flags);
    }
    return node.WriteRPC(RPC_OK);
}

// After the id a node says why, by KXFAILURECAUSE. What the node itself lacks says nothing of the document.
int NODECALLS::jobFailed(KXRPC& node)
{
    // The cause is optional: without it the job has failed for no stated reason. The node must
    // still say that it is done, or the job counts as lost and not as failed.
    unsigned id = 0, why = 0;
    if (node.ReadULong(id)) return -1;
    if (id == started_id_) report_.failed = true;
    if (node.ReadULong(why) == 0) {
        report_.lacks_room = why == FAILURE_NO_ROOM;
        for (const KXFAILURECAUSE cause : {FAILURE_OF_PAGE, FAILURE_OF_DOCUMENT})
            if (why == cause) KXNoteFailureCause(cause);
    }
    return node.WriteRPC(RPC_OK);
}

int NODECALLS::jobCancelled(KXRPC& node)
{
    unsigned id = 0, queue = 0;
    if (node.ReadULong(id) || node.ReadULong(queue)) return refuseAndEnd(node);
    // Numbers alone don't tell jobs apart here, so the queue must fit as well. The service goes on
    // after this refusal.
    if (queue != job_.queue) return node.WriteRPC(RPC_ERROR);
    if (id == started_id_) report_.cancelled = true;
    return node.WriteRPC(RPC_OK);
}

int NODECALLS::finalise(KXRPC& node)
{
    std::optional<KXJOB> job = readJob(node);
    if (!job) return refuseAndEnd(node);
    // Keeps the promise of REPORT::results. A path that is neither sent nor the job's own would
    // put a file into the queue that this job has no claim to.
    for (const std::string* const path : pathsOf(*job)) {
        if (received_.contains(*path) || job_files_.contains(*path)) continue;
        KXLOG(LOG_LEVEL_ERROR, "Node %s names files that it hasn't sent", job_.node_name.c_str());
        return refuseAndEnd(node);
    }
    const bool is_part = job->id != started_id_;  // which is rendered next
    // In the render queue with started number 12, job 12 is checked for pages to print, but a part
    // with number 13 for imaged pages.
    if (!hasFilesForNextStep(*job, job_.queue == QUEUE_RENDER && !is_part)) {
        KXLOG(LOG_LEVEL_ERROR, "Node %s reports a page without its file", job_.node_name.c_str());
        return refuseAndEnd(node);
    }
    // These wait in the report until the node is done. A page of a longer document goes on at
    // once, so that it can be rendered while the next one is imaged.
    if (job_.queue != QUEUE_IMAGE || isForOnePage(job_)) {
        report_.results.push_back(std::move(*job));
        return node.WriteRPC(RPC_OK);
    }
    std::optional<KXJOB> next = page_imaged_(*job);
    // From now on progress goes to the next page's job. On a refusal job_ stays, and the node
    // learns that its step has failed.
    if (next) job_ = std::move(*next);
    return node.WriteRPC(next ? RPC_OK : RPC_ERROR);
}
