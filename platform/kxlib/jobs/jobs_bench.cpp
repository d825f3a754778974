// A queue of 100,000 jobs as they are: page set-up and media set-up attached, four output pages, a thousand with a
// profile.

#include "benchmarks/bench.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/system/start.h"
#include "tests/support/killed_writers.h"

#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr unsigned amount = 100000;

// The record depends on the id alone, so makeFiles can build it again to learn its paths. One job
// in ten is to be rendered, the others are finished. Copies and sheet width repeat after fifty
// ids, so many jobs carry equal attached set-ups.
KXJOB realJob(unsigned id)
{
    KXJOB job{.name = "poster " + std::to_string(id),
              .id = id,
              .status = JOBSTATUS_WAITING,
              .queue = id % 10 ? QUEUE_DONE : QUEUE_RENDER};
    job.pagesetup = PAGESETUP{.copies = id % 50};
    job.media = MEDIASETUP{
        .driver_file_name = "sc_p9500.so", .sheet_width = id % 50 + 1.0, .device_spots = std::vector<CMYKCOLOUR>(8)};
    job.input_pages = {{.received_files = {{.path = "spool/poster_" + std::to_string(id) + ".pdf", .size = 1 << 20}}}};
    if (id % 100 == 0) {
        std::vector<unsigned char> profile(500000);
        // The product with the id makes each of the thousand profiles different, so that none can
        // be stored in place of another.
        for (std::size_t i = 0; i < profile.size(); ++i) profile[i] = static_cast<unsigned char>(i * id >> 7);
        job.input_pages[0].icc_profile = std::move(profile);
    }
    for (const RIPJOBPAGETYPE type : {PAGE_IMAGED, PAGE_PRINT, PAGE_IMAGED_INK, PAGE_RENDERED_INK})
        job.output_pages.push_back(
            {.width = 10000,
             .height = 20000,
             .type = type,
             .files = {{.path = "raster/poster_" + std::to_string(id) + '.' + std::to_string(type),
                        .plates = std::vector<PAGEFILETYPE>(4)}},
             .colours = std::vector<CMYKCOLOUR>(8),
             .bits = std::vector<unsigned>(8, 8)});
    return job;
}

// The peak of resident memory since the process began, which is given in kilobytes; 0 if the
// system doesn't tell it.
double usedMegabytes()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

// A start looks through the directories, so the files are there too: the document, the imaged page and the print file.
// They are links to a few, which spares the disk.
void makeFiles()
{
    for (unsigned id = 1; id <= amount; ++id) {
        // A file system limits the links to one file. Each content therefore serves a thousand
        // jobs with three links each, and removing the name "content" leaves the links that were
        // made to it.
        if (id % 1000 == 1) {
            fs::remove("content");
            std::ofstream("content") << id;
        }
        const KXJOB job = realJob(id);
        fs::create_hard_link("content", job.input_pages[0].received_files[0].path);
        for (const std::size_t page : {0, 1}) fs::create_hard_link("content", job.output_pages[page].files[0].path);
    }
}

void fill(const BENCH& bench)
{
    // The child alone opens and fills the queue, so the parent, which has not opened it yet,
    // measures a real start. A child that fails isn't noticed here, but measureRestart then counts
    // too few jobs.
    if (::fork() == 0) {
        if (KXInitialiseJobQueue({}) != 0) ::_exit(1);
        const double added = BENCH::seconds(
            [] {
                for (unsigned id = 1; id <= amount; ++id) KXJobAddToQueue(realJob(id));
            },
            1);
        bench.figure("jobs_add", amount / added, "jobs/s");
        makeFiles();
        ::_exit(0);  // without a shutdown, like a kill
    }
    ::wait(nullptr);
}

// `call` gets the numbers from 1 to `times`, which can thus serve as job ids.
template <class Call> double microsecondsEach(unsigned times, Call call)
{
    return 1e6 / times *
           BENCH::seconds(
               [&] {
                   for (unsigned i = 1; i <= times; ++i) call(i);
               },
               1);
}

bool measureRestart(const BENCH& bench)
{
    fill(bench);
    std::size_t found = 0;
    const double restart = BENCH::seconds(
        [&] {
            KXInitialiseJobQueue({});
            for (const KXQUEUE queue : {QUEUE_RENDER, QUEUE_DONE}) found += KXJobGetQueueAsJobids(queue, false).size();
            found += KXJobGetNextJob(QUEUE_RENDER) != nullptr;
        },
        1);
    // 10,000 jobs to render, 90,000 finished ones, and 1 for the next job that was found. Any
    // other sum means that the restart lost something, and its time would be worthless.
    if (found != amount + 1) return false;
    bench.figure("jobs_restart_100000", restart, "s");
    bench.figure("jobs_restart_100000_list", BENCH::seconds([] { KXJobGetQueueAsJobids(QUEUE_DONE, false); }) * 1e3,
                 "ms");
    // This has to stand before the other figures that use single records, or it wouldn't be a
    // first read.
    bench.figure("jobs_restart_100000_first_read", microsecondsEach(amount, KXJobFindByJobIDReadonly), "us");
    bench.figure("jobs_restart_100000_memory", usedMegabytes(), "MB");  // with each record asked for once
    bench.figure("jobs_restart_100000_progress",
                 microsecondsEach(amount, [](unsigned i) { KXJobSetPercentage(10, i % 100); }), "us");
    bench.figure("jobs_restart_100000_next", microsecondsEach(amount, [](unsigned) { KXJobGetNextJob(QUEUE_RENDER); }),
                 "us");
    // Multiples of ten are the jobs in the render queue, so 10 to 10,000 are moved away.
    bench.figure("jobs_restart_100000_move",
                 microsecondsEach(1000, [](unsigned i) { KXJobsChange({{.id = 10 * i, .to = QUEUE_DONE}}); }), "us");

    // On a disk that stays too full, where no finished job has files left; the first call finds that out.
    constexpr std::uint64_t too_much = std::uint64_t{1} << 60;
    for (const char* const directory : {"spool", "raster"}) {
        fs::remove_all(directory);
        fs::create_directory(directory);
    }
    KXJobMakeRoom(too_much);
    bench.figure("jobs_restart_100000_make_room", microsecondsEach(1000, [](unsigned) { KXJobMakeRoom(too_much); }),
                 "us");
    KXShutdownJobQueue();
    return true;
}

// Ten writers are killed twenty times each. A run whose result isn't empty counts as one loss. The
// database goes after each writer, so the next one, and later measureRestart, begins without jobs.
bool measureKills(const BENCH& bench)
{
    int lost = 0;
    for (int queue = 0; queue < 10; ++queue) {
        KILLEDJOBWRITER writer;
        for (int kill = 0; kill < 20; ++kill) lost += !writer.run().empty();
        fs::remove(KXGetVariables()->database_path + ".jobs");
    }
    bench.figure("jobs_kills_lost", lost, "of 200 kills");
    return lost == 0;
}

}  // namespace

// All paths are relative, so everything happens in a directory of this process, which is left
// again before it is removed. The second measurement runs even if the first has failed, and either
// failure gives exit code 1.
int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    const fs::path root = fs::temp_directory_path() / ("jobs_bench_" + std::to_string(::getpid()));
    fs::create_directories(root / "lib");
    fs::current_path(root);
    KXCreateDefaultConfigFile("etc/kx.conf");
    KXReadConfiguration("etc/kx.conf");
    const bool kept = !bench.wanted("jobs_kills_lost") || measureKills(bench);
    const bool found = (!bench.wanted("jobs_restart_100000") && !bench.wanted("jobs_add")) || measureRestart(bench);
    fs::current_path("/");
    fs::remove_all(root);
    return kept && found ? 0 : 1;
}
