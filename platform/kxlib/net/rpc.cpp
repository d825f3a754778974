/*
 * Carries remote calls over a socket in frames: a type and a length of 32 bits each in network
 * order, then the content. Reads take their values from the current frame and fetch the next one
 * when none is open; writes gather in a buffer until WriteFlush sends it as one frame. A file
 * travels as a small frame with its size, followed by its raw bytes. Sending and receiving share
 * transfer(), which ends the connection when it fails, since the place in the stream is lost then.
 * Memory for frames is first asked of the connection.
 */
#include "kxlib/net/rpc.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/items/decode_room.h"
#include "kxlib/log/step.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/text.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <netinet/tcp.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr std::size_t longest_frame = (64 << 20) + (64 << 10), longest_string = 1023;
constexpr std::size_t smallest_part = 4 << 10, most_at_once = 1 << 20;  // of a frame
constexpr std::size_t block = 64 << 10;                                 // of a file; many may send at once
constexpr std::uint64_t unreadable = ~std::uint64_t{0};                 // size of a file that the sender can't read
// Of one wait without progress, not of a whole frame or file, as transfer() starts the time again
// after each piece.
constexpr auto longest_send = 90s;
constexpr int longest_silence = 5;  // seconds

// Something has been sent to the machine again and again, and nothing has come from it. A program that doesn't read for
// a while is not silent: its machine answers for it.
bool isSilent(int socket)
{
    tcp_info info{};
    socklen_t size = sizeof info;
    // Without TCP information, as on another kind of socket, only the ordinary time limits apply.
    if (::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return false;
    const bool asked = info.tcpi_retransmits > 0 || info.tcpi_probes > 1;
    // The kernel gives both ages in milliseconds. The smaller one counts, so either an
    // acknowledgement or data within the last 5 seconds is a sign of life.
    return asked && std::min(info.tcpi_last_ack_recv, info.tcpi_last_data_recv) >= longest_silence * 1000u;
}

}  // namespace

std::unique_ptr<KXRPC> KXRPC::connect(const std::string& host, unsigned port, std::chrono::seconds atMost)
{
    const int socket = KX_connect(host, port, SOCK_STREAM, atMost);
    if (socket < 0) return nullptr;
    // Nothing raises this flag, so a connection made here ends by time limits, by errors or by its
    // own Abort().
    static ABORTFLAG never = 0;
    return std::make_unique<KXRPC>(KXPEER{socket, host, port}, never);
}

KXRPC::KXRPC(std::shared_ptr<KXCONNECTION> connection, const ABORTFLAG& abort)
    : connection_(std::move(connection)), abort_(abort)
{
}

// Removes the files still listed in `files_`. A path that is gone already is no error, and a
// failure can't throw from the destructor.
KXRPC::~KXRPC()
{
    std::error_code ignored;
    for (const auto& [path, arrival] : files_) std::filesystem::remove(path, ignored);
}

// Gives -1 so that a caller can end the connection and report the failure in one statement.
int KXRPC::end()
{
    Abort();
    return -1;
}

void KXRPC::Abort()
{
    alive_ = false;
    connection_->end();
}

// Keep-alive probes begin after one idle second and follow each second, five at most without an
// answer. isSilent() looks at them, and `watched_` makes transfer() ask it every half second.
void KXRPC::watchPeer()
{
    const struct {
        int option, value;
    } probes[] = {{TCP_KEEPIDLE, 1}, {TCP_KEEPINTVL, 1}, {TCP_KEEPCNT, longest_silence}};
    for (const auto& [option, value] : probes) ::setsockopt(socket_, IPPROTO_TCP, option, &value, sizeof value);
    watched_ = true;
}

// Calls `move(bytes that are left)`, which answers as send and recv do, until none are left. `atMost`: of a wait in
// between.
template <class Move> int KXRPC::transfer(std::uint64_t size, short event, std::chrono::milliseconds atMost, Move move)
{
    std::chrono::milliseconds patience = atMost;
    while (size > 0) {
        // Looked at before each piece, so an abort also ends a transfer that never has to wait.
        if (!alive_ || abort_ != 0) return end();
        const ssize_t moved = move(size);
        if (moved > 0) {
            size -= static_cast<std::uint64_t>(moved);
            patience = atMost;
            continue;
        }
        // 0 is the end of the stream or a refusal by `move` itself. errno counts only below 0,
        // where "not now" and an interrupted call lead to a wait.
        if (moved == 0 || (errno != EAGAIN && errno != EINTR)) return end();
        const std::chrono::milliseconds step = watched_ ? std::min(patience, 500ms) : patience;
        pollfd ready{socket_, event, 0};
        // Anything but a timeout goes back to the top, where the flags are checked and the socket
        // is tried again.
        if (KXPoll({&ready, 1}, step, &abort_) != 0) continue;
        // Only steps that passed in full are taken off: on a watched connection, 90 seconds are
        // 180 steps of 500 ms, and any byte in between restores them.
        patience -= step;
        if (patience <= 0ms || isSilent(socket_)) return end();
    }
    return 0;
}

int KXRPC::receive(void* to, std::size_t size, std::chrono::milliseconds atMost)
{
    char* const end = static_cast<char*>(to) + size;
    const KXCONNECTION::SILENCE silence(*connection_);
    return transfer(size, POLLIN, atMost, [&](std::size_t left) -> ssize_t {
        const ssize_t got = ::recv(socket_, end - left, left, MSG_DONTWAIT);
        // The connection is told of each piece; if it refuses, the 0 makes transfer() end it.
        return got > 0 && !connection_->heard(static_cast<std::size_t>(got)) ? 0 : got;
    });
}

int KXRPC::receiveInto(int file, std::uint64_t size)
{
    std::vector<char> buffer(std::min<std::uint64_t>(size, block));
    const KXCONNECTION::SILENCE silence(*connection_);
    return transfer(size, POLLIN, timeout_, [&](std::uint64_t left) -> ssize_t {
        const ssize_t got = ::recv(socket_, buffer.data(), std::min<std::uint64_t>(left, block), MSG_DONTWAIT);
        if (got > 0) connection_->heard(static_cast<std::size_t>(got));
        if (got <= 0 || KXWriteAll(file, buffer.data(), static_cast<std::size_t>(got))) return got;
        KXLOG(LOG_LEVEL_ERROR, "Cannot write a file from %s: %s", peer().address.c_str(), std::strerror(errno));
        // The rest of the file is still on its way and would be read as the next frame, so a
        // failed write ends the connection too.
        return 0;
    });
}

// Takes in the next frame. Its memory grows with what arrives.
int KXRPC::readFrame(std::chrono::milliseconds atMost)
{
    open_ = false;
    if (in_.size() > smallest_part) in_ = {};  // a silent connection keeps no large frame
    in_.clear();
    // Gives back what was held for the frame before, as its values have been read by now.
    connection_->letGo();
    const KXCONNECTION::ARRIVINGREQUEST request(*connection_);
    std::uint32_t words[2];
    // Only the first byte may take as long as the caller allows. Once a frame has begun, the rest
    // must follow within the ordinary time limit.
    if (receive(words, 1, atMost) != 0) return -1;
    if (receive(reinterpret_cast<char*>(words) + 1, sizeof words - 1, timeout_) != 0) return -1;
    header_ = {ntohl(words[0]), ntohl(words[1])};
    if (header_.length > longest_frame) {
        KXLOG(LOG_LEVEL_ERROR, "%s sent a call that is too long", peer().address.c_str());
        return end();
    }
    for (std::size_t left = header_.length; left > 0;) {
        // Each part is as large as all that has arrived so far: 4 KiB, 4, 8, 16 and so on up to 1
        // MiB. A peer that announces 64 MiB and sends nothing thus costs 4 KiB.
        const std::size_t part = std::min(left, std::clamp(in_.size(), smallest_part, most_at_once));
        if (!connection_->hold(part)) return end();
        if (receive(in_.prepare(part), part, timeout_) != 0) return -1;
        in_.commit(part);
        left -= part;
    }
    open_ = true;
    return 0;
}

// A frame stays open for all reads until a flush, a file or the next header closes it.
bool KXRPC::open() { return open_ || readFrame(timeout_) == 0; }

// Waits without a limit, as a peer may be idle for long between two calls.
int KXRPC::ReadHeader(RPCHEADER& header)
{
    if (readFrame(std::chrono::milliseconds::max()) != 0) return -1;
    header = header_;
    return 0;
}

int KXRPC::ReadULong(unsigned& value) { return open() ? in_.getULong(value) : -1; }

int KXRPC::ReadLong(int& value)
{
    unsigned bits = 0;
    if (ReadULong(bits) != 0) return -1;
    value = static_cast<int>(bits);
    return 0;
}

int KXRPC::ReadKXKEY(KXKEY_ELEMENT& key)
{
    std::uint64_t both = 0;
    if (!open() || in_.getULongLong(both) != 0) return -1;
    // The high word is sent first, so it is the upper half: 0x0000000100000002 is high 1, low 2.
    key = {static_cast<unsigned>(both), static_cast<unsigned>(both >> 32)};
    return 0;
}

int KXRPC::ReadString(std::string& text)
{
    unsigned length = 0;
    // The length is compared with what is left of the frame before a byte is read; `text` stays as
    // it was on failure.
    if (ReadULong(length) != 0 || length > longest_string || length > in_.readSize()) return -1;
    text.assign(reinterpret_cast<const char*>(in_.readPtr()), length);
    return in_.advance(length);
}

int KXRPC::ReadPacketable(PACKETITEM& item)
{
    unsigned type = 0;
    std::uint64_t length = 0;
    if (ReadULong(type) != 0 || in_.getULongLong(length) != 0 || length > in_.readSize()) return -1;
    std::optional<PACKETITEM> read;
    // A decoded item can take far more memory than its bytes in the frame, so the decoder asks the
    // connection for that as well.
    KXDECODEROOM room([this](std::size_t more) { return connection_->hold(more); });
    if (type == 0) read.emplace();
    else read = MakeItemFromPacketData(type, {in_.readPtr(), static_cast<std::size_t>(length)}, room);
    if (!read) return -1;
    item = std::move(*read);
    // Goes on by the announced length, whatever the decoder used, so the next value is found in
    // its place.
    return in_.advance(static_cast<std::size_t>(length));
}

int KXRPC::GetFile(const std::string& to, KXARRIVAL* arrival)
{
    std::uint64_t size = 0;
    if (readFrame(timeout_) != 0) return -1;
    // The frame holds nothing but the size; the next read has to take a new one.
    open_ = false;
    if (header_.datatype != RPC_FILE || in_.getULongLong(size) != 0) return end();
    if (size == unreadable) {
        KXLOG(LOG_LEVEL_ERROR, "%s can't read the file for %s", peer().address.c_str(), to.c_str());
        // No bytes follow in this case, so the connection stays usable. The failures below end it,
        // because the file's content would still be on the socket.
        return -1;
    }
    std::string directory = std::filesystem::path(to).parent_path();
    if (directory.empty()) directory = ".";
    const auto has_room = [&](std::uint64_t bytes, std::uint64_t still_to_come) {
        return arrival ? arrival->take(bytes, still_to_come) : KXRoomToReceive(directory, bytes, still_to_come);
    };
    // Asks for the whole size before a file is created, with nothing arrived yet.
    if (!has_room(0, size)) {
        KXNoteFailureCause(FAILURE_NO_ROOM);
        KXLOG(LOG_LEVEL_ERROR, "No space for %s, which has %llu bytes", to.c_str(),
              static_cast<unsigned long long>(size));
        return end();
    }
    std::string beside = to + ".XXXXXX.part";  // of this transfer alone, whoever else sends that name
    const int file = ::mkostemps(beside.data(), std::strlen(".part"), O_CLOEXEC);
    if (file >= 0) {
        ::fchmod(file, 0660);
        constexpr std::uint64_t largest_piece = 16 << 20;  // finished jobs make room only for what has arrived
        bool arrived = true;
        for (std::uint64_t left = size, piece; arrived && left > 0; left -= piece) {
            // 40 MiB come as 16, 16 and 8, and room is asked for before each piece, with 40, 24
            // and 8 still to come.
            piece = std::min(left, largest_piece);
            arrived = has_room(piece, left) && receiveInto(file, piece) == 0;
        }
        // Closing can report a write that failed late, so it precedes the rename. The name `to`
        // gets the content only when it is complete; until then an older file stays there.
        if (::close(file) == 0 && arrived && std::rename(beside.c_str(), to.c_str()) == 0) return 0;
    }
    // If the connection has ended, the transfer failed and errno says nothing about the file.
    if (alive_) KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", to.c_str(), std::strerror(errno));
    if (file >= 0) ::unlink(beside.c_str());
    return end();
}

// The type holds for the whole frame, so a call or an answer begins with this and its values
// follow until WriteFlush.
int KXRPC::WriteCall(unsigned procedure)
{
    out_type_ = RPC_CALL;
    return WriteULong(procedure);
}

int KXRPC::WriteRPC(unsigned word)
{
    out_type_ = RPC_ANSWER;
    return WriteULong(word);
}

// Counts gathered bytes against the connection's room, so an answer that grows too large ends the
// connection before it is sent.
int KXRPC::written(std::size_t size)
{
    if (!alive_) return -1;
    return connection_->hold(size) ? 0 : end();
}

int KXRPC::WriteULong(unsigned value)
{
    out_.putULong(value);
    return written(sizeof value);
}

int KXRPC::WriteLong(int value) { return WriteULong(static_cast<unsigned>(value)); }

int KXRPC::WriteKXKEY(KXKEY_ELEMENT key)
{
    out_.putULong(key.high);
    return WriteULong(key.low);
}

int KXRPC::WriteString(const std::string& text)
{
    // ReadString on the other side refuses more than 1023 bytes, so a longer text arrives
    // shortened instead of failing the call.
    const std::string cut = cutText(text, longest_string);
    out_.putULong(static_cast<std::uint32_t>(cut.size()));
    out_.append(cut.data(), cut.size());
    return written(cut.size());
}

int KXRPC::WritePacketable(const PACKETITEM& item)
{
    // The length stands before the bytes and is known only once the item is encoded, hence the
    // buffer in between.
    KXMEMBUF bytes;
    if (item.type() != 0) MakePacketDataFromItem(item, bytes);
    out_.putULong(item.type());
    out_.putULongLong(bytes.size());
    out_.append(bytes.ptr(), bytes.size());
    return written(bytes.size());
}

int KXRPC::sendFrame(unsigned datatype, const KXMEMBUF& content)
{
    KXMEMBUF head;
    head.putULong(datatype);
    head.putULong(static_cast<std::uint32_t>(content.size()));
    const auto send = [this](const KXMEMBUF& part, int more) {
        return transfer(part.size(), POLLOUT, longest_send, [&](std::size_t left) {
            // `left` tells the position in the part. MSG_NOSIGNAL turns a closed peer into an
            // error instead of a signal that would end the process.
            return ::send(socket_, part.ptr() + part.size() - left, left, MSG_DONTWAIT | MSG_NOSIGNAL | more);
        });
    };
    // MSG_MORE lets the kernel put the head and the start of the content into one packet.
    return send(head, content.size() > 0 ? MSG_MORE : 0) != 0 ? -1 : send(content, 0);
}

int KXRPC::WriteFlush()
{
    if (out_.size() == 0) return alive_ ? 0 : -1;
    open_ = false;  // what comes next is another frame
    // Empties the buffer even if sending fails, so no old values get into a later frame.
    const KXMEMBUF frame = std::exchange(out_, {});
    if (frame.size() > longest_frame) {
        KXLOG(LOG_LEVEL_ERROR, "A message to %s is too long", peer().address.c_str());
        return end();
    }
    return sendFrame(out_type_, frame);
}

int KXRPC::WriteFile(const std::string& from)
{
    // What has been gathered must go first, or the file would overtake the call it belongs to.
    if (WriteFlush() != 0) return -1;
    open_ = false;
    const KXFILE file = KX_fopen(from, "rb");
    struct stat info;
    const bool readable = file && ::fstat(::fileno(file.get()), &info) == 0 && S_ISREG(info.st_mode);
    const std::uint64_t size = readable ? static_cast<std::uint64_t>(info.st_size) : unreadable;
    KXMEMBUF head;
    head.putULongLong(size);
    // The peer waits for this frame in GetFile, so it is sent for an unreadable file too, with the
    // size that says so.
    if (sendFrame(RPC_FILE, head) != 0) return -1;
    if (!readable) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read %s to send it", from.c_str());
        return -1;
    }
    return transfer(size, POLLOUT, longest_send, [&](std::uint64_t left) {
        // Without an offset sendfile moves the file's own position, so each call goes on where the
        // last one stopped. What is added to the file after its size was taken is not sent; if it
        // got shorter, the 0 ends the connection, as the announced bytes can't follow.
        const ssize_t sent =
            ::sendfile(socket_, ::fileno(file.get()), nullptr, std::min<std::uint64_t>(left, most_at_once));
        if (sent == 0) KXLOG(LOG_LEVEL_ERROR, "File %s ended early", from.c_str());
        return sent;
    });
}
