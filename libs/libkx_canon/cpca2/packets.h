#pragma once
// The packets of CPCA2, the administration protocol of Canon's printers: a header of 20 bytes and its parameters, all
// numbers big-endian. They travel over the network and inside print files. Any thread may call.

#include "kxlib/files/membuf.h"

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

namespace canon {

constexpr std::size_t CPCA2_HEADER_SIZE = 20;
constexpr unsigned CPCA2_HEADER_ID = 0xCDCA;
constexpr unsigned CPCA2_SUCCESS = 1;  // the status of a reply
enum : unsigned { CPCA2_MORE_FOLLOWS = 0x02, CPCA2_REPLY_WANTED = 0x04 };

enum CPCA2OPCODE : unsigned {
    CPCA2_ECHO = 1,
    CPCA2_GET = 2,
    CPCA2_SET_JOB = 18,
    CPCA2_JOB_END = 19,
    CPCA2_BINDER_START = 20,
    CPCA2_SET_BINDER = 21,
    CPCA2_BINDER_END = 22,
    CPCA2_DOCUMENT_START = 23,
    CPCA2_SET_DOCUMENT = 24,
    CPCA2_DOCUMENT_END = 25,
    CPCA2_RAW_DATA = 26,
    CPCA2_EXECUTE_METHOD = 29,
    CPCA2_RECEIVE_DATA = 49,
    CPCA2_GET_ATTRIBUTES = 102,
    CPCA2_GET_LIST_ELEMENT = 103,
    CPCA2_JOB_START = 107
};

using BYTES = std::span<const std::uint8_t>;
inline BYTES unreadBytes(const KXMEMBUF& buffer) { return {buffer.readPtr(), buffer.readSize()}; }
// The number in `size` bytes from `offset` on, which the caller knows to be there.
std::uint32_t numberAt(BYTES bytes, std::size_t offset, std::size_t size);

// Appends a header with the process's next packet number. The caller appends exactly so many parameter bytes.
void appendCPCA2Command(KXMEMBUF& buffer, unsigned opcode, std::size_t parameter_length, unsigned flags);
// These append a whole packet.
void appendCPCA2Packet(KXMEMBUF& buffer, unsigned opcode, BYTES parameters, unsigned flags = 0);
void appendCPCA2Packet(KXMEMBUF& buffer, unsigned opcode, std::initializer_list<std::uint8_t> parameters,
                       unsigned flags = 0);
void appendCPCA2Method(KXMEMBUF& buffer, unsigned object, unsigned method, BYTES arguments, unsigned flags = 0);

// Moves print data from `source` into raw-data packets. With CPCA2_MORE_FOLLOWS only full packets are made, and the
// rest stays in `source` for the next call.
void canonSendRawData(KXMEMBUF& destination, KXMEMBUF& source, unsigned flags);
// Appends data to print data as a general-purpose block.
void canonDoGeneralPurposeData(KXMEMBUF& buffer, BYTES data);

struct CPCA2HEADER {
    unsigned id, flags, packet_number, parameter_length, status;
};
// The bytes must hold a whole header.
CPCA2HEADER readCPCA2Header(BYTES bytes);
// Reads the header of a reply packet and leaves the buffer at its parameters. The result is empty, with a message, if
// the packet is incomplete or reports a failure.
std::optional<CPCA2HEADER> decodeCPCA2Reply(KXMEMBUF& buffer);
// Logs what the status of a failed reply means.
void canonPrintReplyStatuscodeErrorMessage(unsigned status);

}  // namespace canon
