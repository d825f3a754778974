// Epson SC-S60600 and its variants.

#include "plugins/drivers/escp2/sc_s/series.h"

using namespace escp2;
using namespace escp2::sc_s;

namespace {

// clang-format off
// The columns are dpi, passes, weave, dot size, quality and detail.
constexpr PRINTMODE vinyl_modes[] = {
    inPasses( 720,  720,  2, 240, 33),
    inPasses( 720,  720,  4, 243, 33),
    inPasses( 720,  720,  4, 242, 17, "", "High Quality"),
    inPasses( 720, 1440,  6, 240, 17),
    inPasses( 720, 1440,  6, 242, 17, "", "High Quality"),
    inPasses( 720, 1440,  8, 244, 17),
    inPasses( 720, 1440,  8, 246, 17, "", "High Quality"),
    inPasses(1440, 1440, 12, 240, 17),
    inPasses(1440, 1440, 16, 241, 17),
};
// The same resolution and passes can occur twice with another weave: 4 passes at 720 dpi use 241,
// or 243 for high quality. The detail must differ too, or modeName() would give both the same
// name.
constexpr PRINTMODE banner_modes[] = {
    inPasses( 360,  720,  1, 240, 17),
    inPasses( 720,  720,  2, 240, 17),
    inPasses( 720,  720,  4, 241, 33),
    inPasses( 720,  720,  4, 243, 33, "", "High Quality"),
    inPasses( 720, 1440,  6, 241, 33),
    inPasses( 720, 1440,  6, 243, 33, "", "High Quality"),
    inPasses( 720, 1440,  8, 247, 33),
};
// The film row points to the table shared through series.h, so a change there reaches more than
// this printer. Banners and vinyl have local tables, and the last row has no condition because it
// serves the remaining papers.
constexpr MODETABLE mode_tables[] = {
    {banner_modes,        {PAPER_TYPE, BANNER}},
    {four_ink_film_modes, {PAPER_TYPE, FILM}},
    {vinyl_modes},
};
// clang-format on

constexpr MODEL description = [] {
    // Starts from the shared description, so the assignments must follow this line or series()
    // would overwrite them.
    MODEL model = series();
    model.name =
        "EPSON SC-S60600/SC-S60610/SC-S60650/SC-S60670/SC-S60680/SC-S60600L/SC-S60610L/SC-S60650L/SC-S60670L/SC-S60680L";
    model.printers = names_of::sc_s60600;
    model.file_name = "drv-epson-sc-s60600.so";
    model.version = "1.05";
    // Shorter than the name above: the variants ending in L are left out.
    model.options_title = "EPSON SC-S60600/SC-S60610/SC-S60650/SC-S60670/SC-S60680 options";
    model.mode_tables = mode_tables;
    model.status = &epson::status_of::sc_s60600;
    return model;
}();

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
