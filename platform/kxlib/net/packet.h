#pragma once

#include "kxlib/items/packet.h"
#include "kxlib/items/server.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct KXPACKET {
    unsigned request_id = 0, header_word = 0, command = 0;
    std::vector<PACKETITEM> items;
    std::optional<std::uint64_t> file_size;            // type 0 follows on the socket: still unread, or for the sender to write next
};
int KXReadPacket(int socket, KXPACKET& packet, std::uint64_t limit, const ABORTFLAG& abort);   // 0; KX_CLOSED; KX_FAILED: not a packet
int KXReadPacketFile(int socket, std::uint64_t size, FILE* to, const ABORTFLAG& abort);
int KXWritePacket(int socket, const KXPACKET& packet, const ABORTFLAG& abort);   // 90 seconds at most; a client that stopped reading holds up no stop
bool KXIsDiscoveryRequest(std::span<const unsigned char> datagram);
std::optional<PRODUCTINFO> KX_getProductInfo(const std::string& host, unsigned port, std::chrono::seconds atMost);
