#pragma once
// The profile that preload/light_profile.h tells of.

#include <string>

// rgb_profile: the file of the profile that RGB colours have, whose red, green and blue are meant. Those of sRGB are
// taken when there is no such file, or when it has none.
std::string makeLightProfile(const std::string& rgb_profile);
