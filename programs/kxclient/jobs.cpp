/*
 * Interprets print jobs as the server reports them: what state they are in, how they look in a
 * list, and which options would repeat them. The small tests build on each other, from isJoined()
 * through ended() to goesOn(), and statusOf() and warningOf() use the same ones, so a job isn't
 * called done in one place and waiting in another. Jobs are fetched one by one by number and are
 * snapshots, so a job can be gone between the list and the request for it. The functions that
 * write advice for the user do so only at a terminal.
 */
#include "programs/kxclient/jobs.h"

#include "kxlib/output/pagesetup.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/measures.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <unistd.h>

const char* nameOf(KXQUEUE queue)
{
    const auto found = std::ranges::find(queues, queue, &std::decay_t<decltype(*queues)>::queue);
    return found == std::end(queues) ? "?" : found->name;
}

// 0 means that there is no queue of that name.
int queueNamed(const std::string& name)
{
    const auto found = std::ranges::find_if(queues, [&](const auto& row) { return name == row.name; });
    return found == std::end(queues) ? 0 : static_cast<int>(found->queue);
}

KXKEY_ELEMENT paperOf(const KXJOB& job)
{
    // A paper chosen for the job itself goes before that of its page set-up. The key may be unset
    // if neither has one.
    return job.media_key.isSet() || !job.pagesetup ? job.media_key : job.pagesetup->media_key;
}

bool isJoined(const KXJOB& job) { return job.queue == QUEUE_NESTED || job.queue == QUEUE_DUPLEXED; }

bool ended(const KXJOB& job) { return job.queue == QUEUE_DONE || isJoined(job); }

bool goesOn(const KXJOB& job) { return !ended(job) && job.status != JOBSTATUS_FAILED; }

bool isOnSheet(const KXJOB& job) { return isJoined(job) && !job.waits_for.empty(); }

// Also after some of its copies: only a job that is done keeps its percentage.
bool cancelled(const KXJOB& job) { return job.queue == QUEUE_DONE && job.percent == 0; }

std::string reasonOf(const KXJOB& job) { return job.waits_for.empty() ? "" : " (" + job.waits_for + ')'; }

const char* statusOf(const KXJOB& job)
{
    // Indexed by the job's status, so the order must be that of the JOBSTATUS_ values; a status
    // past the end gives "?".
    constexpr const char* names[] = {"active", "waiting", "held", "failed", "waiting for media", "available"};
    // Must come before the next test, because ended() is true of these jobs too and would make
    // them "done".
    if (isOnSheet(job)) return "waiting";
    if (ended(job)) return cancelled(job) ? "cancelled" : "done";
    return job.status < std::size(names) ? names[job.status] : "?";
}

std::optional<KXJOB> getJob(SERVERCONNECTION& server, unsigned id)
{
    try {
        return server.askFor<TYPE_KXJOB>(KXLP_GET_JOB, one<TYPE_JOBREQUEST>({.job_id = id}));
    } catch (const SERVERERROR& error) {
        // Only a refusal by the server carries a code, and that is taken to mean that the job
        // isn't there. Without a code it must go on to the caller, or a lost connection would look
        // like a missing job.
        if (!error.code) throw;  // the connection broke
        return std::nullopt;
    }
}

std::vector<unsigned> jobsOf(SERVERCONNECTION& server, int queue)
{
    return server.askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS, one<TYPE_DBREQUEST>({.value = queue})).ids;
}

std::vector<unsigned> unfinishedJobs(SERVERCONNECTION& server, const std::function<bool(const KXJOB&)>& counts)
{
    std::vector<unsigned> unfinished;
    for (const auto& row : queues) {
        // Relies on the order of the table: a queue for work in progress that is placed behind
        // this one would be left out.
        if (row.queue == QUEUE_NESTED) break;  // from here on the jobs have ended
        if (row.queue == QUEUE_ASSET) continue;
        // A job may disappear after its number was listed; it is then skipped. The numbers come
        // out queue by queue, not sorted.
        for (const unsigned id : jobsOf(server, row.queue))
            if (const std::optional<KXJOB> job = getJob(server, id); job && counts(*job)) unfinished.push_back(id);
    }
    return unfinished;
}

// What to look at in a print that came out.
static std::string warningOf(const KXJOB& job)
{
    if (!ended(job) || isOnSheet(job) || cancelled(job) || job.log.empty()) return "";
    // With three entries in the log this adds ", and 2 more" to the first one's text.
    const std::string others = job.log.size() > 1 ? ", and " + std::to_string(job.log.size() - 1) + " more" : "";
    return " (warning: " + job.log[0].text + others + ')';
}

std::string jobLine(const KXJOB& job, const std::vector<DBASEFILEINFO>& printers)
{
    std::string printer;
    std::size_t widest = 0;
    for (const DBASEFILEINFO& each : printers) {
        widest = std::max(widest, each.name.size());
        if (each.id == job.printer_id) printer = each.name;
    }
    // Padded to the longest printer name, so that the job names line up. A job whose printer isn't
    // in the list gets blanks.
    printer.resize(widest, ' ');
    char text[80];
    std::snprintf(text, sizeof text, "%7u  %-10s %-9s %3u %%  ", job.id, nameOf(job.queue), statusOf(job), job.percent);
    // Names, reasons and log texts come from outside and go through plain(); the columns before
    // them are made here.
    return text + plain(printer + "  " + job.name + reasonOf(job) + warningOf(job));
}

std::string chosenFor(SERVERCONNECTION& server, const KXJOB& job)
{
    if (!job.pagesetup) return {};
    // Only what the job adds: if the page set-up prints on both sides already, there is nothing to
    // tell.
    const std::string sides = job.flags2 & ~job.pagesetup->job_flags2 & JOB2_DUPLEX ? " duplex=on" : "";
    if (!job.pagesetup->edited) return sides;
    // Stays at its defaults if the stored set-up has since been deleted; the differences are then
    // counted from those.
    PAGESETUP stored;
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP))
        if (info.key == job.pagesetup_key) stored = itemOf<TYPE_PAGESETUP>(server, info.id);
    return sides + lookUnlike(forOnePrint(stored, *job.pagesetup), stored);
}

std::string optionsOf(SERVERCONNECTION& server, const KXJOB& job)
{
    const auto option = [&](const char* word, KXKEY_ELEMENT key) {
        const std::string name = nameOfKey(server, key);
        // For an item that is gone, the word NAME is left for the user to fill in, unquoted.
        // Without a name, the option is dropped.
        return name.empty() ? "" : word + (name == gone_item ? "NAME" : shellWord(name));
    };
    return option(" --to ", job.pagesetup_key) + option(" --media ", job.media_key) +
           option(" --ticket ", job.jobticket_key) + chosenFor(server, job);
}

bool waitsForMedia(const KXJOB& job)
{
    // Such a job is held, not waiting, but its page was cut off by the paper, so it counts as
    // well.
    const bool gave_way = job.queue == QUEUE_IMAGE && job.status == JOBSTATUS_HELD && job.flags2 & JOB2_CUT_OFF;
    return !ended(job) && (job.status == JOBSTATUS_WAITING_MEDIA || gave_way);
}

bool waitsForOthersOnSheet(const KXJOB& job)
{
    // With a text in waits_for, the job waits for something that is named there.
    return job.queue == QUEUE_NEST && job.status == JOBSTATUS_WAITING && job.waits_for.empty();
}

void tellOfFlush(const std::set<int>& with_pages, const std::vector<DBASEFILEINFO>& printers)
{
    if (!::isatty(STDERR_FILENO)) return;
    std::fflush(stdout);
    for (const DBASEFILEINFO& printer : printers)
        if (with_pages.contains(printer.id))
            std::fprintf(
                stderr,
                "Pages in the queue nest wait up to three minutes for others on their sheet. To print them now: "
                "bin/kxclient flush %s\n",
                shellWord(printer.name).c_str());
}

// Takes a copy, since it sorts. Three or more numbers in a row become a range that the shell
// expands; two stay apart, as a range would save nothing. 7 3 4 9 8 12 gives "3 4 {7..9} 12".
std::string numbersToType(std::vector<unsigned> ids)
{
    std::ranges::sort(ids);
    std::string text;
    for (auto first = ids.begin(); first != ids.end();) {
        auto last = first;
        while (last + 1 != ids.end() && last[1] == *last + 1) ++last;
        const bool is_range = last - first > 1;
        text += (text.empty() ? "" : " ") +
                (is_range ? '{' + std::to_string(*first) + ".." + std::to_string(*last) + '}' : std::to_string(*first));
        // After a pair only its first number has been written, so the second one gets a round of
        // its own.
        first = is_range ? last + 1 : first + 1;
    }
    return text;
}
