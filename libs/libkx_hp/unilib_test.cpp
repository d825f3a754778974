#include "libs/libkx_hp/unilib.h"

#include "libs/libkx_hp/testing/test_printer.h"
#include "tests/support/scripted_printer.h"

#include <future>

using namespace hpraster;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

class HpUniLib : public HpRasterTest {
protected:
    // The tested code uses paths relative to the working directory, such as lib/media/hp. The
    // destructor leaves the directory before the base class destroys the kit.
    HpUniLib() { std::filesystem::current_path(kit.directory); }
    ~HpUniLib() override { std::filesystem::current_path("/"); }

    std::size_t count(const char* library, const char* call) const { return kit.calls(library, call).size(); }
};

// The refused "A" isn't stored, so it is tried again. The case without a counter leaves "A SN1" in
// the file, so "the old counter" applies nothing; with SN2 the same counter is new again.
TEST_F(HpUniLib, mediaAreFetchedWhenTheCounterIsNew)
{
    // Ends in a comma because open() puts it in front of "models".
    const char* const refused = R"("play": [{"call": "HPDRLGL_ReconfigureMediaSettingsByBuffer", "result": 9}],)";
    // Each case follows the one before it.
    // clang-format off
    const struct { const char *what, *unilib, *library; int result; std::size_t applied; const char *message, *printer = "SN1"; } cases[] = {
        {"first look",      R"({"counter": "a\u0000x"})", "",      0,  1, ""},
        {"same up to NUL",  R"({"counter": "a\u0000y"})", "",      0,  0, ""},
        {"refused",         R"({"counter": "A"})",        refused, -1, 1, "failed with error code 9"},
        {"tried again",     R"({"counter": "A"})",        "",      0,  1, ""},
        {"no counter",      R"({"play": [{"call": "getMediaInformationCounter", "result": 0}]})", "", 0, 1, ""},
        {"the old counter", R"({"counter": "A"})",        "",      0,  0, ""},
        {"other printer",   R"({"counter": "A"})",        "",      0,  1, "", "SN2"},
        {"no context",      R"({"play": [{"call": "createContext", "result": 0}]})", "", -1, 0, "Failed to create context for host ../x, product Heron"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The description lists one paper, as supplyMedia() would refuse the settings otherwise.
        open("<PrintMode><MediaTypeId>Canvas</MediaTypeId></PrintMode>", "", {}, all_features, c.library);
        kit.set("unilib", c.unilib);
        EXPECT_EQ(hpGetUniLibData("../x", "Heron", c.printer, nullptr), c.result);
        EXPECT_EQ(count("hpldrlgl", "HPDRLGL_ReconfigureMediaSettingsByBuffer"), c.applied);
        EXPECT_THAT(logged, HasSubstr(c.message));
        // Every context that was created is deleted, even after a refusal; one that wasn't created
        // must not be.
        EXPECT_EQ(count("unilib", "deleteContext"), logged.starts_with("Failed to create") ? 0u : 1u);
    }
    EXPECT_TRUE(std::filesystem::exists("lib/media/hp/%2E.%2Fx.counter"));
}

TEST_F(HpUniLib, reachesThePrinterThroughOurSockets)
{
    std::promise<void> silent;
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    // Answers the line "media" with a document and other requests with "18", which serves as the
    // counter.
    printer.onConnection(1, [](PRINTERCONNECTION& peer) {
        const bool media = peer.readThrough("\n") == "media\n";
        peer.write(media ? "<PrinterInfo><PrintModes><PrintMode type='Halftone'><MediaTypeId>Canvas</MediaTypeId>"
                           "</PrintMode></PrintModes></PrinterInfo>"
                         : "18");
    });
    // Closes at once, so UniLib gets no answer.
    printer.onConnection(2, [](PRINTERCONNECTION&) {});
    // Stays silent after telling the test that the connection stands. The promise can be fulfilled
    // only once, so only one connection may come here.
    printer.onConnection(3, [&](PRINTERCONNECTION& peer) {
        silent.set_value();
        peer.readToEnd();
    });

    kit.set("unilib", R"({"port": 1})");
    EXPECT_EQ(hpGetUniLibData(printer.address, "Stork", "SN1", nullptr), 0);
    EXPECT_THAT(HPRasterlib::open("Stork", {}, "").value().supportedMedia(),
                testing::ElementsAre(testing::Field(&LISTEDPAPER::name, "Canvas")));
    EXPECT_EQ(hpUniLibTriggerCalibration(printer.address, "Stork", "COLOR", nullptr), 0);

    for (const char* closed_or_refused : {R"({"port": 2})", R"({"port": 4})"}) {
        kit.set("unilib", closed_or_refused);
        logged.clear();
        EXPECT_EQ(hpGetUniLibData(printer.address, "Stork", "SN1", nullptr), -1);
        EXPECT_EQ(hpUniLibTriggerCalibration(printer.address, "Stork", "COLOR", nullptr), -1);
        EXPECT_THAT(logged, HasSubstr("Failed to trigger calibration for host " + printer.address + ", product Stork"));
        // One for each of the two calls, as both have a context of their own.
        EXPECT_EQ(count("unilib", "deleteContext"), 2u);
    }

    kit.set("unilib", R"({"port": 3})");
    ABORTFLAG stop = 0;
    auto waiting =
        std::async(std::launch::async, [&] { return hpGetUniLibData(printer.address, "Stork", "SN1", &stop); });
    // The abort must come while the counter is awaited, not before the connection. The result is
    // then 0, and the list of calls shows that the media weren't asked for.
    silent.get_future().wait();
    KXAbort(stop);
    EXPECT_EQ(waiting.get(), 0);
    EXPECT_THAT(kit.callNames("unilib"),
                testing::ElementsAre("createContext", "getMediaInformationCounter", "deleteContext"));
}

}  // namespace
