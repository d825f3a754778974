/*
 * Recognises PDF, PostScript and EPS input by its bytes, and reads or moves the %% comments that
 * give a document's size and page count. The PostScript itself is not interpreted, only searched
 * as text. The functions share no state; they fetch short stretches through one helper, while the
 * page count also walks the whole file byte by byte.
 */
#include "postscript.h"

#include "filters/common/job_file.h"
#include "kxlib/log/step.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

// Gives fewer bytes than asked for near the end of the file, and an empty string if it can't be
// opened, so callers must not count on the size.
std::string partOfFile(const std::string& path, std::uint64_t from, std::size_t size)
{
    std::string part(size, '\0');
    std::ifstream file(path, std::ios::binary);
    file.seekg(std::streamoff(from));
    file.read(part.data(), std::streamsize(part.size()));
    part.resize(std::size_t(file.gcount()));
    return part;
}

constexpr std::string_view EPS_WITH_PREVIEW = "\xC5\xD0\xD3\xC6";  // a picture for programs that read no PostScript

}  // namespace

unsigned typeOfFile(const std::string& path)
{
    const std::string head = partOfFile(path, 0, 4096);
    if (head.starts_with(EPS_WITH_PREVIEW)) return JOBTYPE_EPS;
    if (head.starts_with("PK\3\4") || head.find("ustar", 257) == 257) return JOBTYPE_UNKNOWN;  // an archive of files
    const std::size_t pdf = head.find("%PDF-"), postscript = head.find("%!");
    const bool commands = head.rfind("\x1B%-12345X", 0) == 0;
    // A missing "%!" is npos, the largest value, so the comparison also holds for a PDF without
    // one. Printer commands in front may push the header past byte 1024.
    if (pdf != head.npos && pdf < postscript && (pdf < 1024 || commands)) return JOBTYPE_PDF;
    // Without printer commands, only blanks and Ctrl-D may precede "%!", so a text that merely
    // mentions it is not taken for PostScript.
    if (postscript == head.npos || (!commands && head.find_first_not_of("\x04\r\n\t ") != postscript))
        return JOBTYPE_UNKNOWN;
    const std::string first = head.substr(postscript, head.find_first_of("\r\n", postscript) - postscript);
    return first.find("EPSF") != first.npos ? JOBTYPE_EPS : JOBTYPE_POSTSCRIPT;
}

// Writes the copy only if something changed, so afterwards the caller has to check whether it
// exists.
void writeSizeInFront(const std::string& path, const std::string& copy)
{
    constexpr std::size_t most_comments = 16 << 10, piece = 1 << 20;  // bytes
    std::uint64_t from = 0, end = fs::file_size(path);
    if (const std::string start = partOfFile(path, 0, 12); start.starts_with(EPS_WITH_PREVIEW) && start.size() == 12) {
        std::uint32_t place, length;  // of the PostScript
        std::memcpy(&place, &start[4], sizeof place);
        std::memcpy(&length, &start[8], sizeof length);
        from = place;
        end = from + length;
    }
    const std::size_t comments = std::min<std::uint64_t>(most_comments, end - from);
    std::string head = partOfFile(path, from, comments);
    const std::string foot = partOfFile(path, end - comments, comments);
    // Must advance by what was read, before blanks are cut from the head, or the rest would be
    // copied from the wrong place.
    from += comments;
    const std::size_t blanks = std::min(head.find("%!"), head.size());
    head.erase(0, blanks);
    bool changed = blanks > 0;

    const auto lineAt = [](const std::string& text, std::size_t place) {
        return place == text.npos ? "" : text.substr(place, text.find_first_of("\r\n", place) - place);
    };
    const auto comesLater = [](const std::string& line) { return line.find("(atend)") != line.npos; };
    for (const char* comment : {"%%BoundingBox:", "%%HiResBoundingBox:"}) {
        const std::size_t place = head.find(comment);
        // The last match in the foot counts, as the trailer comes after comments of included
        // pictures.
        const std::string line = lineAt(head, place), size = lineAt(foot, foot.rfind(comment));
        if (!comesLater(line)) continue;
        // With no size to be found, a bare "%" keeps the line a harmless comment.
        head.replace(place, line.size(), size.empty() || comesLater(size) ? "%" : size);
        changed = true;
    }
    if (!changed) return;
    std::ofstream file(copy, std::ios::binary);
    file << head;
    for (; from < end && file; from += piece)
        file << partOfFile(path, from, std::min<std::uint64_t>(piece, end - from));
    if (file.flush()) return;
    KXNoteWriteError(errno, KXGetVariables()->temp_dir);
    fs::remove(copy);  // and Ghostscript tells what is wrong with the original
}

// In inches, at 72 points each: "0 0 612 792" gives 612 / 72 = 8.5. Returns 0 if the size is
// missing or "(atend)".
double widthInComments(const std::string& path)
{
    const std::string head = partOfFile(path, 0, 16 << 10);
    const std::size_t comment = head.find("%%BoundingBox:");
    double left = 0, bottom = 0, right = 0;
    if (comment == head.npos ||
        std::sscanf(&head[comment], "%%%%BoundingBox: %lf %lf %lf", &left, &bottom, &right) != 3)
        return 0;
    return std::max(right - left, 0.) / 72;
}

// Returns 0 for a file that has its %%EOF. Otherwise the larger count wins: 10 pages announced but
// 4 begun gives 10.
unsigned pagesOfCutFile(const std::string& path)
{
    constexpr std::size_t last_comments = 64 << 10, longest_comment = 255;  // bytes
    const std::uint64_t size = fs::file_size(path);
    const std::string tail = partOfFile(path, size - std::min<std::uint64_t>(size, last_comments), last_comments);
    const std::size_t last_page = tail.rfind("%%Page:");  // fonts before it may have an end of their own
    if (tail.find("%%EOF", last_page == tail.npos ? 0 : last_page) != tail.npos) return 0;
    int announced = 0, begun = 0;  // pages
    int included = 0;              // documents around this line that are part of a page; their comments don't count
    std::string line;
    std::ifstream file(path, std::ios::binary);
    for (std::istreambuf_iterator<char> byte(file), end; byte != end; ++byte) {
        if (*byte != '\n' && *byte != '\r') {
            // The rest of a longer line is dropped, which keeps memory small when binary data has
            // no line ends.
            if (line.size() < longest_comment) line += *byte;
            continue;
        }
        included += line.starts_with("%%BeginDocument") - line.starts_with("%%EndDocument");
        if (included == 0) {
            begun += line.starts_with("%%Page:");
            if (line.starts_with("%%Pages:")) announced = 1;  // or more, if the number was to come at the end
            // Leaves the 1 in place when "(atend)" stands where the number should be; a later
            // %%Pages: with a number replaces it.
            std::sscanf(line.c_str(), "%%%%Pages: %d", &announced);
        }
        line.clear();
    }
    return unsigned(std::max({announced, begun, 0}));
}

// Looks for the name of Ghostscript's PostScript output device near the start of the file.
bool showsCutPages(const std::string& path)
{
    return partOfFile(path, 0, 4096).find("(ps2write)") != std::string::npos;
}
