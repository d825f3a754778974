/*
 * Turns print files of several formats into pages whose ink can be asked for dot by dot, and
 * measures marks on such pages. Each reader has its file parsed, then moves the rows into a
 * closure that becomes the page's ink function, so samples are unpacked only when somebody asks
 * for them. Samples that stand for light are turned round there, so that 0 is bare paper and 1
 * full ink whatever the format. The measuring functions at the end use only the page's size and
 * these functions, and so work for all formats alike.
 */
#include "tests/support/printed_pages.h"

#include "plugins/drivers/canon/garo/testing/print_file_reader.h"
#include "plugins/drivers/canon/ivec/testing/print_file_reader.h"
#include "plugins/drivers/escp2/testing/stream_reader.h"
#include "plugins/drivers/escpr/testing/stream_reader.h"
#include "plugins/drivers/other/testing/readers.h"
#include "tests/support/standins.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {

// Rows of packed dots, a list for each ink. Rows that are missing or too short are bare.
PRINTEDPAGE pageOfDots(std::vector<std::vector<std::string>> inks, unsigned bits, unsigned height)
{
    std::size_t longest = 0;
    for (std::vector<std::string>& rows : inks) {
        // This evens out the lists both ways: missing rows become empty ones, and rows below the
        // page's end are dropped.
        rows.resize(height);
        for (const std::string& row : rows) longest = std::max(longest, row.size());
    }
    // The width comes from whole bytes and so may count padding at the end of a row: 13 bytes with
    // 2 bits a dot make 52 dots. It and the number of planes are taken before the rows move into
    // the closure.
    const unsigned width = unsigned(longest * 8 / bits), planes = unsigned(inks.size());
    return {width, height, planes, [inks = std::move(inks), bits](unsigned plane, unsigned x, unsigned y) {
                const std::string& row = inks[plane][y];
                if (x * bits / 8 >= row.size()) return 0.0;
                const unsigned largest = (1u << bits) - 1;
                // The first dot lies in the highest bits, and no dot may straddle two bytes. With
                // 2 bits, dot 5 starts at bit 10, which is bit 2 of byte 1; the shift is 8 - 2 - 2
                // = 4, and a byte 0x1B gives 1 of 3, a third of full ink.
                return double(std::uint8_t(row[x * bits / 8]) >> (8 - bits - x * bits % 8) & largest) / largest;
            }};
}

PRINTEDPAGE pageOfInks(readers::DOTS dots)
{
    // Braces evaluate their members from left to right, so the sizes are read before the last
    // member moves the dots away.
    return {dots.width, dots.height, unsigned(dots.inks.size()),
            [dots = std::move(dots)](unsigned plane, unsigned x, unsigned y) {
                return double(dots.at(dots.inks[plane], x, y)) / ((1u << dots.bits) - 1);
            }};
}

// `is_light`: the samples are light, and bare paper has the largest.
PRINTEDPAGE pageOfRaster(std::vector<RASTERROW> rows, unsigned bits, bool is_light)
{
    std::size_t longest = 0;
    for (const RASTERROW& row : rows)
        for (const std::string& plane : row) longest = std::max(longest, plane.size());
    // The first row tells the number of planes for all; without any row at() throws.
    const unsigned height = unsigned(rows.size()), planes = unsigned(rows.at(0).size());
    return {unsigned(longest * 8 / bits), height, planes,
            [rows = std::move(rows), bits, is_light](unsigned plane, unsigned x, unsigned y) {
                if (rows[y][plane].empty()) return 0.0;  // a row without data is bare
                const double sample = double(pixelOf(rows[y][plane], x, bits)) / ((1u << bits) - 1);
                return is_light ? 1 - sample : sample;
            }};
}

}  // namespace

double PRINTEDPAGE::darkness(unsigned x, unsigned y) const
{
    double most = 0;
    for (unsigned plane = 0; plane < planes; ++plane) most = std::max(most, ink(plane, x, y));
    return most;
}

PRINTEDPAGE pageOfPixels(std::vector<std::string> rows, unsigned planes)
{
    // The first row sets the width, and the others must be as long, since the closure doesn't
    // check. A sample of 255 becomes 0, one of 51 becomes 0.8.
    const unsigned width = unsigned(rows.at(0).size() / planes), height = unsigned(rows.size());
    return {width, height, planes, [rows = std::move(rows), planes](unsigned plane, unsigned x, unsigned y) {
                return 1 - std::uint8_t(rows[y][x * planes + plane]) / 255.0;
            }};
}

PRINTEDPAGES readEscp2Pages(const std::string& file)
{
    const ESCP2STREAM stream = ESCP2READER(file).read();
    std::map<unsigned, std::vector<std::string>> inks;  // by their colour ids; one that isn't used has no bands
    // Naming the ids here gives each ink a plane even when the file doesn't use it, so a plane's
    // number doesn't depend on the print. The map sorts by id: id 4 is plane 3, id 8 is plane 5.
    for (const unsigned id : {0, 1, 2, 4, 5, 8, 10, 11, 16, 17, 18, 48}) inks[id];
    unsigned bits = 1;
    for (const ESCP2BAND& band : stream.bands) {
        std::vector<std::string>& rows = inks[band.colour_id];
        bits = band.bits;
        rows.resize(band.line);
        rows.insert(rows.end(), band.pixels.begin(), band.pixels.end());
    }
    // The parameters of this command begin with the page's top and bottom, 32 bits each. Their
    // difference is the height to which pageOfDots cuts or fills every ink.
    const auto page = std::ranges::find(stream.commands, "(c", &ESCP2COMMAND::name);
    std::uint32_t top = 0, bottom = 0;
    std::memcpy(&top, page->parameters.data(), sizeof top);
    std::memcpy(&bottom, page->parameters.data() + sizeof top, sizeof bottom);
    std::vector<std::vector<std::string>> planes;
    for (auto& [id, rows] : inks) planes.push_back(std::move(rows));
    return {pageOfDots(std::move(planes), bits, bottom - top)};
}

PRINTEDPAGES readEscprPages(const std::string& file)
{
    ESCPRSTREAM stream = ESCPRREADER(file).read();
    // Reads four bytes, the highest first: 00 00 01 2C is 300. A header that is too short makes
    // at() throw.
    const auto number = [&](std::size_t at) {  // of the printable area
        unsigned value = 0;
        for (std::size_t i = at; i < at + 4; ++i) value = value << 8 | std::uint8_t(stream.header["setj"].at(i));
        return value;
    };
    const unsigned width = number(12), height = number(16);
    PRINTEDPAGES sides;
    for (ESCPRSIDE& side : stream.sides) {
        const bool is_back = sides.size() % 2 == 1;  // bound on the long edge, it is printed upside down
        const PRINTEDPAGE print = pageOfPixels(std::move(side.rows), side.grey ? 1 : 3);
        if (!is_back) sides.push_back(print);
        else
            sides.push_back({width, height, print.planes, [=](unsigned plane, unsigned x, unsigned y) {
                                 // Half a turn within the printable area, not within the rows that
                                 // were sent, which may cover less of it. In an area 1000 wide,
                                 // column 0 shows column 999 of the print, and that is bare if the
                                 // print has only 800.
                                 const unsigned left = width - 1 - x, top = height - 1 - y;
                                 return left < print.width && top < print.height ? print.ink(plane, left, top) : 0;
                             }});
    }
    return sides;
}

PRINTEDPAGES readOkiPages(const std::string& file)
{
    PRINTEDPAGES sides;
    for (readers::DOTS& side : readers::readOki(file).pages) sides.push_back(pageOfInks(std::move(side)));
    return sides;
}

PRINTEDPAGES readIvecPages(const std::string& file)
{
    constexpr int rgb = 2;
    IVECFILE job(file);
    // The depth of the first plane is used for all planes.
    return {pageOfRaster(std::move(job.rows), job.planes.at(0).bits, job.format == rgb)};
}

PRINTEDPAGES readGaroPages(const std::string& file)
{
    GAROFILE job(file);
    // Four planes are taken as inks, any other number as light.
    return {pageOfRaster(std::move(job.rows), job.bits, job.planes != 4)};
}

PRINTEDPAGES readFlatbedPages(const std::string& file) { return {pageOfInks(readers::readFlatbed(file, "CMYK").page)}; }

PRINTEDPAGES readPamPages(const std::string& file)
{
    PRINTEDPAGES pages;
    for (PAMIMAGE& image : readPam(file)) {
        // These are copied first because the image moves into the closure below.
        const unsigned width = image.width, height = image.height, planes = image.depth;
        const bool is_light = image.channels == "RGB";
        pages.push_back(
            {width, height, planes, [image = std::move(image), is_light](unsigned plane, unsigned x, unsigned y) {
                 const double sample = double(image.at(x, y, plane)) / image.maxval;
                 return is_light ? 1 - sample : sample;
             }});
    }
    return pages;
}

INKFRAME frameOn(const PRINTEDPAGE& page) { return frameAround(page, page.width / 2, page.height / 2); }

// Looks along the row and the column through the given pixel. An edge stays at -1 when no ink is
// met, and a single line is both first and last.
INKFRAME frameAround(const PRINTEDPAGE& page, unsigned middle_x, unsigned middle_y)
{
    // A line is dark where most of its dots around the middle are: a screen may leave out some.
    constexpr unsigned reach = 4;
    const auto find = [](unsigned length, unsigned middle, unsigned width, const auto& darkness, double& first,
                         double& last) {
        // Up to nine dots across are looked at, fewer at the border of the page: around 2 they are
        // 0 to 6.
        const unsigned from = middle > reach ? middle - reach : 0, to = std::min(width, middle + reach + 1);
        // One step more than there are pixels: it counts as bare and so closes a stretch that runs
        // up to the edge.
        for (unsigned at = 0, start = 0; at <= length; ++at) {
            unsigned dark = 0;
            for (unsigned i = from; i < to && at < length; ++i) dark += darkness(at, i) > 0.5;
            // More than half must be dark, five of nine. A bare position ends the stretch that
            // began at `start`, if there is one.
            if (2 * dark > to - from) continue;
            if (at > start) {
                // Pixel n reaches from n to n + 1, so dark pixels 10 and 11, with `start` 10 and
                // `at` 12, have their middle at 11.0.
                last = (start + at) / 2.0;
                if (first < 0) first = last;
            }
            start = at + 1;
        }
    };
    const auto across = [&](unsigned x, unsigned y) { return page.darkness(x, y); };
    // Swaps the coordinates, so that the same search serves both directions.
    const auto down = [&](unsigned y, unsigned x) { return page.darkness(x, y); };
    INKFRAME frame;
    find(page.width, middle_y, page.height, across, frame.left, frame.right);
    find(page.height, middle_x, page.width, down, frame.top, frame.bottom);
    return frame;
}

std::vector<double> inksAt(const PRINTEDPAGE& page, double x, double y, double reach)
{
    std::vector<double> inks(page.planes);
    // The bounds are cut to whole pixels and the far ones are excluded: 50.5 with a reach of 3
    // takes columns 47 to 52. The square must lie on the page and hold at least one pixel, as
    // nothing here clips it.
    const auto left = unsigned(x - reach), right = unsigned(x + reach), top = unsigned(y - reach),
               bottom = unsigned(y + reach);
    for (unsigned plane = 0; plane < page.planes; ++plane) {
        for (unsigned row = top; row < bottom; ++row)
            for (unsigned column = left; column < right; ++column) inks[plane] += page.ink(plane, column, row);
        inks[plane] /= double(right - left) * (bottom - top);
    }
    return inks;
}
