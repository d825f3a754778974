/*
 * Runs the inspecting program as a child process and turns the lines of its output into a
 * PDFDOCUMENT. readPdf starts it and hands each line to understand until one says "ready"; the
 * child then lives on in the returned document. isDamaged reads the later lines of the same output
 * through nextLine, so the two share one buffer and one position in it. Bounds on an unfinished
 * line, on the sum of all lines and on processor time hold for any document.
 */
#include "document.h"

#include "kxlib/log/log.h"
#include "kxlib/system/decoder.h"
#include "kxlib/system/process.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <locale>
#include <sstream>
#include <unistd.h>

namespace {

// What the inspection says is made of names in the document, and goes into the server's memory.
constexpr std::size_t LONGEST_LINE = 1024, MOST_SAID = 4 << 20;  // bytes

void understand(PDFDOCUMENT& document, const std::string& line)
{
    std::istringstream words(line);
    // Makes the point the decimal sign, whatever locale the server has set.
    words.imbue(std::locale::classic());
    std::string word, rest;
    words >> word;
    if (word == "page") {
        PDFPAGE& page = document.pages.emplace_back();
        // Pages are known by the order of their lines. A flag other than 0 or 1 makes the stream
        // fail, and the fields after it keep their defaults.
        words >> page.spots >> page.mixtures >> page.incomplete >> page.newer_reader >> page.blends_light >>
            page.tones >> page.width >> page.height;
    }
    std::array<double, 3> lab{};
    if (word == "spot") words >> lab[0] >> lab[1] >> lab[2];
    // A name may contain spaces, so it is all that is left: "spot 50 0 0 Dark Red" gives L* 50 and
    // "Dark Red".
    std::getline(words >> std::ws, rest);
    if (word == "spot") document.spots[rest] = lab;
    if (word == "font") document.irreplaceable_fonts.insert(rest);
    if (word == "composite") document.composite_fonts.insert(rest);
    document.lacks_gothic |= word == "gothic";
    if (word == "refused") document.refusal = rest;
    if (word == "warning") KXLOG(LOG_LEVEL_WARNING, "%s", rest.c_str());
    if (word == "error") KXLOG(LOG_LEVEL_DETAIL, "The document can't be inspected: %s", rest.c_str());
}

}  // namespace

std::unique_ptr<PDFINSPECTION> PDFINSPECTION::start(const KXPROGRAM& program, const ABORTFLAG* abort)
{
    auto inspection = std::make_unique<PDFINSPECTION>();
    inspection->abort_ = abort;
    inspection->child_ = KXCHILD::start(program);
    return inspection->child_ ? std::move(inspection) : nullptr;
}

std::optional<std::string> PDFINSPECTION::nextLine()
{
    for (;;) {
        if (const std::size_t end = unread_.find('\n'); end != unread_.npos) {
            std::string line = unread_.substr(0, end);
            unread_.erase(0, end + 1);
            return line;
        }
        pollfd pipes[] = {{child_->output(), POLLIN, 0}, {child_->errors(), POLLIN, 0}};
        // No whole line is waiting here. At most 1024 bytes may go on waiting for their end, so
        // one more read makes at most 5120.
        if (unread_.size() > LONGEST_LINE || KXPoll(pipes, std::chrono::milliseconds::max(), abort_) < 0)
            return std::nullopt;
        char text[4096];
        if (pipes[1].revents) (void)!::read(child_->errors(), text, sizeof text);  // so that it can go on
        // Nothing is read when only the error pipe is ready; that isn't the end, and the loop
        // waits again. A last line without a newline is dropped.
        const ssize_t got = pipes[0].revents ? ::read(child_->output(), text, sizeof text) : 0;
        if (pipes[0].revents && got <= 0) return std::nullopt;
        unread_.append(text, std::size_t(got));
    }
}

// Relies on ascending page numbers: "looked 3 1" settles pages 1 to 3 and marks 3 as damaged.
// Other lines are passed over. If the output ends first, the page counts as undamaged.
bool PDFINSPECTION::isDamaged(unsigned page)
{
    while (looked_at_ < page) {
        unsigned number = 0, damaged = 0;
        const std::optional<std::string> line = nextLine();
        if (!line) return false;
        if (std::sscanf(line->c_str(), "looked %u %u", &number, &damaged) != 2) continue;
        looked_at_ = number;
        if (damaged) damaged_.insert(number);
    }
    return damaged_.contains(page);
}

// The output can end before the process does, hence the wait for its exit status.
bool PDFINSPECTION::lacksRoom() { return child_->wait(std::chrono::seconds(2), abort_) == EXIT_DISK_IS_FULL; }

std::optional<PDFDOCUMENT> readPdf(const std::string& inspector, const std::string& path, const std::string& exact,
                                   PAGERANGE drawn, const PDFPLATES& plates, const ABORTFLAG* abort)
{
    // Seconds of processor time for each page. A damaged file must not hold up others.
    constexpr unsigned longest_inspection = 30;
    const unsigned for_drawing = KXGetVariables()->ghostscript_time_limit;
    // A limit of 0 gives 30 here, 20 gives 20 and 100 gives 30.
    const unsigned seconds = for_drawing ? std::min(for_drawing, longest_inspection) : longest_inspection;
    // Indexed by PDFPLATES::kind, so the order must be that of the enum.
    constexpr const char* kinds[] = {"all", "films", "spots", "printer's"};
    std::vector<std::string> arguments{path,
                                       exact,
                                       std::to_string(drawn.first),
                                       std::to_string(drawn.last),
                                       plates.in_light ? "light" : "inks",
                                       kinds[plates.kind]};
    arguments.insert(arguments.end(), plates.printer_inks.begin(), plates.printer_inks.end());
    PDFDOCUMENT document;
    document.inspection =
        PDFINSPECTION::start({.path = inspector,
                              .arguments = arguments,
                              .environment = KXLimitsOfDocuments(seconds, KXGetVariables()->temp_dir)},
                             abort);
    std::size_t said = 0;
    while (document.inspection) {
        const std::optional<std::string> line = document.inspection->nextLine();
        if (line == "ready") return document;
        if (!line || (said += line->size()) > MOST_SAID) break;
        understand(document, *line);
    }
    // Reached without "ready". Want of room is told by a document, because an empty result has
    // other meanings for the caller.
    document.lacks_room = document.inspection && document.inspection->lacksRoom();
    if (document.lacks_room) return document;
    ::unlink(exact.c_str());
    return std::nullopt;
}
