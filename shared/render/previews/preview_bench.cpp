// What previews and ink totals add to a page on its way from a PDF file to the print file of the ready-made printer:
// the page is imaged and rendered with and without their stages, turn by turn. All files lie in memory.
#include "benchmarks/bench.h"
#include "filters/common/job_file.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "shared/render/job/job_step.h"
#include "shared/render/stages/stages.h"
#include "shared/render/stages/tables.h"

#include <filesystem>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// The installed system without its daemon.
class SYSTEM {
public:
    // Installs the build tree into a directory of its own, then makes the test page and opens the
    // store and the job queue there. The order matters: the configuration file is written before
    // it is read, and the database is opened before the queue. If the install command fails, the
    // constructor returns with `good` still false, so main has to look at `good` before it prints
    // a page.
    SYSTEM()
    {
        const fs::path build = fs::path(KX_TREE).parent_path();
        fs::create_directories(root_ / "etc");
        // Later paths such as "etc/kx.conf", "lib/drivers" and "page.pdf" are relative, so the
        // process has to stand in the new directory first.
        fs::current_path(root_);
        const std::string install = "cmake --install '" + build.string() + "' --prefix . >/dev/null && '" +
                                    build.string() + "/bench/make_page' page.pdf";
        if (std::system(install.c_str()) != 0) return;
        KXStartLibrary(KXROLE_SERVER);
        KXCreateDefaultConfigFile("etc/kx.conf");
        KXReadConfiguration("etc/kx.conf");
        good = KXInitDB("lib/defaultkx", KXDB_OWNER, {}) == 0 && KXInitialiseJobQueue({}) == 0;
        kxdrivers = {"lib/drivers", KXGetOutputDriverList("lib/drivers")};
        kxinputfilters = {"lib/inputfilters", KXGetInputFilterList("lib/inputfilters")};
    }
    // Closes the queue before the database, the reverse of opening. The process then leaves the
    // directory, so that its working directory isn't one that has been deleted.
    ~SYSTEM()
    {
        KXShutdownJobQueue();
        KXCloseDB();
        fs::current_path("/");
        fs::remove_all(root_);
    }
    bool good = false;

private:
    // The process number keeps two benchmarks that run at once out of each other's files.
    const fs::path root_ = "/dev/shm/kx_preview_bench_" + std::to_string(::getpid());
};

struct TIMES {
    std::vector<double> imaging, rendering;
};

// Seconds; negative: the page failed.
double runStep(std::span<const STAGEROW> rows, bool with_previews, KXJOB& job, PAGESETUP pagesetup)
{
    // A copy, since the shared table must stay whole for the runs that keep the stages.
    std::vector<STAGEROW> table(rows.begin(), rows.end());
    if (!with_previews)
        std::erase_if(table, [](const STAGEROW& row) {
            return row.init == previewInit || row.init == printPreviewInit || row.init == calculateInkUsageInit;
        });
    ABORTFLAG abort = 0;
    bool failed = false;
    // Building and tearing down the pipeline are timed too, as both happen inside the lambda.
    const double seconds = BENCH::seconds(
        [&] {
            RENDERPIPELINE pipeline(table, job, pagesetup, abort);
            failed = pipeline.initPage(job, pagesetup) || pipeline.runPage(job);
        },
        1);
    return failed ? -1 : seconds;
}

// Sends one new job through both steps. A failed step is recorded as -1, and the false returned
// makes main stop before such a time can reach a median.
bool printPage(bool with_previews, TIMES& times)
{
    KXJOB job{.name = "page", .id = AllocateJobNo(), .queue = QUEUE_IMAGE, .copies = 1};
    job.type = JOBTYPE_PDF;
    job.input_pages = {{.received_files = {{.path = "page.pdf"}}}};
    const int id = KXGetFirstDBFileId(TYPE_PAGESETUP);
    PAGESETUP pagesetup = *KXGetDBFileUsingId<TYPE_PAGESETUP>(id);
    pagesetup.key = job.pagesetup_key = KXDBFindKeyFromId(id);
    if (loadMediaIntoPagesetupUsingKXJOB(pagesetup, job)) return false;

    const double imaging = runStep(imaging_pipeline, with_previews, job, pagesetup);
    // The same job goes on, so that rendering starts from the pages imaging left in it.
    job.queue = QUEUE_RENDER;
    const double rendering = imaging < 0 ? -1 : runStep(rendering_pipeline, with_previews, job, pagesetup);
    // Done after a failure as well: the files lie in memory and would pile up from run to run.
    cleanupRenderJobPages(job);
    cleanupImageJobPages(job);
    times.imaging.push_back(imaging);
    times.rendering.push_back(rendering);
    return rendering >= 0;
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("previews_page_time previews_and_ink_of_page_time previews_and_ink_of_rendering")) return 0;
    const SYSTEM system;
    TIMES with, without, first;
    // The first page goes into `first`, which no figure reads, so work done only once stays out of
    // the medians.
    if (!system.good || !printPage(true, first)) return 1;
    for (int run = 0; run < 7; ++run)
        if (!printPage(true, with) || !printPage(false, without)) return 1;

    // Imaging waits for Ghostscript and varies by more than a thumbnail costs; such a gain must not hide what rendering
    // loses.
    const auto cost = [&](std::vector<double> TIMES::*step) {
        // A gain counts as no cost: medians of 2.0 s with and 2.1 s without the stages give 0, not
        // -0.1.
        return std::max(0.0, BENCH::median(with.*step) - BENCH::median(without.*step));
    };
    const double rendering = BENCH::median(with.rendering), page = BENCH::median(with.imaging) + rendering;
    bench.figure("previews_page_time", page, "s (page.pdf, 24 x 36 inch at 600 dpi, previews of 196 dpi)");
    // Costs of 0.1 s in imaging and 0.2 s in rendering on a page of 6 s would give 5 %.
    bench.figure("previews_and_ink_of_page_time", 100 * (cost(&TIMES::imaging) + cost(&TIMES::rendering)) / page, "%");
    bench.figure("previews_and_ink_of_rendering", 100 * cost(&TIMES::rendering) / rendering, "% of that step's time");
}
