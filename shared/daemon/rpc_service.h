#pragma once
// The cluster port, client port + 3: what other machines and tools call. Server and render slave serve it with the same
// code; each adds the procedures that only it knows, and may replace a common one.

#include "kxlib/net/rpc.h"

#include <functional>
#include <string>
#include <vector>

enum : unsigned {
    SLAVEPROC_GET_SPEED = 3,
    SLAVEPROC_START_JOB = 4,
    SLAVEPROC_JOB_UPDATE = 5,
    SLAVEPROC_GET_DBITEM = 6,
    SLAVEPROC_JOB_FAILED = 7,
    SLAVEPROC_CANCEL_JOB = 8,
    SLAVEPROC_GET_FILE = 9,
    SLAVEPROC_PUT_FILE = 10,
    SLAVEPROC_BROADCAST_CHANGE = 11,
    SLAVEPROC_JOB_DONE = 12,
    SLAVEPROC_JOB_FINALISE = 13,
    SLAVEPROC_GET_PATH = 14,
    SLAVEPROC_SUBMIT_FILE = 15,
    SLAVEPROC_PUT_ICC_PROFILE = 16,
    SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION = 17,
    SLAVEPROC_RM_FILE = 18,
    SLAVEPROC_ATTACH_CLIENT = 19,
    SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION_RETURN_JOBID = 20,
    SLAVEPROC_LOG_ERROR = 21,
    SLAVEPROC_NOOP = 22,
    SLAVEPROC_CREATE_ASSET_FROM_FILE = 23,
    SLAVEPROC_LIST_CLIENTS = 24,
    SLAVEPROC_LOCK_VARIABLES = 26,
    SLAVEPROC_PING = 27,
    SLAVEPROC_GET_FILE_DIGEST = 28,
    SLAVEPROC_LIST_DATA = 29,  // the files of a directory that the job's page reads
    SLAVEPROC_NODE_STOPS = 30,
    SLAVEPROC_OTHER_FONTS = 31,  // the page in work uses fonts of the system, and the node has others
    SLAVEPROC_GET_WORK = 32      // of the node, for all its jobs
};
// Words with which a node refuses a job, besides RPC_ERROR. The reason follows as a string.
enum : unsigned { RPC_LACKS_CODE = 3, RPC_LACKS_ROOM = 4 };
// others: production-temporary
enum : unsigned { RPCPATH_SPOOL = 0, RPCPATH_PRINT = 1, RPCPATH_DROP = 3, RPCPATH_ROOT = 4, RPCPATH_ICC = 7 };

unsigned clusterPort();  // of this installation

// Reads its arguments and writes its answer, which is then sent. Negative: the connection ends.
struct RPCPROCEDURE {
    unsigned number;
    std::function<int(KXRPC& peer, const ABORTFLAG& abort)> run;
};
using RPCPROCEDURES = std::vector<RPCPROCEDURE>;

// Serves one call after the other until the peer, a procedure or the abort flag ends the connection. Unknown numbers
// get no answer.
void serveCalls(KXRPC& peer, const RPCPROCEDURES& procedures, const ABORTFLAG& abort);

// Opens the port and serves it until the tasks are aborted, each connection in a task of its own. `ended` hears of a
// connection before it goes. -1: another program uses the port, or no thread can be had.
int startRPCService(const RPCPROCEDURES& own, const std::function<void(KXRPC& peer)>& ended = {});

bool isInWorkDirectories(const std::string& path);  // those whose files the port gives
// `given` is asked with the path as the peer names it, and with the real one of the file that would be sent.
int SlaveProcGetFile(KXRPC& peer, const std::function<bool(const std::string& path, const std::string& real)>& given);
// Takes a file into the print directory. `target` is its path there; empty: it was refused or didn't arrive whole.
// A stranger's file has an arrival.
int SlaveProcPutFile(KXRPC& peer, std::string& target, KXARRIVAL* arrival = nullptr);
int putFileForNoJob(KXRPC& peer);  // the same; the file goes with the connection
int SlaveProcGetPath(KXRPC& peer);
int SlaveProcLogError(KXRPC& peer);  // the line names its sender
