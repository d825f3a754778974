/*
 * Builds requests from the inside out, attributes first, then the IPP message, then the HTTP head
 * around it, and reduces an answer to one number.
 */
#pragma once
// IPP requests as a test wants them, to be said with TALK.

#include "tests/support/talk.h"

#include <cstdint>
#include <string>

inline std::string ippAttribute(char tag, const std::string& name, const std::string& value)
{
    const auto sized = [](const std::string& text) {
        // The length goes first in two bytes, the high one before the low: 300 letters give 1 and
        // 44. More than 65535 don't fit.
        return std::string{static_cast<char>(text.size() >> 8), static_cast<char>(text.size())} + text;
    };
    return tag + sized(name) + sized(value);
}

inline std::string ippRequest(char operation, const std::string& attributes)
{
    using namespace std::string_literals;
    // The s suffix keeps the zero bytes, at which a plain literal would end. Charset and language
    // must be the first attributes, in this order; '\3' closes them, and document data may follow.
    return "\1\1\0"s + operation + "\0\0\0\7\1"s + ippAttribute(0x47, "attributes-charset", "utf-8") +
           ippAttribute(0x48, "attributes-natural-language", "en") + attributes + '\3';
}

inline std::string printJob(const std::string& queue, const std::string& more = {})
{
    return ippRequest(2, ippAttribute(0x45, "printer-uri", "ipp://a/printers/" + queue) + more);
}

inline std::string postHead(const std::string& path, std::uint64_t length, const std::string& type = "application/ipp")
{
    return "POST " + path + " HTTP/1.1\r\nContent-Type: " + type + "\r\nContent-Length: " + std::to_string(length) +
           "\r\n\r\n";
}

inline std::string post(const std::string& path, const std::string& body) { return postHead(path, body.size()) + body; }

enum : int { NO_ANSWER = -1, REFUSED = -400, NOT_FOUND = -404 };
inline int ippStatus(const std::string& answer)
{
    if (answer.starts_with("HTTP/1.1 404")) return NOT_FOUND;
    if (!answer.starts_with("HTTP/1.1 200")) return answer.starts_with("HTTP/1.1 400") ? REFUSED : NO_ANSWER;
    // The status is in bytes 2 and 3 of the body: 4 and 0 give 1024, that is 0x0400. at() throws
    // if the body is shorter.
    return TALK::bodyOf(answer).at(2) << 8 | TALK::bodyOf(answer).at(3);
}
