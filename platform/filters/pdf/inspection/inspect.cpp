// pdf.inspect DOCUMENT EXACT FIRST LAST inks|light PLATES [INK...]: the program behind readPdf. It is a process of its
// own because a hostile document can take libqpdf beyond any stack, memory or time; it has Ghostscript's limits
// (filters/common/limits.h). It answers in lines:
//   page SPOTS MIXTURES INCOMPLETE NEWER LIGHT TONES WIDTH HEIGHT   for each page; NEWER: that reader draws it better;
//                         LIGHT: its half transparent colours are those of a screen; TONES: photographs or gradients
//   spot L A B NAME       a colour that can have a plate; 0 0 0: the document doesn't give it in L*a*b*
//   font NAME             no other font can take its place: the text would be random signs
//   composite NAME        a font whose text no ordinary font can show
//   gothic                Japanese text lacks its fonts, which are all without serifs
//   refused TEXT          why it can't be printed, with its name for the subject
//   warning TEXT          for the user
//   error TEXT            it can't be read; the exit code is 1
//   ready                 the document can be drawn
//   looked PAGE DAMAGED   for each page that is drawn, while that goes on: whether it has damaged data
// FIRST and LAST are the pages that are drawn; a LAST of 0 is the document's. Of others only the size is told.

#include "cmyk_profiles.h"
#include "comment_windows.h"
#include "damage.h"
#include "double_masks.h"
#include "empty_drawings.h"
#include "even_gradients.h"
#include "fields.h"
#include "fonts.h"
#include "groups.h"
#include "inks.h"
#include "jpeg2000.h"
#include "layers.h"
#include "line_art.h"
#include "missing_parts.h"
#include "opacities.h"
#include "overprint.h"
#include "packing.h"
#include "repeated_gradients.h"
#include "soft_letters.h"
#include "thick_letters.h"
#include "tones.h"

#include "filters/common/limits.h"
#include "kxlib/files/full_disk.h"
#include "kxlib/system/decoder.h"

#include <qpdf/QPDF.hh>
#include <qpdf/QPDFEmbeddedFileDocumentHelper.hh>
#include <qpdf/QPDFExc.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFSystemError.hh>
#include <qpdf/QPDFWriter.hh>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <limits>
#include <unistd.h>

namespace {

// The end of a PDF file has a mark, which some programs follow with a little more. Without it the file is whole if the
// table of its objects is there, which comes last: as text with a trailer, or as an object of its own.
bool lacksEnd(const char* path)
{
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    file.seekg(-std::min<std::streamoff>(file.tellg(), 64 << 10), std::ios::end);
    if (!file) return false;
    const std::string tail(std::istreambuf_iterator<char>(file), {});
    if (tail.find("%%EOF") != tail.npos) return false;
    const std::size_t last_end = tail.rfind("endobj"), last_begin = tail.rfind(" obj", last_end);
    if (last_end == tail.npos || last_begin == tail.npos) return true;
    const std::size_t trailer = tail.find("trailer", last_end), table = tail.find("/XRef", last_begin);
    return (trailer == tail.npos || tail.find(">>", trailer) == tail.npos) && table > last_end;
}

// The crop box, as far as it lies on the page.
QPDFObjectHandle::Rectangle shownPart(QPDFObjectHandle page)
{
    const QPDFObjectHandle::Rectangle media = page.getKey("/MediaBox").getArrayAsRectangle();
    if (!page.getKey("/CropBox").isRectangle()) return media;
    const QPDFObjectHandle::Rectangle crop = page.getKey("/CropBox").getArrayAsRectangle();
    return {std::max(crop.llx, media.llx), std::max(crop.lly, media.lly), std::min(crop.urx, media.urx),
            std::min(crop.ury, media.ury)};
}

// Viewers then show the whole page. Ghostscript would take any size.
bool cropsEverything(QPDFObjectHandle page)
{
    if (!page.getKey("/CropBox").isRectangle() || !page.getKey("/MediaBox").isRectangle()) return false;
    const QPDFObjectHandle::Rectangle shown = shownPart(page);
    return shown.urx <= shown.llx || shown.ury <= shown.lly;
}

std::pair<double, double> sizeOf(QPDFObjectHandle page)  // inches; 0 or less: unknown
{
    const QPDFObjectHandle::Rectangle shown = shownPart(page);
    const int turned = page.getKey("/Rotate").isInteger() ? page.getKey("/Rotate").getIntValueAsInt() : 0;
    const double unit = page.getKey("/UserUnit").isNumber() ? page.getKey("/UserUnit").getNumericValue() : 1;
    const double across = (shown.urx - shown.llx) * unit / 72, down = (shown.ury - shown.lly) * unit / 72;
    return turned % 180 ? std::pair(down, across) : std::pair(across, down);
}

// Ghostscript knows no longer names either.
bool canBeTold(const std::string& name)
{
    constexpr std::size_t longest = 255;
    return !name.empty() && name.size() <= longest && name.find('\n') == name.npos;
}

void say(const char* kind, const std::exception& error)
{
    const std::string_view text = error.what();
    std::cout << kind << ' ' << text.substr(0, text.find('\n')) << '\n';
}

void refuse(const char* why) { std::cout << "refused " << why << "\nready\n"; }

// Null: Ghostscript may draw what can't be read here.
const char* whyRefused(const QPDFExc* error, bool cut)
{
    const qpdf_error_code_e code = error ? error->getErrorCode() : qpdf_e_internal;
    if (code == qpdf_e_password) return "requires a password. Save it without one, and send it again";
    if (code == qpdf_e_unsupported && error->getObject() == "encryption dictionary")
        return "is encrypted for the owners of certain certificates or programs. Save it without encryption, and send "
               "it again";
    return cut ? "is incomplete: the end of the file is missing. Send it again" : nullptr;
}

// Its pages only say that the documents are attached to it, unless it asks viewers to show them as usual.
bool isPortfolio(QPDF& pdf)
{
    QPDFObjectHandle collection = pdf.getRoot().getKey("/Collection");
    return collection.isDictionary() && !collection.getKey("/View").isNameAndEquals("/H") &&
           QPDFEmbeddedFileDocumentHelper(pdf).hasEmbeddedFiles();
}

// Its only page says "Please wait": the form itself is described in another language. Where there are fields, too, the
// pages show it.
bool isDynamicForm(QPDF& pdf)
{
    QPDFObjectHandle catalogue = pdf.getRoot(), form = catalogue.getKey("/AcroForm"),
                     is_shell = catalogue.getKey("/NeedsRendering");
    if (!is_shell.isBool() || !is_shell.getBoolValue() || !form.isDictionary() || !form.hasKey("/XFA")) return false;
    QPDFObjectHandle fields = form.getKey("/Fields");
    return !fields.isArray() || fields.getArrayNItems() == 0;
}

void write(QPDF& pdf, const std::string& path)
{
    try {
        QPDFWriter writer(pdf, path.c_str());
        writer.setStreamDataMode(qpdf_s_preserve);
        writer.setPreserveEncryption(false);
        writer.write();
    } catch (const std::exception& error) {
        const auto* const known = dynamic_cast<const QPDFSystemError*>(&error);
        if (known && isDiskFull(known->getErrno())) ::_exit(EXIT_DISK_IS_FULL);
        // The original will do.
        say("warning Parts of the document may look different, since no copy of it can be written:", error);
        std::filesystem::remove(path);
    }
}

// Of some documents only the attachments are encrypted, and these aren't printed.
std::unique_ptr<QPDF> open(const char* path, bool cut)
{
    const auto openWith = [&](const char* key) {
        auto pdf = std::make_unique<QPDF>();
        pdf->setSuppressWarnings(true);
        pdf->setAttemptRecovery(!cut);
        pdf->setPasswordIsHexKey(key);
        pdf->processFile(path, key);
        return pdf;
    };
    try {
        return openWith(nullptr);
    } catch (const QPDFExc& error) {
        if (error.getErrorCode() != qpdf_e_password) throw;
        const std::string any_key(64, '0');  // as long as the longest
        std::unique_ptr<QPDF> pdf = openWith(any_key.c_str());
        int revision = 0, permissions = 0, version = 0;
        QPDF::encryption_method_e streams = QPDF::e_unknown, strings = QPDF::e_unknown, files = QPDF::e_unknown;
        pdf->isEncrypted(revision, permissions, version, streams, strings, files);
        constexpr int first_with_methods = 4;
        if (version < first_with_methods || streams != QPDF::e_none || strings != QPDF::e_none) throw;
        return pdf;
    }
}

void inspect(const char* path, const char* exact, unsigned first, unsigned last, bool cut, bool in_light, PLATES plates,
             std::set<std::string> printer_inks)
{
    const std::unique_ptr<QPDF> opened = open(path, cut);
    QPDF& pdf = *opened;
    if (isPortfolio(pdf)) return refuse("is a portfolio of several documents. Send its documents one by one");
    if (isDynamicForm(pdf))
        return refuse("is a form that only Acrobat shows. Print it there into a new PDF file, and send that");
    QPDFPageDocumentHelper pages(pdf);
    pages.pushInheritedAttributesToPage();

    INKFINDER inks(plates, std::move(printer_inks), in_light);
    OVERPRINT overprint;
    MISSINGPARTS missing_parts;
    FONTFINDER fonts;
    SOFTLETTERS soft_letters;
    EMPTYFIELDS fields(pdf.getRoot());
    LAYERSOFPRINT layers(pdf.getRoot());
    COMMENTWINDOWS comment_windows;
    DOUBLEMASKS double_masks;
    BARECODESTREAMS codestreams;
    EMPTYDRAWINGS empty_drawings;
    EVENGRADIENTS even_gradients;
    REPEATEDGRADIENTS repeated_gradients(pdf);
    OPACITIES opacities;
    PACKING packing(pdf);
    LINEART line_art;
    THICKLETTERS thick_letters(pdf);
    CMYKPROFILES profiles;
    GROUPS groups;
    TONEFINDER tones;
    std::vector<FINDER*> finders{&inks,           &missing_parts,      &fonts,           &soft_letters, &fields,
                                 &layers,         &codestreams,        &comment_windows, &double_masks, &empty_drawings,
                                 &even_gradients, &repeated_gradients, &opacities,       &packing};
    if (in_light) finders.push_back(&overprint);
    else finders.insert(finders.end(), {&line_art, &thick_letters, &profiles, &groups, &tones});

    // Ghostscript would draw the attachments, or ask for their password.
    bool changed = pdf.getRoot().hasKey("/Collection") || (pdf.isEncrypted() && !pdf.userPasswordMatched());
    pdf.getRoot().removeKey("/Collection");

    std::cout.precision(std::numeric_limits<double>::max_digits10);  // else a page is drawn a dot too wide
    const auto isDrawn = [first, last](unsigned page) { return page >= first && (page <= last || !last); };
    WALK walk(finders);
    unsigned number = 0;
    for (const QPDFPageObjectHelper& helper : pages.getAllPages()) {
        restartTimeLimit();  // for each page: a large set of plans takes minutes
        QPDFObjectHandle page = helper.getObjectHandle();
        if (cropsEverything(page)) {
            page.removeKey("/CropBox");
            changed = true;
        }
        const bool is_drawn = isDrawn(++number);
        const USES uses = is_drawn ? walk.uses(page) : 0;
        overprint.endPage(uses);
        const bool newer = uses & FIELD_OF_LINES && !(uses & FIELD_WITH_PLACES);
        const bool light = is_drawn && !in_light && groups.blendsLight(page, uses);
        const auto [width, height] = sizeOf(page);
        std::cout << "page " << !!(uses & SPOTS) << ' ' << !!(uses & MIXTURES) << ' ' << !!(uses & INCOMPLETE) << ' '
                  << newer << ' ' << light << ' ' << !!(uses & TONES) << ' ' << width << ' ' << height << '\n';
    }
    for (const auto& [name, lab] : inks.spots)
        if (canBeTold(name)) std::cout << "spot " << lab.L << ' ' << lab.a << ' ' << lab.b << ' ' << name << '\n';
    for (const std::string& font : fonts.irreplaceable())
        if (canBeTold(font)) std::cout << "font " << font << '\n';
    for (const std::string& font : fonts.with_own_numbers)
        if (canBeTold(font)) std::cout << "composite " << font << '\n';
    if (fields.lost)
        std::cout << "warning Form fields whose text can't be printed: " << fields.lost
                  << ". Print the form into a new PDF file and send that\n";
    if (fonts.lacksGothic()) std::cout << "gothic\n";

    for (FINDER* const finder : finders) changed |= finder->change();
    if (changed) write(pdf, exact);
    std::cout << "ready" << std::endl;

    DAMAGEFINDER damage;
    WALK second_walk({&damage});
    number = 0;
    for (const QPDFPageObjectHelper& page : pages.getAllPages()) {
        if (!isDrawn(++number)) continue;
        restartTimeLimit();
        std::cout << "looked " << number << ' ' << !!(second_walk.uses(page.getObjectHandle()) & DAMAGED) << std::endl;
    }
}

}  // namespace

int main(int argc, char** argv)
{
    if (argc < 7) return 2;
    keepToLimits();
    const bool in_light = std::string_view(argv[5]) == "light";
    const std::string_view plates = argv[6];
    std::set<std::string> printer_inks;
    for (int i = 7; i < argc; ++i) printer_inks.insert(inkKey(argv[i]));
    const bool cut = lacksEnd(argv[1]);
    try {
        inspect(argv[1], argv[2], unsigned(std::atoi(argv[3])), unsigned(std::atoi(argv[4])), cut, in_light,
                plates == "all"     ? PLATES::ALL
                : plates == "films" ? PLATES::FILMS
                : plates == "spots" ? PLATES::SPOTS
                                    : PLATES::PRINTER_INKS,
                std::move(printer_inks));
    } catch (const std::exception& error) {
        const char* const why = whyRefused(dynamic_cast<const QPDFExc*>(&error), cut);
        if (!why) {
            say("error", error);
            return 1;
        }
        refuse(why);
    }
}
