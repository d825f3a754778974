/*
 * Tests the measuring of charts from the raw spectra up to a whole print job. The Measurements
 * tests work on made-up data: they compare the colours with Argyll's, cut the data short, read the
 * dump and probe the drawn chart. The MeasuringJob tests run canonSpectroPrintJob against a
 * scripted printer, whose replies depend on flags that the test sets and the printer's handlers
 * read. Both groups share the same 37 patches and the same spectra, so the expected colours and
 * the measured ones have one source.
 */
#include "kxlib/colour/measure.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/output/driverobject.h"
#include "libs/libkx_canon/cpca2/admin.h"
#include "libs/libkx_canon/spectro/chart.h"
#include "libs/libkx_canon/spectro/job.h"
#include "libs/libkx_canon/spectro/measurements.h"
#include "libs/libkx_canon/testing/cpca_printer.h"
#include "libs/libkx_canon/testing/scratch.h"
#include "tests/support/scripted_printer.h"

#include <cmath>

using namespace canon;
using namespace canon::fixture;
using namespace std::chrono_literals;

namespace {

// The last row is partly empty on purpose: it holds 5 patches and 11 places that are measured but
// don't belong to the chart.
constexpr unsigned patches = 37, columns = 16, rows = 3;

// In ten-thousandths: a hill whose place and height differ from patch to patch.
unsigned reflectance(unsigned patch, int nm)
{
    // Patch 0 peaks at 400 nm with 3400, patch 36 at 688 nm with 8800. Neighbours differ in both,
    // so a mix-up of rows or columns shows in the colours.
    return 400 + (3000 + 150 * patch) * std::exp(-std::pow((nm - 400 - 8.0 * patch) / 70, 2));
}

// The arguments change what the header says and nothing else: the data still has 48 records of 70
// bytes, which lets a test announce a size that doesn't fit.
std::string measurementData(unsigned announced = patches, unsigned record_length = 70)
{
    // The header comes to 44 + 2 + 2 + 2 + 6 + 2 = 58 bytes.
    std::string data = std::string(44, 0) + bigEndian(announced, 2) + bigEndian(columns, 2) + bigEndian(rows, 2) +
                       std::string(6, 0) + bigEndian(record_length, 2);
    // The last row goes first, as the printer sends it, so the first record is that of patch 32.
    for (unsigned row = rows; row-- > 0;)
        for (unsigned patch = row * columns; patch < (row + 1) * columns; ++patch) {
            for (int nm = 400; nm <= 700; nm += 10) data += bigEndian(reflectance(patch, nm), 2);
            // These eight bytes follow the 62 of the spectrum. The patch number lies six bytes
            // from the end, where the dump looks for it.
            data += hex("00 01") + bigEndian(patch, 2) + hex("00 02 00 03");
        }
    return data;
}

std::vector<KXCOMBOCOLOUR> coloursOf(const std::string& data)
{
    return canonMeasurementDataToKXCOMBOCOLOUR(std::vector<std::uint8_t>(data.begin(), data.end()));
}

// A driver whose print file tells how far from the left its first ink lies.
constexpr LABELDRIVER label_driver{
    ".gar",
    [](const PAGESETUP&) { return std::optional(PAPERPROFILE{.bands = {{.bits = 8, .band_type = BAND_BLACK}}}); },
    [] { return 1; },
    [](OutputDriverObject& page) {
        // Starts at the page's width, one past the last dot, and the lines can then move it to the
        // left.
        page.private_data = new std::size_t(page.width);
        return OpenOutputDriverScratchFiles(page);
    },
    [](OutputDriverObject& page, const std::uint8_t* line) {
        auto& left = *static_cast<std::size_t*>(page.private_data);
        // Searches no further than the leftmost ink so far, so the value can shrink but not grow,
        // and a blank line leaves it alone.
        left = std::find_if(line, line + left, [](std::uint8_t ink) { return ink != 0; }) - line;
        return 0;
    },
    [](OutputDriverObject& page) {
        return std::fprintf(page.files[0].get(), "label at %zu", *static_cast<std::size_t*>(page.private_data)) < 0 ? -1
                                                                                                                    : 0;
    },
    [](void* data) { delete static_cast<std::size_t*>(data); }};

using Measurements = InScratchInstallation;

// A printer that works on each job for one poll, and a job with a chart of 2362 x 1181 dots.
class MeasuringJob : public InScratchInstallation {
protected:
    void SetUp() override
    {
        InScratchInstallation::SetUp();
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
        // The first 20 bytes are the packet's header; answer() looks at the parameters that
        // follow.
        printer.onDatagram(CPCA2_ADMIN_PORT, [this](const std::string& request) { return answer(request.substr(20)); });
        printer.onConnection(spectro_port, [this](PRINTERCONNECTION& peer) {
            peer.readToEnd();
            // Tells the test that the print connection has been read to its end, so that what was
            // received is complete.
            channel_closed.post();
        });
        printer.onConnection(measure_port, [this](PRINTERCONNECTION& peer) {
            // A header of 20 bytes and four of parameters make up the whole request.
            EXPECT_EQ(peer.read(24).substr(20), hex("00 10 00 00"));
            // Splits the data over two packets, the first flagged that more follows. Each starts
            // with four bytes that the reader must drop.
            const std::string reply =
                cpcaReply("lead" + data.substr(0, 1000), 1, 2) + cpcaReply("lead" + data.substr(1000));
            // The pieces don't match the packets: the first packet has 1024 bytes and the first
            // piece 1013, so the reader must wait for the rest of a packet and may also find the
            // start of the next one behind it.
            for (std::size_t at = 0; at < reply.size(); at += 1013) {
                peer.write(reply.substr(at, 1013));
                printer.pause(2ms);
            }
        });

        std::ofstream("chart.gar") << "the chart";
        job.pagesetup = PAGESETUP{.colourspace = CS_CMYK};
        RIPJOBPAGE page{.x_position = 100,
                        .y_position = 200,
                        .width = 2362,
                        .height = 1181,
                        .x_resolution = 600,
                        .y_resolution = 600};
        page.type = PAGE_PRINT;
        page.files = {{.path = "chart.gar"}};
        job.output_pages.push_back(page);
        // The second page reuses the position, size and resolution of the printed one, since the
        // job works out from them where the patches lie.
        page.type = PAGE_CALCHECK;
        // The chart expects the colours that the printer will report, so a correct run has no
        // colour difference at all.
        page.calcheck_chart = CALCHECKCHART{.patches_per_row = columns, .patches = coloursOf(data)};
        job.output_pages.push_back(page);
    }
    void TearDown() override
    {
        printer.switchOff();
        KXShutdownJobQueue();
        InScratchInstallation::TearDown();
    }

    // Plays the printer's side of the admin port. The questions are told apart by their first
    // bytes, and what matches none of them gets the state of the job: state 05 with the reason
    // that the test has chosen.
    std::string answer(const std::string& question)
    {
        const std::string mode_method = hex("00 00 02 59 40 22 01");
        if (question == printer_status_question) {
            if (!spectro_mode) return printerStatusReply(6, 2);
            if (abort_while_printing) KXAbort(abort);
            // In spectro mode the polls alternate: odd ones find the printer busy and even ones
            // idle, so the library sees one measurement start and end.
            return ++polls % 2 ? printerStatusReply(busy_state, 2, busy_reason) : printerStatusReply(6, 2);
        }
        if (question.starts_with(mode_method)) {
            // A byte of 0 merely asks for the mode, 1 switches it on, and other values switch it
            // off.
            if (const char wish = question[mode_method.size()]) spectro_mode = wish == 1;
            if (spectro_mode && abort_while_switching) KXAbort(abort);
            return cpcaReply(std::string(10, 0) + char(spectro_mode ? 1 : 2) + bigEndian(spectro_port, 2) +
                             hex("00 00"));
        }
        if (question.starts_with(hex("07 DC"))) return cpcaReply(std::string(13, 0) + bigEndian(measure_port, 2));
        if (question.starts_with(hex("00 00 02 59 40 1C")))
            return cpcaReply(std::string(21, 0) + hex("00 00 00 07 00"));
        return cpcaReply(std::string(12, 0) + hex("05") + job_reason.load() + std::string(12, 0));
    }

    int run() { return canonSpectroPrintJob(info, storeNetworkPrinter(printer.address), job, abort); }
    const std::vector<CALCHECKRESULTS>& results() const { return job.output_pages.back().calcheck_results; }

    static constexpr unsigned spectro_port = 50123, measure_port = 9123;
    // Initialised before SetUp runs, which needs it for the chart. A test that replaces it later
    // changes what is measured but not what is expected.
    std::string data = measurementData();
    // Atomic because the printer's threads read these while the test's own thread changes them.
    std::atomic<char> busy_state = 7, busy_reason = '#', job_reason = '#';
    std::atomic<bool> spectro_mode = false, abort_while_printing = false, abort_while_switching = false;
    std::atomic<int> polls = 0;
    KXEVENT channel_closed;
    ABORTFLAG abort = 0;
    KXJOB job;
    CANONSPECTROJOBINFO info{.chartDataByte = 5,
                             .quality = 3,
                             .mediaCode = 9,
                             .leftMargin = 30,
                             .rightMargin = 30,
                             .topMargin = 50,
                             .bottomMargin = 50,
                             .appendPlaneSetup =
                                 [](const PAGESETUP&, KXMEMBUF& out) {
                                     out.puts("[planes]");
                                     return 0;
                                 },
                             .label = label_driver};
    const SHORTPAUSES pauses{1};
    NETWORK network;
    // Declared last and so destroyed first: its handlers use the members above.
    SCRIPTEDPRINTER printer{network};
};

}  // namespace

// Writes the spectra as a CGATS file, has Argyll's spec2cie convert them and compares the results.
// The tool must be installed where the shell finds it.
TEST_F(Measurements, spectraBecomeTheColoursThatArgyllComputes)
{
    std::ofstream ti3("spectra.ti3");
    ti3 << "CTI3\nDEVICE_CLASS \"OUTPUT\"\nCOLOR_REP \"RGB_XYZ\"\nTARGET_INSTRUMENT \"GretagMacbeth i1 Pro\"\n"
           "SPECTRAL_BANDS \"31\"\nSPECTRAL_START_NM \"400\"\nSPECTRAL_END_NM \"700\"\n"
           "NUMBER_OF_FIELDS 35\nBEGIN_DATA_FORMAT\nSAMPLE_ID RGB_R RGB_G RGB_B";
    for (int nm = 400; nm <= 700; nm += 10) ti3 << " SPEC_" << nm;
    ti3 << "\nEND_DATA_FORMAT\nNUMBER_OF_SETS " << patches << "\nBEGIN_DATA\n";
    for (unsigned patch = 0; patch < patches; ++patch) {
        ti3 << patch + 1 << " 0.0 0.0 0.0" << std::fixed;
        // The file wants percentages, so ten-thousandths are divided by 100: 3400 becomes 34.
        for (int nm = 400; nm <= 700; nm += 10) ti3 << ' ' << reflectance(patch, nm) / 100.0;
        ti3 << '\n';
    }
    ti3 << "END_DATA" << std::endl;
    ASSERT_EQ(std::system("spec2cie -n spectra.ti3 lab.ti3"), 0);

    const std::vector<KXCOMBOCOLOUR> ours = coloursOf(measurementData());
    const std::vector<KXCOMBOCOLOUR> theirs = CgatsToKXCOMBOCOLOUR(fileContent("lab.ti3"), patches);
    // If the spectra were still in the file, the reader could compute the colours from them with
    // our own code, and the comparison would prove nothing.
    ASSERT_EQ(fileContent("lab.ti3").find("SPEC_4"), std::string::npos) << "their colours must be their own";
    ASSERT_EQ(std::pair(ours.size(), theirs.size()), std::pair(std::size_t(patches), std::size_t(patches)));
    for (unsigned patch = 0; patch < patches; ++patch) {
        const KXCOMBOCOLOUR &a = ours[patch], &b = theirs[patch];
        // The distance in L*a*b* leaves room for the rounding in the text file.
        EXPECT_LT(std::hypot(a.L - b.L, a.a - b.a, a.b - b.b), 0.05) << patch;
        EXPECT_EQ(a.name, std::to_string(patch));
    }
}

TEST_F(Measurements, unsoundDataGivesNoColours)
{
    const std::string whole = measurementData();
    // Tries each shorter length, from no data up to a single missing byte, which spoils the last
    // record.
    for (std::size_t size = 0; size < whole.size(); ++size)
        ASSERT_TRUE(coloursOf(whole.substr(0, size)).empty()) << size;
    // 0 would divide by zero, 61 is one byte short of a spectrum, and 600 is over the limit of
    // 512.
    for (const unsigned length : {0, 61, 600}) EXPECT_TRUE(coloursOf(measurementData(patches, length)).empty());
    EXPECT_TRUE(logged("Record length 600 is larger than buffer"));
    // An announced count beyond the grid is cut to the 48 records that are there.
    EXPECT_EQ(coloursOf(measurementData(65535)).size(), rows * columns);
}

TEST_F(Measurements, theDumpShowsEveryRecord)
{
    const std::string data = measurementData();
    testing::internal::CaptureStdout();
    EXPECT_EQ(canonDumpMeasurementData(std::vector<std::uint8_t>(data.begin(), data.end())), 0);
    const std::string dump = testing::internal::GetCapturedStdout();
    EXPECT_TRUE(dump.starts_with(
        "37 measurements each 70 bytes arranged as 16 x 3 patches, measured with T=0, Hum=0%\n32:  -> ["));
    // The last record is the end of the first row, patch 15. The words shown are those that follow
    // its spectrum.
    EXPECT_TRUE(dump.ends_with("]   1,  15,   2,   3, \n")) << dump;
}

TEST_F(Measurements, theChartHasItsMarksAndBarWhereThePrinterLooks)
{
    // Seventeen tints need a second row with a single patch, which brings the end of a short row
    // into the test.
    std::vector<KXCOMBOCOLOUR> tints(17, {.tint = 50});
    tints.back().tint = 99;
    const auto chart = canonGetComboColourChart("Footer", tints, 0, true);
    constexpr std::uint8_t paper[] = {0};
    // At 254 dpi a millimetre is 10 dots, which keeps the places below readable.
    const PAINTERRASTER raster(*chart, 254, 254, paper);
    // Centres a bar 108.035 mm wide, which puts its left edge at 69.5625 mm. The indent of 44.5625
    // mm is also behind the 1804 in the measuring job: 751 + 1052.66 dots.
    const double bar = 25 + (185.6 + 11.56 - 108.035) / 2;
    // The places lie just inside or just outside an edge, so a small shift changes the ink found.
    // A tint of 50 gives 127 of 255, and 99 gives 252.
    const struct {
        const char* what;
        double x, y;
        int ink;
    } places[] = {
        {"start mark", 25.2, 15.7, 255},
        {"above it", 25.2, 13.8, 0},
        {"first patch", 31, 10.4, 127},
        {"last patch", 42.2, 32, 252},
        {"behind it", 42.6, 26.7, 0},
        {"its row's end mark", 216.6, 26.7, 255},
        {"before the bar", bar - 0.2, 40, 0},
        {"its left block", bar + 0.2, 32.4, 255},
        {"first column, top", bar + 7, 39.8, 0},
        {"first column, foot", bar + 7, 40.2, 255},
        {"last column, top", bar + 100, 39.8, 255},
        {"last column, foot", bar + 100, 40.2, 0},
        {"right block", bar + 107.8, 47.6, 255},
        {"below it", bar + 107.8, 48, 0},
    };
    std::vector<std::uint8_t> line(raster.width());
    for (const auto& place : places) {
        // The chart's own origin is 25 mm from the left and 10.2 mm from the top, so both are
        // taken off before the change to dots.
        raster.readLine(line.data(), (place.y - 10.2) * 10);
        EXPECT_EQ(line.at((place.x - 25) * 10), place.ink) << place.what;
    }
    EXPECT_FALSE(canonGetComboColourChart("", {}, 0, false));
}

TEST_F(MeasuringJob, printsMeasuresAndLabels)
{
    ASSERT_EQ(run(), 0);
    ASSERT_EQ(results().size(), 1u);
    EXPECT_EQ(results()[0].instrument, "Canon SU-21 Spectro");
    EXPECT_EQ(results()[0].delta_e->maximum, 0);
    EXPECT_FALSE(spectro_mode);

    // The wait comes before the printer is switched off, so that the end of the label isn't lost.
    ASSERT_TRUE(channel_closed.wait(1min));
    printer.switchOff();
    std::string sent = printer.received(spectro_port).at(0);
    ASSERT_TRUE(sent.starts_with("the chart"));
    sent.erase(0, 9);
    // Each packet is taken as its opcode's low byte and its parameters.
    std::vector<std::string> packets;
    // Bytes 8 and 9 of the header hold the length of the parameters. The loop ends at the label's
    // text, which doesn't begin like a packet.
    while (sent.starts_with(hex("CD CA 10 00"))) {
        const std::size_t length = std::uint8_t(sent[8]) * 256 + std::uint8_t(sent[9]);
        packets.push_back(sent[5] + sent.substr(20, length));
        sent.erase(0, 20 + length);
    }
    ASSERT_TRUE(sent.starts_with("label at "));
    // The chart's left edge is 100 + 650.55 dots, rounded to 751, and the first ink may lie up to
    // 10 dots to the right of it.
    EXPECT_NEAR(std::stoi(sent.substr(9)), 751 + 5, 5) << "its first letter begins just right of the chart's edge";

    // The page ends at dot 200 + 1181, and 2 mm more make 1428. The patches start at 751 and 561,
    // and three rows of them reach down to 1341.
    const std::string block = hex("0A 05 0 0 0 0 0 0  01 01 0 4B 0 0 0 96  0 0 0 0 04 0 0 0") + bigEndian(1428, 4) +
                              std::string(12, 0) + hex("01 0 0 0 01 0 0 0") + bigEndian(751, 4) + bigEndian(561, 4) +
                              hex("0 0 0 25  0 10  0 03  01 12  01 04") + bigEndian(1804, 4) + bigEndian(1341, 4) +
                              hex("01 02 02") + std::string(21, 0);
    // The time can't be foreseen, so the expected list copies it from the packet itself, and just
    // its size is checked.
    ASSERT_EQ(packets.at(2).size(), 11u) << "the time";
    const std::vector<std::string> expected{
        hex("6B 00 03 00 F0 00 01 01 01 30 00 0D 03 00 01") + std::string(11, 0) + hex("04 00 0F 00 03 0C") +
            "orvane S Job",
        hex("12 00 06 00 03 06") + "orvane",
        hex("12 00 09") + packets[2].substr(3),
        hex("12 00 0D 04"),
        hex("12 07 D7 00 01"),
        hex("1D 0 0 0 0 40 11 7D 31 C5 B0"),
        hex("1D 0 0 0 0 40 35 02"),
        hex("1D 0 0 0 0 40 34 02"),
        hex("14 0 0 0 0"),
        hex("15 07 D7 00 01"),
        hex("17 0 0 0 0"),
        hex("18 00 2E 7B 00 00"),
        hex("18 07 D7 00 01"),
        hex("18 07 FA 03"),
        hex("18 07 ED 27 FE 00 13") + bigEndian(1060, 4) + bigEndian(2032, 4) + hex("03"),
        hex("18 08 A6 01 00 09"),
        hex("18 09 27 02"),
        hex("1A 01") +
            "\33%-12345X@PJL\n@PJL RESET\n@PJL SET HRESOLUTION=600\n@PJL SET VRESOLUTION=600\n@PJL SET PAPER=CUSTOM\n"
            "@PJL SET PAPERWIDTH=1060\n@PJL SET PAPERLENGTH=2032\n@PJL SET TOPMARGIN=50\n@PJL SET BOTTOMMARGIN=50\n"
            "@PJL SET LEFTMARGIN=30\n@PJL SET RIGHTMARGIN=30\n\33%0A\33E\33&a1N\33*p0X\33*p0Y[planes]\33*t600R\33*r0A\33$b100W" +
            block + "\33*rC\33$E\33%-12345X",
        hex("19"),
        hex("16"),
        hex("12 01 13 00 00 00 01"),
        hex("13 00")};
    EXPECT_EQ(packets, expected);
}

TEST_F(MeasuringJob, failuresAndAnAbortLeaveNoResultsAndEndSpectroMode)
{
    // The cases share one fixture and their settings add up. Each stops the run at an earlier step
    // than the case before it, so the leftovers don't show.
    const struct {
        std::function<void()> arrange;
        int result;
        const char* message;
    } cases[] = {
        {[&] { data = measurementData(30); }, -1, "Expected 37 measurements but only received 30"},
        {[&] { job_reason = 0x30; }, -1, "Job failed to print, reason = 30, state = 05"},
        {[&] { busy_state = 9, busy_reason = 0x21; }, -1, "Job failed to start measuring, reason = 21, state = 09"},
        {[&] { abort_while_printing = true; }, 0, ""},
        {[&] { abort = 0, abort_while_switching = true; }, 0, ""},
    };
    for (const auto& c : cases) {
        // Makes the first poll of the run a busy one again.
        polls = 0;
        c.arrange();
        EXPECT_EQ(run(), c.result) << c.message;
        EXPECT_TRUE(logged(c.message)) << c.message;
        EXPECT_TRUE(results().empty());
        // After an abort the library doesn't wait long for the printer's answer.
        for (int wait = 0; spectro_mode && wait < 6000; ++wait) printer.pause(10ms);
        EXPECT_FALSE(spectro_mode) << c.message;
    }
}
