/*
 * Asks a printer over one connection for lists and attributes and turns the replies into lines of
 * a status record. processCanonStatusReply resets the record and then works in a fixed order:
 * inks, tanks, status code, rolls, media types and identity. The readers share connection.buffer,
 * where each command's reply is found, so a reply has to be used before the next command is sent.
 * Rolls, media types and identity form a chain that ends at the first list that fails. At the end
 * the collected lines are searched for the model and the serial number.
 */
#include "plugins/drivers/canon/garo/common/status.h"

#include "libs/libkx_canon/cpca2/admin.h"
#include "libs/libkx_canon/cpca2/status.h"

#include "kxlib/output/printerstatus.h"

namespace garo {
namespace {

using namespace canon;

enum LIST : unsigned { LIST_ROLLS = 2152, LIST_CARTRIDGES = 2157, LIST_TANKS = 2205, LIST_MEDIA_TYPES = 2216 };
enum : std::uint16_t { ATTRIBUTE_MODEL = 1056, ATTRIBUTE_SERIAL_NUMBER = 1071 };
constexpr unsigned method_capacities = 16402;

// A list's reply has its number at the first of these offsets, and the count of its elements at the second.
constexpr std::size_t list_number_offset = 7, list_count_offset = 13;
constexpr std::size_t method_header_bytes = 6, attributes_header_bytes = 6;
// An element is cut to this size before addRoll or addMediaType reads it, so their offsets have to
// end within it: a roll's length ends after 14 of 18 bytes, a media type's code after 5 of 5.
constexpr std::size_t roll_bytes = 18, media_type_bytes = 5;
constexpr std::size_t longest_text = 127;
constexpr std::string_view model_label = "Printer Model : Canon ";
constexpr const char* serial_number_label = "Serial Number : ";

void addLine(PRINTERSTATUS& status, const std::string& text) { appendInfoPrinterstatus(status, 0, LINE_GENERAL, text); }

std::string millimetres(std::uint32_t tenths)
{
    // The digits are joined as text, without floating point: 9144 gives 914.40 and 5 gives 0.50.
    return std::to_string(tenths / 10) + '.' + std::to_string(tenths % 10) + '0';
}

// The reply is then read up to the count of its elements.
bool askForLevels(CPCA2INFO& connection, LIST list)
{
    return cpca2GetListElementCommand(connection, CPCA2_PRINTER_OBJECT, list, 0) == 0 &&
           connection.buffer.advance(list_count_offset) == 0;
}

void readInks(CPCA2INFO& connection, PRINTERSTATUS& status)
{
    KXMEMBUF& reply = connection.buffer;
    if (!askForLevels(connection, LIST_CARTRIDGES)) return;
    if (canonProcessInkCartridgeInfoReply(status, unreadBytes(reply)) != 0) return;
    // This reply comes in the same buffer, so the cartridges have to be processed before the
    // capacities are asked for.
    if (cpca2ExecuteMethodCommand(connection, CPCA2_PRINTER_OBJECT, method_capacities) != 0) return;
    if (reply.advance(method_header_bytes) == 0) canonProcessInkCartridgeCapacityReply(status, unreadBytes(reply));
}

void addRoll(PRINTERSTATUS& status, BYTES roll)
{
    const std::uint32_t width = numberAt(roll, 6, 4), length = numberAt(roll, 10, 4);
    // A width of 0 gives no line at all, while a length of 0 only leaves the length out of it.
    if (width == 0) return;
    if (length == 0) addLine(status, "Media Width Loaded : " + millimetres(width) + " mm");
    else addLine(status, "Media Loaded : " + millimetres(length) + " x " + millimetres(width) + " mm");
}

void addMediaType(PRINTERSTATUS& status, BYTES type)
{
    addLine(status, std::string("Media Loaded : ") + canonMediaNameFromCode(numberAt(type, 3, 2)));
}

// Hands the elements of loaded media to `add`. The result is false if the list didn't arrive whole.
bool readLoadedMedia(CPCA2INFO& connection, PRINTERSTATUS& status, LIST list, std::size_t element_bytes,
                     void (*add)(PRINTERSTATUS&, BYTES element))
{
    if (cpca2GetListElementCommand(connection, CPCA2_PRINTER_OBJECT, list, 0) != 0) return false;
    const BYTES reply = unreadBytes(connection.buffer);
    // The size comes first, as the list's number and count are read from the first 15 bytes. A
    // reply that bears another list's number is refused.
    if (reply.size() < list_count_offset + 2 || numberAt(reply, list_number_offset, 2) != list) return false;
    BYTES elements = reply.subspan(list_count_offset + 2);
    for (unsigned left = numberAt(reply, list_count_offset, 2); left > 0; --left) {
        // The count is the printer's word, so the bytes that are left are checked before each
        // element is cut off.
        if (elements.size() < element_bytes) return false;
        // Byte 1 is 0 for an element that isn't loaded. It gives no line, but is still counted and
        // stepped over.
        const bool loaded = elements[1] != 0;
        if (loaded) add(status, elements.first(element_bytes));
        elements = elements.subspan(element_bytes);
    }
    return true;
}

// Reads a length byte and a text. The result is false if the reply ends before they do.
bool readText(KXMEMBUF& reply, PRINTERSTATUS& status, const char* label)
{
    std::uint8_t length = 0;
    // The length is a single byte, so at most 255 bytes are filled and a zero remains to end the
    // text.
    char text[UINT8_MAX + 1] = {};
    if (reply.getUChar(length) != 0 || reply.getBytes(text, length) != 0) return false;
    // An empty text, or one of more than 127 bytes, gives no line. It has been read all the same,
    // so the next attribute starts at the right place.
    if (length > 0 && length <= longest_text) addLine(status, std::string(label) + text);
    return true;
}

bool readAttribute(KXMEMBUF& reply, PRINTERSTATUS& status)
{
    std::uint16_t attribute = 0, length = 0;
    if (reply.getUShort(attribute) != 0 || reply.getUShort(length) != 0 || length > reply.readSize()) return false;
    switch (attribute) {
    // Two bytes stand between the length and the model's text. The label may go as a C string
    // because the view covers a whole literal.
    case ATTRIBUTE_MODEL: return reply.advance(2) == 0 && readText(reply, status, model_label.data());
    case ATTRIBUTE_SERIAL_NUMBER: return readText(reply, status, serial_number_label);
    // An unknown attribute is stepped over by its length, so those behind it can still be read.
    default: return reply.advance(length) == 0;
    }
}

// After the header comes the number of attributes, then the attributes themselves. Reading ends
// when the number is used up or at the first one that can't be read; lines added until then stay.
void readIdentity(CPCA2INFO& connection, PRINTERSTATUS& status)
{
    KXMEMBUF& reply = connection.buffer;
    std::uint16_t left = 0;
    if (cpca2Get2Command(connection, CPCA2_DEVICE_OBJECT, {ATTRIBUTE_MODEL, ATTRIBUTE_SERIAL_NUMBER}) != 0) return;
    if (reply.advance(attributes_header_bytes) != 0 || reply.getUShort(left) != 0) return;
    while (left > 0 && readAttribute(reply, status)) --left;
}

}  // namespace

std::string processCanonStatusReply(CPCA2INFO& connection, PRINTERSTATUS& status)
{
    resetPrinterstatus(status);
    readInks(connection, status);
    if (askForLevels(connection, LIST_TANKS))
        canonProcessMaintenanceTankInfoReply(status, unreadBytes(connection.buffer));
    canonProcessStatusCodeReply(status, connection);
    // The order of the conditions matters: media types are asked for only after the rolls arrived
    // whole, and the identity only after both.
    if (readLoadedMedia(connection, status, LIST_ROLLS, roll_bytes, addRoll) &&
        readLoadedMedia(connection, status, LIST_MEDIA_TYPES, media_type_bytes, addMediaType))
        readIdentity(connection, status);
    for (const PRINTERSTATUSLINE& line : status.infos) {
        // The label takes in the maker's name, so a line that ends in Canon iPF780 gives the model
        // iPF780. The search stops at the serial number, so the model comes from a line before it.
        if (line.text.starts_with(model_label)) status.model = line.text.substr(model_label.size());
        if (line.text.starts_with(serial_number_label)) return line.text;
    }
    return "";
}

}  // namespace garo
