#pragma once
// From the system's source, so ids cannot be guessed.

#include <cstdint>
#include <string>

std::uint32_t KX_random32();
std::uint64_t KX_random64();
double KX_randomDoubleInRange(double low, double high);
std::string KX_UUIDgen();
