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

// Empty: it has failed or was stopped.
std::optional<std::string> answerOf(const KXPROGRAM& program, const ABORTFLAG* abort)
{
    const std::unique_ptr<KXCHILD> child = KXCHILD::start(program);
    if (!child) return std::nullopt;
    std::string answer;
    pollfd pipes[] = {{child->output(), POLLIN, 0}, {child->errors(), POLLIN, 0}};
    while (pipes[0].fd >= 0) {
        if (KXPoll(pipes, std::chrono::milliseconds::max(), abort) < 0) return std::nullopt;
        for (pollfd& pipe : pipes) {
            char text[4096];
            const ssize_t got = pipe.revents ? ::read(pipe.fd, text, sizeof text) : -1;
            if (got == 0) pipe.fd = -1;
            if (got > 0 && &pipe == pipes) answer.append(text, std::size_t(got));
        }
    }
    const std::optional<int> result = child->wait(std::chrono::milliseconds::max(), abort);
    if (result == 0) return answer;
    if (result) KXLOG(LOG_LEVEL_DETAIL, "%s ended with %d: %.300s", program.path.c_str(), *result, answer.c_str());
    return std::nullopt;
}

}  // namespace

std::optional<PDFDOCUMENT> readPdf(const std::string& inspector, const std::string& path, const std::string& exact,
                                   const PDFPLATES& plates, const ABORTFLAG* abort)
{
    constexpr unsigned longest_inspection = 30;  // seconds of processor time; a damaged file must not hold up others
    const unsigned for_drawing = KXGetVariables()->ghostscript_time_limit;
    const unsigned seconds = for_drawing ? std::min(for_drawing, longest_inspection) : longest_inspection;
    constexpr const char* kinds[] = {"all", "spots", "printer's"};
    std::vector<std::string> arguments{path, exact, plates.in_light ? "light" : "inks", kinds[plates.kind]};
    arguments.insert(arguments.end(), plates.printer_inks.begin(), plates.printer_inks.end());
    const std::optional<std::string> answer =
        answerOf({.path = inspector, .arguments = arguments, .environment = KXLimitsOfDocuments(seconds)}, abort);
    if (!answer) {
        ::unlink(exact.c_str());
        return std::nullopt;
    }
    PDFDOCUMENT document;
    std::istringstream lines(*answer);
    lines.imbue(std::locale::classic());
    for (std::string word, rest; lines >> word;) {
        if (word == "page") {
            PDFPAGE& page = document.pages.emplace_back();
            lines >> page.spots >> page.mixtures >> page.overprint >> page.incomplete >> page.damaged >> page.width;
        }
        std::array<double, 3> lab{};
        if (word == "spot") lines >> lab[0] >> lab[1] >> lab[2];
        std::getline(lines, rest);
        if (word == "spot" && !rest.empty()) document.spots[rest.substr(1)] = lab;
        if (word == "font" && !rest.empty()) document.irreplaceable_fonts.insert(rest.substr(1));
        if (word == "composite" && !rest.empty()) document.composite_fonts.insert(rest.substr(1));
        document.lacks_gothic |= word == "gothic";
        document.needs_password |= word == "password";
        document.is_cut |= word == "cut";
        if (word == "warning" && !rest.empty()) KXLOG(LOG_LEVEL_WARNING, "%s", rest.c_str() + 1);
    }
    return lines.eof() ? std::optional(document) : std::nullopt;
}
