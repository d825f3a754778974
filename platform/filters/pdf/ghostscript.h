#pragma once
// Pages drawn by a Ghostscript process of its own, line by line through a pipe.
// One process draws all pages of a kind: with or without plates for spot colours, in inks or in light.

#include "light_to_inks.h"

#include "kxlib/colour/colours.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/system/process.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

inline constexpr const char* ghostscript_program = "gs";

// Ghostscript 10.0 has two readers of PDF files, and each draws some that the other can't. Later ones have only the
// newer.
enum PDFREADER { OLDER_READER, NEWER_READER };
inline constexpr PDFREADER FIRST_READER = OLDER_READER;

struct DRAWING {
    std::string directory;  // of the job's own; the document, its profiles and "preload" lie there
    std::string document = "document", press_profile = "press.icc", rgb_profile = "rgb.icc";
    bool postscript = false, eps = false;
    bool spots = false;                    // a plate for each spot colour
    std::vector<std::string> only_plates;  // of these spot colours, used or not; none: of those that the page uses
    bool rgb = false;           // pages without such plates are drawn in the RGB profile, not in the press profile
    bool blends_light = false;  // these pages are drawn so for any printer, then converted into the press profile
    bool black_ink_is_black = false;  // there too; else black ink alone is as light as in the press profile
    unsigned bits = 8;
    double x_resolution = 0, y_resolution = 0;
    unsigned first = 1, last = 0;  // pages; 0 = to the end
    std::vector<unsigned> pages;   // only these of them, in their order; none: the document's pages aren't known
    unsigned widest = 0;           // page in pixels, as far as known: limits the memory of a band
    unsigned intent = 0;           // ICC, of colours that are converted into the press profile
    bool black_point = false;
    PDFREADER reader = FIRST_READER;
    bool may_change_reader = true;  // for pages that this one can't draw
    bool in_bands = true;           // else a page is drawn as a whole if it fits into the memory limit
    bool gothic = false;            // Japanese text without its font gets letters without serifs

    // From the inspection: fonts in whose place no other can be taken, or no ordinary one, and pages that name a
    // gradient or picture that can't be drawn.
    std::set<std::string> irreplaceable_fonts, composite_fonts;
    std::set<unsigned> incomplete;

    bool counted() const { return !pages.empty(); }
    bool inRgb() const { return (rgb || blends_light) && !spots; }
    unsigned after(unsigned page) const  // the next one that is drawn
    {
        const auto next = std::ranges::upper_bound(pages, page);
        return next == pages.end() ? page + 1 : *next;
    }
};

struct DRAWNPAGE {
    unsigned number = 0, width = 0, height = 0;
    bool rgb = false;
    std::vector<CMYKCOLOUR> spots;  // their plates follow C, M, Y, K
};

class GHOSTSCRIPT {
public:
    static std::unique_ptr<GHOSTSCRIPT> start(const DRAWING& drawing, const ABORTFLAG* abort);  // null after logging

    // Waits for the next page's size. 0 a page, 1 no further one, -1 a failure, logged with Ghostscript's own words.
    int nextPage(DRAWNPAGE& page);
    int readLine(const SCANLINEBUF& to);  // the lines one after the other
    bool finished() const                 // with its last page
    {
        return drawing_.last && page_ == drawing_.last && (other_ ? other_->finished() : !lines_left_);
    }

private:
    static constexpr unsigned NO_PAGE = ~0u;
    struct MESSAGE {
        unsigned page;
        int level;
        std::string text;
    };
    // The next bytes from the pipe, valid until the next call; null if they don't come.
    const std::uint8_t* need(std::size_t bytes);
    void take(std::size_t bytes) { begin_ += bytes; }
    bool waitFor(std::span<pollfd> pipes);  // false: stopped, or the page has taken too long
    void readMessages();
    void understand(const std::string& line);
    bool understandFont(unsigned page, const std::string& line);  // false: it says nothing of any
    void takeFont(unsigned page, const std::string& taken, const std::string& wanted, bool composite);
    void complain(unsigned page, int level, const std::string& text);
    void logMessages(unsigned page);  // up to that one
    bool isWhole(unsigned page) const { return !failed_.contains(page) && !lossy_.contains(page) && page < font_lost_; }
    bool drawAsAWhole();  // after a crash; true: `other_` goes on from here
    std::size_t bytesOfLine() const { return std::size_t{width_} * planes_ * (to_inks_ ? 8 : drawing_.bits) / 8; }
    bool skipLines(unsigned until_left);
    bool handOver();  // true: `other_` draws this page, and those that share its trouble
    int finish();     // after the last byte: 1; 0 when `other_` draws what is missing, and -1 when nobody can
    int readHead(DRAWNPAGE& page);
    int fail(unsigned page, const char* what);  // both log and give -1
    int pageFailed();
    bool readTextLine(std::string& line);
    int readPamHead(DRAWNPAGE& page);
    int readPpmHead(DRAWNPAGE& page);
    int readPsdHead(DRAWNPAGE& page);
    int readPlainHead(DRAWNPAGE& page);

    DRAWING drawing_;
    const ABORTFLAG* abort_ = nullptr;
    std::unique_ptr<KXCHILD> child_;
    std::unique_ptr<LIGHTTOINKS> to_inks_;  // for pages that blend light
    std::vector<std::uint8_t> buffer_;
    std::size_t begin_ = 0, end_ = 0;
    bool pipe_ended_ = false, messages_ended_ = false;
    unsigned page_ = 0;  // that is being delivered
    unsigned width_ = 0, planes_ = 0, lines_left_ = 0;
    std::chrono::milliseconds waited_{};  // for the page

    // Ghostscript is ahead of the lines: what it says belongs to the page that it has begun.
    std::string unfinished_;
    unsigned begun_ = 0;
    unsigned first_with_system_fonts_ = ~0u;  // page that draws with a font which the document doesn't hold
    bool closing_ = false;
    bool unreadable_font_ = false;  // the next one that is loaded takes the place of an embedded one
    unsigned font_lost_ = NO_PAGE;  // the first page with a font that this reader can't read; it tells that only once
    std::unique_ptr<GHOSTSCRIPT> other_;  // draws with the other reader what this one can't
    std::vector<MESSAGE> messages_;
    std::map<std::pair<unsigned, std::string>, unsigned> missing_;  // characters, by page and font that lacks them
    std::set<unsigned> failed_, lossy_;                 // pages that can't be printed, and pages that lack something
    std::vector<std::pair<unsigned, unsigned>> sizes_;  // announced, not yet taken (16 bits without spots)
};
