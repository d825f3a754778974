#pragma once

#include "kxlib/colour/colours.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

std::uint32_t StringHash(std::string_view text);          // stored, so it never changes; 0 for an empty text
std::string KXHex64(std::uint64_t value);                 // always 16 digits
bool KXLessNoCase(const std::string& a, const std::string& b);
std::string KX_ctime(std::int64_t time);                  // local time
void stripTrailingSpaces(std::string& text);
