// The raster half of the road through the system's own stages: TIFF file, colours, screen, packed planes in a file.
// Beside it a rod that does only that. All files lie in memory.
#include "benchmarks/bench.h"
#include "benchmarks/rod.h"
#include "filters/common/job_file.h"
#include "kxlib/raster/kernels.h"
#include "shared/render/stages/stages.h"
#include "tests/support/render_fixture.h"

#include <cstdlib>
#include <thread>

namespace {

// Each plane of a line with its length before it.
struct Pack final : PURESTAGE {
    // The output line starts with four bytes for the length of all that follows. Then comes for
    // each plane its number, its packed length in two bytes, low byte first, and the packed bytes,
    // the same record as in the rod.
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        std::uint8_t* to = output.pixels + 4;
        for (unsigned i = 0; i < input.channels; ++i) {
            const std::size_t length = KXPackbits_Compress(input.plane(i), to + 3, input.bytes_per_plane_line());
            to[0] = static_cast<std::uint8_t>(i), to[1] = static_cast<std::uint8_t>(length),
            to[2] = static_cast<std::uint8_t>(length >> 8);
            to += length + 3;
        }
        // The length leaves out its own four bytes. It is copied in the machine's byte order, and
        // Write reads it back the same way.
        const auto all = static_cast<std::uint32_t>(to - output.pixels - 4);
        std::memcpy(output.pixels, &all, 4);
        return 0;
    }
};
struct Write final : ORDEREDSTAGE {
    ~Write() override { std::fclose(file); }
    // Writes only the used part of the line, as the first four bytes tell; the buffer is as wide
    // as the worst case. A short write is reported as -1.
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned) override
    {
        std::uint32_t length = 0;
        std::memcpy(&length, input.pixels, 4);
        return std::fwrite(input.pixels + 4, 1, length, file) == length ? 0 : -1;
    }
    std::FILE* file = std::fopen("ours.prn", "wb");
};

STAGE_INIT(packInit)
{
    auto stage = std::make_unique<Pack>();
    CopyRenderPipelineParameters(*stage, producer);
    const std::size_t plane = producer.output.bytes_per_plane_line();
    stage->output.bits = 8;
    // Four bytes for the total, and for each plane its bytes, one count byte per 128, three header
    // bytes and one more count byte for a last incomplete group. Four planes of 1080 bytes give 4
    // + 4 * 1092 = 4372.
    stage->output.width = static_cast<unsigned>(4 + producer.output.channels * (plane + plane / 128 + 4));
    stage->output.channels = 1;
    return stage;
}
STAGE_INIT(writeInit)
{
    auto stage = std::make_unique<Write>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    return stage;
}

class ROAD : public Installation {
public:
    // This is a test fixture used without a test runner, so the constructor and destructor call
    // SetUp and TearDown themselves, and TestBody stays empty.
    ROAD()
    {
        drivers = "rod_drivers";
        SetUp();
        kxinputfilters = {KX_TREE "/lib/inputfilters", KXGetInputFilterList(KX_TREE "/lib/inputfilters")};
    }
    ~ROAD() override { TearDown(); }

    // Seconds from the file to its planes. The rod builds its table in every run; so that no cache helps us, each run's
    // profile has another byte where its header is free.
    double run(int number)
    {
        // copy_file throws if the target exists, so each number can be used only once in the life
        // of a ROAD.
        std::filesystem::copy_file("lib/icc/monitors/sRGB.icc", "lib/icc/" + profileName(number));
        // Opened for reading and writing, as writing alone would empty the file. Offset 127 is the
        // last byte of the 128-byte ICC header.
        std::fstream("lib/icc/" + profileName(number), std::ios::in | std::ios::out | std::ios::binary)
            .seekp(127)
            .put(static_cast<char>(number));

        // Starts after the profile has been made, so copying it does not count.
        const auto start = std::chrono::steady_clock::now();
        PAGESETUP setup = pagesetup("onebit");
        setup.x_resolution = setup.y_resolution = 360;
        setup.rgb_profile = profileName(number);
        setup.output_profile = "match/cmyk.icc";
        setup.intent_rgb = 1;
        setup.screening_method = 8;
        setup.options3 = OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED;
        KXJOB job{.name = "page", .type = JOBTYPE_TIFF};
        job.input_pages = {{.received_files = {{.path = "page.tif"}}}};
        constexpr auto always = [](const KXJOB&, const PAGESETUP&) { return 1; };
        // The order of the rows is the way of the data: file, colours, screen, packing, writing.
        // Pack and Write take their line sizes from the stage before them, so a row cannot be
        // moved without regard to its neighbours.
        const STAGEROW rows[] = {{ifilterInit, always, "ifilter"},
                                 {colourspaceInit, always, "colourspace"},
                                 {screeningInit, always, "screening"},
                                 {packInit, always, "pack"},
                                 {writeInit, always, "write"}};
        ABORTFLAG abort = 0;
        RENDERPIPELINE pipeline(rows, job, setup, abort);
        if (pipeline.initPage(job, setup)) std::exit(1);
        // Taken between initPage and runPage, so it covers building the pipeline and setting up
        // the page, but no lines.
        started = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        if (pipeline.runPage(job)) std::exit(1);
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    }
    double started = 0;  // seconds until the first line

private:
    void TestBody() override {}
    static std::string profileName(int number) { return "rgb" + std::to_string(number) + ".icc"; }
};

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("render_tiff_vs_rod_table") && !bench.wanted("render_tiff_start")) return 0;
    ::setenv("TMPDIR", "/dev/shm", 1);
    ROAD road;
    // A row of 8640 RGB pixels has 25920 bytes, so the strip size of 3317760 makes 128 rows a
    // strip and 102 strips for the page. The rod's threads share out the work in these strips.
    const std::string draw = KX_TREE
        "/../bench/make_page page.pdf && gs -q -dNOPAUSE -dBATCH -r360 -sDEVICE=tiff24nc -dMaxStripSize=3317760 -o page.tif page.pdf";
    if (std::system(draw.c_str())) return 1;
    // The page is 24 by 36 inches at 360 dpi, about 112 million pixels. Its width is 270 * 32, as
    // the rod needs.
    constexpr double pixels = 8640.0 * 12960 / 1e6;
    // The first run gives the start figure alone; its total time is not used. The loop below
    // therefore numbers its runs from 1.
    road.run(0);
    bench.figure("render_tiff_start", road.started * 1000, "ms until the first line of a new set-up's first page");
    const auto rod = [](RODCOLOURS colours) {
        return runRod("page.tif", "lib/icc/monitors/sRGB.icc", "lib/icc/match/cmyk.icc", "rod.prn",
                      std::thread::hardware_concurrency(), colours);
    };
    std::vector<double> ours, lcms, table;
    // The three take turns in each round, so that a change in the machine's speed meets them all
    // alike.
    for (int i = 0; i < 9; ++i) {
        lcms.push_back(rod(RODCOLOURS::LCMS));
        table.push_back(rod(RODCOLOURS::OWN_TABLE));
        ours.push_back(road.run(i + 1));
    }
    const double seconds = BENCH::median(ours);
    bench.figure("render_tiff", pixels / seconds,
                 "Mpx/s from a TIFF file to screened planes, with the building of its table");
    // The rod's time over ours: 0.6 s against 0.3 s gives 2, so above 1 the system is the faster
    // one.
    bench.figure("render_tiff_vs_rod", BENCH::median(lcms) / seconds, "times as fast as a bare loop over lcms2");
    bench.figure("render_tiff_vs_rod_table", BENCH::median(table) / seconds,
                 "times as fast as that loop with a table of its own");
}
