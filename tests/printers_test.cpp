// Printers of every kind are set up with one command, and print rightly.
#include "tests/support/added_printer.h"

#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

class Printers : public testing::Test {
protected:
    void SetUp() override
    {
        fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/raw_driver.so", server.root / "lib/drivers/heron.so");
        std::ofstream(server.root / "kit");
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

}  // namespace
