// A printer of every kind is set up by its model's name alone, and prints with what its driver proposes.
#include "libs/libkx_canon/testing/ivec_printer.h"
#include "tests/support/added_printer.h"
#include "tests/support/standins.h"

#include <gmock/gmock.h>

using canon::fixture::IVECPRINTER;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr unsigned print_port = 9100;

TEST(Models, areSetUpByTheirNamesAndPrint)
{
    // clang-format off
    const struct { const char *model, *driver, *other_driver; } cases[] = {
        {"SC-P7560",       "drv-epson-sc-p9500.so",         "drv-epson-sc-p9500-htm.so"},
        {"SC-S80680L",     "drv-epson-sc-s80600.so",        "drv-epson-sc-s80600-htm.so"},
        {"WF-C869R",       "drv-epson-wf-c869r.so",         ""},
        {"SC-F6440",       "zud-ovoze-da-d6400-iza.so",     ""},
        {"SC-T5450",       "drv-epson-sc-t5400-htm.so",     ""},
        {"iPF785",         "drv-canon-ipf780.so",           "drv-canon-ipf780-htm.so"},
        {"iPF830",         "drv-canon-ipf830.so",           "drv-canon-ipf830-htm.so"},
        {"Designjet Z2600", "drv-hp-z5600.so",              "drv-hp-z5600-contone.so"},
        {"Latex 335",      "drv-hp-latex360.so",            ""},
        {"T1700dr",        "drv-hp-dj1700-contone.so",      ""},
        {"C941",           "drv-oki-pro-9000.so",           ""},
        {"JV400-130",      "drv-mimaki-jv400.so",           ""},
        {"TS2513L",        "drv-teckwin-ts2513l.so",        ""},
        {"XP6090",         "drv-xp6090.so",                 ""},
    };
    // clang-format on
    INSTALLATION server;
    server.addStandIns();
    server.start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.model);
        const ADDEDPRINTER printer(server, c.model);
        EXPECT_THAT(printer.said, HasSubstr(c.driver));
        if (*c.other_driver) {
            EXPECT_THAT(printer.said, HasSubstr(c.other_driver));
        }
        const PRINTOUT out = printer.printDocument();
        EXPECT_TRUE(out.printed && out.files.size() == 1) << out.messages;
    }
}

// Two printers of one driver: each gets the papers of its own model, also while the other's are known already.
TEST(Models, getTheirPapersFromTheirPrinters)
{
    using namespace canon::fixture;
    NETWORK network;
    IVECPRINTER first(network), second(network);
    second.model = "PRO-4100 series";
    second.serial_number = "SN2";
    second.media.clear();
    for (int paper = 0; paper < 75; ++paper) {
        const std::string number = std::to_string(100 + paper);
        second.media.push_back({.key = "paper" + number, .name = "Paper " + number, .black_inks = "PBK"});
    }
    for (IVECPRINTER* const printer : {&first, &second})
        printer->scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.start();
    const ADDEDPRINTER old(server, "PRO-2000", {.address = first.scripted.address});
    EXPECT_THAT(old.said, HasSubstr("It has 2 papers"));

    const ADDEDPRINTER added(server, "PRO-4100", {.address = second.scripted.address});
    EXPECT_THAT(added.said, HasSubstr("It has 75 papers"));
    EXPECT_THAT(server.client("settings media " + added.name), Not(HasSubstr("Glossy Photo")));
    EXPECT_TRUE(added.printDocument().printed);
    EXPECT_TRUE(waitUntil([&] { return !second.scripted.received(print_port).empty(); }));
}

}  // namespace
