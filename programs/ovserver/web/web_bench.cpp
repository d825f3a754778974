/*
 * Times the job statistics of the web server: inserting one record, and reporting a month or a
 * year out of 100,000 jobs. It works in a temporary installation of its own. The one record
 * inserted by the first measurement is multiplied by SQL into the whole history, which the reports
 * then read through answerHttpRequest.
 */
#include "benchmarks/bench.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/web/httpd.h"
#include "programs/ovserver/web/sqldb_jobstats.h"

#include <filesystem>
#include <unistd.h>

namespace fs = std::filesystem;

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("stats_month_100000") && !bench.wanted("stats_year_100000") && !bench.wanted("stats_insert"))
        return 0;
    const fs::path root = fs::temp_directory_path() / ("web_bench_" + std::to_string(::getpid()));
    fs::create_directories(root / "etc");
    // The configuration, the database and the web server's files are named by relative paths, so
    // this has to come before any of them is used.
    fs::current_path(root);
    KXCreateDefaultConfigFile("etc/kx.conf");
    KXReadConfiguration("etc/kx.conf");

    // A job's record with its set-ups takes some kilobytes; what varies in it can't be compressed.
    KXJOB job{.name = "Poster for the spring fair",
              .id = 7,
              .done_time = 1,
              .size = 123456789,
              .comment = "3 copies, \"matte\""};
    // The top byte of a product that wraps at 32 bits: i = 1 gives 158.
    for (unsigned i = 0; i < 1500; ++i) job.section_name += static_cast<char>(i * 2654435761u >> 24);
    // This runs whichever figure was asked for, since the row with id 1 that it leaves is the
    // pattern for the fill below.
    bench.figure("stats_insert", BENCH::seconds([&] { insertJobStats(job); }) * 1e3, "ms");

    // Twelve months of 30 days with 100,000 jobs.
    constexpr int month = 30 * 86400;
    SQLCONNECTION history;
    history.open("lib/databases/jobstats.db", "PRAGMA journal_mode = DELETE");
    std::string columns;
    // These columns are copied from the pattern row as they are, whereas done_time is computed for
    // each copy.
    for (const std::string& column : JobStatsDB::columns())
        if (column != "id" && column != "done_time") columns += column + ',';
    // Jobs lie 12 * 2,592,000 / 100,000 = 311 seconds apart in whole numbers, so i = 2 is done at
    // 622. The delete leaves just the pattern row, however many inserts the timing made.
    const std::string fill =
        "delete from jobstats where id>1; with recursive n(i) as (select 2 union all select i+1 from n where i<100000) "
        "insert into jobstats(" +
        columns + "done_time,jobpk) select " + columns + "i*" + std::to_string(12 * month / 100000) +
        ",jobpk from jobstats,n where id=1";
    if (history.run(fill.c_str()) != SQLITE_OK) return 1;
    history.close();

    // Asks for the sixth month, seconds 12,960,000 to 15,552,000.
    const auto report = [](const std::string& format) {
        return answerHttpRequest(
            {.path = "/api/jobstats." + format,
             .query = "fromdate=" + std::to_string(5 * month) + "&todate=" + std::to_string(6 * month),
             .host = "server"});
    };
    std::size_t size = 0;
    bench.figure("stats_month_100000", BENCH::seconds([&] { size = report("json").body.size(); }) * 1e3, "ms");
    for (const char* const format : {"xml", "csv"})
        bench.figure(std::string("stats_month_100000_") + format, BENCH::seconds([&] { report(format); }) * 1e3, "ms");
    bench.figure("stats_year_100000",
                 BENCH::seconds([] { answerHttpRequest({.path = "/api/jobstats.json", .host = "server"}); }, 3) * 1e3,
                 "ms");
    // Steps out of the directory before it is removed.
    fs::current_path("/");
    fs::remove_all(root);
    // The comparison becomes the exit code: a JSON report below 3,200,000 bytes gives 1.
    return size < 8000 * 400;  // it didn't hold the month's 8,333 jobs
}
