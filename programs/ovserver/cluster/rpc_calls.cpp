// What tools and client programs ask of the server on the cluster port: they hand documents and profiles in.
#include "kxlib/files/files.h"
#include "kxlib/items/user.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/net/machine.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/clients/client_list.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "programs/ovserver/security.h"
#include "shared/daemon/job_needs.h"
#include "shared/daemon/rpc_service.h"

#include <algorithm>
#include <ctime>
#include <filesystem>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// Gives -1 so that a caller can answer and leave in one statement. Without `why` the peer still
// gets its RPC_ERROR, but nothing is logged here.
int refuse(KXRPC& peer, const char* why = nullptr)
{
    if (why) KXLOG(LOG_LEVEL_ERROR, "%s", why);
    peer.WriteRPC(RPC_ERROR);
    return -1;
}

// In secure mode only a tool whose client has logged in hands anything in.
int ownerFor(const KXRPC& peer, OWNERSHIP& owner)
{
    // An `attached_id` of 0 means that the peer belongs to no client connection; `attachClient`
    // sets it and `detach` clears it.
    return secure_mode_enabled && peer.attached_id == 0 ? -1 : setOwnerByConnectionid(owner, peer.attached_id);
}

bool mayUse(const KXRPC& peer, std::initializer_list<KXKEY_ELEMENT> keys)
{
    return !secure_mode_enabled || mayUseKeys(loginOfConnection(peer.attached_id), keys);
}

// The form decides which fields `readArguments` expects. ASSET sends just a file name; PUBLICATION
// sends what PLAIN does, and also the copies, the publication's name and a page number.
enum FORM { PLAIN, PUBLICATION, ASSET };

// What the call says of the job. -1: it ends too early or holds something else.
int readArguments(KXRPC& peer, FORM form, std::string& file, KXJOB& job)
{
    // The order of the reads is the order on the wire, so a field that is moved or left out shifts
    // all that follow it.
    if (peer.ReadString(file)) return -1;
    if (form == ASSET) {
        job.copies = 1;
        // This flag is also what lets `submitFile` accept a job without a page set-up.
        job.flags = JOB_ASSET;
        return 0;
    }
    unsigned has_ticket = 0;
    if (peer.ReadKXKEY(job.pagesetup_key) || peer.ReadKXKEY(job.media_key) || peer.ReadKXKEY(job.jobticket_key) ||
        peer.ReadULong(has_ticket))
        return -1;
    if (has_ticket) {
        PACKETITEM ticket;
        if (peer.ReadPacketable(ticket)) return -1;
        if (ticket.type() != TYPE_JOBTICKET) {
            KXLOG(LOG_LEVEL_ERROR, "Received item but it was not a jobticket, it was of type %x instead.",
                  ticket.type());
            return -1;
        }
        job.jobticket = std::move(*ticket.get<TYPE_JOBTICKET>());
    }
    int origin = 0, page = 0;
    KXKEY_ELEMENT origin_key;
    if (form == PUBLICATION && peer.ReadULong(job.copies)) return -1;
    if (peer.ReadKXKEY(origin_key) || peer.ReadLong(origin)) return -1;
    // Both origin fields are read in any case, to keep in step with the caller, but the number
    // counts only together with a key.
    if (origin_key.isSet()) {
        job.origin_key = origin_key;
        job.origin_id = static_cast<unsigned>(origin);
    }
    if (form == PUBLICATION && (peer.ReadString(job.publication_name) || peer.ReadLong(page))) return -1;
    if (!job.publication_name.empty()) job.publication_hash = StringHash(job.publication_name);
    // For PLAIN the page number stays 0. An asset has returned before this and has no input page,
    // which is why `jobAskedFor` tests for an empty list.
    job.input_pages.emplace_back().page_number = static_cast<unsigned>(page);
    return peer.ReadULong(job.flags) || peer.ReadULong(job.flags2) ? -1 : 0;
}

// Starts from a job that the server makes itself and copies single fields from the call, so
// whatever else `asked` holds doesn't get into the queue.
KXJOB jobAskedFor(const KXJOB& asked, const KXRPC& peer, const std::string& file, const std::string& spool_path,
                  const OWNERSHIP& owner)
{
    const int connection = peer.attached_id;
    const JOBORIGIN from{CmdPortGetAndAllocateOriginatorString(connection, file), peer.peer().address,
                         userOfConnection(connection)};
    // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole name is taken;
    // "in/report.pdf" is cut to "report.pdf" before its extensions go.
    const std::string name = StripTrailingFileExtensions(file.substr(file.rfind('/') + 1));
    KXJOB job = makeIncomingJob(name, from, spool_path, 0, asked.pagesetup_key, owner);
    job.copies = asked.copies;
    job.media_key = asked.media_key;
    job.jobticket_key = asked.jobticket_key;
    job.jobticket = asked.jobticket;
    job.origin_key = asked.origin_key;
    job.origin_id = asked.origin_id;
    job.publication_name = asked.publication_name;
    job.publication_hash = asked.publication_hash;
    if (!asked.input_pages.empty()) job.input_pages.front().page_number = asked.input_pages.front().page_number;
    // The caller's own JOB_J4 is masked out; the bit comes from the page set-up or from the login
    // of the attached client. In the same way the next statement drops the flags2 bits that belong
    // to the server.
    job.flags = (asked.flags & ~unsigned(JOB_J4)) | KXGetJobFlagsForPagesetup(asked.pagesetup_key) |
                (loginOfConnection(connection).j4 ? unsigned(JOB_J4) : 0u);
    job.flags2 = (asked.flags2 & ~flags2_of_server) | KXGetJobFlags2ForPagesetup(asked.pagesetup_key) |
                 (asked.jobticket ? unsigned(JOB2_OWN_TICKET) : 0u);
    return job;
}

// Takes a document in as a job of the spool queue. 0: it has moved on; `id` is its job.
int submitFile(KXRPC& peer, FORM form, unsigned& id)
{
    OWNERSHIP owner;
    if (ownerFor(peer, owner)) return refuse(peer, "Cannot retrieve login info");
    std::string file;
    KXJOB asked;
    if (readArguments(peer, form, file, asked)) return refuse(peer);
    // The key itself tells the type of its item. Apart from assets, a job has to name a page
    // set-up or a pool of them.
    const unsigned target = KXGetPackettypeFromKey(asked.pagesetup_key);
    if (!(asked.flags & JOB_ASSET) && target != TYPE_PAGESETUP && target != TYPE_PAGESETUPPOOL) return refuse(peer);
    if (!mayUse(peer, {asked.pagesetup_key, asked.media_key, asked.jobticket_key}))
        return refuse(peer, "Nobody who may use the pagesetup is logged in");

    if (asked.copies > unsigned{most_copies}) return refuse(peer, "A job has too many copies");

    const std::string path = GetScratchFile(KXGetVariables()->spool_dir + "/submit", ".spl");
    if (path.empty()) return refuse(peer);
    KXJOB job = jobAskedFor(asked, peer, file, path, owner);
    // A ticket that can't be fixed keeps the job out of the queue altogether. Either failure
    // removes the scratch file, since no queued job refers to it.
    const bool has_ticket = fixJobTicket(job) == 0;
    if (!has_ticket || KXJobAddToQueue(job)) {
        std::error_code ignored;
        fs::remove(path, ignored);
        return refuse(peer, has_ticket ? "Failed to add job to queue" : nullptr);
    }

    id = job.id;
    const std::int64_t start = std::time(nullptr);
    // The go-ahead for the caller to send the file. It has to be flushed before GetFile starts to
    // read, or both sides would wait for each other. The job is in the queue by now, so it can be
    // cancelled while its file is still coming in. From here on a failure gives a bare -1, as the
    // answer has already been written.
    peer.WriteRPC(RPC_OK);
    std::error_code error;
    std::uintmax_t size = 0;
    const bool has_login = loginOfConnection(peer.attached_id).uid >= 0;
    KXARRIVAL arrival(has_login ? std::string() : peer.peer().address,
                      asked.flags & JOB_ASSET ? KXARRIVAL::ASSET : KXARRIVAL::DOCUMENT);
    if (peer.WriteFlush() == 0 && peer.GetFile(path, &arrival) == 0) size = fs::file_size(path, error);
    else error = std::make_error_code(std::errc::io_error);
    // Runs on the queued job through KXJobUpdate, because `job` is only the local object and the
    // queued one may have changed during the transfer.
    const auto arrived = [&](KXJOB& queued) {
        queued.size = size;
        queued.input_pages.at(0).received_files.at(0).size = size;
        queued.receive_time = std::time(nullptr) - start;
    };
    if (!error && KXJobUpdate(id, arrived) == 0 && arrival.moveOn(id)) return 0;
    // If the job can't be removed from the queue because it has already gone, the file that has
    // just come in is deleted here.
    if (KXJobRemove(id) != 0) fs::remove(path, error);  // cancelled meanwhile
    return -1;
}

int submit(KXRPC& peer, FORM form)
{
    unsigned id = 0;
    return submitFile(peer, form, id);
}

int submitReturningId(KXRPC& peer)
{
    unsigned id = 0;
    // The number is written only after the file has arrived and the job has moved on, so the
    // caller gets RPC_OK first and the number at the end.
    return submitFile(peer, PUBLICATION, id) ? -1 : peer.WriteLong(static_cast<int>(id));
}

// False: a stop, or the caller has gone.
bool waitASecond(const KXRPC& peer, const ABORTFLAG& abort)
{
    // Only the hang-up is polled for, so data that the caller sends doesn't cut the second short.
    // A result of 0 is the timeout: the caller is still there.
    pollfd closed{peer.peer().socket, POLLRDHUP, 0};
    return KXPoll({&closed, 1}, 1s, &abort) == 0;
}

// The assets of a document's further pages, in order; empty while one of them is still being made.
std::optional<std::vector<unsigned>> furtherPagesOf(unsigned id)
{
    std::vector<unsigned> pages;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_ASSET)) {
        if (job->origin_id != id) continue;
        // A single unfinished page holds back the whole list, and `createAsset` asks again a
        // second later.
        if (job->status == JOBSTATUS_ACTIVE || job->status == JOBSTATUS_WAITING) return std::nullopt;
        pages.push_back(job->id);
    }
    return pages;
}

// Answers when the pages of the document can be used: its job and theirs, then 0. One 0 alone: it failed.
int createAsset(KXRPC& peer, const ABORTFLAG& abort)
{
    unsigned id = 0;
    if (submitFile(peer, ASSET, id)) return -1;
    // The job is looked up afresh in each round, since its queue and status change while others
    // work on it. The first loop waits for the document itself, the second for the jobs that name
    // it as their origin.
    while (const auto job = KXJobFindByJobIDReadonly(id)) {
        if (job->status == JOBSTATUS_HELD || job->status == JOBSTATUS_FAILED || job->status == JOBSTATUS_WAITING_MEDIA)
            return peer.WriteLong(0);
        if (job->queue == QUEUE_ASSET && job->status == JOBSTATUS_AVAILABLE) break;
        if (!waitASecond(peer, abort)) return -1;
    }
    std::optional<std::vector<unsigned>> pages;
    while (!(pages = furtherPagesOf(id)))
        if (!waitASecond(peer, abort)) return -1;
    // A document with job 40 and further pages 41 and 42 is answered with 40, 41, 42, 0. The
    // closing 0 tells the caller where the list ends.
    peer.WriteLong(static_cast<int>(id));
    for (const unsigned page : *pages) peer.WriteLong(static_cast<int>(page));
    return peer.WriteLong(0);
}

// A path below the profiles, as it was asked for; empty: it leads elsewhere.
std::string profilePath(const std::string& path, bool make_directory)
{
    constexpr const char* root = "lib/icc";
    // Only a path already in its normal form passes: "lib/icc/a/../b.icc" becomes "lib/icc/b.icc",
    // differs from what was asked for and is turned down. "lib/icc/" fails for want of a file
    // name.
    const fs::path normal = fs::path(path).lexically_normal();
    if (!path.starts_with("lib/icc/") || normal.generic_string() != path || !normal.has_filename()) return {};
    std::error_code error;
    // Links are resolved on both sides before they are compared, which the purely textual test
    // above can't do. Directories are made only after this, so that none appears outside the root.
    const fs::path inside = fs::weakly_canonical(normal, error).lexically_relative(fs::canonical(root, error));
    if (inside.empty() || *inside.begin() == ".." || inside == ".") return {};  // by a link
    if (make_directory) fs::create_directories(normal.parent_path(), error);
    return fs::is_directory(normal.parent_path(), error) && !fs::is_directory(normal, error) ? path : std::string();
}

// Every job depends on the profiles, so not everybody who may print changes them.
bool mayChangeProfiles(const KXRPC& peer)
{
    if (!secure_mode_enabled) return true;
    const std::optional<USERACCOUNT> user = GetUserWithUID(loginOfConnection(peer.attached_id).uid);
    return user && UserHasAccessOfType(*user, ACCESS_NEW_ITEMS);
}

int putProfile(KXRPC& peer)
{
    std::string target, name;
    OWNERSHIP owner;
    if (peer.ReadString(target) || peer.ReadString(name)) return -1;
    if (ownerFor(peer, owner)) return refuse(peer, "Cannot retrieve login info");
    if (!mayChangeProfiles(peer)) return refuse(peer, "Nobody who may change profiles is logged in");
    const std::string path = profilePath(target, true);
    // Answers with RPC_ERROR like `refuse`, but returns 0 instead of -1, so a bad path isn't
    // reported as a failed call.
    if (path.empty()) {
        peer.WriteRPC(RPC_ERROR);
        return 0;
    }
    peer.WriteRPC(RPC_OK);
    // A transfer that fails while the peer is still alive also ends with 0; the backup is then
    // skipped, as there is no complete profile to save.
    if (peer.WriteFlush() || peer.GetFile(path)) return peer.alive() ? 0 : -1;
    backupfs_saveICCProfile(path, false);
    return 0;
}

int removeProfile(KXRPC& peer)
{
    std::string target;
    OWNERSHIP owner;
    if (peer.ReadString(target)) return -1;
    if (ownerFor(peer, owner)) return refuse(peer, "Cannot retrieve login info");
    if (!mayChangeProfiles(peer)) return refuse(peer, "Nobody who may change profiles is logged in");
    const std::string path = profilePath(target, false);
    std::error_code error;
    if (path.empty())
        KXLOG(LOG_LEVEL_WARNING, "Client attempted to delete file that is not in the icc directory. File was %s",
              target.c_str());
    const bool there = !path.empty() && fs::is_regular_file(path, error);
    // Must come before the removal, while the file is still there. `putProfile` passes false here,
    // after a profile has been stored.
    if (there) backupfs_saveICCProfile(path, true);
    peer.WriteRPC(there && fs::remove(path, error) ? RPC_OK : RPC_ERROR);
    return 0;
}

bool isOfReadableJob(const std::string& path, const LOGIN& login)
{
    // Counts through the queues by their enum values, so the ones to search have to lie between
    // QUEUE_SPOOL and QUEUE_ASSET.
    for (unsigned queue = QUEUE_SPOOL; queue <= QUEUE_ASSET; ++queue)
        for (const auto& queued : KXJobGetGenericQueue(static_cast<KXQUEUE>(queue))) {
            if (!mayReadJob(login, queued->ownership, queued->flags)) continue;
            bool is_named = false;
            // The visitor is called for file after file, so a match is kept with || and isn't
            // overwritten by the next name.
            eachFile(*queued, [&](const std::string& file) { is_named = is_named || file == path; });
            if (is_named) return true;
        }
    return false;
}

int getFile(KXRPC& peer)
{
    // The directory test uses `real`, while the search through the jobs compares `path`, as text,
    // with the names that the jobs hold. Outside secure mode the directory test alone decides.
    return SlaveProcGetFile(peer, [&](const std::string& path, const std::string& real) {
        if (!isInWorkDirectories(real)) return false;
        if (!secure_mode_enabled) return true;
        OWNERSHIP owner;
        return ownerFor(peer, owner) == 0 && isOfReadableJob(path, loginOfConnection(peer.attached_id));
    });
}

int putFile(KXRPC& peer)
{
    OWNERSHIP owner;
    return ownerFor(peer, owner) ? refuse(peer, "Cannot retrieve login info") : putFileForNoJob(peer);
}

void detach(KXRPC& peer)
{
    const std::unique_lock lock(cmdportinfo().lock);
    // The connections hold plain pointers to their peers, so a peer has to be taken out of these
    // lists before it is destroyed. That is why this function is also handed to startRPCService.
    for (const auto& connection : cmdportinfo().connections) std::erase(connection->rpc_connections, &peer);
    peer.attached_id = 0;
}

// The caller belongs to a client's command connection, known by address and port, and by the number that the client
// got when it logged in, if it asked for one. It ends with that.
int attachClient(KXRPC& peer, const ABORTFLAG& abort)
{
    unsigned port = 0;
    int number = 0;
    if (peer.ReadULong(port)) return -1;
    if (peer.ReadLong(number)) number = 0;  // older tools end here
    // Comes before the lock below because `detach` takes the same one. It also means that a peer
    // that attaches a second time leaves its former client first.
    detach(peer);
    bool guessed = false;
    {
        const std::unique_lock lock(cmdportinfo().lock);
        for (const auto& connection : cmdportinfo().connections) {
            if (connection->client.port != port || connection->client.address != peer.peer().address) continue;
            // A stored number of 0 asks for no proof. If it is 7, a caller that sends 0 or nothing
            // is turned away just like one that sends 8.
            guessed = connection->attach_number != 0 && connection->attach_number != number;
            if (guessed) break;
            connection->rpc_connections.push_back(&peer);
            peer.attached_id = connection->client.id;
            break;
        }
    }
    // Also reached when no connection matches: the caller gets RPC_OK but stays with an
    // `attached_id` of 0, which `ownerFor` turns down in secure mode.
    if (!guessed) return peer.WriteRPC(RPC_OK);
    // Makes each wrong number cost a second. The lock has been released by now, so nobody else
    // waits along.
    KX_sleepCancelAllowed(1s, &abort);
    return refuse(peer, "A tool doesn't know the number of the client that it wants to act for");
}

int listClients(KXRPC& peer)
{
    std::vector<CONNECTEDCLIENT> clients;
    {
        // The list is copied so that a slow reader on the network doesn't keep the lock.
        const std::shared_lock lock(cmdportinfo().lock);
        for (const auto& connection : cmdportinfo().connections) clients.push_back(connection->client);
    }
    const bool tells_ports = KXIsThisMachine(peer.peer());  // with one, a tool acts for its client
    peer.WriteRPC(RPC_OK);
    peer.WriteULong(static_cast<unsigned>(clients.size()));
    for (CONNECTEDCLIENT& client : clients) {
        if (!tells_ports) client.port = 0;
        peer.WritePacketable(PACKETITEM::make<TYPE_CONNECTEDCLIENT>(std::move(client)));
    }
    return 0;
}

// In secure mode only callers on this machine may write to the log; otherwise any peer may.
int logLine(KXRPC& peer)
{
    if (secure_mode_enabled && !KXIsThisMachine(peer.peer())) return refuse(peer);
    return SlaveProcLogError(peer);
}

// Fits functions that never wait to the signature of the table by dropping the abort flag.
// `attachClient` and `createAsset` do wait, so they take the flag and are entered directly.
template <int (*Run)(KXRPC&)> int call(KXRPC& peer, const ABORTFLAG&) { return Run(peer); }
template <FORM Form> int submission(KXRPC& peer, const ABORTFLAG&) { return submit(peer, Form); }

const RPCPROCEDURES procedures{
    {SLAVEPROC_GET_FILE, call<getFile>},
    {SLAVEPROC_PUT_FILE, call<putFile>},
    {SLAVEPROC_SUBMIT_FILE, submission<PLAIN>},
    {SLAVEPROC_PUT_ICC_PROFILE, call<putProfile>},
    {SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION, submission<PUBLICATION>},
    {SLAVEPROC_RM_FILE, call<removeProfile>},
    {SLAVEPROC_ATTACH_CLIENT, attachClient},
    {SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION_RETURN_JOBID, call<submitReturningId>},
    {SLAVEPROC_CREATE_ASSET_FROM_FILE, createAsset},
    {SLAVEPROC_LIST_CLIENTS, call<listClients>},
    {SLAVEPROC_LOG_ERROR, call<logLine>},
};

}  // namespace

int KXStartCluster()
{
    // Set before the list is loaded, since nodes that come online wake the queue listeners and
    // jobs may then be submitted.
    cluster_calls = {.submit = SubmitJobToSlave,
                     .code_of = [](const KXJOB& job) { return digestOfCode(pageNeedsOf(job)); }};
    // `true` marks the first load; until then calls to reload the list return without doing
    // anything. It also asks the nodes at once, while the task started next sleeps before its
    // first round.
    KXFetchAndUpdateSlaveList(true);
    threadpoolExecute(watchClusterNodes);
    // Printing goes on without it.
    if (startRPCService(procedures, detach) != 0) KXLOG(LOG_LEVEL_ERROR, "Could not launch ServerRPCThread");
    return 0;
}
