/*
 * Builds the packets that open, describe and close a job, and appends them to the caller's buffer
 * in the order in which they are to be read. Parameters are first gathered in a local buffer,
 * because a packet's header carries their length and comes before them. A whole job needs the
 * calls in nesting order: job start, document start, paper, the print data, then job end. No state
 * is kept here between calls, so nothing checks that order.
 */
#include "libs/libkx_canon/cpca2/job.h"

#include "kxlib/output/page_data.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

namespace canon {

namespace {

constexpr std::size_t longest_text = 32;
// The 16-bit type matches putUShort, which writes these numbers at the head of a parameter block.
enum : std::uint16_t { ATTRIBUTE_APPLICATION = 0x0006, ATTRIBUTE_TIME = 0x0009, ATTRIBUTE_PAPER = 0x07ED };
constexpr unsigned method_application_key = 0x4011;

void put(KXMEMBUF& buffer, std::initializer_list<std::uint8_t> bytes) { buffer.append(bytes.begin(), bytes.size()); }

void appendDescription(KXMEMBUF& buffer, const CPCA2JOBSTART& job)
{
    KXMEMBUF name, parameters;
    appendCPCA2Text(name, job.name);
    // This count must agree with the attributes appended below; the fourth is the one that line
    // `if (job.printer_screens)` adds at the end.
    parameters.putUShort(job.printer_screens ? 4 : 3);  // the number of attributes
    put(parameters, {0x00, 0xF0, 0x00, 0x01});
    parameters.putc(job.store ? 2 : 1);
    put(parameters, {0x01, 0x30, 0x00, 0x0D, 0x03, 0x00, 0x01, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x04});
    // The length covers the whole text value, its three leading bytes included: the name "report"
    // gives 3 + 6 = 9.
    parameters.putUShort(name.size());
    parameters.append(name.ptr(), name.size());
    if (job.printer_screens) put(parameters, {0x00, 0x0D, 0x00, 0x01, 0x04});
    appendCPCA2Packet(buffer, CPCA2_JOB_START, unreadBytes(parameters));
}

void appendTime(KXMEMBUF& buffer)
{
    const std::time_t now = std::time(nullptr);
    std::tm utc{};
    gmtime_r(&now, &utc);
    // tm_wday counts from Sunday as 0, while the packet has Monday as 1 to Sunday as 7.
    const int weekday = utc.tm_wday == 0 ? 7 : utc.tm_wday;
    KXMEMBUF parameters;
    parameters.putUShort(ATTRIBUTE_TIME);
    // The year takes the upper 12 bits and the month, from 1, the lower 4: March 2024 gives 2024 *
    // 16 + 3 = 0x7E83.
    parameters.putUShort((utc.tm_year + 1900) * 16 + utc.tm_mon + 1);
    // The day of the month sits above three bits of weekday: Friday the 15th gives 15 * 8 + 5 =
    // 125.
    parameters.putc(utc.tm_mday * 8 + weekday);
    parameters.putUShort(utc.tm_hour);
    parameters.putc(utc.tm_min);
    // Seconds go out as milliseconds. Even a leap second, 60 * 1000 = 60000, fits 16 bits.
    parameters.putUShort(utc.tm_sec * 1000);
    appendCPCA2Packet(buffer, CPCA2_SET_JOB, unreadBytes(parameters));
}

}  // namespace

void appendCPCA2Text(KXMEMBUF& parameters, std::string_view text)
{
    std::size_t length = std::min(text.size(), longest_text);
    // True while the cut would fall inside a UTF-8 character, that is, before a byte of the form
    // 10xxxxxx. If a two-byte character occupies bytes 31 and 32, the length drops from 32 to 31
    // and the character is left out whole.
    const auto continuesCharacter = [&] { return length < text.size() && (text[length] & 0xC0) == 0x80; };
    while (length > 0 && continuesCharacter()) --length;
    text = text.substr(0, length);
    put(parameters, {0x00, 0x03});
    // One byte is enough for the length, since the text was cut to at most 32 bytes.
    parameters.putc(text.size());
    parameters.puts(text);
}

void appendCPCA2JobStart(KXMEMBUF& buffer, const CPCA2JOBSTART& job)
{
    appendDescription(buffer, job);
    KXMEMBUF application;
    application.putUShort(ATTRIBUTE_APPLICATION);
    appendCPCA2Text(application, "orvane");
    appendCPCA2Packet(buffer, CPCA2_SET_JOB, unreadBytes(application));
    appendTime(buffer);
}

void appendCPCA2ApplicationKey(KXMEMBUF& buffer)
{
    KXMEMBUF key;
    // The setting is read as hexadecimal text, so "1F" is sent as 31. Text that doesn't start with
    // a hexadecimal number is sent as 0.
    key.putULong(std::strtoul(KXMakerValues().canon_application_key.c_str(), nullptr, 16));
    appendCPCA2Method(buffer, 0, method_application_key, unreadBytes(key));
}

void appendCPCA2DocumentStart(KXMEMBUF& buffer)
{
    appendCPCA2Packet(buffer, CPCA2_BINDER_START, {0, 0, 0, 0});
    appendCPCA2Packet(buffer, CPCA2_SET_BINDER, {0x07, 0xD7, 0x00, 0x01});
    appendCPCA2Packet(buffer, CPCA2_DOCUMENT_START, {0, 0, 0, 0});
}

void appendCPCA2Paper(KXMEMBUF& buffer, std::uint8_t medium, unsigned width, unsigned length, std::uint8_t last_byte)
{
    KXMEMBUF parameters;
    parameters.putUShort(ATTRIBUTE_PAPER);
    put(parameters, {medium, 0xFE, 0x00, 0x13});
    parameters.putULong(width);
    parameters.putULong(length);
    parameters.putc(last_byte);
    appendCPCA2Packet(buffer, CPCA2_SET_DOCUMENT, unreadBytes(parameters));
}

void appendCPCA2JobEnd(KXMEMBUF& buffer)
{
    // Closing runs from the inside out: document, binder, job. The two commands without parameters
    // need only a header.
    appendCPCA2Command(buffer, CPCA2_DOCUMENT_END, 0, 0);
    appendCPCA2Command(buffer, CPCA2_BINDER_END, 0, 0);
    appendCPCA2Packet(buffer, CPCA2_SET_JOB, {0x01, 0x13, 0x00, 0x00, 0x00, 0x01});
    appendCPCA2Packet(buffer, CPCA2_JOB_END, {0x00});
}

}  // namespace canon
