#pragma once

#include <string>

// Tells whether the file's colours are those of sRGB, whatever its name. One that can't be read isn't, after logging.
bool isSrgbProfile(const std::string& path);
