#pragma once

#include <cstdint>
#include <string>
#include <string_view>

std::uint32_t StringHash(std::string_view text);  // stored, so it never changes; 0 for an empty text
std::string KXHex64(std::uint64_t value);         // always 16 digits
bool KXLessNoCase(const std::string& a, const std::string& b);
std::string KX_ctime(std::int64_t time);  // "2026-01-31 12:34:56", local time
void stripTrailingSpaces(std::string& text);
std::string cutText(std::string text, std::size_t bytes);  // at most so many, cut between two characters
