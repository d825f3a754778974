// The first page of a set-up: how long its tables take to build, what memory they hold, and how fast lines then go
// through them. Each set-up has a process of its own, so that it finds nothing in a cache.
#include "benchmarks/bench.h"
#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "shared/render/stages/stages.h"
#include "tests/support/render_fixture.h"
#include "shared/render/testing/profiles.h"

#include <sys/resource.h>
#include <sys/wait.h>

namespace {

const struct SETUP {
    const char* name;
    SERVER_COLOURSPACE source;
    unsigned channels, bits;
    const char* driver;
    unsigned inks;  // of an N-colour printer; 0: its profile is CMYK
} setups[] = {
    {"rgb", CS_RGB, 3, 8, "splits", 0},
    {"cmyk", CS_CMYK, 4, 8, "splits", 0},
    {"cmyk_16_bits", CS_CMYK, 4, 16, "splits", 0},
    {"lab", CS_LAB, 3, 8, "splits", 0},
    {"cmyk_to_15_inks", CS_CMYK, 4, 8, "inks", 15},
    {"7_plates", CS_SEPARATIONS, 7, 8, "splits", 0},
    {"12_plates", CS_SEPARATIONS, 12, 8, "splits", 0},
};

// Linux reports the peak in kilobytes. It never falls during the life of a process, so the
// difference of two readings shows only growth beyond the earlier peak.
double peakMegabytes()
{
    rusage used;
    ::getrusage(RUSAGE_SELF, &used);
    return static_cast<double>(used.ru_maxrss) / 1024;
}

// A photograph's tones with some grain.
void paint(const SCANLINEBUF& lines)
{
    unsigned grain = 1;
    for (unsigned y = 0; y < lines.lines; ++y)
        for (unsigned channel = 0; channel < lines.channels; ++channel)
            for (std::size_t byte = 0; byte < lines.bytes_per_plane_line(); ++byte) {
                grain = grain * 1664525 + 1013904223;
                lines.line(y).plane(channel)[byte] =
                    static_cast<std::uint8_t>(byte * (channel + 1) / 60 + y + (grain >> 29));
            }
}

// Borrows the test fixture without a test runner: the constructor and destructor make the calls
// that the runner would, and the empty TestBody only makes the class concrete.
class FIRSTPAGE : public Installation {
public:
    FIRSTPAGE()
    {
        drivers = "ink_drivers";
        SetUp();
    }
    ~FIRSTPAGE() override { TearDown(); }

    bool measure(const SETUP& setup, const std::string& name, const BENCH& bench)
    {
        PAGESETUP settings = settingsOf(setup);
        KXJOB job{.name = "page", .queue = QUEUE_RENDER};
        const RENDEROBJECT page = pageOf(setup);
        std::unique_ptr<RENDEROBJECT> previews, colours;
        // Read after the profiles have been written, so that making them doesn't count towards the
        // tables.
        const double before = peakMegabytes();
        const double start = BENCH::seconds(
            [&] {
                // Both results stay alive until the end, so the memory figure covers the two sets
                // of tables together.
                previews = printPreviewInit(page, job, settings, nullptr);
                colours = colourspaceInit(page, job, settings, nullptr);
            },
            1);
        if (!previews || !colours) return false;
        bench.figure(name + "_start", start * 1000, "ms for the tables of colours and previews");
        bench.figure(name + "_memory", peakMegabytes() - before, "MB");

        SCANLINEBUF format = page.output;
        // The whole page is painted into one buffer beforehand, which keeps the painting out of
        // the timing. The buffers are also allocated after the memory figure was taken.
        format.lines = page.height;
        const auto lines = scanlinebufAlloc(format), inks = scanlinebufAlloc(colours->output);
        paint(*lines);
        const double seconds = BENCH::seconds(
            [&] {
                for (unsigned y = 0; y < page.height; ++y)
                    static_cast<PURESTAGE&>(*colours).ReadScanline(lines->line(y), *inks, y);
            },
            3);
        // A page has 8640 * 256 pixels, about 2.2 million, so a tenth of a second would be 22
        // Mpixel/s.
        bench.figure(name + "_lines", page.width / 1e6 * page.height / seconds, "Mpixel/s on one core");
        return true;
    }

private:
    void TestBody() override {}

    PAGESETUP settingsOf(const SETUP& setup)
    {
        const auto profileOf = [](const std::string& name, unsigned inks) {
            // Four inks get the CMYK signature, other counts that of an N-colour space.
            TESTPROFILE::save("lib/icc/" + name,
                              inks == 4 ? cmsSigCmykData : static_cast<cmsColorSpaceSignature>(nclrSignature(inks)),
                              inks);
            return name;
        };
        PAGESETUP settings = pagesetup(setup.driver);
        settings.colourspace = setup.inks ? CS_NCOLOUR : CS_CMYK;
        settings.rgb_profile = "monitors/sRGB.icc";
        // Sources of three channels still get a press of four inks, while 7 or 12 plates get a
        // press with as many.
        settings.press_profile = profileOf("press.icc", std::max(4u, setup.channels));
        settings.output_profile = setup.inks ? profileOf("printer.icc", setup.inks) : "match/cmyk.icc";
        settings.intent = settings.intent_rgb = 1;
        settings.options2 = OPTION2_COLOUR_MANAGEMENT;
        settings.options3 = OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED;
        return settings;
    }

    static RENDEROBJECT pageOf(const SETUP& setup)
    {
        RENDEROBJECT page;
        page.output = {.width = 8640, .bits = setup.bits, .channels = setup.channels, .colourspace = setup.source};
        page.colourspace = setup.source;
        page.channels = page.colour_channels = setup.channels;
        page.width = page.output.width;
        page.height = 256;
        page.x_resolution = page.y_resolution = 360;
        // The first four channels take band types 1 to 4, and each later one repeats 5: seven
        // plates end with three of that type.
        for (unsigned i = 0; i < setup.channels; ++i)
            page.colours.push_back(*KXBandTypeToColour(static_cast<BANDTYPE>(std::min(i + 1, 5u))));
        return page;
    }
};

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    for (const SETUP& setup : setups) {
        const std::string name = std::string("setup_") + setup.name;
        // One run yields all three figures, so a set-up is skipped only if none of them is wanted.
        if (!bench.wanted(name + "_start") && !bench.wanted(name + "_memory") && !bench.wanted(name + "_lines"))
            continue;
        if (::fork() == 0) {
            // The temporary ends with this statement, so TearDown has run before the child exits.
            // The child never returns to the loop, and _exit spares it the exit handlers inherited
            // from the parent.
            const bool measured = FIRSTPAGE().measure(setup, name, bench);
            ::_exit(measured ? 0 : 1);
        }
        // Waiting here keeps the set-ups from competing for the processor. A child that failed or
        // crashed ends the benchmark, as does a failed fork, which leaves nothing to wait for.
        if (int status = 0; ::wait(&status) < 0 || status != 0) return 1;
    }
}
