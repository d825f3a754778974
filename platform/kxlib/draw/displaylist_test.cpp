/*
 * Writes small page files and pictures whose samples follow from a formula, and compares what
 * comes out with numbers worked out by hand. Most tests put a file into a PAGEFOLDER, make an item
 * of it with pageItem, set scale, place, sheet or colours, run KXDisplayListInit and read the
 * lines from the top, often through linesOf. What a sheet or roll cuts off is asked for after the
 * last line. The tests of logos on their own and of turning large pages call those classes
 * directly, without a list. Tests that need stored charts, curves or colours open a database
 * inside the folder and close it at their end.
 */
#include "kxlib/draw/displaylist.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/lut.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/draw/line_source.h"
#include "kxlib/draw/logo.h"
#include "kxlib/log/step.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/store.h"

#include <QImage>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

struct PAGEFOLDER {  // one an open test, and profiles
    // The process number keeps test programs that run side by side apart. Two folders in one
    // process would share this path, and the first to be destroyed would take the other's files
    // with it. It lies under lib/logos because pictures outside are refused, as the first of the
    // Logos tests shows.
    std::string path = "lib/logos/displaylist." + std::to_string(getpid());
    PAGEFOLDER()
    {
        std::filesystem::create_directories(path);
        std::filesystem::create_directories("lib/icc");
        // The copies get names of their own, by which the set-ups below refer to them. They stay
        // in lib/icc when the folder is removed, so a later run finds them there and has to
        // overwrite them.
        for (const auto& [profile, name] :
             {std::pair{"default_cmyk.icc", "displaylist.icc"}, std::pair{"default_rgb.icc", "displaylist_rgb.icc"}})
            std::filesystem::copy_file(std::string("/usr/share/color/icc/ghostscript/") + profile,
                                       std::string("lib/icc/") + name,
                                       std::filesystem::copy_options::overwrite_existing);
    }
    ~PAGEFOLDER() { std::filesystem::remove_all(path); }
};

// Every sample of plane p at (x, y) is 40 p + 10 y + x.
std::string imagedPage(const PAGEFOLDER& folder, OVIMGHEADER header)
{
    // The name is the same for each call, so a folder holds one such page at a time; tests that
    // loop over cases write it anew and then open it.
    const std::string path = folder.path + "/page.ovg";
    auto file = OVIMG_Create(path, header);
    // The planes of a line follow one another, each of them width bytes long. For 3 pixels and 4
    // planes that is 12 bytes, of which 3 to 5 belong to plane 1.
    std::vector<std::uint8_t> line(header.width * header.colour_count);
    for (unsigned y = 0; y < header.height; ++y) {
        for (unsigned p = 0; p < header.colour_count; ++p)
            for (unsigned x = 0; x < header.width; ++x) line[p * header.width + x] = std::uint8_t(40 * p + 10 * y + x);
        OVIMG_WriteScanline(*file, line.data(), y);
    }
    // An ASSERT would need a function that returns nothing, so a failure here is noted and the
    // path is returned all the same.
    EXPECT_EQ(OVIMG_Close(std::move(file)), 0);
    return path;
}

DISPLAYITEM pageItem(const std::string& path)
{
    DISPLAYITEM item;
    // The reader finds its file through the job: the path goes in as an imaged output page, not as
    // the file that the job was received with.
    item.job.output_pages = {RIPJOBPAGE{.type = PAGE_IMAGED, .files = {PAGEFILE{.path = path}}}};
    item.open = ovsepsInput_InputFilterOpen;
    item.getNextPageInfo = ovsepsInput_InputFilterGetNextPageInfo;
    item.readScanline = ovsepsInput_InputFilterReadScanline;
    item.close = ovsepsInput_InputFilterClose;
    return item;
}

}  // namespace

TEST(DisplayList, readsAnImagedPageAtItsOwnSize)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 5,
                                                 .height = 4,
                                                 .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 360,
                                                 .y_resolution = 180,
                                                 .colour_count = 4});
    // The resolution of the file, so nothing has to be scaled. It differs across and down, which
    // would show two axes that are mixed up.
    DISPLAYLIST list{.x_resolution = 360, .y_resolution = 180};
    list.items.push_back(pageItem(path));
    ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
    EXPECT_EQ(list.format.colourspace, CS_CMYK);
    EXPECT_EQ(list.format.channels, 4u);
    EXPECT_EQ(list.format.width, 5u);
    EXPECT_EQ(list.height, 4u);
    EXPECT_EQ(list.y_resolution, 180);
    // Has to be set before the buffer is made, since the format decides how many lines it holds.
    // Everything else in it remains as Init answered.
    list.format.lines = 3;
    auto block = scanlinebufAlloc(list.format);
    ASSERT_EQ(KXDisplayListReadScanline(list, *block, 1), 0);
    EXPECT_EQ(block->line(2).plane(3)[4], 40 * 3 + 10 * 3 + 4);
}

namespace {

// Plane 0 of the whole page, a text a line.
std::vector<std::string> linesOf(DISPLAYLIST& list, unsigned plane = 0)
{
    // Stays empty for a list without height. That is how a page that Init refused is compared with
    // a case that expects no lines.
    std::vector<std::string> lines;
    const std::unique_ptr<SCANLINEBUF> line = scanlinebufAlloc(list.format);
    // From the first line to the last, as the list demands. Reading all of them is also what lets
    // a caller ask afterwards what was cut off.
    for (unsigned y = 0; y < list.height; ++y) {
        EXPECT_EQ(KXDisplayListReadScanline(list, *line, y), 0);
        std::string& text = lines.emplace_back();
        for (unsigned x = 0; x < list.format.width; ++x) text += (x ? " " : "") + std::to_string(line->plane(plane)[x]);
    }
    return lines;
}

}  // namespace

TEST(DisplayList, shapesAndPlacesAPage)
{
    PAGEFOLDER folder;
    // 3 x 2 pixels at 10 dpi: 0 1 2 / 10 11 12
    const std::string path = imagedPage(folder, {.width = 3,
                                                 .height = 2,
                                                 .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 10,
                                                 .y_resolution = 10,
                                                 .colour_count = 4});
    // The kind of rotation sits in options1 from bit 6 upwards; the bits below it remain 0 here.
    const auto rotation = [](unsigned number) { return number << 6; };
    struct CASE {
        const char* what;
        // Plane 0 as linesOf gives it. No lines at all means that Init has to fail.
        std::vector<std::string> lines;
        std::array<double, 4> crop = {};
        unsigned options1 = 0;
        // Places and sizes are inches, 0 for a size that isn't asked for. The resolution is that
        // of the list; the file has 10 dots an inch whatever stands here.
        double x_scale = 1, y_scale = 1, x = 0, y = 0, width = 0, height = 0, angle = 0, resolution = 10;
        CUTSHEET sheet = {};
    };
    // At 10 dots an inch these are 2 x 3, 3 x 2 and 6 x 4 pixels. The margins of the last one take
    // a pixel on each side and leave 4 x 2 to print on.
    const CUTSHEET upright{{0.2}, {0.3}}, lying{{0.3}, {0.2}}, with_margins{{0.6, 0.1, 0.1}, {0.4, 0.1, 0.1}};
    // The cases on a roll scale by 10 and print at 1 dot an inch, so the page is 3 x 2 inches and
    // also 3 x 2 pixels. On 2.5 inches it fits only when turned; on 1 inch it fits neither way and
    // stays as it is.
    const CUTSHEET roll{.roll_width = 2.5}, narrow_roll{.roll_width = 1},
        roll_with_margins{.across = {0, 1, 1}, .roll_width = 3};
    const CASE cases[] = {
        {"cropped", {"11 12"}, {0.1, 0.1, 0, 0}},
        {"cropped to nothing across", {}, {0.2, 0, 0.1, 0.1}},
        {"quarter turn", {"10 0", "11 1", "12 2"}, {}, rotation(ROTATION_90)},
        {"half turn", {"12 11 10", "2 1 0"}, {}, rotation(ROTATION_180)},
        {"turned back", {"2 12", "1 11", "0 10"}, {}, rotation(ROTATION_270)},
        {"upright", {"10 0", "11 1", "12 2"}, {}, rotation(ROTATION_AUTO)},
        {"by an angle that is a quarter", {"2 12", "1 11", "0 10"}, {}, rotation(ROTATION_FREE), 1, 1, 0, 0, 0, 0, -90},
        {"moved", {"0 0 0 0", "0 0 1 2", "0 10 11 12"}, {}, 0, 1, 1, 0.1, 0.1},
        {"beyond the corner", {"0 1 2", "10 11 12"}, {}, 0, 1, 1, -0.2, -0.1},
        {"half as wide, and cropped then", {"1", "11"}, {0, 0, 0.05, 0}, 0, 0.5},
        {"as wide as asked for", {"0 0 1 1 2 2", "0 0 1 1 2 2"}, {0, 0, 0, 0.1}, 0, 1, 1, 0, 0, 0.6},
        {"as high as asked for", {"0 0 1 1 2 2", "0 0 1 1 2 2"}, {0, 0, 0, 0.1}, 0, 1, 1, 0, 0, 0, 0.2},
        {"turned with its own size",
         {"10 10 7 3 0 0", "11 11 8 4 1 1", "12 12 9 5 2 2"},
         {},
         rotation(ROTATION_90),
         1,
         1,
         0,
         0,
         0.3,
         0.6},
        {"on an upright sheet", {"2 12", "1 11", "0 10"}, {}, 0, 1, 1, 0, 0, 0, 0, 0, 10, upright},
        {"on one that lies", {"0 1 2", "10 11 12"}, {}, rotation(ROTATION_AUTO), 1, 1, 0, 0, 0, 0, 0, 10, lying},
        {"scaled, between the margins", {"3 3 4 4", "8 8 9 9"}, {}, 0, 2, 2, 0, 0, 0, 0, 0, 10, with_margins},
        {"moved beyond the sheet", {"0 0 0 0", "0 0 0 0"}, {}, 0, 1, 1, 0.4, 0, 0, 0, 0, 10, with_margins},
        {"partly beyond it", {"0 0 0 0", "0 0 0 1"}, {}, 0, 1, 1, 0.2, 0.1, 0, 0, 0, 10, with_margins},
        {"before it", {"12"}, {}, 0, 1, 1, -0.2, -0.1, 0, 0, 0, 10, with_margins},
        {"kept as it is on an upright sheet",
         {"0 1", "10 11"},
         {},
         rotation(ROTATION_0),
         1,
         1,
         0,
         0,
         0,
         0,
         0,
         10,
         upright},
        {"3 x 2 inches on a roll", {"2 12", "1 11", "0 10"}, {}, 0, 10, 10, 0, 0, 0, 0, 0, 1, roll},
        {"kept as it is there", {"0 1 2", "10 11 12"}, {}, rotation(ROTATION_0), 10, 10, 0, 0, 0, 0, 0, 1, roll},
        {"upright there", {"10 0", "11 1", "12 2"}, {}, rotation(ROTATION_AUTO), 10, 10, 0, 0, 0, 0, 0, 1, roll},
        {"moved beyond its edge", {"0 0 0 1"}, {0, 0, 1, 1}, 0, 10, 10, 2, 0, 0, 0, 0, 1, roll},
        {"too wide both ways", {"0 1 2", "10 11 12"}, {}, 0, 10, 10, 0, 0, 0, 0, 0, 1, narrow_roll},
        {"as wide as the roll", {"1", "11"}, {}, 0, 10, 10, 0, 0, 0, 0, 0, 1, roll_with_margins},
        {"moved off it", {"0 1 2", "10 11 12"}, {}, 0, 10, 10, -1, 0, 0, 0, 0, 1, roll_with_margins},
    };
    for (const CASE& c : cases) {
        // A new log for each case, so that a message about one page isn't counted for the next.
        const KXSTEPLOG log(1);
        DISPLAYLIST list{.x_resolution = c.resolution, .y_resolution = c.resolution};
        // The reference points into the vector and holds because no further item is added to this
        // list.
        DISPLAYITEM& item = list.items.emplace_back(pageItem(path));
        item.crop = c.crop;
        list.sheet = c.sheet;
        item.pagesetup.options1 = c.options1;
        item.pagesetup.x_scale = c.x_scale;
        item.pagesetup.y_scale = c.y_scale;
        item.pagesetup.image_x = c.x;
        item.pagesetup.image_y = c.y;
        item.pagesetup.image_width = c.width;
        item.pagesetup.image_height = c.height;
        item.pagesetup.rotation_angle = c.angle;
        // The one case without lines crops 0.2 and 0.1 inches from a width of 0.3, which leaves
        // nothing across.
        ASSERT_EQ(KXDisplayListInit(list, nullptr), c.lines.empty() ? -1 : 0) << c.what;
        EXPECT_EQ(linesOf(list), c.lines) << c.what;
        const auto isOfStretching = [](const LOGMESSAGE& message) {
            return message.text.find("stretched") != std::string::npos;
        };
        // A width or a height alone keeps the proportions. Both together can distort the page, and
        // the log has to say so then and in no other case.
        EXPECT_EQ(std::ranges::any_of(log.messages(), isOfStretching), c.width > 0 && c.height > 0) << c.what;
    }
}

TEST(DisplayList, tellsWhereNothingLies)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 3,
                                                 .height = 2,
                                                 .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 1,
                                                 .y_resolution = 1,
                                                 .colour_count = 4});
    // The third case starts a column before the sheet of 3 x 2 and a line below its top. What
    // remains is 2 pixels wide: an empty line, then columns 1 and 2 of the page's first line.
    const struct {
        double x, y;
        CUTSHEET sheet;
        std::vector<std::string> cyan, alpha;
    } cases[] = {
        {1, 0, {}, {"0 0 1 2", "0 10 11 12"}, {"0 255 255 255", "0 255 255 255"}},
        {0, 1, {}, {"0 0 0", "0 1 2", "10 11 12"}, {"0 0 0", "255 255 255", "255 255 255"}},
        {-1, 1, {{3}, {2}}, {"0 0", "1 2"}, {"0 0", "255 255"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "at " << c.x << ", " << c.y);
        DISPLAYLIST list{.x_resolution = 1, .y_resolution = 1, .sheet = c.sheet};
        PAGESETUP& pagesetup = list.items.emplace_back(pageItem(path)).pagesetup;
        pagesetup.image_x = c.x;
        pagesetup.image_y = c.y;
        for (const unsigned plane : {0, 4}) {
            // Lines are read in order, so the second plane needs a new start from the top. Init
            // also answers with a fresh format, to which alpha is then added once more.
            ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
            // Each case leaves an edge free, so the one item never covers the whole page.
            EXPECT_FALSE(list.filled);
            // Alpha is asked for after Init and before the first line. Flag and channel count
            // belong together: the plane is number 4, behind the four inks, with 255 where the
            // page lies and 0 elsewhere.
            list.format.flags |= SCANLINE_ALPHA;
            ++list.format.channels;
            EXPECT_EQ(linesOf(list, plane), plane ? c.alpha : c.cyan);
        }
    }
}

// A sheet of 3 x 3 pixels, with a page of 5 x 5 in its middle that has one dot.
TEST(DisplayList, tellsWhetherTheSheetCutsOffMoreThanWhite)
{
    PAGEFOLDER folder;
    const struct {
        const char* what;
        unsigned x, y;
        bool negative;
        // A page can be inverted on its own or by the list's handling of colours. Either way the
        // blank edges turn into ink, so the sheet cuts something off though the dot is in the
        // middle.
        SPOTHANDLING spots;
        bool cut_off;
        unsigned alpha = 0;
    } cases[] = {{"on the sheet", 1, 3, false, SPOTS_PAINTED, false},
                 {"left of it", 0, 2, false, SPOTS_PAINTED, true},
                 {"left of it, but clear", 0, 2, false, SPOTS_PAINTED, false, SCANLINE_ALPHA},
                 {"right of it", 4, 2, false, SPOTS_PAINTED, true},
                 {"above it", 2, 0, false, SPOTS_PAINTED, true},
                 {"below it", 2, 4, false, SPOTS_PAINTED, true},
                 {"of an inverted page", 2, 2, true, SPOTS_PAINTED, true},
                 {"of a page that is inverted as light", 2, 2, false, NEGATIVE_MADE, true}};
    for (const auto& c : cases) {
        const OVIMGHEADER header{.width = 5,
                                 .height = 5,
                                 .image_type = OVIMG_TYPE_CMYK,
                                 .x_resolution = 1,
                                 .y_resolution = 1,
                                 .colour_count = 4,
                                 .alpha_flags = c.alpha};
        auto file = OVIMG_Create(folder.path + "/dot.ovg", header);
        for (unsigned y = 0; y < header.height; ++y) {
            // Zero throughout, the alpha plane included if the header has one. A dot on such a
            // page is therefore ink that is clear, and losing it doesn't count as cut off.
            std::vector<std::uint8_t> line(header.width * OVIMG_Planes(header));
            if (y == c.y) line[c.x] = 200;
            OVIMG_WriteScanline(*file, line.data(), y);
        }
        ASSERT_EQ(OVIMG_Close(std::move(file)), 0);
        DISPLAYLIST list{.x_resolution = 1, .y_resolution = 1, .sheet = {{3}, {3}}};
        // Without this the page would begin at the corner of the sheet instead of reaching beyond
        // it on all four sides.
        list.sheet.across.centred = list.sheet.down.centred = true;
        list.spots = c.spots;
        list.items.emplace_back(pageItem(folder.path + "/dot.ovg")).negative = c.negative;
        ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
        // Reads the whole page, which has to happen before the next question, and shows that 3 of
        // the 5 lines are left.
        EXPECT_EQ(linesOf(list).size(), 3u);
        EXPECT_EQ(KXDisplayListIsCutOff(list, list.items[0]), c.cut_off) << c.what;
    }
}

// A page of 5 x 1 inches, with one dot, on a roll of 3 inches. It keeps its size.
TEST(DisplayList, tellsWhetherInkLiesBesideTheRoll)
{
    PAGEFOLDER folder;
    const struct {
        const char* what;
        // Column and strength of the dot. Columns 0 to 2 lie on the roll. A strength of 10 beside
        // it still counts as ink, one of 5 passes for white.
        unsigned dot, ink;
        double x;
        bool cut_off;
        // Inches across that lie on the roll: 3 of the page's 5, or 2 once it has moved to the
        // right by 1.
        double printed;
    } cases[] = {{"on the roll", 2, 200, 0, false, 3},
                 {"beside it", 3, 200, 0, true, 3},
                 {"beside it, and pale", 3, 10, 0, true, 3},
                 {"beside it, and nearly white", 3, 5, 0, false, 3},
                 {"moved off it", 2, 200, 1, true, 2}};
    for (const auto& c : cases) {
        auto file = OVIMG_Create(folder.path + "/dot.ovg", {.width = 5,
                                                            .height = 1,
                                                            .image_type = OVIMG_TYPE_CMYK,
                                                            .x_resolution = 1,
                                                            .y_resolution = 1,
                                                            .colour_count = 4});
        // Five samples for each of four planes; the dot's column is below 5, so it lands in plane
        // 0.
        std::vector<std::uint8_t> line(5 * 4);
        line[c.dot] = std::uint8_t(c.ink);
        OVIMG_WriteScanline(*file, line.data(), 0);
        ASSERT_EQ(OVIMG_Close(std::move(file)), 0);
        DISPLAYLIST list{.x_resolution = 1, .y_resolution = 1, .sheet = {.roll_width = 3}};
        DISPLAYITEM& page = list.items.emplace_back(pageItem(folder.path + "/dot.ovg"));
        // Told to stay as it is. Otherwise the page could be turned to fit, since it is only 1
        // inch high and the roll has 3.
        page.pagesetup.options1 = ROTATION_0 << 6;
        page.pagesetup.image_x = c.x;
        ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
        // The roll doesn't shorten the lines: they keep the 5 pixels of the page and the free ones
        // before it. What lies beside the roll is told by the two answers below.
        EXPECT_EQ(list.format.width, 5 + c.x) << c.what;
        // The text isn't needed here, but the answer about ink beside the roll is valid only after
        // the last line.
        linesOf(list);
        EXPECT_EQ(KXDisplayListIsCutOff(list, page), c.cut_off) << c.what;
        EXPECT_EQ(KXDisplayListPrintedSize(list, page).width, c.printed) << c.what;
    }
}

// No rotation is set, and 16 pixels are too wide for a roll of 8 while the height of 1 would fit.
// A page of full tones would be turned in that place; this one has 1 bit a sample and isn't.
TEST(DisplayList, keepsAScreenedPageAsItIsOnARoll)
{
    PAGEFOLDER folder;
    const std::string path = folder.path + "/screened.ovg";
    auto file = OVIMG_Create(path, {.width = 16,
                                    .height = 1,
                                    .image_type = OVIMG_TYPE_CMYK,
                                    .x_resolution = 1,
                                    .y_resolution = 1,
                                    .bits = 1,
                                    .plate_bits = {1, 1, 1, 1},
                                    .plate_levels = {2, 2, 2, 2},
                                    .colour_count = 4});
    ASSERT_TRUE(file);
    // A pixel is a bit, so 16 pixels take 2 bytes a plate. The last bit of the second byte is
    // pixel 15, well beyond the 8 that the roll holds.
    const std::uint8_t line[4 * 2] = {0, 1};  // a dot of cyan at the right edge
    ASSERT_EQ(OVIMG_WriteScanline(*file, line, 0), 0);
    ASSERT_EQ(OVIMG_Close(std::move(file)), 0);
    DISPLAYLIST list{.x_resolution = 1, .y_resolution = 1, .sheet = {.roll_width = 8}};
    list.items.push_back(pageItem(path));
    ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
    // Width and height as in the file show that it was neither turned nor scaled.
    EXPECT_EQ(std::pair(list.format.width, list.height), std::pair(16u, 1u));
    linesOf(list);
    EXPECT_TRUE(KXDisplayListIsCutOff(list, list.items[0]));
}

TEST(DisplayList, isWhiteBesideAPageInLab)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 3,
                                                 .height = 2,
                                                 .image_type = OVIMG_TYPE_LAB,
                                                 .x_resolution = 1,
                                                 .y_resolution = 1,
                                                 .colour_count = 3});
    // White is full lightness and two neutral colour values. Zero in all planes, which is right
    // for inks, would be black with a strong tint here.
    for (const auto& [plane, white] : {std::pair(0u, "255"), std::pair(1u, "128"), std::pair(2u, "128")}) {
        DISPLAYLIST list{.x_resolution = 1, .y_resolution = 1};
        // One inch at 1 dot an inch leaves the first column free, and that is the one looked at.
        list.items.emplace_back(pageItem(path)).pagesetup.image_x = 1;
        ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
        // Each of the expected values has three digits, so the first three characters are the
        // whole first sample.
        EXPECT_EQ(linesOf(list, plane)[0].substr(0, 3), white);
    }
}

// A page that was drawn for its width may be a line longer than the width's proportion: scaling would soften its text.
TEST(DisplayList, keepsThePixelsOfAPageThatIsDrawnToSize)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 3,
                                                 .height = 9,
                                                 .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 5,
                                                 .y_resolution = 5,
                                                 .colour_count = 4});
    // The width is meant before the page is turned, so the quarter turn gives the same pixels with
    // the sides exchanged.
    for (const double angle : {0, 90}) {
        DISPLAYLIST list{.x_resolution = 10, .y_resolution = 10};
        PAGESETUP& pagesetup = list.items.emplace_back(pageItem(path)).pagesetup;
        pagesetup.options1 = (angle ? ROTATION_90 : ROTATION_NONE) << 6;
        // At 10 dots an inch 0.26 inches are 2.6 pixels, which round to the 3 that the file has.
        // In proportion the height would be 7.8, so 8 lines; the file's 9 are kept instead of
        // squeezing them into 8. The file's own 5 dots an inch play no part in that.
        pagesetup.image_width = 0.26;
        ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
        EXPECT_EQ(std::pair(list.format.width, list.height), angle ? std::pair(9u, 3u) : std::pair(3u, 9u));
    }
}

// That comes first: what is cropped, and where the page is turned to, doesn't depend on who mirrors it.
TEST(DisplayList, mirrorsAndInvertsWhatItReads)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 3,
                                                 .height = 2,
                                                 .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 10,
                                                 .y_resolution = 10,
                                                 .colour_count = 4});
    // Mirrored, the first line reads 2 1 0. Cropping a pixel from the left leaves 1 0, and 11 10
    // below it; the quarter turn makes 11 1 and 10 0 of them. Cropping first would have removed
    // the other edge. Inverted samples are 255 less the value: 11 becomes 244.
    const struct {
        bool mirrored, negative;
        std::vector<std::string> lines;
    } cases[] = {
        {false, false, {"11 1", "12 2"}},
        {true, false, {"11 1", "10 0"}},
        {false, true, {"244 254", "243 253"}},
        {true, true, {"244 254", "245 255"}},
    };
    for (const auto& c : cases) {
        DISPLAYLIST list{.x_resolution = 10, .y_resolution = 10};
        DISPLAYITEM& item = list.items.emplace_back(pageItem(path));
        item.mirrored = c.mirrored;
        item.negative = c.negative;
        item.crop = {0.1, 0, 0, 0};
        item.pagesetup.options1 = ROTATION_90 << 6;
        ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
        EXPECT_EQ(linesOf(list), c.lines) << c.mirrored << c.negative;
    }
}

// Several strips and bands, the last ones partly filled.
TEST(DisplayList, turnsLargerPagesByQuarters)
{
    constexpr unsigned width = 300, height = 150;
    // With 150 lines, a step of 151 for each column gives no two pixels of a plane the same 16-bit
    // value, and the largest, 299 x 151 + 149 + 7 = 45305, still fits. So a sample that ends up in
    // the wrong place is noticed.
    const auto sample = [](unsigned x, unsigned y, unsigned plane) { return std::uint16_t(x * 151 + y + 7 * plane); };
    for (const unsigned bits : {8u, 16u})
        for (const unsigned degrees : {90u, 180u, 270u}) {
            // Fills a line from a function of column and plane. It serves both the source and the
            // expected result, so the two can't differ in how samples are stored. For 8 bits one
            // byte of the value is copied.
            const auto paint = [&](SCANLINEBUF& line, const auto& sample_at) {
                for (unsigned plane = 0; plane < 2; ++plane)
                    for (unsigned x = 0; x < line.width; ++x) {
                        const std::uint16_t value = sample_at(x, plane);
                        std::memcpy(line.plane(plane) + x * bits / 8, &value, bits / 8);
                    }
            };
            // Stands in for a reader: it paints the line asked for and returns 0, which means
            // success.
            const auto page = [&](SCANLINEBUF& line, unsigned y) {
                paint(line, [&](unsigned x, unsigned plane) { return sample(x, y, plane); });
                return 0;
            };
            const LINESOURCEPTR turned =
                turnLines(readLines({.width = width, .bits = bits, .channels = 2}, height, page), degrees);
            ASSERT_TRUE(turned);
            // A quarter turn exchanges the sides, so there are as many lines as the source has
            // columns; a half turn keeps the height.
            ASSERT_EQ(turned->height, degrees == 180 ? height : width);
            const auto got = scanlinebufAlloc(turned->format), expected = scanlinebufAlloc(turned->format);
            for (unsigned y = 0; y < turned->height; ++y) {
                // Says for each target pixel where it comes from. By 90 degrees the first line is
                // the first column read from the bottom up, by 270 the last column read from the
                // top down, and by 180 both directions are reversed.
                paint(*expected, [&](unsigned x, unsigned plane) {
                    if (degrees == 180) return sample(width - 1 - x, height - 1 - y, plane);
                    return degrees == 90 ? sample(y, height - 1 - x, plane) : sample(width - 1 - y, x, plane);
                });
                ASSERT_EQ(turned->read(*got, y), 0);
                ASSERT_EQ(std::memcmp(got->pixels, expected->pixels, got->bytes_per_line()), 0)
                    << bits << " bits, " << degrees << ", line " << y;
            }
        }
}

TEST(DisplayList, turnsByAnyAngle)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 20,
                                                 .height = 10,
                                                 .image_type = OVIMG_TYPE_RGB,
                                                 .x_resolution = 10,
                                                 .y_resolution = 10,
                                                 .colour_count = 3});
    DISPLAYLIST list{.x_resolution = 10, .y_resolution = 10};
    DISPLAYITEM& item = list.items.emplace_back(pageItem(path));
    item.pagesetup.options1 = ROTATION_FREE << 6;
    item.pagesetup.rotation_angle = 45;
    ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
    // Turned by 45 degrees, 20 x 10 pixels take up (20 + 10) / 1.414 = 21.2 each way, which is
    // rounded up to 22.
    EXPECT_EQ(list.format.width, 22u);
    EXPECT_EQ(list.height, 22u);
    const std::unique_ptr<SCANLINEBUF> line = scanlinebufAlloc(list.format);
    for (unsigned y = 0; y < 11; ++y) ASSERT_EQ(KXDisplayListReadScanline(list, *line, y), 0);
    // The corner lies outside the slanted page. In RGB an empty place is 255, not 0.
    EXPECT_EQ(line->plane(0)[0], 255) << "paper";
    EXPECT_NEAR(line->plane(0)[10], 54, 14) << "the middle stays in the middle";
}

TEST(DisplayList, refusesWhatNoPageFileHolds)
{
    PAGEFOLDER folder;
    QImage white(1, 1, QImage::Format_RGB32);
    white.fill(Qt::white);
    const std::string logo = folder.path + "/logo.png";
    ASSERT_TRUE(white.save(QString::fromStdString(logo)));
    // A page of 300 pixels would then be 3e11 inches wide, or 3e12 pixels at the list's 10 dots an
    // inch.
    const double fine = 1e-9;  // dots an inch
    // Sizes are inches at 10 dots each, so a width of 1e9 means 1e10 pixels, more than 32 bits
    // hold. The far logo begins at pixel 2147483648, one more than the largest int. The stretched
    // page is a single pixel wide, but its 2 lines would become ten million.
    const struct {
        const char* what;
        double resolution = 10, x = 0, width = 0, height = 0, angle = 0;
        LOGO logo = {};
    } cases[] = {
        {.what = "a page of few dots an inch", .resolution = fine},
        {.what = "the same, turned", .resolution = fine, .angle = 30},
        {.what = "a wide page", .width = 1e9},
        {.what = "a long page", .height = 1e9},
        {.what = "lines that are stretched", .width = 0.1, .height = 1e6},
        {.what = "a page that lies far away", .x = 1e300},
        {.what = "a logo that lies far away", .logo = {.path = logo, .x = 2147483648. / 10}},
        {.what = "a logo before the page", .logo = {.path = logo, .y = -1e300}},
        {.what = "a large logo", .logo = {.path = logo, .width = 200'000, .height = 100'000}},
    };
    for (const auto& c : cases) {
        const std::string path = imagedPage(folder, {.width = 300,
                                                     .height = 2,
                                                     .image_type = OVIMG_TYPE_RGB,
                                                     .x_resolution = c.resolution,
                                                     .y_resolution = c.resolution,
                                                     .colour_count = 3});
        DISPLAYLIST list{.x_resolution = 10, .y_resolution = 10};
        PAGESETUP& pagesetup = list.items.emplace_back(pageItem(path)).pagesetup;
        pagesetup.options1 = c.angle ? ROTATION_FREE << 6 : 0;
        pagesetup.rotation_angle = c.angle;
        pagesetup.image_x = c.x;
        pagesetup.image_width = c.width;
        pagesetup.image_height = c.height;
        if (!c.logo.path.empty()) {
            // Adding the logo can move the items in memory, so the reference to the page's set-up
            // mustn't be used from here on. That is why the page is set up completely before.
            DISPLAYITEM& item = list.items.emplace_back();
            item.kind = DISPLAYITEM::LOGO_PICTURE;
            item.pagesetup.logo = c.logo;
        }
        EXPECT_EQ(KXDisplayListInit(list, nullptr), -1) << c.what;
    }
}

TEST(DisplayList, choosesThePlanesOfSeparations)
{
    PAGEFOLDER folder;
    // The result is dereferenced unchecked, so this is for bands that have a colour of their own,
    // such as the four process inks.
    const auto ink = [](BANDTYPE type) { return *KXBandTypeToColour(type); };
    // The third of the device values is magenta and the fourth yellow: 80 of gold give 80 x 51 /
    // 255 = 16 magenta and 80 yellow. White has no such values; it becomes a plane of the printer
    // instead.
    const CMYKCOLOUR gold{.name = "Gold", .channel = SEP_EXTRA, .device = {0, 0, 51, 255}},
        white{.name = "White", .channel = SEP_EXTRA + 1};
    struct CASE {
        const char* what;
        std::vector<CMYKCOLOUR> colours;
        SPOTHANDLING spots;
        SERVER_COLOURSPACE colourspace;
        std::vector<unsigned> first_pixels;  // of each plane; those of the page are 0, 40, 80 ...
        // How many of the planes are the printer's own spot inks. They come last, whatever place
        // the plate has in the file.
        std::size_t device_spots = 0;
        OVIMGTYPE type = OVIMG_TYPE_SEPARATIONS;
    };
    // A negative of 0, 40, 80 and 120 starts from the light that is left, 255 less ink less black:
    // 135, 95 and 55. These become cyan, magenta and yellow, and the 55 they share moves to black,
    // which gives 80, 40, 0 and 55. Where ink and black add up to more than 255, as with 120 and
    // 160, the light is 0. Silver's 160 goes to the second set of four inks: 160 x 51 / 255 = 32
    // magenta and 160 black.
    const CASE cases[] = {
        {"process plates",
         {ink(BAND_CYAN), ink(BAND_MAGENTA), ink(BAND_YELLOW), ink(BAND_BLACK)},
         SPOTS_KEPT,
         CS_CMYK,
         {0, 40, 80, 120}},
        {"as they are", {ink(BAND_CYAN), ink(BAND_BLACK), gold}, SPOTS_KEPT, CS_SEPARATIONS, {0, 40, 80}},
        // 80 of 255 gold: magenta + 80 x 0.2, yellow + 80 of what is left
        {"spot painted, plates missing",
         {ink(BAND_CYAN), ink(BAND_BLACK), gold},
         SPOTS_PAINTED,
         CS_CMYK,
         {0, 16, 80, 40}},
        {"the printer's white",
         {white, ink(BAND_CYAN), ink(BAND_MAGENTA), ink(BAND_YELLOW), ink(BAND_BLACK)},
         SPOTS_PAINTED,
         CS_CMYK,
         {40, 80, 120, 160, 0},
         1},
        {"one plate", {gold}, SPOTS_PAINTED, CS_CMYK, {0, 0, 0, 0}},
        {"a film", {gold}, PLATES_KEPT, CS_SEPARATIONS, {0}},
        // 135, 95 and 55 of 255 of the three lights become dark
        {"a negative",
         {ink(BAND_CYAN), ink(BAND_MAGENTA), ink(BAND_YELLOW), ink(BAND_BLACK)},
         NEGATIVE_MADE,
         CS_CMYK,
         {80, 40, 0, 55}},
        {"one with a spot in it", {ink(BAND_CYAN), ink(BAND_BLACK), gold}, NEGATIVE_MADE, CS_CMYK, {80, 64, 0, 135}},
        {"one on the printer's white, which stays below it",
         {white, ink(BAND_CYAN), ink(BAND_MAGENTA), ink(BAND_YELLOW), ink(BAND_BLACK)},
         NEGATIVE_MADE,
         CS_CMYK,
         {55, 15, 0, 0, 0},
         1},
        {"a negative of light, whose spot stays",
         {{.name = "Red", .channel = SEP_RED, .band_type = BAND_RED},
          {.name = "Green", .channel = SEP_GREEN, .band_type = BAND_RGB_GREEN},
          {.name = "Blue", .channel = SEP_BLUE, .band_type = BAND_BLUE},
          gold},
         NEGATIVE_MADE,
         CS_RGB_SEPARATIONS,
         {255, 215, 175, 120},
         0,
         OVIMG_TYPE_NCOLOUR},
        // 160 of 255 silver, which the set-up gives as 20 % magenta and solid black of the printer
        {"a spot in the printer's own inks",
         {ink(BAND_CYAN),
          ink(BAND_MAGENTA),
          ink(BAND_YELLOW),
          ink(BAND_BLACK),
          {.name = "Silver", .channel = SEP_EXTRA}},
         SPOTS_PAINTED,
         CS_CMYK_AND_CMYK,
         {0, 40, 80, 120, 0, 32, 0, 160}},
        {"one with a dot gain that halves it",
         {ink(BAND_CYAN), {.name = "Bronze", .channel = SEP_EXTRA}},
         SPOTS_PAINTED,
         CS_CMYK,
         {0, 0, 0, 20}},
    };
    ASSERT_EQ(KXInitDB(folder.path + "/items", KXDB_OWNER, {}), 0);
    // A curve that ends at 50 per cent: Bronze's sample of 40 comes out as 20 black.
    const auto half = KXPutNewDBFile<TYPE_KXDOTGAINCURVE>("Half", createLinearLUT(8, 50));
    ASSERT_TRUE(half);
    // The name differs from the plate's in case and has a space at its end, and still has to be
    // found. The curve is stored first, because Bronze refers to it by key.
    const auto special = KXPutNewDBFile<TYPE_KXCOMBOCOLOUR>(
        "Colours", {{.name = "SILVER ", .flags = COLOUR_NCOLOUR, .ncolour = {0, 51, 0, 255}},
                    {.name = "Bronze", .device = 0x000000FF, .dotgain_key = half->key}});
    ASSERT_TRUE(special);
    for (const CASE& c : cases) {
        const std::string path = imagedPage(folder, {.width = 2,
                                                     .height = 1,
                                                     .image_type = c.type,
                                                     .x_resolution = 10,
                                                     .y_resolution = 10,
                                                     .colours = c.colours,
                                                     .colour_count = unsigned(c.colours.size())});
        DISPLAYLIST list{.spots = c.spots, .x_resolution = 10, .y_resolution = 10};
        DISPLAYITEM& item = list.items.emplace_back(pageItem(path));
        // Set for all cases, but it has an effect only where the file has a plate of that name.
        // Case doesn't matter here either: the plate is called White.
        item.pagesetup.device_spots = {{.name = "white", .band_type = BAND_WHITE}};
        item.pagesetup.press_profile = "displaylist.icc";
        item.pagesetup.colourspace = CS_CMYK;
        item.pagesetup.special_colours_key = special->key;
        ASSERT_EQ(KXDisplayListInit(list, nullptr), 0) << c.what;
        EXPECT_EQ(list.format.colourspace, c.colourspace) << c.what;
        EXPECT_EQ(list.colours.colourspace, c.colourspace) << c.what;
        EXPECT_EQ(list.colours.device_spots.size(), c.device_spots) << c.what;
        // The list counts the printer's spots apart from the colours, while the item's page has
        // one entry for each plane, spots included.
        EXPECT_EQ(list.colours.colours.size() + c.device_spots, c.first_pixels.size()) << c.what;
        EXPECT_EQ(item.page.colours.size(), c.first_pixels.size()) << c.what;
        const std::unique_ptr<SCANLINEBUF> line = scanlinebufAlloc(list.format);
        ASSERT_EQ(KXDisplayListReadScanline(list, *line, 0), 0) << c.what;
        for (unsigned plane = 0; plane < c.first_pixels.size(); ++plane)
            EXPECT_NEAR(line->plane(plane)[0], c.first_pixels[plane], 1) << c.what << ", plane " << plane;
    }
    KXCloseDB();
}

// A set-up can name items that the database doesn't have. The page is made all the same, and the
// log tells of them.
TEST(DisplayList, tellsWhatTheSetupNamesAndIsMissing)
{
    PAGEFOLDER folder;
    ASSERT_EQ(KXInitDB(folder.path + "/items", KXDB_OWNER, {}), 0);
    DISPLAYLIST list{.x_resolution = 10, .y_resolution = 10};
    DISPLAYITEM& item = list.items.emplace_back(pageItem(imagedPage(folder, {.width = 1,
                                                                             .height = 1,
                                                                             .image_type = OVIMG_TYPE_SEPARATIONS,
                                                                             .colours = {{.channel = SEP_EXTRA}},
                                                                             .colour_count = 1})));
    item.pagesetup.press_profile = "displaylist.icc";
    // The database is new and empty, so neither key leads anywhere.
    item.pagesetup.special_colours_key = item.pagesetup.dotgain_spot_key = KXKEY_ELEMENT{1, 2};
    const KXSTEPLOG log(1);
    EXPECT_EQ(KXDisplayListInit(list, nullptr), 0);
    // Two keys without an item, two messages; anything else in the log would make the test fail as
    // well.
    EXPECT_EQ(log.messages().size(), 2u);
    KXCloseDB();
}

TEST(DisplayList, putsALogoOnThePage)
{
    PAGEFOLDER folder;
    ASSERT_EQ(KXInitDB(folder.path + "/items", KXDB_OWNER, {}), 0);
    // Three patches in rows of two leave the last place of the second row empty. Plane 0 takes the
    // highest byte of each patch: 1, 17 and 33, then 0 for the empty place.
    const CALCHECKCHART chart{.name = "Three",
                              .flags = CALCHECK_CMYK,
                              .patches_per_row = 2,
                              .patches = {{.device = 0x01020304}, {.device = 0x11121314}, {.device = 0x21222324}}};
    const auto stored = KXPutNewDBFile<TYPE_CALCHECKCHART>("Three", chart);
    ASSERT_TRUE(stored);
    const std::string path = imagedPage(folder, {.width = 3,
                                                 .height = 2,
                                                 .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 1,
                                                 .y_resolution = 1,
                                                 .colour_count = 4});
    QImage white(1, 1, QImage::Format_RGB32);
    white.fill(Qt::white);
    ASSERT_TRUE(white.save(QString::fromStdString(folder.path + "/logo.png")));

    DISPLAYLIST list{.x_resolution = 1, .y_resolution = 1};
    list.items.push_back(pageItem(path));
    list.items[0].pagesetup.press_profile = "displaylist.icc";
    DISPLAYITEM& logo = list.items.emplace_back();
    logo.kind = DISPLAYITEM::LOGO_PICTURE;
    // At 1 dot an inch the logo covers exactly the pixel at 1, 1. White means no ink, so the 11
    // there becomes 0: a logo hides what lies below it.
    logo.pagesetup.logo = LOGO{.path = folder.path + "/logo.png", .x = 1, .y = 1, .width = 1, .height = 1};
    logo.pagesetup.rgb_profile = "displaylist_rgb.icc";
    ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
    EXPECT_EQ(linesOf(list), (std::vector<std::string>{"0 1 2", "10 0 12"}));

    // Its page begins in the margins, and the sheet ends in the middle of the logo.
    DISPLAYLIST on_sheet{.x_resolution = 1, .y_resolution = 1, .sheet = {{3, 1, 0}, {2, 0, 0}}, .items = list.items};
    on_sheet.items[1].pagesetup.logo->width = 5;
    ASSERT_EQ(KXDisplayListInit(on_sheet, nullptr), 0);
    EXPECT_EQ(linesOf(on_sheet), (std::vector<std::string>{"1 2", "0 0"}));
    // The logo now covers columns -1 to 1. Only column 1 is both under it and on the printable
    // part, so the 12 beside it stays.
    on_sheet.items[1].pagesetup.logo->x = -1;
    on_sheet.items[1].pagesetup.logo->width = 3;
    ASSERT_EQ(KXDisplayListInit(on_sheet, nullptr), 0);
    EXPECT_EQ(linesOf(on_sheet), (std::vector<std::string>{"1 2", "0 12"}));

    // Turned by the sheet or the roll: 2 12 / 1 11 / 0 10, and the upper right corner of the page is the upper left one
    // now.
    for (const CUTSHEET& sheet : {CUTSHEET{{2}, {3}}, CUTSHEET{.roll_width = 2}}) {
        DISPLAYLIST turned{.x_resolution = 1, .y_resolution = 1, .sheet = sheet, .items = list.items};
        // The place is given on the page before it is turned: column 2 of the first line, which
        // ends up at the upper left.
        turned.items[1].pagesetup.logo->x = 2;
        turned.items[1].pagesetup.logo->y = 0;
        ASSERT_EQ(KXDisplayListInit(turned, nullptr), 0);
        EXPECT_EQ(linesOf(turned), (std::vector<std::string>{"0 12", "1 11", "0 10"}));
        turned.items[1].mirrored = true;  // its place counts from the other side of the page
        // Counted from the right, 0 is column 2 of 3, so the result has to be the same as before.
        turned.items[1].pagesetup.logo->x = 0;
        ASSERT_EQ(KXDisplayListInit(turned, nullptr), 0);
        EXPECT_EQ(linesOf(turned), (std::vector<std::string>{"0 12", "1 11", "0 10"}));
    }

    // There is no imaged page here: the chart is found through its key in the set-up, and its
    // reader's four functions take the place of those in pageItem.
    DISPLAYLIST alone{.x_resolution = 1, .y_resolution = 1};
    DISPLAYITEM& item = alone.items.emplace_back();
    item.pagesetup.chart_key = stored->key;
    item.pagesetup.measuring_file_name = "test_instrument.so";
    item.open = calcheckChart_InputFilterOpen;
    item.getNextPageInfo = calcheckChart_InputFilterGetNextPageInfo;
    item.readScanline = calcheckChart_InputFilterReadScanline;
    item.close = calcheckChart_InputFilterClose;
    ASSERT_EQ(KXDisplayListInit(alone, nullptr), 0);
    EXPECT_EQ(linesOf(alone), (std::vector<std::string>{"1 17", "33 0"})) << "a chart that stands alone";
    KXCloseDB();
}

TEST(Logos, keepTheirColourAndShowNoFileFromOutside)
{
    const PAGEFOLDER folder;
    const std::string outside = std::filesystem::absolute("outside." + std::to_string(getpid()) + ".png");
    QImage red(1, 1, QImage::Format_RGB32);
    red.fill(Qt::red);
    for (const std::string& path : {outside, folder.path + "/red.png"}) ASSERT_TRUE(red.save(path.c_str()));
    // The link lies in the permitted folder but leads out of it, so looking at the path alone
    // would not be enough. The drawing below does the same by naming the outside picture in its
    // contents.
    std::filesystem::create_symlink(outside, folder.path + "/link.png");
    std::ofstream(folder.path + "/frame.svg")
        << R"(<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="1" height="1">)"
        << R"(<image width="1" height="1" xlink:href=")" << outside << R"("/></svg>)";
    const auto line = scanlinebufAlloc({.width = 4, .channels = 3, .colourspace = CS_RGB});
    // One inch at 4 dots an inch, so the picture of a single pixel becomes 4 x 4 and fills the
    // line.
    const auto load = [&](const std::string& path) {
        return LOGOPICTURE::load({.path = path, .width = 1, .height = 1}, {}, {}, *line, {}, 4, 4);
    };
    for (const std::string& path :
         {outside, folder.path + "/link.png", folder.path + "/link", folder.path + "/frame.svg"})
        EXPECT_FALSE(load(path)) << path;
    // It lies beside the folder, so the folder's destructor doesn't remove it. It has to exist
    // until here, or the refusals above would only show that a file is missing.
    std::filesystem::remove(outside);

    const auto enlarged = load(folder.path + "/red.png");
    ASSERT_TRUE(enlarged);
    ASSERT_EQ(enlarged->choose({.width = 4, .height = 4}), 0);
    ASSERT_EQ(enlarged->paint(*line, 0), 0);
    // The last column is the farthest from the middle of the one source pixel, and it has to be
    // pure red too, with nothing mixed in from beyond the picture's edge.
    EXPECT_EQ((std::vector<int>{line->plane(0)[3], line->plane(1)[3], line->plane(2)[3]}), (std::vector{255, 0, 0}));
}

// Of the page's two pixels one is clear, whatever colour that has, and the other one white.
TEST(Logos, lookAlikeOnAPageAndBesideIt)
{
    const PAGEFOLDER folder;
    QImage faint(1, 1, QImage::Format_ARGB32);
    // An alpha of 51 is a fifth of 255. Over white, red stays 255, while green and blue become 255
    // - 51 = 204.
    faint.fill(QColor(255, 0, 0, 51));
    ASSERT_TRUE(faint.save((folder.path + "/faint.png").c_str()));
    const auto page =
        scanlinebufAlloc({.width = 2, .channels = 4, .fill = 255, .flags = SCANLINE_ALPHA, .colourspace = CS_RGB});
    // Pixel 0 is black but clear, pixel 1 white and solid. If the hidden black were mixed in, the
    // two would come out different.
    for (unsigned plane = 0; plane < 4; ++plane) page->plane(plane)[0] = 0, page->plane(plane)[1] = 255;
    const auto logo =
        LOGOPICTURE::load({.path = folder.path + "/faint.png", .width = 1, .height = 1}, {}, {}, *page, {}, 2, 1);
    ASSERT_TRUE(logo);
    ASSERT_EQ(logo->choose({.width = 2, .height = 1}), 0);
    ASSERT_EQ(logo->paint(*page, 0), 0);
    // The planes follow one another with two pixels each: red, green, blue, then alpha. Both
    // pixels are solid afterwards, the one that was clear included.
    EXPECT_EQ(std::vector<int>(page->pixels, page->pixels + 8), (std::vector{255, 255, 204, 204, 204, 204, 255, 255}));
}

TEST(Logos, keepToThePlanesOfTheirColours)
{
    const PAGEFOLDER folder;
    for (const auto& [name, colour] : {std::pair("red", Qt::red), std::pair("black", Qt::black)}) {
        QImage logo(1, 1, QImage::Format_RGB32);
        logo.fill(colour);
        ASSERT_TRUE(logo.save(QString::fromStdString(folder.path + "/" + name + ".png")));
    }
    const PAGESETUP pagesetup{.rgb_profile = "displaylist_rgb.icc"};
    // On a film the plate stands for one ink among others, so red leaves nothing on black's, while
    // a page in black alone shows it as a grey of 179. A negative film is inverted after that:
    // nothing becomes 255.
    const LOGOLOOK film{.is_on_film = true}, negative_film{.negative = true, .is_on_film = true};
    const struct {
        const char *what, *logo;
        SERVER_COLOURSPACE page;
        // The bands tell which plane takes which ink, in whatever order they come. A spot plane
        // gets nothing from a logo: 0 among inks, 255 among lights.
        std::vector<BANDTYPE> planes;
        std::vector<int> printed;
        LOGOLOOK look = {};
    } cases[] = {
        {"light with a spot that has no ink there",
         "red",
         CS_RGB_SEPARATIONS,
         {BAND_RED, BAND_RGB_GREEN, BAND_BLUE, BAND_WHITE},
         {255, 0, 0, 255}},
        {"L*a*b*", "red", CS_LAB, {BAND_L, BAND_A, BAND_B}, {138, 209, 198}},
        {"inks in another order",
         "red",
         CS_SEPARATIONS,
         {BAND_WHITE, BAND_BLACK, BAND_MAGENTA, BAND_CYAN, BAND_YELLOW},
         {0, 0, 252, 0, 252}},
        {"black and a spot alone", "red", CS_SEPARATIONS, {BAND_UNKNOWN, BAND_BLACK}, {0, 179}},
        {"a negative", "red", CS_RGB, {BAND_RED, BAND_RGB_GREEN, BAND_BLUE}, {0, 255, 255}, {.negative = true}},
        {"one colour", "red", CS_BLACK, {BAND_BLACK}, {179}},
        {"its film beside others", "red", CS_BLACK, {BAND_BLACK}, {0}, film},
        {"the film of magenta", "red", CS_SEPARATIONS, {BAND_MAGENTA}, {252}, film},
        {"of a spot colour", "red", CS_SEPARATIONS, {BAND_UNKNOWN}, {0}, film},
        {"its negative", "red", CS_SEPARATIONS, {BAND_UNKNOWN}, {255}, negative_film},
        {"black text in colours", "black", CS_SEPARATIONS, {BAND_MAGENTA}, {0}, film},
        {"black text", "black", CS_BLACK, {BAND_BLACK}, {255}, film},
    };
    for (const auto& c : cases) {
        std::vector<CMYKCOLOUR> planes;
        for (const BANDTYPE band : c.planes) planes.push_back({.band_type = band});
        // Decides what an empty plane holds before the logo is painted: 255 for light, 0 for ink.
        const bool is_light = c.page == CS_RGB_SEPARATIONS || c.page == CS_RGB || c.page == CS_LAB;
        const auto line = scanlinebufAlloc(
            {.width = 1, .channels = unsigned(planes.size()), .fill = is_light ? 255u : 0u, .colourspace = c.page});
        const auto logo = LOGOPICTURE::load({.path = folder.path + "/" + c.logo + ".png", .width = 1, .height = 1},
                                            pagesetup, "lib/icc/displaylist.icc", *line, planes, 1, 1, c.look);
        ASSERT_TRUE(logo) << c.what;
        ASSERT_EQ(logo->choose({.width = 1, .height = 1}), 0);
        ASSERT_EQ(logo->paint(*line, 0), 0);
        // The colours pass through profiles, so a difference of 3 is allowed.
        for (unsigned plane = 0; plane < planes.size(); ++plane)
            EXPECT_NEAR(*line->plane(plane), c.printed[plane], 3) << c.what << ", plane " << plane;
    }
}
