#pragma once
// What the drivers of OKI, Mimaki and the flatbed printers share: their inks as planes of the lines that they get.

#include "plugins/drivers/common/options.h"

#include "kxlib/plugins/output_driver.h"

#include <span>
#include <vector>

namespace other {

// The choices of a PLATEGENERATION.
inline constexpr auto& plateGenerations = texts<"Fill", "Automatic (clear media)", "Automatic (opaque media)", "None">;

// The plane of each ink in the page's lines. Empty after logging: the paper profile lacks an ink, or its bands don't
// all have these bits.
std::vector<unsigned> findPlanes(const OutputDriverObject& object, std::span<const BANDTYPE> inks, unsigned bits);

}  // namespace other
