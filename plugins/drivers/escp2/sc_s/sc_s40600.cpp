// Epson SC-S40600 and its variants.

#include "plugins/drivers/escp2/sc_s/series.h"

using namespace escp2;
using namespace escp2::sc_s;

namespace {

// clang-format off
// The columns are dpi, passes, weave, dot size, quality and detail.
constexpr PRINTMODE vinyl_modes[] = {
    inPasses( 720,  720,  2, 240, 17),
    inPasses( 720,  720,  3, 241, 17),
    inPasses( 720,  720,  4, 242, 33),
    inPasses( 720,  720,  4, 243, 17, "", "High Quality"),
    inPasses( 720, 1440,  6, 240, 17),
    inPasses( 720, 1440,  6, 241, 17, "", "High Quality"),
    inPasses( 720, 1440,  8, 245, 17),
    inPasses( 720, 1440,  8, 248, 17, "", "High Quality"),
    inPasses(1440, 1440, 12, 240, 17),
    inPasses(1440, 1440, 16, 241, 17),
};
// Banners alone have a mode with a single pass, at 360 x 720 dpi. Where resolution and passes are
// equal, as in the two rows with 4 passes, only the detail tells the names apart in modeName().
constexpr PRINTMODE banner_modes[] = {
    inPasses( 360,  720,  1, 240, 17),
    inPasses( 720,  720,  2, 240, 17),
    inPasses( 720,  720,  3, 241, 17),
    inPasses( 720,  720,  4, 242, 33),
    inPasses( 720,  720,  4, 244, 33, "", "High Quality"),
    inPasses( 720, 1440,  6, 242, 33),
    inPasses( 720, 1440,  6, 244, 33, "", "High Quality"),
    inPasses( 720, 1440,  8, 247, 33),
    inPasses( 720, 1440,  8, 249, 33, "", "High Quality"),
};
// The row without a condition comes last and serves vinyl as well as canvas, textile and other
// papers, which paper_kinds maps to VINYL. Frontlit film is mapped to FILM and shares the modes of
// backlit film.
constexpr MODETABLE mode_tables[] = {
    {banner_modes,        {PAPER_TYPE, BANNER}},
    {four_ink_film_modes, {PAPER_TYPE, FILM}},
    {vinyl_modes},
};
// clang-format on

constexpr MODEL description = [] {
    // Options, header and maintenance functions come from series(); only what differs is set
    // below.
    MODEL model = series();
    model.name = "EPSON SC-S40600/SC-S40610/SC-S40650/SC-S40670/SC-S40680";
    model.printers = names_of::sc_s40600;
    model.file_name = "drv-epson-sc-s40600.so";
    model.version = "1.04";
    model.mode_tables = mode_tables;
    model.status = &epson::status_of::sc_s40600;
    return model;
}();

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
