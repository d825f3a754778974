// The same page by every road to every engine: it lies at its place and has its inks, in each print file.

#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"
#include "tests/support/printed_pages.h"

#include "kxlib/system/units.h"

#include <algorithm>
#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;

namespace {

// A black frame of 1 mm, 18 mm inside the edges, around a cyan and a magenta patch. Lengths are in millimetres.
constexpr double WIDTH = 80, HEIGHT = 100, FRAME_AT = 18;
// Measured from the upper left corner, while PostScript counts from the lower left: the patch
// filled at 21 64 with a side of 14 has its middle at 28 and 100 - 71 = 29.
struct PATCH {
    double x, y;  // its middle
} constexpr patches[] = {{28, 29}, {52, 29}}, logo = {31, 69};
// On the lying page a point (x, y) of the drawing comes to (y, 80 - x). The drawing is thus turned
// clockwise by a quarter, and only a turn back gives the same print as `upright`.
const std::string upright = "<</PageSize[226.772 283.465]>>setpagedevice 72 25.4 div dup scale\n",
                  lying =
                      "<</PageSize[283.465 226.772]>>setpagedevice 72 25.4 div dup scale 0 80 translate -90 rotate\n";
const std::string page = "1 setlinewidth 18.5 18.5 43 63 rectstroke 0.6 0 0 0 setcmykcolor 21 64 14 14 rectfill\n"
                         "0 0.6 0 0 setcmykcolor 45 64 14 14 rectfill showpage\n";

// Where the upper left corner of the print lies on the page.
struct CORNER {
    // Positive where a margin is lost, negative where the print begins outside the page, as for
    // borderless prints.
    double left = 0, top = 0;
};
struct ENGINE {
    const char* driver;
    PRINTERCHOICES choices;
    PRINTEDPAGES (*read)(const std::string& file);
    double dpi;
    // A `left` of 0 also tells `turned` and `nested` that the engine prints on a roll, so an
    // engine for sheets needs a real margin here.
    CORNER corner = {};
    const char* borderless = nullptr;  // the option for it
    CORNER borderless_corner = {};
    bool two_sided = false;
};

// Adds a sheet of just the page's size, 80 x 100 mm, so that it holds one page and the margins
// alone decide where the print begins.
std::vector<std::string> onSheet(std::vector<std::string> options)
{
    for (const char* const size : {"Sheet size=User defined", "Sheet width for user defined page sizes=80",
                                   "Sheet height for user defined page sizes=100"})
        options.emplace_back(size);
    return options;
}
const ENGINE engines[] = {
    // clang-format off
    {"drv-epson-sc-p9500",     {"cmyk", onSheet({"Paper source=Cut sheet"}), "300"}, readEscp2Pages, 300,   {3, 3},       "Paper source=Cut sheet (borderless)", {-3, 3}},
    {"drv-epson-wf-r8590",     {"rgb",  onSheet({}), "300"},                         readEscprPages, 300,   {3, 3},       nullptr, {}, true},
    {"drv-epson-sc-p9500-htm", {"rgb",  onSheet({"Paper source=Cut sheet"}), "600"}, readPamPages, 600,     {3, 3},       "Paper source=Cut sheet (borderless)", {-3, 3}},
    {"drv-canon-pro1000-htm",  {"rgb",  onSheet({"Print Quality=draft"})},           readIvecPages, 300,    {3.4, 3},     "Borderless printing=On", {-1.8, -1.3}},
    {"drv-canon-ipf830",       {"cmyk"},                                             readGaroPages, 1200},
    {"drv-oki-pro-9000",       {"cmyk", onSheet({}), "600"},                         readOkiPages, 600,     {4.23, 4.23}, nullptr, {}, true},
    {"drv-cet-q5",             {"cmyk", {"Ink Type=CMYK"}},                          readFlatbedPages, 600},
    {"drv-hp-pagewide-xl",     {"rgb",  {}, "300"},                                  readPamPages, 300,     {},           nullptr, {}, true},
    // clang-format on
};
// Pages are rendered for these first, and then anew: one prints with inks, at 720 dpi, the other takes light.
constexpr const char *other_engine = "drv-xp6090", *engine_of_light = "drv-hp-pagewide-xl";

// What a page set-up makes of the page. The logo is mirrored with it.
enum LOOK { AS_IT_IS, MIRRORED_WITH_LOGO, NEGATIVE };

// The public methods after the constructor are roads: each sends the page to a printer, waits, and
// returns the content of the print file, or "" where the engine has no such road. The waits look
// for a single job and a single file, so a road must leave the queues it uses and the directory of
// prints empty for the next.
class SHOP {
public:
    // The server is started inside the initializer since broken_ is added to it right there. Both
    // printers are then switched off, so what is sent to them is rendered and waits in QUEUE_PRINT
    // until it is moved.
    SHOP() : broken_(started(server), other_engine), broken_too_(server, engine_of_light, {"rgb"})
    {
        started(node);
        started(master);
        for (const ADDEDPRINTER* const printer : {&broken_, &broken_too_})
            server.client("switch " + printer->name + " off");
        std::ofstream(server.root / "page.ps") << "%!PS\n" << upright << page;
        std::ofstream(server.root / "pages.ps") << "%!PS\n" << upright << page << upright << page;
        std::ofstream(server.root / "lying.ps") << "%!PS\n" << lying << page;
        fs::create_directories(server.root / "lib/logos");
        EXPECT_EQ(std::system(("convert -size 20x20 xc:black -density 50 -units PixelsPerInch '" +
                               (server.root / "lib/logos/logo.png").string() + "'")
                                  .c_str()),
                  0);
    }

    std::string printedStraight(const ENGINE&, const ADDEDPRINTER& printer)
    {
        send(server, printer);
        return printed(server);
    }

    // A sheet says how its page lies, a roll doesn't.
    std::string turned(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        // The 270 degrees undo the clockwise quarter turn of lying.ps.
        if (engine.corner.left == 0) server.client("set pagesetup " + printer.name + " rotation=270");
        send(server, printer, "lying.ps");
        const std::string file = printed(server);
        server.client("set pagesetup " + printer.name + " rotation=sheet");
        return file;
    }

    std::string movedFromAnotherPrinter(const ENGINE&, const ADDEDPRINTER& printer) { return moved(broken_, printer); }

    std::string movedFromLight(const ENGINE&, const ADDEDPRINTER& printer) { return moved(broken_too_, printer); }

    std::string releasedAfterAChangeOfDriver(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        const ADDEDPRINTER changed(server, other_engine);
        server.client("switch " + changed.name + " off");
        send(server, changed);
        // Waits until the page is rendered for the old driver. If the driver changed earlier, the
        // job might be rendered for the new one at once, and this road would be no different from
        // the straight one.
        jobIn(QUEUE_PRINT);
        server.client("set printer " + changed.name + " driver_file_name=" + engine.driver + ".so");
        server.client("set pagesetup " + changed.name + " media_key=" + printer.name);
        server.client("switch " + changed.name + " on");
        // What was rendered for the old driver doesn't suit the new one, so the job is expected to
        // fail first, and its release has it rendered anew.
        server.client("release " + jobIn(QUEUE_PRINT, JOBSTATUS_FAILED));
        return printed(server);
    }

    std::string nested(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        server.client("set pagesetup " + printer.name + " nesting=on");
        send(server, printer);
        // A sheet of the page's size is full with one page and prints by itself. On a roll the
        // page stays in the nest until the flush.
        if (engine.corner.left == 0) {  // nothing limits a sheet on a roll
            jobIn(QUEUE_NEST);
            server.client("flush " + printer.name);
        }
        server.client("set pagesetup " + printer.name + " nesting=off");
        return printed(server);
    }

    template <LOOK Look> std::string lookingSo(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        setLook(printer, Look);
        const std::string file = printedStraight(engine, printer);
        setLook(printer, AS_IT_IS);
        return file;
    }

    template <LOOK Before, LOOK Look> std::string movedToLookSo(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        // Both looks are set before the page is sent: it is rendered with `Before` and has to come
        // out with `Look`, so nothing of the first look may survive the move. Both printers are
        // then reset for the next road.
        setLook(broken_, Before);
        setLook(printer, Look);
        const std::string file = movedFromAnotherPrinter(engine, printer);
        setLook(broken_, AS_IT_IS);
        setLook(printer, AS_IT_IS);
        return file;
    }

    std::string onBothSides(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        if (!engine.two_sided) return "";
        // This stays on afterwards. No engine in the table has both two sides and a borderless
        // option, so it doesn't reach the borderless road.
        server.client("set pagesetup " + printer.name + " duplex=on");
        send(server, printer, "pages.ps");
        return printed(server);
    }

    std::string borderless(const ENGINE& engine, const ADDEDPRINTER& printer)
    {
        if (!engine.borderless) return "";
        server.client("settings media " + printer.name + " '" + engine.borderless + '\'');
        send(server, printer);
        return printed(server);
    }

    std::string printedByANode(const ENGINE& engine, const ADDEDPRINTER&)
    {
        send(master, ADDEDPRINTER(master, engine.driver, engine.choices));
        return printed(master);
    }

    INSTALLATION server;

private:
    std::string moved(const ADDEDPRINTER& from, const ADDEDPRINTER& to)
    {
        send(server, from);
        server.client("move " + jobIn(QUEUE_PRINT) + ' ' + to.name);
        return printed(server);
    }

    void setLook(const ADDEDPRINTER& printer, LOOK look) const
    {
        // Indexed by LOOK, so the order must match that of the enumerators.
        constexpr unsigned options1[] = {0, OPTION1_MIRROR, OPTION1_NEGATIVE};
        char set[200];
        // The place of the logo is set for every look; adding or removing its flag in options2
        // decides whether it is printed.
        std::snprintf(set, sizeof set,
                      R"( 'logo={"path": "lib/logos/logo.png", "x": %.4f, "y": %.4f}' options1=%u options2%s=%u)",
                      MillimetresToInches(logo.x - 5), MillimetresToInches(logo.y - 5), options1[look],
                      look == MIRRORED_WITH_LOGO ? "+" : "-", OPTION2_LOGO);
        server.client("set pagesetup " + printer.name + set);
    }

    void send(const INSTALLATION& by, const ADDEDPRINTER& printer, const char* file = "page.ps") const
    {
        ASSERT_TRUE(printer.added()) << printer.said;
        by.client("print --no-wait --to " + printer.name + " '" + (server.root / file).string() + "'");
    }

    // The number of the only job in the queue, as soon as it has that status.
    std::string jobIn(KXQUEUE queue, JOBSTATUS status = JOBSTATUS_WAITING) const
    {
        std::vector<KXJOB> jobs;
        EXPECT_TRUE(waitUntil([&] {
            jobs = jobsIn(server, queue);
            return jobs.size() == 1 && jobs[0].status == status;
        })) << server.client("jobs");
        return jobs.empty() ? "" : std::to_string(jobs[0].id);
    }

    // The next print file, which is taken away.
    std::string printed(const INSTALLATION& by) const
    {
        fs::path file;
        EXPECT_TRUE(waitUntil([&] {
            // A missing directory gives an empty loop instead of an exception, since the first
            // print may not have begun. Files ending in .part and .bmp are passed over.
            std::error_code none_yet;
            for (const auto& entry : fs::directory_iterator(by.root / "prints", none_yet))
                if (entry.path().extension() != ".part" && entry.path().extension() != ".bmp") file = entry;
            return !file.empty();
        })) << by.client("jobs");
        const std::string content = contentOf(file);
        // Taking the file away keeps the rule that `prints` holds one print file at most, so the
        // next call can't return an old one.
        fs::remove(file);
        return content;
    }

    static const INSTALLATION& started(INSTALLATION& installation)
    {
        installation.addStandIns();
        installation.program == "ovslave" ? switchOn(installation) : void(installation.start());
        return installation;
    }

    // The order of the members counts: `master` needs the port of `node`, and the printers need
    // `server`.
    INSTALLATION node{{}, "ovslave"}, master{itemsWith({{node.port}})};
    const ADDEDPRINTER broken_, broken_too_;
};

// The same for every road: inks of the patches in the first page that was printed.
using INKS = std::vector<std::vector<double>>;

void expectThePage(const PRINTEDPAGE& print, const CORNER& corner, double dpi, LOOK look, INKS& usual)
{
    // At 300 dpi and a corner of 3 mm, the patch at 28 mm is due 25 mm or about 295 pixels into
    // the print, and mirrored at 80 - 28 - 3 = 49 mm or about 579.
    const auto x = [&](double on_page) {
        return MillimetresToInches((look == MIRRORED_WITH_LOGO ? WIDTH - on_page : on_page) - corner.left) * dpi;
    };
    const auto y = [&](double on_page) { return MillimetresToInches(on_page - corner.top) * dpi; };
    // That makes 1.5 pixels up to 720 dpi and 2.5 at 1200.
    const double near = 1.5 * std::max(1.0, dpi / 720);  // one pixel, and half of one for the rounding of the sizes
    if (look != NEGATIVE) {
        const INKFRAME frame = frameOn(print);
        // Mirroring swaps the two sides, so they are sorted. The braces make std::minmax return
        // copies; with two plain arguments it would return references to temporaries.
        const auto [left, right] = std::minmax({x(FRAME_AT + 0.5), x(WIDTH - FRAME_AT - 0.5)});
        EXPECT_NEAR(frame.left, left, near);
        EXPECT_NEAR(frame.top, y(FRAME_AT + 0.5), near);
        EXPECT_NEAR(frame.right, right, near);
        EXPECT_NEAR(frame.bottom, y(HEIGHT - FRAME_AT - 0.5), near);
    }
    const auto darkest = [&](double at_x) {
        return std::ranges::max(inksAt(print, x(at_x), y(logo.y), MillimetresToInches(3) * dpi));
    };
    // In a negative the bare paper is inked, so both places are dark. Mirrored, only the logo's
    // own place is, and otherwise neither. `x` already mirrors, so the logo is looked for under
    // its place on the page.
    EXPECT_EQ(darkest(logo.x) > 0.5, look != AS_IT_IS) << "the logo, or the negative's paper";
    EXPECT_EQ(darkest(WIDTH - logo.x) > 0.5, look == NEGATIVE);

    INKS inks;
    for (const PATCH& patch : patches)
        inks.push_back(inksAt(print, x(patch.x), y(patch.y), MillimetresToInches(6) * dpi));
    // The first page checked sets the measure and passes against itself; every later one must have
    // each ink within 0.02 of it.
    if (usual.empty()) usual = inks;
    for (std::size_t i = 0; i < inks.size(); ++i)
        EXPECT_THAT(inks[i], testing::Pointwise(testing::DoubleNear(0.02), usual[i])) << "patch " << i;
}

}  // namespace

TEST(Places, aPageIsTheSameByEveryRoad)
{
    SHOP shop;
    const struct {
        const char* name;
        std::string (SHOP::*print)(const ENGINE&, const ADDEDPRINTER&);
        LOOK look = AS_IT_IS;
        bool borderless = false;
    } roads[] = {{"straight", &SHOP::printedStraight},
                 {"turned", &SHOP::turned},
                 {"moved", &SHOP::movedFromAnotherPrinter},
                 {"moved from light", &SHOP::movedFromLight},
                 {"released", &SHOP::releasedAfterAChangeOfDriver},
                 {"nested", &SHOP::nested},
                 {"mirrored", &SHOP::lookingSo<MIRRORED_WITH_LOGO>, MIRRORED_WITH_LOGO},
                 {"moved and mirrored", &SHOP::movedToLookSo<AS_IT_IS, MIRRORED_WITH_LOGO>, MIRRORED_WITH_LOGO},
                 {"moved, no longer mirrored", &SHOP::movedToLookSo<MIRRORED_WITH_LOGO, AS_IT_IS>},
                 {"negative", &SHOP::lookingSo<NEGATIVE>, NEGATIVE},
                 {"moved and negative", &SHOP::movedToLookSo<AS_IT_IS, NEGATIVE>, NEGATIVE},
                 {"moved, no longer negative", &SHOP::movedToLookSo<NEGATIVE, AS_IT_IS>},
                 {"by a node", &SHOP::printedByANode},
                 {"both sides", &SHOP::onBothSides},  // these two change the printer for good
                 {"borderless", &SHOP::borderless, AS_IT_IS, true}};
    for (const ENGINE& engine : engines) {
        const ADDEDPRINTER printer(shop.server, engine.driver, engine.choices);
        // Engines have their own inks, and those of a negative differ again, so each engine starts
        // with two empty measures. The straight road comes first and fills `usual`.
        INKS usual, usual_negative;
        for (const auto& road : roads) {
            SCOPED_TRACE(engine.driver + std::string(", ") + road.name);
            const std::string file = (shop.*road.print)(engine, printer);
            if (file.empty()) continue;  // the printer has no such road
            // The road over both sides gives two pages in one file, and the back has to pass at
            // the same corner as the front.
            for (const PRINTEDPAGE& print : engine.read(file))
                expectThePage(print, road.borderless ? engine.borderless_corner : engine.corner, engine.dpi, road.look,
                              road.look == NEGATIVE ? usual_negative : usual);
        }
    }
}
