#pragma once

#include <string>

// Where the path's drive belongs by /etc/fstab, while nothing is mounted there. What is written to the folder in its
// place lies on another disk, and vanishes when the drive comes. Empty: it is there.
std::string KXMissingDriveOf(const std::string& path);
