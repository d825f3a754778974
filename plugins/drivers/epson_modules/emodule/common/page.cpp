/*
 * Checks that a printer can take the rendered lines, then works out the paper and printable sizes
 * in pixels. layOutPage starts from the rendered size, adds the margins or the model's allowance,
 * lets a chosen sheet size replace the sum and adds skipped lines last. The rules for the bottom
 * value read the finished PAGE.
 */
#include "plugins/drivers/epson_modules/emodule/common/page.h"

#include "plugins/drivers/common/charts.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/rgb_numbers.h"
#include "kxlib/system/units.h"

namespace emodule {
namespace {

int pixels(double inches, double dpi)
{
    // Without a limit a huge sheet would overflow the conversion to int, which is undefined. The
    // added half rounds positive sizes: 0.234 inches at 300 dpi are 70.2 pixels and give 70.
    constexpr double most = 1e9;  // the user's own sheet size has no limit
    return int(std::min(inches * dpi + 0.5, most));
}

// The number of planes of a page that the printer takes; 0 for any other.
unsigned planesOf(const MODEL& model, SERVER_COLOURSPACE colourspace)
{
    switch (colourspace) {
    case CS_BLACK: return 1;
    case CS_RGB: return 3;
    case CS_CMYK:
    case CS_SEPARATIONS: return model.takes_cmyk ? 4 : 0;
    default: return 0;
    }
}

bool takesLines(const MODEL& model, const OutputDriverObject& object)
{
    const unsigned planes = planesOf(model, object.colourspace);
    if (planes == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(object.colourspace));
        return false;
    }
    const unsigned bits = object.bits_per_plane.empty() ? 0 : object.bits_per_plane.front();
    const bool known_depth = bits == 8 || (bits == 16 && (model.flags & OUTPUTDRIVER_16BIT));
    // Lines may be longer than needed but not shorter: three planes of 16 bits at a width of 1000
    // need 6000 bytes.
    if (known_depth && object.bytes_per_line >= std::size_t(planes) * object.width * (bits / 8)) return true;
    KXLOG(LOG_LEVEL_ERROR, "The printer cannot take %u planes of %u bits as %s", object.planes, bits,
          colourspaceHumanReadableName(object.colourspace));
    return false;
}

void applySheetSize(const MODEL& model, const OutputDriverObject& object, PAGE& page)
{
    const SHEETSIZE sheet = chosenSheet(model, page.config.settings);
    const double length = sheet.length - untoldFoot(model, page.config.settings);
    // A width or length of 0 or less leaves the size that was computed from the rendered page.
    if (sheet.width > 0) page.paper_width = pixels(MillimetresToInches(sheet.width), object.x_resolution);
    if (length > 0) page.paper_length = pixels(MillimetresToInches(length), object.y_resolution);
    page.sheet_code = sheet.code;
}

}  // namespace

std::optional<PAGE> layOutPage(const MODEL& model, const OutputDriverObject& object)
{
    if (!takesLines(model, object)) return std::nullopt;
    PAGE page{.config = extractPrinterConfigFromUsergui(model, object.driver_options_key),
              .rgb = object.colourspace == CS_BLACK || object.colourspace == CS_RGB,
              .srgb = object.colourspace == CS_RGB && rgbNumbersOf(object.pagesetup, object.job) == RGBNUMBERS::SRGB,
              .bits = object.bits_per_plane.front(),
              .x_dpi = unsigned(object.x_resolution),
              .y_dpi = unsigned(object.y_resolution),
              .paper_width = int(object.width),
              .paper_length = int(object.height),
              .printable_width = int(object.width),
              .printable_length = int(object.height)};

    const MARGINS& margins = page.config.source.margins;
    // An allowance of 0 means that the source's margins count; any other value takes their place
    // in both directions.
    const bool by_margins = model.allowance == 0, sheet = page.config.source.feed == FEED::SHEET;
    const int across = pixels(by_margins ? 2 * margins.side : model.allowance, object.x_resolution);
    const int along = pixels(by_margins ? margins.top + margins.bottom : model.allowance, object.y_resolution);
    if (!page.isBorderless()) page.paper_width += across;
    // A borderless page on a roll gets nothing added, while a borderless sheet still gets the
    // length of its top and bottom margins or the allowance.
    if (!page.isBorderless() || sheet) page.paper_length += along;
    if (sheet) applySheetSize(model, object, page);
    if (sheet && by_margins) {
        // The borderless sheets in sources.h have negative side margins, so the printable width
        // exceeds the paper. A side of -0.117 inches at 300 dpi makes `across` -69, and the
        // printable width is 69 pixels more than that of the paper.
        page.printable_width = page.paper_width - across;
        page.printable_length = page.paper_length - along;
    }
    if (std::min({page.paper_width, page.paper_length, page.printable_width, page.printable_length}) <= 0) {
        KXLOG(LOG_LEVEL_ERROR, "The sheet is smaller than its margins");
        return std::nullopt;
    }

    if (skipsHead(object, page.config.settings[SKIP_ALWAYS], page.config.settings[SKIP_CHARTS])) {
        // At 720 dpi, 150 mm are 4252 lines. They are added to both lengths, so the difference
        // between paper and printable length stays the same.
        const int skipped = pixels(MillimetresToInches(150), object.y_resolution);
        page.skipped = unsigned(skipped);
        page.paper_length += skipped;
        page.printable_length += skipped;
    }
    return page;
}

unsigned bottomBy300Dpi(const PAGE& page) { return page.x_dpi == 300 ? 35 : 70; }
// With borders this is 42 at 360 dpi and 84 at any other resolution; a borderless page gets 0 at
// both.
unsigned bottomBy720Dpi(const PAGE& page) { return page.x_dpi == 360 ? bottomFixed(page) / 2 : bottomFixed(page); }
unsigned bottomFixed(const PAGE& page) { return page.isBorderless() ? 0 : 84; }

}  // namespace emodule
