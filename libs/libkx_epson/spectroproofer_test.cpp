#include "libs/libkx_epson/spectroproofer.h"

#include "tests/support/render_fixture.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include "kxlib/jobs/pools.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/plugins/destination.h"

#include <QJsonDocument>
#include <future>
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

constexpr const char* KIT = "epson-accel";
constexpr double DPI = 254;  // a pixel is a tenth of a millimetre
// skip_charts stays 0, so this driver has no such option.
constexpr epson::MEASURINGOPTIONS option_ids{.label = 1, .illumination = 2, .drying_time = 3, .skip_always = 4};

// This driver writes the black plane of a contone page as it is.
bool disk_full = false;
const LABELDRIVER driver{
    .extension = ".raw",
    .paper_profile =
        [](const PAGESETUP& pagesetup) { return CreateDefaultPaperProfileFromPagesetup(pagesetup, 8, 256); },
    .imaging_model = [] { return 1; },
    .init =
        [](OutputDriverObject& page) {
            // Opening /dev/full succeeds, but data written to it fail as on a full disk. The label
            // is what this driver writes, so the fault shows only in jobs that print one.
            page.files.push_back(KX_fopen(disk_full ? "/dev/full" : page.file_names.at(0), "wb"));
            return 0;
        },
    .write_line =
        [](OutputDriverObject& page, const std::uint8_t* line) {
            // The planes of a line lie plane_stride bytes apart, and black is the fourth of CMYK,
            // hence the offset of three strides. One byte is written for each pixel.
            std::fwrite(line + 3 * page.plane_stride, 1, page.width, page.files[0].get());
            return 0;
        },
    .close = [](OutputDriverObject&) { return 0; },
    .cleanup = [](void*) {}};

// Each test has its own object, with one enabled printer that chartJob() puts into its jobs. The
// abort flag is shared by the deliveries of a test, so a test that sets it has to clear it before
// it delivers again.
class SpectroProofer : public Installation {
protected:
    SpectroProofer() { drivers = "no_drivers"; }
    void SetUp() override
    {
        Installation::SetUp();
        printer = KXPutNewDBFile<TYPE_PRINTER>("Proofer", {.flags = PRINTER_ENABLED}).value().id;
    }

    // A page of 100 mm in length, with a chart of 25 patches in rows of 10 below it.
    KXJOB chartJob(unsigned page_width, const std::vector<std::pair<unsigned, int>>& options)
    {
        // The file is written anew for each job, as some tests remove or shorten it.
        std::ofstream("chart.prn") << print_data;
        CALCHECKCHART chart = getDefaultCheckchart();
        // 25 patches in rows of 10 take three rows, the last of them half empty.
        chart.patches.resize(25);
        chart.patches_per_row = 10;
        // The name is longer than what the library is to receive: startDocument is expected to get
        // the 31 letters without the umlauts. A new id for each job keeps its messages apart from
        // those of earlier jobs.
        KXJOB job{.name = std::string(31, 'a') + "äöü", .id = ++jobs, .printer_id = printer};
        // At ten pixels to the millimetre the chart page begins 100 mm down and is 150 mm wide and
        // 100 mm high. The print page is 200 mm long and so covers both the page and the chart.
        job.output_pages = {{.y_position = 1000,
                             .width = 1500,
                             .height = 1000,
                             .x_resolution = DPI,
                             .y_resolution = DPI,
                             .type = PAGE_CALCHECK,
                             .calcheck_chart = chart},
                            {.width = page_width,
                             .height = 2000,
                             .x_resolution = DPI,
                             .y_resolution = DPI,
                             .type = PAGE_PRINT,
                             .files = {{.path = "chart.prn", .size = print_data.size()}}}};
        PAGESETUP pagesetup;
        // The label driver above reads the fourth plane, which a CMYK page has.
        pagesetup.colourspace = CS_CMYK;
        job.pagesetup = pagesetup;
        USERGUI gadgets;
        // Each pair is a gadget id from option_ids with its value: {1, 1} asks for the label, {2,
        // 2} for illumination M2 and {3, 100} sets the drying time.
        for (const auto& [id, value] : options) gadgets.gadgets.push_back({.id = id, .value = value});
        job.media = MEDIASETUP{.driver_custom_data = gadgets};
        return job;
    }
    int deliver(KXJOB& job, const char* plugin = "rawsocket.so")
    {
        const KXLOGJOB logging(job.id);
        const DESTINATION destination{.plugin_file_name = plugin, .address = "192.0.2.9"};
        return epson::printAndMeasure({"Test Series"}, option_ids, driver, job, &destination, abort);
    }
    static std::string messages(const KXJOB& job)
    {
        std::string text;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, job.id))
            text += message.text + '\n';
        return text;
    }
    std::string calls() const
    {
        std::string text;
        for (const std::string& name : data.callNames(KIT)) text += name + ' ';
        return text;
    }
    QJsonObject call(const char* name) const { return data.calls(KIT, name).at(0); }
    std::string fieldsOf(const char* name) const
    {
        return QJsonDocument(call(name)).toJson(QJsonDocument::Compact).toStdString();
    }

    // It is static because each test has a new fixture object, and a counter in the object would
    // give out the same ids again.
    static inline unsigned jobs = 1000;
    int printer = 0;
    const SHORTPAUSES pauses;
    // These 135536 bytes go out in three writes. The two letters make swapped blocks show when the
    // data are compared.
    const std::string print_data = std::string(65536, 'x') + std::string(70000, 'y');
    KITDATA data;
    ABORTFLAG abort = 0;
};

}  // namespace

TEST_F(SpectroProofer, printsMeasuresAndLabels)
{
    data.set(KIT);
    KXJOB job = chartJob(3000, {{1, 1}, {2, 2}});
    // The printer is marked as out of reach first, so the check after the delivery shows that the
    // delivery has changed this.
    KXNotePrinterInReach(printer, false);
    ASSERT_EQ(deliver(job), 0) << messages(job);
    EXPECT_TRUE(KXPrinterIsInReach(printer)) << "whoever asks while it measures is told so";
    // The three writes before endPage carry the print data. How many the label takes is left open
    // by (write )+, and everything opened at the start is closed in reverse order at the end.
    EXPECT_THAT(calls(), testing::MatchesRegex(
                             "initialise createContext setPrinterModel openConnection printerInfo createDocument "
                             "startDocument setStatusCallback startPage write write write status status endPage status "
                             "measurement releaseMeasurement setupLabel (write )+drawLabel status endDocument "
                             "deleteDocument closeConnection releaseContext terminate "));
    EXPECT_EQ(call("openConnection")["address"], "192.0.2.9");
    // Lengths are in hundredths of a millimetre: 200 mm of page and 6 mm of margins make 20600,
    // and 300 mm of width make 30600 in the same way.
    EXPECT_EQ(
        fieldsOf("startDocument"),
        R"({"application":"orvane","call":"startDocument","jobName":")" + std::string(31, 'a') +
            R"(","label":1,"length":20600,"length2":20600,"result":0,"width":30600,"width2":30600,"xdpi":254,"ydpi":254})");
    // The chart page starts 100 mm down and the sheet's margin adds 3 mm, so the middle of the
    // first row lies 17.58 mm into the chart page. Patches are 8 mm wide and 15 mm high.
    EXPECT_EQ(fieldsOf("startPage"),
              R"({"call":"startPage","firstX":2074,"firstY":12058,"m0":0,"m2":1,"patchHeight":1500,"patchWidth":800,)"
              R"("perRow":10,"result":0,"rows":3,"segments":[{"dryingSeconds":150,"y":12058}]})");
    EXPECT_TRUE(data.bytes(call("endPage")["data"]) == print_data);

    const CALCHECKRESULTS& results = job.output_pages[0].calcheck_results.at(0);
    EXPECT_EQ(results.measured.size(), 25u);
    EXPECT_EQ(results.instrument, "Epson SpectroProofer ILS30");
    // This follows from the illumination gadget's value 2, as does the m2 in startPage above.
    EXPECT_EQ(results.condition, SPECTRO_M2);

    // The label stands 2 mm beside the chart, and its page reaches 6 mm beyond the printed one.
    EXPECT_EQ(call("setupLabel")["top"], 10708);
    const std::string label = data.bytes(call("drawLabel")["data"]);
    // The chart's 1500 pixels and a gap of 20 put the label at 1520, and 1300 more for the label
    // make lines of 2820 pixels.
    constexpr std::size_t left = 1520, width = left + 1300;
    // The first line is 1071, from 107.08 mm rounded up to a whole pixel, and the last is 2060, 6
    // mm beyond the 2000 of the print page. That makes 990 lines with one byte a pixel.
    ASSERT_EQ(label.size(), width * (2060 - 1071 + 1));
    EXPECT_EQ(label.find('\xff', 200 * width), 200 * width + left + 1) << "its frame";
    EXPECT_EQ(label.find_first_not_of('\0', 380 * width), label.npos);
    EXPECT_TRUE(printFiles().empty());

    data.set(KIT);
    job.flags2 |= JOB2_CALCHECK_CHART;
    ASSERT_EQ(deliver(job), 0) << messages(job);
    // That is 35 mm further down than the 12058 of the first delivery.
    EXPECT_EQ(call("startPage")["firstY"], 15558) << "a chart that is printed alone";
}

TEST_F(SpectroProofer, aLabelWithoutRoomBesideTheChartGoesBelowIt)
{
    data.set(KIT);
    // Chart, gap and label need 2820 pixels side by side, as computed in the test above, so a page
    // of 2800 is 20 too narrow.
    KXJOB job = chartJob(2800, {{1, 1}, {3, 100}, {4, 1}});
    job.output_pages[0].calcheck_chart->patches_per_row = 4;
    job.output_pages[0].height = 1250;
    ASSERT_EQ(deliver(job), 0) << messages(job);
    // The label lengthens the paper to 396 mm but not the page, which stays at 356 mm, because
    // label_lengthens_page is false by default. The top of the label at 377 mm therefore lies
    // beyond the page.
    EXPECT_THAT(fieldsOf("startDocument"), HasSubstr(R"("length":39600,"length2":35600)"));
    EXPECT_THAT(fieldsOf("startPage"),
                HasSubstr(R"("rows":7,"segments":[{"dryingSeconds":33,"y":27058},{"dryingSeconds":33,"y":32058},)"));
    EXPECT_EQ(call("setupLabel")["top"], 37700);

    data.set(KIT);
    // Without the driver's options label_by_default decides, and it is false here.
    job.media = MEDIASETUP();
    EXPECT_EQ(deliver(job), 0);
    EXPECT_THAT(calls(), testing::Not(HasSubstr("Label"))) << "without options";
}

// Each row scripts one answer or one run of states and gives the expected result, whether results
// were stored and a part of the message. The last two are independent of the result: a failure
// after the measurement still leaves the results on the chart page.
TEST_F(SpectroProofer, everyAnswerOfThePrinterEndsInAResultOrAMessage)
{
    // The nth call of that name answers with `result`, for as many calls as `times` says. So
    // failing("write", 4) lets the chart's three writes pass and hits the first one of the label.
    const auto failing = [](const std::string& call, int nth = 1, int result = 7, int times = 1) {
        return R"({"play": [{"call": ")" + call + R"(", "nth": )" + std::to_string(nth) + R"(, "result": )" +
               std::to_string(result) + R"(, "times": )" + std::to_string(times) + "}]}";
    };
    // The same fault counts differently by its moment: a failed write gives DELIVERY_BROKEN_OFF
    // during the chart but -1 during the label. Failures of openConnection, printerInfo and
    // createDocument give DELIVERY_NOT_BEGUN, as nothing has been sent to print by then.
    const struct {
        std::string data;
        int result;
        bool measured;
        const char* message;
    } cases[] = {
        // clang-format off
        {failing("initialise"),             -1, false, "Error while initialising dll"},
        {failing("createContext"),          -1, false, "Error while initialising dll"},
        {failing("setPrinterModel"),        -1, false, "Error while setting printer"},
        {failing("openConnection"),         DELIVERY_NOT_BEGUN, false, "Error while openning printer connection"},
        {failing("printerInfo"),            DELIVERY_NOT_BEGUN, false, "Error while fetching printer information"},
        {R"({"spectroProofer": false})",    -1, false, "Printer does not have a SpectroProofer unit installed"},
        {failing("createDocument"),         DELIVERY_NOT_BEGUN, false, "Cannot create SpectroProofer document"},
        {failing("startDocument"),          -1, false, "Cannot start SpectroProofer document"},
        {failing("setStatusCallback"),      -1, false, "Cannot print SpectroProofer document"},
        {failing("startPage"),              -1, false, "Cannot start SpectroProofer page"},
        {failing("write", 2),               DELIVERY_BROKEN_OFF, false, "Error while writing to printer"},
        {failing("status"),                 -1, false, "Cannot retrieve SpectroProofer status"},
        {R"({"status": [1, "0xB00"]})",     -1, false, "status = b00"},
        {R"({"status": ["0xB10"]})",        -1, false, "status = b10"},
        {R"({"status": ["0xF00"]})",        -1, false, "status = f00"},
        {failing("endPage"),                -1, false, "Cannot end SpectroProofer document"},
        {failing("endPage", 1, 0x400002, 3), 0, true,  ""},
        {R"({"early": "0xF00", "status": [1], "final": ["0x800"]})", -1, false, "An unknown error occured"},
        {R"({"early": "0x520", "final": [0, "0x580"]})", 0, true, ""},
        {R"({"final": ["0xF00"]})",         -1, false, "An unknown error occured"},
        {R"({"final": ["0xB00"]})",         -1, false, "An unknown error occured"},
        {R"({"final": ["0x800"]})",          0, false, "without measuring its chart"},
        {failing("status", 3),              -1, false, "Cannot retrieve SpectroProofer status"},
        {failing("measurement"),            -1, false, "Error initiating patch measurement"},
        {R"({"patches": 24})",              -1, false, "Expected 25 measurements but only received 24"},
        {R"({"patches": 25})",               0, true,  ""},
        {R"({"cgats": "missing"})",          0, false, "without measuring its chart"},
        {failing("setupLabel"),             -1, true,  "Cannot setup calcheck label, error = 7"},
        {failing("write", 4),               -1, true,  "Error while writing to printer"},
        {failing("drawLabel"),              -1, true,  "Cannot draw calcheck label, error = 7"},
        {R"({"final": ["0x520", "0xF00"]})", -1, true, "An unknown error occured"},
        {R"({"duringLabel": "0xB10", "final": ["0x520"]})", 0, true, "without its label"},
        {R"({"duringLabel": "0x800", "final": ["0x520"]})", 0, true, ""},
        {R"({"duringLabel": "0xF00", "final": ["0x520"]})", -1, true, "An unknown error occured"},
        {failing("endDocument"),            -1, true,  "Cannot end SpectroProofer document"},
        // clang-format on
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        data.set(KIT, c.data);
        KXJOB job = chartJob(3000, {{1, 1}});
        EXPECT_EQ(deliver(job), c.result);
        // The bool counts as 0 or 1, so a measured chart has exactly one set of results and any
        // other has none.
        EXPECT_EQ(job.output_pages[0].calcheck_results.size(), c.measured);
        EXPECT_THAT(messages(job), HasSubstr(c.message));
        const auto succeeded = [&](const char* name, int result) {
            return std::ranges::count(data.calls(KIT, name), result,
                                      [](const auto& call) { return call["result"].toInt(); });
        };
        // However a delivery ends, whatever was opened has to be closed just as often. A
        // successful createContext is counted by the result 1, the other calls by 0.
        EXPECT_EQ(succeeded("initialise", 0), succeeded("terminate", 0));
        EXPECT_EQ(succeeded("createContext", 1), succeeded("releaseContext", 0));
        EXPECT_EQ(succeeded("openConnection", 0), succeeded("closeConnection", 0));
        EXPECT_EQ(succeeded("createDocument", 0), succeeded("deleteDocument", 0));
        EXPECT_TRUE(printFiles().empty());
    }
}

// Each script keeps the delivery waiting at a different stage. From there it is once stopped and
// once left with its printer switched off, and both must end the wait and clean up.
TEST_F(SpectroProofer, aStopEndsEveryWaitAndSoDoesSwitchingThePrinterOff)
{
    const struct {
        const char *json, *waits_after;
        int switched_off;  // the result
    } cases[] = {
        {R"({"status": [1]})", "status", DELIVERY_BROKEN_OFF},
        {R"({"final": [], "play": [{"call": "status", "nth": 3, "times": 0, "result": 7}]})", "endPage",
         DELIVERY_BROKEN_OFF},  // it has broken down
        {R"({"play": [{"call": "endPage", "times": 0, "result": "0x400002"}]})", "endPage", DELIVERY_BROKEN_OFF},
        {R"({"final": ["0x520"], "play": [{"call": "status", "nth": 4, "times": 0, "result": 7}]})", "drawLabel",
         0},  // only the label is missing
    };
    for (const auto& c : cases)
        for (const bool stopped : {true, false}) {
            SCOPED_TRACE(c.json);
            data.set(KIT, c.json);
            // The round before leaves the flag set or the printer switched off, so both are put
            // back before the next delivery.
            abort = 0;
            KXPutDBFileUsingId<TYPE_PRINTER>(printer, {.flags = PRINTER_ENABLED});
            KXJOB job = chartJob(3000, {{1, 1}});
            std::future<int> result = std::async(std::launch::async, [&] { return deliver(job); });
            // This waits until the delivery has reached the call in question. It also ends when
            // the delivery has already returned, so an early failure can't hang the test.
            while (data.calls(KIT, c.waits_after).empty() && result.wait_for(5ms) != std::future_status::ready) {}
            EXPECT_EQ(result.wait_for(50ms), std::future_status::timeout);
            if (stopped) KXAbort(abort);
            else KXPutDBFileUsingId<TYPE_PRINTER>(printer, {});
            // A stop gives 0 at every stage. Switching off breaks the delivery off, unless the
            // results are already stored and just the label is outstanding.
            EXPECT_EQ(result.get(), stopped ? 0 : c.switched_off);
            EXPECT_THAT(calls(),
                        testing::EndsWith("stopDocument deleteDocument closeConnection releaseContext terminate "));
        }
}

// While the printer still answers after the end of the page, switching it off must not end the
// wait for the measurement. The comparable script in the test above has status fail as well, and
// there the delivery does end.
TEST_F(SpectroProofer, aChartDriesOnWhileItsPrinterIsSwitchedOff)
{
    const SHORTPAUSES longer(100);  // ten seconds are one
    data.set(KIT, R"({"final": []})");
    KXJOB job = chartJob(3000, {{1, 1}});
    std::future<int> result = std::async(std::launch::async, [&] { return deliver(job); });
    EXPECT_EQ(result.wait_for(1500ms), std::future_status::timeout);
    KXPutDBFileUsingId<TYPE_PRINTER>(printer, {});
    EXPECT_EQ(result.wait_for(2s), std::future_status::timeout) << "its page would be printed twice";
    KXPutDBFileUsingId<TYPE_PRINTER>(printer, {.flags = PRINTER_ENABLED});
    EXPECT_EQ(result.wait_for(300ms), std::future_status::timeout);
    // The count is taken after the printer is back. For the next 1500 ms, which stand for fifteen
    // seconds at this pace, status must not be called at all.
    const std::size_t asked = data.calls(KIT, "status").size();
    EXPECT_EQ(result.wait_for(1500ms), std::future_status::timeout);
    EXPECT_EQ(data.calls(KIT, "status").size(), asked) << "a moment without an answer would print the page again";
    KXAbort(abort);
    EXPECT_EQ(result.get(), 0);
}

// Each case spoils one thing in a job that would otherwise print, and the delivery has to answer
// -1 and log the matching message.
TEST_F(SpectroProofer, refusesWhatItCannotSend)
{
    // The shortened file holds 70000 bytes while the job still states 135536, so reading comes up
    // short. The full disk is met by the label, which the jobs of this loop ask for with {1, 1}.
    const std::pair<std::function<void(KXJOB&)>, const char*> cases[] = {
        {[](KXJOB& job) { job.output_pages[0].calcheck_chart.reset(); }, "does not contain a Spectroproofer chart"},
        {[](KXJOB& job) { job.output_pages[0].calcheck_chart->patches_per_row = 0; }, "malformed Calcheck chart"},
        {[](KXJOB& job) { job.output_pages.pop_back(); }, "does not contain any print data"},
        {[](KXJOB& job) { job.output_pages[1].y_resolution = 0; }, "unfofigured print resolution"},
        {[](KXJOB&) { std::filesystem::remove("chart.prn"); }, "Cannot open chart.prn"},
        {[](KXJOB&) { std::filesystem::resize_file("chart.prn", 70000); }, "Error while reading from file"},
        {[](KXJOB&) { disk_full = true; }, "Error writing to file, Disk full?"},
    };
    data.set(KIT);
    for (const auto& [damage, message] : cases) {
        KXJOB job = chartJob(3000, {{1, 1}});
        damage(job);
        EXPECT_EQ(deliver(job), -1) << message;
        EXPECT_THAT(messages(job), HasSubstr(message));
        // The flag is global and would otherwise spoil the deliveries that follow.
        disk_full = false;
    }
    KXJOB job = chartJob(3000, {});
    EXPECT_EQ(deliver(job, "folder.so"), -1);
    EXPECT_THAT(messages(job), HasSubstr("Only network connected SpectroProofers"));
}

// The instrument starts 3 + 2.54 + 15.2 mm from the sheet's edge, in the middle of the first row (firstX and firstY
// above). The page begins 3 mm from the edges.
TEST(SpectroProoferChart, liesWhereTheInstrumentIsToldToLook)
{
    std::vector<KXCOMBOCOLOUR> colours = getDefaultCheckchart().patches;
    // At 16 patches to a row, 17 colours give a full first row and a second one with a single
    // patch.
    colours.resize(17);
    const CHECKCHART chart(*epson::chart(nullptr, colours, 0, SPECTRO_REFLECTION, false), DPI, DPI);
    std::vector<unsigned> lab(3 * chart.width());
    const auto painted = [&](unsigned line) {  // the edges of what is painted, in tenths of a millimetre
        chart.readLine(lab.data(), line);
        std::vector<unsigned> edges;
        // These are the second of the three values of pixel x and the same value of its left
        // neighbour. Starting at 1 keeps that neighbour inside the line.
        for (unsigned x = 1; x < chart.width(); ++x)
            if ((lab[3 * x + 1] == 0) != (lab[3 * x - 2] == 0)) edges.push_back(x);
        return edges;
    };
    constexpr unsigned start = 177, bar = start + 225, first_row = 5258 / 10 + 1;
    // A patch is 150 lines high, so the first row begins 75 lines above its middle: 76 lines above
    // it nothing is painted yet, and 74 lines above it the row has begun.
    EXPECT_THAT(painted(first_row - 76), testing::IsEmpty());
    EXPECT_THAT(painted(first_row - 74), testing::ElementsAre(bar));
    // The call gave 0 patches per row, and the chart has settled on 16 of 80 pixels each, between
    // two bars of 40.
    EXPECT_EQ(chart.width(), bar + 40 + 16 * 80 + 40 + 225);
    // One row further down, the left bar and the only patch end at bar + 120. After blank paper
    // the right bar follows, 40 pixels wide, where the full row ends.
    EXPECT_THAT(painted(first_row + 150), testing::ElementsAre(bar, bar + 40 + 80, bar + 40 + 1280, bar + 80 + 1280));
    EXPECT_FALSE(epson::chart(nullptr, {}, 0, SPECTRO_REFLECTION, false));
}
