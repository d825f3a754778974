#pragma once
// What tells one GARO driver from another. Lengths on paper are in tenths of a millimetre.

#include "plugins/drivers/common/printers.h"

#include <string>

namespace garo {

// The decoded options. One that a driver lacks is 0.
enum SETTING : int {
    PRINTER_MODEL,  // a row of the series' printers
    PRINTER_CMS,
    PAPER_SOURCE,   // a SOURCE
    MEDIA_TYPE,     // a row of the driver's media, or of the media library's
    PRINT_QUALITY,  // a QUALITY
    PRINT_AND_STORE,
    PRINT_PRIORITY,  // a PRIORITY
    BIDIRECTIONAL,
    BORDERLESS,
    CUT_METHOD,  // a CUT
    PAPER_SAVE,
    PRECISE_LINES,
    PRECISE_PHOTOGRAPHS,
    HIGHEST_QUALITY,
    DISABLE_OVERLAY,
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
enum QUALITY : std::uint8_t { ECONOMY, DRAFT, NORMAL, HIGH, HIGHEST };
enum PRIORITY : std::uint8_t { PRIORITY_IMAGE, PRIORITY_LINES, PRIORITY_OFFICE };
// These two have the printer's codes.
enum CUT : std::uint8_t { CUT_AS_ON_PANEL = 0, CUT_NONE = 1, CUT_EVERY_PAGE = 2, CUT_LINE = 3 };
enum SOURCE : std::uint8_t {
    MANUAL_TRAY = 0x12,
    MANUAL_TRAY_2 = 0x13,
    ANY_MANUAL_TRAY = 0x14,
    CASSETTE = 0x65,
    ROLL_1 = 0xC9,
    ANY_ROLL = 0xCB,
    ROLL_2 = 0xD3,
};

// The printer knows three grades of quality: 0 is draft, 1 normal and 2 high.
constexpr unsigned gradeOf(int quality) { return unsigned(std::clamp<int>(quality, DRAFT, HIGH) - DRAFT); }

struct PRINTERMODEL {
    const char* name = "";
    int side_margin = 30, top_margin = 30;  // the foot of a page on a roll has the side margin
    bool stores_jobs = false;
    bool chooses_roll = true;
};

struct SERIES {
    const char* name = "";
    std::span<const PRINTERMODEL> printers;
    std::span<const PRINTERNAME> further_names;  // of printers that have no row of their own
    const char* data_directory = "";             // of the maker's data, which the printer needs for its own screening
};

struct MEDIUM {
    const char* name = "";
    std::uint8_t media_class = 0, flag = 0, code = 0;  // how the printer knows it
    unsigned group = 0;                                // of resolutions
};

struct RESOLUTION {
    int x = 0, y = 0;  // dots per inch
};
struct RESOLUTIONGROUP {
    unsigned id = 0;
    PRIORITY priority = PRIORITY_IMAGE;
    RESOLUTION printer[3] = {};  // for each grade
    int page_dpi[3] = {};        // where the printer screens; else a page has the printer's resolution
    bool has_economy = false, has_highest = false;  // qualities besides the three grades
};
inline constexpr RESOLUTION dpi_1200{1200, 1200}, dpi_2400{2400, 1200};

struct PRINTMODE;

struct MODEL {
    const SERIES& series;
    const char* file_name = "";
    const char* version = "";
    bool rip_screens = false;
    int options_version = 0;
    std::span<const DRIVEROPTION> options;
    // A driver without these two takes its media and print modes from the maker's library.
    std::span<const MEDIUM> media = {};
    std::span<const RESOLUTIONGROUP> resolutions = {};
    // This fills in the lookup tables of a driver that has them as files. It gives 0 or, after logging why, -1.
    int (*read_tables)(const SETTINGS&, bool rgb, PRINTMODE&) = nullptr;

    bool has_maintenance = true;
    bool needs_stored_options = false;  // there is no resolution for options that are named but gone
    bool has_quality_methods = false;   // a job says whether its quality is a special one
    bool announces_paper_size = true;   // among the job's attributes, besides PJL
    bool sets_job_kind = false;         // with a packet of its own

    constexpr bool usesLibrary() const { return media.empty(); }
    constexpr const RESOLUTIONGROUP& resolutionsOf(const MEDIUM& medium) const
    {
        return *std::ranges::find(resolutions, medium.group, &RESOLUTIONGROUP::id);
    }
};

constexpr bool usable(const MODEL& model)
{
    if (!everyIdIsUnique(model.options)) return false;
    for (const SETTING needed : {MEDIA_TYPE, PRINT_QUALITY})
        if (!optionOf(model.options, needed)) return false;
    if (optionOf(model.options, HIGHEST_QUALITY) && !optionOf(model.options, PRINT_PRIORITY)) return false;
    return std::ranges::all_of(model.media, [&](const MEDIUM& medium) {
        return std::ranges::count(model.resolutions, medium.group, &RESOLUTIONGROUP::id) == 1;
    });
}

extern const MODEL& model;  // of this plug-in

}  // namespace garo
