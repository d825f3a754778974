// The road from an imaged page to a driver that throws its data away: its speed on some or all cores, and the memory
// that it takes.

#include "benchmarks/bench.h"
#include "kxlib/files/files.h"
#include "kxlib/raster/ovimg.h"
#include "shared/render/steps/render_job.h"
#include "tests/support/render_fixture.h"

#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>

// Soft tones with grain, as photographs have them.
static std::string photograph(unsigned width, unsigned height, double resolution)
{
    // Writes a CMYK page line by line, so only one line is held here, and returns its path. The
    // caller has to move or delete the file.
    const std::string path = GetScratchFile(KXGetVariables()->print_dir + "/photograph", ".ovg");
    auto file = OVIMG_Create(path, {.width = width,
                                    .height = height,
                                    .image_type = OVIMG_TYPE_CMYK,
                                    .x_resolution = resolution,
                                    .y_resolution = resolution,
                                    .colour_count = 4,
                                    .tiled = true});
    std::vector<std::uint8_t> line(std::size_t{width} * 4);
    // A fixed start gives the same grain in each run, so figures can be compared. The product
    // wraps round, as unsigned numbers may.
    unsigned grain = 1;
    for (unsigned y = 0; y < height; ++y) {
        for (std::size_t i = 0; i < line.size(); ++i) {
            grain = grain * 1664525 + 1013904223;
            line[i] = static_cast<std::uint8_t>(((i % width) / 97 + y / 31 + (i / width) * 50) % 200 + (grain >> 29));
        }
        OVIMG_WriteScanline(*file, line.data(), y);
    }
    OVIMG_Close(std::move(file));
    return path;
}

// Work in a process of its own: with its own cores and its own memory.
template <class Work> static bool apart(const Work& work)
{
    // The child works on a copy of the parent's memory, so only its exit code and what it writes
    // to files or the terminal come back. _Exit skips the destructors and exit handlers that the
    // child has inherited and that are the parent's to run.
    const pid_t child = ::fork();
    if (!child) std::_Exit(work() ? 0 : 1);
    int status = 0;
    ::waitpid(child, &status, 0);
    // A child that was killed by a signal has a status other than 0, too, so a crash counts as a
    // failure.
    return status == 0;
}

// For a printer of eleven inks, with dots of two sizes.
class PAGE : public Installation {
public:
    PAGE(double inches, double resolution, unsigned height)
    {
        // No test runner drives this fixture, so the constructor and the destructor call SetUp and
        // TearDown themselves.
        SetUp();
        const unsigned width = static_cast<unsigned>(inches * resolution);
        pagesetup_ = pagesetup("eleven");
        pagesetup_.x_resolution = resolution;
        pagesetup_.options3 |= OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED;
        job_ = {.name = "photograph", .id = 1, .queue = QUEUE_RENDER, .pagesetup_key = pagesetup_.key};
        job_.output_pages = {{.width = width,
                              .height = height,
                              .x_resolution = resolution,
                              .y_resolution = resolution,
                              .type = PAGE_IMAGED,
                              .files = {{.path = "page.ovg"}}}};
        // The photograph is drawn in a child, so that the memory this takes doesn't count in the
        // peak that main() reads for the rendering process.
        apart([&] {
            std::filesystem::rename(photograph(width, height, resolution), "page.ovg");
            return true;
        });
    }
    ~PAGE() override { TearDown(); }
    PAGESETUP& setup() { return pagesetup_; }
    bool render() const
    {
        // RenderJob changes its job, and gets the set-up by value. With a fresh copy of both,
        // render() can be timed several times over the same page.
        KXJOB copy = job_;
        ABORTFLAG abort = 0;
        return RenderJob(copy, abort, KXSTEPLOG(copy.id), pagesetup_) == 0;
    }

private:
    // The test base class demands a body; nothing calls this one.
    void TestBody() override {}
    PAGESETUP pagesetup_;
    KXJOB job_;
};

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    bool good = true;
    for (const unsigned cores : {1, 2, 4, 8}) {
        const std::string name = "pipeline_" + std::to_string(cores);
        if (!bench.wanted(name)) continue;
        // &= doesn't short-circuit, so the other sizes still run after one has failed.
        good &= apart([&] {
            cpu_set_t set;
            CPU_ZERO(&set);
            // Threads inherit the cores of the thread that starts them, so the limit has to be set
            // before the page is made and rendered.
            for (unsigned i = 0; i < cores; ++i) CPU_SET(i, &set);
            ::sched_setaffinity(0, sizeof set, &set);
            const PAGE page(24, 720, 8000);
            bool rendered = true;
            const double seconds = BENCH::seconds([&] { rendered &= page.render(); }, 5);
            // 24 inches at 720 dpi are 17280 pixels; times 8000 lines, that is 138.24 million. In
            // 2 seconds it makes 69.12 Mpx/s.
            bench.figure(name, 24 * 720 * 8000 * 1e-6 / seconds, "Mpx/s");
            return rendered;
        });
    }
    constexpr int ordered = 8, diffused = 3;  // screening methods
    constexpr unsigned turned = ROTATION_90 << 6;
    // clang-format off
    const struct { const char* name; double inches, resolution; unsigned height; int screening; unsigned options1 = 0, options3 = 0; } pages[] = {
        {"pipeline_memory_24_inches",          24,  720,  3000, diffused},
        {"pipeline_memory_24_inches_long",     24,  720, 18000, diffused},
        {"pipeline_memory_24_inches_turned",   24,  720,  9000, ordered, turned},
        {"pipeline_memory_44_inches",          44, 1200,  3000, diffused},
        {"pipeline_memory_44_inches_16_bits",  44, 1200,  3000, diffused, 0, OPTION3_16BIT},
    };
    // clang-format on
    for (const auto& each : pages) {
        if (!bench.wanted(each.name)) continue;
        // The peak of a process never falls. In one shared process, a small page after a large one
        // would show the figure of the large one.
        good &= apart([&] {
            PAGE page(each.inches, each.resolution, each.height);
            page.setup().screening_method = each.screening;
            page.setup().options1 |= each.options1;
            page.setup().options3 |= each.options3;
            const bool rendered = page.render();
            rusage usage{};
            ::getrusage(RUSAGE_SELF, &usage);
            // Linux gives the peak in units of 1024 bytes: 512000 becomes 500.
            bench.figure(each.name, usage.ru_maxrss / 1024.0, "MB");
            return rendered;
        });
    }
    return good ? 0 : 1;
}
