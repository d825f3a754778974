#include "plugins/meters/myiro1/instruments.h"
#include "plugins/meters/myiro9/instruments.h"
#include "plugins/meters/testing/host.h"

namespace {

constexpr char myiro1_module[] = "meter-minolta-myiro1";
constexpr char myiro9_module[] = "meter-minolta-myiro9";

// For a count of 2 this gives the serials 1 and 2, with a comma before every entry but the first.
// The result is a key without outer braces, as HOST expects.
std::string ports(int count)
{
    std::string list;
    for (int port = 1; port <= count; ++port)
        list += (port > 1 ? "," : "") + (R"({"type": 0, "port": "lan", "serial": )" + std::to_string(port)) + "}";
    return R"("ports": [)" + list + "]";
}

}  // namespace

TEST(Myiro1, keepsConnectionAndCalibrationUntilAnotherInstrumentIsChosen)
{
    // This is declared before the host, so the short seconds still hold while the host's
    // destructor closes the plug-in.
    const SHORTSECONDS seconds(100);
    HOST host(myiro1_module, ports(9));
    USERGUIGADGET& instrument = host.gadget("Instrument");
    ASSERT_EQ(instrument.choices.size(), 9u);
    // Entry 2 is serial 2, so the serials recorded below can be read as the choices made in the
    // loop.
    EXPECT_EQ(instrument.choices[2], "Ethernet: serial 00000002, lan");
    for (const int choice : {2, 2, 3}) {
        instrument.value = choice;
        ASSERT_TRUE(host.open());
        EXPECT_EQ(host.readSpots(1), 0);
        host.close();
    }
    // Three rounds make only two connections: the second round with choice 2 uses the first
    // connection again, and choice 3 needs a new one. Calibration follows the same pattern, once
    // for each connection.
    EXPECT_EQ(host.recorded("FDX_Connect", "serial"), (NUMBERS{2, 3}));
    EXPECT_EQ(host.recorded("FDX_SetCalibration", "type"), (NUMBERS{0, 0}));
}

// An error in `errors` does not mean that the chart failed. The cases with an error and 25 patches
// report the trouble, repeat the step and still deliver everything, while those with 0 patches
// fail in opening or reading and deliver nothing.
TEST(Myiro1, repeatsWhatCanBeRepeatedAndFailsOtherwise)
{
    const struct {
        std::string data;
        TEXTS errors;
        unsigned patches;  // 25 is success
    } cases[] = {
        {R"("warning": 2, "unplug_at_stop": true)", {}, 25},
        {R"("failing_calibrations": 1, "event_ms": 30)", {"out of range"}, 25},
        {played("FDX_GetMeasureData", -9896),
         {"Could not retrieve spectral data from Konica Minolta MYIRO-1, scanning speed is too fast"},
         25},
        {played("FDX_GetMeasureData", -3, 2),
         {"Could not retrieve Lab data from Konica Minolta MYIRO-1, Unknown error -3"},
         25},
        {played("FDX_GetMeasureData", -9984, 6),
         {"Could not retrieve spectral data from Konica Minolta MYIRO-1, calculation error"},
         25},
        {played("FDX_Connect", -9995), {"Could not connect to Konica Minolta MYIRO-1, instrument in use"}, 0},
        {played("FDX_SetCalibration", -9798), {"Konica Minolta MYIRO-1 calibration failed, unavailable"}, 0},
        {played("FDX_SetMeasureCondition", -9797),
         {"Could not start measurement on Konica Minolta MYIRO-1, not supported"},
         0},
        {R"("ready": false)", {"timeout while waiting for Konica Minolta MYIRO-1 to become ready"}, 0},
        {R"("unplug_after": 0)", {"instrument has been disconnected"}, 0},
    };
    const SHORTSECONDS seconds(150);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        HOST host(myiro1_module, c.data);
        // A failed open skips the chart. Both kinds of failure give false here, which must go with
        // an expected count of 0.
        EXPECT_EQ(host.open() && host.readChart(25, 10) == 0, c.patches == 25);
        EXPECT_EQ(host.errors, c.errors);
        host.expectPatches(0, c.patches, 36, 380);
    }

    // The second strip returns 11 patches where 10 are expected. As the host cancels at that
    // error, the strip is not read again: the chart ends with 0, the result of a cancelled
    // reading, and the 10 patches of the first strip remain.
    HOST host(myiro1_module, R"("strips": [10, 11])");
    host.cancels_at_error = true;
    ASSERT_TRUE(host.open());
    EXPECT_EQ(host.readChart(25, 10), 0);
    EXPECT_EQ(host.errors, TEXTS{"Bad measurement, expected 10 measurements but got 11"});
    host.expectPatches(0, 10, 36, 380);
}

// The first two readings each meet a failing calibration, whose error makes the host cancel, so
// they end with 0 but without a spot. The third calibration works and its reading brings one spot.
// A spot in the first two rounds would mean that the plug-in measured without a valid calibration.
TEST(Myiro1, doesNotTakeReadinessAfterAFailedCalibrationForSuccess)
{
    HOST host(myiro1_module, R"("failing_calibrations": 2, "tries_again": false)");
    host.cancels_at_error = true;
    ASSERT_TRUE(host.open());
    for (const unsigned spots : {0, 0, 1}) {
        EXPECT_EQ(host.readSpots(1), 0);
        EXPECT_EQ(host.measurements.size(), spots);
    }
    EXPECT_EQ(host.errors, TEXTS(2, "out of range"));
}

// Nine spots are asked for but the instrument goes away earlier, so the reading ends with -1 and
// not by the host's cancelling. The second round must then connect and calibrate anew, although
// closing and opening alone would keep both.
TEST(Myiro1, connectsAndCalibratesAgainAfterItWasUnplugged)
{
    const SHORTSECONDS seconds(1);
    HOST host(myiro1_module, R"("unplug_after": 1)");
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(host.open());
        EXPECT_EQ(host.readSpots(9), -1);
        host.close();
    }
    EXPECT_EQ(host.recorded("FDX_Connect", "serial").size(), 2u);
    EXPECT_EQ(host.recorded("FDX_SetCalibration", "type"), (NUMBERS{0, 0}));
}

// Only the second FDX_Calibration fails. The first round leaves a valid calibration, and the
// second must discard it: the call returns -1 and the plug-in asks for calibration again, rather
// than going on with the earlier one.
TEST(Myiro1, losesItsDisplayCalibrationWhenAnotherFails)
{
    HOST host(myiro1_module, played("FDX_Calibration", -9798, 2));
    ASSERT_TRUE(host.openDisplay());
    std::string prompt;
    for (const bool works : {true, false}) {
        EXPECT_EQ(ENTRY(host, MonitorCal_Calibrate)(host.handle, host.cancel, HOST::onMessage, &host), works ? 0 : -1);
        EXPECT_EQ(ENTRY(host, MonitorCal_NeedsCalibration)(host.handle, prompt), works ? 0 : 1);
    }
}

// Channel 2 is read first and channel 0 second, so the two different densities show that the
// change of channel between readings took effect. Standard 1 must reach the library as a
// `densityStatus` of 2 both times.
TEST(Myiro1, readsDensitiesInTheChosenStandard)
{
    HOST host(myiro1_module);
    ASSERT_TRUE(host.open());
    EXPECT_EQ(host.readDensities(1, {2, 0}), 0);
    EXPECT_FLOAT_EQ(host.densities.at(0).density, 0.2346);
    EXPECT_FLOAT_EQ(host.densities.at(1).density, 0.5567);
    EXPECT_EQ(host.recorded("FDX_GetMeasureData", "densityStatus"), (NUMBERS{2, 2}));
    EXPECT_EQ(host.recorded("FDX_GetMeasureData", "condition"), (NUMBERS{2, 2}));
}

TEST(Myiro1, measuresEachColourOfADisplayAfresh)
{
    HOST host(myiro1_module, R"("failing_calibrations": 1, "event_ms": 20)");
    ASSERT_TRUE(host.openDisplay());
    std::string prompt;
    // The first calibration fails and the second works. The check at the start of each round shows
    // that the failed one did not count.
    for (const int result : {-1, 0}) {
        EXPECT_EQ(ENTRY(host, MonitorCal_NeedsCalibration)(host.handle, prompt), 1);
        EXPECT_EQ(ENTRY(host, MonitorCal_Calibrate)(host.handle, host.cancel, HOST::onMessage, &host), result);
    }
    EXPECT_EQ(ENTRY(host, MonitorCal_NeedsCalibration)(host.handle, prompt), 0);

    // 1 mW at every wavelength is 683 x 106.86 x 0.001 candela a square metre.
    EXPECT_NEAR(host.readXYZ().at(1), 73, 0.5);
    // The second colour is twice as bright as the first. A repeated first value would give 73 and
    // an average of the two about 110, both far outside the tolerance.
    EXPECT_NEAR(host.readXYZ().at(1), 146, 1);
    EXPECT_EQ(host.recorded("FDX_GetMeasureData", "kind"), (NUMBERS{13, 13}));
    host.close();

    // The calibration made above for the default kind does not serve this one, so the plug-in must
    // ask again.
    ASSERT_TRUE(host.openDisplay(DISPLAYKIND_AMBIENT));
    EXPECT_EQ(ENTRY(host, MonitorCal_NeedsCalibration)(host.handle, prompt), 1);
}

TEST(Myiro, listsItsInstrumentsForTheHost)
{
    // Starting at 7 shows that the failing call with a null list really sets the count to 0.
    int count = 7;
    std::string name;
    {
        HOST host(myiro1_module, ports(2));
        const FDXPORT* list = nullptr;
        EXPECT_EQ(ENTRY(host, getMYIRO1Instruments)(nullptr, &count), -1);
        EXPECT_EQ(count, 0);
        ASSERT_EQ(ENTRY(host, getMYIRO1Instruments)(&list, &count), 0);
        ASSERT_EQ(count, 2);
        ENTRY(host, getMYIRO1InstrumentName)(&list[1], &name);
        EXPECT_EQ(name, "Ethernet: serial 00000002, lan");
    }
    HOST host(myiro9_module);
    const FD9DEVICE* list = nullptr;
    ASSERT_EQ(ENTRY(host, getMYIRO9Instruments)(&list, &count), 0);
    ENTRY(host, getMYIRO9InstrumentName)(list, &name);
    EXPECT_EQ(name, "USB: serial 0001, usb0");
    // The name still holds the text from the call before, so an empty string proves that a null
    // instrument clears it.
    ENTRY(host, getMYIRO9InstrumentName)(nullptr, &name);
    EXPECT_EQ(name, "");
}

// The plug-in has to open although the first FD9_Connect returns 1901, and must pick device "b"
// for choice 2. A row length of 0 leaves the choice to the plug-in, which tells the library 15
// patches a row for this chart of 17.
TEST(Myiro9, tellsTheLibraryTheChartAndTheCondition)
{
    HOST host(myiro9_module,
              R"("chart_ms": 200, "devices": [{"name": "a"}, {"name": "b"}], )" + played("FD9_Connect", 1901));
    host.gadget("Instrument").value = 2;
    ASSERT_TRUE(host.open());
    EXPECT_EQ(host.readChart(17, 0), 0);
    host.expectPatches(0, 17, 36, 380);
    EXPECT_EQ(host.data.calls("fd9", "FD9_Connect").at(0)["name"], "b");
    EXPECT_EQ(host.recorded("FD9_StartPatchRecognition", "perRow"), NUMBERS{15});
    NUMBERS options = host.recorded("FD9_SetOption", "value");
    // Only the first five options are compared, so later ones are cut off.
    options.resize(5);
    EXPECT_EQ(options, (NUMBERS{0, 2, 15, 11, 0}));
}

// The cases run roughly in the order of a measurement, from connecting through capture and
// recognition to fetching the data. Only the last has patches to show: the eighth FD9_GetData
// fails after three patches have reached the host.
TEST(Myiro9, namesTheStepThatFailed)
{
    const struct {
        std::string data, error;
        unsigned patches = 0;
    } cases[] = {
        {played("FD9_Connect", 1003), "Could not connect to Konica Minolta MYIRO-9, Connection failure"},
        {R"("replace": {"3": 77})", "Unknown error -1"},
        {R"("replace": {"5": 101})",
         "error while starting chart capture on the Konica Minolta MYIRO-9, Unknown error -1"},
        {R"("replace": {"5": 0})", "instrument has been disconnected"},
        {R"("image_size": 0)", "error while fetching capture from Konica Minolta MYIRO-9, Other error"},
        {R"("replace": {"7": 206})",
         "error while fetching patch recognition data from Konica Minolta MYIRO-9, Unknown error -1"},
        {R"("found": 9)", "Chart recognition failed, expected 10 patches but got 9 instead"},
        {R"("replace": {"9": 301})", "error while reading patches on Konica Minolta MYIRO-9, Unknown error -1"},
        {R"("measured": 8, "stop_ms": 600000)", "Bad measurement, expected 10 measurements but got 8"},
        {played("FD9_SetOption", 1110, 3),
         "error fetching spectral data from Konica Minolta MYIRO-9, Setting error for measurement data"},
        {played("FD9_GetData", 1207, 8), "error fetching Lab data from Konica Minolta MYIRO-9, Unknown error 1207", 3},
    };
    const SHORTSECONDS seconds(10);
    for (const auto& c : cases) {
        HOST host(myiro9_module, c.data);
        const bool opened = host.open();
        EXPECT_TRUE(!opened || host.readChart(10, 5) == -1) << c.data;
        EXPECT_EQ(host.errors, TEXTS{c.error});
        host.expectPatches(0, c.patches, 36, 380);
        // This stands before the close, so the one FD9_ExitMeasurement must come from the failed
        // chart itself. If opening failed, no measurement was begun and none may be ended.
        EXPECT_EQ(host.data.calls("fd9", "FD9_ExitMeasurement").size(), opened ? 1u : 0u) << "closing would wait";
        host.close();
        // The last handler registered must be 0, which means none. After a failed open the handle
        // is null and close does nothing, so in that case the plug-in must already have removed
        // its handler while opening.
        EXPECT_EQ(host.recorded("FD9_RegisterDeviceEventHandler", "handler").back(), 0);
    }
}

// Stopping gives -1 like a failure, and no partial result may reach the host. The measurement must
// still be ended exactly once.
TEST(Myiro9, reportsNothingOfAMeasurementThatWasStoppedOnTheInstrument)
{
    HOST host(myiro9_module, R"("replace": {"9": 10})");
    ASSERT_TRUE(host.open());
    EXPECT_EQ(host.readChart(10, 5), -1);
    EXPECT_EQ(host.data.calls("fd9", "FD9_ExitMeasurement").size(), 1u);
    EXPECT_TRUE(host.measurements.empty());
}

// Both the first data fetch and the ending of the measurement fail. Seconds are not shortened
// here, so the limit below is five real seconds for the close alone.
TEST(Myiro9, closesAtOnceWhenItIsGone)
{
    HOST host(myiro9_module, R"("play": [{"call": "FD9_GetData", "nth": 1, "result": 1007},
                                         {"call": "FD9_ExitMeasurement", "nth": 1, "result": 1102}])");
    ASSERT_TRUE(host.open());
    EXPECT_EQ(host.readChart(10, 5), -1);
    const auto start = std::chrono::steady_clock::now();
    host.close();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}
