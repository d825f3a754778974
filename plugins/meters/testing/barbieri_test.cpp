/*
 * Drives the Barbieri meter modules through HOST and judges them by the calls that reach their
 * library, speclib, and by what the host gets back. One test compares the target geometry and the
 * commands sent for a chart with a table. Another makes the steps of a reading fail or hang in
 * turn and checks the result, the message and the last command. The last test follows the network
 * connection from missing settings to a finished chart.
 */
#include "plugins/meters/barbieri/model.h"
#include "plugins/meters/testing/host.h"

#include <future>

namespace {

std::string commands(const HOST& host)
{
    std::string all;
    for (const QJsonObject& call : host.data.calls("speclib", "Spectro_SendCommand"))
        all += call["text"].toString().toStdString();
    return all;
}

// The fields stand in the order of the target column in the table below, so the two can be
// compared as a whole. Only the first recorded value of each counts.
NUMBERS targetOf(const HOST& host)
{
    NUMBERS values;
    for (const char* const field : {"perRow", "rows", "width", "height", "aperture", "condition"})
        values.push_back(host.recorded("Spectro_InitTarget", field).at(0));
    return values;
}

}  // namespace

TEST(Barbieri, describesTheChartToTheLibrary)
{
    // In the second case 50 patches at 21 per row take 3 rows, and 21 × 12 = 252 and 3 × 12 = 36
    // give the size. The first expects 16 by 3 fields although only 2 patches are asked for.
    const struct {
        const char* module;
        int condition, aperture;  // choices
        bool transmission;
        unsigned patches, per_row;
        NUMBERS target;
        const char* commands;
    } cases[] = {
        {"meter-barbieri-qb", 1, 0, true, 2, 0, {16, 3, 96, 18, 2, 1}, "SMC=1\rD\rU\r"},
        {"meter-barbieri-qb", 3, 2, true, 50, 50, {21, 3, 252, 36, 8, 0}, "SMC=0\rD\rU\r"},
        {"meter-barbieri-spectro", 1, 1, false, 1, 1, {1, 2, 20, 20, 6, 2}, "SMC=2\rD\rU\r"},
        {"meter-barbieri-spectro", 1, 2, true, 40, 40, {18, 3, 216, 36, 8, 0}, "SMC=0\rD\rU\r"},
        {"meter-barbieri-pad", 2, 0, false, 5, 0, {16, 2, 192, 24, 6, 2}, "SCREEN_HOME\rSMC=2\rSCREEN_HOME\r"},
    };
    for (const auto& c : cases) {
        HOST host(c.module);
        host.gadget("Measurement Illumination Condition").value = c.condition;
        // An aperture of 0 leaves the gadget at its default.
        if (c.aperture) host.gadget("Aperture Size").value = c.aperture;
        ASSERT_TRUE(host.open());
        if (c.transmission)
            ENTRY(host, SpectrophotometerSetSpectroReadMode)(host.handle, SPECTRO_TRANSMISSION, nullptr, nullptr);
        EXPECT_EQ(host.readChart(c.patches, c.per_row), 0);
        host.expectPatches(0, c.patches, 41, 380);
        EXPECT_EQ(targetOf(host), c.target);
        EXPECT_EQ(commands(host), c.commands);
        EXPECT_EQ(host.entry<decltype(barbieri::apertureSizeFromUSERGUI)>("apertureSizeFromUSERGUI")(&host.settings()),
                  c.target[4]);
        // The library's conditions count from 0 and the host's from 1, so a recorded 1 is reported
        // as 2.
        EXPECT_EQ(ENTRY(host, SpectrophotometerIllumCondition)(host.handle), c.target.back() + 1);
    }
}

TEST(Barbieri, parksAfterAFailureAndAfterACancel)
{
    const struct {
        std::string call;
        int result;
        const char* error;
    } cases[] = {
        {"Spectro_SetAperture", 0, "Cannot configure aperture size"},
        {"Spectro_SendCommand", 0, "Cannot configure measurement condition"},
        {"Spectro_Calibrate", 0, "Calibration failed"},
        {"Spectro_InitTarget", 0, "Cannot allocate memory"},
        {"Spectro_AutoPositioning", 0, "Autodetection of target failed"},
        {"Spectro_MeasureTarget", 0, "Measurement of target failed"},
        {"Spectro_MeasureTarget", 1, "Measurement of target failed"},
    };
    for (const auto& c : cases)
        for (const bool cancel : {false, true}) {
            SCOPED_TRACE(c.call);
            // Ten minutes, so that within the test only the cancel can end the call.
            const std::string endless = R"("play": [{"call": ")" + c.call + R"(", "delay_ms": 600000}])";
            HOST host("meter-barbieri-qb", R"("aperture": 6, )" + (cancel ? endless : played(c.call, c.result)));
            ASSERT_TRUE(host.open());
            // readChart blocks, so it runs on a second thread while this one watches for the
            // moment to cancel.
            auto read = std::async(std::launch::async, [&] { return host.readChart(25, 10); });
            while (read.wait_for(std::chrono::milliseconds(2)) != std::future_status::ready)
                if (host.data.waits("speclib", c.call)) host.abort();
            EXPECT_EQ(read.get(), cancel ? 0 : -1);
            EXPECT_EQ(host.messages, TEXTS{cancel ? "Reading cancelled by user" : c.error});
            EXPECT_TRUE(host.measurements.empty());
            // Whichever step failed, the last command has to be U.
            EXPECT_TRUE(commands(host).ends_with("U\r"));
        }
}

TEST(Barbieri, spectropadConnectsOverTheNetworkAndBeginsWithTheLastStrip)
{
    HOST host("meter-barbieri-pad", played("Spectro_OpenTcpConnection", 0));
    host.gadget("Connection").value = 1;
    // Without a hostname the first attempt ends before the library is called. The second reaches
    // it and gets the played 0, and the third succeeds. That is why only two ports are recorded
    // below.
    EXPECT_FALSE(host.open());
    host.gadget("Hostname/IP").text_value = "pad";
    EXPECT_FALSE(host.open());
    ASSERT_TRUE(host.open());
    // 40 patches at 16 per row make strips of 16, 16 and 8, which are asked for as C, B and A.
    EXPECT_EQ(host.readChart(40, 16), 0);
    EXPECT_EQ(
        host.messages,
        (TEXTS{
            "You must specify a hostname and port number when using a network connection for the Barbieri Spectropad",
            "Cannot connect to Barbieri Spectropad using specified network parameters", "Measure strip C",
            "Measure strip B", "Measure strip A"}));
    EXPECT_EQ(host.recorded("Spectro_OpenTcpConnection", "port"), (NUMBERS{9760, 9760}));
    EXPECT_EQ(host.data.calls("speclib", "Spectro_FreeTarget").size(), 1u);
}
