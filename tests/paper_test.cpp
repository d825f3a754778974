// Where ink lands on paper, read back from the print files of several engines.

#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"
#include "tests/support/printed_pages.h"

#include "kxlib/raster/ovimg.h"
#include "kxlib/system/units.h"

#include <algorithm>
#include <fstream>
#include <gtest/gtest.h>

namespace {

// Reads the preview of the newest finished job, the one with the highest id, as a single page of
// one-byte pixels. At least one job must be in QUEUE_DONE, since std::ranges::max needs an
// element. Only plane 0 is taken, which is enough to find a black frame. A file that can't be
// opened gives no page, so callers check the size before they index.
PRINTEDPAGES previewOf(const INSTALLATION& server)
{
    const std::vector<KXJOB> done = jobsIn(server, QUEUE_DONE);
    const auto file = OVIMG_Open(server.root / std::ranges::max(done, {}, &KXJOB::id).rendered_preview);
    if (!file) return {};
    const OVIMGHEADER& header = OVIMG_Header(*file);
    const auto line = scanlinebufAlloc(OVIMG_Format(header));
    std::vector<std::string> rows;
    for (unsigned y = 0; y < header.height; ++y) {
        OVIMG_ReadScanlineSB(*file, *line, y);
        // The buffer is reused for every row, so its bytes are copied into a string of their own
        // before the next read overwrites them.
        rows.emplace_back(reinterpret_cast<const char*>(line->plane(0)), header.width);
    }
    return {pageOfPixels(std::move(rows), 1)};
}

// Pages with a black frame of 1 mm that begins `at` inside the edges. Lengths are in millimetres.
std::string framed(double width, double height, double at, unsigned pages = 1)
{
    char frame[200], size[100];
    std::snprintf(size, sizeof size, "%%!PS\n<</PageSize[%.2f %.2f]>>setpagedevice\n", width * 72 / 25.4,
                  height * 72 / 25.4);
    // rectstroke centres the line on its path, so the path begins half a millimetre further in:
    // with `at` 5 on A4 it starts at 5.5, measures 199 x 286 and inks from 5 to 6 mm. The tests
    // therefore expect the middle of a line at `at` + 0.5.
    std::snprintf(frame, sizeof frame, "72 25.4 div dup scale 1 setlinewidth %g dup %g %g rectstroke showpage\n",
                  at + 0.5, width - 2 * at - 1, height - 2 * at - 1);
    std::string document = size;
    // showpage resets the graphics state, so the scale to millimetres is repeated with each page,
    // while the page size is set once.
    for (unsigned page = 0; page < pages; ++page) document += frame;
    return document;
}

constexpr double WIDTH = 210, HEIGHT = 297, FRAME_AT = 5;  // millimetres
std::string a4(bool landscape) { return landscape ? framed(HEIGHT, WIDTH, FRAME_AT) : framed(WIDTH, HEIGHT, FRAME_AT); }
std::string blank(bool landscape)
{
    return landscape ? "%!PS\n<</PageSize[842 595]>>setpagedevice showpage\n"
                     : "%!PS\n<</PageSize[595 842]>>setpagedevice showpage\n";
}

struct PRINTERCASE {
    const char* driver;
    PRINTERCHOICES choices;
    unsigned dpi;
    PRINTEDPAGES (*read)(const std::string& file);
    // A print file begins at the corner of the printable area, so a place on the sheet lies `left`
    // and `top` less far into the print.
    double left, top, bottom;  // margins in millimetres; the right one is like the left
};
// All print on A4, with which those that take rolls begin when they are given a source of sheets.
const PRINTERCASE printers[] = {
    // clang-format off
    {"drv-epson-sc-p9500",     {"cmyk",  {"Paper source=Cut sheet"}, "300"},                  300, readEscp2Pages,  3,    3,    14},
    {"vez-adevi-va-r9000",     {"cmyk",  {"Paper source=Manual Feed"}, "360"},                360, readEscp2Pages,  2.97, 2.97, 9.47},
    {"drv-epson-wf-r8590",     {"rgb",   {"Sheet size=A4"}, "300"},                           300, readEscprPages,  3,    3,    3},
    {"drv-oki-pro-9000",       {"black", {"Sheet size=A4"}, "600"},                           600, readOkiPages,    4.23, 4.23, 4.23},
    {"drv-canon-pro1000-htm",  {"rgb",   {"Print Quality=draft", "Sheet size=A4"}},           300, readIvecPages,   3.4,  3,    5},
    {"drv-epson-sc-p9500-htm", {"rgb",   {"Paper source=Cut sheet"}, "600"},                  600, readPamPages,    3,    3,    14},
    // clang-format on
};

// gtest makes a new fixture for each test, so no test sees the jobs of another. Inside a test the
// cases share the server, and its queues, settings and print files carry over unless the test
// clears them.
class Paper : public testing::Test {
protected:
    void SetUp() override
    {
        server.addStandIns();
        server.start();
    }
    INSTALLATION server;
};

}  // namespace

// The frame is equally far from all edges, so once a lying page is turned onto the upright sheet
// the same numbers hold for both. The print is measured against the page, and the preview against
// the print.
TEST_F(Paper, aPageLosesItsMarginsAndNothingElse)
{
    for (const PRINTERCASE& c : printers) {
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        for (const bool landscape : {false, true}) {
            SCOPED_TRACE(std::string(c.driver) + (landscape ? ", landscape" : ", upright"));
            const PRINTOUT out = printer.printDocument(a4(landscape));
            ASSERT_TRUE(out.printed && !out.files.empty()) << out.messages;
            EXPECT_EQ(out.messages.find("reaches beyond the sheet"), std::string::npos) << out.messages;
            const PRINTEDPAGE page = c.read(out.files[0]).at(0);
            const auto pixels = [&](double millimetres) { return MillimetresToInches(millimetres) * c.dpi; };
            constexpr double near = 1.5;  // pixels: one, and half of one for the rounding of the size
            const INKFRAME frame = frameOn(page);
            const double width = pixels(WIDTH - 2 * c.left), height = pixels(HEIGHT - c.top - c.bottom);
            // The middle of the line is meant here: for a margin of 3 mm it is due 5 + 0.5 - 3 =
            // 2.5 mm into the print, about 29.5 pixels at 300 dpi.
            EXPECT_NEAR(frame.left, pixels(FRAME_AT + 0.5 - c.left), near);
            EXPECT_NEAR(frame.right, pixels(WIDTH - FRAME_AT - 0.5 - c.left), near);
            EXPECT_NEAR(frame.top, pixels(FRAME_AT + 0.5 - c.top), near);
            // The lower line lies 5 to 6 mm above the edge. A bottom margin of 9.47 or 14 mm
            // swallows it, so it is looked for only where the margin is smaller than FRAME_AT.
            if (c.bottom < FRAME_AT) {
                EXPECT_NEAR(frame.bottom, pixels(HEIGHT - FRAME_AT - 0.5 - c.top), near);
            }
            EXPECT_GE(page.height, height - near);

            const PRINTEDPAGES preview = previewOf(server);
            ASSERT_EQ(preview.size(), 1u);
            const INKFRAME shown = frameOn(preview[0]);
            // The preview has a resolution of its own, so the ratio of the widths gives the scale,
            // and its height and frame must follow from that.
            const double scale = preview[0].width / width;
            EXPECT_NEAR(preview[0].height, height * scale, 1.5);
            EXPECT_NEAR(shown.left, frame.left * scale, 1.5);
            EXPECT_NEAR(shown.right, frame.right * scale, 1.5);
            EXPECT_NEAR(shown.top, frame.top * scale, 1.5);
        }
    }
}

// The page set-up places the logo by its upper left corner on the page, in inches, while the test
// looks for its middle on the sheet. The pages are blank, so the logo is the only ink to be found.
TEST_F(Paper, aLogoLiesOnItsPageAndEndsWithTheSheet)
{
    constexpr double width = 20, height = 10;
    std::filesystem::create_directories(server.root / "lib/logos");
    const std::string logo = "'" + (server.root / "lib/logos/logo.png").string() + "'";
    ASSERT_EQ(std::system(("convert -size 200x100 xc:black -density 254 -units PixelsPerInch " + logo).c_str()), 0);
    const struct {
        const char* what;
        bool landscape;
        double x, y;                 // on the page
        // A lying page is turned so that its left edge meets the bottom of the sheet: x = 30
        // becomes a distance from below and y = 20 one from the left. The middle is then 25 mm
        // from the left and 297 - 30 - 10 = 257 mm from the top. In the last case only 200 to 210
        // mm is on the sheet, with its middle at 205.
        double from_left, from_top;  // its middle on the sheet
    } cases[] = {{"upright", false, 30, 20, 30 + width / 2, 20 + height / 2},
                 {"turned by the sheet", true, 30, 20, 20 + height / 2, HEIGHT - 30 - width / 2},
                 {"half beyond the edge", false, WIDTH - width / 2, 20, WIDTH - width / 4, 20 + height / 2}};
    for (const PRINTERCASE& c : printers) {
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        for (const auto& at : cases) {
            SCOPED_TRACE(std::string(c.driver) + ", " + at.what);
            char set[200];
            std::snprintf(set, sizeof set,
                          R"( 'logo={"path": "lib/logos/logo.png", "x": %.4f, "y": %.4f}' options2+=%u)",
                          MillimetresToInches(at.x), MillimetresToInches(at.y), OPTION2_LOGO);
            server.client("set pagesetup " + printer.name + set);
            const PRINTOUT out = printer.printDocument(blank(at.landscape));
            ASSERT_TRUE(out.printed && !out.files.empty()) << out.messages;
            const bool is_cut = at.x + width > WIDTH;
            EXPECT_EQ(out.messages.find("The logo of job") != std::string::npos, is_cut) << out.messages;
            const PRINTEDPAGE page = c.read(out.files[0]).at(0);
            const auto pixels = [&](double millimetres) { return MillimetresToInches(millimetres) * c.dpi; };
            // A cut logo also loses the right margin. With 3 mm it shows from 200 to 207 mm, so
            // its middle moves by half the margin to 203.5, which is 200.5 mm into the print.
            const double x = pixels(at.from_left - c.left - (is_cut ? c.left / 2 : 0)), y = pixels(at.from_top - c.top);
            // The logo is solid, with no space between its lines, so the left and right of its
            // frame fall together in its middle, and so do top and bottom.
            const INKFRAME found = frameAround(page, unsigned(x), unsigned(y));
            EXPECT_NEAR(found.left, x, 1.5);
            EXPECT_NEAR(found.right, x, 1.5);
            EXPECT_NEAR(found.top, y, 1.5);
            EXPECT_NEAR(found.bottom, y, 1.5);
        }
    }
}

// As one sees them through the paper.
TEST_F(Paper, backsLieOnTheirFronts)
{
    const struct {
        const char *driver, *colours, *option;
        PRINTEDPAGES (*read)(const std::string& file);
        double dpi, side, front_top, back_top;  // margins in millimetres
        bool short_edge = false;
    } cases[] = {
        {"drv-epson-wf-r8590", "rgb", "Binding Edge=Long", readEscprPages, 300, 3, 3, 3},
        {"drv-epson-wf-r8590", "rgb", "Bottom margin=Maximum", readEscprPages, 300, 3, 3, 15},
        {"drv-oki-pro-9000", "black", "Duplexing Mode=Long edge binding", readOkiPages, 600, 4.23, 4.23, 4.23},
        {"drv-oki-pro-9000", "black", "Duplexing Mode=Short edge binding", readOkiPages, 600, 4.23, 4.23, 4.23, true}};
    for (const auto& c : cases) {
        const ADDEDPRINTER printer(server, c.driver, {c.colours, {"Sheet size=A4", c.option}, "300"});
        server.client("set pagesetup " + printer.name + " job_flags2+=" + std::to_string(JOB2_DUPLEX));
        constexpr double bleed = 6;
        for (const auto& [width, height] :
             {std::pair(WIDTH, HEIGHT), std::pair(105.0, 148.0), std::pair(WIDTH + bleed, HEIGHT + bleed)}) {
            SCOPED_TRACE(testing::Message() << c.driver << ", " << c.option << ", a page of " << height << " mm");
            const PRINTOUT out = printer.printDocument(framed(width, height, 20, 2));
            ASSERT_EQ(out.files.size(), 1u) << out.messages;
            const PRINTEDPAGES sides = c.read(out.files[0]);
            ASSERT_EQ(sides.size(), 2u);
            const auto pixels = [&](double millimetres) { return MillimetresToInches(millimetres) * c.dpi; };
            // Adds the margins back, so that both faces are measured from the corner of the sheet;
            // otherwise a back that begins 12 mm lower would seem shifted. The search starts in
            // the middle of the sheet, so the frame must lie around that point for every page
            // size.
            const auto onSheet = [&](const PRINTEDPAGE& side, double top) {
                INKFRAME frame =
                    frameAround(side, unsigned(pixels(WIDTH / 2 - c.side)), unsigned(pixels(HEIGHT / 2 - top)));
                for (double* const x : {&frame.left, &frame.right}) *x += pixels(c.side);
                for (double* const y : {&frame.top, &frame.bottom}) *y += pixels(top);
                return frame;
            };
            const INKFRAME front = onSheet(sides[0], c.front_top), back = onSheet(sides[1], c.back_top);
            const double near = pixels(0.2);
            // Turned over its long edge, the sheet has the back's right side behind the front's
            // left. On A4 both lines are due 20.5 mm from that edge: 210 - 189.5. A back that slid
            // 1 mm to its right would give 19.5 and fail. Over the short edge left stays left, and
            // top and bottom change places instead.
            EXPECT_NEAR(front.left, c.short_edge ? back.left : pixels(WIDTH) - back.right, near);
            EXPECT_NEAR(front.right, c.short_edge ? back.right : pixels(WIDTH) - back.left, near);
            EXPECT_NEAR(front.top, c.short_edge ? pixels(HEIGHT) - back.bottom : back.top, near);
            EXPECT_NEAR(front.bottom, c.short_edge ? pixels(HEIGHT) - back.top : back.bottom, near);
        }
    }
}

// A page as large as the sheet fills it.
TEST_F(Paper, nestSheetsLeaveTheMarginsFree)
{
    const ADDEDPRINTER printer(server, "drv-epson-wf-r8590", {"rgb", {"Sheet size=A4"}, "300"});
    const PRINTOUT alone = printer.printDocument(a4(false));
    ASSERT_EQ(alone.files.size(), 1u) << alone.messages;
    const PRINTEDPAGE page = readEscprPages(alone.files[0]).at(0);
    server.client("set pagesetup " + printer.name + " nesting=on");
    // In inches the second size is A4 again, and 0 names none, so the printer's own sheet size has
    // to count. Both must yield the same sheet.
    for (const std::string size : {"sheet_width=0 sheet_height=0", "sheet_width=8.268 sheet_height=11.693"}) {
        server.client("set media " + printer.name + ' ' + size);
        // No flush is sent: the page leaves no room for another, so the sheet has to print by
        // itself.
        const PRINTOUT out = printer.printDocument(a4(false));
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const PRINTEDPAGE sheet = readEscprPages(out.files[0]).at(0);
        EXPECT_EQ(std::pair(sheet.width, sheet.height), std::pair(page.width, page.height)) << size;
        EXPECT_EQ(frameOn(sheet).left, frameOn(page).left) << size;
    }
}

// Lying pages of a quarter of the sheet. One alone is turned to lie like the sheet.
TEST_F(Paper, aPageIsTurnedOnlyWhereThatHelps)
{
    const ADDEDPRINTER printer(server, "drv-epson-wf-r8590", {"rgb", {}, "300"});
    EXPECT_NE(printer.said.find("Its sheet size is A4, 210 x 297 mm"), std::string::npos) << printer.said;
    const struct {
        const char* setup;
        // Four lying pages need two sheets: two of 105 mm, one above the other, take 210 of the
        // 291 mm that margins of 3 mm leave. Turned, two would need 296 mm along the sheet, or 210
        // of the 204 mm across it, so turning would cost paper.
        unsigned pages, sheets;
        bool turned;
    } cases[] = {
        {"nesting=off", 1, 1, true},
        {"nesting=on", 4, 2, false},
        {"nesting=off rotation=0", 1, 1, false},
        {"nesting=on rotation=90", 1, 1, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.setup);
        server.client("set pagesetup " + printer.name + ' ' + c.setup);
        std::ofstream(server.root / "pages.ps") << framed(148, 105, 20, c.pages);
        const std::size_t earlier = jobsIn(server, QUEUE_DONE).size();
        server.client("print --no-wait --to " + printer.name + " '" + (server.root / "pages.ps").string() + "'");
        // Index 9 is just behind "nesting=o", where "on" has an n and "off" an f. Each setup must
        // therefore begin with this key.
        const bool nests = c.setup[std::string_view("nesting=o").size()] == 'n';
        const auto rendered = [&] {
            const std::size_t waiting = jobsIn(server, QUEUE_NEST).size(), done = jobsIn(server, QUEUE_DONE).size();
            // Each page waits in the nest as a job of its own, and a full sheet counts as one
            // finished job of two pages. For four pages 4 + 2 x 0 and 2 + 2 x 1 both mean that all
            // are rendered. A flush before that could put fewer pages on a sheet.
            return nests ? waiting > 0 && waiting + 2 * (done - earlier) == c.pages : done > earlier;
        };
        ASSERT_TRUE(waitUntil(rendered)) << server.client("jobs");
        server.client("flush " + printer.name);
        ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_DONE).size() == earlier + c.sheets; }))
            << server.client("jobs");
        for (const auto& entry : std::filesystem::directory_iterator(server.root / "prints")) {
            const INKFRAME frame = frameAround(readEscprPages(contentOf(entry)).at(0), 600, 600);
            // Distances between the middles of the lines, so twice 20.5 mm are taken off. A turned
            // page measures 64 mm across, about 756 pixels, and a lying one 107 mm, about 1264.
            const double width = frame.right - frame.left, turned = 105 - 41, lying = 148 - 41;
            EXPECT_NEAR(width, MillimetresToInches(c.turned ? turned : lying) * 300, 2);
            std::filesystem::remove(entry);
        }
    }
}

// A roll of 100 mm. What is too wide for it lies along it, if that helps and nobody has chosen otherwise. Else it waits
// for somebody who releases it.
TEST_F(Paper, aRollTurnsWhatItWouldCutOff)
{
    const ADDEDPRINTER printer(server, "vez-adevi-va-r9000", {"cmyk", {}, "360"});
    std::ofstream(server.root / "template") << R"([{"x": 0, "y": 0, "width": "180mm", "height": "60mm"}])";
    const std::string from = " <'" + (server.root / "template").string() + "'";
    server.client("add draxel-template Rows" + from);
    std::ofstream(server.root / "template") << R"({"draxel_template_key": "Rows"})";
    server.client("add ticket Rows" + from);
    server.client("set ticket Rows template=on template_only=on");
    // Settings stay on the printer from one case to the next, so the order counts: the second case
    // undoes the scales of the first, image_x=0 the shift before it, and rotation=sheet the
    // rotation=0. An empty setup takes over what is left.
    const struct {
        const char *roll, *setup;
        // A page of 108 mm has its frame 9 mm inside, so its 90 mm of ink fit on the roll of 100
        // and it isn't turned. One of 112 x 120 mm fits neither way.
        double width, height;
        bool turned;
        // Empty where the job prints at once, otherwise a part of the message with which it is
        // held. `across` and `along` follow the roll, also for a turned page.
        std::string said = "";
        double across = 1, along = 1;
    } cases[] = {
        {"100mm", "x_scale=101% y_scale=103%", 180, 108, true, "", 1.01, 1.03},  // of the paper
        {"0", "x_scale=1 y_scale=1", 180, 60, false},
        {"100mm", "", 180, 60, true},
        {"100mm", "", 108, 60, false},
        {"100mm", "image_x=30mm", 90, 60, false, "reaches beyond the roll: of 90 x 60 mm only 70 x 60 mm fit"},
        {"100mm", "image_x=0", 112, 120, false, "reaches beyond the roll: of 112 x 120 mm only 100 x 120 mm fit"},
        {"100mm", "rotation=0 image_y=5mm", 180, 60, false, "Make it smaller, or turn it"},
        {"100mm", "rotation=sheet jobticket_key=Rows", 180, 60, false, "Make it smaller\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << " on " << c.roll << ", " << c.setup);
        server.client("set media " + printer.name + " sheet_width=" + c.roll);
        if (*c.setup) server.client("set pagesetup " + printer.name + ' ' + c.setup);
        PRINTOUT out = printer.printDocument(framed(c.width, c.height, 9));
        EXPECT_EQ(out.printed, c.said.empty()) << out.messages;
        if (!out.printed) {
            ASSERT_TRUE(out.files.empty()) << out.messages;
            // Releasing the whole queue doesn't let such a job go; the answer says that it doesn't
            // fit. Only the release by its number, below, counts as a choice.
            for (const char* const before : {"jobs", "hold print"}) {  // nobody has chosen it
                server.client(before);
                EXPECT_NE(server.client("release print").find("fit on the"), std::string::npos) << before;
            }
            server.client("release " + std::to_string(jobsIn(server, QUEUE_PRINT).at(0).id));
            ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_PRINT).empty(); })) << server.client("jobs");
            // Files of earlier cases are still in the directory. The name of a print file ends in
            // the number of its job, and the highest one belongs to the job just released.
            const std::string ending =
                '_' + std::to_string(std::ranges::max(jobsIn(server, QUEUE_DONE), {}, &KXJOB::id).id);
            for (const auto& entry : std::filesystem::directory_iterator(server.root / "prints"))
                if (entry.path().stem().string().ends_with(ending)) out.files.push_back(contentOf(entry));
        }
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        EXPECT_EQ(out.messages.find("reaches beyond") != std::string::npos, !c.said.empty()) << out.messages;
        EXPECT_NE(out.messages.find(c.said), std::string::npos) << out.messages;
        const INKFRAME frame = frameOn(readEscp2Pages(out.files[0]).at(0));
        const auto pixels = [](double length) { return MillimetresToInches(length - 19) * 360; };
        // The full size is expected even where the page reaches beyond the roll: the print file
        // isn't cut to it.
        EXPECT_NEAR(frame.right - frame.left, pixels(c.turned ? c.height : c.width) * c.across, 2);
        EXPECT_NEAR(frame.bottom - frame.top, pixels(c.turned ? c.width : c.height) * c.along, 2);
    }
}

// The printer is off, and somebody puts in another paper. What is ready for a roll, or waits since it doesn't fit, is
// for that one. What is ready for a sheet comes from its tray.
TEST_F(Paper, whatWaitsIsPrintedForThePaperThatIsInThen)
{
    // The page for the sheets is A3. The one for the rolls, 180 x 120 mm, is too wide for 100 mm
    // even when turned. A job that is ready for a sheet still prints after the change of paper,
    // while one for a roll is measured again.
    const struct {
        const char *driver, *command, *before, *after;
        PRINTEDPAGES (*read)(const std::string& file);
        double dpi, width, height;
        bool waits, fits;  // at first, and in the end
    } cases[] = {
        // clang-format off
        {"drv-epson-wf-r8590", "settings", "'Sheet size=A4'",   "'Sheet size=A3'",   readEscprPages, 300, 297, 420, true,  true},
        {"drv-epson-wf-r8590", "settings", "'Sheet size=A3'",   "'Sheet size=A4'",   readEscprPages, 300, 297, 420, false, true},
        {"vez-adevi-va-r9000", "set",      "sheet_width=100mm", "sheet_width=200mm", readEscp2Pages, 360, 180, 120, true,  true},
        {"vez-adevi-va-r9000", "set",      "sheet_width=200mm", "sheet_width=100mm", readEscp2Pages, 360, 180, 120, false, false},
        // clang-format on
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.driver << ", " << c.after);
        const ADDEDPRINTER printer(server, c.driver, {.resolution = std::to_string(int(c.dpi))});
        const std::string put_in = std::string(c.command) + " media " + printer.name + ' ';
        server.client(put_in + c.before);
        server.client("switch " + printer.name + " off");
        std::ofstream(server.root / "page.ps") << framed(c.width, c.height, 5);
        server.client("print --no-wait --to " + printer.name + " '" + (server.root / "page.ps").string() + "'");
        const auto status = [&] {
            const std::vector<KXJOB> jobs = jobsIn(server, QUEUE_PRINT);
            // JOBSTATUS_ACTIVE means "not there yet" here: no condition below looks for it, so
            // while the queue is empty the waiting goes on.
            return jobs.size() == 1 ? jobs[0].status : JOBSTATUS_ACTIVE;
        };
        ASSERT_TRUE(waitUntil([&] { return status() == (c.waits ? JOBSTATUS_WAITING_MEDIA : JOBSTATUS_WAITING); }))
            << server.client("jobs");
        const std::size_t printed_before = jobsIn(server, QUEUE_DONE).size();
        server.client(put_in + c.after);
        const auto release = [&] { server.client("release " + std::to_string(jobsIn(server, QUEUE_PRINT).at(0).id)); };
        // The release follows the change of paper but comes before the printer is on, so the job
        // is printed for the new paper without another question.
        if (c.waits) release();
        server.client("switch " + printer.name + " on");
        if (!c.fits) {
            EXPECT_TRUE(waitUntil([&] { return status() == JOBSTATUS_WAITING_MEDIA; })) << server.client("jobs");
            release();
        }
        ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_DONE).size() > printed_before; }))
            << server.client("jobs");
        for (const auto& entry : std::filesystem::directory_iterator(server.root / "prints")) {
            const INKFRAME frame = frameOn(c.read(contentOf(entry)).at(0));
            // Twice 5.5 mm lie outside the middles of the lines: 297 mm leave 286, about 3378
            // pixels at 300 dpi. The page is neither turned nor made smaller, even in the last
            // case.
            EXPECT_NEAR(frame.right - frame.left, MillimetresToInches(c.width - 11) * c.dpi, 2);
            std::filesystem::remove(entry);
        }
    }
}

TEST_F(Paper, aPageThatDoesNotSuitItsSheetSaysSo)
{
    const std::string too_large = "reaches beyond the sheet", white_edges = "may get white edges";
    constexpr double A3_WIDTH = 297;  // more than bleed is lost, so it waits
    const struct {
        const char *driver, *option;
        double width, height, frame_at;
        std::string said;
    } cases[] = {{"drv-epson-wf-r8590", "Binding Edge=Long", 247, 318, 20, too_large},
                 {"drv-epson-wf-r8590", "Binding Edge=Long", 247, 297, 20, too_large},
                 {"drv-epson-wf-r8590", "Binding Edge=Long", 210, 318, 20, too_large},
                 {"drv-epson-wf-r8590", "Binding Edge=Long", A3_WIDTH, 420, 20, too_large},
                 {"drv-epson-wf-r8590", "Binding Edge=Long", 216, 279, 15, ""},  // Letter loses white alone
                 {"drv-canon-pro1000-htm", "Borderless printing=Off", 247, 318, 20, too_large},
                 {"drv-canon-pro1000-htm", "Borderless printing=On", 210, 297, 20, white_edges},
                 {"drv-canon-pro1000-htm", "Borderless printing=On", 216, 303, 20, ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.driver << ", " << c.option << ", " << c.width << " x " << c.height);
        const ADDEDPRINTER printer(server, c.driver, {"rgb", {"Sheet size=A4", c.option}, "300"});
        const PRINTOUT out = printer.printDocument(framed(c.width, c.height, c.frame_at));
        EXPECT_EQ(out.printed, c.width < A3_WIDTH) << out.messages;
        EXPECT_EQ(out.printed, out.messages.find("release it to print it so") == std::string::npos) << out.messages;
        // Both texts are tested in each case, so a wrong notice fails as well as a missing one. An
        // empty `said` equals neither and demands that both are absent.
        for (const std::string& text : {too_large, white_edges})
            EXPECT_EQ(out.messages.find(text) != std::string::npos, text == c.said) << out.messages;
    }

    const ADDEDPRINTER printer(server, "drv-epson-wf-r8590", {"rgb", {"Sheet size=A4"}, "300"});
    std::string scan = framed(216, 356, 75);  // the scanner was larger, and its lid isn't quite white
    // The fill is put before the change to millimetres, so 700 x 1100 are points and cover the
    // page of about 612 x 1009. Its grey of 2% goes beyond the sheet but mustn't count as lost
    // ink. Black is set again for the frame.
    scan.insert(scan.find("72 25.4"), ".98 setgray 0 0 700 1100 rectfill 0 setgray\n");
    const PRINTOUT scanned = printer.printDocument(scan);
    EXPECT_TRUE(scanned.printed && scanned.messages.find(too_large) == std::string::npos) << scanned.messages;
    // Half an inch moves the right line, 5 to 6 mm from the edge, off the sheet. The shift is
    // taken back below, so that it can't cause the later messages.
    server.client("set pagesetup " + printer.name + " image_x=0.5");
    const std::string moved = printer.printDocument(a4(false)).messages;
    EXPECT_NE(moved.find(too_large), std::string::npos) << moved;
    server.client("set pagesetup " + printer.name + " image_x=0");
    // The settings from here on add up: the check alone asks for a measuring file, with one the A4
    // page leaves no room for the chart, and duplex comes on top of both.
    server.client("set pagesetup " + printer.name + " calibration_check=on");
    const std::string without_chart = printer.printDocument(a4(false)).messages;
    EXPECT_NE(without_chart.find("measuring_file_name"), std::string::npos) << without_chart;
    server.client("set pagesetup " + printer.name + " measuring_file_name=meter-techkon.so");
    const std::string with_chart = printer.printDocument(a4(false)).messages;
    EXPECT_NE(with_chart.find("has no room on its sheet"), std::string::npos) << with_chart;
    server.client("set pagesetup " + printer.name + " duplex=on");
    const PRINTOUT two_sided = printer.printDocument(framed(105, 148, 5, 2));
    EXPECT_TRUE(two_sided.printed) << two_sided.messages;
    EXPECT_EQ(two_sided.messages.find("chart of job"), std::string::npos) << "in the middle it would lack the room";
}

// It is black all over, opaque at the left and clear at the right.
TEST_F(Paper, aSoftShadowFadesWithItsOpacity)
{
    const std::filesystem::path shadow = server.root / "shadow.png";
    // The gradient runs from white above to black below, and a quarter turn to the left brings its
    // white end to the left. CopyOpacity takes the brightness as opacity, so the black picture is
    // solid there and fades towards the right.
    const std::string command = "convert -size 144x36 xc:black \\( -size 36x144 gradient:white-black -rotate -90 \\) "
                                "-alpha off -compose CopyOpacity -composite -density 72 -units PixelsPerInch '" +
                                shadow.string() + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    const struct {
        const char *driver, *colours;
        PRINTEDPAGES (*read)(const std::string& file);
    } cases[] = {{"drv-epson-sc-f7200", "black", readEscp2Pages},
                 {"drv-oki-pro-9000", "black", readOkiPages},
                 {"drv-canon-tx4000", "black", readIvecPages}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const ADDEDPRINTER printer(server, c.driver, {.colours = c.colours});
        server.client("set pagesetup " + printer.name + " rotation=0");
        const PRINTOUT out = printer.print(shadow);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const PRINTEDPAGE page = c.read(out.files[0]).at(0);
        constexpr unsigned strips = 6;
        // Shares go up to 1, so the first strip is compared with 1.00, and each later one has to
        // be more than 0.01 lighter than the one before it.
        double darker = 1.01;
        for (unsigned strip = 0; strip < strips; ++strip) {
            const unsigned from = page.width * strip / strips, to = page.width * (strip + 1) / strips;
            const unsigned top = page.height / 8, bottom = page.height / 4;
            double ink = 0;
            for (unsigned y = top; y < bottom; ++y)
                for (unsigned x = from; x < to; ++x) ink += page.darkness(x, y);
            const double share = ink / (to - from) / (bottom - top);
            EXPECT_LT(share, darker - 0.01) << "strip " << strip;
            EXPECT_GT(share, 0) << "strip " << strip;
            darker = share;
        }
    }
}
