// Watching and steering jobs.
#include "filters/common/job_file.h"
#include "kxlib/items/json.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/jobs.h"
#include "programs/kxclient/measures.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <poll.h>
#include <ranges>
#include <set>
#include <tuple>
#include <unistd.h>

namespace {

int listJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // Zero means both "no name given" and "no such queue". The next line tells the two apart, so
    // below it zero can only mean that all queues are wanted.
    const int wanted = arguments.empty() ? 0 : queueNamed(arguments[0]);
    if (!arguments.empty() && !wanted) throw USAGEERROR("There is no queue named \"" + arguments[0] + "\"");
    const std::vector<DBASEFILEINFO> printers = itemsOf(server, TYPE_PRINTER);
    // Collected across all queues and handed over once after the loop, so a printer is in it once,
    // however many of its jobs wait for others on a sheet.
    std::set<int> nesting;  // printers
    for (const auto& row : queues) {
        if (wanted && static_cast<int>(row.queue) != wanted) continue;
        std::vector<unsigned> ids = jobsOf(server, row.queue);
        // Finished jobs stay for months. On a screen they would push away those that wait; a program gets them all.
        constexpr std::size_t shown = 20;
        // A job with nothing but its queue set is enough to ask whether jobs in that queue have
        // ended. Of 50 ids the first 30 are counted in the message and erased, and the last 20
        // stay. The size has to be compared first: with fewer than 20 ids, both the subtraction
        // and `ids.end() - shown` would go below zero.
        if (!wanted && ended({.queue = row.queue}) && ids.size() > shown && ::isatty(STDOUT_FILENO)) {
            std::printf("%zu earlier: `bin/kxclient jobs %s`\n", ids.size() - shown, row.name);
            ids.erase(ids.begin(), ids.end() - shown);
        }
        for (const unsigned id : ids) {
            const std::optional<KXJOB> job = getJob(server, id);
            // The ids were listed a moment ago and each job is fetched on its own, so one may be
            // gone by now. That is no error for a list.
            if (!job) continue;
            std::puts(jobLine(*job, printers).c_str());
            if (waitsForOthersOnSheet(*job)) nesting.insert(job->printer_id);
        }
    }
    tellOfFlush(nesting, printers);
    return 0;
}

int showJob(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // The flag is taken out before the arguments are counted, so that it may stand before or
    // behind the job number.
    const bool json = takeFlag(arguments, "--json");
    if (arguments.size() != 1) throw USAGEERROR("One job number is needed");
    const std::optional<KXJOB> job = getJob(server, number(arguments[0], "job number"));
    if (!job) throw SERVERERROR("There is no job " + arguments[0]);
    if (json) {
        printJson(toJson(PACKETITEM::make<TYPE_KXJOB>(*job)));
        return 0;
    }
    printField("Name", job->name);
    printField("Queue", nameOf(job->queue));
    printField("Status", statusOf(*job) + (ended(*job) ? "" : ", " + std::to_string(job->percent) + " %"));
    if (goesOn(*job) || isOnSheet(*job)) printField("Waiting", job->waits_for);  // a failed one has all messages below
    printField("From", job->source);
    printField("Page set-up", nameOfKey(server, job->pagesetup_key) + chosenFor(server, *job));
    for (const DBASEFILEINFO& printer : itemsOf(server, TYPE_PRINTER))
        if (printer.id == job->printer_id) printField("Printer", printer.name);
    printField("Media", nameOfKey(server, paperOf(*job)));
    printField("Ticket", nameOfKey(server, job->jobticket_key));
    // A job that asks for 0 copies is shown with 1.
    printField("Copies", std::to_string(std::max(1u, job->copies)) +
                             (job->copies_printed ? ", " + std::to_string(job->copies_printed) + " printed" : ""));
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job->output_pages, PAGE_PRINT);
    // Width and height are divided by the resolution, which gives inches, and 25.4 makes
    // millimetres of them: 7200 dots at 720 dpi are 10 inches, shown as 254.0 mm. Without a
    // positive resolution there is no size to tell, and the division would give nonsense.
    if (page && page->width && page->x_resolution > 0 && page->y_resolution > 0) {
        char text[100];
        std::snprintf(text, sizeof text, "%.1f x %.1f mm, %.0f x %.0f dpi", page->width / page->x_resolution * 25.4,
                      page->height / page->y_resolution * 25.4, page->x_resolution, page->y_resolution);
        printField("Page", text);
    }
    if (ended(*job) && !isOnSheet(*job) && job->done_time) printField("Ended", KX_ctime(job->done_time));
    // Only the first message gets the label. It is recognised by its address, so the loop has to
    // go by reference; a copy would never be equal to the front.
    for (const LOGMESSAGE& message : job->log)
        printField(&message == &job->log.front() ? "Messages" : "", message.text);
    return 0;
}

// Job numbers, or queues whose jobs are all meant. "print 12" is refused: whoever writes that means one job.
JOBIDLIST jobsNamed(SERVERCONNECTION& server, const ARGUMENTS& arguments)
{
    // `queueNamed` gives 0 for what is no queue, so it serves as a yes or no here. The mixture is
    // looked for over all arguments before the server is asked for any job. Past this check the
    // arguments are either all queues or all something else, and callers rely on that when they
    // look at `arguments[0]` alone.
    const auto queue_name = std::ranges::find_if(arguments, queueNamed);
    if (queue_name != arguments.end() && !std::ranges::all_of(arguments, queueNamed))
        throw USAGEERROR('"' + *queue_name + "\" means all jobs of that queue; name either queues or job numbers");
    JOBIDLIST jobs;
    for (const std::string& text : arguments) {
        if (const int queue = queueNamed(text)) {
            // These are the jobs of this moment. One that enters the queue later isn't in the
            // list, and an empty queue adds nothing, so the result may be empty without an error.
            const std::vector<unsigned> ids = jobsOf(server, queue);
            jobs.ids.insert(jobs.ids.end(), ids.begin(), ids.end());
        } else {
            jobs.ids.push_back(number(text, "job number and no queue"));
        }
    }
    return jobs;
}

std::set<unsigned> documentsOf(SERVERCONNECTION& server, const JOBIDLIST& jobs)
{
    // A set, since several pages share a document. Jobs that the server no longer knows add
    // nothing. Each id costs a request.
    std::set<unsigned> documents;
    for (const unsigned id : jobs.ids)
        if (const std::optional<KXJOB> job = getJob(server, id)) documents.insert(job->document);
    return documents;
}

bool isAny(SERVERCONNECTION& server, const JOBIDLIST& jobs, const std::function<bool(const KXJOB&)>& counts)
{
    // Stops asking the server at the first job that counts. An empty list gives false, and so does
    // one whose jobs are all gone.
    return std::ranges::any_of(jobs.ids, [&](unsigned id) {
        const std::optional<KXJOB> job = getJob(server, id);
        return job && counts(*job);
    });
}

// A job that is being worked on takes a moment to end.
void letThemEnd(SERVERCONNECTION& server, const JOBIDLIST& cancelled)
{
    using namespace std::chrono_literals;
    // One deadline for the whole list, not three seconds for each job. Once it has passed, the
    // remaining jobs are still fetched once each, but not waited for. The steady clock keeps the
    // limit right if somebody sets the system's time.
    const auto latest = std::chrono::steady_clock::now() + 3s;
    for (const unsigned id : cancelled.ids)
        for (auto job = getJob(server, id); job && !ended(*job) && std::chrono::steady_clock::now() < latest;
             job = getJob(server, id))
            server.nextPush(50ms);
}

// Names an unfinished job of each of these documents that has one. Whether there is a page is known when it is imaged.
void tellOfFurtherPages(SERVERCONNECTION& server, std::set<unsigned> documents, const JOBIDLIST& cancelled)
{
    // Each document that has been reported is struck from the set, which is this function's own
    // copy, so it is named at most once and the search ends when none is left.
    for (const auto& row : queues) {
        // This relies on the order of the `queues` table: whatever stands from this row on is
        // taken as ended. A queue for unfinished jobs that is put behind it would be passed over.
        if (row.queue == QUEUE_NESTED) return;  // from here on the jobs have ended
        for (const unsigned id : jobsOf(server, row.queue)) {
            if (documents.empty()) return;
            // The jobs just cancelled may still be listed here. They are passed over without a
            // request, or they would be named as pages that go on.
            const std::optional<KXJOB> job = std::ranges::count(cancelled.ids, id) ? std::nullopt : getJob(server, id);
            if (job && documents.erase(job->document))
                std::printf(job->queue == QUEUE_IMAGE ? "If the document has a further page, it goes on with %s; "
                                                        "`bin/kxclient cancel --document %u` ends it\n"
                                                      : "Other pages of the document go on, such as %s; "
                                                        "`bin/kxclient cancel --document %u` ends them\n",
                            plain(job->name).c_str(), id);
        }
    }
}

// Who may not change a page may not change the document's others either. The server's other reasons are the page's own.
void forgetDocumentsOfOthers(SERVERCONNECTION& server, const std::vector<PACKETITEM>& reply,
                             std::set<unsigned>& documents)
{
    for (const PACKETITEM& item : reply) {
        const auto* const why = item.get<TYPE_LOGMESSAGE>();
        // The reason is recognised by its wording alone. `setStatus` writes the same words into
        // the message that it makes itself, so both places have to change together. Without a
        // match the document stays in the set, and its pages would be offered to a user who may
        // not change them.
        if (!why || why->text.find("somebody else") == std::string::npos) continue;
        if (const std::optional<KXJOB> job = getJob(server, why->job_id)) documents.erase(job->document);
    }
}

// `print` names the first page's job, and whoever holds that may mean the whole document. On a terminal he reads which
// command takes those of its other pages that `isLeft` finds.
void tellOfOtherPages(SERVERCONNECTION& server, const JOBIDLIST& changed, const std::vector<PACKETITEM>& reply,
                      const char* not_done, const char* command, const std::string& behind_numbers,
                      const std::function<bool(const KXJOB&)>& isLeft)
{
    // Asked first, as all that follows costs requests and is of use only to somebody who reads it.
    if (!::isatty(STDERR_FILENO)) return;
    std::set<unsigned> documents = documentsOf(server, changed);
    forgetDocumentsOfOthers(server, reply, documents);
    bool more_to_draw = false;
    // The condition does two things in one walk: it picks the jobs for the command, and it notes
    // pages that are being drawn. These are kept out of the command and get a sentence of their
    // own below. `isLeft` must therefore accept a page that is being drawn, or `more_to_draw`
    // stays false.
    const std::vector<unsigned> others = unfinishedJobs(server, [&](const KXJOB& job) {
        const bool comes_out = job.queue == QUEUE_PRINT && job.status == JOBSTATUS_ACTIVE;
        if (!documents.contains(job.document) || comes_out || std::ranges::count(changed.ids, job.id) > 0 ||
            !isLeft(job))
            return false;
        const bool is_drawn = job.queue == QUEUE_IMAGE && job.status == JOBSTATUS_ACTIVE;
        more_to_draw = more_to_draw || is_drawn;
        return !is_drawn;
    });
    // Standard output may be buffered while standard error isn't. Without this, the lines below
    // could appear ahead of what was printed before them.
    std::fflush(stdout);
    if (!others.empty())
        std::fprintf(stderr, "Other pages of the document aren't %s. This takes them, too:\n    bin/kxclient %s\n",
                     not_done, (command + (' ' + numbersToType(others)) + behind_numbers).c_str());
    if (more_to_draw)  // whether there is a next page is known when it is drawn
        std::fprintf(stderr, "If the document has pages that are still to be drawn, they aren't %s\n", not_done);
}

// The server says why a command has left jobs as they were. One line for each reason, however many they are. The exit
// code.
int tellOfOthers(const std::vector<PACKETITEM>& reply, const char* not_done)
{
    // Jobs with the same reason come together: if 12, 13 and 14 are refused for one reason, the
    // user reads one line about 3 jobs, such as 12. Items of other types in the reply are no
    // refusals and don't count, so the exit code is 1 only if at least one job was left as it was.
    std::map<std::string, std::vector<unsigned>> left;  // by reason
    for (const PACKETITEM& item : reply)
        if (const auto* const why = item.get<TYPE_LOGMESSAGE>()) left[plain(why->text)].push_back(why->job_id);
    std::fflush(stdout);
    for (const auto& [reason, jobs] : left)
        if (jobs.size() == 1)
            std::fprintf(stderr, "kxclient: job %u isn't %s: %s\n", jobs[0], not_done, reason.c_str());
        else
            std::fprintf(stderr, "kxclient: %zu jobs aren't %s, such as %u: %s\n", jobs.size(), not_done, jobs[0],
                         reason.c_str());
    return left.empty() ? 0 : 1;
}

// On a terminal, the user reads what he can do instead. `help` gives a text for a job that was left as it was, or none;
// pages of a document often have the same one. A few will do for thousands of jobs.
void tellWhatHelps(SERVERCONNECTION& server, const std::vector<PACKETITEM>& reply,
                   const std::function<std::string(const KXJOB&)>& help)
{
    if (!::isatty(STDERR_FILENO)) return;
    constexpr std::size_t enough = 10;
    // A set, so that advice shared by several pages is printed once. When it holds ten texts, no
    // further job is fetched. A job without advice puts in the empty text, which takes one of the
    // ten places and is left out when the texts are printed.
    std::set<std::string> texts;
    for (const PACKETITEM& item : reply)
        if (const auto* const why = item.get<TYPE_LOGMESSAGE>(); why && texts.size() < enough)
            if (const std::optional<KXJOB> job = getJob(server, why->job_id)) texts.insert(help(*job));
    for (const std::string& text : texts)
        if (!text.empty()) std::fprintf(stderr, "%s\n", text.c_str());
}

// Judged by the end of the source's text, with the space: "Left DropFolder" counts, "DropFolder"
// alone doesn't.
bool cameByHotFolder(const KXJOB& job) { return job.source.ends_with(" DropFolder"); }

// The question goes to standard error and the answer comes from standard input, so both must be a
// terminal. Standard output may be redirected.
bool isOnTerminal() { return ::isatty(STDERR_FILENO) && ::isatty(STDIN_FILENO); }

// Returning means going on, whether Enter was pressed or the time ran out. Only Ctrl-C stops the
// command, by ending the process, so callers have to come here before they ask the server to
// change anything.
void letThinkAgain(const std::string& about)
{
    constexpr int seconds = 5;
    std::fprintf(stderr, "%s. Ctrl-C within %d seconds keeps all; Enter goes on\n", about.c_str(), seconds);
    pollfd keyboard{STDIN_FILENO, POLLIN, 0};
    // A timeout of 0 only asks whether input is there already. It stays unread, so that the shell
    // gets it later.
    if (::poll(&keyboard, 1, 0) > 0) return;  // the shell's next command, typed or pasted already
    char typed[100];                          // unread, it would end the next pause, too
    // The second wait is in milliseconds, 5000 in all. What was typed is taken away and its
    // content doesn't matter.
    if (::poll(&keyboard, 1, seconds * 1000) > 0) std::ignore = ::read(STDIN_FILENO, typed, sizeof typed);
}

// Files from hot folders are moved to the server, whose copy goes with the last of their jobs if that has failed or
// finished. What may still cost paper ends at once.
void letOnlyCopiesBeKept(SERVERCONNECTION& server, const JOBIDLIST& jobs, bool whole_documents)
{
    if (!isOnTerminal()) return;
    std::vector<KXJOB> last;
    for (const unsigned id : jobs.ids) {
        const std::optional<KXJOB> job = getJob(server, id);
        if (!job) continue;
        // One job that still goes on is enough to leave without a pause for the whole list, as
        // every second may cost paper.
        if (goesOn(*job)) return;
        // The copy isn't at stake for a job whose sheet still waits, for an ended one when whole
        // documents are cancelled, or where no received file is known.
        const bool stays = isOnSheet(*job) || (whole_documents && ended(*job)) || receivedFile(*job).path.empty();
        if (cameByHotFolder(*job) && !stays)  // thousands of whole records would fill the memory
            last.push_back({.name = job->name,
                            .input_pages = {{.received_files = {receivedFile(*job)}}},
                            .document = job->document});
    }
    if (last.empty()) return;
    // Used for its walk alone: the function returns false for each job, so nothing is collected. A
    // document with another page that still goes on is struck out, because the cancelled job isn't
    // its last one.
    unfinishedJobs(server, [&](const KXJOB& other) {
        if (goesOn(other)) std::erase_if(last, [&](const KXJOB& job) { return job.document == other.document; });
        return false;
    });
    if (!last.empty())
        letThinkAgain("The server's copy of a file goes with its last job. " + plain(last[0].name) +
                      " came by a hot folder, so there may be no\nother than " +
                      plain(wholePathOf(receivedFile(last[0]).path)));
}

// On a terminal, whoever names a queue may think of one printer. `command` is what he does, and `target` what it takes
// behind the printer.
void refuseJobsOfSeveralPrinters(SERVERCONNECTION& server, const JOBIDLIST& jobs, const char* command,
                                 const std::string& target = "")
{
    if (!isOnTerminal()) return;
    // Ended jobs don't count, or a printer that has long finished its work would make the command
    // ambiguous.
    std::set<int> with_jobs;
    for (const unsigned id : jobs.ids)
        if (const std::optional<KXJOB> job = getJob(server, id); job && !ended(*job)) with_jobs.insert(job->printer_id);
    std::vector<DBASEFILEINFO> printers = itemsOf(server, TYPE_PRINTER);
    // What remains are the printers that really have jobs in the list. With none or one there is
    // nothing to mix up. With two or more the command is given up by an exception, so this has to
    // be called before the server is asked to change anything.
    std::erase_if(printers, [&](const DBASEFILEINFO& printer) { return !with_jobs.contains(printer.id); });
    if (printers.size() < 2) return;
    throw USAGEERROR("These are jobs of " + joined(printers, " and ", &DBASEFILEINFO::name) + ". `bin/kxclient " +
                     command + " --from NAME" + target + "` takes those of one printer; or name the jobs' numbers");
}

// The server keeps the only copy of what nobody has printed.
void tellOfKeptFile(SERVERCONNECTION& server, const JOBIDLIST& cancelled_jobs)
{
    if (!::isatty(STDERR_FILENO)) return;
    // Whether a job was cancelled, and whether its document has unfinished pages, can only be told
    // when the jobs have come to their end. Asked at once, one that is still being worked on would
    // be passed over.
    letThemEnd(server, cancelled_jobs);
    for (const unsigned id : cancelled_jobs.ids) {
        const std::optional<KXJOB> job = getJob(server, id);
        const auto isOfSame = [&](const KXJOB& other) { return other.document == job->document; };
        // The order of the tests matters. `isOfSame` reads the job and may run only after `!job`
        // has been ruled out, and the walk through all unfinished jobs comes last because it costs
        // the most.
        if (!job || !cancelled(*job) || !cameByHotFolder(*job) || !unfinishedJobs(server, isOfSame).empty()) continue;
        std::fprintf(stderr,
                     "The server keeps the file of %s for now: `bin/kxclient release %u` tells how to print it, "
                     "`bin/kxclient cancel %u` deletes it, if `bin/kxclient jobs done` lists no other page of it\n",
                     plain(job->name).c_str(), id, id);
        // One example is enough, so the rest of the list isn't looked at.
        return;
    }
}

// The server's messages about jobs that it has left as they were. It refuses a list as a whole when the user may not
// change one of its jobs; the others then go one by one.
std::vector<PACKETITEM> setStatus(SERVERCONNECTION& server, const JOBIDLIST& jobs, JOBSTATUS status)
{
    // The whole list is tried in one request. If that is refused for lack of permission, the
    // function calls itself with single jobs, and a refused single job becomes a message instead
    // of an exception. So it goes only one level deep. Of jobs 1, 2 and 3, where 2 is somebody
    // else's, 1 and 3 are changed and the result tells of 2.
    try {
        return server.ask(KXLP_SET_JOB_STATUS, {PACKETITEM::make<TYPE_JOBIDLIST>(jobs),
                                                PACKETITEM::make<TYPE_INTVALUE>({static_cast<int>(status)})});
    } catch (const SERVERERROR& error) {
        // Other errors concern more than one job's owner, so they end the command and aren't tried
        // again job by job.
        if (error.code != KXLP_ERR_PERMISSION) throw;
        if (jobs.ids.size() == 1)
            return {PACKETITEM::make<TYPE_LOGMESSAGE>(
                {.text = "it, or a page on it, belongs to somebody else", .job_id = jobs.ids[0]})};
    }
    std::vector<PACKETITEM> left;
    for (const unsigned id : jobs.ids) std::ranges::move(setStatus(server, {{id}}, status), std::back_inserter(left));
    return left;
}

// A page that is still on its way to the printer waits there if that is off.
std::string howToKeepFromPrinting(SERVERCONNECTION& server, const KXJOB& job)
{
    // Advice only for jobs that haven't reached the print queue: switching the printer off is what
    // stops a page before it gets there.
    if (!goesOn(job) || job.queue == QUEUE_PRINT) return {};
    // The printer's full record is fetched only for the one with the matching id. If it is
    // switched off already there is nothing to advise, and the text stays empty.
    for (const DBASEFILEINFO& printer : itemsOf(server, TYPE_PRINTER))
        if (printer.id == job.printer_id && itemOf<TYPE_PRINTER>(server, printer.id).flags & PRINTER_ENABLED)
            return "`bin/kxclient switch " + shellWord(printer.name) +
                   " off` keeps it and the printer's other jobs waiting";
    return {};
}

// A sheet has no document of its own. If its pages are of one, the first of them is meant.
KXJOB jobWithDocument(SERVERCONNECTION& server, const KXJOB& job)
{
    // On a page of either sheet type, `page_number` holds the number of a job. A job that is no
    // sheet, or that has a received file itself, is returned as it is.
    const RIPJOBPAGE* page = KXFindRipJobPageOfType(job.output_pages, PAGE_DUPLEX);
    if (!page) page = KXFindRipJobPageOfType(job.output_pages, PAGE_NEST);
    if (!page || !receivedFile(job).path.empty()) return job;
    const std::optional<KXJOB> first = getJob(server, page->page_number);
    // The sheet may hold pages of several documents. Only if the first page's job has the sheet's
    // own document does it stand in for the sheet.
    return first && first->document == job.document ? *first : job;
}

// As qpdf takes them; empty: all.
std::string pagesOf(const KXJOB& job)
{
    const PAGERANGE range = pagesOfJob(job);
    // Both 0 and 0xFFFF as the last page mean the end of the document. So 1 to 0 gives the empty
    // text, 3 to 3 gives "3", 3 to 7 gives "3-7", and 3 to 0xFFFF gives "3-z", where z is qpdf's
    // word for the last page.
    const bool to_the_end = range.last == 0 || range.last == 0xFFFF;
    if (range.first == 1 && to_the_end) return {};
    const std::string first = std::to_string(range.first);
    return range.first == range.last ? first : first + '-' + (to_the_end ? "z" : std::to_string(range.last));
}

// The server's copy of the job's document; empty unless the server runs in this installation and the user may read
// that.
std::string copyOfDocument(const KXJOB& job)
{
    const std::filesystem::path& root = KXGetVariables()->root;
    const std::string& file = receivedFile(job).path;
    // A file that doesn't exist fails the access check like one that may not be read. Callers take
    // the empty text as "there is no copy to offer".
    return root.empty() || file.empty() || ::access((root / file).c_str(), R_OK) != 0 ? "" : (root / file).string();
}

bool isNewer(const std::filesystem::path& file, const std::filesystem::path& other)
{
    // With an error code, a file that can't be examined raises no exception but counts as older
    // than all others. So a missing `file` is never newer, while a missing `other` makes any
    // existing file newer.
    std::error_code error;
    return std::filesystem::last_write_time(file, error) > std::filesystem::last_write_time(other, error);
}

std::string howPagesetupHasChanged(SERVERCONNECTION& server, const KXJOB& job)
{
    for (const DBASEFILEINFO& pagesetup : itemsOf(server, TYPE_PAGESETUP)) {
        // Whole seconds, to match `done_time`: version 1700000000500000 becomes 1700000000. A
        // change in the very second in which the job ended doesn't count, as the comparison is
        // strict.
        const auto changed = static_cast<std::int64_t>(pagesetup.version / 1000000);  // it counts microseconds
        if (pagesetup.key == job.pagesetup_key && changed > job.done_time)
            return "\n" + plain(pagesetup.name) + " was changed after that print; `bin/kxclient versions pagesetup " +
                   shellWord(pagesetup.name) + "` tells when";
    }
    return {};
}

// `moved_to` is a page set-up in place of the job's own.
std::string howToPrintAgain(SERVERCONNECTION& server, const KXJOB& finished, const DBASEFILEINFO* moved_to = nullptr)
{
    // Two jobs are at work here: `finished` decides whether there is any advice, and `job`, which
    // may be the first page on its sheet, gives file, pages and options.
    KXJOB job = jobWithDocument(server, finished);
    std::string file = shellWord(copyOfDocument(job));
    // No advice while the job or its sheet can still be printed, since the user would get it
    // twice, and none without a readable copy.
    if (!ended(finished) || isOnSheet(finished) || copyOfDocument(job).empty()) return {};
    if (moved_to) {
        // The stored page set-up and the chosen media belong to the old choice. They are dropped
        // along with the key, so that the options built below don't carry them over to the new
        // one.
        job.pagesetup_key = moved_to->key;
        job.pagesetup.reset();
        job.media_key = {};
    }
    const std::string pages = pagesOf(job), copies = job.copies > 1 ? " --copies " + std::to_string(job.copies) : "";
    std::string text = "The server has a copy, with all pages of the document";
    text += pages.empty() ? ":\n    " : "; this job had " + pages + ":\n    ";
    if (!pages.empty() && job.type == JOBTYPE_PDF) {
        // Only a PDF can be cut down by qpdf; for other types the text above just names the pages.
        // The print command hangs on `&&`, so nothing is printed if qpdf fails, and
        // `--warning-exit-0` keeps mere warnings from counting as failure. From here on the file
        // to print is the extract.
        text += "qpdf --warning-exit-0 " + file + " --pages . " + pages + " -- some.pdf && ";
        file = "some.pdf";
    }
    // Asked for once more, the copies that a PostScript document asks for itself would be multiplied.
    const bool may_ask_itself = job.type == JOBTYPE_POSTSCRIPT || job.type == JOBTYPE_EPS;
    text += "bin/kxclient print" + optionsOf(server, job) + (may_ask_itself ? "" : copies) + ' ' + file;
    if (may_ask_itself && !copies.empty()) text += "\nUnless the document asks for its copies itself, add" + copies;
    // The stored page set-up names the logo by its path, so a new print takes what lies there now.
    // After a move to another page set-up this is skipped, because the stored one was reset above.
    if (job.pagesetup && job.pagesetup->options2 & OPTION2_LOGO && job.pagesetup->logo &&
        isNewer(wholePathOf(job.pagesetup->logo->path), copyOfDocument(job)))
        text += "\nIts logo has changed since: " + plain(job.pagesetup->logo->path) + " is printed as it is now";
    // The change is measured against `finished`, whose end is the time of that print. With
    // `moved_to` the old page set-up no longer matters.
    return moved_to ? text : text + howPagesetupHasChanged(server, finished);
}

int holdJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const JOBIDLIST jobs = jobsNamed(server, arguments);
    const std::vector<PACKETITEM> reply = setStatus(server, jobs, JOBSTATUS_HELD);
    const int result = tellOfOthers(reply, "held");
    tellWhatHelps(server, reply, [&](const KXJOB& job) { return howToKeepFromPrinting(server, job); });
    // This relies on the order of the JOBSTATUS values: up to JOBSTATUS_WAITING a job hasn't been
    // stopped, above it something keeps it. `releaseJobs` uses the other side of the same border.
    const auto goesOnUnheld = [](const KXJOB& job) { return goesOn(job) && job.status <= JOBSTATUS_WAITING; };
    // The first argument speaks for all, because `jobsNamed` refuses a mixture. With numbers the
    // user hears of other pages of the same documents, with a queue of the jobs that haven't
    // reached it.
    if (!queueNamed(arguments[0])) tellOfOtherPages(server, jobs, reply, "held", "hold", "", goesOnUnheld);
    else if (::isatty(STDERR_FILENO)) {
        // Counted after the request, so the jobs just held are no longer among them. The hint also
        // appears when the queue was empty, as the user may have expected to hold what comes
        // later.
        const std::size_t coming = unfinishedJobs(server, goesOnUnheld).size();
        if (coming > 0 || jobs.ids.empty())
            std::fprintf(stderr,
                         "Jobs that are still on their way aren't held (%zu at this moment), nor is what comes later. "
                         "To keep all from being printed: bin/kxclient switch PRINTER off\n",
                         coming);
    }
    return result;
}

int releaseJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const JOBIDLIST jobs = jobsNamed(server, arguments);
    // Of a queue, the server leaves the pages that don't fit on their paper.
    const std::vector<PACKETITEM> reply =
        setStatus(server, jobs, queueNamed(arguments[0]) ? JOBSTATUS_WAITING_MEDIA : JOBSTATUS_WAITING);
    const int result = tellOfOthers(reply, "released");
    if (!queueNamed(arguments[0]))
        tellWhatHelps(server, reply, [&](const KXJOB& job) { return howToPrintAgain(server, job); });
    // Only pages that something keeps from going on are offered for release; those that wait their
    // turn need no command.
    const auto stands = [](const KXJOB& job) { return job.status > JOBSTATUS_WAITING; };
    if (!queueNamed(arguments[0])) tellOfOtherPages(server, jobs, reply, "released", "release", "", stands);
    return result;
}

bool isStopped(const KXJOB& job)
{
    const bool held_with_reason = job.flags2 & JOB2_CUT_OFF && job.queue != QUEUE_IMAGE;  // it doesn't fit on its paper
    // A held job that names a reason in `waits_for` normally isn't counted as stopped by a person.
    // One that is cut off by its paper is the exception, once it is past the image queue: it has a
    // reason, but still needs somebody's decision.
    const bool held_by_somebody = job.status == JOBSTATUS_HELD && (job.waits_for.empty() || held_with_reason);
    return held_by_somebody || job.status == JOBSTATUS_FAILED;
}

// Those that wait for the printer, also because it keeps breaking them off. What somebody holds, or has failed, stays.
JOBIDLIST jobsWaitingFor(SERVERCONNECTION& server, const DBASEFILEINFO& printer, const char* command)
{
    std::string others;
    // One walk sorts the printer's unfinished jobs in two: those returned here, and the stopped
    // ones, whose numbers are gathered for the message. The result may be empty, and callers go on
    // with that.
    const std::vector<unsigned> waiting = unfinishedJobs(server, [&](const KXJOB& job) {
        if (job.printer_id != printer.id) return false;
        if (!isStopped(job)) return true;
        others += ' ' + std::to_string(job.id);
        return false;
    });
    if (waiting.empty()) std::printf("No jobs wait for %s\n", plain(printer.name).c_str());
    if (!others.empty())
        std::printf("Held and failed jobs stay, unless you %s them by number:%s\n", command, others.c_str());
    return {waiting};
}

// Also a sheet of such pages.
bool isForBothSides(const KXJOB& job)
{
    return job.flags2 & JOB2_DUPLEX || KXFindRipJobPageOfType(job.output_pages, PAGE_DUPLEX);
}

// A page's size belongs to its page set-up. On a terminal, whoever moves jobs to another printer reads how they keep
// theirs, and can think again before they come out otherwise.
void tellOfLostLook(SERVERCONNECTION& server, const JOBIDLIST& jobs, const DBASEFILEINFO& target)
{
    if (!isOnTerminal()) return;
    const PAGESETUP to = itemOf<TYPE_PAGESETUP>(server, target.id);
    // Each job goes into the first or the last of these groups, and each group leads to other
    // advice. The paper group is filled besides, so a job can be in two of them.
    std::map<KXKEY_ELEMENT, std::vector<unsigned>> moved;      // by page set-up
    std::map<KXKEY_ELEMENT, std::vector<unsigned>> for_paper;  // that somebody has chosen for them
    std::map<std::string, std::vector<unsigned>> for_size;     // the same
    for (const unsigned id : jobs.ids) {
        const std::optional<KXJOB> job = getJob(server, id);
        if (!job || (ended(*job) && !isOnSheet(*job))) continue;
        PAGESETUP own = job->pagesetup ? *job->pagesetup : PAGESETUP();
        // Its page set-up prints on one side and yet the job is for both, so somebody chose that
        // for this print. The flag is then added to the job's own look, or `lookLost` couldn't
        // tell that it gets lost.
        const bool chose_sides = job->pagesetup && !(own.job_flags2 & JOB2_DUPLEX) && isForBothSides(*job);
        if (chose_sides) own.job_flags2 |= JOB2_DUPLEX;
        // A look changed for this print exists in no stored page set-up, so copying one wouldn't
        // keep it. Such jobs are grouped by what they would lose; the empty text means nothing,
        // and is passed over below.
        if (own.edited || chose_sides) for_size[lookLost(own, to)].push_back(id);
        else moved[job->pagesetup_key].push_back(id);
        const bool has_other_paper = job->media_key.isSet() && job->media_key != to.media_key;
        // Only if the printer stays the same is the chosen paper worth keeping by a copy of the
        // target.
        if (has_other_paper && job->pagesetup && job->pagesetup->printer_key == to.printer_key)
            for_paper[job->media_key].push_back(id);
    }
    std::string advice;
    for (const auto& [lost, ids] : for_size)
        if (!lost.empty())
            advice += numbersToType(ids) + ": " + plain(target.name) + " prints without" + lost +
                      ", chosen for this print. To have it there, print the file anew:\n    bin/kxclient print --to " +
                      shellWord(target.name) + lost + " FILE\n";
    for (const auto& [paper, ids] : for_paper)
        advice += numbersToType(ids) + ": " + plain(target.name) + " prints on " +
                  plain(nameOfKey(server, to.media_key)) +
                  "; a copy of it with media_key=" + shellWord(nameOfKey(server, paper)) +
                  " keeps the paper that was chosen\n";
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        if (!moved.contains(info.key)) continue;
        const PAGESETUP from = itemOf<TYPE_PAGESETUP>(server, info.id);
        const std::string lost = lookLost(from, to);
        // With printer and paper unchanged, the look is the only thing that a move can change, so
        // it is taken as intended and not warned of.
        const bool was_meant = from.printer_key == to.printer_key && from.media_key == to.media_key;
        if (lost.empty() || was_meant) continue;
        // The name is quoted as a whole, since it is used as one word in each of the three
        // commands: copy the old page set-up, give the copy the target's printer and paper, and
        // move the jobs to it.
        const std::string copy = shellWord(info.name + " on " + target.name);
        advice += plain(target.name) + " prints without " + plain(info.name) + "'s" + lost + ". This keeps it:\n" +
                  "    bin/kxclient copy pagesetup " + shellWord(info.name) + ' ' + copy + "\n    bin/kxclient set " +
                  "pagesetup " + copy + " printer_key=" + shellWord(nameOfKey(server, to.printer_key)) +
                  " media_key=" + shellWord(nameOfKey(server, to.media_key)) + "\n    bin/kxclient move " +
                  numbersToType(moved[info.key]) + ' ' + copy + '\n';
    }
    if (advice.empty()) return;
    letThinkAgain(advice + "Nothing is moved yet");
}

std::vector<PACKETITEM> cancel(SERVERCONNECTION& server, const JOBIDLIST& jobs, KXCANCELSCOPE scope)
{
    // The whole list goes in one request. The reply tells of jobs that were left as they were, and
    // callers read it with `tellOfOthers`. An error from the server isn't caught here.
    return server.ask(KXLP_CANCEL_JOBS,
                      {PACKETITEM::make<TYPE_JOBIDLIST>(jobs), PACKETITEM::make<TYPE_INTVALUE>({scope})});
}

int cancelJobsOf(SERVERCONNECTION& server, const DBASEFILEINFO& printer)
{
    JOBIDLIST jobs = jobsWaitingFor(server, printer, "cancel");
    std::set<unsigned> documents = documentsOf(server, jobs);
    // A document's number is also the number of its first page's job. The names are fetched before
    // anything is cancelled, as the jobs may be gone afterwards.
    std::map<unsigned, std::string> names;  // those of the documents' first pages
    for (const unsigned document : documents) {
        const std::optional<KXJOB> first = getJob(server, document);
        names[document] = first ? plain(first->name) : std::to_string(document);
    }
    std::vector<PACKETITEM> reply;
    // The first round takes the listed jobs, later ones only pages that have turned up since. All
    // that was sent is kept in `jobs`, and what is in there isn't picked again, so a refused job
    // can't keep the loop going. With no jobs at all there is no round.
    for (JOBIDLIST next = jobs; !next.ids.empty();) {
        std::ranges::move(cancel(server, next, CANCEL_REST), std::back_inserter(reply));
        // Before the next search, or new pages of documents that the user may not change would be
        // tried as well.
        forgetDocumentsOfOthers(server, reply, documents);
        // A document that is being drawn may have begun a page since they were listed.
        next.ids = unfinishedJobs(server, [&](const KXJOB& job) {
            return job.printer_id == printer.id && !isStopped(job) && documents.contains(job.document) &&
                   std::ranges::count(jobs.ids, job.id) == 0;
        });
        jobs.ids.insert(jobs.ids.end(), next.ids.begin(), next.ids.end());
    }
    if (!documents.empty() && ::isatty(STDERR_FILENO)) {  // others may have printed there, too
        const auto isLeft = [](const PACKETITEM& item) { return item.get<TYPE_LOGMESSAGE>() != nullptr; };
        // Each message stands for a job that was left: of 12 jobs sent with 2 messages, 10 have
        // ended. At most five documents are named, in the order of their numbers.
        const auto left = static_cast<std::size_t>(std::ranges::count_if(reply, isLeft));
        std::string of = joined(documents | std::views::take(5), ", ", [&](unsigned each) { return names[each]; });
        if (documents.size() > 5) of += " and others";
        std::fprintf(stderr, "Ended jobs: %zu, of %s\n", jobs.ids.size() - left, of.c_str());
    }
    tellOfKeptFile(server, jobs);
    return tellOfOthers(reply, "cancelled");
}

int cancelJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const std::string from = takeOption(arguments, "--from");
    if (arguments.empty() && !from.empty()) return cancelJobsOf(server, findItem(server, TYPE_PRINTER, from));
    const bool whole = takeFlag(arguments, "--document");
    if (arguments.empty() || !from.empty()) throw USAGEERROR("Job numbers, queues or --from PRINTER are needed");
    // A word of digits alone is left to be read as a job number, even if a printer has that name.
    // For others the printers are looked up, so that the user gets the right command instead of a
    // complaint about a number.
    for (const std::string& text : arguments)
        if (!queueNamed(text) && text.find_first_not_of("0123456789") != text.npos &&
            std::ranges::count(itemsOf(server, TYPE_PRINTER), text, &DBASEFILEINFO::name) > 0)
            throw USAGEERROR('"' + text + "\" is a printer; `bin/kxclient cancel --from " + shellWord(text) +
                             "` ends all its jobs");
    const JOBIDLIST jobs = jobsNamed(server, arguments);
    const bool by_queue = std::ranges::any_of(arguments, queueNamed);
    if (by_queue) refuseJobsOfSeveralPrinters(server, jobs, "cancel");
    // Both questions come before the request, since a cancelled job can't be brought back.
    letOnlyCopiesBeKept(server, jobs, whole);
    // `--document` wins over a queue's name. Numbers alone cancel just the named pages, and only
    // then may other pages go on unnoticed, so only then is `documents` filled. Left empty, it
    // makes the steps below skip the wait and the hints.
    const KXCANCELSCOPE scope = whole ? CANCEL_DOCUMENT : by_queue ? CANCEL_REST : CANCEL_PAGE;
    std::set<unsigned> documents;
    if (scope == CANCEL_PAGE) documents = documentsOf(server, jobs);
    const std::vector<PACKETITEM> reply = cancel(server, jobs, scope);
    forgetDocumentsOfOthers(server, reply, documents);
    if (!documents.empty()) letThemEnd(server, jobs);
    tellOfFurtherPages(server, std::move(documents), jobs);
    tellOfKeptFile(server, jobs);
    return tellOfOthers(reply, "cancelled");
}

int moveJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const std::string from = takeOption(arguments, "--from");
    const bool whole = takeFlag(arguments, "--document");
    // Without --from, at least one job and the page set-up must be there; with it, the page set-up
    // stands alone. Later lines rely on this when they take the last argument and then the first.
    if (arguments.size() < 2 && from.empty()) throw USAGEERROR("Jobs and a page set-up are needed");
    if (arguments.size() != 1 && !from.empty()) throw USAGEERROR("With --from, only a page set-up is needed");
    // The last argument is the page set-up. It is looked up first, so a mistyped name ends the
    // command before any job is touched, and then removed, so that only jobs are left to be read.
    const DBASEFILEINFO pagesetup = findItem(server, TYPE_PAGESETUP, arguments.back());
    arguments.pop_back();
    JOBIDLIST jobs = from.empty() ? jobsNamed(server, arguments)
                                  : jobsWaitingFor(server, findItem(server, TYPE_PRINTER, from), "move");
    const JOBIDLIST named = jobs;  // the server finds the other pages of their documents
    if (whole) {
        const bool held_too = isAny(server, named, [](const KXJOB& job) { return job.status == JOBSTATUS_HELD; });
        std::vector<unsigned> held;  // that stay
        const std::vector<unsigned> pages =
            unfinishedJobs(server, [&, documents = documentsOf(server, jobs)](const KXJOB& job) {
                if (!documents.contains(job.document) || job.status == JOBSTATUS_ACTIVE) return false;
                const bool stays = job.status == JOBSTATUS_HELD && !held_too;
                if (stays) held.push_back(job.id);
                return !stays;
            });
        // Or the server would advise to print the whole file once more.
        if (pages.empty() && !held.empty() && !isAny(server, named, isOnSheet))
            throw SERVERERROR("The document's other pages are held; `bin/kxclient move " + numbersToType(held) + ' ' +
                              shellWord(pagesetup.name) + "` prints them");
        // From here on `jobs` is what the advice is about, while `named` is what the server gets.
        // If no page was found, the named jobs are kept.
        if (!pages.empty()) jobs.ids = pages;
    }
    // With --from the list of arguments is empty by now, so the first one may be looked at only
    // after `from` has been tested.
    const bool by_number = from.empty() && !queueNamed(arguments[0]);
    if (from.empty() && !by_number) refuseJobsOfSeveralPrinters(server, jobs, "move", ' ' + shellWord(pagesetup.name));
    tellOfLostLook(server, jobs, pagesetup);
    // Asked before the move, because afterwards the jobs may no longer wait for media.
    const bool didnt_fit = by_number && isAny(server, named, waitsForMedia);
    const std::vector<PACKETITEM> reply = server.ask(
        KXLP_MOVE_JOBS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP, .id = pagesetup.id}),
                         PACKETITEM::make<TYPE_JOBIDLIST>(named), PACKETITEM::make<TYPE_INTVALUE>({whole})});
    const int result = tellOfOthers(reply, "moved");
    if (by_number)
        tellWhatHelps(server, reply, [&](const KXJOB& job) { return howToPrintAgain(server, job, &pagesetup); });
    // Pages that the server has dealt with itself join the list, or `tellOfOtherPages` would offer
    // them to the user once more.
    for (const PACKETITEM& item : reply)  // the server has tried other pages of whole documents
        if (const auto* const left = item.get<TYPE_JOBIDLIST>())
            jobs.ids.insert(jobs.ids.end(), left->ids.begin(), left->ids.end());
    // The rest of a document that is being drawn keeps even the same page set-up as it was. What makes a page that
    // didn't fit smaller isn't for those that do.
    const auto isLeft = [&](const KXJOB& job) {
        const bool is_drawn = job.queue == QUEUE_IMAGE && job.status == JOBSTATUS_ACTIVE;
        // A page that is being drawn counts so that `tellOfOtherPages` can mention the pages still
        // to come. Any other counts if it has a different page set-up and, where a named job
        // didn't fit on its paper, only if it doesn't fit either.
        return is_drawn || (!(job.pagesetup_key == pagesetup.key) && (!didnt_fit || waitsForMedia(job)));
    };
    if (by_number) tellOfOtherPages(server, jobs, reply, "moved", "move", ' ' + shellWord(pagesetup.name), isLeft);
    return result;
}

}  // namespace

std::span<const CLIENTCOMMAND> jobCommands()
{
    // Static, because the span that is returned only points to the entries. The two numbers in an
    // entry are the fewest and the most arguments, with options counted: `job` allows 2 for the
    // sake of --json. `hold` and `release` need their 1, as their functions read the first
    // argument without asking whether there is one.
    static constexpr CLIENTCOMMAND commands[] = {
        {"print", "[FIELD=VALUE...] FILE...", "prints files and waits until they are delivered", 0, any_number,
         printFiles,
         "For this print alone, size, place, rotation=90, mirror=on, duplex=on and the like stand before the file, in the\n"
         "words that `bin/kxclient set pagesetup SC-P9000` lists:\n"
         "    bin/kxclient print --to SC-P9000 image_width=600mm poster.pdf\n"
         "    bin/kxclient print --to SC-P9000 x_scale=50% y_scale=50% poster.pdf\n\n"
         "    --to NAME       with this page set-up or pool; else with the first page set-up\n"
         "    --copies N      instead of what the page set-up says; one-sided pages come 1 1 2 2, not in sets\n"
         "    --media NAME    on this media set-up\n"
         "    --ticket NAME   with this job ticket\n"
         "    --no-wait       ends as soon as the files are handed over\n"
         "    --test          FILE is one of the server's test prints; without one they are listed",
         nullptr,
         "SC-P9000 prints into a folder: for your own printer, write the name that you gave it.\n"
         "Single pages, here 3 and 5 to 7:\n"
         "    qpdf --warning-exit-0 poster.pdf --pages . 3,5-7 -- some.pdf && bin/kxclient print --to SC-P9000 some.pdf\n"
         "For sets see docs/printing.md; to look at a page first, or print it later, docs/jobs.md."},
        {"jobs", "[QUEUE]", "the jobs, in the order of their way", 0, 1, listJobs,
         "Queues: spool, autodetect, image, asset, render, nest, duplex, print, nested, duplexed, done.\n"
         "A line holds number, queue, status, progress, printer and name, and why the job has failed or waits.\n"
         "Behind a finished one stands a warning about its print."},
        {"job", "NUMBER", "a job, and why it failed", 1, 2, showJob, "    --json          all that is known of it"},
        {"preview", "NUMBER FILE.png", "saves a picture of what is printed", 2, 2, savePreview},
        {"cancel", "NUMBER...|QUEUE", "ends jobs", 1, any_number, cancelJobs,
         "    --document      ends all pages of the job's document, also those that are still to come\n"
         "    --from PRINTER  all jobs of this printer, but for held and failed ones\n"
         "Each page is a job of its own. A queue's name means all its jobs: `bin/kxclient cancel done` tidies up.\n"
         "The server's copy of a file goes with its last job. One that waited, and came by a hot folder, stays in the\n"
         "queue \"done\" until you cancel it there, too, without --document."},
        {"hold", "NUMBER...|QUEUE", "keeps jobs where they are", 1, any_number, holdJobs,
         "A job that is being worked on isn't held. A page leaves the sheet that it shares with others, but pages for both\n"
         "sides of a sheet wait together."},
        {"move", "NUMBER...|QUEUE PAGESETUP", "prints jobs with another page set-up, and so on its printer", 2,
         any_number, moveJobs,
         "    --document      all pages of the job's document, but held ones only if the job is held, too\n"
         "    --from PRINTER  all jobs that wait for this printer: `bin/kxclient move --from Left Right`\n"
         "Pages that wait for their printer are rendered anew."},
        {"release", "NUMBER...|QUEUE", "lets held jobs go on, and failed ones try again", 1, any_number, releaseJobs,
         "A finished job can't be repeated; print its file once more."},
    };
    return commands;
}
