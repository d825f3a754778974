// Documents through the installed server, to the print files of the office printers.

#include "plugins/drivers/escpr/testing/stream_reader.h"
#include "tests/support/added_printer.h"

#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "kxlib/raster/ovimg.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

using PICTURE = std::vector<std::string>;  // rows of pixels

// Each page is wider and longer than the one before it, and has a ramp, a slanted bar and bare paper.
std::string documentOf(unsigned pages)
{
    return "%!PS\n1 1 " + std::to_string(pages) + R"( { /page exch def
        << /PageSize [40 page add 20 page add] >> setpagedevice
        0 0.1 30 { /x exch def x 30 div 0.2 1 x 30 div sub setrgbcolor x 2 0.1 8 rectfill } for
        0 setgray 3 12 moveto 20 19 lineto stroke showpage } for
    )";
}

PICTURE pictureOf(OVIMG& dump)
{
    const OVIMGHEADER& header = OVIMG_Header(dump);
    const auto line = scanlinebufAlloc(OVIMG_Format(header));
    PICTURE picture(header.height);
    for (unsigned y = 0; y < header.height; ++y) {
        EXPECT_EQ(OVIMG_ReadScanlineSB(dump, *line, y), 0);
        for (unsigned x = 0; x < header.width; ++x)
            for (unsigned plane = 0; plane < header.colour_count; ++plane) picture[y] += char(line->plane(plane)[x]);
    }
    return picture;
}

// The pages that the pipeline has dumped, from the shortest to the longest. The dumps are removed.
std::vector<PICTURE> takeDumps(const INSTALLATION& server)
{
    std::vector<fs::path> paths;
    for (const auto& entry : fs::directory_iterator(server.root / "raster"))
        if (entry.path().filename().string().starts_with("aaa_ovsepsDump")) paths.push_back(entry);
    std::vector<PICTURE> pages;
    for (const fs::path& path : paths) {
        if (const auto dump = OVIMG_Open(path)) pages.push_back(pictureOf(*dump));
        fs::remove(path);
    }
    std::ranges::sort(pages, {}, &PICTURE::size);
    return pages;
}

PICTURE upsideDown(PICTURE picture, unsigned pixel_bytes)
{
    std::ranges::reverse(picture);
    for (std::string& row : picture) {
        std::ranges::reverse(row);
        for (auto pixel = row.begin(); pixel != row.end(); pixel += pixel_bytes)
            std::reverse(pixel, pixel + pixel_bytes);
    }
    return picture;
}

// The lower right corner of a side, as large as the page. A turned page that is smaller than its sheet lies there.
PICTURE farCorner(const PICTURE& side, const PICTURE& page)
{
    PICTURE corner(side.end() - std::ssize(page), side.end());
    for (std::string& row : corner) row.erase(0, row.size() - page[0].size());
    return corner;
}

}  // namespace

TEST(EscprPrinters, printWhatThePipelineGaveThem)
{
    const struct {
        const char *what, *driver;
        PRINTERCHOICES choices;
        std::string sides;  // of the job; 'u': upright, 't': turned. More than one make a duplex job.
    } cases[] = {
        // clang-format off
        {"colour",     "drv-epson-wf-r8590", {.colours = "rgb"},                                     "u"},
        {"grey draft", "drv-epson-wf-c869r", {.colours = "grey", .resolution = "300"},               "u"},
        {"long edge",  "drv-epson-wf-c869r", {.colours = "rgb"},                                     "utut"},
        {"in grey",    "drv-epson-wf-r8590", {.colours = "grey"},                                    "ut"},
        {"short edge", "drv-epson-wf-r8590", {.colours = "rgb", .options = {"Binding Edge=Short"}},  "uu"},
        // clang-format on
    };
    INSTALLATION server;
    server.start();
    server.client("set system options+=" + std::to_string(SETTING_DUMP_COLOURSPACE));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const bool duplex = c.sides.size() > 1, grey = c.choices.colours == "grey";
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        if (duplex) server.client("set pagesetup " + printer.name + " job_flags2+=" + std::to_string(JOB2_DUPLEX));
        const PRINTOUT out = printer.printDocument(documentOf(unsigned(c.sides.size())));
        ASSERT_EQ(out.files.size(), 1u) << out.messages;

        const ESCPRSTREAM stream = ESCPRREADER(out.files[0]).read();
        const std::vector<PICTURE> pages = takeDumps(server);
        EXPECT_EQ(stream.duplex, duplex);
        ASSERT_EQ(stream.sides.size(), c.sides.size());
        ASSERT_EQ(pages.size(), c.sides.size());
        for (std::size_t i = 0; i < pages.size(); ++i) {
            const PICTURE turned = upsideDown(pages[i], grey ? 1 : 3);
            EXPECT_TRUE(turned != pages[i]) << "the page is not blank";
            EXPECT_EQ(pages[i].back().back(), '\xFF') << "bare paper";
            EXPECT_EQ(stream.sides[i].grey, grey);
            const PICTURE& side = stream.sides[i].rows;
            ASSERT_GE(side.size(), pages[i].size());
            ASSERT_GE(side[0].size(), pages[i][0].size());
            EXPECT_TRUE(c.sides[i] == 't' ? farCorner(side, turned) == turned : side == pages[i]) << "side " << i + 1;
        }
    }
}
