/*
 * Draws the parts of a chart onto a painter that takes one byte per plane. create settles the kind
 * of planes and the bytes for black and paper; from then on bytesOf turns each colour into bytes
 * of that same layout, and the drawing methods convert millimetres to inches for the painter.
 * finish moves the painter out, so nothing can be drawn through the frame afterwards. The two
 * functions at the end work without a frame: one fits the row length, the other letters the rows.
 */
#include "kxlib/draw/chart.h"

#include "kxlib/raster/kernels.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/text.h"
#include "kxlib/system/units.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace {

// The casts drop the higher channels still present in a shifted value, so deviceBytes needn't mask
// them.
std::uint8_t sampleOf(std::uint64_t value, bool sixteen)
{
    return sixteen ? to8bit(std::uint16_t(value)) : std::uint8_t(value);
}

// Channels of the packed value, the last one lowest.
std::vector<std::uint8_t> deviceBytes(const KXCOMBOCOLOUR& colour, unsigned channels)
{
    const bool sixteen = colour.flags & COLOUR_16BIT;
    std::vector<std::uint8_t> bytes;
    for (unsigned i = channels; i-- > 0;) bytes.push_back(sampleOf(colour.device >> (sixteen ? 16 : 8) * i, sixteen));
    return bytes;
}

std::vector<std::uint8_t> labBytes(double L, double a, double b)
{
    // Rounds and keeps the code within 16 bits. An a* or b* of 0 becomes 128 * 257 = 0x8080, the
    // neutral that create uses for black and paper.
    const auto full = [](double value) { return unsigned(std::clamp(value + 0.5, 0., 65535.)); };
    // 0 is left to pixels without a colour
    const unsigned codes[] = {L <= 0     ? 1
                              : L >= 100 ? 65535
                                         : full(L * 0.01 * 65535),
                              full((a + 128) * 257), full((b + 128) * 257)};
    std::vector<std::uint8_t> bytes(6);
    for (unsigned i = 0; i < 6; ++i) bytes[i] = std::uint8_t(i % 2 ? codes[i / 2] : codes[i / 2] >> 8);
    return bytes;
}

}  // namespace

std::unique_ptr<CHARTFRAME> CHARTFRAME::create(const std::vector<KXCOMBOCOLOUR>& colours, bool one_plane)
{
    if (colours.empty()) return nullptr;
    auto frame = std::make_unique<CHARTFRAME>();
    const KXCOMBOCOLOUR& first = colours.front();
    std::vector<std::string> names;
    if (one_plane) {
        frame->kind_ = TINTS;
        names = {"Black"};
        frame->black_ = {255};
        frame->paper_ = {0};
    } else if (first.flags & COLOUR_LAB) {
        frame->kind_ = LAB;
        names = {"L high", "L low", "a high", "a low", "b high", "b low"};
        frame->black_ = {0, 1, 0x80, 0x80, 0x80, 0x80};
        frame->paper_ = {0xFF, 0xFF, 0x80, 0x80, 0x80, 0x80};
    } else if (first.flags & COLOUR_RGB) {
        frame->kind_ = RGB;
        names = {"Red", "Green", "Blue"};
        frame->black_ = {0, 0, 0};
        frame->paper_ = {255, 255, 255};
    } else if (first.flags & COLOUR_NCOLOUR) {
        frame->kind_ = NCOLOUR;
        for (std::size_t i = 0; i < first.ncolour.size(); ++i) names.push_back("Channel " + std::to_string(i + 1));
        // Three channels are taken as light, so their paper is full on; otherwise 0 means no ink.
        frame->paper_.assign(names.size(), names.size() == 3 ? 255 : 0);
        const auto darkest = std::min_element(colours.begin(), colours.end(),
                                              [](const KXCOMBOCOLOUR& a, const KXCOMBOCOLOUR& b) { return a.L < b.L; });
        // If L is 0 throughout, nothing tells which patch is the darkest.
        const bool has_lab =
            std::any_of(colours.begin(), colours.end(), [](const KXCOMBOCOLOUR& colour) { return colour.L != 0; });
        if (has_lab) {
            // bytesOf relies on kind_ and on the size of paper_, so both must be set before this
            // call.
            frame->black_ = frame->bytesOf(*darkest);
        } else {
            frame->black_.assign(names.size(), names.size() >= 4 ? 0 : 255);
            // With four or more channels the fourth is taken as black.
            if (names.size() >= 4) frame->black_[3] = 255;
        }
    } else {
        names = {"Cyan", "Magenta", "Yellow", "Black"};
        frame->black_ = {0, 0, 0, 255};
        frame->paper_ = {0, 0, 0, 0};
    }
    frame->painter_ = std::make_unique<KXPAINTER>(std::move(names));
    return frame;
}

std::vector<std::uint8_t> CHARTFRAME::bytesOf(const KXCOMBOCOLOUR& colour) const
{
    switch (kind_) {
    case TINTS:
        // Tints are percentages: 20 becomes 51. Anything outside 1 to 99, 0 included, gives the
        // solid.
        return {colour.tint >= 1 && colour.tint <= 99 ? std::uint8_t(colour.tint * 2.55 + 0.5) : std::uint8_t(255)};
    case LAB: return labBytes(colour.L, colour.a, colour.b);
    case RGB: return deviceBytes(colour, 3);
    case CMYK: return deviceBytes(colour, 4);
    case NCOLOUR: break;
    }
    std::vector<std::uint8_t> bytes;
    for (const std::uint16_t value : colour.ncolour) bytes.push_back(sampleOf(value, colour.flags & COLOUR_16BIT));
    // A colour with fewer channels than the first one is filled up with 0 and one with more is
    // cut, so the bytes match the painter's planes.
    bytes.resize(paper_.size());
    return bytes;
}

void CHARTFRAME::patch(const KXCOMBOCOLOUR& colour, double x, double y, double width, double height)
{
    painter_->drawFilledRectangle(bytesOf(colour), MillimetresToInches(x), MillimetresToInches(y),
                                  MillimetresToInches(width), MillimetresToInches(height));
}

void CHARTFRAME::bar(double x, double y, double width, double height)
{
    painter_->drawFilledRectangle(black_, MillimetresToInches(x), MillimetresToInches(y), MillimetresToInches(width),
                                  MillimetresToInches(height));
}

void CHARTFRAME::paper(double x, double y, double width, double height)
{
    painter_->drawFilledRectangle(paper_, MillimetresToInches(x), MillimetresToInches(y), MillimetresToInches(width),
                                  MillimetresToInches(height));
}

void CHARTFRAME::text(std::string_view text, double x, double y, double points)
{
    painter_->drawText(text, black_, MillimetresToInches(x), MillimetresToInches(y), points);
}

void CHARTFRAME::footer(std::string_view instrument, double x, double points)
{
    const std::optional<OEMINFO> product = KXGetOEMInfo();
    const std::string date = KX_ctime(std::time(nullptr)).substr(0, 10);
    double left, top, right, bottom;
    // The extents cover what is drawn so far, so the footer belongs after everything else. At 10
    // points it goes 20 points below that.
    painter_->calculatePageExtents(left, top, right, bottom);
    painter_->drawText(std::string(instrument) + "   " + (product ? product->product : "") + "   " + date, black_,
                       MillimetresToInches(x), bottom + PointsToInches(2 * points), points);
}

unsigned chartPatchesPerRow(std::size_t colours, unsigned wanted, unsigned maximum, bool two_in_last_row)
{
    unsigned row = std::min(wanted ? wanted : 16, maximum);
    if (!two_in_last_row) return row;
    // Shortens the row until the last one holds at least two patches: 33 colours at 16 leave 1, at
    // 15 they leave 3, so 15 is taken.
    if (colours >= 3 && row && colours % row != 0)
        while (row && colours % row <= 1) --row;
    return row < 2 ? 0 : row;
}

std::string getSpectrophotometerLabelForRow(unsigned row)
{
    std::string label;
    // Letters count from 1 without a zero digit, so 1 is taken off before each division: row 26
    // becomes 27, gives A, leaves 1 and gives A again, thus AA. The lowest letter comes first,
    // hence the insertion at the front.
    for (++row; row; row = (row - 1) / 26) label.insert(label.begin(), char('A' + (row - 1) % 26));
    return label;
}
