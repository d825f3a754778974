// Handing in, watching and steering jobs.
#include "kxapp/owner.h"
#include "kxlib/files/files.h"
#include "kxlib/items/job.h"
#include "kxlib/items/json.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "kxlib/usergui/options.h"
#include "programs/kxclient/commands.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <lz4.h>
#include <map>
#include <png.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// In the order of a job's way: who reads the queues in this order misses no job that moves on meanwhile.
constexpr struct {
    KXQUEUE queue;
    const char* name;
} queues[] = {
    {QUEUE_SPOOL, "spool"},   {QUEUE_AUTODETECT, "autodetect"},
    {QUEUE_IMAGE, "image"},   {QUEUE_ASSET, "asset"},
    {QUEUE_RENDER, "render"}, {QUEUE_NEST, "nest"},
    {QUEUE_DUPLEX, "duplex"}, {QUEUE_PRINT, "print"},
    {QUEUE_NESTED, "nested"}, {QUEUE_DUPLEXED, "duplexed"},
    {QUEUE_DONE, "done"},
};

const char* nameOf(KXQUEUE queue)
{
    const auto found = std::ranges::find(queues, queue, &std::decay_t<decltype(*queues)>::queue);
    return found == std::end(queues) ? "?" : found->name;
}

int queueNamed(const std::string& name)  // 0: there is none
{
    const auto found = std::ranges::find_if(queues, [&](const auto& row) { return name == row.name; });
    return found == std::end(queues) ? 0 : static_cast<int>(found->queue);
}

bool isJoined(const KXJOB& job) { return job.queue == QUEUE_NESTED || job.queue == QUEUE_DUPLEXED; }

bool ended(const KXJOB& job) { return job.queue == QUEUE_DONE || isJoined(job); }

bool goesOn(const KXJOB& job) { return !ended(job) && job.status != JOBSTATUS_FAILED; }

// The page waits for a sheet that is still to be printed.
bool isOnSheet(const KXJOB& job) { return isJoined(job) && !job.waits_for.empty(); }

// Also after some of its copies: only a job that is done keeps its percentage.
bool cancelled(const KXJOB& job) { return job.queue == QUEUE_DONE && job.percent == 0; }

// The server says what a waiting job lacks, and why a failed one has failed; empty for one that waits for its turn.
std::string reasonOf(const KXJOB& job) { return job.waits_for.empty() ? "" : " (" + job.waits_for + ')'; }

// What to look at in a print that came out.
std::string warningOf(const KXJOB& job)
{
    if (!ended(job) || isOnSheet(job) || cancelled(job) || job.log.empty()) return "";
    const std::string others = job.log.size() > 1 ? ", and " + std::to_string(job.log.size() - 1) + " more" : "";
    return " (warning: " + job.log[0].text + others + ')';
}

const char* statusOf(const KXJOB& job)
{
    constexpr const char* names[] = {"active", "waiting", "held", "failed", "waiting for media", "available"};
    if (isOnSheet(job)) return "waiting";
    if (ended(job)) return cancelled(job) ? "cancelled" : "done";
    return job.status < std::size(names) ? names[job.status] : "?";
}

int listJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int wanted = arguments.empty() ? 0 : queueNamed(arguments[0]);
    if (!arguments.empty() && !wanted) throw USAGEERROR("There is no queue named \"" + arguments[0] + "\"");
    const std::vector<DBASEFILEINFO> printers = itemsOf(server, TYPE_PRINTER);
    for (const auto& row : queues) {
        if (wanted && static_cast<int>(row.queue) != wanted) continue;
        std::vector<unsigned> ids = jobsOf(server, row.queue);
        // Finished jobs stay for months. On a screen they would push away those that wait; a program gets them all.
        constexpr std::size_t shown = 20;
        if (!wanted && ended({.queue = row.queue}) && ids.size() > shown && ::isatty(STDOUT_FILENO)) {
            std::printf("%zu earlier: `bin/kxclient jobs %s`\n", ids.size() - shown, row.name);
            ids.erase(ids.begin(), ids.end() - shown);
        }
        for (const unsigned id : ids)
            if (const std::optional<KXJOB> job = getJob(server, id)) std::puts(jobLine(*job, printers).c_str());
    }
    return 0;
}

int showJob(SERVERCONNECTION& server, ARGUMENTS arguments)
{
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
    printField("Page set-up", nameOfKey(server, job->pagesetup_key));
    for (const DBASEFILEINFO& printer : itemsOf(server, TYPE_PRINTER))
        if (printer.id == job->printer_id) printField("Printer", printer.name);
    printField("Media", nameOfKey(server, job->media_key.isSet() || !job->pagesetup ? job->media_key
                                                                                    : job->pagesetup->media_key));
    printField("Ticket", nameOfKey(server, job->jobticket_key));
    printField("Copies", std::to_string(std::max(1u, job->copies)) +
                             (job->copies_printed ? ", " + std::to_string(job->copies_printed) + " printed" : ""));
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job->output_pages, PAGE_PRINT);
    if (page && page->width && page->x_resolution > 0 && page->y_resolution > 0) {
        char text[100];
        std::snprintf(text, sizeof text, "%.1f x %.1f mm, %.0f x %.0f dpi", page->width / page->x_resolution * 25.4,
                      page->height / page->y_resolution * 25.4, page->x_resolution, page->y_resolution);
        printField("Page", text);
    }
    if (ended(*job) && !isOnSheet(*job) && job->done_time) printField("Ended", KX_ctime(job->done_time));
    for (const LOGMESSAGE& message : job->log)
        printField(&message == &job->log.front() ? "Messages" : "", message.text);
    return 0;
}

// Job numbers, or queues whose jobs are all meant. "print 12" is refused: whoever writes that means one job.
JOBIDLIST jobsNamed(SERVERCONNECTION& server, const ARGUMENTS& arguments)
{
    const auto queue_name = std::ranges::find_if(arguments, queueNamed);
    if (queue_name != arguments.end() && !std::ranges::all_of(arguments, queueNamed))
        throw USAGEERROR('"' + *queue_name + "\" means all jobs of that queue; name either queues or job numbers");
    JOBIDLIST jobs;
    for (const std::string& text : arguments) {
        if (const int queue = queueNamed(text)) {
            const std::vector<unsigned> ids = jobsOf(server, queue);
            jobs.ids.insert(jobs.ids.end(), ids.begin(), ids.end());
        } else {
            jobs.ids.push_back(number(text, "job number and no queue"));
        }
    }
    return jobs;
}

// A job that is being worked on takes a moment to end.
void letThemEnd(SERVERCONNECTION& server, const JOBIDLIST& cancelled)
{
    using namespace std::chrono_literals;
    const auto latest = std::chrono::steady_clock::now() + 3s;
    for (const unsigned id : cancelled.ids)
        for (auto job = getJob(server, id); job && !ended(*job) && std::chrono::steady_clock::now() < latest;
             job = getJob(server, id))
            server.nextPush(50ms);
}

// Names an unfinished job of each of these documents that has one. Whether there is a page is known when it is imaged.
void tellOfFurtherPages(SERVERCONNECTION& server, std::set<unsigned> documents, const JOBIDLIST& cancelled)
{
    for (const auto& row : queues) {
        if (row.queue == QUEUE_NESTED) return;  // from here on the jobs have ended
        for (const unsigned id : jobsOf(server, row.queue)) {
            if (documents.empty()) return;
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

// As bash takes them: {12..40} for those that follow each other, since a document may have hundreds of pages.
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
        first = is_range ? last + 1 : first + 1;
    }
    return text;
}

// `print` names the first page's job, and whoever holds that may mean the whole document. On a terminal he reads which
// command takes those of its other pages that `isLeft` finds.
void tellOfOtherPages(SERVERCONNECTION& server, const JOBIDLIST& changed, const char* not_done, const char* command,
                      const std::string& behind_numbers, const std::function<bool(const KXJOB&)>& isLeft)
{
    if (!::isatty(STDERR_FILENO)) return;
    std::set<unsigned> documents;
    for (const unsigned id : changed.ids)
        if (const std::optional<KXJOB> job = getJob(server, id)) documents.insert(job->document);
    bool more_to_draw = false;
    const std::vector<unsigned> others = unfinishedJobs(server, [&](const KXJOB& job) {
        const bool comes_out = job.queue == QUEUE_PRINT && job.status == JOBSTATUS_ACTIVE;
        if (!documents.contains(job.document) || comes_out || std::ranges::count(changed.ids, job.id) > 0 ||
            !isLeft(job))
            return false;
        const bool is_drawn = job.queue == QUEUE_IMAGE && job.status == JOBSTATUS_ACTIVE;
        more_to_draw = more_to_draw || is_drawn;
        return !is_drawn;
    });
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

int cancelJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool whole = takeFlag(arguments, "--document");
    if (arguments.empty()) throw USAGEERROR("A job number or a queue is needed");
    const JOBIDLIST jobs = jobsNamed(server, arguments);
    std::set<unsigned> documents;
    const bool by_queue = std::ranges::any_of(arguments, queueNamed);
    const int scope = whole ? CANCEL_DOCUMENT : by_queue ? CANCEL_REST : CANCEL_PAGE;
    if (scope == CANCEL_PAGE)
        for (const unsigned id : jobs.ids)
            if (const std::optional<KXJOB> job = getJob(server, id)) documents.insert(job->document);
    const std::vector<PACKETITEM> reply = server.ask(
        KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>(jobs), PACKETITEM::make<TYPE_INTVALUE>({scope})});
    for (const PACKETITEM& item : reply)
        if (const auto* const refusal = item.get<TYPE_LOGMESSAGE>())
            if (const std::optional<KXJOB> job = getJob(server, refusal->job_id)) documents.erase(job->document);
    if (!documents.empty()) letThemEnd(server, jobs);
    tellOfFurtherPages(server, std::move(documents), jobs);
    return tellOfOthers(reply, "cancelled");
}

// The server's messages about jobs that it has left as they were. It refuses a list as a whole when the user may not
// change one of its jobs; the others then go one by one.
std::vector<PACKETITEM> setStatus(SERVERCONNECTION& server, const JOBIDLIST& jobs, JOBSTATUS status)
{
    try {
        return server.ask(KXLP_SET_JOB_STATUS, {PACKETITEM::make<TYPE_JOBIDLIST>(jobs),
                                                PACKETITEM::make<TYPE_INTVALUE>({static_cast<int>(status)})});
    } catch (const SERVERERROR& error) {
        if (error.code != KXLP_ERR_PERMISSION) throw;
        if (jobs.ids.size() == 1)
            return {PACKETITEM::make<TYPE_LOGMESSAGE>(
                {.text = "it, or a page on it, belongs to somebody else", .job_id = jobs.ids[0]})};
    }
    std::vector<PACKETITEM> left;
    for (const unsigned id : jobs.ids) std::ranges::move(setStatus(server, {{id}}, status), std::back_inserter(left));
    return left;
}

int holdJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const JOBIDLIST jobs = jobsNamed(server, arguments);
    const int result = tellOfOthers(setStatus(server, jobs, JOBSTATUS_HELD), "held");
    const auto goesOnUnheld = [](const KXJOB& job) { return goesOn(job) && job.status != JOBSTATUS_HELD; };
    if (!queueNamed(arguments[0])) tellOfOtherPages(server, jobs, "held", "hold", "", goesOnUnheld);
    return result;
}

int releaseJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const JOBIDLIST jobs = jobsNamed(server, arguments);
    const int result = tellOfOthers(setStatus(server, jobs, JOBSTATUS_WAITING), "released");
    const auto stands = [](const KXJOB& job) { return job.status == JOBSTATUS_HELD || job.status == JOBSTATUS_FAILED; };
    if (!queueNamed(arguments[0])) tellOfOtherPages(server, jobs, "released", "release", "", stands);
    return result;
}

// Those that wait for the printer, also because it keeps breaking them off. What somebody holds, or has failed, stays.
JOBIDLIST jobsWaitingFor(SERVERCONNECTION& server, const DBASEFILEINFO& printer)
{
    std::string others;
    const std::vector<unsigned> waiting = unfinishedJobs(server, [&](const KXJOB& job) {
        if (job.printer_id != printer.id) return false;
        const bool held_by_somebody = job.status == JOBSTATUS_HELD && job.waits_for.empty();
        if (!held_by_somebody && job.status != JOBSTATUS_FAILED) return true;
        others += ' ' + std::to_string(job.id);
        return false;
    });
    if (waiting.empty()) std::printf("No jobs wait for %s\n", plain(printer.name).c_str());
    if (!others.empty()) std::printf("Held and failed jobs stay, unless you move them by number:%s\n", others.c_str());
    return {waiting};
}

int moveJobs(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const std::string from = takeOption(arguments, "--from");
    if (arguments.size() < 2 && from.empty()) throw USAGEERROR("Jobs and a page set-up are needed");
    if (arguments.size() != 1 && !from.empty()) throw USAGEERROR("With --from, only a page set-up is needed");
    const DBASEFILEINFO pagesetup = findItem(server, TYPE_PAGESETUP, arguments.back());
    arguments.pop_back();
    const JOBIDLIST jobs =
        from.empty() ? jobsNamed(server, arguments) : jobsWaitingFor(server, findItem(server, TYPE_PRINTER, from));
    const std::vector<PACKETITEM> reply = server.ask(
        KXLP_MOVE_JOBS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP, .id = pagesetup.id}),
                         PACKETITEM::make<TYPE_JOBIDLIST>(jobs)});
    const int result = tellOfOthers(reply, "moved");
    if (from.empty() && !queueNamed(arguments[0]))
        tellOfOtherPages(server, jobs, "moved", "move", ' ' + shellWord(pagesetup.name),
                         [&](const KXJOB& job) { return !(job.pagesetup_key == pagesetup.key); });
    return result;
}

// RGB. Each sample travels as its difference from the one to its left.
std::vector<std::uint8_t> pixelsOf(const THUMBNAIL& preview)
{
    const std::size_t line = 3 * std::size_t{preview.width}, size = line * preview.height;
    std::vector<std::uint8_t> pixels = preview.data;
    if (preview.compressed) {
        pixels.resize(size);
        const int got = LZ4_decompress_safe(reinterpret_cast<const char*>(preview.data.data()),
                                            reinterpret_cast<char*>(pixels.data()),
                                            static_cast<int>(preview.data.size()), static_cast<int>(size));
        pixels.resize(static_cast<std::size_t>(std::max(0, got)));
    }
    if (pixels.size() != size) throw SERVERERROR("The preview is damaged");
    for (std::size_t first = 0; first < size; first += line)
        for (std::size_t at = first + 3; at < first + line; ++at)
            pixels[at] = static_cast<std::uint8_t>(pixels[at] + pixels[at - 3]);
    return pixels;
}

void savePicture(SERVERCONNECTION& server, unsigned id, const std::string& file)
{
    const THUMBNAIL preview =
        server.askFor<TYPE_THUMBNAIL>(KXLP_GET_JOB_THUMBNAIL, one<TYPE_JOBREQUEST>({.job_id = id, .value = 1}));
    const std::vector<std::uint8_t> pixels = pixelsOf(preview);
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = preview.width;
    image.height = preview.height;
    image.format = PNG_FORMAT_RGB;
    if (!png_image_write_to_file(&image, file.c_str(), 0, pixels.data(), 0, nullptr))
        throw SERVERERROR("Can't write " + file + ": " + image.message);
}

// True of a document, which its owner may take for what he is to name.
bool isOtherThanPicture(const std::string& file)
{
    std::error_code error;
    std::string begin(4, '\0');
    return fs::is_regular_file(file, error) && std::ifstream(file, std::ios::binary).read(begin.data(), 4) &&
           begin != "\x89PNG";
}

int savePreview(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned id = number(arguments[0], "job number");
    if (isOtherThanPicture(arguments[1]))
        throw SERVERERROR(arguments[1] + " is there already, and is no PNG picture; name a new file for the preview");
    const std::optional<KXJOB> job = getJob(server, id);
    if (!job) throw SERVERERROR("There is no job " + arguments[0]);
    if (job->rendered_preview.empty())
        throw SERVERERROR("Job " + arguments[0] + " has no preview" + (ended(*job) ? "" : " yet"));
    savePicture(server, id, arguments[1]);
    return 0;
}

// ---- printing

// The jobs that come of one document: each page becomes a job of its own. Pages that are printed together leave for a
// sheet, whose job names its pages' jobs.
class DOCUMENT {
public:
    // As the server has received it. Before anybody asks for its jobs, they may be printed and gone.
    // `document_of` is shared by all documents of the command: what one has learned of a job, no other one asks for.
    DOCUMENT(std::string file, const std::string& name, unsigned id, std::map<unsigned, unsigned>& document_of)
        : file(std::move(file)), document_(id), document_of_(document_of)
    {
        jobs[id] = {.name = name, .id = id};
    }

    // True: each has come to its end, and no further one has appeared meanwhile.
    bool update(SERVERCONNECTION& server)
    {
        findPages(server);
        bool all = true;
        lost.clear();
        for (auto& [id, job] : jobs) {
            if (std::optional<KXJOB> now = getJob(server, id)) {
                all = all && !goesOn(*now);
                job = std::move(*now);
            } else {
                lost.insert(id);
            }
        }
        if (!all || findPages(server)) return false;
        for (KXJOB& job : goneJobs(server)) {
            lost.erase(job.id);
            jobs[job.id] = std::move(job);
        }
        // What else goes while it is imaged was made for a page that the document doesn't have.
        std::erase_if(jobs, [&](const auto& entry) {
            const auto& [id, job] = entry;
            const bool was_imaged = job.queue == QUEUE_IMAGE || job.queue == QUEUE_ASSET;
            return lost.contains(id) && was_imaged && job.document_page > 1;
        });
        return true;
    }

    // The same for the jobs that are known, and at the cost of a single request as long as one of them goes on.
    bool knownJobsHaveEnded(SERVERCONNECTION& server)
    {
        for (auto& [id, job] : jobs) {
            if (!goesOn(job) || lost.contains(id)) continue;
            std::optional<KXJOB> now = getJob(server, id);
            if (!now) continue;
            job = std::move(*now);
            if (goesOn(job)) return false;
        }
        return true;
    }

    // The sheet was taken apart before it was printed, and pages of the document have gone on without it.
    bool wasReplaced(const KXJOB& sheet) const
    {
        const auto hasGoneOn = [&](unsigned page) {
            const auto found = jobs.find(page);
            if (found == jobs.end() || lost.contains(page)) return false;
            const auto holdsIt = [&](const auto& other) {
                return other.first != sheet.id && holdsPage(other.second, [=](unsigned part) { return part == page; });
            };
            return !isJoined(found->second) || std::ranges::any_of(jobs, holdsIt);
        };
        return lost.contains(sheet.id) && !ended(sheet) && holdsPage(sheet, hasGoneOn);
    }

    std::string file;
    std::map<unsigned, KXJOB> jobs;
    std::set<unsigned> lost;  // the server doesn't know them any more

private:
    std::vector<KXJOB> goneJobs(SERVERCONNECTION& server) const
    {
        try {
            return server.askForAll<TYPE_KXJOB>(KXLP_GET_GONE_JOBS, one<TYPE_JOBREQUEST>({.job_id = document_}));
        } catch (const SERVERERROR& error) {
            if (!error.code) throw;  // the connection broke
            return {};               // a server of an earlier version can't tell
        }
    }
    template <class Wanted> static bool holdsPage(const KXJOB& sheet, Wanted wanted)
    {
        return std::ranges::any_of(sheet.output_pages, [&](const RIPJOBPAGE& part) {
            return (part.type == PAGE_NEST || part.type == PAGE_DUPLEX) && wanted(part.page_number);
        });
    }
    bool findPages(SERVERCONNECTION& server)  // true: there are new ones
    {
        const std::size_t known = jobs.size();
        for (const auto& row : queues)
            for (const unsigned id : jobsOf(server, row.queue)) {
                // Pages and sheets have higher numbers than their document.
                if (id < document_ || jobs.contains(id) || isKnownToBeAnothers(id)) continue;
                std::optional<KXJOB> job = getJob(server, id);
                if (job && belongs(*job)) jobs[id] = std::move(*job);
                else if (job && holdsPage(*job, [](unsigned) { return true; })) other_sheets_.insert(id);
                else document_of_[id] = job ? job->document : 0;
            }
        return jobs.size() > known;
    }
    bool belongs(const KXJOB& job) const
    {
        return job.document == document_ || holdsPage(job, [&](unsigned page) { return jobs.contains(page); });
    }
    bool isKnownToBeAnothers(unsigned job) const
    {
        const auto known = document_of_.find(job);
        return other_sheets_.contains(job) || (known != document_of_.end() && known->second != document_);
    }
    unsigned document_;
    std::map<unsigned, unsigned>& document_of_;  // by number of a job that is no sheet
    std::set<unsigned> other_sheets_;            // sheets may hold pages of several documents
};

// Says once where the document stands when none of its jobs has been worked on for a while: its printer is off, for
// example. On a full disk a job is begun again and again; then it has said for a while what it waits for.
void waitForEnd(SERVERCONNECTION& server, DOCUMENT& document)
{
    using namespace std::chrono_literals;
    constexpr auto a_while = 5s;
    auto worked_on = std::chrono::steady_clock::now(), first_reason = worked_on.max();
    for (bool told = false; !document.update(server);) {
        const auto now = std::chrono::steady_clock::now();
        for (const auto& [id, job] : document.jobs) {
            if (!goesOn(job)) continue;
            if (!reasonOf(job).empty()) first_reason = std::min(first_reason, now);
            else if (job.status == JOBSTATUS_ACTIVE) worked_on = now;
        }
        for (const auto& [id, job] : document.jobs) {
            const bool stuck = !reasonOf(job).empty() && first_reason < now - a_while;
            if (told || !goesOn(job) || (!stuck && now - worked_on < a_while)) continue;
            std::fprintf(stderr, "%s: job %u is %s in the %s queue%s; Ctrl-C leaves it there\n", document.file.c_str(),
                         id, statusOf(job), nameOf(job.queue), reasonOf(job).c_str());
            told = true;
        }
        // The server tells of changes every few seconds only. New pages are looked for less often than known jobs.
        for (const auto next = now + 500ms; std::chrono::steady_clock::now() < next;) {
            if (document.knownJobsHaveEnded(server)) break;
            server.nextPush(50ms);
            while (server.nextPush(0ms)) {}
        }
    }
}

void connectAfterRestart(SERVERCONNECTION& server)
{
    constexpr auto longest_restart = std::chrono::minutes(2);
    if (!server.connectAgain(longest_restart))
        throw SERVERERROR("The server has stopped. What it has received is printed after its next start");
}

// A restart of the server ends the connection, not the document.
void waitForEndAcrossRestarts(SERVERCONNECTION& server, DOCUMENT& document)
{
    for (bool lost = false;;) {
        try {
            if (lost) connectAfterRestart(server);
            return waitForEnd(server, document);
        } catch (const CONNECTIONLOST&) {
            if (!lost)
                std::fprintf(stderr, "%s: the server has stopped; waiting for its next start\n", document.file.c_str());
            lost = true;
        }
    }
}

// Where the destination "folder" has put the job's print data, the first of its files; empty for other destinations and
// another machine's folders.
fs::path deliveredFile(SERVERCONNECTION& server, const KXJOB& job, const RIPJOBPAGE& print)
{
    if (print.files.empty()) return {};
    try {
        const PRINTER printer = itemOf<TYPE_PRINTER>(server, job.printer_id);
        const DESTINATION destination = itemOf(server, printer.destination_key);
        if (destination.plugin_file_name != "folder.so") return {};
        const USERGUI settings = itemOf(server, destination.settings_key);
        const std::string name = nameForAnyDisk(MakeValidFilename(job.name)) + "_" + std::to_string(job.id) +
                                 fs::path(print.files.front().path).extension().string();
        const fs::path delivered = fs::path(KXGetVariables()->root) / optionText(&settings, 1) / name;
        std::error_code error;
        if (fs::exists(delivered, error)) return delivered;
    } catch (const SERVERERROR&) {
    }
    return {};
}

// False: it isn't printed.
bool report(SERVERCONNECTION& server, const std::string& file, const KXJOB& job, bool lost)
{
    const auto say = [&](const std::string& what) {
        std::printf("%s: %s %s\n", file.c_str(), plain(job.name).c_str(), what.c_str());
    };
    if (!ended(job)) {
        say(lost ? "is no longer known to the server, whose log tells whether it was printed"
            : job.status == JOBSTATUS_FAILED ? "failed"
                                             : std::string("was removed from the ") + nameOf(job.queue) + " queue");
        return false;
    }
    if (job.queue != QUEUE_DONE) {
        say("is part of a sheet");
        return true;
    }
    if (cancelled(job)) {
        const std::string copies = std::to_string(job.copies_printed) + " of " + std::to_string(job.copies) + " copies";
        say(job.copies_printed ? "was cancelled after " + copies : "was cancelled");
        return false;
    }
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
    if (!page) {
        say(job.flags & JOB_ASSET ? "is laid out on its template" : "is split into films, each with a job of its own");
        return true;
    }
    const fs::path print = deliveredFile(server, job, *page);
    say(print.empty() ? "is printed" : "is printed: " + print.string());
    if (print.empty() || job.rendered_preview.empty()) return true;
    fs::path picture = print;
    try {
        // Root must not write where the server's user could have laid a link.
        if (::geteuid() == 0 && !becomeOwner(picture.parent_path()).empty()) throw SERVERERROR("");
        struct stat rights {};  // who may see the print file may see the picture, and nobody else
        ::stat(print.c_str(), &rights);
        ::umask(~rights.st_mode & 0777);
        savePicture(server, job.id, picture.replace_extension(".png"));
        std::printf("%s: how it looks: %s\n", file.c_str(), picture.c_str());
    } catch (const SERVERERROR& error) {
        if (error.code) return true;  // the job has made room for others since
        // The folder belongs to the server's user.
        std::printf("%s: how it looks: `bin/kxclient preview %u FILE.png`\n", file.c_str(), job.id);
    }
    return true;
}

DBASEFILEINFO pagesetupFor(SERVERCONNECTION& server, const std::string& name)
{
    std::vector<DBASEFILEINFO> setups = itemsOf(server, TYPE_PAGESETUP);
    for (DBASEFILEINFO& pool : itemsOf(server, TYPE_PAGESETUPPOOL))
        if (!name.empty() && pool.name == name) return std::move(pool);
    if (!name.empty()) return findItem(server, TYPE_PAGESETUP, name);
    if (setups.empty()) throw SERVERERROR("The server has no page set-up to print with");
    if (setups.size() > 1)
        std::fprintf(stderr,
                     "kxclient: printing with the page set-up %s; with another one: "
                     "`bin/kxclient print --to NAME FILE`\n",
                     plain(setups[0].name).c_str());
    return std::move(setups[0]);
}

std::vector<std::string> testPrints(SERVERCONNECTION& server)
{
    std::vector<std::string> names;
    for (PATHENTRY& name : server.askForAll<TYPE_PATHENTRY>(KXLP_LIST_TEST_PRINTS))
        names.push_back(std::move(name.path));
    return names;
}

// These two throw before the first one is printed.

void checkTestPrints(SERVERCONNECTION& server, const ARGUMENTS& names)
{
    const std::vector<std::string> tests = testPrints(server);
    for (const std::string& name : names)
        if (std::ranges::count(tests, name) == 0)
            throw SERVERERROR(
                "There is no test print " + name +
                "; `bin/kxclient print --test` lists them, and files of your own are printed without --test");
}

void checkFiles(const ARGUMENTS& files)
{
    for (const std::string& file : files) {
        std::error_code error;
        if (::access(file.c_str(), R_OK) != 0) throw SERVERERROR("Can't read " + file + ": " + std::strerror(errno));
        if (fs::is_directory(file, error)) throw SERVERERROR("Can't print " + file + ": it is a folder");
    }
}

int printFiles(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const std::string to = takeOption(arguments, "--to"), copies = takeOption(arguments, "--copies"),
                      media = takeOption(arguments, "--media"), ticket = takeOption(arguments, "--ticket");
    const bool test = takeFlag(arguments, "--test"), wait = !takeFlag(arguments, "--no-wait");
    if (test && arguments.empty()) {
        for (const std::string& name : testPrints(server)) std::puts(name.c_str());
        return 0;
    }
    if (arguments.empty()) throw USAGEERROR("A file is needed");
    if (test) checkTestPrints(server, arguments);
    else checkFiles(arguments);
    JOBREQUEST request{.pagesetup_key = pagesetupFor(server, to).key};
    if (!copies.empty()) request.copies = number(copies, "number of copies");
    if (!media.empty()) request.media_key = findItem(server, TYPE_MEDIASETUP, media).key;
    if (!ticket.empty()) request.jobticket_key = findItem(server, TYPE_JOBTICKET, ticket).key;

    std::vector<DOCUMENT> documents;
    std::map<unsigned, unsigned> document_of;
    bool printed = true;
    for (const std::string& file : arguments) {
        try {
            request.name = test ? file : fs::path(file).filename().string();
            const INTVALUE id =
                test ? server.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_TEST_PRINT, one<TYPE_JOBREQUEST>(request))
                     : server.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, one<TYPE_JOBREQUEST>(request), file);
            std::printf("%s: job %d\n", file.c_str(), id.value);
            documents.emplace_back(file, request.name, static_cast<unsigned>(id.value), document_of);
        } catch (const CONNECTIONLOST&) {  // sent once more, it might be printed twice
            std::fprintf(stderr,
                         "%s: the server has closed the connection. `kxclient jobs` shows whether it has this file\n",
                         file.c_str());
            printed = false;
            connectAfterRestart(server);
        }
    }
    std::fflush(stdout);
    if (wait && !documents.empty() && ::isatty(STDERR_FILENO))
        std::fprintf(stderr, "Ctrl-C ends only this command; `bin/kxclient cancel --document %s` ends the print\n",
                     documents.size() == 1 ? std::to_string(documents[0].jobs.begin()->first).c_str() : "NUMBER");
    for (DOCUMENT& document : documents) {
        if (!wait) break;
        waitForEndAcrossRestarts(server, document);
        for (const auto& [id, job] : document.jobs) {
            if (document.wasReplaced(job)) continue;
            printed = report(server, document.file, job, document.lost.contains(id)) && printed;
            for (const LOGMESSAGE& message : job.log) std::printf("    %s\n", plain(message.text).c_str());
        }
        document.jobs.clear();  // there may be thousands of documents
    }
    return printed ? 0 : 1;
}

}  // namespace

std::optional<KXJOB> getJob(SERVERCONNECTION& server, unsigned id)
{
    try {
        return server.askFor<TYPE_KXJOB>(KXLP_GET_JOB, one<TYPE_JOBREQUEST>({.job_id = id}));
    } catch (const SERVERERROR& error) {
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
        if (row.queue == QUEUE_NESTED) break;  // from here on the jobs have ended
        if (row.queue == QUEUE_ASSET) continue;
        for (const unsigned id : jobsOf(server, row.queue))
            if (const std::optional<KXJOB> job = getJob(server, id); job && counts(*job)) unfinished.push_back(id);
    }
    return unfinished;
}

std::string jobLine(const KXJOB& job, const std::vector<DBASEFILEINFO>& printers)
{
    std::string printer;
    std::size_t widest = 0;
    for (const DBASEFILEINFO& each : printers) {
        widest = std::max(widest, each.name.size());
        if (each.id == job.printer_id) printer = each.name;
    }
    printer.resize(widest, ' ');
    char text[80];
    std::snprintf(text, sizeof text, "%7u  %-10s %-9s %3u %%  ", job.id, nameOf(job.queue), statusOf(job), job.percent);
    return text + plain(printer + "  " + job.name + reasonOf(job) + warningOf(job));
}

std::span<const CLIENTCOMMAND> jobCommands()
{
    static constexpr CLIENTCOMMAND commands[] = {
        {"print", "FILE...", "prints files and waits until they are delivered", 0, any_number, printFiles,
         "    --to NAME       with this page set-up or pool; else with the first page set-up\n"
         "    --copies N      instead of what the page set-up says\n"
         "    --media NAME    on this media set-up\n"
         "    --ticket NAME   with this job ticket\n"
         "    --no-wait       ends as soon as the files are handed over\n"
         "    --test          FILE is one of the server's test prints; without one they are listed"},
        {"jobs", "[QUEUE]", "the jobs, in the order of their way", 0, 1, listJobs,
         "Queues: spool, autodetect, image, asset, render, nest, duplex, print, nested, duplexed, done.\n"
         "A line holds number, queue, status, progress, printer and name, and why the job has failed or waits.\n"
         "Behind a finished one stands a warning about its print."},
        {"job", "NUMBER", "a job, and why it failed", 1, 2, showJob, "    --json          all that is known of it"},
        {"preview", "NUMBER FILE.png", "saves a picture of what is printed", 2, 2, savePreview},
        {"cancel", "NUMBER...|QUEUE", "ends jobs", 1, any_number, cancelJobs,
         "    --document      ends all pages of the job's document, also those that are still to come\n"
         "Each page is a job of its own. A queue's name means all its jobs: `bin/kxclient cancel done` tidies up."},
        {"hold", "NUMBER...|QUEUE", "keeps jobs where they are", 1, any_number, holdJobs,
         "A job that is being worked on isn't held. A page leaves the sheet that it shares with others, but pages for both\n"
         "sides of a sheet wait together."},
        {"move", "NUMBER...|QUEUE PAGESETUP", "prints jobs with another page set-up, and so on its printer", 2,
         any_number, moveJobs,
         "    --from PRINTER  all jobs that wait for this printer: `bin/kxclient move --from Left Right`\n"
         "Pages that wait for their printer are rendered anew."},
        {"release", "NUMBER...|QUEUE", "lets held jobs go on, and failed ones try again", 1, any_number, releaseJobs,
         "A finished job can't be repeated; print its file once more."},
    };
    return commands;
}
