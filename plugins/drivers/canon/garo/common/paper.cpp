/*
 * Works out the paper that a page needs by converting its pixels to tenths of a millimetre and
 * adding margins around the image. The margins depend on the printer, the paper source and
 * borderless printing. The resulting width can then be matched with the rolls that the printer
 * knows.
 */
#include "plugins/drivers/canon/garo/common/paper.h"

#include "kxlib/log/log.h"

namespace garo {
namespace {

constexpr double units_per_inch = 254;
constexpr int smallest_paper = 2032, sheet_foot = 230, overhang = 30;
// Half the range of an int leaves room to add the margins.
constexpr double largest_image = INT_MAX / 2;

// The code of a roll is its place here, from 1.
constexpr int cpca_rollwidths[] = {2032,  2540,  3556,  4064, 4318, 5080, 6096, 7620,  9144, 10668, 10922, 11176, 12700,
                                   13716, 14986, 15240, 8410, 5940, 4200, 2970, 10000, 7070, 5000,  2500,  3000,  3290};

}  // namespace

std::optional<PAPER> paperOf(const SETTINGS& settings, const OutputDriverObject& object)
{
    const double width = object.width * units_per_inch / object.x_resolution + 0.5;
    const double height = object.height * units_per_inch / object.y_resolution + 0.5;
    // Put this way round, the test also catches the NaN of 0 pixels at 0 dpi.
    if (!(width > 0 && width < largest_image && height > 0 && height < largest_image)) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot print at %g x %g dpi", object.x_resolution, object.y_resolution);
        return std::nullopt;
    }
    const PRINTERMODEL& printer = model.series.printers[settings[PRINTER_MODEL]];
    PAPER paper{.side_margin = printer.side_margin,
                .top_margin = printer.top_margin,
                .bottom_margin = isRoll(settings[PAPER_SOURCE]) ? printer.side_margin : sheet_foot};
    // The paper becomes smaller than the image: 6156 wide gives 6096.
    if (settings[BORDERLESS]) paper.side_margin = paper.top_margin = paper.bottom_margin = -overhang;
    paper.width = std::max(int(width) + 2 * paper.side_margin, smallest_paper);
    paper.length = std::max(int(height) + paper.top_margin + paper.bottom_margin, smallest_paper);
    return paper;
}

std::uint16_t rollWidthCode(int width)
{
    // The widths are at least 30 apart, so none can match two.
    for (std::size_t i = 0; i < std::size(cpca_rollwidths); ++i)
        if (std::abs(cpca_rollwidths[i] - width) < 10) return std::uint16_t(i + 1);
    return 0xFFFF;
}

}  // namespace garo
