#pragma once
// The rows that an HP printer takes. Its kit describes them by an element with "Plane" children, whose "layout" has a
// letter for each bit of a sample: CCMMYYKK is four channels of two bits. A colour space is a letter for each channel.

#include "kxlib/xml/xml.h"
#include "libs/hp_common/print_mode.h"

#include <optional>
#include <string>
#include <string_view>

namespace hp {

struct RASTERFORMAT {
    std::string channels;  // in the order in which a row holds them
    unsigned bits = 0;     // of every channel's samples: 1, 2 or a multiple of 8

    // Below 8 bits a row is filled up to whole bytes, and the printer is told that width.
    unsigned outputWidth(unsigned width) const { return bits < 8 ? (width + 7) / 8 * 8 : width; }
    std::size_t bytesPerChannel(unsigned width) const { return std::size_t{outputWidth(width)} * bits / 8; }
    std::size_t bytesPerRow(unsigned width) const { return bytesPerChannel(width) * channels.size(); }
};

// Nothing comes back for an element without planes or layouts, nor (logged) for depths that differ or are unsupported.
std::optional<RASTERFORMAT> parseRasterFormat(const XMLELEMENT& format);

// Tells whether every letter of the colour space occurs in one of the planes.
bool rasterFormatSupportsColourspace(const XMLELEMENT& format, std::string_view colourspace);

// Tells whether the element's attributes "hres" and "vres" name exactly that resolution.
bool planeResolutionMatchesRenderResolution(const XMLELEMENT& element, RESOLUTION render);

// The layout of a plane that holds the colour space with 8 bits a sample.
std::string contoneLayout(std::string_view colourspace);

}  // namespace hp
