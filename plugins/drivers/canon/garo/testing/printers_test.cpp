// The GARO drivers in the installed server.

#include "plugins/drivers/canon/garo/testing/garo_printer.h"
#include "plugins/drivers/canon/garo/testing/print_file_reader.h"
#include "tests/support/added_printer.h"
#include "tests/support/scripted_printer.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>

using namespace canon::fixture;
using testing::AllOf;
using testing::HasSubstr;

namespace {

// This is the mean byte in the left or the right half of a plane, over ten rows.
double meanOf(const std::vector<std::vector<std::string>>& rows, std::size_t first_row, std::size_t plane, bool right)
{
    double sum = 0;
    for (std::size_t y = first_row; y < first_row + 10; ++y) {
        const std::string& pixels = rows.at(y).at(plane);
        const std::size_t half = pixels.size() / 2;
        for (const unsigned char byte : pixels.substr(right ? half : 0, half)) sum += byte / double(half);
    }
    return sum / 10;
}

}  // namespace

TEST(GaroPrinters, eachPrints)
{
    INSTALLATION server;
    server.start();
    EXPECT_THAT(ADDEDPRINTER(server, "drv-canon-ipf780-htm").said, HasSubstr("Could not create Canon media library"));
    EXPECT_TRUE(ADDEDPRINTER(server, "drv-canon-ipf780").printDocument().printed);
    server.addStandIns();

    // clang-format off
    const struct { const char *driver, *colours, *medium; std::size_t planes, rows, row_bytes; } printers[] = {
        {"ipf780",        "cmyk",  "Canon Coated Paper", 4, 1200, 300},
        {"ipf830",        "black", "Plain Paper",        4, 1200, 150},
        {"ipf8400se",     "cmyk",  "Plain Paper",        4, 1200, 150},
        {"ipf780-htm",    "rgb",   "Glossy Photo Paper", 3,  600, 750},
        {"ipf830-htm",    "grey",  "Plain Paper",        1,  300, 300},
        {"ipf8400se-htm", "cmyk",  "Coated Paper",       4,  600, 600},
        {"ipf815-htm",    "rgb",   "Coated Paper",       3,  600, 600},
    };
    // clang-format on
    const std::filesystem::path page = server.root / "a]]><b";
    std::ofstream(page) << ADDEDPRINTER::small_page;
    for (const auto& printer : printers) {
        SCOPED_TRACE(printer.driver);
        const std::string colours = printer.colours, medium = printer.medium;
        const PRINTOUT out =
            ADDEDPRINTER(server, std::string("drv-canon-") + printer.driver,
                         {.colours = colours, .options = {"Media Type=" + medium, "Print Quality=Normal"}})
                .print(page);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const GAROFILE file(out.files[0]);
        EXPECT_THAT(file.packets, HasSubstr("61 5D 5D 3E 3C 62"));
        const auto rows = file.rows;
        ASSERT_EQ(rows.size(), printer.rows);
        ASSERT_EQ(rows[20].size(), printer.planes);
        EXPECT_EQ(rows[20][0].size(), printer.row_bytes);

        // The page has yellow and black above, cyan and magenta below. The first plane is black, grey or red.
        const double on_yellow = meanOf(rows, 20, 0, false), on_black = meanOf(rows, 20, 0, true);
        if (printer.planes == 4) EXPECT_GT(on_black, on_yellow + 50);
        else EXPECT_GT(on_yellow, std::max(on_black + 50, 180.0));
        if (colours == "cmyk") {
            EXPECT_GT(meanOf(rows, 20, 3, false), meanOf(rows, printer.rows - 20, 3, false) + 50);
        }
    }
}

TEST(GaroPrinters, showTheirStatusAndAreMaintained)
{
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(administration_port, [](const std::string& asked) { return answerTo(asked, usualAnswers()); });
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.start();
    const ADDEDPRINTER added(server, "drv-canon-ipf780", {.address = printer.address});
    ASSERT_TRUE(added.added()) << added.said;

    const auto shown = [&] { return server.client("printer " + added.name); };
    EXPECT_TRUE(waitUntil([&] { return shown().find("Serial Number") != std::string::npos; }));
    EXPECT_THAT(shown(), AllOf(testing::ContainsRegex("State .*[sS]leep"), HasSubstr("Cyan, 40 %"),
                               HasSubstr("Matte Black, 0 %, empty"), HasSubstr("Maintenance Tank, 60 %"),
                               HasSubstr("Media Loaded : 50000.00 x 914.40 mm"), HasSubstr("Canon iPF785")));

    const std::pair<std::string, std::string> functions[] = {
        {"Nozzle check print", "00 67 71"},
        {"Head Clean", "00 68 01 01 0E"},
        {"Auto Nozzle Check", "00 67 8E"},
        {"Paper Feed Amount Adjustment", "00 67 75"},
    };
    for (const auto& [name, method] : functions) {
        const std::string said = server.client("maintain " + added.name + " '" + name + "'");
        const auto isIt = [wanted = hex("00 00 02 59 " + method)](const std::string& packet) {
            return packet.starts_with(hex("CD CA 10 00 00 1D")) && packet.substr(20) == wanted;
        };
        EXPECT_TRUE(waitUntil([&] { return std::ranges::any_of(printer.received(administration_port), isIt); }))
            << name << ": " << said;
    }
    // The empty jobs of these functions don't hold up the printer's queue.
    const PRINTOUT out = added.printDocument();
    EXPECT_TRUE(out.printed) << out.messages;
    EXPECT_EQ(server.end(SIGTERM), 0);
}
