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
std::string defaultMatchProfile();  // path of the installation's CMYK profile

// "Name or path": a name below "lib/icc", or an absolute path, which a client must not choose.

// With the inks that the profile names. Empty after logging.
std::optional<ICCPROFILEINFO> GetICCProfileInfoFromFile(const std::string& profile);

constexpr unsigned ICC_RGB = 0x52474220, ICC_CMYK = 0x434D594B, ICC_LAB = 0x4C616220;  // signatures

// The data's signature, 0xFFFFFFFF when unreadable. What a file said is remembered by its size and time.
unsigned ICCColourspaceFromFile(const std::string& path);
unsigned ICCColourspaceMembased(std::span<const std::uint8_t> profile);

// Name or path; 0 and false for a bad one. Multicolour: more than 4 channels, or a space of so many inks.
unsigned numChannelsICCProfile(const std::string& profile);
bool isMulticolourICCProfile(const std::string& profile);

// 0: none of GRAY, RGB, Lab, CMYK, MCHn and nCLR. The way back gives nCLR, 0xFFFFFFFF outside 1 to 16.
unsigned numActualsChannelsFromIccColourspace(unsigned signature);
unsigned nclrSignature(unsigned channels);

// May the profile describe a document of that space?
bool ICCProfileCompatibleWithColourspaceMembased(std::span<const std::uint8_t> profile, SERVER_COLOURSPACE);

// Empty when it is no profile.
std::optional<std::array<std::uint8_t, 128>> ICCReadHeaderFromProfileMembased(std::span<const std::uint8_t> profile);
std::string iccDescription(std::span<const std::uint8_t> profile);

// Path of a new, exclusively made file, which the caller removes; empty on failure.
std::string ICCSaveScractchFileProfileMembased(std::span<const std::uint8_t> profile);

// A document's profile as a file, for as long as somebody may still open it.
class SCRATCHPROFILE {
public:
    explicit SCRATCHPROFILE(std::span<const std::uint8_t> profile) : path(ICCSaveScractchFileProfileMembased(profile))
    {
    }
    SCRATCHPROFILE(const SCRATCHPROFILE&) = delete;
    ~SCRATCHPROFILE();
    const std::string path;  // empty: it could not be written
};
