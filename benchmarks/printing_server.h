#pragma once
// The installed server with one page set-up, whose printer is offline, so that its print files stay in the print queue.

#include "benchmarks/server.h"

#include "kxlib/jobs/jobs.h"

#include <functional>

inline double peakMegabytes(const std::string& process)
{
    std::ifstream status("/proc/" + process + "/status");
    for (std::string word; status >> word;)
        if (double kilobytes; word == "VmHWM:" && status >> kilobytes) return kilobytes / 1024;
    return 0;
}

class PRINTINGSERVER : public BENCHSERVER {
public:
    using BENCHSERVER::BENCHSERVER;

    // Seconds from the job's entry, which follows the last write to its spool file, until each page has its print file.
    double print(
        const std::string& file, std::size_t pages, const std::function<void()>& meanwhile = [] {})
    {
        const auto page_setup = connection->askFor<TYPE_DBASEFILEINFO>(
            KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})});
        connection->ask(KXLP_SUBMIT_JOB,
                        {PACKETITEM::make<TYPE_JOBREQUEST>({.pagesetup_key = page_setup.key, .name = "page"})}, file);
        const auto start = std::chrono::steady_clock::now();
        while (jobs(QUEUE_PRINT).size() < pages) {
            meanwhile();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            if (std::chrono::steady_clock::now() - start > std::chrono::minutes(10))
                throw SERVERERROR("The pages aren't printed");
        }
        const auto end = std::filesystem::file_time_type::clock::now();
        const auto job = connection->askFor<TYPE_KXJOB>(
            KXLP_GET_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.job_id = jobs(QUEUE_PRINT).front()})});
        const double seconds =
            std::chrono::duration<double>(
                end - std::filesystem::last_write_time(root / job.input_pages.at(0).received_files.at(0).path))
                .count();
        const RIPJOBPAGE& page = *KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
        page_megapixels = 1e-6 * page.width * page.height;
        connection->ask(KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>({jobs(QUEUE_PRINT)})});
        return seconds;
    }

    double page_megapixels = 0;  // of the first page of the last print

    std::vector<unsigned> jobs(KXQUEUE queue)
    {
        return connection
            ->askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS,
                                     {PACKETITEM::make<TYPE_DBREQUEST>({.value = static_cast<int>(queue)})})
            .ids;
    }
};
