/*
 * Plays the printer's side of a conversation in tests. usualAnswers gives a map from question to
 * reply parameters, which a test may change or thin out before it hands the map to answerTo. That
 * takes one request with its 20-byte header and returns the whole reply, or an empty string if the
 * request wants none. Nothing is kept between calls.
 */
#pragma once
// What a scripted iPF printer answers on its administration port.

#include "libs/libkx_canon/testing/cpca_printer.h"

#include <map>

namespace canon::fixture {

constexpr unsigned administration_port = 47545;
// CAPACITIES and IDENTITY count on from MEDIA_TYPES, to 2217 and 2218. They serve as keys of the
// map: answerTo knows these two questions by their operation and parameters.
enum QUESTION : unsigned { ROLLS = 2152, CARTRIDGES = 2157, TANKS = 2205, MEDIA_TYPES = 2216, CAPACITIES, IDENTITY };
using ANSWERS = std::map<unsigned, std::string>;  // the parameters of the replies; other questions are refused

inline std::string listOf(unsigned list, unsigned count, const std::string& elements)
{
    return std::string(7, 0) + bigEndian(list, 2) + std::string(4, 0) + bigEndian(count, 2) + elements;
}

inline std::string roll(bool loaded, unsigned width, unsigned length)
{
    return bigEndian(loaded, 2) + std::string(4, 0) + bigEndian(width, 4) + bigEndian(length, 4) + std::string(4, 0);
}

inline ANSWERS usualAnswers()
{
    // Of the four rolls just the first is loaded and has both a width and a length.
    return {
        {CARTRIDGES, listOf(CARTRIDGES, 2, hex("07 28 00  15 00 00"))},
        {CAPACITIES, std::string(6, 0) + hex("01  07 01 2C")},
        {TANKS, listOf(TANKS, 1, hex("00 3C 00"))},
        {ROLLS,
         listOf(ROLLS, 4, roll(true, 9144, 500000) + roll(false, 1, 1) + roll(true, 0, 7) + roll(true, 6096, 0))},
        {MEDIA_TYPES, listOf(MEDIA_TYPES, 2, hex("00 00 00 00 44  00 01 00 EE EE"))},
        {IDENTITY, std::string(6, 0) + hex("00 04  00 01 00 02 04 20  04 20 00 83 00 00 80") + std::string(128, 'x') +
                       hex("04 20 00 09 00 00 06") + "iPF785" + hex("04 2F 00 04 03") + "A%s"},
    };
}

// The printer sleeps.
inline std::string answerTo(const std::string& request, const ANSWERS& answers)
{
    constexpr char wants_answer = 0x04, echo = 1, execute_method = 29, get_attributes = 102;
    const std::string parameters = request.substr(20);
    if (!(request.at(3) & wants_answer)) return "";
    if (request[5] == echo) return cpcaReply(parameters);
    if (parameters == printer_status_question) return printerStatusReply(5, 2);
    for (const auto& [question, answer] : answers) {
        // A list is asked for by its number in the upper half of four bytes: a request for ROLLS,
        // 2152, ends with 02 59 08 68 00 00.
        const bool asked =
            request[5] == execute_method   ? question == CAPACITIES && parameters == hex("00 00 02 59 40 12")
            : request[5] == get_attributes ? question == IDENTITY && parameters.ends_with(hex("65 00 02 04 20 04 2F"))
                                           : parameters.ends_with(hex("02 59") + bigEndian(question << 16, 4));
        if (asked) return cpcaReply(answer);
    }
    return cpcaReply("", 2);
}

}  // namespace canon::fixture
