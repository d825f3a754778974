#pragma once
// Compares the rows of a print file with the lines that the pipeline gave the driver. The server must dump them:
// its system options hold SETTING_DUMP_COLOURSPACE and SETTING_DUMP_SCREENING.

#include "plugins/drivers/canon/common/testing/raster_reader.h"
#include "tests/support/installation.h"

#include "kxlib/raster/ovimg.h"

#include <cmath>
#include <gtest/gtest.h>
#include <set>

// This is the last dump of the page, which is the screened one where there is one. All dumps are removed.
inline std::unique_ptr<OVIMG> takeDump(const INSTALLATION& server)
{
    std::set<std::filesystem::path> dumps;
    for (const auto& entry : std::filesystem::directory_iterator(server.root / "raster"))
        if (entry.path().filename().string().starts_with("aaa_ovsepsDump")) dumps.insert(entry);
    auto dump = dumps.empty() ? nullptr : OVIMG_Open(*dumps.rbegin());
    for (const auto& path : dumps) std::filesystem::remove(path);
    return dump;
}

// This is what a sample of the pipeline's line must be at the printer's depth.
inline unsigned levelOf(const SCANLINEBUF& line, unsigned plane, unsigned x, unsigned bits)
{
    const double top = (1 << bits) - 1;
    if (line.bits == 8) return unsigned(std::lround(line.plane(plane)[x] * top / 255));
    if (line.bits == 16)
        return unsigned(std::lround(reinterpret_cast<const std::uint16_t*>(line.plane(plane))[x] * top / 65535));
    unsigned dot = 0;
    for (unsigned bit = 0; bit < bits; ++bit) dot |= (line.plane(plane * bits + bit)[x / 8] >> (7 - x % 8) & 1) << bit;
    return dot;
}

// `sources` has a hexadecimal digit for each plane of a row, the plane of the line that it prints, or '-' for none.
// Every source must have a picture, or the comparison would say nothing.
inline void expectTheSamePicture(const std::vector<RASTERROW>& rows, unsigned bits, const std::string& sources,
                                 OVIMG& dump)
{
    const auto line = scanlinebufAlloc(OVIMG_Format(OVIMG_Header(dump)));
    ASSERT_EQ(rows.size(), OVIMG_Header(dump).height);
    ASSERT_EQ(rows[0].size(), sources.size());
    std::vector<std::set<unsigned>> levels(sources.size());
    for (unsigned y = 0; y < rows.size(); ++y) {
        ASSERT_EQ(OVIMG_ReadScanlineSB(dump, *line, y), 0);
        for (std::size_t plane = 0; plane < sources.size(); ++plane) {
            const std::string& pixels = rows[y][plane];
            if (sources[plane] == '-') {
                ASSERT_EQ(pixels, "") << "plane " << plane;
                continue;
            }
            const auto source = unsigned(std::stoi(sources.substr(plane, 1), nullptr, 16));
            ASSERT_LT(source * (bits < 8 ? bits : 1), line->channels);
            // A row is filled up to a whole group of pixels.
            const unsigned group = bits < 8 ? 8 : bits == 10 ? 4 : bits == 12 ? 2 : 1;
            if (!pixels.empty()) {
                ASSERT_EQ(pixels.size() * 8, (line->width + group - 1) / group * group * bits);
            }
            for (unsigned x = 0; x < line->width; ++x) {
                const unsigned level = levelOf(*line, source, x, bits);
                ASSERT_EQ(pixelOf(pixels, x, bits), level) << "plane " << plane << " at " << x << ", " << y;
                levels[plane].insert(level);
            }
        }
    }
    for (std::size_t plane = 0; plane < sources.size(); ++plane)
        EXPECT_TRUE(sources[plane] == '-' || levels[plane].size() > 1) << "plane " << plane << " has no picture";
}
