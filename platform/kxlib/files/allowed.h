#pragma once
// Where the paths that stored items name may lead: drop folders, the folders of destinations, logos. Any client may
// store such an item, and the server would read and write there with its own rights.

#include <filesystem>
#include <string>

// The whole path without links, also behind those to a place that isn't there, such as a share that comes later.
std::filesystem::path resolvedPath(const std::filesystem::path& path);

// The path with its links resolved, when it is or lies in the drop directory, "prints", "lib/logos" or a directory of
// `allowed_directories`; it need not exist. Otherwise empty text, after logging `notAllowedText`.
std::string allowedPath(const std::string& path);
std::string notAllowedText(const std::string& path);  // tells the operator how to allow it
