// Reads single values from a printer over SNMP version 1 and UDP. open() connects the socket;
// get() then drops late answers, sends one BER encoded GET request and waits for a datagram that
// contains the object's id. The request is built from the inside out with nested elements, while
// the reply is searched instead of parsed. A failed send, a timeout and a malformed value all give
// an empty string.
#define KX_LOG_SOURCE "status"
#include "libs/libkx_epson/snmp.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace epson {
namespace {

constexpr unsigned SNMP_PORT = 161;
constexpr auto ANSWER_TIME = 5s;
enum TAG : std::uint8_t { INTEGER = 2, OCTET_STRING = 4, NO_VALUE = 5, OBJECT_ID = 6, SEQUENCE = 0x30, GET = 0xa0 };

// The content is shorter than 128 bytes.
std::string element(TAG tag, std::string_view content)
{
    // An INTEGER with one zero byte becomes 02 01 00. From 128 on, a length would need the longer
    // form that contentOf() also reads.
    return std::string{static_cast<char>(tag), static_cast<char>(content.size())}.append(content);
}

std::string requestFor(const SNMPOBJECT& object)
{
    // The size has to be given, as "\0" alone would make an empty view. This element serves as
    // version, error status and error index.
    const std::string zero = element(INTEGER, {"\0", 1});
    const std::string binding = element(SEQUENCE, element(OBJECT_ID, object.object_id) + element(NO_VALUE, ""));
    const std::string request = element(INTEGER, object.request_id) + zero + zero + element(SEQUENCE, binding);
    return element(SEQUENCE, zero + element(OCTET_STRING, "public") + element(GET, request));
}

// The content of the element that `bytes` begin with; it is empty when that isn't whole.
std::string_view contentOf(std::string_view bytes)
{
    if (bytes.size() < 2) return {};
    std::size_t length = static_cast<std::uint8_t>(bytes[1]);
    bytes.remove_prefix(2);
    // For example, 82 01 00 stands for two length bytes and a length of 256.
    if (length > 0x80) {  // so many bytes hold the length
        const std::size_t digits = length - 0x80;
        if (digits > 4 || digits > bytes.size()) return {};
        length = 0;
        for (const char digit : bytes.substr(0, digits)) length = length << 8 | static_cast<std::uint8_t>(digit);
        bytes.remove_prefix(digits);
    }
    return length <= bytes.size() ? bytes.substr(0, length) : std::string_view();
}

}  // namespace

bool SNMPCLIENT::open(const std::string& address, const ABORTFLAG& stop)
{
    socket_.reset(KX_connect(address, SNMP_PORT, SOCK_DGRAM, 10s, &stop));
    return isOpen();
}

std::string SNMPCLIENT::get(const SNMPOBJECT& object, const ABORTFLAG& stop)
{
    char datagram[2048];
    // What is waiting answers earlier requests. A peer that never stops sending doesn't hold us here.
    for (int late = 0; late < 1000 && ::recv(socket_.get(), datagram, sizeof datagram, MSG_DONTWAIT) >= 0; ++late) {}
    const std::string request = requestFor(object);
    if (KX_send(socket_.get(), request.data(), request.size(), ANSWER_TIME, &stop) != 0) return {};

    // The deadline is set once, so datagrams about other objects don't prolong the wait.
    const auto end = std::chrono::steady_clock::now() + ANSWER_TIME;
    for (auto now = end - ANSWER_TIME; now < end && !stop; now = std::chrono::steady_clock::now()) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - now);
        const int size = KX_recv(socket_.get(), datagram, sizeof datagram, left, &stop);
        if (size == KX_FAILED) KXLOG(LOG_LEVEL_ERROR, "Error while reading reply: %s", std::strerror(errno));
        if (size <= 0) break;
        const std::string_view reply(datagram, size);
        // The value's element directly follows the object id in an answer.
        if (const std::size_t at = reply.find(object.object_id); at != reply.npos)
            return std::string(contentOf(reply.substr(at + object.object_id.size())));
    }
    return {};
}

std::string SNMPCLIENT::text(const SNMPOBJECT& object, const ABORTFLAG& stop) { return get(object, stop).c_str(); }

}  // namespace epson
