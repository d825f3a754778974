/*
 * Asks a node at intervals how much processor time its jobs have taken, and reports when it stops
 * answering or that figure stops changing. The constructor hands `watch` to the thread pool, and
 * `watch` loops over `workOf`, which opens a new connection for each question. `ended` runs in
 * that pool task and at most once, since the loop returns at its first verdict. The destructor
 * aborts the task and joins it.
 */
#include "programs/ovserver/cluster/node_watch.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/device_time.h"
#include "shared/daemon/rpc_service.h"

#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

constexpr auto between_calls = 10s;
std::chrono::seconds longestAnswer() { return std::chrono::ceil<std::chrono::seconds>(deviceTime(10s)); }
constexpr unsigned most_unanswered = 3;

// The processor time that the node's jobs have taken. Empty: no answer.
std::optional<unsigned> workOf(const std::string& host, unsigned port, const ABORTFLAG& abort)
{
    const int socket = KX_connect(host, port, SOCK_STREAM, longestAnswer(), &abort);
    if (socket < 0) return std::nullopt;
    KXRPC node(KXPEER{socket, host, port}, abort);
    node.setTimeout(longestAnswer());
    node.WriteCall(SLAVEPROC_GET_WORK);
    unsigned word = 0, work = 0;
    // Each step gives nonzero on failure. The first word is read only to get to the second, which
    // is the work.
    return node.WriteFlush() || node.ReadULong(word) || node.ReadULong(work) ? std::nullopt : std::optional(work);
}

// The limit for a document that is drawn without output serves here, too.
std::chrono::seconds longestStandstill()
{
    const unsigned limit = KXGetVariables()->ghostscript_time_limit;
    return limit ? std::chrono::seconds(limit) : 10min;
}

NODEWATCH::STATE watch(const std::string& host, unsigned port, const ABORTFLAG& abort)
{
    unsigned unanswered = 0, known = 0;
    auto last_work = std::chrono::steady_clock::now();
    while (!KX_sleepCancelAllowed(deviceTime(between_calls), &abort)) {
        const std::optional<unsigned> work = workOf(host, port, abort);
        const auto now = std::chrono::steady_clock::now();
        unanswered = work ? 0 : unanswered + 1;
        if (unanswered == most_unanswered) return NODEWATCH::SILENT;
        // A missed call restarts this clock as well, so only an unbroken run of answers with the
        // same figure ends in STANDS_STILL.
        if (!work || std::exchange(known, *work) != *work) last_work = now;
        if (now - last_work >= deviceTime(longestStandstill())) return NODEWATCH::STANDS_STILL;
    }
    return NODEWATCH::AT_WORK;
}

}  // namespace

NODEWATCH::NODEWATCH(std::string host, unsigned port, std::function<void(STATE)> ended)
{
    task_ = threadpoolExecute([host = std::move(host), port, ended = std::move(ended)](ABORTFLAG& abort) {
        const STATE state = watch(host, port, abort);
        // An abort in the middle of a question can look like silence, so the flag is tested again
        // before `ended` may run.
        if (abort || state == AT_WORK) return;
        KXLOG(LOG_LEVEL_ERROR,
              state == SILENT ? "Cluster Node %s no longer answers" : "Cluster Node %s answers, but doesn't work",
              host.c_str());
        ended(state);
    });
}

NODEWATCH::~NODEWATCH()
{
    if (!task_) return;
    task_->abort();
    task_->join();
}
