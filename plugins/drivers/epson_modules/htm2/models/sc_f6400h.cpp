// The SC-F6400H series: dye sublimation with light, orange and violet, or fluorescent inks.

#include "plugins/drivers/epson_modules/htm2/models/f6000_series.h"

namespace {

using namespace htm2;

// Each of these needs a run with LIGHT, whose value 0 is what usable() takes for plain colour.
enum : int { THIN_FABRIC, THICK_FABRIC, RIGID };
constexpr const char* paper_types[] = {"Thin Fabric", "Thick Fabric", "Rigid"};

// The value of INKS, which indexes both ink_sets and settings_files, so all three must keep one
// order. It also selects the runs: thin fabric has seven modes with LIGHT, but four runs of seven,
// 28 modes, with FLUORESCENT.
enum : int { LIGHT, ORANGE_VIOLET, FLUORESCENT };
constexpr const char* ink_sets[] = {"CMYKLcLm", "CMYKOrVi", "CMYKFpFy"};
constexpr const char* settings_files[] = {"EPHR_MODULE_MACUB_LcLm.ini", "EPHR_MODULE_MACUB_OrVi.ini",
                                          "EPHR_MODULE_MACUB_FpFy.ini"};
// An ink set added without its settings file would be an index past the end; this stops the build
// instead.
static_assert(std::size(settings_files) == std::size(ink_sets));

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE thick[] = {
    { 300,  600, "2.1"},
    { 300,  600, "3.5"},
    { 600,  600, "4.7"},
    { 600,  600, "6.3"},
    { 600,  600, "6.3", "HD"},
    { 600,  600, "8.5"},
    { 600,  600, "8.5", "HD"},
    { 600, 1200, "12.9"},
    { 600, 1200, "12.9", "HD"},
};
// All modes up to 600 x 600.
constexpr auto thin = std::span(thick).first(7);
// From "8.5" at 600 x 600 to the finest.
constexpr auto rigid = std::span(thick).last(4);
// The last two of rigid as well. That is why runs with finest start at 700102: with LIGHT the same
// two modes are the third and fourth from 700100. Taking modes away from the front of a run must
// raise its first number by as many.
constexpr auto finest = std::span(thick).last(2);

// paper type, inks, the module's first number, modes, channels, planes
constexpr MODERUN modes[] = {
    {THIN_FABRIC,  LIGHT,         700000, thin},
    {THICK_FABRIC, LIGHT,         700200, thick},
    {RIGID,        LIGHT,         700100, rigid},
    {THIN_FABRIC,  ORANGE_VIOLET, 700000, thin},
    {THICK_FABRIC, ORANGE_VIOLET, 700200, thick},
    {RIGID,        ORANGE_VIOLET, 700102, finest},
    {THIN_FABRIC,  FLUORESCENT,   700000, thin, "CMYK"},
    {THIN_FABRIC,  FLUORESCENT,   700020, thin, "CFpFyK"},
    {THIN_FABRIC,  FLUORESCENT,   700040, thin, "CMFyK"},
    {THIN_FABRIC,  FLUORESCENT,   700080, thin, "CMYKFpFy", SIX_PLANES},
    {THICK_FABRIC, FLUORESCENT,   700200, thick, "CMYK"},
    {THICK_FABRIC, FLUORESCENT,   700220, thick, "CFpFyK"},
    {THICK_FABRIC, FLUORESCENT,   700240, thick, "CMFyK"},
    {THICK_FABRIC, FLUORESCENT,   700280, thick, "CMYKFpFy", SIX_PLANES},
    {RIGID,        FLUORESCENT,   700102, finest, "CMYK"},
    {RIGID,        FLUORESCENT,   700122, finest, "CFpFyK"},
    {RIGID,        FLUORESCENT,   700142, finest, "CMFyK"},
    {RIGID,        FLUORESCENT,   700182, finest, "CMYKFpFy", SIX_PLANES},
};

// The ink set comes first, followed by the same nine options in the same order as in
// f6000Options(), which has no place for it.
constexpr DRIVEROPTION options[] = {
    choice(19, "Inkset", ink_sets, LIGHT, INKS),
    paperType(paper_types),
    print_mode.onDemand(),
    direction(),
    cutter_control,
    paper_save,
    customPaper(10),
    drying_time,
    feed_adjustment,
    multiDutyFactor(),
};
// clang-format on

constexpr SERVER_COLOURSPACE profile_colourspaces[] = {CS_BLACK, CS_CMYK};

// spot_layers stays false, so special bands appear only in the runs with SIX_PLANES; light, orange
// and violet inks get none. The objection to other inks is needed because LIGHT and ORANGE_VIOLET
// both have four planes: without it, a profile made for one would pass for the other.
constexpr MODEL description{
    .name = "EPSON SC-F6400H/SC-F6430H/SC-F6440H/SC-F6450H/SC-F6460H/SC-F6470H with Epson Precision Dot",
    .printers = escp2::names_of::sc_f6400h,
    .file_name = "drv-epson-sc-f6400h-htm.so",
    .flags = usual_flags | OUTPUTDRIVER_HARDWARE_MARGINS | special_ink_flags,
    .status = &epson::status_of::sc_f6400,
    .module = {.directory = "scf6400h", .cmyk_bundle = "EPHR_KG37.plugin", .settings_by_inks = settings_files},
    .media_directory = "lib/media/epson/scf6400H",
    .options = options,
    .modes = modes,
    .low_dpi = 300,
    .parameters = f6000_parameters,
    .special_inks =
        {
            .profile_colourspaces = profile_colourspaces,
            .other_inks_objection = "Error: selected paper profile's (Ink Type) setting does not match media's. "
                                    "Please change it in the media editor",
        },
};

}  // namespace

// The last export belongs to special_ink_flags in the description; flags and exports have to
// change together.
EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
EXPORT_HTM2_SPECIAL_INKS
