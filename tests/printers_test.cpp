// Printers of every kind are set up with one command, and print rightly.
#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"

#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

void addRawDriver(const INSTALLATION& daemon)
{
    fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/raw_driver.so", daemon.root / "lib/drivers/heron.so");
    std::ofstream(daemon.root / "kit");
}

class Printers : public testing::Test {
protected:
    void SetUp() override
    {
        addRawDriver(server);
        server.start();
    }
    std::string allItems() const
    {
        std::string items;
        for (const std::string kind : {"destination", "printer", "media", "pagesetup", "26"})
            items += server.client("items " + kind);
        return items;
    }

    INSTALLATION server;
};

TEST_F(Printers, oneCommandSetsUpWhatTheDriverAsksFor)
{
    // clang-format off
    const struct { const char *arguments, *said, *question, *answer; } cases[] = {
        {"A 1400", "heron.so, rgb, 144 x 72 dpi", "settings media A", "Heron 1400  "},
        {"B heron.so --colours black --resolution 60", "black, 72 x 72 dpi", "show media B --all", "\"screening_method\": 0"},
        {"C drv-epson-sc-p9500 127.0.0.1:9", "It prints to 127.0.0.1:9", "show printer C", "\"flags\": 2097156"},
        {"D drv-epson-sc-p9500 --resolution 1200 --set 'Cutter Control=Auto Cutting Off'", "cmyk, 1200 x 1200 dpi", "settings media D", "Auto Cutting Off  "},
    };
    // clang-format on
    for (const auto& c : cases) {
        EXPECT_THAT(server.client(std::string("addprinter ") + c.arguments), HasSubstr(c.said));
        EXPECT_THAT(server.client(c.question), HasSubstr(c.answer));
        EXPECT_TRUE(fs::is_directory(server.root / "drop" / std::string(c.arguments, 1)));
    }
    const PRINTOUT out = ADDEDPRINTER(server, "drv-epson-sc-p9500").printDocument();
    EXPECT_TRUE(out.printed) << out.messages;
    EXPECT_THAT(out.files, testing::ElementsAre(HasSubstr("\x1b(G")));
}

TEST_F(Printers, nothingIsAddedWhenAStepFails)
{
    fs::copy_file(server.root / "lib/drivers/heron.so", server.root / "lib/drivers/twin.so");
    fs::remove(server.root / "kit");
    server.end(SIGTERM);
    server.start();
    const std::string before = allItems();
    const struct {
        const char *arguments, *said;
    } cases[] = {
        {"A heron.so", "The Heron kit is missing"},
        {"A 1300", "twin.so"},
        {"A 130", "No driver fits"},
        {"A heron.so --colours ncolour", "cmyk | rgb | grey | black"},
        {"A drv-epson-sc-p9500 --set 'Cutter Control=Perhaps'", "it can be"},
        {"SC-P9500 drv-epson-sc-p9500", "another item named"},
    };
    for (const auto& c : cases) {
        EXPECT_THAT(server.client(std::string("addprinter ") + c.arguments), HasSubstr(c.said));
        EXPECT_EQ(allItems(), before) << c.arguments;
    }
}

TEST_F(Printers, rgbAndGreyOfADocumentArriveAsTheyAre)
{
    const std::string page = document({"0 g 0 0 24 72 re f 0.4 g 24 0 24 72 re f 0 1 0 rg 48 0 24 72 re f"}, 72);
    const struct {
        const char* colours;
        std::vector<std::array<int, 3>> planes;  // black, grey and green in each
    } cases[] = {
        {"rgb", {{0, 102, 0}, {0, 102, 255}, {0, 102, 0}}},
        {"grey", {{0, 102, 220}}},
        {"black", {{255, 153, 35}}},
    };
    for (const auto& c : cases) {
        const PRINTOUT out =
            ADDEDPRINTER(server, "heron", {.colours = c.colours, .resolution = "8"}).printDocument(page);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        ASSERT_EQ(out.files[0].size(), 8 * 8 * c.planes.size());
        for (std::size_t plane = 0; plane < c.planes.size(); ++plane)
            for (std::size_t patch = 0; patch < 3; ++patch)
                EXPECT_NEAR(std::uint8_t(out.files[0][8 * plane + 3 * patch + 1]), c.planes[plane][patch], 1)
                    << c.colours << ", plane " << plane << ", patch " << patch;
    }
}

TEST_F(Printers, aMediaSetupThatDoesNotFitFailsTheJobAndSaysWhy)
{
    const struct {
        const char *change, *said;
    } cases[] = {
        {"x_resolution=0 y_resolution=0", "resolution of 0 x 0 dpi"},
        {"y_resolution=144", "144 x 144 dpi; it has 8 x 8, 72 x 72, 144 x 72"},
        {"driver_file_name=drv-epson-sc-p9500.so",
         "for the driver drv-epson-sc-p9500.so, but the printer of job page has heron.so"},
    };
    for (const auto& c : cases) {
        const ADDEDPRINTER printer(server, "heron");
        server.client("set media " + printer.name + ' ' + c.change);
        const PRINTOUT out = printer.printDocument();
        EXPECT_FALSE(out.printed);
        EXPECT_THAT(out.messages, HasSubstr(c.said));
    }
}

TEST_F(Printers, aPlotFileKeepsItsEnding)
{
    server.client("set system options+=" + std::to_string(SETTING_PLOT_UNDETECTED));
    std::ofstream(server.root / "plan.plt") << "IN;SP1;";
    EXPECT_THAT(server.client("print " + (server.root / "plan.plt").string()),
                testing::ContainsRegex("/plan_[0-9]+.plt\n"));
}

// The page's lower right corner is magenta: it comes last, and first in a bitmap file.
TEST(Thumbnails, areCompleteWhenADriverNeedsThemAlsoOnNodesAndSheets)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    addRawDriver(node);
    addRawDriver(master);
    switchOn(node);
    master.start();
    std::ofstream(master.root / "thumbnails.ps") << ADDEDPRINTER::small_page;
    const ADDEDPRINTER printer(master, "heron", {.resolution = "72"});
    for (const bool nested : {false, true}) {
        if (nested) {
            master.client("set media " + printer.name + " sheet_width=1 sheet_height=1");
            master.client("set pagesetup " + printer.name + " options3+=" + std::to_string(OPTION3_NESTING));
        }
        const PRINTOUT out = printer.print(master.root / "thumbnails.ps");
        ASSERT_TRUE(out.printed) << out.messages;
        const PRINTS prints = takePrints(master);
        unsigned bitmaps = 0;
        for (const std::string& file : prints) {
            if (!file.starts_with("BM")) continue;
            ++bitmaps;
            const auto* const corner = reinterpret_cast<const std::uint8_t*>(&file.at(54 + 3 * 31));
            EXPECT_LT(corner[1], 60) << "green, nested " << nested;
            EXPECT_GT(corner[2], 200) << "red, nested " << nested;
        }
        EXPECT_EQ(bitmaps, 2u) << "nested " << nested;
    }
}

}  // namespace
