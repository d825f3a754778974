/*
 * Splits a written address at its last colon and keeps the default port when no valid one follows.
 */
#include "kxlib/net/raw_address.h"

#include <algorithm>
#include <charconv>
#include <string_view>

RAWADDRESS parseRawAddress(const std::string& written)
{
    constexpr std::string_view scheme = "socket://";
    std::string text = written;
    if (text.starts_with(scheme)) {
        text.erase(0, scheme.size());
        text.resize(std::min(text.size(), text.find('/')));
    }
    RAWADDRESS address{text};
    std::size_t colon = text.rfind(':');
    const bool brackets = !text.empty() && text.front() == '[' && text.find(']') != text.npos;
    if (brackets) {
        address.host = text.substr(1, text.find(']') - 1);
        // In "[::1]" the last colon belongs to the address, so no port is given.
        if (colon < text.find(']')) colon = text.npos;
    } else if (colon != text.npos && text.find(':') != colon) {
        return address;
    }
    if (colon == text.npos) return address;
    unsigned port = 0;
    const auto [end, error] = std::from_chars(text.data() + colon + 1, text.data() + text.size(), port);
    // The number must reach the end of the text. For "host:80x" or "host:70000" the whole text
    // stays the host, with port 9100.
    if (error == std::errc() && end == text.data() + text.size() && port >= 1 && port <= 65535) {
        address.port = port;
        if (!brackets) address.host = text.substr(0, colon);
    }
    return address;
}
