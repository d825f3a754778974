// Pictures of every kind as the server gets them.
#include "filters/images/testing/image_filter.h"
#include "filters/images/testing/made_pictures.h"

#include "kxlib/colour/lists.h"
#include "kxlib/log/step.h"
#include "tests/support/bombs.h"
#include "tests/support/jpeg.h"

#include <png.h>
#include <thread>
#include <tiffio.h>

// Each entry is written as a TIFF and drawn, and the drawn samples are compared with what sampleOf
// gives for the same place. An entry whose samples change on the way says in expected how: in the
// fax and the line art a stored 0 is white and has to come out as 255.
TEST_F(ImageFilter, readsEveryKindOfTiff)
{
    // A TIFF holds a* and b* as signed bytes, while the drawn line has its middle at 128. Flipping
    // the top bit turns one into the other: -10 is stored as 246 and comes out as 118. L*, sample
    // 0, stays as it is.
    const auto half = [](unsigned value, unsigned sample) { return sample ? value ^ 0x80 : value; };
    // The ink names are separated by zero bytes, so that string needs its length: 5 + 8 + 7 + 6 +
    // 7 = 33 with the last zero. The palette's colours are 16-bit numbers of which the upper byte
    // is expected: index 15 in sample 2 gives (32 + 15) * 1285 = 60395, and 60395 >> 8 = 235.
    const KIND kinds[] = {
        {"plain", PHOTOMETRIC_RGB, 3, 8},
        {"planes apart, deflated", PHOTOMETRIC_RGB, 3, 8, "w", COMPRESSION_ADOBE_DEFLATE, false, true},
        {"large form, other byte order, 16 bits, LZW", PHOTOMETRIC_RGB, 3, 16, "w8b", COMPRESSION_LZW},
        {.what = "CMYK in tiles",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 4,
         .bits = 8,
         .tiles = true,
         .colourspace = CS_CMYK},
        {.what = "planes of tiles",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 4,
         .bits = 16,
         .compression = COMPRESSION_PACKBITS,
         .tiles = true,
         .planes = true,
         .colourspace = CS_CMYK},
        {.what = "named inks",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 5,
         .bits = 8,
         .inks = std::string("Cyan\0Magenta\0Yellow\0Black\0Orange\0", 33),
         .colourspace = CS_SEPARATIONS},
        {.what = "line art",
         .photometric = PHOTOMETRIC_MINISWHITE,
         .samples = 1,
         .bits = 1,
         .compression = COMPRESSION_CCITTFAX4,
         .colourspace = CS_GREY,
         .expected = [](unsigned value, unsigned) { return value ? 0u : 255u; }},
        {.what = "a fax that names no colour model",
         .photometric = NO_PHOTOMETRIC,
         .samples = 1,
         .bits = 1,
         .compression = COMPRESSION_CCITTFAX3,
         .colourspace = CS_GREY,
         .expected = [](unsigned value, unsigned) { return value ? 0u : 255u; }},
        {.what = "palette",
         .photometric = PHOTOMETRIC_PALETTE,
         .samples = 1,
         .bits = 4,
         .expected = [](unsigned value, unsigned sample) { return (16 * sample + value) * 1285 >> 8; }},
        {.what = "L*a*b*",
         .photometric = PHOTOMETRIC_CIELAB,
         .samples = 3,
         .bits = 8,
         .colourspace = CS_LAB,
         .expected = half},
        {.what = "alpha",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 5,
         .bits = 8,
         .extra = EXTRASAMPLE_UNASSALPHA,
         .colourspace = CS_CMYK},
        {.what = "a sample without a meaning",
         .photometric = PHOTOMETRIC_RGB,
         .samples = 4,
         .bits = 8,
         .extra = EXTRASAMPLE_UNSPECIFIED},
        {.what = "one large strip",
         .photometric = PHOTOMETRIC_RGB,
         .samples = 3,
         .bits = 8,
         .width = 1500,
         .height = 1600},
    };
    for (const KIND& kind : kinds) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(tiffFile(kind), pages), 1) << kind.what;
        // These are ASSERTs because the lines below index pages[0]. They end the whole test at the
        // first kind that fails.
        ASSERT_EQ(pages.size(), 1u) << kind.what;
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]), kind.colourspace) << kind.what;
        ASSERT_EQ(pages[0].page.width, kind.width) << kind.what;
        ASSERT_EQ(pages[0].page.height, kind.height) << kind.what;
        const unsigned planes = pages[0].lines[0]->channels;
        // A palette's single index becomes three colours, and a sample without a meaning is left
        // out, so that 4 samples give 3 channels. Alpha and named inks stay: both of those kinds
        // keep their 5.
        EXPECT_EQ(planes,
                  kind.photometric == PHOTOMETRIC_PALETTE || kind.extra == EXTRASAMPLE_UNSPECIFIED ? 3 : kind.samples)
            << kind.what;
        unsigned wrong = 0;
        // Takes about 35 rows whatever the height is: every second one of 70, every 45th of 1600.
        // A kind of fewer than 35 rows would make the step 0 and the loop endless.
        for (unsigned y = 0; y < kind.height; y += kind.height / 35)
            for (unsigned x = 0; x < kind.width; ++x)
                for (unsigned plane = 0; plane < planes; ++plane) {
                    // A palette file stores one sample a pixel, the index, so that one is read for
                    // all three planes, and expected picks the colour by the plane.
                    const unsigned value = sampleOf(kind, x, y, kind.photometric == PHOTOMETRIC_PALETTE ? 0 : plane);
                    // Counted rather than expected one by one, so that a broken kind gives a
                    // single failure and not thousands.
                    wrong += pages[0].at(x, y).values[plane] != (kind.expected ? kind.expected(value, plane) : value);
                }
        EXPECT_EQ(wrong, 0u) << kind.what;
        if (!kind.inks.empty()) {
            // Orange is the fifth name, behind the four process inks. If the page lists fewer
            // colours, at() throws and the test fails.
            EXPECT_EQ(pages[0].page.colours.at(4).band_type, BAND_ORANGE);
        }
    }
}

TEST_F(ImageFilter, readsJpegAndPng)
{
    // The page has 72 dots an inch, so a JPEG of 64 pixels comes out 64 * 72 / density wide: 32 at
    // 144 dpi, 128 at 36. Densities of 1 and 2 count as none and leave 64. Where the notes say 72,
    // they win over a 71 in the head but not over a 144. Inverted inks give 255 - 155 = 100. In
    // the case with alpha, the last colour is 255 - (255 - 56) * 57 / 255 = 210.5, which rounds to
    // 211.
    const struct {
        const char* what;
        std::string file;
        SERVER_COLOURSPACE colourspace;
        unsigned width;
        PIXEL pixel;
    } cases[] = {
        {"grey at twice the page's resolution", jpegFile(1, JCS_GRAYSCALE, 144, 77), CS_GREY, 32, {{77}}},
        {"colours", jpegFile(3, JCS_RGB, 72, 200), CS_RGB, 64, {{200, 200, 200}}},
        {"inks, which are stored inverted", jpegFile(4, JCS_CMYK, 36, 155), CS_CMYK, 128, {{100, 100, 100, 100}}},
        {"a resolution that no camera notes", jpegFile(4, JCS_CMYK, 2, 155), CS_CMYK, 64, {{100, 100, 100, 100}}},
        {"1 dpi, from a program that knows none", jpegFile(3, JCS_RGB, 1, 200), CS_RGB, 64, {{200, 200, 200}}},
        {"72 dpi, cut off to 71", jpegFile(1, JCS_GRAYSCALE, 71, 77, 72), CS_GREY, 64, {{77}}},
        {"an old note", jpegFile(1, JCS_GRAYSCALE, 144, 77, 72), CS_GREY, 32, {{77}}},
        {"png", pngFile(PNG_COLOR_TYPE_RGB, 8, PNG_INTERLACE_NONE, 3), CS_RGB, 16, {{53, 54, 55}}},
        {"interlaced, with alpha",
         pngFile(PNG_COLOR_TYPE_RGB_ALPHA, 8, PNG_INTERLACE_ADAM7, 4),
         CS_RGB,
         16,
         {{210, 210, 211, 255}}},  // 54, 55, 56 at an opacity of 57, on white
        {"16 bits", pngFile(PNG_COLOR_TYPE_GRAY, 16, PNG_INTERLACE_NONE, 1), CS_GREY, 16, {{51 * 256 + 52}}},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]), c.colourspace) << c.what;
        EXPECT_EQ(pages[0].page.width, c.width) << c.what;
        EXPECT_EQ(pages[0].at(1, 5), c.pixel) << c.what;
        // Two thirds of a file must not pass for a finished picture. Which other result comes back
        // is left open.
        EXPECT_NE(draw(c.file.substr(0, c.file.size() * 2 / 3), pages), 1) << c.what << ", cut";
    }
}

// At 72 dpi a picture of 1134 pixels would be 400 mm wide. Where the filter doesn't go by that
// resolution, it fits the picture onto 200 mm, which are 200 / 25.4 * 72 = 567 pixels of the page,
// and logs a warning that names the new size.
TEST_F(ImageFilter, fitsPicturesThatNameNoSizeOntoCommonSheets)
{
    using namespace std::string_literals;
    // 72 dpi behind the maker's name
    const std::string camera = "Exif\0\0MM\0*\0\0\0\x08\0\2"
                               "\1\x0F\0\2\0\0\0\4Any\0"
                               "\1\x1A\0\5\0\0\0\1\0\0\0\x22\0\0\0\x48\0\0\0\1"s;
    // Byte 17 is the lower half of the first entry's tag: 6 bytes of "Exif", 8 of the head and 2
    // of the entry count lie before the tag, which begins at 16.
    const std::string unnamed = std::string(camera).replace(17, 1, "\x0E");  // a description in place of the maker
    // The length 0x2C = 44 counts its own two bytes and the 42 behind them. \3\xED is 1005, the
    // number of the block in which the JPEG reader looks for an editor's resolution.
    const std::string editor = "\xFF\xED\0\x2CPhotoshop 3.0\0"
                               "8BIM\3\xED\0\0\0\0\0\x10\0\x48\0\0\0\1\0\1\0\x48\0\0\0\1\0\1"s;
    const auto jpeg = [](unsigned density, const std::string& notes = {}) {
        return makeJpeg({.edge = 1134, .density = density, .exif = notes}, [](unsigned, unsigned) { return 99; });
    };
    // The picture is wider than it is high. The tags are set anew to 1600 x 800 pixels in one
    // strip. The 751 pixels expected below are 751 / 72 * 25.4 = 265 mm.
    const std::string lying = evenTiff(PHOTOMETRIC_MINISBLACK, 1, "c", [](TIFF* file) {
        TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 1600);
        for (const unsigned tag : {TIFFTAG_IMAGELENGTH, TIFFTAG_ROWSPERSTRIP}) TIFFSetField(file, tag, 800);
    });
    // A case with a size expects a warning that names it, and one without expects none. The last
    // two have the same picture and sheet and differ in the scale: 0.5 brings the warning and 0.97
    // doesn't, though both are drawn 567 pixels wide.
    const struct {
        const char* what;
        std::string file;
        unsigned width;  // at 72 dpi
        const char* size = "";
        KXQUEUE queue = QUEUE_IMAGE;
        double sheet_width = 0, scale = 1;
    } cases[] = {
        {"without a resolution", jpeg(0), 567, "200 x 200 mm"},
        {"72 dpi in notes alone", jpeg(0, unnamed), 567, "200 x 200 mm"},
        {"a camera's 72 dpi, repeated by a program", jpeg(72, camera), 567, "200 x 200 mm"},
        {"a lying TIFF", lying, 751, "265 x 132 mm"},
        {"drawn at 72 dpi", jpeg(72, unnamed), 1134},
        {"edited at 72 dpi", jpeg(72, camera).insert(20, editor), 1134},
        {"for a layout", jpeg(0), 1134, "", QUEUE_ASSET},
        {"scaled on a sheet", jpeg(0), 567, "200 x 200 mm", QUEUE_IMAGE, 8.27, 0.5},
        {"a little smaller", jpeg(0), 567, "", QUEUE_IMAGE, 8.27, 0.97},
    };
    unsigned number = 6000;
    for (const auto& c : cases) {
        // Each case logs under a job number of its own, so that the query below finds its warnings
        // and not those of the case before.
        const KXLOGJOB log(++number);
        // job and pagesetup belong to the fixture and outlive a turn of the loop, so each case
        // sets all that it varies, defaults included.
        job.queue = c.queue;
        job.media = MEDIASETUP{.cut_sheet_width = c.sheet_width};
        pagesetup.x_scale = pagesetup.y_scale = c.scale;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(pages[0].page.width, c.width) << c.what;
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text + '\n';
        // Fails both ways: on a warning that nobody expects and on silence where one is due.
        EXPECT_EQ(warnings.empty(), !*c.size) << c.what << ": " << warnings;
        EXPECT_NE(warnings.find(c.size), std::string::npos) << c.what << ": " << warnings;
    }
}

// An RGB picture for a CMYK printer brings the warning at intent 3. The last three cases each
// change one of these conditions, the intent, the picture's colours or the printer's, and that has
// to end it.
TEST_F(ImageFilter, saysWhichPicturesAreNotProofed)
{
    const KIND page{.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8};
    const struct {
        const char* what;
        std::string file;
        SERVER_COLOURSPACE printer;
        unsigned intent;
        bool says_so;
    } cases[] = {
        {"RGB", jpegFile(3, JCS_RGB, 72, 200), CS_CMYK, 3, true},
        {"two pages, once", tiffOfSeveral({page, page}), CS_CMYK, 3, true},
        {"for daily work", jpegFile(3, JCS_RGB, 72, 200), CS_CMYK, 1, false},
        {"CMYK, which is proofed", jpegFile(4, JCS_CMYK, 72, 155), CS_CMYK, 3, false},
        {"a printer that proofs no RGB at all", jpegFile(3, JCS_RGB, 72, 200), CS_RGB, 3, false},
    };
    unsigned number = 7000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        pagesetup.colourspace = c.printer;
        pagesetup.intent = c.intent;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        // The bool counts as 0 or 1, so two pages have to share one warning. A warning for each
        // page would give 2 and fail.
        EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number).size(), c.says_so) << c.what;
    }
}

TEST_F(ImageFilter, turnsPicturesAsTheirOrientationSays)
{
    // The places in the stored picture of 21 x 70 pixels, of the upright one's first pixel and of the next to it.
    const struct {
        // Orientations from 5 on swap the sides, so the upright picture is 70 wide and not 21.
        // With 6, the upright first row runs up the first stored column: it begins at (0, 69) and
        // goes on at (0, 68), while the row below begins at (1, 69).
        unsigned orientation, width, first[2], right[2], below[2];
    } cases[] = {
        {2, 21, {20, 0}, {19, 0}, {20, 1}}, {3, 21, {20, 69}, {19, 69}, {20, 68}},
        {4, 21, {0, 69}, {1, 69}, {0, 68}}, {5, 70, {0, 0}, {0, 1}, {1, 0}},
        {6, 70, {0, 69}, {0, 68}, {1, 69}}, {7, 70, {20, 69}, {20, 68}, {19, 69}},
        {8, 70, {20, 0}, {20, 1}, {19, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.orientation);
        // Odd orientations are stored with 8 bits and even ones with 16, so both depths get turned
        // without a second loop.
        const KIND kind{.photometric = PHOTOMETRIC_RGB,
                        .samples = 3,
                        .bits = c.orientation % 2 ? 8u : 16u,
                        .orientation = c.orientation};
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(tiffFile(kind), pages), 1);
        EXPECT_EQ(pages[0].page.width, c.width);
        // The first pixel alone doesn't settle the orientation, since 4 and 6 both begin at (0,
        // 69). The neighbours to the right and below tell a turned picture from a mirrored one.
        EXPECT_EQ(pages[0].at(0, 0).values[2], sampleOf(kind, c.first[0], c.first[1], 2));
        EXPECT_EQ(pages[0].at(1, 0).values[2], sampleOf(kind, c.right[0], c.right[1], 2));
        EXPECT_EQ(pages[0].at(0, 1).values[2], sampleOf(kind, c.below[0], c.below[1], 2));
    }

    // A photograph of 64 x 64 pixels that is stored at 72 x 144 dpi, with the orientation 6 in a camera's notes.
    std::string photo = jpegFile(3, JCS_RGB, 72, 0);
    // Bytes 16 and 17 of a JFIF file are its vertical density. The upper one is 0 already, so the
    // lower one is enough to make 144 of 72.
    photo[17] = char(144);
    // It goes behind the 2 bytes that begin a JPEG and the 18 of its JFIF segment. The string
    // contains zeros and needs its length: 2 bytes of marker and 0x1E = 30 of segment.
    photo.insert(20, std::string("\xFF\xE1\0\x1E"
                                 "Exif\0\0MM\0*\0\0\0\x08\0\1\1\x12\0\3\0\0\0\1\0\6\0\0",
                                 32));
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(photo, pages), 1);
    // As stored, 64 dots at 72 dpi by 64 at 144 dpi would cover 64 x 32 pixels of the page. The
    // quarter turn makes them 32 x 64, but only if the two resolutions change places along with
    // the sides.
    EXPECT_EQ(std::pair(pages[0].page.width, pages[0].page.height), std::pair(32u, 64u));

    std::vector<DRAWN> upright, turned;
    ASSERT_EQ(draw(pngFile(PNG_COLOR_TYPE_RGB, 8, PNG_INTERLACE_NONE, 3), upright), 1);
    ASSERT_EQ(draw(turnedPng(), turned), 1);
    // In a picture of 16 rows, a quarter turn clockwise takes (2, 0) to x = 15 - 0 and y = 2.
    EXPECT_EQ(turned[0].at(15, 2), upright[0].at(2, 0));
}

// Each picture is drawn alone and then with its mask. Pixels that the mask shows must be the same
// in both, and those it hides must have the opacity 0. A mask that can't be used leaves the page
// whole and brings a warning.
TEST_F(ImageFilter, showsOnlyWhatAMaskShows)
{
    const KIND rgb{.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8};
    const KIND palette{.photometric = PHOTOMETRIC_PALETTE, .samples = 1, .bits = 4};
    const KIND line_art{.photometric = PHOTOMETRIC_MINISWHITE, .samples = 1, .bits = 1};
    const KIND cmyk{.photometric = PHOTOMETRIC_SEPARATED, .samples = 5, .bits = 8, .extra = EXTRASAMPLE_ASSOCALPHA};
    const KIND photo{
        .photometric = PHOTOMETRIC_YCBCR, .samples = 3, .bits = 8, .compression = COMPRESSION_JPEG, .tiles = true};
    const KIND turned{
        .photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 16, .planes = true, .orientation = ORIENTATION_BOTRIGHT};
    // Pixel by pixel, it shows one and leaves out the next.
    const KIND mask{.photometric = PHOTOMETRIC_MASK,
                    .samples = 1,
                    .bits = 1,
                    .compression = COMPRESSION_ADOBE_DEFLATE,
                    .purpose = FILETYPE_MASK};
    // It changes its own copy, so calls can be nested and the kinds that they start from stay as
    // they are.
    const auto with = [](KIND kind, auto field, auto value) {
        kind.*field = value;
        return kind;
    };
    const KIND tiled = with(with(mask, &KIND::tiles, true), &KIND::compression, COMPRESSION_CCITTFAX4);
    // Two masks that don't fit the page: one is 10 pixels wide instead of 21, the other has 8 bits
    // a pixel instead of 1.
    const KIND small = with(mask, &KIND::width, 10), of_bytes = with(mask, &KIND::bits, 8);
    const KIND copy = with(rgb, &KIND::purpose, FILETYPE_REDUCEDIMAGE);
    // This one goes with the reduced copy. Taken for the page's own mask, its 10 columns wouldn't
    // fit.
    const KIND mask_of_copy = with(small, &KIND::purpose, FILETYPE_REDUCEDIMAGE | FILETYPE_MASK);
    std::string damaged = tiffOfSeveral({rgb, mask});
    // 78 9C opens a zlib stream, and the search runs from the end because the mask is written
    // last. If the pair weren't there, rfind would return npos and replace would throw, so the
    // case can't go on with a sound mask.
    damaged.replace(damaged.rfind("\x78\x9C"), 2, "--");  // begins a strip

    const struct {
        const char* what;
        std::string file;
        KIND picture;
        // Its length is also the number of pages to expect. Reduced copies and masks are pictures
        // in the file but not pages: the four in "smaller copies" make one.
        std::vector<bool> masked;  // each page
        const char* warning = nullptr;
    } cases[] = {
        {"JPEG tiles", tiffOfSeveral({photo, mask}), photo, {true}},
        {"turned, the mask in tiles", tiffOfSeveral({turned, tiled}), turned, {true}},
        {"a palette", tiffOfSeveral({palette, mask}), palette, {true}},
        {"line art", tiffOfSeveral({line_art, mask}), line_art, {true}},
        {"transparent itself", tiffOfSeveral({cmyk, mask}), cmyk, {true}},
        {"smaller copies", tiffOfSeveral({rgb, copy, mask_of_copy, mask}), rgb, {true}},
        {"of the second page", tiffOfSeveral({rgb, rgb, mask}), rgb, {false, true}},
        {"of the first page", tiffOfSeveral({rgb, mask, rgb}), rgb, {true, false}},
        {"of another size", tiffOfSeveral({rgb, small}), rgb, {false}, "has another size"},
        {"of bytes", tiffOfSeveral({rgb, of_bytes}), rgb, {false}, "has more than one bit a pixel"},
        {"damaged", damaged, rgb, {false}, "is damaged"},
    };
    unsigned number = 5000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> whole, pages;
        // Drawing the picture without a mask gives the reference, so turning, palettes and JPEG
        // losses are the same on both sides of the comparison.
        ASSERT_EQ(draw(tiffFile(c.picture), whole), 1) << c.what;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        ASSERT_EQ(pages.size(), c.masked.size()) << c.what;
        // Upside down, the pixel (0, 0) comes from (20, 69). The sum 89 is odd, so the alternating
        // pattern begins with its other value, and one row further down gives the same.
        const unsigned turn = c.picture.orientation != ORIENTATION_TOPLEFT;  // the first pixel is another one
        const unsigned opaque = c.picture.bits == 16 ? 65535 : 255;
        unsigned wrong = 0;
        for (unsigned page = 0; page < pages.size(); ++page)
            for (unsigned y = 0; y < c.picture.height; ++y)
                for (unsigned x = 0; x < c.picture.width; ++x) {
                    const PIXEL pixel = pages[page].at(x, y);
                    PIXEL expected = whole[0].at(x, y);
                    // A mask adds an opacity channel that the unmasked drawing lacks, and a shown
                    // pixel is opaque there. The CMYK picture has such a channel already and gets
                    // none.
                    if (pixel.values.size() > expected.values.size()) expected.values.push_back(opaque);
                    const bool shown = !c.masked[page] || sampleOf(mask, x, y + turn, 0);
                    // Of a hidden pixel only the opacity counts, which is the last value. The
                    // colours beneath it may be whatever they are.
                    wrong += shown ? pixel != expected : pixel.values.back() != 0;
                    // colours that are multiplied by their opacity
                    wrong += !shown && c.picture.extra == EXTRASAMPLE_ASSOCALPHA && pixel.values[0] != 0;
                }
        EXPECT_EQ(wrong, 0u) << c.what;
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text + '\n';
        // Without an expected warning, the word "mask" must not turn up. Warnings about other
        // things don't fail the case.
        EXPECT_EQ(warnings.find(c.warning ? c.warning : "mask") != std::string::npos, c.warning != nullptr) << warnings;
    }
}

// A decoder that has become too large for a further picture has finished all the same.
TEST_F(ImageFilter, saysNothingOfHugePicturesThatAreSound)
{
    const KXLOGJOB log(900);
    // The widths go up, down and up again, so a picture follows both smaller and larger ones. All
    // four log under job 900, and an error over one of them would fail the later turns too.
    for (const unsigned width : {150'000, 250'000, 190'000, 250'000}) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .width = width}), pages), 1);
        EXPECT_EQ(errorsOfJob(900), "") << width;
    }
}

TEST_F(ImageFilter, printsLineArtInBlackInkAlone)
{
    constexpr png_color black{0, 0, 0}, white{255, 255, 255}, red{255, 0, 0};
    // The pixel that is looked at has the index 0, so the first colour of a table decides. Black
    // and white go to an ink printer as black ink alone and to an RGB printer as one grey channel.
    // Red and white are two colours as well but no line art, and stay RGB on both.
    const struct {
        const char* what;
        std::string file;
        PIXEL on_inks, on_light;
    } cases[] = {
        {"a fax", faxOf(1), {{0, 0, 0, 255}}, {{0}}},
        {"a TIFF with a colour table", tiffWithTable(0, 65535), {{0, 0, 0, 255}}, {{0}}},
        {"a TIFF with white first", tiffWithTable(65535, 0), {{0, 0, 0, 0}}, {{255}}},
        {"a PNG", pngFile(PNG_COLOR_TYPE_GRAY, 1, PNG_INTERLACE_NONE, 1), {{0, 0, 0, 255}}, {{0}}},
        {"with a colour table",
         pngFile(PNG_COLOR_TYPE_PALETTE, 1, PNG_INTERLACE_NONE, 1, {white, black}),
         {{0, 0, 0, 0}},
         {{255}}},
        {"on clear ground",
         pngFile(PNG_COLOR_TYPE_PALETTE, 1, PNG_INTERLACE_NONE, 1, {black, white}, {255, 0}),
         {{0, 0, 0, 255, 255}},
         {{0, 255}}},
        {"in red",
         pngFile(PNG_COLOR_TYPE_PALETTE, 1, PNG_INTERLACE_NONE, 1, {red, white}),
         {{255, 0, 0}},
         {{255, 0, 0}}},
    };
    for (const auto& c : cases)
        for (const bool inks : {true, false}) {
            pagesetup.colourspace = inks ? CS_CMYK : CS_RGB;
            std::vector<DRAWN> pages;
            ASSERT_EQ(draw(c.file, pages), 1) << c.what;
            EXPECT_EQ(pages[0].at(1, 1), inks ? c.on_inks : c.on_light) << c.what;
        }
}

// Whoever cancels a job doesn't wait for its decoder.
TEST_F(ImageFilter, stopsInTheMiddleOfAPicture)
{
    // Written before the abort, so the time is there once draw returns because of it.
    std::chrono::steady_clock::time_point cancelled;
    // Declared after the time that its thread writes, so it is destroyed first, and a jthread
    // joins when it is destroyed.
    std::jthread canceller;
    when_open = [&] {
        canceller = std::jthread([&] {
            // Lets the decoder get into the picture. The picture has to take longer than these 300
            // ms, or draw would be done before the abort and not return -1.
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            cancelled = std::chrono::steady_clock::now();
            KXAbort(abort);
        });
    };
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(emptyProgressiveJpeg(60000, 72), pages), -1);
    // Counts from the abort and not from the start, so a slow machine's time for opening the file
    // doesn't matter.
    EXPECT_LT(std::chrono::steady_clock::now() - cancelled, std::chrono::seconds(2));
}

// The process that decoded it waits for the next one. What the server deletes meanwhile gives its room back at once.
TEST_F(ImageFilter, holdsNoPictureThatIsDone)
{
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(jpegFile(3, JCS_RGB, 72, 0), pages), 1);
    std::error_code ended;
    // Looks through the open files of all processes, as the decoder is one of its own. Processes
    // may end meanwhile or belong to someone else: the error code then ends the inner loop early
    // instead of throwing. equivalent compares the files themselves and not their names, so a link
    // in fd matches what it points to.
    for (const fs::directory_entry& process : fs::directory_iterator("/proc"))
        for (fs::directory_iterator open(process.path() / "fd", ended), end; open != end; open.increment(ended))
            EXPECT_FALSE(fs::equivalent(open->path(), file, ended)) << open->path();
}

// A damaged decoder could end the server if it cut off memory that the server reads.
TEST_F(ImageFilter, keepsAllOfTheMemoryThatADecoderShares)
{
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(jpegFile(3, JCS_RGB, 72, 0), pages), 1);
    int shared = 0;
    for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        // The link of a memfd shows the name it was made with, behind "/memfd:". A descriptor that
        // has been closed since gives an empty path and is passed over.
        if (!fs::read_symlink(open, closed).string().starts_with("/memfd:pictures")) continue;
        ++shared;
        // The entry's name is the number of the descriptor. Shrinking has to fail, because reading
        // mapped memory beyond the end of its file raises SIGBUS, which would end the reader.
        EXPECT_NE(::ftruncate(std::stoi(open.path().filename()), 0), 0);
    }
    // Without this, the test would pass if no shared memory were found at all.
    EXPECT_GT(shared, 0);
}

TEST_F(ImageFilter, readsWhatOrdinaryProgramsWrite)
{
    // Fills in the colour 7 alone. With 65535 the green is 32767, whose upper byte is 127; with
    // 255 it is 127 outright. Both tables must give the same colour, so one that stays within 255
    // has to be read as 8 bits. The inner lambda copies white, since it outlives the call.
    const auto palette = [](unsigned white) {
        return [white](TIFF* file) {
            std::vector<std::uint16_t> red(256), green(256), blue(256);
            red[7] = std::uint16_t(white);
            green[7] = std::uint16_t(white / 2);
            TIFFSetField(file, TIFFTAG_COLORMAP, red.data(), green.data(), blue.data());
        };
    };
    // With a factor of 1, each pixel has its own Cb and Cr. With 2, four values of Y share one
    // pair, which makes 6 bytes for 2 x 2 pixels.
    const auto subsampled = [](unsigned factor) {
        return [factor](TIFF* file) { TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, factor, factor); };
    };
    // 4C 55 FF is Y 76, Cb 85, Cr 255: red is 76 + 1.402 * 127 = 254, and green and blue come to
    // 0. The sample beside the colour table is an opacity of 64, laid on white: green is 255 - 128
    // * 64 / 255 = 223 and blue 255 - 64 = 191.
    const struct {
        const char* what;
        std::string file;
        PIXEL pixel;
    } cases[] = {
        {"a colour table of 16 bits", evenTiff(PHOTOMETRIC_PALETTE, 1, "\7", palette(65535)), {{255, 127, 0}}},
        {"a colour table of 8 bits", evenTiff(PHOTOMETRIC_PALETTE, 1, "\7", palette(255)), {{255, 127, 0}}},
        {"a colour table and a further sample",
         evenTiff(PHOTOMETRIC_PALETTE, 2, "\7\x40",
                  [&](TIFF* file) {
                      palette(65535)(file);
                      const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
                      TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &alpha);
                  }),
         {{255, 223, 191, 255}}},
        {"YCbCr", evenTiff(PHOTOMETRIC_YCBCR, 3, "\x4C\x55\xFF", subsampled(1)), {{254, 0, 0}}},
        {"YCbCr with few colours",
         evenTiff(PHOTOMETRIC_YCBCR, 3, "\x4C\x4C\x4C\x4C\x55\xFF", subsampled(2)),
         {{254, 0, 0}}},
        {"three channels of no model", evenTiff(NO_PHOTOMETRIC, 3, "\1\2\3"), {{1, 2, 3}}},
        {"four channels of no model", evenTiff(NO_PHOTOMETRIC, 4, "\1\2\3\4"), {{1, 2, 3, 4}}},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(pages.at(0).at(15, 7), c.pixel) << c.what;
        // The index is 0 for three values and 3 for four, so only {1, 2, 3, 4} meets the 4 and
        // counts as CMYK. The colour table with an opacity has 255 there and stays RGB.
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]),
                  c.pixel.values[3 % c.pixel.values.size()] == 4 ? CS_CMYK : CS_RGB)
            << c.what;
    }
}

// Further channels of a picture are either inks or saved selections. An ink must keep its plate,
// its name and its colour; a selection must vanish from the pixel without shifting the ink behind
// it: 1 2 3 4 5 6 with a selection in fifth place becomes 1 2 3 4 6.
TEST_F(ImageFilter, givesInksOfImageEditorsTheirPlatesAndColours)
{
    enum { RGB = 0, HSB = 1, CMYK = 2, BOOK = 3, LAB = 7 };
    // Colours are noted in 16 bits: 32896 / 257 = 128. CMYK is noted inverted, so 65535 is no ink
    // and 32896 becomes 255 - 128 = 127. L*a*b* comes in hundredths, with negative numbers as
    // their complement: 65536 - 1000 is -10. In device, black stands before cyan, magenta and
    // yellow, and RGB fills the last three places.
    const struct {
        const char* what;
        unsigned photometric;
        std::string pixel;
        std::vector<CHANNEL> channels;
        SERVER_COLOURSPACE colourspace;
        PIXEL expected;
        CMYKCOLOUR spot;  // the first
    } cases[] = {
        {"a saved selection",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\xFF",
         {{"Alpha 1", RGB, {65535}, 0}},
         CS_CMYK,
         {{1, 2, 3, 4}},
         {}},
        {"in RGB",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"Gold", RGB, {65535, 32896, 0}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "Gold", .flags = COLOUR_RGB, .device = {0, 255, 128, 0}}},
        {"in HSB, behind a selection",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5\6",
         {{"Alpha 1", RGB, {65535}, 1}, {"Leaf", HSB, {21845, 65535, 65535}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 6}},
         {.name = "Leaf", .flags = COLOUR_RGB, .device = {0, 0, 255, 0}}},
        {"in L*a*b*",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"Sky", LAB, {6000, 65536 - 1000, 65536 - 3000}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "Sky", .flags = COLOUR_LAB, .L = 60, .a = -10, .b = -30}},
        {"in CMYK",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"Rose", CMYK, {65535, 0, 32896, 65535}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "Rose", .device = {0, 0, 255, 127}}},
        {"of a maker's book",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"185 C", BOOK, {4711}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "185 C", .flags = COLOUR_LAB}},
        {"of a maker's book, beside its look",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5\6",
         {{"Alpha 1", RGB, {65535}, 1}, {"186 C", BOOK, {4712}, 2, {4800, 6800, 65536 - 4800, 0}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 6}},
         {.name = "186 C", .flags = COLOUR_LAB, .L = 48, .a = 68, .b = -48}},
        {"beside RGB",
         PHOTOMETRIC_RGB,
         "\1\2\3\4",
         {{"White", CMYK, {65535, 65535, 65535, 65535}}},
         CS_RGB_SEPARATIONS,
         {{1, 2, 3, 4}},
         {.name = "White"}},
    };
    for (const auto& c : cases)
        for (const bool newer : {false, true}) {
            SCOPED_TRACE(c.what + std::string(newer ? ", by a newer editor" : ""));
            std::vector<DRAWN> pages;
            // Each byte of the text is one sample, so its length is also the number of channels.
            ASSERT_EQ(draw(evenTiff(c.photometric, unsigned(c.pixel.size()), c.pixel,
                                    [&](TIFF* file) { noteChannels(file, c.channels, newer); }),
                           pages),
                      1);
            const RIPJOBPAGE& page = pages.at(0).page;
            EXPECT_EQ(pages[0].at(0, 0), c.expected);
            EXPECT_EQ(canonicalServerColourspace(page.files[0]), c.colourspace);
            // A selection leaves no ink behind, so there is no colour to compare.
            if (c.spot.name.empty()) continue;
            CMYKCOLOUR spot = page.colours.at(page.colours.size() - 1);
            EXPECT_EQ(spot.channel, unsigned(SEP_EXTRA));
            // The channel has been checked by itself. It is cleared because the expected colours
            // name none and the comparison would otherwise see a difference.
            spot.channel = SEP_NONE;
            EXPECT_TRUE(spot == c.spot);
        }
}

TEST_F(ImageFilter, drawsAPageThatIsTurnedLaterAtTheOtherResolution)
{
    std::vector<DRAWN> pages;
    pagesetup.options1 = ROTATION_90 << 6;
    pagesetup.options2 = OPTION2_SWAP_RESOLUTION;
    // The page asks for 144 x 72 dpi and will be turned by 90 degrees afterwards. The 64 dots at
    // 72 dpi therefore have to be drawn with 72 across and 144 down, as 64 x 128, while the page
    // goes on naming 144 as its horizontal resolution.
    ASSERT_EQ(draw(jpegFile(3, JCS_RGB, 72, 0), pages, 144, 72), 1);
    EXPECT_EQ(pages[0].page.width, 64u);
    EXPECT_EQ(pages[0].page.height, 128u);
    EXPECT_EQ(pages[0].page.x_resolution, 144);
}

TEST_F(ImageFilter, keepsTheDetailOfWhatIsToFillAPlace)
{
    // At 288 dpi the 64 dots are 2/9 inch wide, or 16 pixels of the page. Twice that width needs
    // 32. At 100 inches it stops at the 64 dots that the file has. Cropping 1/6 inch leaves 1/18,
    // a quarter, which is to fill 2/9 inch again and needs 4 * 16 = 64.
    const struct {
        const char* what;
        unsigned density;    // of 64 dots; the page has 72 an inch
        double width, crop;  // inches
        unsigned drawn;
    } cases[] = {
        {"its own size", 288, 0, 0, 16},          {"twice as large", 288, 4 / 9., 0, 32},
        {"as large as a house", 288, 100, 0, 64}, {"a quarter of it", 288, 2 / 9., 1 / 6., 64},
        {"a coarse one, smaller", 36, 1, 0, 64},  {"a part of a coarse one", 36, 10, 0.1, 128},
    };
    for (const auto& c : cases) {
        pagesetup.image_width = c.width;
        pagesetup.crop_left = c.crop;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(jpegFile(3, JCS_RGB, c.density, 0), pages), 1) << c.what;
        EXPECT_EQ(pages[0].page.width, c.drawn) << c.what;
        // More pixels must not make the picture larger, so the resolution rises with them: 32
        // pixels go with 144 dpi, and 32 / 144 is still 2/9 inch.
        EXPECT_NEAR(pages[0].page.width / pages[0].page.x_resolution, 64. / c.density, 1e-6) << c.what;
    }
}
