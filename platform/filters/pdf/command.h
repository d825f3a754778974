#pragma once
// What a Ghostscript process is asked to draw, and the command that asks it: arguments, with PostScript for its
// interpreter (interpreter.h), and the environment of the library that is loaded into it. Much of it holds for version
// 10.0 alone; see "Ghostscript" in docs/architecture.md before another one is installed.

#include "kxlib/system/process.h"

#include <algorithm>
#include <optional>
#include <set>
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
    bool covers_edges = false;             // also where half a pixel belongs to the page
    bool tells_copies = false;             // that PostScript asks for; else each is drawn as a page of its own
    bool spots = false;                    // a plate for each spot colour
    unsigned most_spots = 60;              // in a document; further ones are drawn in the colour that it has for them
    std::vector<std::string> only_plates;  // of these spot colours, used or not; none: of those that the page uses
    bool rgb = false;             // pages without such plates are drawn in the RGB profile, not in the press profile
    bool blends_light = false;    // these pages are drawn so for any printer, then converted (light_to_inks.h)
    bool black_drawings = false;  // full black of areas and lines is black ink alone, as that of text
    bool black_ink_is_black = false;  // of pages that stay light; else it is as light as in the press profile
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

std::optional<KXPROGRAM> commandFor(const DRAWING&);  // empty after logging
