#include "programs/ovserver/cluster/node_watch.h"

#include "kxlib/log/log.h"
#include "shared/daemon/rpc_service.h"

#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

constexpr auto between_calls = 10s, longest_answer = 10s;
constexpr unsigned most_unanswered = 3;

bool answers(const std::string& host, unsigned port, ABORTFLAG& abort)
{
    const int socket = KX_connect(host, port, SOCK_STREAM, longest_answer, &abort);
    if (socket < 0) return false;
    KXRPC node(KXPEER{socket, host, port}, abort);
    node.setTimeout(longest_answer);
    node.WriteCall(SLAVEPROC_PING);
    unsigned word = 0;
    return node.WriteFlush() == 0 && node.ReadULong(word) == 0;
}

}  // namespace

NODEWATCH::NODEWATCH(std::string host, unsigned port, std::function<void()> silent)
{
    task_ = threadpoolExecute([host = std::move(host), port, silent = std::move(silent)](ABORTFLAG& abort) {
        unsigned unanswered = 0;
        while (unanswered < most_unanswered && !KX_sleepCancelAllowed(between_calls, &abort))
            unanswered = answers(host, port, abort) ? 0 : unanswered + 1;
        if (abort) return;
        KXLOG(LOG_LEVEL_ERROR, "Cluster Node %s no longer answers", host.c_str());
        silent();
    });
}

NODEWATCH::~NODEWATCH()
{
    if (!task_) return;
    task_->abort();
    task_->join();
}
