/*
 * Turns a ticket into the packets that go before, around and after the print stream. The opening
 * ones are gathered in a single buffer, first those of the job and then the attributes of the
 * document, while the stream's writer gets a block length and a function that makes headers. All
 * of them pass through forPrintFile, which rewrites the packet numbers in the finished bytes, so
 * the helpers that append packets needn't care about numbering. Flags of the global model decide
 * which optional packets are present.
 */
#include "plugins/drivers/canon/garo/common/job_packets.h"

#include "libs/libkx_canon/cpca2/job.h"

namespace garo {
namespace {

using namespace canon;

// With the byte that dataPacketHeader adds, a full packet states a length of 65535, the largest
// 16-bit number.
constexpr std::size_t packet_data_bytes = 65534;

// The meaning of the first two isn't known; their values never change.
enum ATTRIBUTE : std::uint16_t {
    ATTRIBUTE_002E = 0x002E,
    ATTRIBUTE_07D7 = 0x07D7,
    ATTRIBUTE_PAPER = 0x07ED,
    ATTRIBUTE_QUALITY = 0x07FA,
    ATTRIBUTE_NAME = 0x085C,
    ATTRIBUTE_SOURCE = 0x086E,
    ATTRIBUTE_MEDIUM = 0x08A6,
    ATTRIBUTE_CUT = 0x08A9,
    ATTRIBUTE_PRIORITY = 0x0927,
    ATTRIBUTE_DIRECTION = 0x0933,
    ATTRIBUTE_BORDERLESS = 0x0969,
    ATTRIBUTE_ROLL_WIDTH = 0x096A,
};
constexpr unsigned method_special_quality = 0x4014, method_after_quality = 0x400B;
constexpr std::uint8_t priority_codes[] = {2, 3, 1};  // for each PRIORITY

// All packets of a print file have the number 1. The last one may lack its parameters.
std::string forPrintFile(const KXMEMBUF& packets)
{
    // The number takes two bytes of each header, the high one first.
    constexpr std::size_t number_offset = 6;
    const BYTES bytes = unreadBytes(packets);
    std::string numbered(bytes.begin(), bytes.end());
    // Each step covers a header and the length that it states. A lone data header states bytes
    // that aren't in the buffer, so the step goes past the end and the loop stops.
    for (std::size_t start = 0; start < bytes.size();
         start += CPCA2_HEADER_SIZE + readCPCA2Header(bytes.subspan(start)).parameter_length) {
        numbered[start + number_offset] = 0;
        numbered[start + number_offset + 1] = 1;
    }
    return numbered;
}

void setDocument(KXMEMBUF& packets, ATTRIBUTE attribute, BYTES value)
{
    // The stated length includes the attribute's own two bytes: a value of three bytes gives 5.
    appendCPCA2Command(packets, CPCA2_SET_DOCUMENT, sizeof attribute + value.size(), 0);
    packets.putUShort(attribute);
    packets.append(value.data(), value.size());
}

// Each number is one byte.
void setDocument(KXMEMBUF& packets, ATTRIBUTE attribute, std::initializer_list<int> value)
{
    setDocument(packets, attribute, std::vector<std::uint8_t>(value.begin(), value.end()));
}

void appendJob(KXMEMBUF& packets, const TICKET& ticket)
{
    appendCPCA2JobStart(packets, {.name = ticket.job_name,
                                  .store = ticket.settings[PRINT_AND_STORE] != 0,
                                  .printer_screens = !model.rip_screens});
    if (model.sets_job_kind) appendCPCA2Packet(packets, CPCA2_SET_JOB, {0x00, 0x0D, 0x04});
    appendCPCA2Packet(packets, CPCA2_SET_JOB, {0x07, 0xD7, 0x00, 0x01});
    appendCPCA2ApplicationKey(packets);
}

void appendPaper(KXMEMBUF& packets, const TICKET& ticket)
{
    const PRINTMODE& mode = ticket.mode;
    setDocument(packets, ATTRIBUTE_SOURCE, {0x01, ticket.settings[PAPER_SOURCE], 0x00, 0x00});
    // The second form carries the media class but none of the ticket's lengths, which then reach
    // the printer through PJL alone.
    if (model.announces_paper_size)
        appendCPCA2Paper(packets, mode.media_class, ticket.paper.width, ticket.paper.length,
                         model.usesLibrary() ? 0x01 : 0x03);
    else setDocument(packets, ATTRIBUTE_PAPER, {mode.media_class, 0xFE, 0xFF, 0xFE, 0, 0, 0, 0, 0, 0, 0, 0, 0x03});
    setDocument(packets, ATTRIBUTE_MEDIUM, {0x01, mode.media_flag, mode.media_code});
}

void appendDocument(KXMEMBUF& packets, const TICKET& ticket)
{
    const SETTINGS& settings = ticket.settings;
    appendCPCA2DocumentStart(packets);
    KXMEMBUF name;
    appendCPCA2Text(name, ticket.job_name);
    setDocument(packets, ATTRIBUTE_NAME, unreadBytes(name));
    setDocument(packets, ATTRIBUTE_002E, {0x7B, 0x00, 0x00});
    setDocument(packets, ATTRIBUTE_07D7, {0x00, 0x01});
    // The grades 0 to 2 are sent as 1 to 3. Economy and draft both give 1, high and highest both
    // 3; only the special quality below tells them apart.
    setDocument(packets, ATTRIBUTE_QUALITY, {int(gradeOf(settings[PRINT_QUALITY])) + 1});
    // CUT_AS_ON_PANEL is 0, which is also what a driver without this option has, so both leave the
    // cutter to the panel.
    if (settings[CUT_METHOD] != CUT_AS_ON_PANEL) setDocument(packets, ATTRIBUTE_CUT, {settings[CUT_METHOD]});
    appendPaper(packets, ticket);
    setDocument(packets, ATTRIBUTE_PRIORITY, {priority_codes[ticket.mode.priority]});
    // The closing method is sent even when there is no special quality to announce.
    if (model.has_quality_methods) {
        const std::uint8_t special[] = {ticket.mode.special}, closing[] = {0x03};
        if (ticket.mode.special != SPECIAL_NONE) appendCPCA2Method(packets, 0, method_special_quality, special);
        appendCPCA2Method(packets, 0, method_after_quality, closing);
    }
    setDocument(packets, ATTRIBUTE_DIRECTION, {settings[BIDIRECTIONAL] ? 0x01 : 0x02});
    setDocument(packets, ATTRIBUTE_BORDERLESS, {settings[BORDERLESS] ? 0x02 : 0x03});
    if (settings[BORDERLESS]) {
        // A roll of 6096 is the seventh known width and goes out as 00 07; an unknown one goes out
        // as FF FF.
        const int roll = rollWidthCode(ticket.paper.width);
        setDocument(packets, ATTRIBUTE_ROLL_WIDTH, {roll >> 8, roll & 0xFF});
    }
}

std::string dataPacketHeader(std::size_t length, bool more)
{
    KXMEMBUF header;
    // The extra byte is the 0x01 put after the header. The print data itself is not in this
    // buffer.
    appendCPCA2Command(header, CPCA2_RAW_DATA, length + 1, more ? unsigned(CPCA2_MORE_FOLLOWS) : 0);
    header.putc(0x01);
    return forPrintFile(header);
}

}  // namespace

std::string openingPackets(const TICKET& ticket)
{
    KXMEMBUF packets;
    appendJob(packets, ticket);
    appendDocument(packets, ticket);
    return forPrintFile(packets);
}

FRAMING dataPackets()
{
    return {.shortest = packet_data_bytes, .longest = packet_data_bytes, .header = dataPacketHeader};
}

std::string closingPackets()
{
    KXMEMBUF packets;
    appendCPCA2JobEnd(packets);
    return forPrintFile(packets);
}

}  // namespace garo
