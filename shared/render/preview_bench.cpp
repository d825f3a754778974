// What previews and ink totals add to a page on its way from the imaged-page file to the print file of the ready-made printer.
#include "benchmarks/bench.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "shared/render/job_step.h"
#include "shared/render/render_job.h"
#include "shared/render/stages.h"
#include "shared/render/tables.h"

#include <cmath>
#include <filesystem>
#include <set>
#include <sys/resource.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// A photograph's tones with some grain; paper around it.
void writePage(const std::string& path, unsigned width, unsigned height, double resolution)
{
    const auto file = OVIMG_Create(path, {.width = width, .height = height, .compression = OVIMG_COMPRESS_QUICK, .image_type = OVIMG_TYPE_CMYK,
                                          .x_resolution = resolution, .y_resolution = resolution, .tiled = true});
    const auto line = scanlinebufAlloc({.width = width, .channels = 4, .colourspace = CS_CMYK});
    unsigned grain = 1;
    for (unsigned y = 0; y < height; ++y) {
        for (unsigned channel = 0; channel < 4; ++channel)
            for (unsigned x = width / 20; x < width - width / 20; ++x) {
                // The grain comes from a fixed start value, so each run of the program writes the
                // same page. Unsigned arithmetic wraps here as intended by such a generator.
                grain = grain * 1664525 + 1013904223;
                // The top three bits add 0 to 7 as grain. At x 6000 in the first line, channel 0
                // gets 100 to 107; larger sums wrap at 256.
                line->plane(channel)[x] = static_cast<std::uint8_t>((x * (channel + 1) / 60 + y / 50 + (grain >> 29)) & 255);
            }
        OVIMG_WriteScanlineSB(*file, *line, y);
    }
    OVIMG_Flush(*file);
}

double processorSeconds()
{
    rusage used;
    ::getrusage(RUSAGE_SELF, &used);
    // User and system time of all threads of the process together; a difference of two readings is
    // the cost of what ran between them.
    return static_cast<double>(used.ru_utime.tv_sec + used.ru_stime.tv_sec) + static_cast<double>(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

// Processor time adds up over the cores, so it can exceed the wall time when blocks of lines run
// in parallel.
struct COST { double processor = 0, wall = 0; };

// Renders the page without those stages.
COST render(const KXJOB& page, PAGESETUP pagesetup, const std::set<STAGEINIT>& left_out)
{
    // Must outlive the pipeline, which keeps pointers to rows. Stages are told apart by their Init
    // function, not by name.
    std::vector<STAGEROW> table;
    for (const STAGEROW& row : rendering_pipeline)
        if (!left_out.count(row.init)) table.push_back(row);
    // Stages may change job and page setup, so each run works on copies and starts from the same
    // state.
    KXJOB job = page;
    ABORTFLAG abort = 0;
    const double before = processorSeconds();
    COST cost;
    cost.wall = BENCH::seconds([&] {
        RENDERPIPELINE pipeline(table, job, pagesetup, abort);
        if (pipeline.initPage(job, pagesetup) || pipeline.runPage(job)) std::puts("the page failed");
    }, 1);
    cost.processor = processorSeconds() - before;
    // Done after both clocks have been read, so tidying up doesn't count as page work.
    cleanupRenderJobPages(job);
    return cost;
}

}   // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("previews")) return 0;
    // Held in memory, which keeps the disk out of the figures; the process number keeps two
    // benches apart.
    const fs::path root = "/dev/shm/kx_preview_bench_" + std::to_string(::getpid()), tree = KX_TREE;
    fs::create_directories(root / "etc");
    if (std::system(("cmake --install '" + tree.parent_path().string() + "' --prefix '" + root.string() + "' >/dev/null").c_str()) != 0) return 1;
    // The configuration, the database, the drivers and the page file are all named relative to
    // this directory.
    fs::current_path(root);
    KXStartLibrary(KXROLE_SERVER);
    KXCreateDefaultConfigFile("etc/kx.conf");
    KXReadConfiguration("etc/kx.conf");
    if (KXInitDB("lib/defaultkx", KXDB_OWNER, {}) || KXInitialiseJobQueue({})) return 1;
    kxdrivers = {"lib/drivers", KXGetOutputDriverList("lib/drivers")};

    KXJOB job{.name = "page", .id = AllocateJobNo(), .queue = QUEUE_RENDER, .copies = 1};
    const int id = KXGetFirstDBFileId(TYPE_PAGESETUP);
    PAGESETUP pagesetup = *KXGetDBFileUsingId<TYPE_PAGESETUP>(id);
    pagesetup.key = job.pagesetup_key = KXDBFindKeyFromId(id);
    if (loadMediaIntoPagesetupUsingKXJOB(pagesetup, job)) return 1;
    constexpr unsigned width = 12000, height = 9000;
    writePage("raster/page.ovg", width, height, pagesetup.x_resolution);
    // The page has the same resolution both ways, as writePage gave the file, although the page
    // setup may have two.
    job.output_pages.push_back({.width = width, .height = height, .x_resolution = pagesetup.x_resolution, .y_resolution = pagesetup.x_resolution, .type = PAGE_IMAGED,
                                .files = {{.path = "raster/page.ovg", .plates = {{SEP_CMYK, SEP_CMYK}}}}});

    const std::set<STAGEINIT> previews{previewInit, printPreviewInit}, all{previewInit, printPreviewInit, calculateInkUsageInit}, ink{calculateInkUsageInit};
    std::vector<double> processor[4], wall[4];
    // The four variants take turns within a round, so a machine that slows down over time burdens
    // them all and not just the last.
    for (int run = 0; run < 5; ++run)
        for (const auto& [place, left_out] : {std::pair(0, std::set<STAGEINIT>()), std::pair(1, previews), std::pair(2, ink), std::pair(3, all)}) {
            const COST cost = render(job, pagesetup, left_out);
            processor[place].push_back(cost.processor);
            wall[place].push_back(cost.wall);
        }
    // The third of five sorted values, so one disturbed run doesn't move the figure.
    const auto middle = [](std::vector<double>& values) { return std::sort(values.begin(), values.end()), values[values.size() / 2]; };
    const double whole = middle(processor[0]), time = middle(wall[0]);
    bench.figure("page_work", whole, "processor seconds");
    bench.figure("page_render", width / 1e6 * height / time, "Mpixel/s");
    // The share that disappears with the stages: 10 seconds with them and 9 without give 10 %.
    // Noise can push a small share below zero.
    bench.figure("previews_of_page_work", 100 * (1 - middle(processor[1]) / whole), "%");
    bench.figure("ink_totals_of_page_work", 100 * (1 - middle(processor[2]) / whole), "%");
    bench.figure("previews_and_ink_of_page_work", 100 * (1 - middle(processor[3]) / whole), "%");
    bench.figure("previews_and_ink_of_page_time", 100 * (1 - middle(wall[3]) / time), "%");
    KXShutdownJobQueue();
    KXCloseDB();
    // Steps out of the tree before deleting it.
    fs::current_path("/");
    fs::remove_all(root);
}
