#pragma once
// The description of an ESC/P2 printer. A new printer is a new description; driver.h makes the plug-in of it.

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/escp2/common/maintenance.h"
#include "plugins/drivers/escp2/common/printer_names.h"
#include "plugins/drivers/escp2/common/sheet_sizes.h"

#include "libs/libkx_epson/status_models.h"

#include "kxlib/colour/colourspace.h"
#include "kxlib/plugins/plugin_info.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

namespace escp2 {

enum SETTING : int {  // what options mean to the engine
    MEDIA,
    PRINT_MODE,
    PAPER_SOURCE,
    BORDERLESS,
    SHEET_SIZE,
    UNITS,
    USER_WIDTH,
    USER_HEIGHT,
    BOTTOM_MARGIN,
    OUTPUT_METHOD,
    CUTTER,
    PAPER_SAVE,
    UNIDIRECTIONAL,
    OVERPRINT,
    DRYING_TIME,
    PASS_DRYING_TIME,
    BLACK_INK,
    INK_SET,
    LIGHT_INKS,
    LIGHT_LIGHT_BLACK,
    SEPARATE_LIGHT_INKS,
    FINE_MICROWEAVE,
    FEED_ADJUSTMENT,
    SUCTION,
    PLATEN_GAP,
    ROLL_TENSION,
    THICKNESS,
    CUSTOM_THICKNESS,
    SKIP_ALWAYS,
    SKIP_CHARTS,  // the head of the page stays empty
    INLINE_LABEL,
    ILLUMINATION,
    MEASURING_DRYING_TIME,  // for the printer's own instrument
    PRINTER_MODEL,
    PAPER_TYPE,  // of printers without a media table
    CUSTOM_PAPER,
    BASE_FEED_ADJUSTMENT,  // FEED_ADJUSTMENT is an offset to it
    FEED_TO_CUT,
    CARRIAGE_RETURN,
    POST_HEATER,
    DRYER,
    BANNER_MODE,
    VERTICAL_LINES,
    SPECIAL_INK,
    PRINT_ORDER,
    PLATE_GENERATION,  // a PLATEGENERATION, for the special ink
    NCOLOUR_PAGE,      // no option: 1 for a page with more colours than CMYK
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
enum : int { PHOTO_BLACK, MATTE_BLACK };  // BLACK_INK

// Some printers are told that a mode is one of these.
enum MODEKIND : std::uint8_t { USUAL_MODE, FINE_MODE, PROOFING_MODE };
struct PRINTMODE {
    unsigned x_dpi = 0, y_dpi = 0;
    unsigned bits = 1;                                 // a pixel of an ink
    unsigned levels = 0;                               // tone levels of an ink; 0: all that the bits give
    double coverage = 100;                             // percent of an ink
    std::uint8_t dot_size = 0, weave = 0;              // the printer's codes
    std::uint8_t sheet_weave = 0;                      // the code on sheets, where they have one of their own
    const char *quality = nullptr, *detail = nullptr;  // names
    MODEKIND kind = USUAL_MODE;
    std::uint8_t fine_weave = 0;  // the code for the option FINE_MICROWEAVE
    unsigned passes = 0;          // where the mode's name tells them
};
// A table of print modes for the pages whose settings have these values. The first table that fits counts.
struct MODETABLE {
    struct CONDITION {
        std::optional<SETTING> setting = {};
        int value = 0;
    };
    std::span<const PRINTMODE> modes = {};
    CONDITION first = {}, second = {};
};
struct MEDIUM {
    const char* name = "";
    std::uint8_t id = 0;
    std::uint16_t thickness = 0;  // in the printer's unit
    std::span<const PRINTMODE> modes = {};
};

struct INK {  // rows in plane order; the first that fits a band type and the options counts
    BANDTYPE band = BAND_UNKNOWN;
    INKUSE use = EVERY_PAGE;
    std::array<std::uint8_t, 3> colour_ids{};  // of the printer's planes; one band may drive a light and a dark ink
    const char* name = "";                     // in the paper profile
    bool (*when)(const SETTINGS&) = nullptr;
    unsigned planes = 1;
    std::array<double, 3> strengths{1, 1, 1};  // the tone of a solid of each, lightest first
    // A special ink is no colour: its plate comes from the page's spots, or is generated. Its rows stand last.
    bool special = false;
    bool large_dots_only = false;  // a special ink that is screened to one bit
    double coverage = 100;         // percent, of a special ink
};

struct PLACEMENT {                             // what the paper source makes of the page; inches
    double extra_width = 0, extra_height = 0;  // around the image
    double top = 0, bottom = 0;                // that the printer leaves free
    std::array<double, 4> hardware_margins{};  // left, top, right, bottom
    bool sheet = false;                        // the sheet size counts
    bool borderless = false;                   // the image reaches beyond the sides
};

// Of printers with an option "borderless": the same margin all around, and another one at the foot of a sheet.
constexpr PLACEMENT placeImage(bool roll, bool borderless, double margin, double sheet_bottom)
{
    const double bottom = roll ? margin : sheet_bottom;
    if (roll && borderless) return {.hardware_margins = {-margin, 0, -margin, 0}, .borderless = true};
    if (borderless) return {0, 2 * margin, margin, bottom, {-margin, margin, -margin, bottom}, true, true};
    return {2 * margin, 2 * margin, margin, bottom, {margin, margin, margin, bottom}, !roll};
}

struct PAGE {  // what the commands before and after the image are made from
    const PRINTMODE& mode;
    const MEDIUM& media;
    SETTINGS settings;
    PLACEMENT placement;
    unsigned x_dpi = 0, y_dpi = 0;
    unsigned width = 0, length = 0;  // pixels, with the margins
    unsigned skipped = 0;            // lines at the head
    std::uint8_t sheet_code = OWN_SIZE;
    bool measured = false;  // the printer measures the chart on it while printing
    std::string job_name;
};

struct FIELD {  // of a command: a constant, a setting or a value of the page; little-endian
    using VALUE = std::uint32_t (*)(const PAGE&);
    constexpr FIELD() = default;
    constexpr FIELD(int byte) : constant(std::uint32_t(byte)) {}
    constexpr FIELD(SETTING from) : setting(from) {}
    constexpr FIELD(VALUE from) : value(from) {}
    std::uint32_t constant = 0;
    std::optional<SETTING> setting = {};
    VALUE value = nullptr;
    unsigned bytes = 1;
};
constexpr FIELD word(FIELD field)
{
    field.bytes = 2;
    return field;
}
constexpr FIELD dword(FIELD field)
{
    field.bytes = 4;
    return field;
}

// One command: its name, the length and the fields, or a text. "SN" is a record of the remote mode, "(G" is ESC ( G;
// without a name the fields stand alone. Or several commands that many printers share.
struct COMMAND {
    using TEXT = std::string(const PAGE&);
    using CONDITION = bool (*)(const PAGE&);
    constexpr COMMAND(const char* command, std::initializer_list<FIELD> list, CONDITION condition = nullptr)
        : name(command), count(list.size()), when(condition)
    {
        std::copy(list.begin(), list.end(), fields.begin());
    }
    // A reference, since {0} could also mean a null pointer.
    constexpr COMMAND(const char* command, TEXT& from, CONDITION condition = nullptr)
        : name(command), text(from), when(condition)
    {
    }
    constexpr COMMAND(std::span<const COMMAND> commands) : group(commands) {}
    const char* name = "";
    std::array<FIELD, 7> fields{};
    std::size_t count = 0;
    TEXT* text = nullptr;
    CONDITION when = nullptr;
    std::span<const COMMAND> group = {};
};

struct PROFILEOPTION {  // a stored paper profile must have been made with the same
    SETTING setting;
    const char* objection;
    bool (*when)(const SETTINGS&) = nullptr;
};
inline constexpr PROFILEOPTION sameInkSet{
    INK_SET,
    "Error: selected paper profile's inkset setting does not match meias's. Please change it in the media editor"};
inline constexpr PROFILEOPTION sameBlackInk{
    BLACK_INK,
    "Error: selected paper profile's (black_inktype) setting does not match media's. Please change it in the media editor"};

// What the photo and proof printers can do. Those with print modes among their options add OUTPUTDRIVER_RESOLUTION.
inline constexpr unsigned photoPrinterFlags =
    OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_COLOUR_SEPS | OUTPUTDRIVER_NCOLOUR_SEPS |
    OUTPUTDRIVER_PAPER_PROFILE | OUTPUTDRIVER_HARDWARE_MARGINS | OUTPUTDRIVER_NOZZLE_CHECK |
    OUTPUTDRIVER_STATUS_MONITOR | OUTPUTDRIVER_MEASURES_CHARTS | OUTPUTDRIVER_DOWNLOAD_EXTRAS |
    OUTPUTDRIVER_UNUSED_10000;

// Of bands. Both are PackBits; the second names the length of the packed rows.
enum COMPRESSION : std::uint8_t { PACKED_ROWS = 1, PACKED_ROWS_WITH_LENGTH = 5 };
// The last band of a page is filled up to 16 rows, or each of its rows is a band of its own.
enum class LASTBAND { FILLED_UP, ROW_BY_ROW };

inline constexpr SERVER_COLOURSPACE photoColourspaces[] = {CS_CMYK, CS_HEXACHROME, CS_NCOLOUR, CS_BLACK,
                                                           CS_CMYKNCOLOUR};

// The option that lists the print modes. Its default is also the mode of a stored choice that the table lacks.
struct MODEOPTION {
    const char* format = "%ux%udpi";                  // of the resolution in the mode's name
    std::string (*name)(const PRINTMODE&) = nullptr;  // else the resolution, the quality and the detail
    unsigned anchor = 0;                              // the option behind which it stands; 0: it stays where it is
    bool needs_anchor = false;                        // options without that one are refused
};

struct MODEL {
    const char* name = "";
    std::span<const PRINTERNAME> printers = {};
    const char* printers_series = surecolor;
    const char* file_name = "";  // of the plug-in
    const char* version = "";
    unsigned flags = 0;  // OUTPUTDRIVER_
    std::span<const SERVER_COLOURSPACE> colourspaces = photoColourspaces;
    unsigned announced_dpi = 0;           // a resolution that clients are told although the print mode decides
    const char* options_title = nullptr;  // else made of the name
    int options_version = 0;
    std::span<const DRIVEROPTION> options = {};
    void (*reconcile)(SETTINGS&) = nullptr;  // after decoding, for options that rule each other out
    void (*before_storing)(USERGUI&, const SETTINGS&) = nullptr;
    // The print modes are those of the medium, or come from one of the next two.
    std::span<const MEDIUM> media = {};
    std::span<const PRINTMODE> modes = {};  // without a mode option: chosen by the page set-up's resolution
    std::span<const MODETABLE> mode_tables = {};
    MODEOPTION mode_option = {};
    int (*refresh)(OPTIONEDITOR&,
                   const SETTINGS&) = nullptr;  // further options that depend on others; -1 after logging
    std::span<const SHEETSIZE> sheet_sizes = {};
    std::span<const INK> inks = {};
    std::uint8_t (*layer)(const INK&, const SETTINGS&) = nullptr;  // bits that are added to an ink's colour id
    unsigned planes = 11;                                          // that the printer takes
    double scale_factor = 1.0;                                     // of the bands of its paper profile
    std::span<const PROFILEOPTION> profile_options = {};
    const char* profile_advice = "Please change it in the media editor";
    bool complete_dots = false;  // a stored paper profile must have a dot value for each level
    const char* separation_refusal = "Src colourspace must be CMYK not";
    PLACEMENT (*placement)(const SETTINGS&) = nullptr;
    double skip = 150;          // millimetres
    std::uint16_t unit = 2880;  // an inch in the printer's units
    std::span<const COMMAND> header = {}, trailer = {};
    std::span<const char* const> resources = {};  // files that the header takes from lib/epson/resources
    COMPRESSION compression = PACKED_ROWS;
    LASTBAND last_band = LASTBAND::FILLED_UP;
    bool black_first = false;      // in a band; the other planes keep their order
    bool large_dots_only = false;  // at 1200 x 1200 dpi medium dots print as large ones
    std::span<const PRINTERFUNCTION> functions = photoPrinterFunctions;
    std::uint8_t auto_nozzle_check = 0x01;
    const epson::STATUSMODEL* status = nullptr;
    const char* measuring_name = "";  // by which the measuring library knows a printer with an instrument
};

// What the engine relies on, for a static_assert.
constexpr bool usable(const MODEL& model)
{
    const auto printable = [&](const PRINTMODE& mode) {
        return mode.x_dpi && mode.y_dpi && model.unit % mode.x_dpi == 0 && model.unit % mode.y_dpi == 0 &&
               (mode.bits == 1 || mode.bits == 2);
    };
    const auto choices = [&](SETTING setting) {
        const DRIVEROPTION* const option = optionOf(model.options, setting);
        return option ? option->row.choices.size() : 0;
    };
    const bool mode_is_option = model.modes.empty();
    for (const MEDIUM& medium : model.media)
        if (medium.modes.empty() == mode_is_option || !std::ranges::all_of(medium.modes, printable)) return false;
    if (mode_is_option && !optionOf(model.options, PRINT_MODE)) return false;
    for (const MODETABLE& table : model.mode_tables)
        if (std::ssize(table.modes) <= findOption(model.options, PRINT_MODE).row.value ||
            !std::ranges::all_of(table.modes, printable))
            return false;
    const bool every_page_has_modes =
        model.mode_tables.empty() ? !model.media.empty() : !model.mode_tables.back().first.setting;
    return everyIdIsUnique(model.options) && std::ranges::all_of(model.modes, printable) &&
           mode_is_option == bool(model.flags & OUTPUTDRIVER_RESOLUTION) && every_page_has_modes &&
           choices(MEDIA) == model.media.size() && choices(SHEET_SIZE) == model.sheet_sizes.size() &&
           !model.inks.empty() && !model.header.empty() && model.placement && model.status;
}

extern const MODEL& model;  // of this plug-in

}  // namespace escp2
