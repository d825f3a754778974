// What the E-module drivers tell of themselves: options, resolutions, margins and maintenance jobs.

#include "plugins/drivers/epson_modules/emodule/testing/fixture.h"

using namespace std::string_literals;
using testing::HasSubstr;
using EmoduleOptions = DriverTest;

namespace {

// Starts from the options that the driver gives for id 0 and applies the changes in their order.
// The order matters, since the update after one change may add, remove or refill the gadgets that
// the next change looks up.
USERGUI optionsAfter(const DRIVER& driver, const CHANGES& changes)
{
    USERGUI options = ENTRY(driver, OutputDriverGetCustomData)(0).value();
    change(driver, options, changes);
    return options;
}

std::string idsOf(const USERGUI& options)
{
    std::string ids;
    for (const USERGUIGADGET& gadget : options.gadgets) ids += (ids.empty() ? "" : " ") + std::to_string(gadget.id);
    return ids;
}

// Gives the first gadget with this display, or null if there is none, as with a driver that
// combines paper and print mode in one option. The result points into `options`, which must
// outlive it and keep its gadgets in place.
const USERGUIGADGET* gadgetShown(const USERGUI& options, USERGUIDISPLAY display)
{
    const auto gadget = std::ranges::find(options.gadgets, display, &USERGUIGADGET::display);
    return gadget == options.gadgets.end() ? nullptr : &*gadget;
}

}  // namespace

TEST_F(EmoduleOptions, driversAnnounceWhatTheyCanDoAndWhatTheyNeed)
{
    // clang-format off
    const struct { const char* driver; unsigned flags; const char* extension; std::size_t colourspaces, functions; const char* extras; } cases[] = {
        {P9500,  0xEB8088, ".ep3", 3, 3, "/drv-epson-sc-p9500/xio/ACCEL_SDK"},
        {P5000,  0xEB8088, ".ep2", 3, 3, "/vav-erize-ro-r5000/xio/ACCEL_SDK"},
        {P5300,  0xEB0088, ".ep2", 3, 3, "/scp5300/xio"},
        {P9000,  0xEB8088, ".ep3", 3, 3, "/vez-adevi-va-r9000/ACCEL_SDK"},
        {ZORBLX, 0xEB8088, ".ep3", 3, 3, "/vez-adevi-va-r9000/ACCEL_SDK"},
        {P20000, 0xEB0088, ".ep3", 3, 3, "/ruz-uvodo-di-r20000/xio"},
        {P20500, 0xEB0088, ".ep3", 3, 3, "/scp20500/xio"},
        {T5100,  0xEB0088, ".ep2", 2, 2, "/t5100/xio"},
        {T5400,  0xEB0088, ".ep2", 2, 2, "/t5400/xio"},
        {P8500,  0xE90088, ".ep3", 3, 1, "/scp8500d/xio"},
        {T7700,  0xE90088, ".ep3", 3, 1, "/t7700d/xio"},
        {P700,   0xE30088, ".ep2", 1, 0, "/scp700"},
        {P600,   0xE30088, ".ep2", 1, 0, "/scp600"},
        {P800,   0xE30088, ".ep2", 3, 0, "/scp800"},
    };
    // clang-format on
    EXPECT_THAT(ENTRY(DRIVER(P9000), OutputDriverDownloadExtrasPath)(), testing::SizeIs(1)) << "nobody measures";
    // With a measuring file stored, four of the drivers ask for ACCEL_SDK as well. This has to
    // come after the check above, where P9000 asks for one path, and before the loop, where it is
    // expected to ask for two.
    KXPutNewDBFile<TYPE_PAGESETUP>("measuring", {.measuring_file_name = "printer.so"});
    EXPECT_THAT(ENTRY(DRIVER(P9000), OutputDriverNeeds)({}, ""), testing::SizeIs(1)) << "pages don't read that library";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const DRIVER driver(c.driver);
        const OUTPUTDRIVERINFO info = ENTRY(driver, OutputDriverGetInfo)().value();
        EXPECT_EQ(info.flags, c.flags);
        EXPECT_EQ(info.extension, c.extension);
        EXPECT_EQ(info.colourspaces.size(), c.colourspaces);
        EXPECT_EQ(info.printer_functions.size(), c.functions);
        std::string extras;
        for (const std::filesystem::path extra : ENTRY(driver, OutputDriverDownloadExtrasPath)()) {
            // Only the last part of each path is joined below, so the folder is checked here.
            // Joining keeps the order: the two paths of T5100 become "/t5100/xio".
            EXPECT_EQ(extra.parent_path(), "lib/epson/plugins");
            extras += '/' + extra.filename().string();
        }
        EXPECT_EQ(extras, c.extras);
    }
}

// The whole sequence of ids is compared, because a gadget inserted at the wrong place would pass a
// check for mere presence. With P9500, paper 37 brings in the gadgets 24 to 33 behind 21, and
// going on to paper 1 must take them out again and leave the first sequence.
TEST_F(EmoduleOptions, standInTheOrderThatPaperAndModeCallFor)
{
    // clang-format off
    const struct { const char* driver; CHANGES changes; const char* ids; } cases[] = {
        {P9500,  {},                "22 38 6 7 8 3 23 15 11 14 12 13 16 9 2 4 5 10 17 18 19 20 21 34 36 37 35 39"},
        {P9500,  {{6, 37}},         "22 38 6 7 8 3 23 15 11 14 12 13 16 9 2 4 5 10 17 18 19 20 21 24 25 26 27 28 29 30 31 32 33 34 36 37 35 39"},
        {P9500,  {{6, 37}, {6, 1}}, "22 38 6 7 8 3 23 15 11 14 12 13 16 9 2 4 5 10 17 18 19 20 21 34 36 37 35 39"},
        {P5000,  {{1, 33}},         "20 1 0 5 33 13 9 12 10 11 14 6 35 7 2 3 4 8 15 16 17 18 19 21 22 23 24 25 26 27 28 29 30 31 32 34"},
        {P5300,  {{1, 28}},         "13 1 0 3 9 5 8 6 7 10 4 26 14 15 2 11 12 16 17 18 19 20 21 22 23 24 25"},
        {P9000,  {{5, 96}},         "20 5 6 34 21 13 9 12 10 11 14 7 2 3 4 8 15 16 17 18 19 32 33 35"},
        {P9000,  {{5, 97}},         "20 5 6 34 21 13 9 12 10 11 14 7 2 3 4 8 15 16 17 18 19 22 23 24 25 26 27 28 29 30 31 32 33 35"},
        {ZORBLX, {},                "20 5 6 34 21 13 9 12 10 11 14 7 2 3 4 8 15 16 17 18 19 22 23 24 25 26 27 28 29 30 31 32 33 35"},
        {P20000, {{5, 34}},         "21 5 6 7 22 14 10 13 11 12 15 8 2 3 4 9 16 17 18 19 20 23 24 25 26 27 28 29 30 31 32"},
        {P20500, {{5, 39}},         "21 5 6 7 22 14 10 13 11 12 15 8 23 2 3 4 9 16 17 18 19 20 24 25 26 27 28 29 30 31 32 33"},
        {T5400,  {{5, 13}},         "21 5 7 14 10 13 11 12 15 8 2 3 4 9 16 17 18 19 20 6"},
        {P8500,  {{3, 43}},         "12 3 4 5 13 7 10 8 9 6 2 11 14 18 19"},
        {T7700,  {},                "12 3 4 5 13 7 10 8 9 6 2 11"},
        {P700,   {{3, 1}, {4, 1}},  "1 3 4 5 13 14 6 9 7 8 15 2 12"},
        {P700,   {{3, 1}, {4, 2}},  "1 3 4 5 13 14 6 9 7 8 15 10 11 2 12"},
        {P700,   {{3, 1}, {4, 4}},  "1 3 4 5 13 14 6 9 7 8 15 11 2 12"},
        {P700,   {{3, 1}, {4, 7}},  "1 3 4 5 13 14 6 9 7 8 15 10 2 12 16 17 18 19 20 21 22 23 24 25"},
        {P800,   {},                "1 4 5 11 13 6 9 7 8 14 2 3 12 10 15 16 17 18 19 20 21 22 23 24"},
    };
    // clang-format on
    for (const auto& c : cases) EXPECT_EQ(idsOf(optionsAfter(DRIVER(c.driver), c.changes)), c.ids) << c.driver;
}

// Where a case names a mode before a paper, the driver has to carry the chosen mode over to the
// list of the new paper. P9500 keeps it if the new list has the same name and otherwise takes the
// first. P5000 keeps the position, as long as the new list is long enough. P700 falls back to a
// standard mode and stays in colour or in grey. P9000 has one option for paper and resolution, so
// its cases look at the paper gadget.
TEST_F(EmoduleOptions, printModeFollowsThePaperAndDecidesTheResolution)
{
    // clang-format off
    const struct { const char *what, *driver; CHANGES changes; unsigned id; const char* chosen; double dpi; } cases[] = {
        {"default",            P9500, {},                 7, " 600x 600dpi - Quality", 600},
        {"current firmware",   P9500, {{7, 7}},           7, "1200x1200dpi - High Quality - Proofing - Fine", 1200},
        {"older firmware",     P9500, {{7, 4}, {38, 1}},  7, "2400x1200dpi - Max Quality", 600},
        {"kept by its name",   P9500, {{7, 4}, {6, 15}},  7, "2400x1200dpi - Max Quality", 1200},
        {"lost: the first",    P9500, {{7, 1}, {6, 15}},  7, "1200x1200dpi - High Quality", 1200},
        {"lost: its number",   P5000, {{0, 1}, {1, 15}},  0, "2880x1440dpi - Max Quality", 720},
        {"lost: out of range", P5000, {{0, 3}, {1, 31}},  0, " 360x 720dpi - Speed", 360},
        {"lost: in colour",    P700,  {{3, 1}, {4, 2}, {3, 7}}, 4, "1440x1440dpi Standard", 720},
        {"lost: in grey",      P700,  {{3, 1}, {4, 7}, {3, 7}}, 4, "1440x1440dpi Standard (B & W)", 720},
        {"unknown paper",      P700,  {{3, 19}},          4, "1440x1440dpi Standard", 720},
        {"combined",           P9000, {},                 5, "Premium Luster Photo Paper (720 x 1440 dpi)", 720},
        {"combined",           P9000, {{5, 55}},          5, "Epson Proofing Paper White Semimatte (1440 x 1440 dpi)", 1440},
        {"a late row",         P800,  {{4, 55}},          4, "EPSON ｽｰﾊﾟｰﾌｧｲﾝ紙 (720 x 360 dpi)", 360},
        {"beyond the rows",    P600,  {{4, 43}},          4, "", 720},
    };
    // clang-format on
    const int media = KXPutNewDBFile<TYPE_MEDIASETUP>("media", {}).value().id;
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        USERGUI options = optionsAfter(driver, c.changes);
        // The text is read only after storing, so it shows the choice as the driver left it in
        // `options`, which it may correct while it stores them.
        ASSERT_EQ(ENTRY(driver, OutputDriverPutCustomData)(media, options), 0);
        EXPECT_EQ(optionText(&options, c.id), c.chosen) << c.what;
        // Applies the changes to fresh defaults, apart from the options stored above. The page's
        // resolution isn't that of the mode: "2400x1200dpi - Max Quality" gives 600 with the older
        // firmware and 1200 with paper 15.
        EXPECT_EQ(changedPagesetup(driver, c.changes).y_resolution, c.dpi) << c.what;
    }
}

TEST_F(EmoduleOptions, everyModeOfEveryPaperHasAResolution)
{
    // clang-format off
    const struct { const char* driver; unsigned paper_id; std::size_t papers; } cases[] = {
        {P9500, 6, 55}, {P5000, 1, 49}, {P5300, 1, 45}, {P9000, 5, 129}, {ZORBLX, 5, 129}, {P20000, 5, 50}, {P20500, 5, 57},
        {T5100, 5, 23}, {T5400, 5, 25}, {P8500, 3, 46}, {T7700, 3, 31},  {P700, 3, 19},    {P600, 4, 43},   {P800, 4, 73},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const USERGUI defaults = optionsAfter(driver, {});
        // The loops below count up to the expected number, so a differing list has to end the test
        // here: a longer one would go partly untested, a shorter one would be asked for papers
        // that it lacks.
        ASSERT_EQ(KXUserGuiFindGadget(c.paper_id, &defaults)->choices.size(), c.papers) << c.driver;
        for (std::size_t paper = 0; paper < c.papers; ++paper) {
            const USERGUI options = optionsAfter(driver, {{c.paper_id, paper}});
            const USERGUIGADGET* const modes = gadgetShown(options, UGD_PRINT_MODE);
            // A driver without a gadget for the print mode gets one round per paper, in which only
            // the paper is set.
            for (std::size_t mode = 0; mode < (modes ? modes->choices.size() : 1); ++mode) {
                CHANGES changes{{c.paper_id, paper}};
                if (modes) changes.emplace_back(modes->id, mode);
                // This is the resolution of the rendered page, which is why 2400 isn't among the
                // values although there are modes of 2400 x 1200 dpi. The paper stands before the
                // mode in `changes`, since the mode's position counts in the list of that paper.
                EXPECT_THAT(changedPagesetup(driver, changes).x_resolution,
                            testing::AnyOf(300, 360, 600, 720, 1200, 1440))
                    << c.driver << ", paper " << paper << ", mode " << mode;
            }
        }
    }
}

// Gadget 38 is the firmware, by default at value 2. Options that lack it get it back from the
// update, but with the first choice, "Compatible", so that they don't silently take on the newer
// default.
TEST_F(EmoduleOptions, olderOptionsGetTheFirstFirmwareAndBrokenOnesAreRefused)
{
    const DRIVER driver(P9500);
    USERGUI options = optionsAfter(driver, {});
    EXPECT_EQ(optionValue(&options, 38, -1), 2);
    std::erase_if(options.gadgets, [](const USERGUIGADGET& gadget) { return gadget.id == 38; });
    ASSERT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, CS_RGB), 0);
    EXPECT_EQ(optionText(&options, 38), "Compatible");

    // In the sequences tested above, 7 follows 6, the gadgets from 24 on follow 21, and 38 follows
    // 22. With one of these three gone, the update has no place for what belongs behind it and
    // must fail rather than append it somewhere.
    for (const unsigned anchor : {6u, 21u, 22u}) {
        // Each round breaks a copy of its own, so that just one anchor is missing at a time.
        USERGUI broken = options;
        std::erase_if(broken.gadgets, [&](const USERGUIGADGET& gadget) { return gadget.id == anchor; });
        const LOGGED logged;
        EXPECT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, broken, CS_RGB), -1);
        EXPECT_THAT(logged.text, HasSubstr("Could not determine insertion position for item"));
    }
}

TEST_F(EmoduleOptions, marginsFollowThePaperSource)
{
    // Margins are in inches: 3 * mm is 3 / 25.4 = 0.11811 and 14 * mm is 0.55118. The negative
    // ones make the printed area wider than the sheet.
    constexpr double mm = 1 / 25.4;
    // clang-format off
    const struct { const char* driver; CHANGES changes; double side, top, bottom; } cases[] = {
        {P9500,  {{8, 5}},           -0.1181,  0.1181,  0.5512},
        {P5000,  {{5, 6}, {35, 0}},  3 * mm,   3 * mm,  14 * mm},
        {P5000,  {{5, 6}},           3 * mm,   3 * mm,  9.5 * mm},  // its first sheet is A4, of which it isn't told all
        {P5000,  {{5, 6}, {9, 2}},   3 * mm,   3 * mm,  9.5 * mm},
        {P5300,  {{3, 9}},           -3 * mm,  3 * mm,  17 * mm},
        {P9000,  {{6, 3}},           -0.117,   0,       0},
        {ZORBLX, {{6, 4}},           0.117,    0.117,   0.55},
        {P20000, {{7, 6}},           0.117,    0.117,   0.117},
        {P20500, {{7, 4}},           0.117,    0.117,   0.63},
        {T5100,  {{7, 7}},           -0.11811, 0.117,   0.7874},
        {T5400,  {{7, 4}},           0.11811,  0.117,   0.7874},
        {P8500,  {{5, 14}},          0.11811,  0.117,   0.7874},
        {T7700,  {{5, 20}},          0.11811,  0.117,   0.11811},
        {P700,   {{5, 3}, {13, 1}},  3 * mm,   20 * mm, 20 * mm},
        {P600,   {{5, 3}, {11, 1}},  -5 * mm,  40 * mm, 14 * mm},
        {P800,   {{5, 2}, {11, 1}},  -5 * mm,  -5 * mm, -5 * mm},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        MEDIASETUP media;
        // The media setup carries nothing but the key of the stored options, so the margins have
        // to come from the paper source chosen there.
        media.driver_options_key = changedPagesetup(driver, c.changes).driver_options_key;
        ASSERT_EQ(ENTRY(driver, OutputDriverGetHardwareMargins)(media), 0);
        const std::array margins{media.hardware_margin_left, media.hardware_margin_top, media.hardware_margin_right,
                                 media.hardware_margin_bottom};
        // The order is left, top, right, bottom, with one value for both sides. At a tolerance of
        // 1e-9 the figures 0.11811 and 3 * mm are different, being some 2.4e-7 apart, so a row
        // needs the very constant that its driver uses.
        EXPECT_THAT(margins, testing::Pointwise(testing::DoubleNear(1e-9), {c.side, c.top, c.side, c.bottom}))
            << c.driver;
    }
}

// The three rounds store into the same media setup and depend on their order. "Board Poster" first
// turns the wish for borderless printing down, the sheet feeder accepts it, and the second "Board
// Poster" keeps the 1 that was stored in between.
TEST_F(EmoduleOptions, borderlessPrintingIsSwitchedOnWhereTheSourceAllowsItAndThenStays)
{
    const DRIVER driver(P700);
    const int media = KXPutNewDBFile<TYPE_MEDIASETUP>("media", {}).value().id;
    enum : unsigned { PAPER_SOURCE = 5, BORDERLESS = 13 };
    for (const auto& [source, stored] :
         {std::pair("Board Poster", 0), {"Automatic Sheet Feeder", 1}, {"Board Poster", 1}}) {
        USERGUI options = optionsAfter(driver, {{BORDERLESS, 1}});
        USERGUIGADGET& sources = *KXUserGuiFindGadget(PAPER_SOURCE, &options);
        // Sets the source directly, without the update that change() would ask for, so that what
        // is stored depends on OutputDriverPutCustomData alone. The text must be among the
        // choices; otherwise the value would be one past the last of them.
        sources.value = int(std::ranges::find(sources.choices, source) - sources.choices.begin());
        ASSERT_EQ(ENTRY(driver, OutputDriverPutCustomData)(media, options), 0);
        options = ENTRY(driver, OutputDriverGetCustomData)(media).value();
        EXPECT_EQ(optionValue(&options, BORDERLESS, -1), stored) << source;
    }
}

TEST_F(EmoduleOptions, maintenanceJobsWakeThePrinterFirst)
{
    // The suffix s is needed for the zero bytes, at the first of which a plain literal would end.
    // In the last command the length 8, low byte first, counts one zero byte and the seven letters
    // of REMOTE1.
    const std::string head =
        std::string(16384, '\x11') + "\0\0\0\x1B\x01@EJL 1284.4\n@EJL     \n\x1B@\x1B@\x1B@\x1B(R\x08\0\0REMOTE1"s;
    const DRIVER photo(P700), technical(T7700);
    ASSERT_EQ(ENTRY(photo, OutputDriverCreateNozzleCheckJob)(0, "check", MAINTENANCE_HEAD_CLEAN), 0);
    // Remote commands have two letters, a length with the low byte first, and that many bytes: CH
    // has two here and four in the job below, where LD has none. ESC and three zero bytes leave
    // the remote mode.
    EXPECT_EQ(contentOf("check"), head + "CH\x02\0\0\0\x1B\0\0\0"s);
    ASSERT_EQ(ENTRY(technical, OutputDriverCreatePrinterFunctionJob)(0, "clean", 0), 0);
    EXPECT_EQ(contentOf("clean"), head + "CH\x04\0\0\xF0\0\0LD\0\0\x1B\0\0\0"s);
    // T7700 announces a single printer function, so 0 is the only valid number and 1 must be
    // refused.
    EXPECT_EQ(ENTRY(technical, OutputDriverCreatePrinterFunctionJob)(0, "other", 1), -1);
}
