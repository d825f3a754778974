/*
 * Reads and writes packets, over plain sockets and over KXCONNECTION. A packet is a header, then
 * items, each behind a head with its type and size, and possibly a file at the end, whose bytes
 * have calls of their own. The reading templates get a `receive` function, so both kinds of
 * connection share them. After a packet with a `file_size`, the file's bytes are still on the
 * connection and have to be taken before the next packet is read.
 */
#include "kxlib/net/packet.h"

#include "kxlib/files/membuf.h"
#include "kxlib/items/decode_room.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/connection.h"
#include "kxlib/net/socket.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <sys/socket.h>

namespace {

constexpr char magic[4] = {'K', 'X', 'L', 'P'};
// The header is 4 bytes of magic, three words of 4 and a length of 8; an item's head is a type of
// 4 and a size of 8.
constexpr std::size_t header_size = 24, item_header_size = 12;
constexpr std::uint64_t largest_item = 64u << 20;
// Holds for each receive and not for the packet: a slow sender may take longer in total, as long
// as something keeps coming.
constexpr std::chrono::seconds longest_pause{90};

struct HEADER {
    KXPACKET packet;
    // The bytes after the header: the items with their heads, and the file.
    std::uint64_t length = 0;
};

std::optional<HEADER> readHeader(std::span<const unsigned char> bytes)
{
    // Bytes behind the header are ignored here, so a caller with a datagram has to compare the
    // sizes itself.
    if (bytes.size() < header_size || std::memcmp(bytes.data(), magic, sizeof magic) != 0) return std::nullopt;
    KXMEMBUF buffer;
    buffer.append(bytes.data() + sizeof magic, header_size - sizeof magic);
    HEADER header;
    std::uint32_t words[3];
    // The words come in the order in which headOf() writes them.
    for (std::uint32_t& word : words) buffer.getULong(word);
    buffer.getULongLong(header.length);
    header.packet.request_id = words[0];
    header.packet.header_word = words[1];
    header.packet.command = words[2];
    return header;
}

// Takes the items off the front of `length` bytes that `read` gives. 0, or a reason.
template <class Read>
int readItems(KXPACKET& packet, std::uint64_t length, std::uint64_t limit, Read read,
              const KXDECODEROOM::MORE& hold = {})
{
    std::vector<unsigned char> bytes;
    KXDECODEROOM room(hold);
    while (length > 0) {
        unsigned char head[item_header_size];
        // Fewer bytes than a head can't be an item, and the subtraction below would wrap.
        if (length < sizeof head) return KX_FAILED;
        if (const int result = read(head, sizeof head)) return result;
        length -= sizeof head;
        KXMEMBUF buffer;
        buffer.append(head, sizeof head);
        std::uint32_t type = 0;
        std::uint64_t size = 0;
        buffer.getULong(type);
        buffer.getULongLong(size);
        if (size > length) return KX_FAILED;
        if (type == 0) {
            if (size != length) return KX_FAILED;  // a file comes last
            // The file itself stays on the connection: the caller learns its size here and fetches
            // it with KXReadPacketFile(). It doesn't count against `limit`.
            packet.file_size = size;
            return 0;
        }
        // The first check keeps the sum in the second from overflowing. The head counts too, so
        // that a long row of empty items also uses up the limit.
        if (size > largest_item || size + sizeof head > limit) return KX_FAILED;
        limit -= size + sizeof head;
        bytes.clear();
        // An item of 10000 bytes is read in steps up to 4096, 8192 and 10000, so a sender who
        // merely announces a large item costs little memory. An item of size 0 skips the loop and
        // is decoded from no bytes.
        for (std::size_t done = 0; done < size; done = bytes.size()) {
            // grows with what has arrived
            const std::size_t part = std::min<std::size_t>(size, std::max<std::size_t>(2 * done, 4096));
            // `bytes` keeps its capacity from one item to the next, so room is asked for just the
            // growth beyond that.
            if (hold && part > bytes.capacity() && !hold(part - bytes.capacity())) return KX_FAILED;
            bytes.resize(part);
            if (const int result = read(bytes.data() + done, bytes.size() - done)) return result;
        }
        length -= size;
        std::optional<PACKETITEM> item = MakeItemFromPacketData(type, bytes, room);
        if (!item) return KX_FAILED;
        packet.items.push_back(std::move(*item));
    }
    return 0;
}

// `receive` gives what has come, up to so many bytes.
template <class Receive>
int readPacket(Receive receive, KXPACKET& packet, std::uint64_t limit, const KXDECODEROOM::MORE& hold)
{
    unsigned char head[header_size];
    // A connection may be idle between packets, so the first receive has no time limit. A 0 here
    // becomes KX_CLOSED, whereas a 0 within a packet is KX_FAILED.
    const int first = receive(head, sizeof head, std::chrono::milliseconds::max());
    if (first <= 0) return first < 0 ? first : KX_CLOSED;
    const auto read = [&](void* to, std::size_t size) {
        for (auto* at = static_cast<unsigned char*>(to); size > 0;) {
            // A receive may give less than was asked for, so this goes on until `size` bytes are
            // there.
            const int got = receive(at, size, longest_pause);
            if (got <= 0) return got < 0 ? got : int{KX_FAILED};
            at += got;
            size -= static_cast<std::size_t>(got);
        }
        return 0;
    };
    // With 10 bytes from the first receive, 14 are still to come; with 24 this reads nothing.
    if (const int result = read(head + first, sizeof head - static_cast<std::size_t>(first))) return result;
    std::optional<HEADER> header = readHeader(head);
    if (!header) return KX_FAILED;
    // From here on the caller's packet is overwritten, so after a failure it may hold some of the
    // items.
    packet = std::move(header->packet);
    return readItems(packet, header->length, limit, read, hold);
}

template <class Receive> int readPacketFile(Receive receive, std::uint64_t size, FILE* to)
{
    std::vector<char> block(1 << 16);  // many may send at once
    bool written = true;
    while (size > 0) {
        // Doesn't ask for more than the rest of the file, as the next packet may follow directly.
        const int got = receive(block.data(), std::min<std::uint64_t>(size, block.size()), longest_pause);
        if (got <= 0) return got < 0 ? got : KX_FAILED;
        // After a full disk the rest is still read, so that the sender gets its answer.
        written = written && (!to || std::fwrite(block.data(), 1, static_cast<std::size_t>(got), to) ==
                                         static_cast<std::size_t>(got));
        size -= static_cast<std::uint64_t>(got);
    }
    // A failed write is reported here, when the file is off the connection. Without a `to` the
    // bytes are dropped, and that counts as written.
    return written ? 0 : KX_FAILED;
}

auto receiverOf(int socket, const ABORTFLAG& abort)
{
    // The flag is held by reference, so it has to live as long as the function returned here.
    return [socket, &abort](void* to, std::size_t size, std::chrono::milliseconds atMost) {
        return KX_recv(socket, to, size, atMost, &abort);
    };
}

auto receiverOf(KXCONNECTION& connection, const ABORTFLAG& abort)
{
    return [&](void* to, std::size_t size, std::chrono::milliseconds atMost) {
        return connection.receive(to, size, atMost, abort);
    };
}

KXMEMBUF headOf(const KXPACKET& packet, std::uint64_t length)
{
    KXMEMBUF head;
    head.append(magic, sizeof magic);
    head.putULong(packet.request_id);
    head.putULong(packet.header_word);
    head.putULong(packet.command);
    // The length leaves out these 24 bytes of the header itself.
    head.putULongLong(length);
    return head;
}

// Becoming bytes takes an item's size several times, if only for a moment, so one after the other does it.
KXMEMBUF bytesOf(const PACKETITEM& item)
{
    // Static, so it is one lock for the whole process, whatever the connection.
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    KXMEMBUF bytes;
    MakePacketDataFromItem(item, bytes);
    return bytes;
}

}  // namespace

int KXReadPacket(int socket, KXPACKET& packet, std::uint64_t limit, const ABORTFLAG& abort)
{
    return readPacket(receiverOf(socket, abort), packet, limit, {});
}

int KXReadPacket(KXCONNECTION& connection, KXPACKET& packet, std::uint64_t limit, const ABORTFLAG& abort)
{
    const KXCONNECTION::ARRIVINGREQUEST request(connection);
    return readPacket(receiverOf(connection, abort), packet, limit,
                      [&](std::size_t more) { return connection.hold(more); });
}

int KXReadPacketFile(int socket, std::uint64_t size, FILE* to, const ABORTFLAG& abort)
{
    return readPacketFile(receiverOf(socket, abort), size, to);
}

int KXReadPacketFile(KXCONNECTION& connection, std::uint64_t size, FILE* to, const ABORTFLAG& abort)
{
    return readPacketFile(receiverOf(connection, abort), size, to);
}

int KXWritePacket(KXCONNECTION& connection, KXPACKET packet, std::shared_ptr<const PACKETITEM> first,
                  const ABORTFLAG& abort)
{
    constexpr std::size_t part_size = 64 << 10;  // small items go together
    // Heads and small items are appended to the last part, so there has to be one from the start.
    std::vector<KXMEMBUF> parts(1);
    std::size_t size = 0;
    // Appends an item's head and bytes to the parts. False means that the connection gave no room,
    // and then nothing of the packet has been sent, since sending starts after the last item.
    const auto add = [&](const PACKETITEM& item) {
        KXMEMBUF bytes = bytesOf(item);
        const std::size_t item_size = bytes.size();
        const bool is_large = item_size > part_size;
        if (is_large) bytes = {};  // its size is known now, and nobody holds it while he waits for room
        if (!connection.hold(item_header_size + item_size)) return false;
        // The large item is turned into bytes a second time, now that there is room for them.
        if (is_large) bytes = bytesOf(item);
        size += item_header_size + item_size;
        parts.back().putULong(item.type());
        parts.back().putULongLong(item_size);
        if (is_large) {
            // A large item is moved into a part of its own, without a copy. Its head ended the
            // part before, and a new part collects what follows.
            parts.push_back(std::move(bytes));
            parts.emplace_back();
        } else {
            parts.back().append(bytes.ptr(), bytes.size());
            if (parts.back().size() > part_size) parts.emplace_back();
        }
        return true;
    };
    if (first && !add(*first)) return KX_FAILED;
    // Lets go of this item before the others are converted; if nobody else holds it, its memory is
    // free again.
    first.reset();
    for (PACKETITEM& item : packet.items) {
        if (!add(item)) return KX_FAILED;
        // Each item goes as soon as its bytes exist, so the packet isn't held twice as a whole.
        item = {};
    }
    connection.keep(size);  // the request is done with
    const KXMEMBUF head = headOf(packet, size);
    if (size <= part_size) {  // one packet on the network
        KXMEMBUF all = head;
        for (const KXMEMBUF& part : parts) all.append(part.ptr(), part.size());
        return connection.send(all.ptr(), all.size(), abort);
    }
    int result = connection.send(head.ptr(), head.size(), abort);
    for (KXMEMBUF& part : parts) {
        if (result == 0 && part.size() > 0) result = connection.send(part.ptr(), part.size(), abort);
        // Given back once it is sent, and after a failure without being sent, so the memory
        // shrinks along the way.
        part = {};
    }
    return result;
}

std::vector<unsigned char> KXPacketBytes(const KXPACKET& packet)
{
    KXMEMBUF body;
    for (const PACKETITEM& item : packet.items) {
        KXMEMBUF bytes;
        MakePacketDataFromItem(item, bytes);
        body.putULong(item.type());
        body.putULongLong(bytes.size());
        body.append(bytes.ptr(), bytes.size());
    }
    // A file of 0 bytes gets a head, too, since this asks whether there is a size and not how
    // large it is.
    if (packet.file_size) {
        body.putULong(0);
        body.putULongLong(*packet.file_size);
    }
    // The length counts the file, though its bytes aren't in the result: with one item of 100
    // bytes and a file of 1000 it is 112 + 12 + 1000 = 1124, while 148 bytes are returned. The
    // sender has to let the file follow directly.
    KXMEMBUF all = headOf(packet, body.size() + packet.file_size.value_or(0));
    all.append(body.ptr(), body.size());
    return {all.ptr(), all.ptr() + all.size()};
}

int KXWritePacket(int socket, const KXPACKET& packet, const ABORTFLAG& abort)
{
    const std::vector<unsigned char> bytes = KXPacketBytes(packet);
    return KX_send(socket, bytes.data(), bytes.size(), longest_pause, &abort);
}

int KXWritePacketFile(int socket, std::uint64_t size, FILE* from, const ABORTFLAG& abort)
{
    std::vector<char> block(1 << 18);
    while (size > 0) {
        const std::size_t got = std::fread(block.data(), 1, std::min<std::uint64_t>(size, block.size()), from);
        // The file can't be read or is shorter than `size`. The receiver still waits for the rest
        // and would take whatever came next for it.
        if (got == 0) return KX_FAILED;
        if (const int result = KX_send(socket, block.data(), got, longest_pause, &abort)) return result;
        size -= got;
    }
    return 0;
}

bool KXIsDiscoveryRequest(std::span<const unsigned char> datagram)
{
    const std::optional<HEADER> header = readHeader(datagram);
    // The datagram has to be a bare header of 24 bytes, with nothing behind it and nothing
    // announced.
    return header && datagram.size() == header_size && header->packet.command == KXLP_GET_PRODUCT_INFO &&
           header->length == 0;
}

std::optional<PRODUCTINFO> KX_getProductInfo(const std::string& host, unsigned port, std::chrono::seconds atMost)
{
    // `atMost` is given to each step anew, so connecting, sending and receiving may together take
    // longer than that.
    int socket = KX_connect(host, port, SOCK_DGRAM, atMost);
    if (socket < 0) return std::nullopt;
    std::optional<PRODUCTINFO> info;
    const std::vector<unsigned char> question = KXPacketBytes({.request_id = 1, .command = KXLP_GET_PRODUCT_INFO});
    std::vector<unsigned char> answer(2048);
    if (KX_send(socket, question.data(), question.size(), atMost) == 0) {
        const int got = KX_recv(socket, answer.data(), answer.size(), atMost, threadpoolOwnAbortFlag());
        // An error or a time-out becomes an empty span, which readHeader() refuses.
        std::span<const unsigned char> rest(answer.data(), static_cast<std::size_t>(std::max(0, got)));
        std::optional<HEADER> header = readHeader(rest);
        // A header means at least 24 bytes, so the subtraction can't wrap. A datagram that was cut
        // to the 2048 bytes no longer matches its length and is dropped.
        if (header && header->length == rest.size() - header_size) {
            rest = rest.subspan(header_size);
            // Serves readItems() from the datagram in place of a connection. Asking beyond its end
            // is a failure, as nothing more will come.
            const auto read = [&rest](void* to, std::size_t size) {
                if (size > rest.size()) return static_cast<int>(KX_FAILED);
                std::memcpy(to, rest.data(), size);
                rest = rest.subspan(size);
                return 0;
            };
            if (readItems(header->packet, header->length, largest_item, read) == 0 && !header->packet.items.empty())
                if (const auto* const infos = header->packet.items[0].get<TYPE_PRODUCTINFO>(); infos && !infos->empty())
                    info = infos->front();
        }
    }
    // With or without an answer the code gets here, since no step after connecting returns early.
    KX_closesocket(socket);
    return info;
}
