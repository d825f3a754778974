// The IVEC drivers in the installed server, from a new printer to its print file.

#include "plugins/drivers/canon/ivec/testing/print_file_parts.h"
#include "tests/support/added_printer.h"

#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// The picture of one plane, as the mean byte of its quarters: top left, top right, bottom left, bottom right.
std::array<double, 4> quartersOf(const IVECFILE& file, char ink_code)
{
    const std::string table = file.planeTable();
    std::size_t plane = 0;
    while (table.at(2 + 2 * plane) != ink_code) ++plane;
    const auto rows = file.rows();
    std::array<double, 4> quarters{};
    for (std::size_t y = 0; y < rows.size(); ++y) {
        const std::string& pixels = rows[y].at(plane);
        for (std::size_t x = 0; x < pixels.size(); ++x)
            quarters[2 * y / rows.size() * 2 + 2 * x / pixels.size()] +=
                4.0 * std::uint8_t(pixels[x]) / double(rows.size() * pixels.size());
    }
    return quarters;
}

void expectWellFormed(const IVECFILE& file, const fs::path& scratch)
{
    std::string command = "cd '" + scratch.string() + "' && xmllint --noout";
    for (std::size_t i = 0; i < file.documents.size(); ++i) {
        const std::string name = "document" + std::to_string(i) + ".xml";
        std::ofstream(scratch / name) << file.documents[i];
        command += ' ' + name;
    }
    EXPECT_EQ(std::system(command.c_str()), 0);
}

}  // namespace

TEST(IvecPrinters, eachPrintsOnceItsMediaAreKnown)
{
    INSTALLATION server;
    server.start();
    const ADDEDPRINTER unknown(server, "drv-canon-pro4000");
    EXPECT_FALSE(unknown.added());
    EXPECT_THAT(unknown.said, HasSubstr("The media of the PRO-2000 are not known yet"));
    server.addStandIns();

    // clang-format off
    const struct { const char *driver, *colours, *quality; int planes, bits, dpi; } printers[] = {
        {"pro4000",      "cmyk",  "high",    12,  2, 600},
        {"pro4600",      "cmyk",  "draft",   12,  1, 300},
        {"pro4000s",     "black", "draft",    8,  1, 300},
        {"gp4000",       "cmyk",  "draft",   11,  1, 300},
        {"gp4600s",      "cmyk",  "high",     7,  2, 600},
        {"gp300",        "cmyk",  "draft",    6,  1, 300},
        {"tx4000",       "cmyk",  "high",     5,  2, 600},
        {"tz30000",      "black", "high",     5,  2, 600},
        {"tm5350",       "cmyk",  "draft",    5,  1, 300},
        {"tm5300",       "cmyk",  "draft",    5,  1, 300},
        {"pro1000-htm",  "rgb",   "high",     3, 10, 600},
        {"pro4000-htm",  "rgb",   "highest",  3, 12, 600},
        {"pro4600-htm",  "cmyk",  "high",     4,  8, 600},
        {"pro4000s-htm", "rgb",   "draft",    3,  8, 300},
        {"gp4000-htm",   "rgb",   "highest",  3, 12, 600},
        {"gp4600s-htm",  "cmyk",  "draft",    4,  8, 300},
        {"gp300-htm",    "rgb",   "high",     3, 10, 600},
        {"tx4000-htm",   "rgb",   "high",     3,  8, 600},
        {"tz30000-htm",  "cmyk",  "draft",    4,  8, 300},
        {"tm5350-htm",   "rgb",   "draft",    3,  8, 300},
        {"tm5300-htm",   "cmyk",  "draft",    4,  8, 300},
    };
    // clang-format on
    const fs::path page = server.root / "a]]><b";
    std::ofstream(page) << ADDEDPRINTER::small_page;
    for (const auto& printer : printers) {
        SCOPED_TRACE(printer.driver);
        const PRINTOUT out =
            ADDEDPRINTER(server, std::string("drv-canon-") + printer.driver,
                         {.colours = printer.colours, .options = {std::string("Print Quality=") + printer.quality}})
                .print(page);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const IVECFILE file(out.files[0]);
        expectWellFormed(file, server.root);
        EXPECT_THAT(file.parameters(0).child("ivec:jobname").text, HasSubstr("a]]><b"));
        EXPECT_EQ(file.planeTable().at(1), printer.planes);
        EXPECT_EQ(file.planeTable().at(3), printer.bits);
        EXPECT_EQ(std::ssize(file.rows()), printer.dpi);

        // The page has yellow and black above, cyan and magenta below.
        constexpr char blue = 4, yellow = 8, matte_black = 10;
        const std::string_view colours = printer.colours;
        const auto quarters = quartersOf(file, colours == "rgb" ? blue : colours == "cmyk" ? yellow : matte_black);
        if (colours == "rgb") EXPECT_LT(quarters[0] + 20, quarters[2]);
        else if (colours == "cmyk") EXPECT_GT(quarters[0], quarters[2] + 50);
        else EXPECT_GT(quarters[1], quarters[0] + 50);
    }
}
