// Writes and reads the packets of the protocol. The functions that append a packet go through
// appendCPCA2Command, which lays out the header and draws the packet number from a counter shared
// by the whole process. Replies take the opposite path: decodeCPCA2Reply checks the header and
// leaves the buffer at the parameters, from which callers pick numbers with numberAt. Print data
// has its own route, which cuts a stream of any length into packets that fit the 16-bit length
// field.
#define KX_LOG_SOURCE "cpca2"
#include "libs/libkx_canon/cpca2/packets.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <atomic>

namespace canon {

namespace {

constexpr std::uint8_t protocol_version = 0x10;
constexpr std::size_t largest_raw_data = 65534;  // with its leading byte it fills the 16 bits of the length

// Atomic because several threads may build packets at once. The first packet gets number 1, and
// the header carries only the low 16 bits.
std::atomic<std::uint32_t> cpca_packetnum = 0;

// clang-format off
constexpr std::pair<unsigned, const char*> failure_texts[] = {
    // status, text
    { 2, "Requested operation is unavailable"},
    { 4, "An overflow occurred in the object being processed (error), or all data could not be returned in a list-type operation (success)"},
    { 5, "An underflow occurred in the object being processed"},
    { 6, "An unrecognized error occurred (error"},
    { 7, "An invalid operation was requested (error)"},
    { 8, "An invalid object identifier was specified (error)"},
    { 9, "An invalid Attribute ID was specified (error"},
    {10, "An invalid ID or Record Number was specified (error)"},
    {11, "An invalid parameter was specified (error)"},
    {12, "An invalid packet header was specified (error)"},
    {13, "An invalid Class ID was specified (error)"},
    {14, "An invalid Method ID was specified (error)"},
    {15, "An object being processed could not be written (error)"},
    {16, "A script was received, but not processed (error/success undetermined)"},
    {17, "Start/End mismatch within the script (error)"},
    {27, "The process requires returned parameter but the parameter part cannot be returned."},
    {29, "Operation has succeeded but not all the information has been returned. Receiving process must be continued."},
    {33, "Some of specified object or attribute information could not be obtained or all the information could not be returned due to the size limitation of transmission line."},
};
// clang-format on

}  // namespace

std::uint32_t numberAt(BYTES bytes, std::size_t offset, std::size_t size)
{
    std::uint32_t number = 0;
    // The first byte ends up highest: CD CA becomes 0xCDCA. With more than four bytes the leading
    // ones would be shifted out.
    for (const std::uint8_t byte : bytes.subspan(offset, size)) number = number << 8 | byte;
    return number;
}

void appendCPCA2Command(KXMEMBUF& buffer, unsigned opcode, std::size_t parameter_length, unsigned flags)
{
    // Ten zero bytes fill the header up to its 20 bytes, after 2 + 1 + 1 + 2 + 2 + 2. The last two
    // are the place where a reply has its status.
    constexpr std::uint8_t reserved_and_status[10] = {};
    buffer.putUShort(CPCA2_HEADER_ID);
    buffer.putc(protocol_version);
    buffer.putc(flags);
    buffer.putUShort(opcode);
    buffer.putUShort(++cpca_packetnum);
    buffer.putUShort(parameter_length);
    buffer.append(reserved_and_status, sizeof reserved_and_status);
}

void appendCPCA2Packet(KXMEMBUF& buffer, unsigned opcode, BYTES parameters, unsigned flags)
{
    appendCPCA2Command(buffer, opcode, parameters.size(), flags);
    buffer.append(parameters.data(), parameters.size());
}

void appendCPCA2Packet(KXMEMBUF& buffer, unsigned opcode, std::initializer_list<std::uint8_t> parameters,
                       unsigned flags)
{
    // The conversion to BYTES selects the overload above; passing the list itself would call this
    // function again without end.
    appendCPCA2Packet(buffer, opcode, BYTES(parameters), flags);
}

void appendCPCA2Method(KXMEMBUF& buffer, unsigned object, unsigned method, BYTES arguments, unsigned flags)
{
    // The 6 counts the object's four bytes and the method's two, which precede the arguments.
    appendCPCA2Command(buffer, CPCA2_EXECUTE_METHOD, 6 + arguments.size(), flags);
    buffer.putULong(object);
    buffer.putUShort(method);
    buffer.append(arguments.data(), arguments.size());
}

void canonSendRawData(KXMEMBUF& destination, KXMEMBUF& source, unsigned flags)
{
    const unsigned more = flags & CPCA2_MORE_FOLLOWS;
    // With more to follow, the loop stops as soon as less than a full packet is left; otherwise it
    // runs until the source is empty. From 100000 bytes the first case makes one packet of 65534
    // and keeps 34466, and the second makes two packets. An empty source makes none.
    while (source.readSize() >= (more ? largest_raw_data : 1)) {
        const std::size_t size = std::min(source.readSize(), largest_raw_data);
        // The extra 1 is for the leading byte written next, so a full packet has the parameter
        // length 65535.
        appendCPCA2Command(destination, CPCA2_RAW_DATA, size + 1, more);
        destination.putc(0x01);
        destination.append(source.readPtr(), size);
        source.advance(size);
    }
    source.shiftLeft();
}

void canonDoGeneralPurposeData(KXMEMBUF& buffer, BYTES data)
{
    // The block begins with an escape sequence that holds the size in decimal: five bytes of data
    // follow ESC $b5W.
    buffer.printf("\33$b%zuW", data.size());
    buffer.append(data.data(), data.size());
}

CPCA2HEADER readCPCA2Header(BYTES bytes)
{
    // The offsets mirror appendCPCA2Command. The version at 2 and the opcode at 4 are not read.
    return {.id = numberAt(bytes, 0, 2),
            .flags = bytes[3],
            .packet_number = numberAt(bytes, 6, 2),
            .parameter_length = numberAt(bytes, 8, 2),
            .status = numberAt(bytes, 18, 2)};
}

std::optional<CPCA2HEADER> decodeCPCA2Reply(KXMEMBUF& buffer)
{
    // This must come first, because readCPCA2Header reads up to byte 19 without checking.
    if (buffer.readSize() < CPCA2_HEADER_SIZE) {
        KXLOG(LOG_LEVEL_ERROR, "Packet size of %d bytes is too small", int(buffer.readSize()));
        return std::nullopt;
    }
    const CPCA2HEADER header = readCPCA2Header(unreadBytes(buffer));
    // From here on the header is consumed even if a later check fails, so the same packet can't be
    // decoded a second time.
    buffer.advance(CPCA2_HEADER_SIZE);
    if (header.id != CPCA2_HEADER_ID) {
        KXLOG(LOG_LEVEL_ERROR, "Bad headerid of %x received", header.id);
        return std::nullopt;
    }
    // Bytes beyond the stated length are accepted and remain in the buffer.
    if (buffer.readSize() < header.parameter_length) {
        KXLOG(LOG_LEVEL_ERROR, "Packet size of %d bytes is too small for required paramlen of %d",
              int(buffer.readSize()), header.parameter_length);
        return std::nullopt;
    }
    if (header.status != CPCA2_SUCCESS) {
        // Written in hexadecimal, so status 27 of the table above appears as 1b.
        KXLOG(LOG_LEVEL_ERROR, "Bad status %x received", header.status);
        return std::nullopt;
    }
    return header;
}

void canonPrintReplyStatuscodeErrorMessage(unsigned status)
{
    // Neither 0 nor success is logged.
    if (status <= CPCA2_SUCCESS) return;
    const auto known = std::ranges::find_if(failure_texts, [&](const auto& row) { return row.first == status; });
    if (known != std::end(failure_texts)) KXLOG(LOG_LEVEL_ERROR, "%s", known->second);
    else KXLOG(LOG_LEVEL_ERROR, "Command failed with unknown statuscode %08x", status);
}

}  // namespace canon
