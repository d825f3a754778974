// Pictures that are damaged, cut short, or claim what they do not hold.
#include "filters/images/testing/image_filter.h"
#include "filters/images/testing/made_pictures.h"

#include "kxlib/log/step.h"
#include "kxlib/raster/ovimg.h"
#include "tests/support/bombs.h"
#include "tests/support/jpeg.h"
#include "tests/support/sanitizer.h"

#include <functional>
#include <lcms2.h>
#include <png.h>
#include <tiffio.h>

namespace {

// The fixture of the test that sends an OVIMG file through ovimg.so; the tests of TIFF, JPEG and
// PNG files use ImageFilter.
class ImagedPageFilter : public FILTERTEST {
protected:
    ImagedPageFilter() : FILTERTEST("ovimg.so") {}
};

// By how many megabytes the process grows at most while it does the work.
long growthDuring(const std::function<void()>& work)
{
    // Skips word by word to the label VmHWM:, behind which the kernel gives the highest resident
    // size in kB. Without that label nothing is read and the result is 0.
    const auto peak = [] {
        std::ifstream status("/proc/self/status");
        long kilobytes = 0;
        for (std::string word; status >> word && word != "VmHWM:";) {}
        status >> kilobytes;
        return kilobytes / 1024;
    };
    // An earlier, higher peak would hide the growth, since work() would have to exceed it first.
    // The stream is a temporary, so the 5 reaches the kernel before peak() reads.
    std::ofstream("/proc/self/clear_refs") << 5;  // forgets the peak so far
    const long before = peak();
    work();
    return peak() - before;
}

std::string srgbProfile()
{
    const cmsHPROFILE srgb = cmsCreate_sRGBProfile();
    cmsUInt32Number size = 0;
    // Without a buffer the call just tells the size; the second call fills a string that must have
    // that size by then.
    cmsSaveProfileToMem(srgb, nullptr, &size);
    std::string profile(size, '\0');
    cmsSaveProfileToMem(srgb, profile.data(), &size);
    cmsCloseProfile(srgb);
    return profile;
}

std::string damagedProfile()
{
    std::string profile = srgbProfile();
    // The table of tags follows the head, so the first rTRC is the entry of the red curve. The new
    // name is four bytes long too, so all offsets and the size named in the head still hold, and a
    // reader misses that curve alone.
    return profile.replace(profile.find("rTRC"), 4, "junk");
}

}  // namespace

// The process that decodes them has the memory that they claim, as far as its limit goes.
TEST_F(ImageFilter, takesLittleMemoryForWhatASmallFileClaims)
{
    if (has_sanitizer) GTEST_SKIP() << "there is no limit of memory";
    std::string large_tiles =
        tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .tiles = true, .width = 16, .height = 16});
    // The file is written with 16 x 16 dots and claims more afterwards: one tile of 65,000 x 4096
    // dots with 3 bytes each would take about 799 MB, far beyond the limit of 300.
    for (const unsigned tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_TILEWIDTH}) changeTag(large_tiles, tag, 65'000);
    for (const unsigned tag : {TIFFTAG_IMAGELENGTH, TIFFTAG_TILELENGTH}) changeTag(large_tiles, tag, 4096);
    const char* const too_much = "needs more than 300 MB of memory (ghostscript_memory_limit in etc/kx.conf)";
    const struct {
        const char* what;
        std::string file;
        const char* message;
    } cases[] = {
        {"interlaced", pngClaiming(16000, 16000, 72, 72, PNG_INTERLACE_ADAM7), "too short"},
        {"progressive", emptyProgressiveJpeg(16000, 72), too_much},
        {"progressive in a TIFF", tiffOfJpeg(16000, 16000, emptyProgressiveJpeg(16000, 72)), too_much},
        {"with more lines than the TIFF", tiffOfJpeg(60000, 8, emptyProgressiveJpeg(60000, 72)), too_much},
        {"large tiles", large_tiles, too_much},
        {"thousands of texts", pngWithTexts(1000, 2 << 20), too_much},
        {"packed by LZMA", tiffWithLargeDictionary(), too_much},
        {"packed by Zstandard", tiffOfTiles(65'536, 4096, COMPRESSION_ZSTD), too_much},
        {"too large for a page", pngClaiming(1'000'000, 1'000'000, 9, 9, PNG_INTERLACE_NONE), "too large"},
        {"very long", pngClaiming(1, 2'000'000, 9, 9, PNG_INTERLACE_NONE), "damaged"},
        {"stretched", pngClaiming(1'000'000, 1, 1'000'000, 3, PNG_INTERLACE_NONE), "too far apart"},
    };
    // The number must agree with the one in too_much, and the limit must be set before the first
    // draw, or the cases that expect that message would fail.
    limitMemory(300);
    unsigned number = 1000;
    for (const auto& c : cases) {
        // Each case logs under a number of its own, from 1001 on, so that errorsOfJob finds no
        // message of an earlier case.
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        // This measures the process of the test and not the one that decodes, so 50 MB bound what
        // the filter itself takes on the word of a file.
        EXPECT_LT(growthDuring([&] { EXPECT_EQ(draw(c.file, pages), -1) << c.what; }), 50) << c.what;
        EXPECT_NE(errorsOfJob(number).find(c.message), std::string::npos) << c.what << ": " << errorsOfJob(number);
    }
}

// Pictures in one strip, whose head names twice the lines that they have.
TEST_F(ImageFilter, printsNoMemoryInPlaceOfMissingLines)
{
    const struct {
        unsigned compression, width;
    } cases[] = {{COMPRESSION_CCITTFAX3, 40},
                 {COMPRESSION_CCITTFAX4, 40},
                 {COMPRESSION_CCITTFAX4, 48'100},
                 {COMPRESSION_JBIG, 40}};
    for (const auto& c : cases) {
        std::string fax = tiffFile({.photometric = PHOTOMETRIC_MINISWHITE,
                                    .samples = 1,
                                    .bits = 1,
                                    .compression = c.compression,
                                    .width = c.width,
                                    .height = 1100});
        std::vector<DRAWN> pages;
        // The undamaged file must print first; then the failure below can come from the changed
        // tags alone.
        EXPECT_EQ(draw(fax, pages), 1) << c.compression << ' ' << c.width;
        changeTag(fax, TIFFTAG_IMAGELENGTH, 2200);
        // Raised together with the length, so that the picture remains one strip. With 1100 lines
        // to a strip, 2200 lines would make two, and the test would meet a missing strip instead
        // of a short one.
        changeTag(fax, TIFFTAG_ROWSPERSTRIP, 2200);
        EXPECT_EQ(draw(fax, pages), -1) << c.compression << ' ' << c.width;
    }

    const std::string jpeg = jpegFile(1, JCS_GRAYSCALE, 72, 50);  // 64 x 64 pixels
    for (const auto& [width, height, result] : {std::tuple(64, 64, 1), {64, 80, -1}, {80, 64, -1}, {64, 200'000, -1}}) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(tiffOfJpeg(unsigned(width), unsigned(height), jpeg), pages), result) << width << " x " << height;
    }

    for (const bool tiles : {false, true}) {  // left out
        std::string map = tiffFile(
            {.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .tiles = tiles, .width = 16, .height = 16});
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(map, pages), 1) << tiles;
        changeTag(map, tiles ? TIFFTAG_TILEOFFSETS : TIFFTAG_STRIPOFFSETS, 0);
        EXPECT_EQ(draw(map, pages), -1) << tiles;
    }
}

// That is the first error, which lists of jobs show.
TEST_F(ImageFilter, saysInPlainWordsThatATiffIsCutShort)
{
    const std::string whole = tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .width = 300});
    const KXLOGJOB log(950);
    std::vector<DRAWN> pages;
    EXPECT_LT(draw(whole.substr(0, whole.size() / 2), pages), 0);
    EXPECT_TRUE(errorsOfJob(950).starts_with("The picture is damaged")) << errorsOfJob(950);
}

TEST_F(ImageFilter, printsNoDamagedJpeg)
{
    const std::string whole = texturedJpeg(256);
    unsigned noticed = 0;
    for (unsigned i = 1; i <= 20; ++i) {
        std::string damaged = whole;
        // At i = 20 the last changed byte lies at 20/22 of the size plus 607, so the picture must
        // have more than about 6,700 bytes, or this writes past its end. The mask runs from 0x36
        // to 0x49 and is never 0, so each of the 8 bytes does change.
        for (unsigned byte = 0; byte < 8; ++byte) damaged[whole.size() * i / 22 + 600 + byte] ^= char(0x35 + i);
        std::vector<DRAWN> pages;
        noticed += draw(damaged, pages) == -1;
    }
    // Changed Huffman codes can still decode to valid, though wrong, dots, so up to 5 of the 20
    // damaged files may go unnoticed.
    EXPECT_GE(noticed, 15u);
    const struct {
        const char* what;
        std::string rest;
        int result;
    } cases[] = {
        {"a camera's rest", "12345678", 1},
        {"a scanner's filling", std::string(125, '\0'), 1},
        {"data", whole.substr(2000, 125), -1},
    };
    for (const auto& c : cases) {
        // A JPEG ends with the two bytes FF D9. They are cut off and put back behind the rest,
        // which thus lies between the coded dots and the end mark.
        const std::string file = whole.substr(0, whole.size() - 2) + c.rest + "\xFF\xD9";
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(file, pages), c.result) << c.what;
        EXPECT_EQ(draw(tiffOfJpeg(256, 256, file), pages), c.result) << c.what << ", in a TIFF";
    }
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(whole.substr(0, whole.size() - 2), pages), 1) << "only the last mark is missing";
    EXPECT_EQ(draw(whole.substr(0, whole.size() - 20), pages), -1) << "the last dots are missing";
}

TEST_F(ImagedPageFilter, givesNoDamagedProfileToTheServer)
{
    for (const bool damaged : {false, true}) {
        const std::string profile = damaged ? damagedProfile() : srgbProfile();
        auto written = OVIMG_Create(file, {.width = 8,
                                           .height = 1,
                                           .image_type = OVIMG_TYPE_RGB,
                                           .x_resolution = 72,
                                           .y_resolution = 72,
                                           .colour_count = 3,
                                           .icc_profile = KXSHAREDBYTES({profile.begin(), profile.end()})});
        const std::vector<std::uint8_t> line(24);
        OVIMG_WriteScanline(*written, line.data(), 0);
        OVIMG_Close(std::move(written));
        std::vector<DRAWN> pages;
        // The page must print in both rounds: a damaged profile costs the page its profile, not
        // the picture.
        ASSERT_EQ(draw(contentOf(file), pages), 1);
        EXPECT_EQ(bool(pages.at(0).page.icc_profile), !damaged);
    }
}

TEST_F(ImageFilter, printsAPictureWithADamagedProfileWithoutIt)
{
    const std::string profile = srgbProfile(), damaged = damagedProfile();
    unsigned number = 3000;
    for (const std::string& one : {profile, damaged}) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        std::string file = jpegFile(3, JCS_RGB, 72, 200);
        // An APP2 segment: its mark, two bytes kept for the length, the name with its closing
        // zero, then part 1 of 1. The literal with the numbers starts with a zero, so its length 3
        // must be given, or the string would be empty.
        std::string marker = "\xFF\xE2" + std::string(2, '\0') + "ICC_PROFILE" + std::string("\0\1\1", 3) + one;
        // A segment's length counts its own two bytes but not the two of the mark, hence the size
        // less 2, written at offset 2.
        putBigEndian(marker, 2, std::uint32_t(marker.size() - 2), 2);
        // The start mark has 2 bytes and a JFIF segment 18, so at offset 20 the profile lies
        // between two segments.
        ASSERT_EQ(draw(file.insert(20, marker), pages), 1);
        EXPECT_EQ(bool(pages.at(0).page.icc_profile), one == profile);
        EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number).empty(), one == profile);
    }
}

TEST_F(ImageFilter, saysWhatToDoAboutPicturesThatItCannotRead)
{
    // with_fractions is copied before with_sign gets its sample format, so the two differ in
    // nothing but that.
    KIND with_sign{.photometric = PHOTOMETRIC_MINISBLACK, .samples = 1, .bits = 16}, with_fractions = with_sign;
    with_sign.sample_format = SAMPLEFORMAT_INT;
    with_fractions.sample_format = SAMPLEFORMAT_IEEEFP;
    std::string jpeg_2000 = tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8});
    changeTag(jpeg_2000, TIFFTAG_COMPRESSION, COMPRESSION_JP2000);
    std::string lossless_jpeg = jpegFile(1, JCS_GRAYSCALE, 72, 0);
    // FF C0 begins the frame of a baseline JPEG and FF C3 that of a lossless one; the data behind
    // it stay as they were.
    lossless_jpeg[lossless_jpeg.find("\xFF\xC0") + 1] = '\xC3';
    const struct {
        std::string file;
        const char* message;
    } cases[] = {
        {tiffFile(with_sign), "has numbers with a sign"},
        {tiffFile(with_fractions), "has floating-point channels. Save it as RGB or CMYK with 8 or 16 bits"},
        {jpeg_2000, "method 34712, which can't be read. Save it with LZW"},
        {jpeg_2000.substr(0, jpeg_2000.size() / 2), "its end is missing. Send it again"},
        {lossless_jpeg, "Save it again in an image editor"},
        {pngClaiming(2'000'000, 1, 72, 72, PNG_INTERLACE_NONE), "Save it again in an image editor"},
    };
    unsigned number = 4000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_LT(draw(c.file, pages), 0) << c.message;
        EXPECT_NE(errorsOfJob(number).find(c.message), std::string::npos) << errorsOfJob(number);
    }
}

TEST_F(ImageFilter, goesOnBehindAPictureThatItCannotRead)
{
    const std::string path = "two." + std::to_string(getpid());
    std::ofstream(path, std::ios::binary) << tiffFile(
        {.photometric = PHOTOMETRIC_MINISBLACK, .samples = 1, .bits = 16, .sample_format = SAMPLEFORMAT_INT});
    // Appends a second directory behind the picture with a sign: one grey dot of 8 bits with the
    // value 77, which the check below looks for. The 1 that all three tags get is also the value
    // of PHOTOMETRIC_MINISBLACK.
    TIFF* const file = TIFFOpen(path.c_str(), "a");
    for (const unsigned tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_IMAGELENGTH, TIFFTAG_PHOTOMETRIC})
        TIFFSetField(file, tag, 1);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
    char grey = 77;
    TIFFWriteEncodedStrip(file, 0, &grey, 1);
    TIFFClose(file);

    job.flags2 = JOB2_PAGE_RANGE;
    // The upper 16 bits hold 2 and the lower ones 0xFFFF. The one page that is expected is the
    // second picture, so the first must not end the job although it can't be read.
    job.input_pages = {RIPJOBPAGE{.page_number = 2 << 16 | 0xFFFF}};
    std::vector<DRAWN> pages;
    std::string torn = contentOf(path);
    ASSERT_EQ(draw(torn, pages), 1);
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].at(0, 0), (PIXEL{{77}}));

    // When it names a place where there is none, the document ends: asked for further ones, it would fail for ever.
    TIFF* const whole = TIFFOpen(this->file.c_str(), "r");
    // Moves to the second directory, whose offset the first one names as its successor. Those 4
    // bytes are then looked up in torn and made to point far beyond its end.
    TIFFReadDirectory(whole);
    const auto place = static_cast<std::uint32_t>(TIFFCurrentDirOffset(whole)), nowhere = 0x7FFFFFF0u;
    TIFFClose(whole);
    const std::string_view named(reinterpret_cast<const char*>(&place), sizeof place);
    torn.replace(torn.find(named), sizeof place, reinterpret_cast<const char*>(&nowhere), sizeof nowhere);
    const std::string cut = tiffFile({}).substr(0, 100);  // its directory lies at the end
    for (const std::string& file : {torn, cut}) {
        const KXSTEPLOG log(4100);
        EXPECT_LT(draw(file, pages), 0);
        // DECODEDPICTURES::open notes this cause when the decoder fails before it has found the
        // first page asked for.
        EXPECT_EQ(log.cause(), FAILURE_OF_DOCUMENT) << errorsOfJob(4100);
    }
}
