/*
 * Builds the job that has the printer measure a chart it has printed. The page is described in two
 * ways: as PJL and raster commands for the paper, and as a 100-byte block that gives the positions
 * of the patches in dots. makeMeasureJob collects both in one buffer and wraps them as raw data
 * between the CPCA2 start and end packets. The start packets and the PJL both take their paper
 * from paperSize, so the two descriptions agree.
 */
#include "libs/libkx_canon/spectro/measure_job.h"

#include "kxlib/system/units.h"
#include "libs/libkx_canon/cpca2/job.h"
#include "libs/libkx_canon/spectro/chart.h"

#include <algorithm>
#include <array>

namespace canon {

namespace {

constexpr unsigned shortest_paper = 2032;  // tenths of a millimetre
constexpr std::uint8_t glossy_paper = 39;
// The chart's drawing lies so far inside its page, in inches.
constexpr double chart_inset_x = 0.1, chart_inset_y = 0.2;
enum : unsigned { METHOD_MEASURE = 0x4034, METHOD_AFTER_MEASURING = 0x4035 };

struct PAPERSIZE {
    unsigned width, length;  // tenths of a millimetre
};

// Halves go up, so 1059.91 becomes 1060. The detour through long long keeps a negative value
// defined, which a direct cast from double to unsigned would not.
unsigned rounded(double value) { return static_cast<unsigned>(static_cast<long long>(value + 0.5)); }
// The start is added before rounding, so a position is rounded once: 2 mm at 600 dpi from dot 1381
// is 1381 + 47.24, which gives 1428.
unsigned dots(double millimetres, double dpi, unsigned from = 0)
{
    return rounded(from + MillimetresToInches(millimetres) * dpi);
}

// Dots become tenths of a millimetre, the unit of the margins. At 600 dpi a width of 2362 dots is
// 999.91, and margins of 30 and 30 make it 1060. A length of 1181 dots with margins of 50 and 50
// comes to 600 and is raised to 2032.
PAPERSIZE paperSize(const CANONSPECTROJOBINFO& info, const RIPJOBPAGE& page)
{
    const double width = InchesToMillimetres(page.width / page.x_resolution) * 10 + info.leftMargin + info.rightMargin;
    const double length =
        InchesToMillimetres(page.height / page.y_resolution) * 10 + info.topMargin + info.bottomMargin;
    return {rounded(width), std::max(rounded(length), shortest_paper)};
}

void appendStartPackets(KXMEMBUF& job, const CANONSPECTROJOBINFO& info, PAPERSIZE paper, bool label_follows)
{
    const std::uint8_t measure[] = {2}, afterwards[] = {std::uint8_t(label_follows ? 2 : 3)};
    appendCPCA2JobStart(job, {.name = "orvane S Job"});
    appendCPCA2Packet(job, CPCA2_SET_JOB, {0x00, 0x0D, 0x04});
    appendCPCA2Packet(job, CPCA2_SET_JOB, {0x07, 0xD7, 0x00, 0x01});
    appendCPCA2ApplicationKey(job);
    appendCPCA2Method(job, 0, METHOD_AFTER_MEASURING, afterwards);
    appendCPCA2Method(job, 0, METHOD_MEASURE, measure);
    appendCPCA2DocumentStart(job);
    appendCPCA2Packet(job, CPCA2_SET_DOCUMENT, {0x00, 0x2E, 0x7B, 0x00, 0x00});
    appendCPCA2Packet(job, CPCA2_SET_DOCUMENT, {0x07, 0xD7, 0x00, 0x01});
    appendCPCA2Packet(job, CPCA2_SET_DOCUMENT, {0x07, 0xFA, info.quality});
    if (info.cutMethod != 0) appendCPCA2Packet(job, CPCA2_SET_DOCUMENT, {0x08, 0xA9, info.cutMethod});
    appendCPCA2Paper(job, info.mediaClass != 0 ? info.mediaClass : glossy_paper, paper.width, paper.length, 0x03);
    // Flag and code travel together, so one of them being set sends both: flag 0 with code 9 goes
    // out as 00 09.
    if (info.mediaFlag != 0 || info.mediaCode != 0)
        appendCPCA2Packet(job, CPCA2_SET_DOCUMENT, {0x08, 0xA6, 0x01, info.mediaFlag, info.mediaCode});
    appendCPCA2Packet(job, CPCA2_SET_DOCUMENT, {0x09, 0x27, 0x02});
}

int appendPageSetup(KXMEMBUF& data, const CANONSPECTROJOBINFO& info, const PAGESETUP& pagesetup, const RIPJOBPAGE& page)
{
    const int x_dpi = static_cast<int>(page.x_resolution), y_dpi = static_cast<int>(page.y_resolution);
    const PAPERSIZE paper = paperSize(info, page);
    data.puts("\33%-12345X@PJL\n@PJL RESET\n");
    data.printf("@PJL SET HRESOLUTION=%d\n", x_dpi);
    data.printf("@PJL SET VRESOLUTION=%d\n", y_dpi);
    data.puts("@PJL SET PAPER=CUSTOM\n");
    data.printf("@PJL SET PAPERWIDTH=%d\n", paper.width);
    data.printf("@PJL SET PAPERLENGTH=%d\n", paper.length);
    data.printf("@PJL SET TOPMARGIN=%d\n", info.topMargin);
    data.printf("@PJL SET BOTTOMMARGIN=%d\n", info.bottomMargin);
    data.printf("@PJL SET LEFTMARGIN=%d\n", info.leftMargin);
    data.printf("@PJL SET RIGHTMARGIN=%d\n", info.rightMargin);
    data.puts("\33%0A\33E\33&a1N\33*p0X\33*p0Y");
    // The planes are set up ahead of the resolution and the start of the raster. A driver without
    // the callback is accepted. After a failure the data is half written, and makeMeasureJob drops
    // it.
    if (info.appendPlaneSetup && info.appendPlaneSetup(pagesetup, data) < 0) return -1;
    if (x_dpi == y_dpi) data.printf("\33*t%dR", x_dpi);
    else data.printf("\33$r%dX\33$r%dY", x_dpi, y_dpi);
    data.puts("\33*r0A");
    return 0;
}

std::array<std::uint8_t, 100> chartMeasureBlock(std::uint8_t chart_data_byte, const RIPJOBPAGE& page)
{
    const double x_dpi = page.x_resolution, y_dpi = page.y_resolution;
    const unsigned patches = page.calcheck_chart->patches.size(), columns = page.calcheck_chart->patches_per_row;
    // Rounds up in whole numbers: 37 patches in 16 columns give 36 / 16 + 1 = 3 rows. The
    // subtraction is unsigned, so the chart needs at least one patch.
    const unsigned rows = (patches - 1) / columns + 1;
    const unsigned left = chartLeft(page);
    const unsigned top = rounded(page.y_position + (MillimetresToInches(CHART_TOP) + chart_inset_y) * y_dpi);
    // clang-format off
    const struct { unsigned offset, size, value; } fields[] = {
        // offset, size, value
        { 0, 1, 0x0A},
        { 1, 1, chart_data_byte},
        { 8, 2, 0x0101},
        {11, 1, 0x4B},
        {15, 1, 0x96},
        {20, 1, 0x04},
        {24, 4, dots(2, y_dpi, page.y_position + page.height)},
        {40, 1, 0x01},
        {44, 1, 0x01},
        {48, 4, left},
        {52, 4, top},
        {56, 4, patches},
        {60, 2, columns},
        {62, 2, rows},
        {64, 2, dots(PATCH_WIDTH, x_dpi)},
        {66, 2, dots(PATCH_HEIGHT, y_dpi)},
        {68, 4, dots(positioningBarIndent(columns), x_dpi, left)},
        {72, 4, dots(rows * PATCH_HEIGHT, y_dpi, top)},
        {76, 2, 0x0102},
        {78, 1, 0x02},
    };
    // clang-format on
    std::array<std::uint8_t, 100> block{};
    // Stores each value with its highest byte first: 1428 in four bytes becomes 00 00 05 94. Bytes
    // that no field covers stay zero.
    for (const auto& field : fields)
        for (unsigned byte = 0; byte < field.size; ++byte)
            block[field.offset + byte] = field.value >> 8 * (field.size - 1 - byte);
    return block;
}

}  // namespace

unsigned chartLeft(const RIPJOBPAGE& page)
{
    return rounded(page.x_position + (MillimetresToInches(CHART_LEFT) + chart_inset_x) * page.x_resolution);
}

std::optional<KXMEMBUF> makeMeasureJob(const CANONSPECTROJOBINFO& info, const PAGESETUP& pagesetup,
                                       const RIPJOBPAGE& chart_page, bool label_follows)
{
    KXMEMBUF data;
    if (appendPageSetup(data, info, pagesetup, chart_page) != 0) return std::nullopt;
    canonDoGeneralPurposeData(data, chartMeasureBlock(info.chartDataByte, chart_page));

    KXMEMBUF job;
    appendStartPackets(job, info, paperSize(info, chart_page), label_follows);
    canonSendRawData(job, data, CPCA2_MORE_FOLLOWS);
    // These commands end the raster and the page begun by appendPageSetup. They join whatever the
    // first call has left in the buffer, so a short job goes out as one raw packet, and the second
    // call, without the flag, closes the data.
    data.puts("\33*rC\33$E\33%-12345X");
    canonSendRawData(job, data, 0);
    appendCPCA2JobEnd(job);
    return job;
}

}  // namespace canon
