#pragma once
// What tells one printer with an HTM2 module from another.

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/epson_modules/htm2/module.h"
#include "plugins/drivers/escp2/common/maintenance.h"
#include "plugins/drivers/escp2/common/printer_names.h"

#include "libs/libkx_epson/status_models.h"

#include <optional>
#include <span>

namespace htm2 {

// The places of the decoded options in SETTINGS.
enum SETTING : int {
    PAPER_TYPE,
    PRINT_MODE,
    INKS,  // the one option besides the paper type that chooses among the print modes; 0 is plain colour
    UNIDIRECTIONAL,
    CUSTOM_PAPER,
    DRYING_TIME,      // seconds
    FEED_ADJUSTMENT,  // percent
    MULTI_DUTY_FACTOR,
    OPTIMISER_RATIO,  // percent
    CUTTER_CONTROL,
    PAPER_SAVE,
    SPOT_LAYER_FIRST,
    WHITE_GENERATION,  // a PLATEGENERATION, for metallic ink too
    WHITE_PRINT_TYPE,
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
enum : int { INKS_COLOUR, INKS_WHITE, INKS_METALLIC };  // INKS of a printer with spot layers

// What the label of a print mode says.
struct PRINTMODE {
    unsigned xdpi = 0, ydpi = 0;
    const char* passes = "";
    const char* quality = nullptr;
};

// Print modes that the module numbers one after the other. A paper type offers, for a choice of inks, the modes of
// all its runs in their order.
enum MODULEPLANES { FOUR_PLANES, SIX_PLANES };  // the last two of six are the fluorescent inks
struct MODERUN {
    int paper_type = 0;
    int inks = 0;
    int first_id = 0;
    std::span<const PRINTMODE> modes = {};
    const char* channels = nullptr;  // stands before the label
    MODULEPLANES planes = FOUR_PLANES;
};

struct PRINTER_CONFIG;

// A number that the module gets once its job has started; without a value nothing is sent.
struct PARAMETER {
    EPHR_PARAM_ID id = 0;
    std::optional<int> (*value)(const PRINTER_CONFIG& config) = nullptr;
};

struct MODULEFILES {
    const char* directory = "";  // below lib/epson/plugins; it holds "cmyk" and "rgb"
    const char* cmyk_bundle = "";
    const char* rgb_bundle = nullptr;                    // only a printer with one takes RGB pages
    std::span<const char* const> settings_by_inks = {};  // empty: the usual file serves all inks
};

// For printers that make paper profiles and separations, because they have inks that print no process colour.
struct SPECIALINKS {
    bool spot_layers = false;  // white or metallic ink, by INKS; else the fluorescent inks, by the print mode
    std::span<const SERVER_COLOURSPACE> profile_colourspaces = {};
    const char* other_inks_objection = nullptr;  // to a stored profile that was made with another value of INKS
    const char* source_refusal = "Unsupported colourspace";
};

inline constexpr unsigned usual_flags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_UNUSED_10000 |
                                        OUTPUTDRIVER_NOZZLE_CHECK | OUTPUTDRIVER_16BIT | OUTPUTDRIVER_STATUS_MONITOR |
                                        OUTPUTDRIVER_DOWNLOAD_EXTRAS;
inline constexpr unsigned special_ink_flags = OUTPUTDRIVER_PAPER_PROFILE | OUTPUTDRIVER_COLOUR_SEPS;

struct MAINTENANCE {
    std::span<const escp2::PRINTERFUNCTION> functions = {};
    std::uint8_t auto_nozzle_check = 0x01;  // the printer's code for a check that it makes itself
};

struct MODEL {
    const char* name = "";
    std::span<const PRINTERNAME> printers = {};
    const char* printers_series = escp2::surecolor;
    const char* file_name = "";
    const char* version = "1.01";
    unsigned flags = usual_flags | OUTPUTDRIVER_HARDWARE_MARGINS;
    const epson::STATUSMODEL* status = nullptr;
    MODULEFILES module = {};
    const char* media_directory = nullptr;  // holds the media data that each printer has reported, by its address

    const char* options_title = nullptr;  // null: the name, then " Options"
    int options_version = 1;
    // A print mode that is made on demand follows the paper type, and such a cutter control the custom paper.
    std::span<const DRIVEROPTION> options = {};
    std::span<const MODERUN> modes = {};
    const char* before_quality = " - ";  // in the label of a print mode

    unsigned low_dpi = 360;     // pages are rendered at this resolution, or at twice as much for finer modes
    unsigned paper_unit = 360;  // parts of an inch in which the module is told the size of the paper
    std::span<const PARAMETER> parameters = {};
    bool asks_for_ink_count = false;  // the module tells how many ink densities it takes; else they are four
    bool thumbnail = false;
    SPECIALINKS special_inks = {};
    MAINTENANCE maintenance = {.functions = escp2::textilePrinterFunctions};
};

// Every paper type has print modes in plain colour, and no run belongs to a paper type that isn't offered.
constexpr bool usable(const MODEL& description)
{
    const DRIVEROPTION* const papers = optionOf(description.options, PAPER_TYPE);
    if (!description.status || !papers || !optionOf(description.options, PRINT_MODE)) return false;
    const int count = int(papers->row.choices.size());
    for (int paper = 0; paper < count; ++paper) {
        const auto isPlain = [paper](const MODERUN& run) { return run.paper_type == paper && run.inks == 0; };
        if (std::ranges::none_of(description.modes, isPlain)) return false;
    }
    return std::ranges::all_of(description.modes,
                               [count](const MODERUN& run) { return run.paper_type < count && !run.modes.empty(); });
}

extern const MODEL& model;  // of this plug-in

}  // namespace htm2
