/*
 * Tests spectro jobs from the connection to the measured chart, against a scripted printer and a
 * clock that counts the waits. The fixture's measure method takes the same steps as a real job,
 * while play sets what the SDK's calls answer. The tests then compare the result, the time passed,
 * the log and the chart's results. Two more tests cover reading from the socket and the layout of
 * the drawn chart.
 */
#include "libs/libkx_hplfp/spectro_job.h"

#include "libs/libkx_hplfp/chart.h"
#include "libs/libkx_hplfp/testing/sdk_fixture.h"
#include "tests/support/scripted_printer.h"

#include <future>

using namespace hplfp;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

class Spectro : public Sdk {
protected:
    // Prints a white page of that size and has it measured.
    int measure(TESTCLOCK& clock, unsigned size = 16)
    {
        // The connection and the job share the clock's stop flag, so a test can stop either in the
        // middle of a wait. Declared before the job, the connection also outlives it.
        HPLFPSolHandler connection(clock.stop);
        if (connection.connect(printer.address) != 0) return -1;
        const auto job = SPECTROJOB::startSpectroJob({.model = model, .options = options}, connection, clock.stop);
        if (!job || job->startPage(size, size) != 0) return -1;
        const std::vector<std::uint8_t> line(3 * size, 255);
        for (unsigned y = 0; y < size; ++y)
            if (job->writeScanline(line.data()) != 0) return -1;
        // Kept apart from the result, so that a test can tell a failure before the page was out
        // from one after it.
        is_out = job->endPage() == 0 && job->waitUntilPrinted(clock) == 0;
        if (!is_out || job->measureChart(check, "Z9", clock) != 0) return -1;
        return job->endJob();
    }

    NETWORK network;
    SCRIPTEDPRINTER printer{network};
    const USERGUI options = optionsWith();
    bool is_out = false;  // the page
    // 36 patches in rows of 12 make three rows.
    RIPJOBPAGE check{.x_position = 600,
                     .y_position = 300,
                     .width = 1800,
                     .height = 900,
                     .x_resolution = 300,
                     .y_resolution = 300,
                     .calcheck_chart =
                         CALCHECKCHART{.patches_per_row = 12, .patches = {36, {.flags = COLOUR_LAB, .L = 50}}}};
};

// Builds the script of statuses for a long wait: "14", 2 and "9" give "status": [14, 14, 9].
std::string series(const std::string& repeated, int times, const std::string& then)
{
    std::string all;
    while (times-- > 0) all += repeated + ", ";
    return R"("status": [)" + all + then + "]";
}

TEST_F(Spectro, waitsForThePrinterAndTakesItsMeasurements)
{
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    // clang-format off
    const struct { std::string rows, keys; int result; std::chrono::seconds takes; const char* message; } cases[] = {
        {"", "",                                      0,  12s,   nullptr},
        {"", R"("status": [4, 5, 15, 9, 7, 9])",      0,  32s,   nullptr},
        {"", series("14", 10, "7, 14, 14, 14, 9"),    0,  82s,   nullptr},
        {"", series("14", 14, "9"),                   -1, 65s,   "Timeout: failed to print and measure chart, err = 54"},
        {"", series("16", 12, "14, 9"),               -1, 65s,   "Timeout: failed to print"},
        {"", R"("status": [4, 10])",                  -1, 10s,   "Failed: failed to print"},
        {"", R"("status": [9, 12])",                  -1, 12s,   "Scan Error: failed to print"},
        {"", R"("status": [9, 7, 13])",               -1, 17s,   "Skew error: failed to print"},
        {"", R"("status": [4, 11])",                  -1, 10s,   "Cancelled: failed to print"},
        {"", R"("measured": 35)",                     -1, 12s,   "Expected 36 measurements but only received 35"},
        {"", R"("no_buffer": true)",                  0,  12s,   "sent no measurements"},
        {failing("ISolPacker::getStatus", 53),        "", -1, 5s,  "Connection error: Failed to retrieve Spectro status"},
        {failing("ISolPacker::startMeasurement", 72), "", -1, 7s,  "Invalid chart geometry: failed to start chart measurement"},
        {failing("ISolPacker::endMeasurement", 40),   "", -1, 12s, "Empty response: failed to retrieve chart measurement"},
        {failing("IDevice::createSolPackerUsingRasterConfiguration", 0), "", -1, 0s, "Failed to create solpacker object"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rows + c.keys);
        play(c.rows, c.keys);
        // A result from before, which shows whether the job replaced it or left it alone.
        check.calcheck_results = {{.instrument = "earlier"}};
        TESTCLOCK clock;
        // Far beyond the longest case, 82 s, so a wait that doesn't end by itself shows up as a
        // wrong time instead of hanging the test.
        clock.stop_at = 300s;
        EXPECT_EQ(measure(clock), c.result);
        // The plain case takes 12 s: 5 until the first poll, 2 for the pause before the
        // measurement and 5 until the next poll. The statuses 4, 5, 15, 9, 7, 9 take 32 s: the
        // page is let go while drying at 10 s and is dry at 20 s, then come the pause and the
        // polls at 27 s and 32 s.
        EXPECT_EQ(clock.passed, c.takes);
        EXPECT_TRUE(c.message ? logged.find(c.message) != logged.npos : logged.empty()) << logged;
        expectNothingOpen();

        ASSERT_EQ(check.calcheck_results.size(), 1u);
        // Success with a message is the case where the printer sent no measurements, which keeps
        // the earlier result.
        const bool measured = c.result == 0 && !c.message;
        EXPECT_EQ(check.calcheck_results[0].instrument, measured ? "Z9" : "earlier");
        if (!measured) continue;
        EXPECT_NEAR(check.calcheck_results[0].measured.at(35).L, 60, 0.01);
        const QJsonObject start = calls("ISolPacker::startMeasurement").at(0);
        EXPECT_EQ(start["columns"].toInt(), 12);
        // A pitch of 15 mm given as 540000 makes 36000 units a millimetre, or 914400 an inch. The
        // chart begins 600 pixels from the edge at 300 to the inch, so 1828800 units lie before
        // it. The other 1171440 put the first patch 32.54 mm into the chart.
        EXPECT_EQ(start["scanLayout"].toString().toStdString(),
                  "<ScanLayout>\n   <FirstPatch x=\"3000240\" y=\"1637280\"/>\n   <Delta x=\"540000\" y=\"540000\"/>\n"
                  "   <Spacing x=\"540000\"/>\n</ScanLayout>");
    }
}

TEST_F(Spectro, aStopReachesThePrinterAsACancel)
{
    const auto received = std::make_shared<std::promise<std::string>>();
    printer.onConnection(9100, [received](PRINTERCONNECTION& peer) { received->set_value(peer.readToEnd()); });
    // A promise can be set only once, so each round puts a new one where the printer's function
    // finds it.
    for (const bool dries : {false, true}) {
        *received = {};
        // With 4 alone the stop comes before the page is out. With 4, 5 the page is let go at 10
        // s, and the stop comes while measureChart waits for it to dry.
        play("", dries ? R"("status": [4, 5])" : R"("status": [4])");
        TESTCLOCK clock;
        clock.stop_at = 20s;
        EXPECT_EQ(measure(clock), -1);
        // Must end the test on failure, because get() below would wait for ever if no connection
        // had been made.
        ASSERT_EQ(clock.passed, 20s) << logged;
        EXPECT_EQ(is_out, dries) << "or it would be printed again";
        EXPECT_TRUE(received->get_future().get().ends_with("cancel\n"));
    }
}

TEST_F(Spectro, failsWhenThePrinterRefusesOrHangsUp)
{
    TESTCLOCK clock;
    // Nothing has been set up to answer on the port yet.
    EXPECT_EQ(measure(clock), -1);
    EXPECT_THAT(logged, HasSubstr("Cannot connect to printer " + printer.address));
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.read(100); });
    // Large enough that data is still being sent after the printer has hung up. The usual 16 by 16
    // pixels are only 768 bytes, which the socket's buffers could take without an error.
    EXPECT_EQ(measure(clock, 4000), -1);
    EXPECT_THAT(logged, HasSubstr("Error while sending data to printer"));
    expectNothingOpen();
}

TEST_F(Spectro, passesThePrintersAnswersToTheSdk)
{
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) {
        peer.read(1);
        peer.write("ready");
    });
    const ABORTFLAG abort = 0;
    HPLFPSolHandler handler(abort);
    ASSERT_EQ(handler.connect(printer.address), 0);
    unsigned char bytes[20] = {}, *buffer = bytes;
    unsigned long size = sizeof bytes;
    // The printer speaks only when asked, so this runs out after the shortest wait, one second,
    // and size must still be 20 for the next read.
    EXPECT_EQ(handler.readData(&buffer, &size, 0), SDK_TIMEOUT);
    unsigned char* const question = handler.acquireBuffer(1);
    *question = '?';
    handler.releaseBuffer(question, 1);
    ASSERT_EQ(handler.readData(&buffer, &size, 60000), SDK_OK);
    EXPECT_EQ(std::string(bytes, bytes + size), "ready");
    // The printer's function has returned by now, and a closed connection is an error, not a
    // time-out.
    EXPECT_EQ(handler.readData(&buffer, &size, 60000), SDK_ERROR);
}

TEST(Chart, hasRowsOfPatchesBetweenMarks)
{
    std::vector<KXCOMBOCOLOUR> colours(5);
    for (unsigned i = 0; i < colours.size(); ++i) colours[i].tint = 10 * (i + 1);
    const auto painter = getcombochart(colours, 4, true, "Z9");
    ASSERT_TRUE(painter);
    const std::uint8_t paper[] = {0};
    const PAINTERRASTER raster(*painter, 254, 254,
                               paper);  // ten pixels a millimetre, from the corner that the printer counts from
    const auto lineAt = [&](unsigned y) {
        std::vector<std::uint8_t> line(raster.width());
        raster.readLine(line.data(), y);
        return line;
    };
    const auto strokesIn = [](const std::vector<std::uint8_t>& line, unsigned from, unsigned to) {
        int strokes = 0;
        // Counts where full ink begins, so a stroke of several pixels counts once.
        for (unsigned x = from; x < std::min<std::size_t>(to, line.size()); ++x)
            strokes += line[x] == 255 && (x == 0 || line[x - 1] != 255);
        return strokes;
    };
    const auto first = lineAt(201), second = lineAt(351);
    // The tints run from 10 to 50 percent. Four fill the first row, so its first patch is about a
    // tenth of 255 and its fourth, 450 pixels on, is 102. The fifth begins the second row, and the
    // place after it stays blank.
    EXPECT_EQ(first[325], 26);
    EXPECT_EQ(first[775], 102);
    EXPECT_EQ(second[325], 127);
    EXPECT_EQ(second[475], 0);
    for (const auto& line : {first, second}) {
        EXPECT_EQ(strokesIn(line, 0, 223), 4);
        EXPECT_EQ(strokesIn(line, 863, 998), 4) << "a short row has its end mark where a full one has";
    }
    EXPECT_FALSE(getcombochart({}, 4, true, "Z9"));
}

}  // namespace
