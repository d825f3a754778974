// Handing in files and telling what becomes of them, and pictures of what is printed.
#include "filters/common/job_file.h"
#include "kxapp/owner.h"
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/system/start.h"
#include "kxlib/usergui/options.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/cut_off.h"
#include "programs/kxclient/fields.h"
#include "programs/kxclient/jobs.h"
#include "programs/kxclient/paper_use.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <lz4.h>
#include <map>
#include <png.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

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
        waiting.clear();
        for (auto& [id, job] : jobs) {
            if (std::optional<KXJOB> now = getJob(server, id)) {
                all = all && !comesOut(*now);
                if (goesOn(*now)) waiting.insert(id);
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
            if (!comesOut(job) || lost.contains(id)) continue;
            std::optional<KXJOB> now = getJob(server, id);
            if (!now) continue;
            job = std::move(*now);
            if (comesOut(job)) return false;
        }
        return true;
    }

    // Sooner or later, and by itself: pages for both sides of their sheets wait for each other.
    bool comesOut(const KXJOB& job) const
    {
        const auto waits = [](const auto& entry) { return waitsForMedia(entry.second); };
        return goesOn(job) && !waitsForMedia(job) && !(job.queue == QUEUE_DUPLEX && std::ranges::any_of(jobs, waits));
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
    std::set<unsigned> lost;     // the server doesn't know them any more
    std::set<unsigned> waiting;  // they have neither ended nor failed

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

// Several copies of a page come one after the other. False: no second page is drawn yet.
bool tellOfOrder(SERVERCONNECTION& server, const DOCUMENT& document)
{
    const auto found = std::ranges::find_if(document.jobs, [](const auto& entry) {
        const KXJOB& job = entry.second;
        const bool is_drawn = job.queue != QUEUE_IMAGE && job.queue != QUEUE_ASSET;
        return job.document_page > 1 && is_drawn && job.copies > 1 && !(job.flags2 & JOB2_DUPLEX);
    });
    if (found == document.jobs.end()) return false;
    const KXJOB& page = found->second;
    std::fprintf(stderr, "%s comes page by page, 1 1 2 2 and not 1 2 1 2\n", document.file.c_str());
    if (page.type == JOBTYPE_PDF)
        std::fprintf(
            stderr,
            "For sets, cancel it, and then:\n    qpdf --warning-exit-0 %s --pages $(printf '. %%.0s' {1..%u}) -- "
            "sets.pdf && bin/kxclient print%s --copies 1 sets.pdf\n",
            shellWord(document.file).c_str(), page.copies, optionsOf(server, page).c_str());
    return true;
}

// At a terminal, what may make somebody cancel is told as soon as the page is drawn, and only once.
class EARLYWARNINGS {
public:
    explicit EARLYWARNINGS(const std::vector<DOCUMENT>& documents) : documents_(documents) {}

    // While the document is printed, later ones are drawn.
    void tell(SERVERCONNECTION& server, const DOCUMENT& document)
    {
        tellOf(server, document);
        if (!::isatty(STDOUT_FILENO)) return;
        later_ = std::max(later_, std::size_t(&document - documents_.data()) + 1);
        for (; later_ < documents_.size(); ++later_) {
            DOCUMENT later = documents_[later_];  // its jobs aren't kept: there may be thousands of documents
            const bool has_ended = later.update(server);
            tellOf(server, later);
            if (!has_ended && std::ranges::any_of(later.jobs, isToBeDrawn, &std::pair<const unsigned, KXJOB>::second))
                break;
        }
        std::fflush(stdout);
    }
    void tellOfPaper(SERVERCONNECTION& server, const DOCUMENT& document)
    {
        for (const auto& [id, job] : document.jobs) paper_.tell(server, document.file, job);
    }
    bool haveTold(const DOCUMENT& document, const LOGMESSAGE& warning) const
    {
        return told_.contains(lineFor(document, warning));
    }

private:
    static bool isToBeDrawn(const KXJOB& job)
    {
        constexpr KXQUEUE drawn[] = {QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT};
        return goesOn(job) && std::ranges::count(drawn, job.queue) == 0;
    }
    static std::string lineFor(const DOCUMENT& document, const LOGMESSAGE& warning)
    {
        return document.file + ": " + plain(warning.text);
    }
    void tellOf(SERVERCONNECTION& server, const DOCUMENT& document)
    {
        tellOfPaper(server, document);
        told_of_order_ = told_of_order_ || tellOfOrder(server, document);
        if (!::isatty(STDOUT_FILENO)) return;
        for (const auto& [id, job] : document.jobs)
            for (const LOGMESSAGE& message : job.log) {
                if (message.level < LOG_LEVEL_WARNING) continue;  // why a job has failed is told with its failure
                const auto [line, is_new] = told_.insert(lineFor(document, message));
                if (is_new) std::puts(line->c_str());
            }
    }

    const std::vector<DOCUMENT>& documents_;
    std::size_t later_ = 0;                          // the first one that isn't drawn yet
    std::set<std::string> told_;                     // lines
    bool told_of_order_ = !::isatty(STDERR_FILENO);  // once will do for many documents
    PAPERUSE paper_;
};

// Says once where the document stands when none of its jobs has been worked on for a while: its printer is off, for
// example. On a full disk a job is begun again and again; then it has said for a while what it waits for.
void waitForEnd(SERVERCONNECTION& server, DOCUMENT& document, EARLYWARNINGS& warnings)
{
    using namespace std::chrono_literals;
    constexpr auto a_while = 5s;
    auto worked_on = std::chrono::steady_clock::now(), first_reason = worked_on.max();
    for (bool told = false; !document.update(server);) {
        warnings.tell(server, document);
        const auto now = std::chrono::steady_clock::now();
        for (const auto& [id, job] : document.jobs) {
            if (!document.comesOut(job)) continue;
            if (!reasonOf(job).empty()) first_reason = std::min(first_reason, now);
            else if (job.status == JOBSTATUS_ACTIVE) worked_on = now;
        }
        for (const auto& [id, job] : document.jobs) {
            const bool stuck = !reasonOf(job).empty() && first_reason < now - a_while;
            if (told || !document.comesOut(job) || (!stuck && now - worked_on < a_while)) continue;
            std::fprintf(stderr, "%s: job %u is %s in the %s queue%s; Ctrl-C leaves it there\n", document.file.c_str(),
                         id, statusOf(job), nameOf(job.queue), reasonOf(job).c_str());
            if (waitsForOthersOnSheet(job)) tellOfFlush({job.printer_id}, itemsOf(server, TYPE_PRINTER));
            told = true;
        }
        // The server tells of changes every few seconds only. New pages are looked for less often than known jobs.
        for (const auto next = now + 500ms; std::chrono::steady_clock::now() < next;) {
            if (document.knownJobsHaveEnded(server)) break;
            server.nextPush(50ms);
            while (server.nextPush(0ms)) {}
        }
    }
    warnings.tellOfPaper(server, document);  // a quick one has ended before anybody looked
}

void connectAfterRestart(SERVERCONNECTION& server)
{
    constexpr auto longest_restart = std::chrono::minutes(2);
    if (!server.connectAgain(longest_restart))
        throw SERVERERROR("The server has stopped. What it has received is printed after its next start");
}

// A restart of the server ends the connection, not the document.
void waitForEndAcrossRestarts(SERVERCONNECTION& server, DOCUMENT& document, EARLYWARNINGS& warnings)
{
    for (bool lost = false;;) {
        try {
            if (lost) connectAfterRestart(server);
            return waitForEnd(server, document, warnings);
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
bool report(SERVERCONNECTION& server, const std::string& file, const KXJOB& job, bool lost, bool waits)
{
    const auto say = [&](const std::string& what) {
        std::printf("%s: %s %s\n", file.c_str(), plain(job.name).c_str(), what.c_str());
    };
    if (!ended(job)) {
        say(lost    ? "is no longer known to the server, whose log tells whether it was printed"
            : waits ? "isn't printed: it waits, since it doesn't fit on its paper" +
                          (::isatty(STDERR_FILENO) ? "" : reasonOf(job))  // a terminal gets commands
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
        // Scripts print such a file without its options, and the others with it.
        for (const char* const option : {"#copies=", "#pages=", "#media=", "#jobticket="})
            if (::isatty(STDERR_FILENO) && fs::path(file).filename().string().find(option) != std::string::npos)
                throw SERVERERROR(file + ": options in a name count only in a hot folder; `bin/kxclient help print` "
                                         "tells how they are given here");
    }
}

// Whoever prints a corrected file may not know that the wrong one still comes, too. Others may have files of that name,
// so only what came from where `first` did counts, the first job of this print.
void tellOfEarlierPrints(SERVERCONNECTION& server, KXKEY_ELEMENT pagesetup, const ARGUMENTS& files, unsigned first)
{
    if (!::isatty(STDERR_FILENO)) return;
    const std::optional<KXJOB> own = getJob(server, first);
    if (!own) return;
    std::set<unsigned> unfinished;  // documents
    unfinishedJobs(server, [&](const KXJOB& job) {
        if (job.document < first && job.source == own->source && job.pagesetup_key == pagesetup && goesOn(job))
            unfinished.insert(job.document);
        return false;
    });
    std::map<std::string, std::vector<unsigned>> earlier;  // by the name of their first page, which has no number
    for (const std::string& file : files) earlier[StripTrailingFileExtensions(fs::path(file).filename().string())];
    for (const unsigned document : unfinished)
        if (const std::optional<KXJOB> job = getJob(server, document))
            if (const auto found = earlier.find(job->name); found != earlier.end()) found->second.push_back(document);
    // More than a few of one name are different ones, such as a loop makes.
    std::erase_if(earlier, [](const auto& entry) { return entry.second.empty() || entry.second.size() > 3; });
    if (earlier.empty()) return;
    std::vector<unsigned> documents;
    for (const auto& [name, of_name] : earlier) documents.insert(documents.end(), of_name.begin(), of_name.end());
    const std::string others = earlier.size() > 1 ? " and " + std::to_string(earlier.size() - 1) + " more" : "";
    std::fprintf(stderr,
                 documents.size() == 1 ? "An earlier print of %s hasn't ended; if this one replaces it: "
                                         "`bin/kxclient cancel --document %s`\n"
                                       : "Earlier prints of %s haven't ended; if this one replaces them: "
                                         "`bin/kxclient cancel --document %s`\n",
                 (plain(earlier.begin()->first) + others).c_str(), numbersToType(documents).c_str());
}

}  // namespace

int savePreview(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool is_number = arguments[0].find_first_not_of("0123456789") == std::string::npos;
    if (!is_number && ::access(arguments[0].c_str(), R_OK) == 0)
        throw USAGEERROR(
            '"' + arguments[0] +
            "\" is no job number. To see a file before it is printed:\n    bin/kxclient switch PRINTER off && "
            "bin/kxclient print --no-wait --to PRINTER " +
            shellWord(arguments[0]) + "\nThat tells the number to write in its place");
    const unsigned id = number(arguments[0], "job number");
    if (isOtherThanPicture(arguments[1]))
        throw SERVERERROR(arguments[1] + " is there already, and is no PNG picture; name a new file for the preview");
    const std::optional<KXJOB> job = getJob(server, id);
    if (!job) throw SERVERERROR("There is no job " + arguments[0]);
    if (job->rendered_preview.empty())
        throw SERVERERROR("Job " + arguments[0] + " has no preview" +
                          (!ended(*job)             ? " yet"
                           : job->flags & JOB_ASSET ? ", but its sheet has: `bin/kxclient jobs print` tells the number"
                                                    : ""));
    savePicture(server, id, arguments[1]);
    if (job->queue == QUEUE_RENDER)
        throw SERVERERROR("Job " + arguments[0] + " is still being drawn, and what is missing is white in " +
                          arguments[1] + ". Give this command again later");
    const bool is_black = job->media && (job->media->colourspace == CS_BLACK || job->media->colourspace == CS_GREY);
    if (is_black && ::isatty(STDERR_FILENO)) std::fputs("It is printed without colours\n", stderr);
    return 0;
}

int printFiles(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    unsigned copies = 0;  // those of the page set-up
    if (std::ranges::count(arguments, "--copies") > 0)
        copies = number(takeOption(arguments, "--copies"), "number of copies");
    const std::string to = takeOption(arguments, "--to"), media = takeOption(arguments, "--media"),
                      ticket = takeOption(arguments, "--ticket");
    const bool test = takeFlag(arguments, "--test"), wait = !takeFlag(arguments, "--no-wait");
    if (test && arguments.empty()) {
        for (const std::string& name : testPrints(server)) std::puts(name.c_str());
        return 0;
    }
    const auto assignments = std::ranges::stable_partition(arguments, [](const std::string& word) {
        const std::size_t equals = word.find('=');  // a value may be a path
        return equals == word.npos || word.find('/') < equals || ::access(word.c_str(), F_OK) == 0;
    });
    ARGUMENTS chosen(assignments.begin(), assignments.end());
    arguments.erase(assignments.begin(), assignments.end());
    if (arguments.empty())
        throw USAGEERROR("A file is needed" + (chosen.empty() ? "" : "; none is named " + chosen.back()));
    if (test) checkTestPrints(server, arguments);
    else checkFiles(arguments);
    const DBASEFILEINFO pagesetup = pagesetupFor(server, to);
    JOBREQUEST request{.pagesetup_key = pagesetup.key, .copies = copies};
    if (!media.empty())
        request.media_key = findItem(server, TYPE_MEDIASETUP, media,
                                     "`bin/kxclient items media` lists them, and `bin/kxclient copy media NAME " +
                                         shellWord(media) + "` makes it from another one")
                                .key;
    if (!ticket.empty()) request.jobticket_key = findItem(server, TYPE_JOBTICKET, ticket).key;
    if (std::erase(chosen, "duplex=on") > 0) request.flags2 |= JOB2_DUPLEX;
    std::vector<PACKETITEM> wanted;
    if (!chosen.empty()) {
        wanted = one<TYPE_PAGESETUP>(pagesetupForOnePrint(server, pagesetup, chosen));
        request.pagesetup_key = {};  // a server that doesn't know how to print so refuses that
    }

    std::vector<DOCUMENT> documents;
    std::map<unsigned, unsigned> document_of;
    bool printed = true;
    for (const std::string& file : arguments) {
        try {
            request.name = test ? file : fs::path(file).filename().string();
            std::vector<PACKETITEM> items = wanted;
            items.push_back(PACKETITEM::make<TYPE_JOBREQUEST>(request));
            const INTVALUE id = test ? server.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_TEST_PRINT, items)
                                     : server.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, items, file);
            std::printf("%s: job %d\n", file.c_str(), id.value);
            documents.emplace_back(file, request.name, static_cast<unsigned>(id.value), document_of);
        } catch (const CONNECTIONLOST&) {  // sent once more, it might be printed twice
            std::fprintf(stderr,
                         "%s: the server has closed the connection. `kxclient jobs` shows whether it has this file\n",
                         file.c_str());
            printed = false;
            connectAfterRestart(server);
        } catch (const SERVERERROR& error) {
            if (wanted.empty() || error.code != KXLP_ERR_FAILED || !error.reasons.empty()) throw;
            throw SERVERERROR("This server is of an earlier version, which takes " + chosen[0] +
                              " only in a page set-up");
        }
    }
    std::fflush(stdout);
    if (!test && !documents.empty())
        tellOfEarlierPrints(server, pagesetup.key, arguments, documents[0].jobs.begin()->first);
    if (wait && !documents.empty() && ::isatty(STDERR_FILENO))
        std::fprintf(stderr, "Ctrl-C ends only this command; `bin/kxclient cancel --document %s` ends the print\n",
                     documents.size() == 1 ? std::to_string(documents[0].jobs.begin()->first).c_str() : "NUMBER");
    EARLYWARNINGS warnings(documents);
    PAGESCUTOFF cut_off;
    for (DOCUMENT& document : documents) {
        if (!wait) break;
        waitForEndAcrossRestarts(server, document, warnings);
        for (const auto& [id, job] : document.jobs) {
            const bool waits = document.waiting.contains(id);
            // All pages for both sides wait for the one that doesn't fit, which alone has a line.
            if (document.wasReplaced(job) || (waits && !waitsForMedia(job))) continue;
            if (waits) cut_off.add(job);
            printed = report(server, document.file, job, document.lost.contains(id), waits) && printed;
            for (const LOGMESSAGE& message : job.log)
                if (document.jobs.size() > 1 || !warnings.haveTold(document, message))
                    std::printf("    %s\n", plain(message.text).c_str());
        }
        document.jobs.clear();  // there may be thousands of documents
    }
    cut_off.tellHowTheyGoOn(server);
    return printed ? 0 : 1;
}
