/*
 * Keeps the counts in a file whose mere presence at a start means that the last stop wasn't
 * orderly. So lastStopWasOrderly has to be asked before countInterruptions writes that file anew.
 */
#include "kxlib/jobs/interruptions.h"

#include "kxlib/files/stream.h"
#include "kxlib/system/start.h"

#include <cinttypes>
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace {

std::string path() { return KXGetVariables()->database_path + ".jobs.interrupted"; }

}  // namespace

bool lastStopWasOrderly()
{
    std::error_code error;
    return !std::filesystem::exists(path(), error);
}

std::map<ACTIVEJOB, unsigned> countInterruptions(const std::vector<ACTIVEJOB>& jobs)
{
    std::map<ACTIVEJOB, unsigned> before, now;
    std::ifstream lines(path());
    for (ACTIVEJOB job; lines >> job.id >> job.position >> job.copies_printed;) lines >> before[job];
    // A job read with 2 now gets 3. One whose position or copies have changed matches no old key
    // and starts at 1.
    for (const ACTIVEJOB& job : jobs) now[job] = before[job] + 1;
    KXREPLACEFILE file(path());
    if (!file.stream()) return now;
    for (const auto& [job, starts] : now)
        std::fprintf(file.stream(), "%u %" PRId64 " %u %u\n", job.id, job.position, job.copies_printed, starts);
    file.commit();
    return now;
}

void forgetInterruptions() { std::remove(path().c_str()); }
