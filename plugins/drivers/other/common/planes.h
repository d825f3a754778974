#pragma once
// What the drivers of OKI, Mimaki and the flatbed printers share: their inks as bands of a paper profile, and as planes
// of the lines that they get.

#include "plugins/drivers/common/options.h"

#include "kxlib/plugins/output_driver.h"

#include <span>
#include <string>
#include <vector>

namespace other {

// The choices of a PLATEGENERATION.
inline constexpr auto& plateGenerations = texts<"Fill", "Automatic (clear media)", "Automatic (opaque media)", "None">;

// A band for each ink. White and clear ink are kept from the ink limiter.
PAPERPROFILE profileOfInks(std::span<const BANDTYPE> inks, unsigned bits);

// Whether the page is in one of these colour spaces or in separated plates; if not, that is logged.
bool acceptsPage(const OutputDriverObject& object, std::span<const SERVER_COLOURSPACE> colourspaces);

// The plane of each ink in the page's lines. Empty after logging: the paper profile lacks an ink, or its bands don't
// all have these bits.
std::vector<unsigned> findPlanes(const OutputDriverObject& object, std::span<const BANDTYPE> inks, unsigned bits);

void putLittleEndian(std::string& stream, std::uint32_t value, unsigned bytes);

}  // namespace other
