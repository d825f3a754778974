/*
 * Answers the calls that arrive on the cluster port. startRPCService joins the caller's procedures
 * with the common ones and gives each connection to serveCalls, which reads a call, finds its
 * procedure by number, runs it and flushes the answer before it reads the next. A procedure
 * returns a negative number to end the connection; a refusal is written as RPC_ERROR and leaves it
 * open. File transfers go through SlaveProcGetFile and SlaveProcPutFile, which leave the rules
 * about paths and ownership to their callers.
 */
#include "shared/daemon/rpc_service.h"

#include "kxlib/files/files.h"
#include "kxlib/files/held_path.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "libs/libovserver/benchmark.h"
#include "kxlib/net/budget.h"
#include "kxlib/net/machine.h"
#include "kxlib/threads/guarded.h"
#include "shared/daemon/listening.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>

namespace {

int getSpeed(KXRPC& peer)
{
    peer.WriteRPC(RPC_OK);
    return peer.WriteString(std::to_string(KXOVmips()));
}

int getFile(KXRPC& peer)
{
    return SlaveProcGetFile(peer,
                            [](const std::string&, const std::string& real) { return isInWorkDirectories(real); });
}

int lockVariables(KXRPC& peer, const ABORTFLAG& abort)
{
    // The lock is held while the answer goes out and for up to 50 ms after it. The flush has to
    // come before the sleep: serveCalls flushes only after this function has returned and the lock
    // is gone.
    const std::unique_lock lock(KXGetVariables()->lock);
    peer.WriteRPC(RPC_OK);
    const int result = peer.WriteFlush();
    KX_sleepCancelAllowed(std::chrono::milliseconds(50), &abort);
    return result;
}

RPCPROCEDURES commonProcedures()
{
    return {
        {SLAVEPROC_GET_SPEED, [](KXRPC& peer, const ABORTFLAG&) { return getSpeed(peer); }},
        {SLAVEPROC_GET_FILE, [](KXRPC& peer, const ABORTFLAG&) { return getFile(peer); }},
        {SLAVEPROC_PUT_FILE, [](KXRPC& peer, const ABORTFLAG&) { return putFileForNoJob(peer); }},
        {SLAVEPROC_GET_PATH, [](KXRPC& peer, const ABORTFLAG&) { return SlaveProcGetPath(peer); }},
        {SLAVEPROC_LOG_ERROR, [](KXRPC& peer, const ABORTFLAG&) { return SlaveProcLogError(peer); }},
        {SLAVEPROC_LOCK_VARIABLES, lockVariables},
        {SLAVEPROC_PING, [](KXRPC& peer, const ABORTFLAG&) { return peer.WriteRPC(RPC_OK); }},
    };
}

// A new file of that name, or of one with a number before it: two senders never write into one file.
std::string reserve(const std::string& name)
{
    const std::string& directory = KXGetVariables()->print_dir;
    std::string path = directory + '/' + name;
    // O_EXCL makes creating the file the test for a free name, so no other process can slip in
    // between. The descriptor is closed at once and the empty file keeps the name. If a.pdf exists
    // and the next number is 17, 17_a.pdf is tried; the number goes before the original name, so
    // numbers don't pile up. An error other than EEXIST ends the loop, as another name wouldn't
    // help.
    for (;;) {
        if (UniqueFd(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0664))) return path;
        if (errno != EEXIST) break;
        path = directory + '/' + std::to_string(AllocateUniqueNumber()) + '_' + name;
    }
    KXLOG(LOG_LEVEL_ERROR, "Cannot create %s: %s", path.c_str(), std::strerror(errno));
    return {};
}

// Negative: the connection ends, as it does after an exception.
int runProcedure(const RPCPROCEDURE& procedure, KXRPC& peer, const ABORTFLAG& abort)
{
    int result = -1;
    if (!guarded([&] { result = procedure.run(peer, abort); })) peer.Abort();  // half an answer is none
    return result;
}

}  // namespace

int putFileForNoJob(KXRPC& peer)
{
    std::string target;
    const auto arrival = std::make_shared<KXARRIVAL>(peer.peer().address, KXARRIVAL::FILE_FOR_NO_JOB);
    const int result = SlaveProcPutFile(peer, target, arrival.get());
    // A refused or broken transfer has left the target empty, so the connection takes over only a
    // file that has arrived.
    if (!target.empty()) peer.ownFile(std::move(target), arrival);
    return result;
}

unsigned clusterPort() { return KXGetVariables()->port + 3u; }

bool isInWorkDirectories(const std::string& path)
{
    const SERVERVARIABLES& v = *KXGetVariables();
    const std::array open{v.spool_dir,       v.print_dir,       v.drop_dir,     v.temp_dir, std::string("lib/icc"),
                          v.icc_monitor_dir, v.icc_printer_dir, v.icc_match_dir};
    return !KXResolveInside(path, open).empty();
}

int SlaveProcGetFile(KXRPC& peer, const std::function<bool(const std::string& path, const std::string& real)>& given)
{
    std::string path;
    if (peer.ReadString(path)) return -1;
    const HELDPATH file(path);
    std::error_code missing;
    // `given` judges the real path, so a link is judged by where it leads and not by its name. A
    // missing file and a forbidden one get the same answer.
    if (!std::filesystem::is_regular_file(file.path(), missing) || !given(path, file.real()))
        return peer.WriteRPC(RPC_ERROR);
    peer.WriteRPC(RPC_OK);
    peer.WriteFile(file.path());
    // RPC_OK has gone out before the file, so a failure in sending can no longer be told by a
    // code; it shows in whether the connection is still alive.
    return peer.alive() ? 0 : -1;
}

int SlaveProcPutFile(KXRPC& peer, std::string& target, KXARRIVAL* arrival)
{
    std::string path;
    if (peer.ReadString(path)) return -1;
    // Directories named by the sender are dropped: x/y.pdf becomes y.pdf. Without a slash rfind
    // gives npos, and npos + 1 is 0, so the whole name stays.
    const std::string name = path.substr(path.rfind('/') + 1);
    target = isPlainFileName(name) ? reserve(name) : "";
    if (target.empty()) return peer.WriteRPC(RPC_ERROR);
    peer.WriteRPC(RPC_OK);
    peer.WriteString(target);
    // The answer must be flushed before the file is read, or a sender that waits for its RPC_OK
    // would never begin.
    if (peer.WriteFlush() == 0 && peer.GetFile(target, arrival) == 0) return 0;
    std::error_code ignored;
    // Removes the reserved file and empties the target in one step, by which callers know that
    // nothing arrived.
    std::filesystem::remove(std::exchange(target, {}), ignored);
    return -1;
}

int SlaveProcGetPath(KXRPC& peer)
{
    unsigned selector = 0;
    if (peer.ReadULong(selector)) {
        peer.WriteRPC(RPC_ERROR);
        return -1;
    }
    const SERVERVARIABLES& v = *KXGetVariables();
    const std::string* const directories[] = {&v.spool_dir, &v.print_dir, &v.temp_dir, &v.drop_dir, &v.root};
    peer.WriteRPC(RPC_OK);
    // Selectors 0 to 4 index the table, 5 to 7 give the profile directory, and from 8 on the
    // temporary directory is the answer.
    if (selector >= 5 && selector <= RPCPATH_ICC) return peer.WriteString("lib/icc");
    return peer.WriteString(selector < std::size(directories) ? *directories[selector] : v.temp_dir);
}

int SlaveProcLogError(KXRPC& peer)
{
    unsigned level = 0;
    std::string module, routine, text;
    if (peer.ReadULong(level) || peer.ReadString(module) || peer.ReadString(routine) || peer.ReadString(text))
        return -1;
    // The level is clamped while still unsigned: a huge number from the peer ends at the most
    // detailed level instead of turning negative in the cast.
    LogError(module, routine, static_cast<int>(std::clamp<unsigned>(level, LOG_LEVEL_ERROR, LOG_LEVEL_DETAIL)),
             peer.peer().address + ": " + text);
    return peer.WriteRPC(RPC_OK);
}

void serveCalls(KXRPC& peer, const RPCPROCEDURES& procedures, const ABORTFLAG& abort)
{
    RPCHEADER header;
    // Between calls only a negative abort value ends the connection; a positive one lets the peer
    // go on.
    while (abort >= 0 && peer.ReadHeader(header) == 0) {
        if (header.datatype != RPC_CALL) {
            KXLOG(LOG_LEVEL_ERROR, "got unknown RPC request, datatype = %u, length = %u, skipping", header.datatype,
                  header.length);
            return;
        }
        unsigned number = 0;
        if (peer.ReadULong(number)) return;
        const auto procedure = std::ranges::find(procedures, number, &RPCPROCEDURE::number);
        if (procedure == procedures.end())
            KXLOG(LOG_LEVEL_ERROR, "Unknown RPC request, datatype = %u, length = %u, procnum = %u", header.datatype,
                  header.length, number);
        // An unknown number counts as 0, so it is logged and the connection stays open.
        const int result = procedure == procedures.end() ? 0 : runProcedure(*procedure, peer, abort);
        // Flushed even when the result is negative, so that an error code written just before, as
        // by SlaveProcGetPath, still goes out.
        if (peer.WriteFlush() || result < 0) return;
    }
}

int startRPCService(const RPCPROCEDURES& own, const std::function<void(KXRPC& peer)>& ended)
{
    const auto listener = std::make_shared<KXLISTENER>();
    if (listener->open(clusterPort(), listening_backlog) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot listen on port %u: %s", clusterPort(), std::strerror(errno));
        return -1;
    }
    // The caller's procedures come first and serveCalls takes the first match; that is how one of
    // them replaces a common one with the same number.
    RPCPROCEDURES procedures = own;
    for (RPCPROCEDURE& common : commonProcedures()) procedures.push_back(std::move(common));
    const auto serve = [procedures = std::move(procedures), ended](const std::shared_ptr<KXCONNECTION>& connection,
                                                                   const ABORTFLAG& abort) {
        // Checked before anything is read. For a peer turned away here `ended` isn't called.
        if (!KXPeerAllowed(connection->peer())) return;
        KXRPC peer(connection, abort);
        serveCalls(peer, procedures, abort);
        if (ended) ended(peer);
    };
    return serveConnections(listener, KXPORTUSE::SERVICES, serve) ? 0 : -1;
}
