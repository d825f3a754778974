#include "command.h"

#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/system/decoder.h"
#include "kxlib/system/machine.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace {

constexpr unsigned RELATIVE_INTENT = 1;
constexpr std::size_t BAND_MEMORY = 120 << 20;

// For Chinese, Japanese and Korean text whose font isn't embedded. Ghostscript's own has neither Latin letters nor
// Hangul.
constexpr const char* ASIAN_FONT = "/usr/share/fonts/truetype/wqy/wqy-zenhei.ttc";

// Ghostscript has one font for all Japanese text whose own isn't embedded, usually one with serifs. This list of fonts
// takes the place of the system's.
constexpr const char *GOTHIC_FONT = "/usr/share/fonts/truetype/fonts-japanese-gothic.ttf", *FONT_LISTS = "fontlists";
// False: errno tells why it can't.
bool listGothicFont(const std::string& directory)
{
    std::error_code error;
    std::filesystem::create_directory(directory + '/' + FONT_LISTS, error);
    std::ofstream list(directory + '/' + FONT_LISTS + "/cidfmap");
    list << "/Adobe-Japan1 << /FileType /TrueType /Path (" << GOTHIC_FONT << ") /SubfontID 0 /CSI [(Japan1) 4] >> ;\n";
    return bool(list.flush());
}

// Says each page's size before its first byte: the plain 16-bit device writes nothing but pixels.
constexpr const char* ANNOUNCE_PAGES =
    "<< /EndPage { exch pop 2 ne dup { currentdevice getdeviceprops .dicttomark /HWSize get"
    " (%stderr) (w) file exch 1 index (@page) writestring"
    " { 1 index ( ) writestring 20 string cvs 1 index exch writestring } forall dup (\\n) writestring flushfile } if } >> setpagedevice";

// When an EPS file's comments name spot colours, Ghostscript sets the device up once more and forgets where the
// picture's corner is.
constexpr const char* KEEP_EPS_CORNER =
    "<< /Install { currentpagedevice /SeparationColorNames get length 0 gt { [ systemdict /EPSBoundingBoxString get cvx exec ]"
    " dup length 4 eq { aload pop pop pop neg exch neg exch translate } { pop } ifelse } if } >> setpagedevice";

// Black text stays sharp with black ink alone. In pictures and areas the other inks make it deeper, but for areas that
// follow a text in its colour. As an argument, this would hold for the first page only.
constexpr const char* KEEP_BLACK_TEXT = "<< /TextKPreserve 1 >> setpagedevice";

// On pages that blend light, the preloaded library learns so which greys are a picture's (preload/tints.h).
constexpr const char* TELL_PICTURES = "<< /ImageKPreserve 1 >> setpagedevice";

// The older reader converts a colour for whatever it has drawn last, so the black of a text behind an area would get
// four inks. It asks for this switch before each operator, and before each operand too, but those aren't executable.
// Here an empty text is measured before each text, and then the black generation is set, which makes Ghostscript
// convert the colour anew.
//
// Programs that have no bold font fill and stroke letters. To Ghostscript the strokes are lines, and black ones in RGB
// would get four inks around the one of the letters. Here they become a black of grey, which is black ink alone. On
// pages that blend light all black letters do, which tells them from what hides them (preload/marked_black.h).
// The operator that writes them gets one in its place that ends with the document's colour space: what follows may give
// new values in it.
constexpr const char* TELL_TEXT_FROM_AREAS =
    "userdict /StrokesText false put /PDFDEBUG { dup xcheck {"
    " dup /BT eq { mark { () stringwidth currentblackgeneration setblackgeneration } stopped pop cleartomark } if"
    " dup /Tj eq 1 index /TJ eq or { 3 index mark exch { BoxMissingCharacters } stopped pop cleartomark } if"
    " dup /Tr eq { userdict /StrokesText 5 index 4 mod dup 1 eq exch 2 eq or put } if"
    " StrokesText BlendsLight or { WritingOperators 1 index known { 2 copy known { WriteInGrey } if } if } if"
    " } if false } bind def"
    " /WritingOperators << /Tj 0 /TJ 0 /' 0 /\" 0 >> def /SpacesOfLight << /DeviceRGB 0 /ICCBased 0 /CalRGB 0 >> def"
    " /IsBlack { SpacesOfLight currentcolorspace 0 get known"
    " { [ currentcolor ] dup length 3 eq exch { 0 eq and } forall } { false } ifelse } bind def"
    " /WriteInGrey { dup 3 -1 roll 1 index get"
    " StrokesText { .swapcolors IsBlack { [ exch /exec load /.swapcolors load currentcolorspace /setcolorspace load"
    " /.swapcolors load ] cvx 0 setgray } if .swapcolors } if"
    " BlendsLight { IsBlack { [ exch /exec load currentcolorspace /setcolorspace load ] cvx 0 setgray } if } if"
    " << 3 1 roll >> exch } bind def";

// A font that stands in for one that isn't embedded may lack characters of the text, and Ghostscript draws nothing in
// their place without a word. Here such a character becomes a crossed box, and is told of once a page. Only fonts that
// come from Ghostscript's own files lie in global memory. The box is an encrypted outline as in all Type 1 fonts.
constexpr const char* BOX_MISSING_CHARACTERS = R"(
/CrossedBox <10bf317079c82f06330da0f68151f41871bf73f3e9f5342bf5b6063acee8d1d58eba1be4521cb9a37954ba16ec1c916b0e6b
bd2b46b6050a4b0f5d26cfa65dee0b7529d8c4daa15ee09b> def
/SeenAsNothing << [ /.notdef /.null /CR /nonmarkingreturn /nbspace /nonbreakingspace /uni00A0 /sfthyphen /softhyphen
    /uni00AD ] { true } forall >> def
/MissingCharacters 10 dict def
/TellOfMissing {
    MissingCharacters 1 index known { pop } {
        MissingCharacters exch true put
        (%stderr) (w) file dup (@missing ) writestring
        dup currentfont /FontInfo get /FamilyName get writestring dup (\n) writestring flushfile
    } ifelse
} bind def
/DrawAsBox {
    currentfont true .copyfontdict dup /CharStrings get dup length 1 add dict copy
    dup 4 -1 roll CrossedBox put 1 index /CharStrings 3 -1 roll put
    /WithBoxes exch definefont setfont
} bind def
/LookForMissing {
    { currentfont /Encoding get exch get
      SeenAsNothing 1 index known currentfont /CharStrings get 2 index known or
      { pop } { dup TellOfMissing DrawAsBox } ifelse } forall
} bind def
/BoxMissingCharacters {
    currentfont /FontType get 1 eq { currentfont /Private get gcheck {
        dup type /stringtype eq { LookForMissing } {
            { dup type /stringtype eq { LookForMissing } { pop } ifelse } forall
        } ifelse
    } if } if
} bind def)";

// The older reader asks for this switch before it draws a picture, with the picture and the procedure that draws it on
// the stack. So two things can be added that it lacks. A picture that is finer than the print is scaled down, since
// lines would be lost if some of its pixels were left out. And a look at the data follows the drawing, which says
// nothing when they end before the last row. What lies outside the page isn't read, so only data without a further byte
// are too short.
constexpr const char* AROUND_EACH_PICTURE = R"(
/Pixels { dup /DataDict .knownget { exch pop } if } bind def
/Length { dup mul exch dup mul add sqrt } bind def
/ScaleDown {
    Pixels dup /Width get 1 0 dtransform Length gt 1 index /Height get 0 1 dtransform Length gt or
    { /Interpolate true put } { pop } ifelse
} bind def
/DataHaveEnded {
    Pixels dup /Width get 1 index /Decode get length 2 idiv mul 1 index /BitsPerComponent get mul 7 add 8 idiv
    1 index /Height get 1 sub mul exch /DataSource get
    dup .fileposition 3 -1 roll le { read not } { false } ifelse
} bind def
/TellOfCutPicture {
    mark exch { DataHaveEnded } stopped { true } if
    { (%stderr) (w) file dup (@damaged its data end too early\n) writestring flushfile } if
    cleartomark
} bind def
/PDFSTOPONERROR {
    count 1 gt { 1 index type /dicttype eq { 1 index /ImageType known {
        1 index ScaleDown
        [ exch /exec load 3 index /TellOfCutPicture load /exec load ] cvx
    } if } if } if
    false
} bind def)";

// Otherwise what can't be drawn is mentioned only after the last page, and without the page's number.
constexpr const char* WARN_AT_ONCE =
    "/newpdf_gather_parameters [ /newpdf_gather_parameters load /exec cvx /dup cvx /VerboseWarnings true /put cvx"
    " /dup cvx /VerboseErrors true /put cvx ] cvx def";

std::string namesOf(const std::vector<std::string>& spots)
{
    std::string names;
    for (const std::string& spot : spots) {
        names += " (";
        for (const char c : spot) {
            char code[8];
            std::snprintf(code, sizeof code, "\\%03o", static_cast<unsigned char>(c));
            names += code;
        }
        names += ") cvn";
    }
    return names;
}

// Colours with other names are drawn as the document converts them.
std::string orderOf(const std::vector<std::string>& spots)
{
    return "/SeparationOrder [ /Cyan /Magenta /Yellow /Black" + namesOf(spots) + " ]";
}

std::string announcePlates(const std::vector<std::string>& spots)
{
    return "<< /SeparationColorNames [" + namesOf(spots) + " ] " + orderOf(spots) + " >> setpagedevice";
}

// Both readers count the spot colours of a page before they draw it, but don't look everywhere. The device would draw
// no more plates than that, and write whatever its memory holds for the others. Without a count it would find them
// itself, but then something half transparent in an RGB group makes it crash.
std::string drawAllPlates(unsigned count)
{
    return "/newpdf_device_setup [ /dup cvx /NumSpots " + std::to_string(count) +
           " /put cvx /newpdf_device_setup load /exec cvx ] cvx def";
}

// The older reader announces a plate for each spot colour that a page lists: films would be made of those that it never
// uses, and mixtures would get plates. The list stands in userdict when the reader takes it into what it asks of the
// device for the page, and nothing else can be put in its place: so here userdict answers with these when it is asked
// for that list, and takes the count of plates out of the reader's hands (see drawAllPlates).
std::string announceOnly(const std::vector<std::string>& spots, unsigned count)
{
    return "/UserDictionary userdict def /userdict { UserDictionary count 1 gt { 1 index /SeparationColorNames eq"
           " { pop /PageSpotColors " +
           std::to_string(count) + " def << /SeparationColorNames [" + namesOf(spots) + " ] >> " +
           (spots.empty() ? "" : orderOf(spots) + " def") + " } if } if } def";
}

std::string number(double value)
{
    char text[32];
    return {text, std::to_chars(text, text + sizeof text, value).ptr};
}

// Ghostscript holds nine bands at a time for its threads; thin ones make turned pictures slow.
unsigned bandHeight(const DRAWING& drawing)
{
    constexpr std::size_t fewest = 8, if_width_is_unknown = 32, most = 128;  // lines
    constexpr unsigned least_in_postscript = 7000;  // pixels: wider pages may come than its first comments promise
    const unsigned width = drawing.postscript ? std::max(drawing.widest, least_in_postscript) : drawing.widest;
    if (!width) return if_width_is_unknown;
    const unsigned planes = drawing.spots ? 4 + drawing.most_spots : 4;
    const std::size_t line = std::size_t{width} * planes * drawing.bits / 8;
    return unsigned(std::clamp(BAND_MEMORY / 9 / line, fewest, most));
}

// The page is drawn with the inks of the press for a printer that has none.
bool inksAreSeenAsLight(const DRAWING& drawing) { return drawing.rgb && drawing.spots; }

// Without a limit, as much as Ghostscript takes for the largest value.
std::string largestPicture()
{
    constexpr std::uint64_t largest = 2'000'000'000;  // bytes
    const std::uint64_t limit = std::uint64_t{KXGetVariables()->ghostscript_memory_limit} << 20;
    return std::to_string(limit ? std::min(limit / 2, largest) : largest);
}

std::string pageList(const DRAWING& drawing)
{
    std::string list;
    for (unsigned from = drawing.after(drawing.first - 1), to = from; from <= drawing.last;
         from = to = drawing.after(to)) {
        while (to < drawing.last && drawing.after(to) == to + 1) ++to;
        if (!list.empty()) list += ',';
        list += std::to_string(from) + '-' + std::to_string(to);
    }
    return list;
}

std::vector<std::string> arguments(const DRAWING& drawing)
{
    const bool on_a_screen = drawing.rgb || drawing.inRgb();
    std::vector<std::string> list{
        "-dNOPAUSE",
        "-dBATCH",
        "-dSAFER",
        "-sstdout=%stderr",           // what a document prints stays out of the pixels
        "-sOutputFile=%pipe%page%d",  // the preloaded library writes to standard output
        "-r" + number(drawing.x_resolution) + "x" + number(drawing.y_resolution),
        "-dBandHeight=" + std::to_string(bandHeight(drawing)),
        "-dNumRenderingThreads=" + std::to_string(std::min(KX_numberOfLogicalCPUS(), 8u)),
        "-dUseCropBox",
        "-dRenderIntent=" + std::to_string(on_a_screen ? RELATIVE_INTENT : drawing.intent),
        drawing.black_point || on_a_screen ? "-dBlackPtComp=1" : "-dBlackPtComp=0",  // without a word it is on
    };
    // With one profile on both sides, the colours of that kind stay as they are.
    list.push_back("-sOutputICCProfile=" + (drawing.inRgb() ? drawing.rgb_profile : drawing.press_profile));
    list.push_back("-sDefaultCMYKProfile=" + drawing.press_profile);
    list.push_back("-sDefaultRGBProfile=" + drawing.rgb_profile);
    // The black plate alone is a dark grey in the press profile, and a printer without plates would print it so.
    if (inksAreSeenAsLight(drawing)) list.push_back("-dDeviceGrayToK=false");
    if (drawing.eps) list.push_back("-dEPSCrop");
    if (drawing.counted()) {
        list.push_back("-sPageList=" + pageList(drawing));
    } else {
        if (drawing.first > 1) list.push_back("-dFirstPage=" + std::to_string(drawing.first));
        if (drawing.last) list.push_back("-dLastPage=" + std::to_string(drawing.last));
    }
    if (drawing.reader == OLDER_READER) list.push_back("-dNEWPDF=false");
    if (drawing.gothic) list.push_back("-I" + std::string(FONT_LISTS));
    if (std::filesystem::exists(ASIAN_FONT)) list.push_back("-sCIDFSubstFont=" + std::string(ASIAN_FONT));
    if (drawing.spots) {
        list.push_back("-dMaxSpots=" + std::to_string(drawing.most_spots));
        list.push_back("-dMaxBitmap=0");  // small pages are drawn in bands too: as a whole, they lose transparent spots
        list.push_back(drawing.bits == 16 ? "-sDEVICE=psdcmyk16" : "-sDEVICE=psdcmyk");
        if (drawing.eps) list.insert(list.end(), {"-c", KEEP_EPS_CORNER, "-f"});
        if (!drawing.only_plates.empty()) list.insert(list.end(), {"-c", announcePlates(drawing.only_plates), "-f"});
        if (!drawing.postscript)
            list.insert(list.end(),
                        {"-c",
                         drawing.reader == OLDER_READER ? announceOnly(drawing.only_plates, drawing.most_spots)
                                                        : drawAllPlates(drawing.most_spots),
                         "-f"});
    } else if (drawing.blends_light) {
        list.push_back("-sDEVICE=bitrgbtags");
    } else if (drawing.bits == 16) {
        list.push_back(drawing.rgb ? "-sDEVICE=bitrgb" : "-sDEVICE=bitcmyk");
        list.insert(list.end(), {"-dGrayValues=65536", "-c", ANNOUNCE_PAGES, "-f"});
    } else {
        list.push_back(drawing.rgb ? "-sDEVICE=ppmraw" : "-sDEVICE=pamcmyk32");
    }
    if (!drawing.in_bands) list.push_back("-dMaxBitmap=" + largestPicture());
    if (!on_a_screen) list.insert(list.end(), {"-c", KEEP_BLACK_TEXT, "-f"});
    if (drawing.blends_light) list.insert(list.end(), {"-c", TELL_PICTURES, "-f"});
    if (!drawing.postscript && drawing.reader == OLDER_READER)
        list.insert(list.end(), {"-c", drawing.blends_light ? "/BlendsLight true def" : "/BlendsLight false def",
                                 BOX_MISSING_CHARACTERS, TELL_TEXT_FROM_AREAS, AROUND_EACH_PICTURE, "-f"});
    if (!drawing.postscript && drawing.reader == NEWER_READER) list.insert(list.end(), {"-c", WARN_AT_ONCE, "-f"});
    list.push_back(drawing.document);
    return list;
}

}  // namespace

std::optional<KXPROGRAM> commandFor(const DRAWING& drawing)
{
    // A document may write below TMPDIR, also through links, so that must not be the directory with ours.
    const std::string scratch = drawing.directory + "/scratch";
    std::error_code error;
    std::filesystem::create_directory(scratch, error);
    if (!error && drawing.gothic && !listGothicFont(drawing.directory)) error.assign(errno, std::generic_category());
    if (error) {
        KXNoteWriteError(error.value());
        KXLOG(LOG_LEVEL_ERROR, "Cannot write to %s: %s", drawing.directory.c_str(), error.message().c_str());
        return std::nullopt;
    }
    KXPROGRAM program{.path = ghostscript_program,
                      .arguments = arguments(drawing),
                      .environment = KXLimitsOfDocuments(KXGetVariables()->ghostscript_time_limit),
                      .directory = drawing.directory,
                      .pixels = 1};
    program.environment.insert(program.environment.end(), {"TMPDIR=" + scratch, "GS_OPTIONS=", "LD_PRELOAD=./preload"});
    if (inksAreSeenAsLight(drawing)) program.environment.push_back("KX_INKS_ARE_SEEN_AS_LIGHT=1");
    if (drawing.blends_light) {
        program.environment.push_back("KX_MARK_BLACK_INK=" + std::to_string(drawing.intent));
        if (drawing.black_point) program.environment.push_back("KX_BLACK_POINT=1");
    }
    if (drawing.black_ink_is_black) program.environment.push_back("KX_BLACK_INK_IS_BLACK=1");
    return program;
}
