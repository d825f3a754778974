/*
 * Makes calls to a daemon over one channel, which is null while there is no connection. Each call
 * writes its number and arguments, then finishCall flushes them and reads the status word; only
 * after that may the answer's own data be read. The calls never reconnect by themselves: after a
 * disconnect they fail, or log locally, until connect is called again.
 */
#include "kxapp/rpcclient.h"

#include "kxlib/log/log.h"

using namespace std::chrono_literals;

namespace {

enum PROCEDURE : unsigned { GET_SPEED = 3, LOG_LINE = 21, LIST_CLIENTS = 24 };
constexpr auto answer_time = 5s;

}  // namespace

bool KXRPCclient::connect(const std::string& host, std::uint16_t port)
{
    if (connected() && host == host_ && port == port_) return true;
    host_ = host;
    port_ = port;
    channel_ = KXRPC::connect(host, port, 2s);
    if (channel_) channel_->setTimeout(answer_time);
    return connected();
}

// Sends the call and reads the first word of its answer.
bool KXRPCclient::finishCall()
{
    unsigned word = 0;
    // The checks stop at the first one that fails. The channel is gone then, so callers must not
    // touch it after a false.
    if (channel_->WriteFlush() != 0 || channel_->ReadULong(word) != 0 || word != RPC_OK) disconnect();
    return connected();
}

std::optional<std::vector<CONNECTEDCLIENT>> KXRPCclient::clientlist()
{
    if (!connected()) return std::nullopt;
    channel_->WriteCall(LIST_CLIENTS);
    if (!finishCall()) return std::nullopt;
    std::vector<CONNECTEDCLIENT> clients;
    unsigned count = 0;
    if (channel_->ReadULong(count) == 0) {
        PACKETITEM item;
        while (clients.size() < count && channel_->ReadPacketable(item) == 0 && item.type() == TYPE_CONNECTEDCLIENT)
            clients.push_back(*item.get<TYPE_CONNECTEDCLIENT>());
        if (clients.size() == count) return clients;
    }
    // What is left of a broken list would otherwise be read as the next call's answer.
    disconnect();
    return std::nullopt;
}

std::optional<double> KXRPCclient::speed()
{
    if (!connected()) return std::nullopt;
    channel_->WriteCall(GET_SPEED);
    std::string figure;
    if (!finishCall() || channel_->ReadString(figure) != 0) return std::nullopt;
    return std::atof(figure.c_str());
}

void KXRPCclient::kxlogmessage(const std::string& module, const std::string& routine, int level,
                               const std::string& text)
{
    if (connected()) {
        channel_->WriteCall(LOG_LINE);
        channel_->WriteULong(static_cast<unsigned>(level));
        for (const std::string* field : {&module, &routine, &text}) channel_->WriteString(*field);
        if (finishCall()) return;
    }
    LogError(module, routine, level, text);
}
