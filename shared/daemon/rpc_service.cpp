#include "shared/daemon/rpc_service.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/benchmark.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

namespace {

int answer(KXRPC& peer, unsigned word)
{
    return peer.WriteRPC(word);
}

int getSpeed(KXRPC& peer)
{
    answer(peer, RPC_OK);
    return peer.WriteString(std::to_string(KXOVmips()));
}

int logError(KXRPC& peer)
{
    unsigned level = 0;
    std::string module, routine, text;
    if (peer.ReadULong(level) || peer.ReadString(module) || peer.ReadString(routine) || peer.ReadString(text)) return -1;
    LogError(module, routine, static_cast<int>(std::clamp<unsigned>(level, LOG_LEVEL_ERROR, LOG_LEVEL_DETAIL)), text);
    return answer(peer, RPC_OK);
}

int lockVariables(KXRPC& peer, const ABORTFLAG& abort)
{
    const std::unique_lock lock(KXGetVariables()->lock);
    answer(peer, RPC_OK);
    const int result = peer.WriteFlush();
    KX_sleepCancelAllowed(std::chrono::milliseconds(50), &abort);
    return result;
}

RPCPROCEDURES commonProcedures()
{
    return {
        {SLAVEPROC_GET_SPEED, [](KXRPC& peer, const ABORTFLAG&) { return getSpeed(peer); }},
        {SLAVEPROC_GET_FILE, [](KXRPC& peer, const ABORTFLAG&) { return SlaveProcGetFile(peer); }},
        {SLAVEPROC_PUT_FILE, [](KXRPC& peer, const ABORTFLAG&) {
            std::string target;
            return SlaveProcPutFile(peer, target);
        }},
        {SLAVEPROC_GET_PATH, [](KXRPC& peer, const ABORTFLAG&) { return SlaveProcGetPath(peer); }},
        {SLAVEPROC_LOG_ERROR, [](KXRPC& peer, const ABORTFLAG&) { return logError(peer); }},
        {SLAVEPROC_LOCK_VARIABLES, lockVariables},
        {SLAVEPROC_PING, [](KXRPC& peer, const ABORTFLAG&) { return answer(peer, RPC_OK); }},
    };
}

// A new file of that name, or of one with a number before it: two senders never write into one file.
std::string reserve(const std::string& name)
{
    const std::string& directory = KXGetVariables()->print_dir;
    std::string path = directory + '/' + name;
    for (;;) {
        const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0664);
        if (file >= 0) {
            ::close(file);
            return path;
        }
        if (errno != EEXIST) break;
        path = directory + '/' + std::to_string(AllocateUniqueNumber()) + '_' + name;
    }
    KXLOG(LOG_LEVEL_ERROR, "Cannot create %s: %s", path.c_str(), std::strerror(errno));
    return {};
}

}  // namespace

unsigned clusterPort() { return KXGetVariables()->port + 3u; }

int SlaveProcGetFile(KXRPC& peer, const std::vector<std::string>& named)
{
    std::string path;
    if (peer.ReadString(path)) return -1;
    const SERVERVARIABLES& v = *KXGetVariables();
    const std::array open{v.spool_dir, v.print_dir, v.drop_dir, v.temp_dir, std::string("lib/icc"), v.icc_monitor_dir, v.icc_printer_dir, v.icc_match_dir};
    std::error_code missing;
    const bool allowed = std::ranges::find(named, path) != named.end() || !KXResolveInside(path, open).empty();
    if (!allowed || !std::filesystem::is_regular_file(path, missing)) return answer(peer, RPC_ERROR);
    answer(peer, RPC_OK);
    peer.WriteFile(path);
    return peer.alive() ? 0 : -1;
}

int SlaveProcPutFile(KXRPC& peer, std::string& target)
{
    std::string path;
    if (peer.ReadString(path)) return -1;
    const std::string name = path.substr(path.rfind('/') + 1);
    target = isPlainFileName(name) ? reserve(name) : "";
    if (target.empty()) return answer(peer, RPC_ERROR);
    answer(peer, RPC_OK);
    peer.WriteString(target);
    if (peer.WriteFlush() == 0 && peer.GetFile(target) == 0) return 0;
    std::error_code ignored;
    std::filesystem::remove(target, ignored);
    return -1;
}

int SlaveProcGetPath(KXRPC& peer)
{
    unsigned selector = 0;
    if (peer.ReadULong(selector)) {
        answer(peer, RPC_ERROR);
        return -1;
    }
    const SERVERVARIABLES& v = *KXGetVariables();
    const std::string* const directories[] = {&v.spool_dir, &v.print_dir, &v.temp_dir, &v.drop_dir, &v.root};
    answer(peer, RPC_OK);
    if (selector >= 5 && selector <= RPCPATH_ICC) return peer.WriteString("lib/icc");
    return peer.WriteString(selector < std::size(directories) ? *directories[selector] : v.temp_dir);
}

void serveCalls(KXRPC& peer, const RPCPROCEDURES& procedures, const ABORTFLAG& abort)
{
    RPCHEADER header;
    while (abort >= 0 && peer.ReadHeader(header) == 0) {
        if (header.datatype != RPC_CALL) {
            KXLOG(LOG_LEVEL_ERROR, "got unknown RPC request, datatype = %u, length = %u, skipping", header.datatype, header.length);
            return;
        }
        unsigned number = 0;
        if (peer.ReadULong(number)) return;
        const auto procedure = std::ranges::find(procedures, number, &RPCPROCEDURE::number);
        const int result = procedure == procedures.end() ? 0 : procedure->run(peer, abort);
        if (peer.WriteFlush() || result < 0) return;
    }
}

void ServerRPCThread(const RPCPROCEDURES& own, ABORTFLAG& abort, const std::function<void(KXRPC& peer)>& ended)
{
    const auto procedures = std::make_shared<RPCPROCEDURES>(own);
    for (RPCPROCEDURE& common : commonProcedures()) procedures->push_back(std::move(common));
    KXLISTENER listener;
    if (listener.open(clusterPort(), 5) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot listen on port %u", clusterPort());
        return;
    }
    while (abort >= 0) {
        const std::optional<KXPEER> peer = listener.accept(std::chrono::seconds(300), abort);
        if (!peer) continue;
        if (!KXPeerAllowed(*peer)) {
            int socket = peer->socket;
            KX_closesocket(socket);
            continue;
        }
        const auto task = threadpoolExecute([peer = *peer, procedures, ended](ABORTFLAG& stop) {
            KXRPC connection(peer, stop);
            serveCalls(connection, *procedures, stop);
            if (ended) ended(connection);
        });
        if (task) continue;
        KXLOG(LOG_LEVEL_ERROR, "Could not launch slaveport thread");
        int socket = peer->socket;
        KX_closesocket(socket);
    }
}
