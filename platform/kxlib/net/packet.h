#pragma once
// Packets of the client protocol. A header of 24 bytes: "KXLP", request id, header word, command (32 bits each), length
// of the body (64 bits); then the items: type (32 bits), length (64 bits), binary form. An item of type 0 is the raw
// content of a file; it comes last and is streamed to disk. Memory grows with what arrives, never by a length alone.

#include "kxlib/items/packet.h"
#include "kxlib/items/server.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct KXPACKET {
    unsigned request_id = 0, header_word = 0, command = 0;
    std::vector<PACKETITEM> items;
    // a file's content follows on the socket: still unread, or for the sender to write next
    std::optional<std::uint64_t> file_size;
};

// Waits for the next packet for as long as it takes; once it has begun, 90 seconds without a byte end it.
// `limit`: bytes of the body without its file.
// 0; KX_CLOSED; KX_ABORTED; KX_FAILED: not a packet, or there is no room for it.
int KXReadPacket(int socket, KXPACKET& packet, std::uint64_t limit, const ABORTFLAG& abort);
int KXReadPacketFile(int socket, std::uint64_t size, FILE* to, const ABORTFLAG& abort);  // null: throws it away
int KXWritePacket(int socket, const KXPACKET& packet, const ABORTFLAG& abort);           // 90 seconds at most
int KXWritePacketFile(int socket, std::uint64_t size, FILE* from, const ABORTFLAG& abort);

// The same for a server, where the connection answers for all that the packet takes.
class KXCONNECTION;  // kxlib/net/connection.h
int KXReadPacket(KXCONNECTION& connection, KXPACKET& packet, std::uint64_t limit, const ABORTFLAG& abort);
int KXReadPacketFile(KXCONNECTION& connection, std::uint64_t size, FILE* to, const ABORTFLAG& abort);
// Each item goes as soon as it has become bytes, so a peer that reads slowly holds those alone. `first` stands before
// the packet's items, if there is one.
int KXWritePacket(KXCONNECTION& connection, KXPACKET packet, std::shared_ptr<const PACKETITEM> first,
                  const ABORTFLAG& abort);

bool KXIsDiscoveryRequest(std::span<const unsigned char> datagram);
std::vector<unsigned char> KXPacketBytes(const KXPACKET& packet);  // as one datagram
std::optional<PRODUCTINFO> KX_getProductInfo(const std::string& host, unsigned port, std::chrono::seconds atMost);
