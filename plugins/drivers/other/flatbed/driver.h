#pragma once

#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/common/options.h"
#include "plugins/drivers/other/flatbed/model.h"

namespace flatbed {

inline constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_CMYKNCOLOUR, CS_NCOLOUR};

struct PRINTER_CONFIG {
    int ink_type = 0;  // as stored: it may be none of the model's
    PLATEGENERATION white_generation = PLATE_FILL, varnish_generation = PLATE_FOR_CLEAR_MEDIA;
    unsigned bits_per_pixel = 2;

    bool hasKnownInkType() const { return std::size_t(ink_type) < model.ink_types.size(); }
    const INKTYPE& inks() const { return model.ink_types[hasKnownInkType() ? std::size_t(ink_type) : 0]; }
    bool has(FURTHERINKS further) const { return inks().further_inks & further; }
};
PRINTER_CONFIG decodeConfig(const USEROPTIONS& options);

// The inks that follow the process and light inks, in the paper profile as in the print file.
void appendExtraInks(std::vector<BANDTYPE>& inks, const PRINTER_CONFIG& config);

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);

}  // namespace flatbed
