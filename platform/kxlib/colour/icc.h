#pragma once
// Profiles come from clients and documents: at most 16 MiB, opened before anything is taken from them.

#include "kxlib/colour/colours.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

// Path of a profile below "lib/icc". Absolute names, ".." and control characters give an empty text.
std::string iccPath(const std::string& name);

// Name or path; both colour spaces; colorants with names and L*a*b*.
std::optional<ICCPROFILEINFO> GetICCProfileInfoFromFile(const std::string& profile);

// The data's signature, 0xFFFFFFFF when unreadable.
unsigned ICCColourspaceFromFile(const std::string& path);

// Name or path; 0 and false for a bad one; multicolour: more than 4 channels, or an nCLR or MCH space. Remembered by
// file, size and time, since predicates ask.
unsigned numChannelsICCProfile(const std::string& profile);
bool isMulticolourICCProfile(const std::string& profile);

// GRAY 1, RGB and Lab 3, CMYK 4, MCHn and nCLR n up to GCLR 16, else 0; the way back, 0xFFFFFFFF outside 1 to 16.
unsigned numActualsChannelsFromIccColourspace(unsigned signature);
unsigned nclrSignature(unsigned channels);

// GRAY 0, 14; RGB 1, 18; CMYK 2, 6, 8, 9; 6CLR, MCH6 7; 7CLR 12; Lab 4; any nCLR 8, 11, 16.
bool ICCProfileCompatibleWithColourspaceMembased(std::span<const std::uint8_t> profile, SERVER_COLOURSPACE);

// Empty when it is no profile.
std::optional<std::array<std::uint8_t, 128>> ICCReadHeaderFromProfileMembased(std::span<const std::uint8_t> profile);
std::string iccDescription(std::span<const std::uint8_t> profile);

// Path of a new, exclusively made file, which the caller removes; empty on failure.
std::string ICCSaveScractchFileProfileMembased(std::span<const std::uint8_t> profile);
