/*
 * Turns the lines that Ghostscript writes to a pipe into messages for the job's log, each kept
 * under the page it concerns until that page is logged. read() cuts the bytes into lines,
 * understand() sorts each line by a chain of tests whose first match mostly ends it, and
 * complain() stores the outcome. On the way, sets and numbers record which pages failed, lost
 * something or lost a font. The order of lines matters: page numbers, damaged fonts and the
 * closing summary are remembered and change how later lines are read. log() hands out what waits
 * up to a page, and forget() drops it instead.
 */
#include "messages.h"

#include "standard_fonts.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <regex>
#include <unistd.h>
#include <utility>

namespace {

// complain() counts this for each level, so a flood of details can't crowd out errors. The table
// of missing characters has the same limit for its entries.
constexpr std::size_t MOST_MESSAGES = 200;  // of each kind that wait for their page
// The blank that ends BANNER leaves the bare version behind it. The dot that ends KNOWN_VERSION
// keeps out numbers that go on with another digit after 10.0.
constexpr std::string_view BANNER = "GPL Ghostscript ", KNOWN_VERSION = "10.0.";

// It ends with the version's date.
bool isBanner(std::string_view line) { return line.starts_with(BANNER) && line.ends_with(')'); }

bool startsWithOneOf(std::string_view text, std::initializer_list<std::string_view> starts)
{
    return std::ranges::any_of(starts, [text](std::string_view start) { return text.starts_with(start); });
}

// The words may stand anywhere in the line, and upper and lower case differ.
bool holdsOneOf(std::string_view text, std::initializer_list<std::string_view> words)
{
    return std::ranges::any_of(words, [text](std::string_view word) { return text.find(word) != text.npos; });
}

// What Ghostscript leaves out or draws otherwise, by its own words.
struct COMPLAINT {
    // Looked for anywhere in the line, with its case; the first entry that matches wins, so a
    // narrower text has to stand above a wider one. "gnoring transparency Group" lacks its first
    // letter and so fits both spellings.
    const char* words;
    // An error goes through fail(), which also counts a PDF page as failed; a warning only puts
    // the page among the lossy ones.
    int level;
    const char* said;
    const char* when_incomplete = nullptr;  // on a page with a gradient or picture that can't be drawn: an error
};
// Several entries share these sentences. Since complain() drops a text that its page already has,
// ten different reports of damaged data give one message for the page.
constexpr const char* DAMAGED_DATA = "Some of the page's data are damaged. Export the file again";
constexpr const char* MISSING = "A gradient or picture can't be drawn. Export the file again";
constexpr const char* NO_PICTURE = "A picture can't be decoded. Export the file again";
constexpr const char* SOMETHING = "Something on the page can't be drawn and is missing";
constexpr const char* NO_MASK = "A mask can't be read: what it hides is visible";
constexpr const char* NOT_TRANSPARENT = "A transparent part can't be drawn rightly";
// clang-format off
constexpr COMPLAINT complaints[] = {  // words, level, said
    // the newer reader's
    {"recoverable image error",       LOG_LEVEL_ERROR,   NO_PICTURE},
    {"error in shading",              LOG_LEVEL_ERROR,   MISSING},
    {"error in pattern",              LOG_LEVEL_WARNING, "A pattern can't be drawn and is missing", MISSING},
    {"error executing PDF token",     LOG_LEVEL_WARNING, SOMETHING, MISSING},
    {"error in Mask",                 LOG_LEVEL_WARNING, NO_MASK},
    {"Missing 'G' in SMask",          LOG_LEVEL_WARNING, NO_MASK},
    {"error in transparency XObject", LOG_LEVEL_WARNING, NOT_TRANSPARENT},
    {"error in group definition",     LOG_LEVEL_WARNING, NOT_TRANSPARENT},
    {"error in image colour",         LOG_LEVEL_WARNING, "The colours of a picture can't be read"},
    // the older reader's
    {"while processing an image",     LOG_LEVEL_ERROR,   NO_PICTURE},
    {"insufficient data for an image", LOG_LEVEL_ERROR,  NO_PICTURE},
    {"invalid smooth shading",        LOG_LEVEL_ERROR,   MISSING},
    {"invalid color space in shading", LOG_LEVEL_ERROR,  MISSING},
    {"Undefined XObject resource",    LOG_LEVEL_ERROR,   MISSING},
    {"reading a content stream",      LOG_LEVEL_ERROR,   SOMETHING},
    {"did not complete the page",     LOG_LEVEL_ERROR,   SOMETHING},
    {"contains an element which is not a stream", LOG_LEVEL_ERROR, DAMAGED_DATA},
    {"Page will be missing data",     LOG_LEVEL_ERROR,   DAMAGED_DATA},
    {"Unexpected EOF in stream",      LOG_LEVEL_ERROR,   DAMAGED_DATA},
    {"missing the stream data",       LOG_LEVEL_ERROR,   DAMAGED_DATA},
    {"Unknown operator",              LOG_LEVEL_WARNING, SOMETHING},
    {"ExtGState missing",             LOG_LEVEL_WARNING, SOMETHING},
    {"Undefined space resource",      LOG_LEVEL_WARNING, "A colour can't be read"},
    {"unrecognised color space",      LOG_LEVEL_WARNING, "A colour can't be read"},
    {"already executing that Pattern", LOG_LEVEL_WARNING, "A pattern can't be drawn and is missing"},
    {"an unknown resource name",      LOG_LEVEL_WARNING, "A font is missing in the file"},
    {"Error in SMask",                LOG_LEVEL_WARNING, NO_MASK},
    {"invalid transparency SMask",    LOG_LEVEL_WARNING, NO_MASK},
    {"Ignoring a transparency group", LOG_LEVEL_WARNING, NOT_TRANSPARENT},
    {"gnoring transparency Group",    LOG_LEVEL_WARNING, NOT_TRANSPARENT},
    {"Unable to draw an annotation",  LOG_LEVEL_WARNING, "A note can't be drawn and is missing"},
    {"Ignoring invalid annotation",   LOG_LEVEL_WARNING, "A note can't be drawn and is missing"},
    // of both, and of what draws below them
    {"Ignoring extra components",     LOG_LEVEL_WARNING, "A JPEG 2000 picture is drawn without its own transparency"},
    {"ignoring zlib error",           LOG_LEVEL_ERROR,   DAMAGED_DATA},
    {"information: [/PageSize",       LOG_LEVEL_ERROR,   "No page can be drawn in this size. Correct it, and export the file again"},
    {"No pages will be processed",    LOG_LEVEL_ERROR,   "The file is damaged: no page can be found in it. Export it again"},
};
// clang-format on

// Its first lines, its search for fonts, what it gets over without harm, and what documents of Windows count.
bool isChatter(std::string_view line)
{
    // This only lowers the level of lines that no earlier test in understand() has taken; they are
    // still kept as details.
    return isBanner(line) ||
           startsWithOneOf(line, {"Copyright", "This software", "see the file", "Processing pages", "Loading ",
                                  "Querying operating system", "Scanning ", "Can't find (or can't open) font file",
                                  "**** Warning: cannot process embedded stream for font",
                                  "**** Attempting to load a substitute font", "Didn't find this font",
                                  "Graphics library error", "Couldn't find named resource",
                                  "openjpeg warning: unspec CS", "%%[Page: ", "%%[LastPage]", "\t"}) ||
           holdsOneOf(line, {"pdfi warning", "pdfi error", "using the legacy PDF interpreter", "thread->band",
                             "%%[ ProductName: "});
}

}  // namespace

// Does one read for each call and understands all lines that are complete by then. The start of an
// unfinished line stays in unfinished_ for the next call.
void MESSAGES::read(int pipe)
{
    char text[64 << 10];  // all that the pipe holds, and no more: a document may talk without end
    const ssize_t got = ::read(pipe, text, sizeof text);
    // Only 0 means that the other side has closed the pipe. A failed read gives -1, which neither
    // ends anything nor adds text.
    if (got == 0) ended_ = true;
    if (got > 0) unfinished_.append(text, std::size_t(got));
    std::size_t from = 0;
    for (std::size_t end; (end = unfinished_.find('\n', from)) != std::string::npos; from = end + 1)
        understand(unfinished_.substr(from, end - from));
    unfinished_.erase(0, from);
    // What is left at the end has no line break but still counts as a line. Beyond 4096 bytes
    // without a break, the text is taken as it is, so memory stays bounded and the rest of that
    // line is later read as one of its own.
    if (ended_ || unfinished_.size() > 4096) understand(std::exchange(unfinished_, {}));
}

// The tests go from the program's own announcements, which begin with "@" or "Page", to
// Ghostscript's free wording. A line that none of them takes ends up in the log in its own words.
void MESSAGES::understand(const std::string& line)
{
    unsigned number = 0, width = 0, height = 0;
    if (!drawing_.postscript) {  // which could say the same, without end
        // The number must be there: "Page will be missing data" converts nothing, gives 0 and goes
        // on to the table of complaints. Later lines belong to this page until the next such line.
        if (std::sscanf(line.c_str(), "Page %u", &number) == 1) {
            begun_ = number;
            return;
        }
        if (std::sscanf(line.c_str(), "@page %u %u", &width, &height) == 2) {
            sizes_.emplace_back(width, height);
            return;
        }
    } else if (std::sscanf(line.c_str(), "@copies %u", &number) == 1) {
        constexpr std::size_t most_pages = 0xFFFF;  // it could say this without end, too
        // The length of this list also tells how many pages PostScript has finished, see
        // `unfinished` below.
        if (copies_.size() < most_pages) copies_.push_back(number);
        return;
    }
    // Indentation is left out of what is logged, but further down it marks the older reader's less
    // important lines.
    const std::size_t text = line.find_first_not_of(" \t");
    if (text == std::string::npos) return;
    // This adds a warning and doesn't return: the banner itself goes on and is kept as a detail.
    if (isBanner(line) && !line.substr(BANNER.size()).starts_with(KNOWN_VERSION))
        complain(begun_, LOG_LEVEL_WARNING,
                 line + " is installed. This server knows version 10.0: pages may fail or look different");
    // These errors come before the page's own "Page" line, so they count for the next one: with
    // begun_ at 4, "page not found" belongs to page 5.
    unsigned page = begun_ + holdsOneOf(line, {"Couldn't get page info", "page not found", "Couldn't initialise file"});
    if (line.starts_with("Loading ")) first_with_system_fonts_ = std::min(first_with_system_fonts_, page);
    // trifles, advice, inner state
    closing_ |= startsWithOneOf(
        line, {"The following warnings", "The following errors", "   **** This file had errors", "Operand stack:"});
    // From here on, closing_ stays set: the table is no longer searched, and lines that get to the
    // end are details. Otherwise a summary would report its errors again, for the last page.
    const bool older = !drawing_.postscript && drawing_.reader == OLDER_READER;
    // Takes `page` by reference, so it uses the value at the time of the call, also where that is
    // changed further down.
    const auto fail = [&](const std::string& said) {
        if (!drawing_.postscript) failed_.insert(page);
        // PostScript names no pages, and an error ends it: the pages before are whole.
        complain(drawing_.postscript ? THE_END : page, LOG_LEVEL_ERROR, said);
    };
    // The bytes of a page come when all of it has been read, after the number of its copies.
    const unsigned unfinished = std::max(logged_, unsigned(copies_.size())) + 1;
    if (line.starts_with("@damaged ")) {
        if (drawing_.postscript) page = unfinished;
        failed_.insert(page);
        return complain(page, LOG_LEVEL_ERROR, "A picture is damaged (" + line.substr(9) + "). Export the file again");
    }
    // PostScript of print clients then shows what it has drawn, and a page that tells of the error.
    if (line.starts_with("%%[ Error")) {
        // Unlike fail(), this marks a page as failed for PostScript too, since here its number is
        // known.
        failed_.insert(unfinished);
        return complain(unfinished, LOG_LEVEL_ERROR, "It can't be drawn: " + line);
    }
    if (line.starts_with("@missing ")) {
        // Counts how often the same rest of the line comes on a page. Once the table is full,
        // known entries aren't counted further either.
        if (missing_.size() < MOST_MESSAGES) ++missing_[{page, line.substr(9)}];
        return;
    }
    // The older reader begins in this way whatever it repairs.
    if (startsWithOneOf(std::string_view(line).substr(text), {older ? "Error: /" : "**** Error", "Error: /"}))
        return fail("It can't be drawn: " + line.substr(text));
    // Has to come before the last step, where isChatter() would turn "Loading " and unreadable
    // fonts into mere details.
    if (understandFont(page, line)) return;
    // Neither reader can draw it, so it is no reason to take the other.
    if (holdsOneOf(line, {"unknown Stamp Name"}))
        return complain(page, LOG_LEVEL_WARNING,
                        "A stamp is missing: the file doesn't say how it looks. Print the document into a new PDF file "
                        "and send that");
    // The inspection has told wrong checksums from wrong data.
    if (drawing_.counted() && holdsOneOf(line, {"ignoring zlib error"}))
        return complain(page, LOG_LEVEL_DETAIL, line.substr(text));
    const auto complaint = std::ranges::find_if(
        complaints, [&](const COMPLAINT& one) { return !closing_ && line.find(one.words) != line.npos; });
    if (complaint != std::end(complaints)) {
        // Asked with the page as Ghostscript gave it, before the next line may raise it. So "error
        // in pattern" is an error on an incomplete page and a warning on others.
        const bool missing = complaint->when_incomplete && drawing_.incomplete.contains(page);
        page = std::max(page, drawing_.first);  // what concerns the whole file comes before the first
        if (missing || complaint->level == LOG_LEVEL_ERROR)
            return fail(missing ? complaint->when_incomplete : complaint->said);
        lossy_.insert(page);
        return complain(page, complaint->level, complaint->said);
    }
    // The older reader indents its explanations or begins them with asterisks; what it says
    // otherwise, and isn't known, is a warning.
    const bool trifle = closing_ || isChatter(line) || (older && (text > 0 || line.starts_with("****")));
    complain(page, trifle ? LOG_LEVEL_DETAIL : LOG_LEVEL_WARNING, line.substr(text));
}

// True if the line was about a font and needs nothing more. Lines about an unreadable font only
// set a flag, which the next takeFont() uses up.
bool MESSAGES::understandFont(unsigned page, const std::string& line)
{
    // Whole lines have to match. "Loading CIDFont A substitute from /fonts/B.ttf" gives A as the
    // wanted font and B, the file's name without its ending, as the taken one.
    static const std::regex loading(
        R"(Loading (font|CIDFont) (.{1,200}) (?:\(or substitute\)|substitute) from (.{1,300}))"),
        substituting(R"(Substituting font (.{1,200}) for (.{1,200})\.)"),
        missing(R"re(Can't find CID font "(.{1,200})"\.)re");
    std::smatch parts;
    if (std::regex_match(line, parts, loading))
        takeFont(page, std::filesystem::path(parts[3].str()).stem(), parts[2], parts[1] == "CIDFont");
    else if (std::regex_match(line, parts, substituting)) takeFont(page, parts[1], parts[2], false);
    // The older reader shows text of composite fonts in any other. The newer knows which may take their place.
    else if (std::regex_match(line, parts, missing)) {
        // Keeps the first page concerned. No message is written here, only the page's failure is
        // noted.
        font_lost_ = std::min(font_lost_, page);
        failed_.insert(page);
    } else if (holdsOneOf(line, {"cannot process embedded stream for font", "'pdfi_load_font' set pdfi error",
                                 "can't process embedded font stream", "Error reading font stream",
                                 "unrecognized font file"}))
        unreadable_font_ = true;
    else return false;
    return true;
}

void MESSAGES::takeFont(unsigned page, const std::string& taken, const std::string& wanted, bool composite)
{
    // Reads and clears the flag at once, so that the damage is blamed on this font and not on the
    // next one replaced.
    const bool damaged = std::exchange(unreadable_font_, false);
    if (damaged) font_lost_ = std::min(font_lost_, page);
    const std::string name = "The font " + wanted + (damaged ? " is damaged" : " is not embedded");
    // A composite font fails if it is among the irreplaceable ones, damaged or not. One loaded as
    // a plain font fails only if it is damaged and the document uses that name for a composite
    // font.
    if (composite ? drawing_.irreplaceable_fonts.contains(wanted)
                  : damaged && drawing_.composite_fonts.contains(wanted)) {
        failed_.insert(page);
        return complain(page, LOG_LEVEL_ERROR,
                        name + ", and no other can take its place. Embed all fonts when you export the file");
    }
    // A damaged font is always worth a warning. For others, the same name, a standard font or,
    // unless composite, one with a standard font's widths is just a detail.
    const bool expected =
        !damaged && (wanted == taken || isStandardFont(wanted) || (!composite && isAsWideAsStandardFont(wanted)));
    complain(page, expected ? LOG_LEVEL_DETAIL : LOG_LEVEL_WARNING, name + "; " + taken + " takes its place");
}

void MESSAGES::complain(unsigned page, int level, const std::string& text)
{
    const auto same = [&](const MESSAGE& one) { return one.page == page && one.text == text; };
    // Repeats are told by page and text, whatever their level. Beyond the limit, new messages are
    // dropped silently until log() or forget() makes room.
    if (std::size_t(std::ranges::count(messages_, level, &MESSAGE::level)) < MOST_MESSAGES &&
        std::ranges::none_of(messages_, same))
        messages_.push_back({page, level, text});
}

void MESSAGES::log(unsigned page)
{
    // understand() derives the unfinished page from this number, so pages have to be logged in
    // rising order.
    logged_ = page;
    // Stable, so messages come out in the order in which they were found. Those of later pages,
    // and those under THE_END, stay behind.
    const auto later =
        std::stable_partition(messages_.begin(), messages_.end(), [&](const MESSAGE& one) { return one.page <= page; });
    for (auto one = messages_.begin(); one != later; ++one) KXLOG(one->level, "%s", one->text.c_str());
    messages_.erase(messages_.begin(), later);
    // The keys are sorted by page first, so the loop can stop at the first entry of a later page.
    for (; !missing_.empty() && missing_.begin()->first.first <= page; missing_.erase(missing_.begin()))
        KXLOG(LOG_LEVEL_WARNING,
              "Characters that can't be printed: %u. %s has taken the place of their font and lacks them. Embed all "
              "fonts when you export the file",
              missing_.begin()->second, missing_.begin()->first.second.c_str());
}

// Leaves logged_ and the sets of failed and lossy pages as they are; only the waiting texts and
// counts go.
void MESSAGES::forget(unsigned page)
{
    std::erase_if(messages_, [page](const MESSAGE& one) { return one.page <= page; });
    std::erase_if(missing_, [page](const auto& one) { return one.first.first <= page; });
}

// Hands out each size once, in the order of the "@page" lines; two zeros mean that none is
// waiting.
std::pair<unsigned, unsigned> MESSAGES::nextSize()
{
    if (sizes_.empty()) return {};
    const std::pair<unsigned, unsigned> size = sizes_.front();
    sizes_.erase(sizes_.begin());
    return size;
}
