/*
 * Small helpers for hashing, formatting, comparing and shortening text; they share no state.
 */
#include "kxlib/system/text.h"

#include <cstdio>
#include <ctime>
#include <strings.h>

std::uint32_t StringHash(std::string_view text)
{
    if (text.empty()) return 0;
    std::uint32_t hash = 2166136261u;  // FNV-1a
    for (const char c : text) hash = (hash ^ static_cast<unsigned char>(c)) * 16777619u;
    return hash;
}

std::string KXHex64(std::uint64_t value)
{
    char text[17];
    std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(value));
    return text;
}

bool KXLessNoCase(const std::string& a, const std::string& b) { return ::strcasecmp(a.c_str(), b.c_str()) < 0; }

std::string KX_ctime(std::int64_t time)
{
    char text[32];
    std::tm local{};
    const std::time_t seconds = time;
    ::localtime_r(&seconds, &local);
    std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
    return text;
}

// With nothing but spaces the search gives npos, and npos + 1 is 0, so all of it goes.
void stripTrailingSpaces(std::string& text) { text.erase(text.find_last_not_of(' ') + 1); }

std::string cutText(std::string text, std::size_t bytes)
{
    // Steps back while the first byte cut off continues a UTF-8 character (10xxxxxx). "Süd" cut to
    // 2 bytes would split the ü, so "S" is left.
    if (text.size() <= bytes) return text;
    while (bytes > 0 && (static_cast<unsigned char>(text[bytes]) & 0xc0) == 0x80) --bytes;
    text.resize(bytes);
    return text;
}
