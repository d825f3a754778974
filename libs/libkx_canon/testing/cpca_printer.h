/*
 * Puts together the replies of a CPCA2 printer as strings of raw bytes. The builders rest on one
 * another: hex and bigEndian give the pieces, cpcaReply puts the 20-byte header before the
 * parameters, and printerStatusReply fills in those of a status.
 */
#pragma once
// The bytes of CPCA2, for scripted printers.

#include <sstream>
#include <string>

namespace canon::fixture {

// "01 EC" gives two bytes.
inline std::string hex(const std::string& text)
{
    std::string bytes;
    std::istringstream words(text);
    // A single digit is a byte too, so "0" equals "00".
    for (unsigned byte; words >> std::hex >> byte;) bytes += char(byte);
    return bytes;
}

inline std::string bigEndian(unsigned value, int size)
{
    std::string bytes;
    while (size-- > 0) bytes += char(value >> 8 * size);
    return bytes;
}

inline std::string cpcaReply(const std::string& parameters, unsigned status = 1, unsigned flags = 0)
{
    return hex("CD CA 10") + char(flags) + hex("00 00 00 00") + bigEndian(parameters.size(), 2) + std::string(8, 0) +
           bigEndian(status, 2) + parameters;
}

inline const std::string printer_status_question = hex("01 EC 00 00 00 01 00 00 02 59 00 01 01 1A");

inline std::string printerStatusReply(char state, char substate, char reason = '%', unsigned code1 = 0,
                                      unsigned code2 = 0)
{
    // The state lies at offset 12, the reason at 13 and the substate at 23.
    return cpcaReply(std::string(12, 0) + state + reason + '\0' + bigEndian(code1, 4) + bigEndian(code2, 4) + substate +
                     hex("00 00"));
}

}  // namespace canon::fixture
