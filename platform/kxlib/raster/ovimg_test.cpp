/*
 * Tests imaged pages mostly through the public functions: a generated picture is written to a
 * file, read back and compared byte by byte. Further tests cover crops, copied planes, smaller
 * levels and reading while a writer is still at work. The last ones feed in wrong or damaged
 * directories, kill a writer and limit the file size. picture(), write() and read() serve most
 * tests, and halved() computes smaller levels on its own as a reference.
 */
#include "kxlib/raster/ovimg.h"

#include "kxlib/raster/ovimg_format.h"
#include "tests/support/sanitizer.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <sys/resource.h>
#include <unistd.h>
#include <vector>
#include <zlib.h>

namespace {

using BYTES = std::vector<std::uint8_t>;

// Each test has a folder that is removed with all its files afterwards. The process number in its
// name keeps test processes that run at the same time apart.
class Ovimg : public testing::Test {
protected:
    Ovimg() { std::filesystem::create_directory(folder); }
    ~Ovimg() override { std::filesystem::remove_all(folder); }
    std::string path(const char* name) const { return folder / name; }
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("ovimg_test." + std::to_string(::getpid()));
};

// Noise on the left, a ramp, blank lines at the top and a blank last plane.
std::unique_ptr<SCANLINEBUF> picture(const OVIMGHEADER& header)
{
    SCANLINEBUF format = OVIMG_Format(header);
    format.lines = header.height;
    auto all = scanlinebufAlloc(format);
    // The width is the seed, so the same header always gives the same picture. The test with the
    // killed writer needs this, because two processes make the picture separately.
    std::mt19937 random(header.width);
    // A page of fewer than four lines has no blank ones, as height / 4 is 0.
    for (unsigned y = header.height / 4; y < header.height; ++y) {
        const SCANLINEBUF line = all->line(y);
        const std::size_t plane = line.bytes_per_plane_line();
        // `x` runs through all planes but the last. The left third of each is noise, which hardly
        // packs; the rest rises by one every five bytes, which packs well.
        for (std::size_t x = 0; x < plane * (line.channels - 1); ++x)
            line.pixels[x] = static_cast<std::uint8_t>(x % plane < plane / 3 ? random() : x / 5 + y);
        // The reader returns spare bits as 0, and whole bytes are compared, so they must be 0 here
        // too. At width 9001 one pixel is left over and the mask is 0x80.
        if (line.bits == 1 && line.width % 8)
            for (unsigned channel = 0; channel + 1 < line.channels; ++channel)
                line.plane(channel)[plane - 1] &= static_cast<std::uint8_t>(0xFF00 >> (line.width % 8));
    }
    return all;
}

// Seven lines at a time don't fit evenly into rows of tiles, so blocks also cross their borders.
// The last block is cut: 150 lines are 21 blocks of 7 and one of 3.
void write(const std::string& path, const OVIMGHEADER& header, const SCANLINEBUF& all, unsigned step = 7)
{
    auto image = OVIMG_Create(path, header);
    ASSERT_TRUE(image);
    for (unsigned y = 0; y < header.height; y += step) {
        SCANLINEBUF block = all.line(y);
        block.lines = std::min(step, header.height - y);
        ASSERT_EQ(OVIMG_WriteScanlineSB(*image, block, y), 0);
    }
    ASSERT_EQ(OVIMG_Close(std::move(image)), 0);
}

// All lines of the file, which must have that size.
BYTES read(const std::string& path, unsigned step = 1)
{
    // A file that cannot be opened gives no bytes, which then differ from any expected picture.
    auto image = OVIMG_Open(path);
    if (!image) return {};
    SCANLINEBUF format = OVIMG_Format(OVIMG_Header(*image));
    format.lines = OVIMG_Header(*image).height;
    const auto all = scanlinebufAlloc(format);
    // Lines that the reader reports as read but leaves untouched keep this pattern and can't pass
    // for blank ones.
    std::memset(all->pixels, 0xA5, all->bytes_per_line() * all->lines);
    for (unsigned y = 0; y < all->lines; y += step) {
        SCANLINEBUF block = all->line(y);
        block.lines = std::min(step, all->lines - y);
        EXPECT_EQ(OVIMG_ReadScanlineSB(*image, block, y), 0);
    }
    return {all->pixels, all->pixels + all->bytes_per_line() * all->lines};
}
BYTES bytes(const SCANLINEBUF& all) { return {all.pixels, all.pixels + all.bytes_per_line() * all.lines}; }

// Computes the next smaller level plainly, pixel by pixel, as the reference for what the library
// stores.
std::unique_ptr<SCANLINEBUF> halved(const SCANLINEBUF& all)
{
    SCANLINEBUF format = all;
    // Odd sizes round up: 1025 by 301 becomes 513 by 151.
    format.width = (all.width + 1) / 2;
    format.lines = (all.lines + 1) / 2;
    auto half = scanlinebufAlloc(format);
    const unsigned size = all.bytes_per_sample();
    for (unsigned y = 0; y < half->lines; ++y)
        for (unsigned plane = 0; plane < all.channels; ++plane)
            for (unsigned x = 0; x < half->width; ++x) {
                // Half the divisor, so that the mean is rounded to the nearest: 1, 1, 2, 2 give (6
                // + 2) / 4 = 2.
                unsigned sum = 2;
                for (unsigned i = 0; i < 4; ++i) {
                    // `i / 2` picks the line and `i % 2` the column. At an odd edge the last line
                    // or column stands in for the one that does not exist.
                    const std::uint8_t* const at = all.line(std::min(2 * y + i / 2, all.lines - 1)).plane(plane) +
                                                   size * std::min(2 * x + i % 2, all.width - 1);
                    sum += size == 2 ? at[0] | at[1] << 8 : at[0];
                }
                sum /= 4;
                // Copies the low one or two bytes of the sum, which come first on a little-endian
                // machine.
                std::memcpy(half->line(y).plane(plane) + size * x, &sum, size);
            }
    return half;
}

// Pages of different depth, compression, size and kind that several tests run through; `what`
// names the page in a failure. Each needs at least three planes, because plane 2 is copied out,
// and its last one must be blank.
const struct {
    const char* what;
    OVIMGHEADER header;
} pages[] = {
    {"CMYK", {.width = 2500, .height = 150, .image_type = OVIMG_TYPE_CMYK, .tiled = true}},
    {"quick RGB with alpha",
     {.width = 1031,
      .height = 65,
      .compression = OVIMG_COMPRESS_QUICK,
      .image_type = OVIMG_TYPE_RGB,
      .alpha_flags = 0x80,
      .tiled = true}},
    {"16 bits, not tiled", {.width = 700, .height = 33, .image_type = OVIMG_TYPE_CMYK, .bits = 16}},
    {"screened",
     {.width = 9001,
      .height = 70,
      .image_type = OVIMG_TYPE_SEPARATIONS,
      .bits = 1,
      .plate_bits = {2, 1},
      .plate_levels = {3, 2},
      .tiled = true}},
    {"very wide", {.width = 50'000, .height = 40, .image_type = OVIMG_TYPE_RGB, .tiled = true}},
    {"small", {.width = 3, .height = 1, .image_type = OVIMG_TYPE_RGB, .tiled = true}},
};

}  // namespace

TEST_F(Ovimg, linesComeBack)
{
    for (const auto& page : pages) {
        const auto all = picture(page.header);
        write(path("a"), page.header, *all);
        EXPECT_EQ(read(path("a")), bytes(*all)) << page.what;
        // Blocks of 40 lines give the same bytes as single lines, also where the last block is
        // shorter.
        EXPECT_EQ(read(path("a"), 40), bytes(*all)) << page.what << ", in blocks";

        auto image = OVIMG_Open(path("a"));
        ASSERT_TRUE(image) << page.what;
        SCANLINEBUF line = *scanlinebufAlloc(all->line(0));
        for (unsigned y = all->lines; y-- > 0;) {  // upwards
            ASSERT_EQ(OVIMG_ReadScanline(*image, line.pixels, y), 0);
            ASSERT_EQ(std::memcmp(line.pixels, all->line(y).pixels, all->bytes_per_line()), 0)
                << page.what << ", line " << y;
        }
        EXPECT_TRUE(OVIMG_PlaneIsBlank(*image, all->channels - 1, all->lines - 1)) << page.what;
        EXPECT_EQ(OVIMG_PlaneIsBlank(*image, 0, all->lines - 1), false) << page.what;
    }
}

TEST_F(Ovimg, headerComesBack)
{
    // Fractions such as 359.5 and 55.5 would show a number that was rounded, and the umlauts a
    // text that was changed on its way.
    OVIMGHEADER header{
        .width = 5,
        .height = 4,
        .compression = OVIMG_COMPRESS_PREVIEW,
        .image_type = OVIMG_TYPE_SEPARATIONS,
        .x_resolution = 720,
        .y_resolution = 359.5,
        .software = "Test",
        .document_name = "Plakat äöü",
        .colours = {{.name = "Cyan", .channel = SEP_CYAN, .L = 55.5}, {.name = "Gold", .ncolour = {1, 2}}},
        .colour_count = 2,
        .icc_profile = KXSHAREDBYTES(std::vector<unsigned char>{1, 2, 3}),
        .intent = 2,
        .publication = "Times",
        .section = "A",
        .page_number = 7,
        .input_flag = 1,
        .alpha_flags = 0x180,
        .tiled = true};
    write(path("a"), header, *picture(header));
    const auto image = OVIMG_Open(path("a"));
    ASSERT_TRUE(image);
    const OVIMGHEADER& back = OVIMG_Header(*image);
    EXPECT_EQ(back.width, 5U);
    EXPECT_EQ(back.height, 4U);
    EXPECT_EQ(back.compression, OVIMG_COMPRESS_PREVIEW);
    EXPECT_EQ(back.image_type, header.image_type);
    EXPECT_EQ(back.x_resolution, 720);
    EXPECT_EQ(back.y_resolution, 359.5);
    EXPECT_EQ(back.software, header.software);
    EXPECT_EQ(back.document_name, header.document_name);
    EXPECT_EQ(back.colours, header.colours);
    EXPECT_EQ(back.colour_count, 2U);
    EXPECT_EQ(back.icc_profile, header.icc_profile);
    EXPECT_EQ(back.intent, 2);
    // Joined, so that one comparison covers both texts.
    EXPECT_EQ(back.publication + back.section, "TimesA");
    EXPECT_EQ(back.page_number, 7U);
    EXPECT_EQ(back.input_flag, 1U);
    EXPECT_EQ(back.alpha_flags, 0x180U);
    EXPECT_TRUE(back.tiled);
    // Two colours, and one more plane from alpha_flags.
    EXPECT_EQ(OVIMG_Planes(back), 3U);
}

TEST_F(Ovimg, cropsAndPlanesAreTheSameLines)
{
    for (const auto& page : pages) {
        const auto all = picture(page.header);
        write(path("a"), page.header, *all);
        std::string from = path("a");
        // The first crop reaches to the right and bottom edges of the page; the second lies inside
        // the first.
        const struct {
            unsigned x, y, width, height;
        } crops[] = {{page.header.width / 3, page.header.height / 2, page.header.width - page.header.width / 3,
                      page.header.height - page.header.height / 2},
                     {5, 3, page.header.width / 4, 20}};
        // Each crop's start counts from the file it is taken from. Their sum is the place in the
        // original picture.
        unsigned left = 0, top = 0;  // of a crop of a crop
        for (const auto& crop : crops) {
            // The page of a single line has no room for these crops.
            if (page.header.height < 30) continue;
            const std::string to = from + "x";
            // At 33 lines the first crop starts at 16 and has 17. The second starts 3 further
            // down, so 33 - 16 - 3 = 14 are left instead of 20.
            const unsigned height = std::min(crop.height, page.header.height - top - crop.y);
            ASSERT_EQ(OVIMG_CropFileToFile(from, to, crop.x, crop.y, crop.width, height), 0);
            left += crop.x;
            top += crop.y;
            const BYTES lines = read(to);
            // Borrows the picture's format with the crop's size, so that line() and plane() find
            // their way in the bytes read.
            SCANLINEBUF part = *all;
            part.width = crop.width;
            part.lines = height;
            part.pixels = const_cast<std::uint8_t*>(lines.data());
            ASSERT_EQ(lines.size(), part.bytes_per_line() * height) << page.what;
            for (unsigned y = 0; y < height; ++y)
                for (unsigned channel = 0; channel < all->channels; ++channel)
                    for (unsigned x = 0; x < crop.width; ++x) {
                        const std::uint8_t *a = part.line(y).plane(channel), *b = all->line(top + y).plane(channel);
                        const unsigned bits = all->bits, bx = left + x;
                        // Moves the pixel's bit to the top on both sides before comparing. The
                        // screened page is first cropped at 3000, a whole byte, and then at 3005,
                        // where pixel 0 of the crop is bit 5 of a source byte.
                        const bool same = bits == 1 ? (a[x / 8] << x % 8 & 0x80) == (b[bx / 8] << bx % 8 & 0x80)
                                                    : std::memcmp(a + x * bits / 8, b + bx * bits / 8, bits / 8) == 0;
                        ASSERT_TRUE(same) << page.what << ", pixel " << x << ", " << y;
                    }
            from = to;
        }

        // The new file has two planes. What described the source's alpha and plates no longer fits
        // and is cleared.
        OVIMGHEADER two = page.header;
        two.alpha_flags = 0;
        two.plate_bits = {};
        two.colour_count = 2;
        // The order counts: plane 2 of the source becomes the first plane, plane 0 the second.
        ASSERT_EQ(OVIMG_CopyPlanes(path("a"), path("b"), {2, 0}, two), 0);
        const BYTES lines = read(path("b"));
        const std::size_t plane = all->bytes_per_plane_line();
        for (unsigned y = 0; y < all->lines; ++y) {
            // A line of the copy is two planes long, so line y begins at 2 * y * plane and its
            // second plane one plane later.
            ASSERT_EQ(std::memcmp(lines.data() + 2 * y * plane, all->line(y).plane(2), plane), 0) << page.what;
            ASSERT_EQ(std::memcmp(lines.data() + (2 * y + 1) * plane, all->line(y).plane(0), plane), 0) << page.what;
        }
    }
}

TEST_F(Ovimg, levelsHalveThePage)
{
    // With resolutions equal to the size in pixels, each level must report its own width and
    // height as its resolution.
    const OVIMGHEADER header{.width = 1025,
                             .height = 301,
                             .image_type = OVIMG_TYPE_RGB,
                             .x_resolution = 1025,
                             .y_resolution = 301,
                             .tiled = true};
    const auto all = picture(header);
    write(path("a"), header, *all);
    ASSERT_EQ(OVIMG_GenerateMipmapsForFile(path("a")), 0);
    // Files only grow, so levels made a second time would show in the size.
    const auto size = std::filesystem::file_size(path("a"));
    ASSERT_EQ(OVIMG_GenerateMipmapsForFile(path("a")), 0);
    EXPECT_EQ(std::filesystem::file_size(path("a")), size) << "made once only";
    EXPECT_EQ(read(path("a")), bytes(*all));

    // A wish beyond the page gives the page itself. 300 gives 513, since the next level has only
    // 257, and 1 gives the smallest: 1025, 513, 257, 129 wide and 301, 151, 76, 38 high.
    const struct {
        unsigned asked, width, height;
    } cases[] = {{2000, 1025, 301}, {513, 513, 151}, {300, 513, 151}, {1, 129, 38}};
    for (const auto& c : cases) {
        const auto image = OVIMG_Open(path("a"), c.asked);
        ASSERT_TRUE(image);
        EXPECT_EQ(OVIMG_Header(*image).width, c.width);
        EXPECT_EQ(OVIMG_Header(*image).height, c.height);
        EXPECT_EQ(OVIMG_Header(*image).x_resolution, c.width);
        EXPECT_EQ(OVIMG_Header(*image).y_resolution, c.height);
    }
    const auto half = OVIMG_Open(path("a"), 513);
    BYTES line(3 * 513);
    ASSERT_EQ(OVIMG_ReadScanline(*half, line.data(), 150), 0);
    const std::uint8_t* last = all->line(300).pixels;
    EXPECT_EQ(line[20], (last[40] + last[41] + 1) / 2) << "the odd last line stands for itself";
    // In the corner the same pixel counts four times, and its value must come out unchanged.
    EXPECT_EQ(line[512], last[1024]);
    ASSERT_EQ(OVIMG_ReadScanline(*half, line.data(), 100), 0);
    const std::uint8_t *above = all->line(200).pixels, *below = all->line(201).pixels;
    EXPECT_EQ(line[400], (above[800] + above[801] + below[800] + below[801] + 2) / 4);
}

TEST_F(Ovimg, everyLevelIsTheMeanOfTheOneBefore)
{
    // Mostly odd sizes, so that edges are repeated on many levels, with one very wide page and one
    // of a single column.
    const OVIMGHEADER headers[] = {{.width = 4301, .height = 1103, .image_type = OVIMG_TYPE_RGB, .tiled = true},
                                   {.width = 1100,
                                    .height = 513,
                                    .compression = OVIMG_COMPRESS_QUICK,
                                    .image_type = OVIMG_TYPE_CMYK,
                                    .bits = 16,
                                    .tiled = true},
                                   {.width = 45'001, .height = 69, .image_type = OVIMG_TYPE_RGB, .tiled = true},
                                   {.width = 1, .height = 700, .image_type = OVIMG_TYPE_RGB},
                                   {.width = 2051, .height = 49, .image_type = OVIMG_TYPE_RGB}};
    for (OVIMGHEADER header : headers)
        for (const bool on_the_way : {true, false}) {
            header.mipmaps = on_the_way;
            auto larger = picture(header);
            auto writer = OVIMG_Create(path("a"), header);
            for (unsigned y = 0; y < header.height; ++y) {
                ASSERT_EQ(OVIMG_WriteScanline(*writer, larger->line(y).pixels, y), 0);
                if (y % 300 == 40) {
                    ASSERT_EQ(OVIMG_Flush(*writer), 0);
                }
            }
            ASSERT_EQ(OVIMG_Close(std::move(writer)), 0);
            if (!on_the_way) {
                ASSERT_EQ(OVIMG_GenerateMipmapsForFile(path("a")), 0);
            }
            ASSERT_EQ(read(path("a")), bytes(*larger));

            // Follows the levels until neither side exceeds 256: 4301 goes through 2151, 1076, 538
            // and 269 to 135. Each is compared with the half of the reference before it, so
            // rounding adds up in the same way.
            while (std::max(larger->width, larger->lines) > 256) {
                larger = halved(*larger);
                const auto image = OVIMG_Open(path("a"), larger->width);
                if (header.width == 1 && larger->lines > 256) continue;  // all are as wide: the last one is opened
                ASSERT_EQ(OVIMG_Header(*image).height, larger->lines);
                const auto found = scanlinebufAlloc(*larger);
                ASSERT_EQ(OVIMG_ReadScanlineSB(*image, *found, 0), 0);
                // Compared outside the macro, so that a failure doesn't print both pictures.
                ASSERT_TRUE(bytes(*found) == bytes(*larger))
                    << larger->width << " of " << header.width << (on_the_way ? ", on the way" : ", afterwards");
            }
        }
}

TEST_F(Ovimg, manyLargePagesAtOnceTakeLittleMemory)
{
    // The second number of statm counts resident pages of memory; the shift by 20 turns bytes into
    // megabytes.
    const auto megabytes = [] {
        long all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * ::sysconf(_SC_PAGESIZE) >> 20;
    };
    constexpr unsigned amount = 16;
    // 100,000 by 130 in three planes are 39 million bytes, and 16 such pages about 600 MB, so
    // holding them whole would go far beyond the limit below.
    const OVIMGHEADER header{
        .width = 100'000, .height = 130, .image_type = OVIMG_TYPE_RGB, .tiled = true, .mipmaps = true};
    const auto found = scanlinebufAlloc(OVIMG_Format(header));
    const std::size_t size = found->bytes_per_line();
    // All lines share one buffer, each starting a byte after the one before. The last starts at 16
    // * 130 - 1, so the added 2080 bytes are enough.
    BYTES noise(size + amount * header.height);
    std::generate(noise.begin(), noise.end(), std::minstd_rand());
    const auto line = [&](unsigned page, unsigned y) { return &noise[page * header.height + y]; };

    // Taken after the noise was made, so that the buffer does not count.
    const long before = megabytes();
    long most = 0;
    std::vector<std::unique_ptr<OVIMG>> pages;
    for (unsigned page = 0; page < amount; ++page)
        pages.push_back(OVIMG_Create(path("page") + std::to_string(page), header));
    // Line by line across all pages, so that every writer is busy and holds its rows at the same
    // time.
    for (unsigned y = 0; y < header.height; ++y) {
        for (unsigned page = 0; page < amount; ++page)
            ASSERT_EQ(OVIMG_WriteScanline(*pages[page], line(page, y), y), 0);
        most = std::max(most, megabytes());
    }
    for (auto& page : pages) ASSERT_EQ(OVIMG_Close(std::move(page)), 0);

    for (unsigned page = 0; page < amount; ++page) pages[page] = OVIMG_Open(path("page") + std::to_string(page));
    // The same in turn for 16 readers, which share the budget as well.
    for (unsigned y = 0; y < header.height; ++y) {
        for (unsigned page = 0; page < amount; ++page) {
            ASSERT_EQ(OVIMG_ReadScanlineSB(*pages[page], *found, y), 0);
            ASSERT_EQ(std::memcmp(found->pixels, line(page, y), size), 0) << page << ", " << y;
        }
        most = std::max(most, megabytes());
    }
    std::printf("%ld MB\n", most - before);
    // A sanitizer needs much memory of its own, so the limit would mean nothing.
    if (!has_sanitizer) {
        EXPECT_LT(most - before, 300);
    }
}

TEST_F(Ovimg, blankPaperCostsItsDirectoryAndTrimmingTheTilesThatStay)
{
    const OVIMGHEADER header{.width = 4096, .height = 640, .image_type = OVIMG_TYPE_RGB, .tiled = true};
    SCANLINEBUF format = OVIMG_Format(header);
    format.lines = header.height;
    const auto page = scanlinebufAlloc(format);
    write(path("a"), header, *page);
    // 16 bytes for each tile: 3 planes, 4 columns of 1024 pixels and 10 rows of 64 lines make
    // 1920, and 200 are allowed for the rest. Two directories fit under the limit, but no tile
    // data would.
    const std::uintmax_t directory = 16 * 3 * 4 * 10 + 200;
    EXPECT_LT(std::filesystem::file_size(path("a")), 2 * directory);  // the first one tells of no lines

    // Noise can't be packed, so the size of the file tells how many tiles are in it.
    std::mt19937 random(1);
    std::generate_n(page->pixels, page->bytes_per_line() * page->lines,
                    [&] { return static_cast<std::uint8_t>(random()); });
    write(path("a"), header, *page);
    ASSERT_EQ(OVIMG_CropFileToFile(path("a"), path("b"), 1030, 70, 10, 10), 0);
    EXPECT_NEAR(static_cast<double>(std::filesystem::file_size(path("b"))), 3 * 1024 * 64, 300)
        << "one whole tile of each plane";
}

TEST_F(Ovimg, readersSeeWhatWasFlushed)
{
    OVIMGHEADER header{.width = 1500,
                       .height = 200,
                       .image_type = OVIMG_TYPE_RGB,
                       .alpha_flags = 0x80,
                       .tiled = true,
                       .mipmaps = true};
    const auto all = picture(header);
    auto writer = OVIMG_Create(path("a"), header);
    ASSERT_TRUE(writer);
    auto reader = OVIMG_Open(path("a"), 100);  // it stays with the level that it found
    ASSERT_TRUE(reader);
    const auto line = scanlinebufAlloc(all->line(0));
    const BYTES empty = bytes(*line);
    // A fresh line stands for "empty". The picture's top 50 lines are blank too, so only lines
    // from 50 on can tell "whole" from "empty".
    const auto seen = [&](unsigned y) {
        EXPECT_EQ(OVIMG_ReadScanlineSB(*reader, *line, y), 0);
        return bytes(*line) == empty ? "empty" : bytes(*line) == bytes(all->line(y)) ? "whole" : "wrong";
    };
    SCANLINEBUF block = *all;
    block.lines = 100;
    ASSERT_EQ(OVIMG_WriteScanlineSB(*writer, block, 0), 0);
    // The lines are written but no directory tells of them yet.
    EXPECT_STREQ(seen(99), "empty");
    ASSERT_EQ(OVIMG_Flush(*writer), 0);
    // The same reader finds the new directory when it is asked for a line that it does not have.
    EXPECT_STREQ(seen(99), "whole");
    EXPECT_STREQ(seen(60), "whole");
    EXPECT_STREQ(seen(100), "empty");
    block = all->line(100);
    block.lines = 100;
    // 100 lines are there, so the next must be 100. The refusal must not spoil the writer: the
    // same block is accepted at its right place below.
    EXPECT_LT(OVIMG_WriteScanlineSB(*writer, block, 99), 0) << "out of order";
    ASSERT_EQ(OVIMG_WriteScanlineSB(*writer, block, 100), 0);
    ASSERT_EQ(OVIMG_Close(std::move(writer)), 0);
    // The reader has already unpacked rows from the earlier directory and must not answer from
    // those now.
    EXPECT_STREQ(seen(100), "whole");
    EXPECT_STREQ(seen(199), "whole");
    EXPECT_EQ(read(path("a")), bytes(*all));

    writer = OVIMG_Create(path("b"), header);  // this one goes away before its end
    ASSERT_EQ(OVIMG_WriteScanlineSB(*writer, *all, 0), 0);
    // All lines were handed over, but without OVIMG_Close the file does not count as finished.
    // Cropping it must fail and leave no target behind.
    writer.reset();
    EXPECT_LT(OVIMG_CropFileToFile(path("b"), path("c"), 0, 0, 10, 10), 0);
    EXPECT_FALSE(std::filesystem::exists(path("c")));
}

TEST_F(Ovimg, refusesFilesBeyondItsLimits)
{
    const OVIMGHEADER header{.width = 2000, .height = 100, .image_type = OVIMG_TYPE_CMYK, .tiled = true};
    // Each change breaks one rule in a directory that is otherwise sound. The first case changes
    // nothing, has an empty name and is the only one that must open.
    const struct {
        const char* what;
        void (*change)(OVIMGDIRECTORY&);
    } cases[] = {
        {"", [](OVIMGDIRECTORY&) {}},
        {"too wide", [](OVIMGDIRECTORY& d) { d.header.width = d.levels[0].width = (1 << 20) + 1; }},
        {"more lines than tiles", [](OVIMGDIRECTORY& d) { d.header.height = d.levels[0].height = 1 << 24; }},
        {"too many planes", [](OVIMGDIRECTORY& d) { d.header.colour_count = 0xFFFFFFFF; }},
        {"12 bits", [](OVIMGDIRECTORY& d) { d.header.bits = 12; }},
        {"a long text", [](OVIMGDIRECTORY& d) { d.header.software.assign(70'000, 'x'); }},
        {"tiles without a width", [](OVIMGDIRECTORY& d) { d.levels[0].tile_width = 0; }},
        {"a row of tiles of 2 GiB",
         [](OVIMGDIRECTORY& d) {
             // A tile has 2^20 * 2 * 256 bytes, which is 512 MiB, and four planes make 2 GiB even
             // for a single column.
             d.header.bits = 16;
             d.levels[0].tile_width = 1 << 20;
             d.levels[0].tile_height = 256;
         }},
        {"strips far wider than the page",
         [](OVIMGDIRECTORY& d) {
             d.levels[0].tile_width = 1 << 20;
             d.levels[0].tile_height = 16;
         }},
        {"a start outside the first tile", [](OVIMGDIRECTORY& d) { d.levels[0].first_x = 1024; }},
        {"a tile outside the file",
         [](OVIMGDIRECTORY& d) {
             // Place and length together wrap around to 94, so a check that only compares their
             // sum with the file's size would let this tile through.
             d.levels[0].tiles[0] = {~0ULL - 5, 100, OVIMGTILE::PACKED};
         }},
        {"a plain tile of another size",
         [](OVIMGDIRECTORY& d) {
             // Plain data always has the full size of a tile; 10 bytes would leave the rest unset.
             d.levels[0].tiles[0] = {0, 10, OVIMGTILE::RAW};
         }},
        {"a level that is no half", [](OVIMGDIRECTORY& d) { d.levels.push_back(d.levels[0]); }},
    };
    for (const auto& c : cases) {
        OVIMGDIRECTORY directory{header, {}, {*ovimgLevel(header.width, header.height, header)}};
        // Marks all lines as present. The level that one case adds is a copy of this one, so it is
        // not left out for lacking lines.
        directory.levels[0].lines = header.height;
        c.change(directory);
        // Written through the file class itself, so the checksums are right and only the check of
        // the contents can refuse the file.
        ASSERT_EQ(OVIMGFILE(path("a"), OVIMGFILE::CREATE).writeDirectory(directory, true), 0);
        EXPECT_EQ(OVIMG_Open(path("a")) != nullptr, !*c.what) << c.what;
    }
}

// Damaged files are refused or read with an error, but never harm the process: run it under the address sanitizer.
TEST_F(Ovimg, damagedFiles)
{
    // A fixed seed, so that a failing round comes back in the next run.
    std::mt19937 random(5);
    for (const auto& page : pages) {
        OVIMGHEADER header = page.header;
        header.colours = {{.name = "Cyan", .ncolour = {1, 2, 3}}, {.name = "Gold"}};
        header.document_name = "Poster";
        write(path("a"), header, *picture(header));
        // Puts smaller levels into the directory where the page has any, so that their entries get
        // damaged too.
        ASSERT_EQ(OVIMG_GenerateMipmapsForFile(path("a")), 0);
        BYTES whole(std::filesystem::file_size(path("a")));
        std::ifstream(path("a"), std::ios::binary)
            .read(reinterpret_cast<char*>(whole.data()), static_cast<std::streamsize>(whole.size()));
        std::uint64_t place = 0;
        std::uint32_t length = 0;
        // The place follows 8 bytes of mark, two u16 and one u32, so it is at 16; the length is
        // behind it at 24.
        std::memcpy(&place, &whole[16], 8);
        std::memcpy(&length, &whole[24], 4);

        for (int round = 0; round < 150; ++round) {
            BYTES file = whole;
            for (unsigned changes = 1 + random() % 4; changes; --changes) {
                // Three of four changes hit the directory, where a wrong number does most; the
                // others fall anywhere in the file.
                std::size_t at = random() % 4 ? place + random() % length : random() % file.size();
                // One in eight goes to bytes 8 to 31 instead: version, size, state, place, length
                // and checksum.
                if (random() % 8 == 0) at = 8 + random() % 24;
                // A third of the new values are 0 or 255, the extremes that limits are likely to
                // meet.
                file[at] = static_cast<std::uint8_t>(random() % 3 ? random() : random() % 2 * 255);
            }
            // Some files are cut short, down to nothing at all.
            if (random() % 8 == 0) file.resize(random() % file.size());
            // With wrong checksums nearly every file would be refused at once. Four of five rounds
            // put them right, so that the damage reaches the checks behind them.
            if (round % 5 && place + length <= file.size()) {  // with checksums that are right
                const auto put = [&](std::size_t at, uLong crc) { std::memcpy(&file[at], &crc, 4); };
                // The directory's checksum comes first, because it is among the 60 bytes that the
                // second one covers.
                put(28, crc32(0, &file[place], length));
                put(60, crc32(0, file.data(), 60));
            }
            std::ofstream(path("b"), std::ios::binary)
                .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
            // 0 opens the page itself, 300 a smaller level if there is a wide enough one.
            for (const unsigned width : {0, 300}) {
                const auto image = OVIMG_Open(path("b"), width);
                if (!image) continue;
                const OVIMGHEADER& found = OVIMG_Header(*image);
                const auto line = scanlinebufAlloc(OVIMG_Format(found));
                // The steps vary, 0, 1, 3, 7, 8, 10, 14, so that rows are read both in turn and
                // with gaps. What the calls return does not matter here, only that they return.
                for (unsigned y = 0; y < found.height && y < 200; y += 1 + y % 7) {
                    OVIMG_ReadScanlineSB(*image, *line, y);
                    OVIMG_PlaneIsBlank(*image, 0, y);
                }
            }
            // A crop may take over damaged tiles or fields, so its result is opened as well.
            if (OVIMG_CropFileToFile(path("b"), path("c"), 2, 0, 1, 1) == 0) OVIMG_Open(path("c"));
        }
    }
}

TEST_F(Ovimg, aKilledWriterLeavesWhatItFlushed)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // runs the test anew in a process of its own
    ::setenv("KX_TEST_KILLED", path("killed").c_str(), 0);
    // The first process sets the variable and the new one inherits it. As an existing value is not
    // replaced, both use the file in the first one's folder.
    const std::string killed = ::getenv("KX_TEST_KILLED");
    const OVIMGHEADER header{.width = 3000, .height = 500, .image_type = OVIMG_TYPE_CMYK, .tiled = true};
    const auto all = picture(header);
    EXPECT_EXIT(
        {
            std::filesystem::remove(folder);  // the new process's own
            auto writer = OVIMG_Create(killed, header);
            SCANLINEBUF block = *all;
            block.lines = 300;
            OVIMG_WriteScanlineSB(*writer, block, 0);
            OVIMG_Flush(*writer);
            block = all->line(300);
            block.lines = 150;
            OVIMG_WriteScanlineSB(*writer, block, 300);
            ::raise(SIGKILL);
        },
        testing::KilledBySignal(SIGKILL), "");
    // Only the 300 flushed lines may be there. The 150 written after them and the 50 never written
    // must read as empty, which is 0 on this page.
    BYTES expected = bytes(*all);
    std::fill(expected.begin() + static_cast<std::ptrdiff_t>(300 * all->bytes_per_line()), expected.end(),
              std::uint8_t{0});
    // Reads the file as the killed process left it, without a close.
    EXPECT_EQ(read(killed), expected);
    ::unsetenv("KX_TEST_KILLED");
}

TEST_F(Ovimg, aFullDiskFailsTheFile)
{
    // Every write to this device fails for lack of space, and creating a file already writes its
    // start.
    EXPECT_FALSE(OVIMG_Create("/dev/full", pages[0].header));

    const auto all = picture(pages[0].header);
    // Kept to be put back at the end, as the limit holds for the whole process and would hit later
    // tests.
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    // The noise alone is 113 lines of 833 bytes in three planes, about 282,000 bytes, so the page
    // can't fit. The hard limit stays, or the old one could not be restored.
    const rlimit little{100'000, before.rlim_max};  // bytes of a file; more is an error like that of a full disk
    // By default this signal ends the process; ignored, it leaves the write to fail with an error.
    const auto old = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &little);
    auto image = OVIMG_Create(path("a"), pages[0].header);
    // The result is not checked, as the error may show only when the tiles have been packed and
    // written.
    OVIMG_WriteScanlineSB(*image, *all, 0);
    EXPECT_LT(OVIMG_Flush(*image), 0);
    // The first error stays with the file, so closing reports it again after the flush did.
    EXPECT_LT(OVIMG_Close(std::move(image)), 0);
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, old);
}
