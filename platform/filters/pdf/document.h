#pragma once
// What must be known of a PDF before it is drawn, and the form of it that keeps CMYK values through the drawing.

#include "filters/common/job_file.h"
#include "kxlib/system/process.h"
#include "kxlib/threads/abort.h"

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

struct PDFPAGE {
    bool spots = false;            // is drawn with plates for inks beside cyan, magenta, yellow and black
    bool mixtures = false;         // has colours of several inks that get no plates
    bool incomplete = false;       // names a gradient or picture that can't be drawn
    bool newer_reader = false;     // of Ghostscript, draws it better
    bool blends_light = false;     // its half transparent colours are those of a screen
    bool tones = false;            // has photographs or gradients
    double width = 0, height = 0;  // inches, as it will be drawn
};

// The program that inspects a document. When it has said what must be known before the drawing, it goes on looking for
// pictures and drawings whose data are damaged.
class PDFINSPECTION {
public:
    // null after logging
    static std::unique_ptr<PDFINSPECTION> start(const KXPROGRAM& program, const ABORTFLAG* abort);
    std::optional<std::string> nextLine();  // empty: it has ended, or was stopped, or says too much
    bool isDamaged(unsigned page);          // waits until it is known
    bool lacksRoom();                       // after its last line: whether it has ended for want of room on the disk

private:
    std::unique_ptr<KXCHILD> child_;
    const ABORTFLAG* abort_ = nullptr;
    std::string unread_;
    std::set<unsigned> damaged_;
    unsigned looked_at_ = 0;  // the last page of them
};

struct PDFDOCUMENT {
    std::unique_ptr<PDFINSPECTION> inspection;
    std::vector<PDFPAGE> pages;
    // The colours that plates can be drawn for, by name, with their L*a*b*; all 0 where the document has another one.
    std::map<std::string, std::array<double, 3>> spots;
    std::set<std::string> irreplaceable_fonts;  // composite ones; text in another would be random signs
    std::set<std::string> composite_fonts;      // and parts of others; text in an ordinary one would be wrong
    bool lacks_gothic = false;                  // Japanese text lacks its fonts, which are all without serifs
    bool lacks_room = false;                    // for what would have to be drawn in place of the document
    std::string refusal;                        // why it can't be printed, with its name for the subject; usually none
};

// Which of the document's inks get plates. What gets none is drawn in the colour that the document has for it.
struct PDFPLATES {
    // FILMS: all, with the same register marks. SPOTS: mixtures only with an ink of the printer in them.
    enum { ALL, FILMS, SPOTS, PRINTER_INKS } kind = SPOTS;
    std::vector<std::string> printer_inks;  // by the names that the set-up gives them
    bool in_light = false;                  // pages without plates are drawn in RGB
};

// inspector: the program pdf.inspect. Empty: stopped, or it can't be read this way; Ghostscript may still repair and
// draw it. `exact` is a new file for what Ghostscript would draw otherwise than the document means, such as CMYK
// colours that would be converted to CMYK. It is only written when there is any.
// drawn: the pages that are; a last one of 0 is the document's. Of others only the size is told.
std::optional<PDFDOCUMENT> readPdf(const std::string& inspector, const std::string& path, const std::string& exact,
                                   PAGERANGE drawn, const PDFPLATES&, const ABORTFLAG* abort);
