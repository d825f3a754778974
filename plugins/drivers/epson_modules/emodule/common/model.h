#pragma once
// The description of a printer that prints through one of Epson's E-modules. A new printer is a new description;
// driver.h makes the plug-in of it.

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/escp2/common/maintenance.h"
#include "plugins/drivers/escp2/common/printer_names.h"

#include "libs/libkx_epson/spectroproofer.h"
#include "libs/libkx_epson/status_models.h"

#include "kxlib/colour/colourspace.h"
#include "kxlib/plugins/plugin_info.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>

namespace emodule {

using escp2::PRINTERFUNCTION;

// What options mean to the engine.
enum SETTING : int {
    PAPER_TYPE,
    PRINT_MODE,
    PAPER_SOURCE,
    BORDERLESS,
    SHEET_SIZE,
    SHEET_UNITS,
    SHEET_WIDTH,
    SHEET_HEIGHT,
    BOTTOM_MARGIN_MINIMUM,
    INK_SET,
    FIRMWARE,
    PRINTER_COLOUR_MANAGEMENT,
    STORE_JOB,
    CUTTER,  // JOB_CUT, JOB_PAGE_LINE or 0
    PAPER_SAVE,
    BIDIRECTIONAL,
    OVERCOAT,
    GLOSS_SMOOTHING,
    DRYING_TIME,
    PASS_DRYING_TIME,
    FEED_ADJUSTMENT,
    SUCTION,
    PLATEN_GAP,
    INK_DUTY,
    ROLL_TENSION,
    THICKNESS,
    // The advanced black-and-white photo settings.
    ABWP_X,
    ABWP_Y,
    ABWP_GAMMA,
    ABWP_BRIGHTNESS,
    ABWP_CONTRAST,
    ABWP_SHADOW,
    ABWP_HIGHLIGHT,
    ABWP_DENSITY,
    ABWP_HIGHLIGHT_POINT,
    // The head of the page stays empty.
    SKIP_ALWAYS,
    SKIP_CHARTS,
    // These are for the printer's own instrument.
    INLINE_LABEL,
    ILLUMINATION,
    MEASURING_DRYING_TIME,
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
inline constexpr int NEUTRAL_INK_DUTY = 1024, DEFAULT_THICKNESS = 16, DEFAULT_GAMMA = 220;

// Bits of the job record's mode flags.
enum : unsigned {
    MODE_BIDIRECTIONAL = 0x4,
    MODE_BLACK_AND_WHITE = 0x80,
    MODE_ESCP3 = 0x800  // the module takes the last band of a page whole
};
// Bits of its job flags.
enum : unsigned {
    JOB_BANNER = 0x1,
    JOB_LEAST_MARGIN = 0x10,
    JOB_CUT = 0x20,
    JOB_PAGE_LINE = 0x40,
    JOB_PAPER_SAVE = 0x800,
    JOB_MEASURED = 0x20800000,
    JOB_ALWAYS = 0x80000000
};
// Bits of its extra word.
enum : unsigned { EXTRA_OVERCOAT = 0x80, EXTRA_GLOSS_SMOOTHING = 0x100 };

struct PRINTMODE {
    unsigned x_dpi = 0, y_dpi = 0;           // as printed
    unsigned bits = 0;                       // a pixel of an ink
    unsigned flags = 0;                      // MODE_
    unsigned resolution = 0;                 // dpi of the rendered page
    const char *quality = "", *detail = "";  // follow the resolution in the mode's name
    unsigned extra = 0;                      // the job record's extra word; 0x10 is fine detail
    unsigned page_word = 0;                  // for the page record; 0: that of the model
    unsigned identifier = 0;                 // the module's number for the quality, where it wants one
    unsigned allowed_extras = 0;             // EXTRA_ bits that the user may add
};

struct PAPER {
    unsigned media_code = 0;
    std::span<const PRINTMODE> modes = {};
    const char* name = "";
};

// The last row of a table is the user's own size. A first row without a width stands for no sheet.
struct SHEETSIZE {
    double width = 0, length = 0;  // millimetres
    unsigned code = 0;
    const char* name = "";
};

struct MARGINS {
    double side = 0, top = 0, bottom = 0;  // inches; negative where the image reaches beyond the edge
    bool borderless = false;
};
enum class FEED { ROLL, BANNER, SHEET };
struct SOURCE {
    const char* name = "";
    unsigned code = 0;
    FEED feed = FEED::ROLL;
    MARGINS margins;
    // What the option "Borderless printing" makes of the source. One without borderless margins stays as it is.
    unsigned borderless_code = 0;
    MARGINS borderless_margins = {};
};

// The bundles of one kind of page. The first is loaded, and told where the others are.
struct MODULES {
    const char* folder = "";                // below the model's, with its slash
    std::array<const char*, 5> names = {};  // without ".plugin"
};

// Black pages are printed as RGB pages.
template <class Value> struct BYCOLOUR {
    Value rgb = {}, cmyk = {};
    constexpr const Value& of(bool is_rgb) const { return is_rgb ? rgb : cmyk; }
};

// What the record that describes a job carries besides the names of the application and the document.
struct JOBTEXTS {
    std::uint16_t version = 0;
    bool leading_one = true;
    const char* application = "Kelvaro Orvane";
    std::size_t longest_document = 96;  // bytes
    bool job_id = false;
    const char* maker = "Kelvaro";  // null: no maker, host, system and paper
    const char* system = "Mac OS X";
};

struct PAGE;
struct RECORDS;

// The values in the module's records that differ from printer to printer. Where a number has no name, its meaning is
// the module's secret.
struct RECORDFORMAT {
    BYCOLOUR<std::uint16_t> job_version = {9, 9};
    unsigned output_code = 101;
    BYCOLOUR<unsigned> colour_kind = {1, 1};    // for the option record
    BYCOLOUR<unsigned> mode_flags = {};         // added to those of the print mode
    unsigned borderless_flags = 0x410;          // added to the job flags of a borderless page
    bool borderless_record = true;              // such a page also has a record of its own
    unsigned (*bottom)(const PAGE&) = nullptr;  // one of the rules in page.h
    std::uint16_t adjustment_version = 0;
    bool neutral_channels = false;  // the ink duty of each channel is given, as neutral
    JOBTEXTS texts;
    unsigned paths_version = 3;  // 0: no such record; below 3: without the printer's address
    std::uint16_t page_version = 3;
    unsigned page_word = 3;
    unsigned managed_colour = 6;  // the colour mode of a page whose colours the printer manages
    // What only this printer does to the records of the job. The page record follows from them.
    void (*amend)(const PAGE&, RECORDS&) = nullptr;
};

// The options for advanced black-and-white photos. They stand in the model's table; without an anchor they are always
// offered.
struct ABWPBLOCK {
    unsigned first = 0, last = 0;  // ids
    unsigned anchor = 0;           // the option behind which they stand while the print mode calls for them
};

struct PRINTER_CONFIG;

inline constexpr SERVER_COLOURSPACE allColourspaces[] = {CS_RGB, CS_CMYK, CS_BLACK}, onlyRgb[] = {CS_RGB};
// clang-format off
inline constexpr PRINTERFUNCTION usualFunctions[] = {
    {"Print Nozzle Check Pattern and F/W version", escp2::PRINT_NOZZLE_CHECK},
    {"Auto Nozzle Check", escp2::AUTO_NOZZLE_CHECK},
    {"Head Clean", escp2::HEAD_CLEAN},
};
// clang-format on
inline constexpr unsigned usualFlags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_UNUSED_10000 |
                                       OUTPUTDRIVER_NOZZLE_CHECK | OUTPUTDRIVER_16BIT | OUTPUTDRIVER_STATUS_MONITOR |
                                       OUTPUTDRIVER_DOWNLOAD_EXTRAS | OUTPUTDRIVER_HARDWARE_MARGINS;

struct STREAM {
    const char *family, *extension;
};
inline constexpr STREAM ESC_P2{"ESC P2", ".ep2"}, ESC_P3{"ESC P3", ".ep3"};

struct MODEL {
    const char* name = "";
    std::span<const PRINTERNAME> printers = {};
    const char* printers_series = escp2::surecolor;
    const char* version = "";
    STREAM stream = ESC_P3;
    unsigned flags = usualFlags;                                         // OUTPUTDRIVER_
    std::span<const SERVER_COLOURSPACE> colourspaces = allColourspaces;  // that are offered
    bool takes_cmyk = true;
    std::span<const PRINTERFUNCTION> functions = usualFunctions;

    const char* options_title = nullptr;  // else made of the name
    const char* options_title_ending = " options";
    int options_version = 0;
    // Without a print mode among them, the paper type counts through all modes of all papers.
    std::span<const DRIVEROPTION> options = {};
    const char* mode_format = "%4ux%4udpi - %s";  // of resolutions and quality in the name of a print mode
    bool modes_follow_paper_type = true;          // else they stand at the end of the options
    LOST lost_mode = LOST::KEEP_INDEX;            // when the new paper has no mode of that name
    ABWPBLOCK abwp = {};
    bool abwp_needs_rgb = false;
    // Places further options that depend on others. The answer is false when an anchor is missing.
    bool (*update)(OPTIONEDITOR&, const PRINTER_CONFIG&) = nullptr;
    unsigned (*resolution)(const PRINTER_CONFIG&) = nullptr;  // else that of the print mode

    std::span<const PAPER> papers = {};
    std::span<const SOURCE> sources = {};
    std::span<const SHEETSIZE> sheet_sizes = {};
    bool matches_sheet_sizes = true;  // a size of the user's own that is a standard one counts as that
    // The paper is this many inches wider and longer than the image, whatever the margins; 0: the margins count.
    double allowance = 0;

    const char* folder = "";                          // of the modules, below lib/epson/plugins
    std::span<const BYCOLOUR<MODULES>> modules = {};  // a row for each choice of `modules_by`
    SETTING modules_by = INK_SET;
    bool media_folder = true;  // the printer's calibration data are kept in a folder below lib/media/epson
    RECORDFORMAT records;

    const epson::STATUSMODEL* status = nullptr;
    epson::SPECTROPROOFER spectroproofer = {};  // with OUTPUTDRIVER_MEASURES_CHARTS
};

// Makes one table of single rows and arrays of rows, in the order given.
template <class Row, class... Parts> constexpr auto tableOf(const Parts&... parts)
{
    std::array<Row, (sizeof(Parts) + ...) / sizeof(Row)> rows{};
    auto next = rows.begin();
    const auto append = [&]<class Part>(const Part& part) {
        if constexpr (std::is_convertible_v<Part, Row>) *next++ = part;
        else next = std::ranges::copy(part, next).out;
    };
    (append(parts), ...);
    return rows;
}

// Tells whether the description has what the engine relies on, for a static_assert.
constexpr bool usable(const MODEL& model)
{
    const auto choices = [&](SETTING setting) {
        const DRIVEROPTION* const option = optionOf(model.options, setting);
        return option ? option->row.choices.size() : 1;
    };
    for (const PAPER& paper : model.papers)
        if (paper.modes.empty() || std::ranges::count(paper.modes, 0u, &PRINTMODE::resolution) > 0) return false;
    // The names of papers that carry their print mode are made at run time.
    const std::size_t paper_names = optionOf(model.options, PRINT_MODE) ? model.papers.size() : 0;
    return everyIdIsUnique(model.options) && !model.papers.empty() && optionOf(model.options, PAPER_TYPE) &&
           choices(PAPER_TYPE) == paper_names && choices(PAPER_SOURCE) == model.sources.size() &&
           choices(SHEET_SIZE) == model.sheet_sizes.size() && choices(model.modules_by) == model.modules.size() &&
           model.records.bottom && model.status;
}

}  // namespace emodule
