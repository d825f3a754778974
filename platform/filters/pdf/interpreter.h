#pragma once
// PostScript for Ghostscript's interpreter, which runs it before the document. It makes up for what the readers of PDF
// files lack, through names and switches inside them (see "Ghostscript" in docs/architecture.md).

#include <string>
#include <vector>

namespace interpreter {

// For any document.
extern const char* const
    announce_pages;  // says each page's size before its first byte: the plain 16-bit device doesn't
extern const char* const keep_eps_corner;  // where an EPS file's comments name spot colours
extern const char* const cover_edges;      // between the frames of a template no paper shows; behind keep_eps_corner
extern const char* const keep_black_text;  // black text is black ink alone
extern const char* const keep_black_drawings;  // areas and lines, too
extern const char* const tell_pictures;        // where pages end up in inks: their greys are converted apart
extern const char* const tell_copies;          // that PostScript asks for, of each page; it is drawn once
extern const char* const keep_prepared;        // comes last

// Where PostScript goes on at a later page; behind tell_copies.
std::string countPagesBefore(unsigned first);

// For pages with plates of spot colours. The names come first: they are arguments of their own, since Ghostscript takes
// none of 2,000 characters.
std::vector<std::string> nameSpotColours(const std::vector<std::string>& spots);
extern const char* const announce_plates;  // for these colours, whatever the page uses

// For the older reader. These belong together, in this order.
extern const char* const box_missing_characters;
std::string tellTextFromAreas(bool blends_light, bool black_drawings);
extern const char* const prepare_areas;
extern const char* const tell_what_blends;
extern const char* const tell_pictures_that_blend;
extern const char* const around_each_picture;
std::string announceOnly(unsigned count);  // `count` plates, for the spot colours that were named

// For the newer reader.
extern const char* const take_all_for_blending;  // on pages that blend light, since it can't tell what does
extern const char* const warn_at_once;   // else it says what can't be drawn after the last page, without a number
extern const char* const end_font_name;  // with a zero: else what lies behind it in memory may count as a part of it
std::string drawAllPlates(unsigned count);

}  // namespace interpreter
