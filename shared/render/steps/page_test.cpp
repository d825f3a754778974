// Whole pages, from a TIFF file through imaging and rendering to the print file, beside what other programs make of the
// same profiles.

#include "filters/common/job_file.h"
#include "kxlib/files/files.h"
#include "shared/render/steps/image_job.h"
#include "shared/render/steps/render_job.h"
#include "tests/support/render_fixture.h"
#include "shared/render/screening/threshold_matrix.h"

#include <numeric>

namespace {

// The page has this size in pixels, as -g1024x768 asks of gs in SetUp. The tests derive sample
// counts from it: 1024 * 768 * 4 = 3145728, one for each pixel and ink.
constexpr unsigned WIDTH = 1024, HEIGHT = 768, INKS = 4;
using BYTES = std::vector<std::uint8_t>;

// A file that can't be opened gives an empty vector, not an error. The tests compare sizes before
// they index into the bytes.
BYTES bytesOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A shading through all hues, patches and text, at 100 dpi.
constexpr const char* drawing = R"(%!PS
    << /ShadingType 1 /ColorSpace /DeviceRGB /Matrix [740 0 0 380 0 0]
       /Function << /FunctionType 0 /Domain [0 1 0 1] /Range [0 1 0 1 0 1] /Size [4 3] /BitsPerSample 8
                    /DataSource <000000 400020 002040 202020 ff0000 00ff00 0000ff ffff00 ffffff ffc0ff c0ffff 808080> >> >> shfill
    0 1 11 { dup 12 div 1 0.9 sethsbcolor 60 mul 10 add 400 50 60 rectfill } for
    0 setgray /Helvetica 48 selectfont 20 490 moveto (Colours of a whole page) show showpage)";

// SetUp draws one page as a TIFF file. The tests have it converted by other tools with madeBy()
// and by our own two steps with print(), and compare the samples one by one, since both come as
// lines of planes.
class WholePage : public Installation {
protected:
    void SetUp() override
    {
        drivers = "ink_drivers";
        Installation::SetUp();
        kxinputfilters = {KX_TREE "/lib/inputfilters", KXGetInputFilterList(KX_TREE "/lib/inputfilters")};
        std::ofstream("page.ps") << drawing;
        run("gs -q -dNOPAUSE -dBATCH -r100 -g1024x768 -sDEVICE=tiff24nc -o page.tif page.ps");
    }
    // ASSERT_EQ leaves only the function it stands in, which has to return void. After a command
    // that fails, the test is marked as failed but the caller runs on.
    static void run(const std::string& command)
    {
        ASSERT_EQ(std::system((command + " >/dev/null").c_str()), 0) << command;
    }

    // The pixels of a tool's CMYK file, in lines of planes like ours.
    static BYTES madeBy(const std::string& command)
    {
        run(command + " page.tif theirs.tif");
        // A TIFF file may hold its inks pixel by pixel. This writes each line as 1024 bytes of
        // cyan, then magenta, yellow and black, the order in which the tests count.
        run("convert theirs.tif -depth 8 -interlace line cmyk:theirs.raw");
        return bytesOf("theirs.raw");
    }

    // Takes the page through ImageJob and RenderJob and returns the bytes of the print file, or
    // nothing if a step fails. It also leaves the ink figures of this run in `inks`, so read them
    // before the next call.
    BYTES print(const std::string& printer, int screening_method, unsigned options3 = 0)
    {
        PAGESETUP setup = pagesetup(printer);
        setup.rgb_profile = "monitors/sRGB.icc";
        setup.intent_rgb = 1;
        setup.options3 = options3;
        setup.screening_method = screening_method;
        MEDIASETUP media = *KXGetDBFileUsingKey(setup.media_key);
        media.output_profile = "match/cmyk.icc";
        // The media set-up is merged into the page set-up on the way, so both have to name the
        // same screening.
        media.screening_method = screening_method;
        media.halftones = {{SEP_EXTRA, 45, 25}};
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(setup.media_key, media);
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(setup.key, setup);

        // The job gets a copy of its own, so page.tif is still there for the next call and the
        // other tools.
        std::filesystem::copy_file("page.tif", "received.tif", std::filesystem::copy_options::overwrite_existing);
        KXJOB job{.name = "page",
                  .id = AllocateJobNo(),
                  .status = JOBSTATUS_ACTIVE,
                  .queue = QUEUE_IMAGE,
                  .pagesetup_key = setup.key};
        job.type = JOBTYPE_TIFF;
        job.input_pages = {{.received_files = {{.path = "received.tif"}}}};
        JOBSLOT slot;
        KXSTEPLOG log(job.id);
        if (KXJobAddToQueue(job) || ImageJob(job, slot, log)) return {};
        // ImageJob may have turned `job` into that of the page behind this one. The imaged page is
        // the one that waits in the render queue.
        job = *KXJobGetNextJob(QUEUE_RENDER);
        if (RenderJob(job, slot.abort_flag, log)) return {};
        inks = KXFindRipJobPageOfType(job.output_pages, PAGE_RENDERED_INK)->colours;
        return bytesOf(KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)->files.at(0).path);
    }

    static constexpr const char* lcms = "tificc -ilib/icc/monitors/sRGB.icc -olib/icc/match/cmyk.icc -t1 -c0";
    std::vector<CMYKCOLOUR> inks;  // with their totals
};

}  // namespace

TEST_F(WholePage, hasTheColoursThatOtherToolsCompute)
{
    const std::pair<const char*, BYTES> tools[] = {
        {"tificc", madeBy(lcms)},
        {"cctiff", madeBy("cctiff -N -p -ir lib/icc/monitors/sRGB.icc -ir lib/icc/match/cmyk.icc")}};
    for (const unsigned depth : {0u, unsigned{OPTION3_16BIT}}) {
        const BYTES ours = print("inks", 0, depth);
        const std::size_t bytes = depth ? 2 : 1, samples = std::size_t{WIDTH} * HEIGHT * INKS;
        ASSERT_EQ(ours.size(), samples * bytes) << lastError();
        const auto tone = [&](std::size_t i) {
            // Two bytes make a sample, the low one first. 65535 / 257 = 255, so both depths are
            // compared in levels of 255.
            return depth ? (ours[2 * i] + 256 * ours[2 * i + 1]) / 257.0 : ours[i];
        };
        for (const auto& [name, theirs] : tools) {
            ASSERT_EQ(theirs.size(), samples);
            double off = 0;
            // Each difference is divided by the number of samples at once, so `off` ends as the
            // mean, not the sum.
            for (std::size_t i = 0; i < samples; ++i)
                off += std::abs(tone(i) - theirs[i]) / static_cast<double>(samples);
            std::printf("%zu bits differ from %s by %.3f levels\n", 8 * bytes, name, off);
            EXPECT_LT(off, 0.5) << name;
        }
    }
}

// The dispersed matrix has a tone curve of its own, for the gain of single dots; the other screens print the tones as
// they are.
TEST_F(WholePage, keepsItsTonesWhenItIsScreened)
{
    // Single dots can't be compared with tones, but their share in a square of 64 * 64 = 4096 dots
    // can. The page has 16 * 12 squares, with four inks 768 sums.
    constexpr unsigned square = 64;
    const BYTES theirs = madeBy(lcms);
    const std::vector<std::uint8_t> cells = thresholdMatrix(45).cells;
    for (const int method : {3, 7, 8}) {
        double share[256];
        // The share of dots that a tone should print. Tone 51 prints 51 / 255 = 0.2 of them, but
        // with method 7 as many as there are cells up to 51 among the 167 * 167 of the matrix.
        for (int tone = 0; tone < 256; ++tone)
            share[tone] =
                method != 7
                    ? tone / 255.0
                    : static_cast<double>(std::ranges::count_if(cells, [tone](int cell) { return cell <= tone; })) /
                          167 / 167;
        const BYTES dots = print("bits", method);
        ASSERT_EQ(dots.size() * 8, theirs.size()) << lastError();

        std::vector<double> off(WIDTH / square * HEIGHT / square * INKS);  // levels of 255, of each square and ink
        double printed[INKS] = {};
        for (std::size_t i = 0; i < theirs.size(); ++i) {
            // For i = 5000, x is 904; 5000 / 1024 = 4 lines of planes lie before it, so ink is 0
            // and y is 1.
            const std::size_t x = i % WIDTH, ink = i / WIDTH % INKS, y = i / WIDTH / INKS;
            // The leftmost dot is the highest bit: sample 10 is bit 5 of byte 1.
            const int dot = dots[i / 8] >> (7 - i % 8) & 1;
            // The signs stay while a square is summed, so a dot too many makes up for one too few
            // nearby. Absolute values are taken only when the squares are complete.
            off[(y / square * (WIDTH / square) + x / square) * INKS + ink] +=
                (dot - share[theirs[i]]) * 255 / (square * square);
            printed[ink] += dot;
        }
        for (double& levels : off) levels = std::abs(levels);
        const double mean = std::accumulate(off.begin(), off.end(), 0.0) / static_cast<double>(off.size());
        std::printf("method %d differs by %.3f levels, at most by %.2f\n", method, mean, std::ranges::max(off));
        EXPECT_LT(mean, 1) << method;
        EXPECT_LT(std::ranges::max(off), 6) << method;
        // At 100 dpi, 10000 dots cover a square inch, 0.00064516 square metres, or 0.0064516
        // grams. A single dot is about 6.5e-7 grams, so the tolerance of 1e-9 lets no dot be
        // miscounted.
        for (unsigned ink = 0; ink < INKS; ++ink)
            EXPECT_NEAR(inks.at(ink).ink_usage, printed[ink] / (100 * 100) * 0.0254 * 0.0254 * 10, 1e-9)
                << "grams, 10 a square metre";
    }
}
