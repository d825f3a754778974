#include "libs/libkx_hplfp/testing/sdk_fixture.h"
#include "tests/support/scripted_printer.h"

using namespace hplfp;
using namespace std::chrono_literals;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

TEST_F(Sdk, sharesTheDeviceOfAHostUntilItsLastUserCloses)
{
    auto by_name = HPLFPSDKlib::open(model, "127.1"), by_address = HPLFPSDKlib::open(model, "127.0.0.1");
    auto first_alone = HPLFPSDKlib::openForOptions(model, ""), second_alone = HPLFPSDKlib::openForOptions(model, "");
    ASSERT_TRUE(by_name && by_address && first_alone && second_alone) << logged;
    EXPECT_EQ(calls("hplfpsdk_init").size(), 1u);
    EXPECT_EQ(calls("hplfpsdk_getNewPrinter").size(), 3u);

    by_name.reset();
    EXPECT_TRUE(calls("hplfpsdk_discardPrinter").empty());
    first_alone.reset();
    by_address.reset();
    EXPECT_EQ(calls("hplfpsdk_discardPrinter").size(), 2u);
    EXPECT_TRUE(calls("hplfpsdk_terminate").empty());
    second_alone.reset();
    expectNothingOpen();
    EXPECT_EQ(calls("hplfpsdk_deleteBuffer").size(), 4u);
}

TEST_F(Sdk, saysWhyItCannotOpen)
{
    // clang-format off
    const struct { std::string rows, model, message; } cases[] = {
        {failing("hplfpsdk_init", 54),            model,   "Initialisation of HPLFP SDK failed"},
        {"",                                      "Heron", "Unknown printer model, failed to get printer for Heron"},
        {failing("hplfpsdk_getNewPrinter", 55),   model,   "Device already exists, failed to get printer"},
        {failing("hplfpsdk_getNewPrinter", 89),   model,   "Unknown error, failed to get printer"},
        {failing("IDevice::getCapabilities", 54), model,   "Cannot retrieve capabilities for HP"},
    };
    // clang-format on
    for (const auto& c : cases) {
        play(c.rows);
        EXPECT_FALSE(HPLFPSDKlib::open(c.model, "127.0.0.1")) << c.message;
        EXPECT_THAT(logged, HasSubstr(c.message));
        expectNothingOpen();
    }
    play("");
    EXPECT_TRUE(HPLFPSDKlib::open(model, "127.0.0.1")) << "a failure is not remembered";

    answer("sampleCapabilities.xml", sample("sampleCapabilities.xml", "RasterConfigList", "Other"));
    EXPECT_FALSE(HPLFPSDKlib::openForOptions(model, ""));
    EXPECT_THAT(logged,
                HasSubstr("Could not find RasterConfigList tag in printer xml\nCannot parse capabilities for HP"));
    expectNothingOpen();
}

TEST_F(Sdk, asksAgainWhileItIsNotYetInitialised)
{
    const std::pair<QUERY, std::string> queries[] = {{QUERY::CONFIGURATION, "IInfoManager::getPrinterConfiguration"},
                                                     {QUERY::INK_SYSTEM, "IInfoManager::getInkSystemStatus"},
                                                     {QUERY::PRINTER_STATUS, "IInfoManager::getPrinterStatus"},
                                                     {QUERY::ALERTS, "IInfoManager::getAlertStatus"},
                                                     {QUERY::MEDIA, "IMediaManager::getMediaInformation"}};
    // clang-format off
    const struct { int result, times; std::chrono::seconds stop_at, takes; bool answered; const char* message; } cases[] = {
        {82, 3,  1h, 6s,  true,  nullptr},
        {82, 20, 1h, 30s, false, "Not yet initialised"},
        {82, 20, 4s, 4s,  false, nullptr},
        {53, 1,  1h, 0s,  false, "Connection error"},
    };
    // clang-format on
    for (const auto& [query, call] : queries) {
        for (const auto& c : cases) {
            SCOPED_TRACE(call + ' ' + std::to_string(c.takes.count()));
            play(failing(call, c.result, R"("times": )" + std::to_string(c.times)));
            TESTCLOCK clock;
            clock.stop_at = c.stop_at;
            EXPECT_EQ(bool(HPLFPSDKlib::open(model, "127.0.0.1")->query(query, clock.stop, clock)), c.answered);
            EXPECT_EQ(clock.passed, c.takes);
            const std::string name = call.substr(call.rfind(':') + 1);
            EXPECT_EQ(logged, c.message ? c.message + (", failed to fetch " + name) + '\n' : "");
        }
    }
}

TEST_F(Sdk, aPrinterThatNeverAnswersHoldsUpOnlyItself)
{
    const SHORTPAUSES pauses(20);
    TESTCLOCK clock;
    const char* const waits[] = {"hplfpsdk_getNewPrinter", "IDevice::getCapabilities",
                                 "IInfoManager::getPrinterStatus"};
    for (int i = 0; const char* const call : waits) {
        SCOPED_TRACE(call);
        const std::string host = "127.0.1." + std::to_string(++i);
        play(R"({"call": ")" + std::string(call) + R"(", "delay_ms": 2500})");
        auto silent = HPLFPSDKlib::open(model, host);
        EXPECT_EQ(silent != nullptr, call == waits[2]);
        EXPECT_FALSE(silent && silent->query(QUERY::PRINTER_STATUS, clock.stop, clock));
        EXPECT_FALSE(logged.empty());

        const auto other = HPLFPSDKlib::open(model, "127.0.2.1");
        EXPECT_TRUE(other && other->query(QUERY::PRINTER_STATUS, clock.stop, clock)) << logged;
        EXPECT_TRUE(HPLFPSDKlib::openForOptions(model, "")) << "jobs need no printer";
        const std::size_t asked = calls("hplfpsdk_getNewPrinter").size();
        EXPECT_FALSE(HPLFPSDKlib::open(model, host)) << "one call waits already";
        EXPECT_EQ(calls("hplfpsdk_getNewPrinter").size(), asked);

        silent.reset();
        for (int tries = 0; tries < 200 && !HPLFPSDKlib::open(model, host); ++tries) std::this_thread::sleep_for(50ms);
        EXPECT_TRUE(HPLFPSDKlib::open(model, host)) << "it has answered at last";
    }
    expectNothingOpen();
}

TEST_F(Sdk, refreshesAnOldMediaLibraryAndKeepsItAfterAFailure)
{
    fs::copy_file(papersOf(model, "").of_model, papersOf(model, "127.0.0.1").of_printer);
    const auto firstPaper = [] { return HPLFPSDKlib::openForOptions(model, "")->media().supportedMedia().at(0).name; };
    const auto refresh = [&](std::chrono::seconds age) {
        std::error_code missing;
        fs::last_write_time(papersOf(model, "127.0.0.1").of_printer, fs::file_time_type::clock::now() - age, missing);
        TESTCLOCK clock;
        HPLFPSDKlib::open(model, "127.0.0.1")->updateMediaLibrary(clock.stop, clock);
    };
    answer("sampleMediaInformation.xml", sample("medialib.xml", "Photo Gloss Paper", "Canvas &amp; more"));
    refresh(600s);
    EXPECT_EQ(firstPaper(), "Photo Gloss Paper");

    play(failing("IMediaManager::getMediaInformation", 53));
    refresh(901s);
    EXPECT_EQ(firstPaper(), "Photo Gloss Paper");
    refresh(901s);
    EXPECT_EQ(firstPaper(), "Canvas & more");

    fs::remove_all("lib");
    EXPECT_TRUE(HPLFPSDKlib::openForOptions(model, "")->media().supportedMedia().empty());
    refresh(0s);
    EXPECT_EQ(firstPaper(), "Canvas & more");

    answer("sampleMediaInformation.xml", sample("medialib.xml").substr(0, 900));
    refresh(901s);
    EXPECT_EQ(firstPaper(), "Canvas & more") << "half an answer replaces nothing";
    answer("sampleMediaInformation.xml", sample("medialib.xml", "en_US", "fr_FR"));
    refresh(901s);
    EXPECT_EQ(firstPaper(), "Canvas & more") << "nor does a list without a paper";
}

TEST_F(Sdk, refusesAnswersThatAreCutAtAnyLength)
{
    const auto printer = HPLFPSDKlib::open(model, "127.0.0.1");
    const std::string inks = sample("sampleInkSystem.xml");
    TESTCLOCK clock;
    for (std::size_t length = 0; length <= inks.rfind('>'); ++length) {
        answer("sampleInkSystem.xml", inks.substr(0, length));
        ASSERT_FALSE(printer->query(QUERY::INK_SYSTEM, clock.stop, clock)) << length;
    }
    const std::string capabilities = sample("sampleCapabilities.xml");
    for (std::size_t length = 0; length <= capabilities.rfind('>'); ++length)
        ASSERT_FALSE(CAPABILITIES::read(KXXmlRead(capabilities.substr(0, length)))) << length;
}

}  // namespace
