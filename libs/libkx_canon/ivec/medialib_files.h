#pragma once
// What the media library's source files share.

#include <string>

namespace canon {

constexpr const char* MEDIA_DIRECTORY = "lib/media/canon";

// Writes a file whole or not at all, and makes its directory. 0 or -1.
int replaceFile(const std::string& path, const std::string& content);

}  // namespace canon
