// A queue of 100,000 jobs as they are: page set-up and media set-up attached, four output pages, a thousand with a profile.

#include "benchmarks/bench.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/system/start.h"

#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr unsigned amount = 100000;

KXJOB realJob(unsigned id)
{
    KXJOB job{.name = "poster " + std::to_string(id), .id = id, .status = JOBSTATUS_WAITING, .queue = id % 10 ? QUEUE_DONE : QUEUE_RENDER, .pagesetup_key = {1, 1}};
    job.pagesetup = PAGESETUP{.copies = id % 50};
    job.media = MEDIASETUP{.driver_file_name = "sc_p9500.so", .sheet_width = id % 50 + 1.0, .device_spots = std::vector<CMYKCOLOUR>(8)};
    job.input_pages = {{.received_files = {{.path = "spool/poster_" + std::to_string(id) + ".pdf", .size = 1 << 20}}}};
    if (id % 100 == 0) {
        std::vector<unsigned char> profile(500000);
        for (std::size_t i = 0; i < profile.size(); ++i) profile[i] = static_cast<unsigned char>(i * id >> 7);
        job.input_pages[0].icc_profile = std::move(profile);
    }
    for (const RIPJOBPAGETYPE type : {PAGE_IMAGED, PAGE_PRINT, PAGE_IMAGED_INK, PAGE_RENDERED_INK})
        job.output_pages.push_back({.width = 10000, .height = 20000, .type = type, .files = {{.path = "raster/poster_" + std::to_string(id), .plates = std::vector<PAGEFILETYPE>(4)}},
                                    .colours = std::vector<CMYKCOLOUR>(8), .bits = std::vector<unsigned>(8, 8)});
    return job;
}

double usedMegabytes()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("jobs_restart_100000")) return 0;
    namespace fs = std::filesystem;
    const fs::path root = fs::temp_directory_path() / ("jobs_bench_" + std::to_string(::getpid()));
    fs::create_directories(root / "etc");
    fs::create_directories(root / "lib");
    fs::current_path(root);
    KXCreateDefaultConfigFile("etc/kx.conf");
    KXReadConfiguration("etc/kx.conf");

    if (::fork() == 0) {
        if (KXInitialiseJobQueue({}) != 0) ::_exit(1);
        const double added = BENCH::seconds([] {
            for (unsigned id = 1; id <= amount; ++id) KXJobAddToQueue(realJob(id));
        }, 1);
        bench.figure("jobs_add", amount / added, "jobs/s");
        ::_exit(0);                                    // without a shutdown, like a kill
    }
    ::wait(nullptr);

    unsigned found = 0;
    const double restart = BENCH::seconds([&] {
        KXInitialiseJobQueue({});
        for (const KXQUEUE queue : {QUEUE_RENDER, QUEUE_DONE}) found += static_cast<unsigned>(KXJobGetQueueAsJobids(queue, false).size());
        found += KXJobGetNextJob(QUEUE_RENDER) != nullptr;
    }, 1);
    if (found != amount + 1) return 1;
    bench.figure("jobs_restart_100000", restart, "s");
    const double read = BENCH::seconds([] {
        for (unsigned id = 1; id <= amount; ++id) KXJobFindByJobIDReadonly(id);
    }, 1);
    bench.figure("jobs_restart_100000_memory", usedMegabytes(), "MB");     // with each record asked for once
    bench.figure("jobs_restart_100000_read_all", read, "s");

    constexpr int times = 20000;
    const double told = BENCH::seconds([] {
        for (int i = 0; i < times; ++i) KXJobSetPercentage(10, i % 100);
    });
    bench.figure("jobs_restart_100000_progress", told / times * 1e6, "us");
    const double next = BENCH::seconds([] {
        for (int i = 0; i < times; ++i) KXJobGetNextJob(QUEUE_RENDER);
    });
    bench.figure("jobs_restart_100000_next", next / times * 1e6, "us");
    const double moved = BENCH::seconds([] {
        for (unsigned id = 10; id <= 10 * 1000; id += 10) KXJobPushToDoneQueue(id);
    }, 1);
    bench.figure("jobs_restart_100000_move", moved / 1000 * 1e6, "us");
    KXShutdownJobQueue();
    fs::current_path("/");
    fs::remove_all(root);
    return 0;
}
