#pragma once
// The description of a driver over HP's raster library. The library knows papers, print modes and margins, so a
// description has only names, colours and the kind of print modes.

#include "plugins/drivers/common/paper_profile.h"

#include "kxlib/plugins/plugin_info.h"
#include "libs/libkx_hp/printer.h"

#include <algorithm>
#include <span>

namespace hpraster {

struct PRINTERMODEL {
    const char* name;
    const char* library_name = name;
    bool unilib = true;  // where the driver fetches media at all, it does for this model
};

// An ink that the server separates into.
struct INK {
    char letter;  // of the library's channel
    BANDTYPE band;
    INKUSE use;
};

constexpr unsigned WITHOUT_PROFILES = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_UNUSED_10000 |
                                      OUTPUTDRIVER_STATUS_MONITOR | OUTPUTDRIVER_HARDWARE_MARGINS;
constexpr unsigned PRINTER_SCREENS = WITHOUT_PROFILES | OUTPUTDRIVER_PAPER_PROFILE;
constexpr unsigned SERVER_SCREENS = PRINTER_SCREENS | OUTPUTDRIVER_SCREENED;
constexpr unsigned SERVER_SEPARATES = SERVER_SCREENS | OUTPUTDRIVER_COLOUR_SEPS | OUTPUTDRIVER_NCOLOUR_SEPS;

constexpr MODEUSE HALFTONE_MODES{HPRASTERLIB_PRINTMODETYPE::HALFTONE};
constexpr MODEUSE STANDARD_MODES{HPRASTERLIB_PRINTMODETYPE::STANDARD};
constexpr MODEUSE SQUARE_CONTONE_MODES{HPRASTERLIB_PRINTMODETYPE::CONTONE, RENDERRESOLUTION::SMALLER};
constexpr MODEUSE LATEX_MODES{HPRASTERLIB_PRINTMODETYPE::CONTONE, RENDERRESOLUTION::SMALLER, true};

// spaces<CS_RGB, CS_CMYK> is a list of colour spaces, written where it is used.
template <SERVER_COLOURSPACE... List> constexpr SERVER_COLOURSPACE spaces[] = {List...};

struct MODEL {
    const char* name = "";
    const char* file_name = "";
    const char* version = "1.01";
    unsigned flags = PRINTER_SCREENS;
    int options_version = 1;

    std::span<const PRINTERMODEL> models;  // with more than one, "Printer model" is an option
    int default_model = 0;

    std::span<const SERVER_COLOURSPACE> colourspaces;       // that users are offered
    std::span<const SERVER_COLOURSPACE> page_colourspaces;  // that it prints
    std::span<const INK> inks = {};  // in the order of the planes; without them, pages come in their own colours

    MODEUSE modes = STANDARD_MODES;
    bool mode_selection = false;  // the option "Printmode selection" chooses between standard and contone modes
    bool unilib = false;          // the status monitor fetches the printer's media
    bool calibrates = false;      // it has the printer function for that
};

constexpr bool usable(const MODEL& model)
{
    const bool screened = model.flags & OUTPUTDRIVER_SCREENED, separated = model.flags & OUTPUTDRIVER_COLOUR_SEPS;
    const auto is_printed = [&](SERVER_COLOURSPACE offered) {
        return std::ranges::count(model.page_colourspaces, offered) == 1;
    };
    return std::size_t(model.default_model) < model.models.size() && separated == !model.inks.empty() &&
           screened == (model.modes.type == HPRASTERLIB_PRINTMODETYPE::HALFTONE) &&
           std::ranges::all_of(model.colourspaces, is_printed);
}

extern const MODEL& model;  // of this plug-in

}  // namespace hpraster
