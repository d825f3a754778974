#define KX_LOG_SOURCE "cpca2"
#include "libs/libkx_canon/cpca2/connection.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/threads/pool.h"
#include "libs/libkx_canon/cpca2/admin.h"
#include "libs/libovserver/network.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace canon {

namespace {

constexpr int stream_socket = 1, datagram_socket = 2;
constexpr std::size_t largest_datagram = 512;
constexpr std::size_t largest_reply = 16 << 20;
constexpr int sends_of_a_datagram = 4;
constexpr int echoes_to_wake = 3;
constexpr std::size_t remembered_commands = 8;

UniqueFd connectTo(const CPCA2INFO& connection, unsigned port, int kind)
{
    return UniqueFd(std::max(KX_connect(connection.host, port, kind, 10s, connection.abort), -1));
}

int send(const CPCA2INFO& connection, int socket, const KXMEMBUF& buffer)
{
    return KX_send(socket, buffer.readPtr(), buffer.readSize(), connection.answerTime, connection.abort) == 0 ? 0 : -1;
}

// Receives until so many bytes are unread. 0, -1 or CPCA2_NO_REPLY.
int receive(const CPCA2INFO& connection, int socket, KXMEMBUF& received, std::size_t count)
{
    constexpr std::size_t room = 65536;  // takes any datagram
    while (received.readSize() < count) {
        received.shiftLeft();
        const int got = KX_recv(socket, received.prepare(room), room, connection.answerTime, connection.abort);
        received.commit(std::max(got, 0));
        if (got <= 0) return got == 0 ? CPCA2_NO_REPLY : -1;
    }
    return 0;
}

// Printers may repeat the command's packet number, give 0 or count by themselves. Only the number of an earlier command
// tells that its reply is late.
bool isLate(const CPCA2INFO& connection, const CPCA2HEADER& reply)
{
    return reply.packet_number != 0 && std::ranges::count(connection.earlierCommands, reply.packet_number) > 0;
}

int readCPCA2Reply(const CPCA2INFO& connection, int socket, KXMEMBUF& reply)
{
    constexpr int most_late_packets = 1000;  // a printer that never falls silent must not hold the caller
    int late_packets = 0;
    reply.clear();
    KXMEMBUF received;
    while (reply.size() < largest_reply) {
        if (const int result = receive(connection, socket, received, CPCA2_HEADER_SIZE)) return result;
        const CPCA2HEADER header = readCPCA2Header(unreadBytes(received));
        if (header.id != CPCA2_HEADER_ID) return -1;
        const std::size_t size = CPCA2_HEADER_SIZE + header.parameter_length;
        if (reply.size() == 0 && isLate(connection, header)) {
            if (receive(connection, socket, received, size) != 0) return -1;
            received.advance(size);
            if (++late_packets > most_late_packets) return -1;
            continue;
        }
        if (header.status != CPCA2_SUCCESS) {
            canonPrintReplyStatuscodeErrorMessage(header.status);
            return -1;
        }
        if (receive(connection, socket, received, size) != 0) return -1;
        reply.append(received.readPtr(), size);
        received.advance(size);
        if (!(header.flags & CPCA2_MORE_FOLLOWS)) return 0;
    }
    KXLOG(LOG_LEVEL_ERROR, "The reply of the printer at address %s has no end", connection.host.c_str());
    return -1;
}

// A late reply to an earlier command would be taken for that of the next one.
void dropWaitingDatagrams(const CPCA2INFO& connection)
{
    constexpr int most = 1000;  // a printer that never falls silent must not hold the caller
    char scratch[largest_datagram];
    for (int count = 0; count < most; ++count)
        if (KX_recv(connection.adminSocket.get(), scratch, sizeof scratch, 1ms, connection.abort) <= 0) return;
}

int runCPCA2CommandUDP(CPCA2INFO& connection, KXMEMBUF& buffer)
{
    if (buffer.readSize() > largest_datagram) {
        KXLOG(LOG_LEVEL_ERROR, "Passed buffer is too large for UDP");
        return -1;
    }
    dropWaitingDatagrams(connection);
    const KXMEMBUF datagram = buffer;
    int result = CPCA2_NO_REPLY;
    for (int sent = 0; sent < sends_of_a_datagram && result == CPCA2_NO_REPLY; ++sent) {
        if (send(connection, connection.adminSocket.get(), datagram) != 0) return -1;
        result = readCPCA2Reply(connection, connection.adminSocket.get(), buffer);
    }
    connection.earlierCommands.push_back(readCPCA2Header(unreadBytes(datagram)).packet_number);
    if (connection.earlierCommands.size() > remembered_commands) connection.earlierCommands.pop_front();
    return result;
}

int cpca2EchoCommand(CPCA2INFO& connection)
{
    constexpr std::string_view question = "Support CPCA v2 Operations?";
    connection.buffer.clear();
    appendCPCA2Command(connection.buffer, CPCA2_ECHO, question.size(), CPCA2_REPLY_WANTED);
    connection.buffer.puts(question);
    return runCPCA2Command(connection);
}

}  // namespace

CPCA2INFO::~CPCA2INFO()
{
    if (spectroSocket) canonSpectromodeOff(*this);
}

std::unique_ptr<CPCA2INFO> canonCPCA2Init(const std::string& host, const ABORTFLAG* abort)
{
    auto connection = std::make_unique<CPCA2INFO>();
    connection->host = host;
    connection->abort = abort;
    connection->adminSocket = connectTo(*connection, CPCA2_ADMIN_PORT, datagram_socket);
    if (!connection->adminSocket) return nullptr;
    return connection;
}

std::unique_ptr<CPCA2INFO> canonCPCA2InitFromPrinterid(int printer_id, const ABORTFLAG* abort)
{
    std::string address;
    const bool has_address = extractTCPIPAddressFromPrinterid(printer_id, address) == 0;
    auto connection = has_address ? canonCPCA2Init(address, abort) : nullptr;
    if (!connection && !(abort && *abort))
        KXLOG(LOG_LEVEL_ERROR, "The printer with id %d has no network address that can be reached", printer_id);
    return connection;
}

UniqueFd connectStream(const CPCA2INFO& connection, unsigned port)
{
    return connectTo(connection, port, stream_socket);
}

int runCPCA2Command(CPCA2INFO& connection, int socket, KXMEMBUF& buffer)
{
    if (socket < 0) {
        KXLOG(LOG_LEVEL_ERROR, "socket or buffer are invalid");
        return -1;
    }
    if (buffer.readSize() < CPCA2_HEADER_SIZE) {
        KXLOG(LOG_LEVEL_ERROR, "Passed buffer is too small");
        return -1;
    }
    const bool reply_wanted = readCPCA2Header(unreadBytes(buffer)).flags & CPCA2_REPLY_WANTED;
    if (reply_wanted && socket == connection.adminSocket.get()) return runCPCA2CommandUDP(connection, buffer);
    if (send(connection, socket, buffer) != 0) return -1;
    return reply_wanted ? readCPCA2Reply(connection, socket, buffer) : 0;
}

int runCPCA2Command(CPCA2INFO& connection)
{
    return runCPCA2Command(connection, connection.adminSocket.get(), connection.buffer);
}

int canonWakeupPrinter(CPCA2INFO& connection)
{
    for (int echo = 0; echo < echoes_to_wake; ++echo)
        if (cpca2EchoCommand(connection) == 0) return 0;
    if (!connection.aborted())
        KXLOG(LOG_LEVEL_ERROR, "Could not wakeup printer at address %s", connection.host.c_str());
    return -1;
}

int sendMemBufToCanonAdminPort(int printer_id, KXMEMBUF& buffer)
{
    const auto connection = canonCPCA2InitFromPrinterid(printer_id, threadpoolOwnAbortFlag());
    if (!connection || canonWakeupPrinter(*connection) != 0) return -1;
    return runCPCA2Command(*connection, connection->adminSocket.get(), buffer);
}

}  // namespace canon
