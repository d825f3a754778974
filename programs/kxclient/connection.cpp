/*
 * One socket carries both the replies to requests and the packets the server sends unasked. ask()
 * writes a request and reads until the packet with its number comes, and what arrives in between
 * is queued for nextPush(). login() keeps itself as a function, so that connectAgain() can repeat
 * it on a new socket. A failed read or write throws CONNECTIONLOST, and connecting again is left
 * to the caller. Socket and queue are shared without a lock, so calls must not overlap.
 */
#include "programs/kxclient/connection.h"

#include "kxlib/files/stream.h"
#include "kxlib/items/job.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/crypto.h"

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <thread>

using namespace std::chrono_literals;

// The limit for a single attempt, not for all of connectAgain().
constexpr auto longest_connecting = 10s;

SERVERCONNECTION::SERVERCONNECTION(const std::string& host, unsigned port)
    : host_(host), port_(port), socket_(KX_connect(host, port, 1, longest_connecting))
{
    if (socket_ < 0)
        throw SERVERERROR("No server answers on " + host + " port " + std::to_string(port) + "; is it running?");
}

SERVERCONNECTION::~SERVERCONNECTION() { KX_closesocket(socket_); }

bool SERVERCONNECTION::connectAgain(std::chrono::seconds atMost)
{
    // The time is tested only before an attempt, so the last one can run over: with 30 s given,
    // the call may take about 40.
    const auto end = std::chrono::steady_clock::now() + atMost;
    KX_closesocket(socket_);
    // These came over the old connection, and the caller shouldn't get them as news from the new
    // one.
    pushes_.clear();
    // The loop runs only while the socket is negative, so it depends on KX_closesocket() having
    // reset it.
    while (socket_ < 0 && std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(500ms);
        socket_ = KX_connect(host_, port_, 1, longest_connecting);
    }
    // A copy is called because login() assigns login_, which would otherwise destroy the function
    // while it runs.
    if (const auto login = login_; socket_ >= 0 && login) login();  // which sets it anew
    return socket_ >= 0;
}

KXPACKET SERVERCONNECTION::read()
{
    KXPACKET packet;
    if (KXReadPacket(socket_, packet, ~std::uint64_t(0), abort_) != 0) throw CONNECTIONLOST();
    return packet;
}

std::vector<PACKETITEM> SERVERCONNECTION::ask(unsigned command, std::vector<PACKETITEM> items, const std::string& file)
{
    // A request without items still carries one, an empty DBREQUEST.
    if (items.empty()) items.push_back(PACKETITEM::make<TYPE_DBREQUEST>({}));
    KXPACKET request{.request_id = next_request_, .command = command, .items = std::move(items)};
    next_request_ += 2;
    // The file is opened and measured before anything is written. If that fails, the server has
    // seen no part of the request and the connection can still be used.
    KXFILE document;
    if (!file.empty()) {
        std::error_code error;
        document = KX_fopen(file, "rb");
        if (!document) throw SERVERERROR("Can't read " + file + ": " + std::strerror(errno));
        request.file_size = std::filesystem::file_size(file, error);
        if (error) throw SERVERERROR("Can't read " + file + ": " + error.message());
    }
    if (KXWritePacket(socket_, request, abort_) != 0 ||
        (document && KXWritePacketFile(socket_, *request.file_size, document.get(), abort_) != 0))
        throw CONNECTIONLOST();
    for (;;) {
        KXPACKET packet = read();
        // A packet is the reply only if its number matches and its header word is 0. All others
        // are kept in the order they came.
        if (packet.request_id != request.request_id || packet.header_word != 0) {
            pushes_.push_back(std::move(packet));
            continue;
        }
        if (packet.command != KXLP_REPLY_ERROR) return std::move(packet.items);
        // The code is expected in the first item of an error. If it isn't there, the error counts
        // as KXLP_ERR_FAILED, so callers still see a code other than that of a local error.
        const INTVALUE* const error = packet.items.empty() ? nullptr : packet.items[0].get<TYPE_INTVALUE>();
        const int code = error ? error->value : KXLP_ERR_FAILED;
        std::string reasons;
        for (const PACKETITEM& item : packet.items)
            if (const LOGMESSAGE* const line = item.get<TYPE_LOGMESSAGE>()) reasons += "\n    " + plain(line->text);
        switch (code) {
        case KXLP_ERR_PERMISSION: throw SERVERERROR("The server doesn't permit this", code);
        case KXLP_ERR_UNKNOWN_COMMAND: throw SERVERERROR("This server doesn't know the command", code);
        case KXLP_ERR_SETTINGS_REFUSED: throw SERVERERROR("The plug-in refuses these settings", code, reasons);
        case KXLP_ERR_BAD_PACKET: throw SERVERERROR("The server doesn't understand the request", code);
        default: throw SERVERERROR("The server can't do this", code, reasons);
        }
    }
}

void SERVERCONNECTION::login(const std::string& user, const std::string& password, bool j4)
{
    // Set before the server is asked, with copies of the arguments, so the function stays valid
    // after this call returns.
    login_ = [=, this] { login(user, password, j4); };
    if (user.empty()) {  // the mark alone
        ask(KXLP_LOGIN, {PACKETITEM::make<TYPE_DBREQUEST>({.id = -1, .value = j4})});
        return;
    }
    // The encoding of the password takes in the server's broadcast_id, so this has to be asked for
    // first.
    const std::vector<PRODUCTINFO> product = askFor<TYPE_PRODUCTINFO>(KXLP_GET_PRODUCT_INFO);
    if (product.empty()) throw SERVERERROR("The server doesn't say who it is");
    const std::string encoded = KXEncodePassword(password, product[0].broadcast_id);
    const DBREQUEST request{.id = -1, .name = user, .value = j4, .data = {encoded.begin(), encoded.end()}};
    const std::vector<PACKETITEM> reply =
        ask(KXLP_LOGIN, {PACKETITEM::make<TYPE_DBREQUEST>(request), PACKETITEM::make<TYPE_INTVALUE>({1})});
    // If the reply holds no number, the earlier one is kept.
    if (!reply.empty() && reply[0].get<TYPE_INTVALUE>()) attach_number_ = reply[0].get<TYPE_INTVALUE>()->value;
}

std::optional<KXPACKET> SERVERCONNECTION::nextPush(std::chrono::milliseconds atMost)
{
    // Queued packets come first, without a look at the socket. The time limits only the wait for a
    // packet to begin; read() then waits for the whole of it.
    if (pushes_.empty()) {
        pollfd ready{socket_, POLLIN, 0};
        if (KXPoll({&ready, 1}, atMost, nullptr) <= 0) return std::nullopt;
        pushes_.push_back(read());
    }
    KXPACKET push = std::move(pushes_.front());
    pushes_.pop_front();
    return push;
}
