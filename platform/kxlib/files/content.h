#pragma once
// Files that are read or written as a whole.

#include <optional>
#include <string>
#include <string_view>

// Nothing, after logging, if the file can't be read.
std::optional<std::string> KXReadFile(const std::string& path);

// Writes the file whole or not at all, and makes its directory. The result is 0 or, after logging, -1.
int KXReplaceFile(const std::string& path, std::string_view content);
