// The SC-F9400 series: dye sublimation, with fluorescent inks in the H models.

#include "plugins/drivers/epson_modules/htm2/models/f9000_series.h"

namespace {

using namespace htm2;

// The two states of the check box for INKS. NO_SPOTS must be 0, as usable() looks for plain modes
// under that value. It still includes runs with fluorescent channels, but these have four planes.
enum : int { NO_SPOTS, SPOTS };

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE fluorescent_fabric[] = {
    { 360,  720, "2"},
    { 720,  720, "4"},
    { 720,  720, "6"},
    { 720,  720, "8"},
};
// Three runs share this table, each with its own first number: the second mode is 700141, 700161
// or, with spots, 700121.
constexpr PRINTMODE fluorescent_rigid[] = {
    { 720, 1440, "12"},
    { 720, 1440, "12", "High Quality"},
};

// paper type, inks, the module's first number, modes, channels, planes
constexpr MODERUN modes[] = {
    {FABRIC, NO_SPOTS, 700000, fabric, "CMYK"},
    {FABRIC, NO_SPOTS, 700040, fluorescent_fabric, "CFpFyK"},
    {FABRIC, NO_SPOTS, 700060, fluorescent_fabric, "CMFyK"},
    {RIGID,  NO_SPOTS, 700100, rigid, "CMYK"},
    {RIGID,  NO_SPOTS, 700140, fluorescent_rigid, "CFpFyK"},
    {RIGID,  NO_SPOTS, 700160, fluorescent_rigid, "CMFyK"},
    {FABRIC, SPOTS,    700020, fluorescent_fabric, "CMYKFpFy", SIX_PLANES},
    {RIGID,  SPOTS,    700120, fluorescent_rigid, "CMYKFpFy", SIX_PLANES},
};

// The box changes which modes are offered: fabric has 15 + 4 + 4 = 23 without spots and 4 with
// them.
constexpr DRIVEROPTION options[] = {
    paperType(paper_types),
    print_mode.onDemand(),
    direction(),
    customPaper(30),
    cutter_control,
    drying_time,
    box(18, texts<"CMYK + Fluorescent Spots">, NO_SPOTS, INKS),
    feed_adjustment,
    multiDutyFactor(),
};
// clang-format on

constexpr SERVER_COLOURSPACE profile_colourspaces[] = {CS_BLACK, CS_CMYK};

// No objection to other inks is given, and none is needed: SPOTS has only six-plane modes and
// NO_SPOTS only four-plane ones, so objectionTo() notices a changed box by the planes.
constexpr MODEL description{
    .name =
        "EPSON SC-F9400/SC-F9430/SC-F9440/SC-F9450/SC-F9460/SC-F9470/SC-F9480 SC-F9400H/SC-F9430H/SC-F9440H/SC-F9450H/SC-F9460H/SC-F9470H/SC-F9480H with Epson Precision Dot",
    .printers = escp2::names_of::sc_f9400,
    .file_name = "drv-epson-sc-f9400-htm.so",
    .flags = usual_flags | OUTPUTDRIVER_HARDWARE_MARGINS | special_ink_flags,
    .status = &epson::status_of::sc_f9400_module,
    .module = {.directory = "scf9400", .cmyk_bundle = "EPHR_KG28.plugin"},
    .media_directory = "lib/media/epson/scf9400",
    .options_version = 3,
    .options = options,
    .modes = modes,
    .parameters = f9000_parameters,
    .special_inks = {.profile_colourspaces = profile_colourspaces},
};

}  // namespace

// Special inks are exported to match special_ink_flags above.
EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
EXPORT_HTM2_SPECIAL_INKS
