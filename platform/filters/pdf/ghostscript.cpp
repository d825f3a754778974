#include "ghostscript.h"

#include "document.h"
#include "standard_fonts.h"

#include "kxlib/log/step.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/decoder.h"
#include "kxlib/system/machine.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <regex>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr unsigned RELATIVE_INTENT = 1;
constexpr unsigned MAX_SPOTS = 60;  // the default of 10 would turn further ones into CMYK
constexpr std::size_t BAND_MEMORY = 120 << 20;
constexpr std::size_t MOST_MESSAGES = 200;      // of each kind that wait for their page
constexpr std::size_t LONGEST_LINE = 16 << 20;  // bytes of a page's line
constexpr unsigned MOST_LINES = 1 << 24;
constexpr unsigned PAGE_TIMES = 10;  // a page as a whole may take so many times ghostscript_time_limit
constexpr unsigned THE_END = ~0u;    // the page of what is logged only when the drawing ends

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

// The older reader converts a colour for whatever it has drawn last, so the black of a text behind an area would get
// four inks. It asks for this switch before each operator. Here an empty text is measured before each one, and then the
// black generation is set, which makes Ghostscript convert the colour anew.
//
// Programs that have no bold font fill and stroke letters. To Ghostscript the strokes are lines, and black ones in RGB
// would get four inks around the one of the letters. Here they become a black of grey, which is black ink alone. On
// pages that blend light it takes the letters themselves for areas, too.
constexpr const char* TELL_TEXT_FROM_AREAS =
    "userdict /StrokesText false put /PDFDEBUG {"
    " dup /BT eq { mark { () stringwidth currentblackgeneration setblackgeneration } stopped pop cleartomark } if"
    " dup /Tj eq 1 index /TJ eq or { 3 index mark exch { BoxMissingCharacters } stopped pop cleartomark } if"
    " dup /Tr eq { userdict /StrokesText 5 index 4 mod dup 1 eq exch 2 eq or put } if"
    " StrokesText { dup /Tj eq 1 index /TJ eq or"
    " { .swapcolors MakeBlackGrey .swapcolors BlendsLight { MakeBlackGrey } if } if } if false } bind def"
    " /MakeBlackGrey { mark { currentcolorspace 0 get dup /DeviceRGB eq exch /ICCBased eq or"
    " { currentcolor counttomark 3 eq { add add 0 eq { 0 setgray } if } if } if } stopped cleartomark } bind def";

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

// The older reader announces a plate for each spot colour that a page lists: films would be made of those that it never
// uses, and mixtures would get plates. The list stands in userdict when the reader takes it into what it asks of the
// device for the page, and nothing else can be put in its place: so here userdict answers with these when it is asked
// for that list.
std::string announceOnly(const std::vector<std::string>& spots)
{
    return "/UserDictionary userdict def /userdict { UserDictionary count 1 gt { 1 index /SeparationColorNames eq"
           " { pop << /SeparationColorNames [" +
           namesOf(spots) + " ] >> " + (spots.empty() ? "" : orderOf(spots) + " def") + " } if } if } def";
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
    // Only of a PDF page it is known how many spot colours it has.
    const unsigned planes = !drawing.spots ? 4 : drawing.postscript ? 4 + MAX_SPOTS : 8;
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
        list.push_back("-dMaxSpots=" + std::to_string(MAX_SPOTS));
        list.push_back("-dMaxBitmap=0");  // small pages are drawn in bands too: as a whole, they lose transparent spots
        list.push_back(drawing.bits == 16 ? "-sDEVICE=psdcmyk16" : "-sDEVICE=psdcmyk");
        if (drawing.eps) list.insert(list.end(), {"-c", KEEP_EPS_CORNER, "-f"});
        if (!drawing.only_plates.empty()) list.insert(list.end(), {"-c", announcePlates(drawing.only_plates), "-f"});
        if (!drawing.postscript && drawing.reader == OLDER_READER)
            list.insert(list.end(), {"-c", announceOnly(drawing.only_plates), "-f"});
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
    if (!drawing.postscript && drawing.reader == OLDER_READER)
        list.insert(list.end(), {"-c", drawing.blends_light ? "/BlendsLight true def" : "/BlendsLight false def",
                                 BOX_MISSING_CHARACTERS, TELL_TEXT_FROM_AREAS, AROUND_EACH_PICTURE, "-f"});
    if (!drawing.postscript && drawing.reader == NEWER_READER) list.insert(list.end(), {"-c", WARN_AT_ONCE, "-f"});
    list.push_back(drawing.document);
    return list;
}

// By a limit, the server or an administrator; else a signal is a crash.
bool wasStopped(std::optional<int> result)
{
    return result == EXIT_DISK_IS_FULL || result == 128 + SIGPROF || result == 128 + SIGKILL || result == 128 + SIGTERM;
}

unsigned big16(const std::uint8_t* bytes) { return bytes[0] << 8 | bytes[1]; }
unsigned big32(const std::uint8_t* bytes) { return big16(bytes) << 16 | big16(bytes + 2); }

void swapBytes(std::uint8_t* samples, std::size_t count)
{
    auto* words = reinterpret_cast<std::uint16_t*>(samples);
    for (std::size_t i = 0; i < count; ++i) words[i] = std::uint16_t(words[i] << 8 | words[i] >> 8);
}

bool startsWithOneOf(std::string_view text, std::initializer_list<std::string_view> starts)
{
    return std::ranges::any_of(starts, [text](std::string_view start) { return text.starts_with(start); });
}

bool holdsOneOf(std::string_view text, std::initializer_list<std::string_view> words)
{
    return std::ranges::any_of(words, [text](std::string_view word) { return text.find(word) != text.npos; });
}

// What Ghostscript leaves out or draws otherwise, by its own words.
struct COMPLAINT {
    const char* words;
    int level;
    const char* said;
    const char* when_incomplete = nullptr;  // on a page with a gradient or picture that can't be drawn: an error
};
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

// Its banner, its search for fonts, and what it gets over without harm.
bool isChatter(std::string_view line)
{
    return startsWithOneOf(
               line, {"GPL Ghostscript 10.0.0", "Copyright", "This software", "see the file", "Processing pages",
                      "Loading ", "Querying operating system", "Scanning ", "Can't find (or can't open) font file",
                      "**** Warning: cannot process embedded stream for font",
                      "**** Attempting to load a substitute font", "Didn't find this font", "Graphics library error",
                      "Couldn't find named resource", "openjpeg warning: unspec CS", "\t"}) ||
           holdsOneOf(line, {"pdfi warning", "pdfi error", "using the legacy PDF interpreter", "thread->band"});
}

}  // namespace

std::unique_ptr<GHOSTSCRIPT> GHOSTSCRIPT::start(const DRAWING& drawing, const ABORTFLAG* abort)
{
    // A document may write below TMPDIR, also through links, so that must not be the directory with ours.
    const std::string scratch = drawing.directory + "/scratch";
    std::error_code error;
    std::filesystem::create_directory(scratch, error);
    if (!error && drawing.gothic && !listGothicFont(drawing.directory)) error.assign(errno, std::generic_category());
    if (error) {
        KXNoteWriteError(error.value());
        KXLOG(LOG_LEVEL_ERROR, "Cannot write to %s: %s", drawing.directory.c_str(), error.message().c_str());
        return nullptr;
    }
    KXPROGRAM program{.path = ghostscript_program,
                      .arguments = arguments(drawing),
                      .environment = KXLimitsOfDocuments(KXGetVariables()->ghostscript_time_limit),
                      .directory = drawing.directory,
                      .pixels = 1};
    program.environment.insert(program.environment.end(), {"TMPDIR=" + scratch, "GS_OPTIONS=", "LD_PRELOAD=./preload"});
    if (inksAreSeenAsLight(drawing)) program.environment.push_back("KX_INKS_ARE_SEEN_AS_LIGHT=1");
    if (drawing.blends_light) program.environment.push_back("KX_MARK_BLACK_INK=1");
    if (drawing.black_ink_is_black) program.environment.push_back("KX_BLACK_INK_IS_BLACK=1");
    auto drawer = std::make_unique<GHOSTSCRIPT>();
    drawer->drawing_ = drawing;
    drawer->abort_ = abort;
    if (drawing.blends_light) {
        const std::string profiles = drawing.directory + '/';
        drawer->to_inks_ = LIGHTTOINKS::make(profiles + drawing.rgb_profile, profiles + drawing.press_profile,
                                             drawing.intent, drawing.black_point, drawing.bits);
        if (!drawer->to_inks_) return nullptr;
    }
    drawer->child_ = KXCHILD::start(program);
    if (!drawer->child_) return nullptr;
    for (const int pipe : {drawer->child_->pixels(), drawer->child_->errors()}) ::fcntl(pipe, F_SETFL, O_NONBLOCK);
    ::fcntl(drawer->child_->pixels(), F_SETPIPE_SZ, 1 << 20);
    drawer->begun_ = drawing.first - 1;
    drawer->page_ = drawing.first - 1;
    drawer->buffer_.resize(1 << 20);
    return drawer;
}

const std::uint8_t* GHOSTSCRIPT::need(std::size_t bytes)
{
    if (end_ - begin_ >= bytes) return buffer_.data() + begin_;
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
    while (end_ < bytes && !pipe_ended_) {
        // A document may write into the pipe too, so what it announces takes no memory before it has come.
        if (end_ == buffer_.size()) buffer_.resize(std::min(bytes, 2 * buffer_.size()));
        const ssize_t got = ::read(child_->pixels(), buffer_.data() + end_, buffer_.size() - end_);
        if (got > 0) {
            end_ += std::size_t(got);
        } else if (got == 0) {
            pipe_ended_ = true;
        } else if (errno == EAGAIN) {
            pollfd pipes[] = {{child_->pixels(), POLLIN, 0}, {messages_ended_ ? -1 : child_->errors(), POLLIN, 0}};
            if (!waitFor(pipes)) return nullptr;
            readMessages();
        } else if (errno != EINTR) {
            pipe_ended_ = true;
        }
    }
    return end_ >= bytes ? buffer_.data() : nullptr;
}

// Each byte restarts Ghostscript's own time limit, and a document may write one now and then.
bool GHOSTSCRIPT::waitFor(std::span<pollfd> pipes)
{
    using namespace std::chrono;
    const milliseconds limit = seconds(PAGE_TIMES * std::uint64_t{KXGetVariables()->ghostscript_time_limit});
    const auto start = steady_clock::now();
    const int ready = KXPoll(pipes, limit.count() ? std::max(limit - waited_, 0ms) : milliseconds::max(), abort_);
    waited_ += duration_cast<milliseconds>(steady_clock::now() - start);
    if (ready == 0)
        KXLOG(LOG_LEVEL_ERROR,
              "The page took more than %u times ghostscript_time_limit of etc/kx.conf, which is %u seconds", PAGE_TIMES,
              KXGetVariables()->ghostscript_time_limit);
    return ready > 0;
}

void GHOSTSCRIPT::readMessages()
{
    char text[64 << 10];  // all that the pipe holds, and no more: a document may talk without end
    const ssize_t got = ::read(child_->errors(), text, sizeof text);
    if (got == 0) messages_ended_ = true;
    if (got > 0) unfinished_.append(text, std::size_t(got));
    std::size_t from = 0;
    for (std::size_t end; (end = unfinished_.find('\n', from)) != std::string::npos; from = end + 1)
        understand(unfinished_.substr(from, end - from));
    unfinished_.erase(0, from);
    if (messages_ended_ || unfinished_.size() > 4096) understand(std::exchange(unfinished_, {}));
}

void GHOSTSCRIPT::understand(const std::string& line)
{
    unsigned number = 0, width = 0, height = 0;
    if (!drawing_.postscript) {  // which could say the same, without end
        if (std::sscanf(line.c_str(), "Page %u", &number) == 1) {
            begun_ = number;
            return;
        }
        if (std::sscanf(line.c_str(), "@page %u %u", &width, &height) == 2) {
            sizes_.emplace_back(width, height);
            return;
        }
    }
    const std::size_t text = line.find_first_not_of(" \t");
    if (text == std::string::npos) return;
    unsigned page = begun_ + holdsOneOf(line, {"Couldn't get page info", "page not found", "Couldn't initialise file"});
    if (line.starts_with("Loading ")) first_with_system_fonts_ = std::min(first_with_system_fonts_, page);
    // trifles, advice, inner state
    closing_ |= startsWithOneOf(
        line, {"The following warnings", "The following errors", "   **** This file had errors", "Operand stack:"});
    const bool older = !drawing_.postscript && drawing_.reader == OLDER_READER;
    const auto fail = [&](const std::string& said) {
        if (!drawing_.postscript) failed_.insert(page);
        // PostScript names no pages, and an error ends it: the pages before are whole.
        complain(drawing_.postscript ? THE_END : page, LOG_LEVEL_ERROR, said);
    };
    if (line.starts_with("@damaged ")) {
        if (drawing_.postscript) page = page_ + 1;  // the bytes of a page come when all of it has been read
        failed_.insert(page);
        return complain(page, LOG_LEVEL_ERROR, "A picture is damaged (" + line.substr(9) + "). Export the file again");
    }
    if (line.starts_with("@missing ")) {
        if (missing_.size() < MOST_MESSAGES) ++missing_[{page, line.substr(9)}];
        return;
    }
    // The older reader begins in this way whatever it repairs.
    if (startsWithOneOf(std::string_view(line).substr(text), {older ? "Error: /" : "**** Error", "Error: /"}))
        return fail(
            "It can't be drawn: " + line.substr(text) +
            (holdsOneOf(line, {"VMerror"}) ? " (out of memory; see ghostscript_memory_limit in etc/kx.conf)" : ""));
    if (understandFont(page, line)) return;
    // The inspection has told wrong checksums from wrong data.
    if (drawing_.counted() && holdsOneOf(line, {"ignoring zlib error"}))
        return complain(page, LOG_LEVEL_DETAIL, line.substr(text));
    const auto complaint = std::ranges::find_if(
        complaints, [&](const COMPLAINT& one) { return !closing_ && line.find(one.words) != line.npos; });
    if (complaint != std::end(complaints)) {
        const bool missing = complaint->when_incomplete && drawing_.incomplete.contains(page);
        page = std::max(page, drawing_.first);  // what concerns the whole file comes before the first
        if (missing || complaint->level == LOG_LEVEL_ERROR)
            return fail(missing ? complaint->when_incomplete : complaint->said);
        lossy_.insert(page);
        return complain(page, complaint->level, complaint->said);
    }
    const bool trifle = closing_ || isChatter(line) || (older && (text > 0 || line.starts_with("****")));
    complain(page, trifle ? LOG_LEVEL_DETAIL : LOG_LEVEL_WARNING, line.substr(text));
}

bool GHOSTSCRIPT::understandFont(unsigned page, const std::string& line)
{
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
        font_lost_ = std::min(font_lost_, page);
        failed_.insert(page);
    } else if (holdsOneOf(line, {"cannot process embedded stream for font", "'pdfi_load_font' set pdfi error",
                                 "can't process embedded font stream", "Error reading font stream",
                                 "unrecognized font file"}))
        unreadable_font_ = true;
    else return false;
    return true;
}

void GHOSTSCRIPT::takeFont(unsigned page, const std::string& taken, const std::string& wanted, bool composite)
{
    const bool damaged = std::exchange(unreadable_font_, false);
    if (damaged) font_lost_ = std::min(font_lost_, page);
    const std::string name = "The font " + wanted + (damaged ? " is damaged" : " is not embedded");
    if (composite ? drawing_.irreplaceable_fonts.contains(wanted)
                  : damaged && drawing_.composite_fonts.contains(wanted)) {
        failed_.insert(page);
        return complain(page, LOG_LEVEL_ERROR,
                        name + ", and no other can take its place. Embed all fonts when you export the file");
    }
    const bool expected = !damaged && (wanted == taken || isStandardFont(wanted));
    complain(page, expected ? LOG_LEVEL_DETAIL : LOG_LEVEL_WARNING, name + "; " + taken + " takes its place");
}

void GHOSTSCRIPT::complain(unsigned page, int level, const std::string& text)
{
    const auto same = [&](const MESSAGE& one) { return one.page == page && one.text == text; };
    if (std::size_t(std::ranges::count(messages_, level, &MESSAGE::level)) < MOST_MESSAGES &&
        std::ranges::none_of(messages_, same))
        messages_.push_back({page, level, text});
}

int GHOSTSCRIPT::fail(unsigned page, const char* what)
{
    if (abort_ && *abort_) return -1;
    readMessages();
    logMessages(THE_END);
    // The end of its output comes a moment before its own.
    const std::optional<int> result = child_->wait(std::chrono::seconds(pipe_ended_ ? 2 : 0), abort_);
    if (result == 128 + SIGPROF)
        KXLOG(LOG_LEVEL_ERROR,
              "Ghostscript worked for %u seconds without output (ghostscript_time_limit in etc/kx.conf)",
              KXGetVariables()->ghostscript_time_limit);
    else if (result > 128 && result < 128 + NSIG)
        KXLOG(LOG_LEVEL_ERROR, "Ghostscript was ended by signal %d", *result - 128);
    else if (result == EXIT_DISK_IS_FULL)
        KXLOG(LOG_LEVEL_ERROR, "Ghostscript was ended before it filled the disk: No space left for the document");
    if (result == EXIT_DISK_IS_FULL) KXNoteFailureCause(FAILURE_NO_ROOM);
    if (result == 128 + SIGKILL || result == 128 + SIGTERM) KXNoteFailureCause(FAILURE_PROGRAM_KILLED);
    // An error ends PostScript, and of a PDF that only Ghostscript can repair nobody else knows the pages.
    if (!drawing_.counted()) KXNoteFailureCause(FAILURE_OF_DOCUMENT);
    KXLOG(LOG_LEVEL_ERROR, "Page %u %s", page, what);
    return -1;
}

void GHOSTSCRIPT::logMessages(unsigned page)
{
    const auto later =
        std::stable_partition(messages_.begin(), messages_.end(), [&](const MESSAGE& one) { return one.page <= page; });
    for (auto one = messages_.begin(); one != later; ++one) KXLOG(one->level, "%s", one->text.c_str());
    messages_.erase(messages_.begin(), later);
    for (; !missing_.empty() && missing_.begin()->first.first <= page; missing_.erase(missing_.begin()))
        KXLOG(LOG_LEVEL_WARNING,
              "Characters that can't be printed: %u. %s has taken the place of their font and lacks them. Embed all "
              "fonts when you export the file",
              missing_.begin()->second, missing_.begin()->first.second.c_str());
}

// Ghostscript has gone on to other pages, and what it says of those stays out.
int GHOSTSCRIPT::pageFailed()
{
    logMessages(page_);
    // PostScript names no pages. Drawn from a later one on, it would count the damage there again.
    if (drawing_.postscript) KXNoteFailureCause(FAILURE_OF_DOCUMENT);
    KXLOG(LOG_LEVEL_ERROR, "Page %u can't be drawn", page_);
    return -1;
}

int GHOSTSCRIPT::finish()
{
    while (!messages_ended_) {
        pollfd pipe{child_->errors(), POLLIN, 0};
        if ((abort_ && *abort_) || KXPoll({&pipe, 1}, std::chrono::milliseconds::max(), abort_) < 0) return -1;
        readMessages();
    }
    const std::optional<int> result = child_->wait(std::chrono::seconds(10), abort_);
    const bool complete = drawing_.postscript || page_ >= (drawing_.counted() ? drawing_.last : drawing_.first);
    if (result == 0 && complete && failed_.upper_bound(page_) == failed_.end()) {
        logMessages(THE_END);  // what it has repaired or left out, which it tells only now
        return 1;
    }
    page_ = drawing_.after(page_);
    if (drawAsAWhole() || (!wasStopped(result) && handOver())) return 0;
    return fail(page_, "can't be drawn");
}

// Some pages make Ghostscript crash only when it draws them in bands. Transparent spot colours need the bands.
bool GHOSTSCRIPT::drawAsAWhole()
{
    if (!pipe_ended_ || !drawing_.in_bands || drawing_.spots || (drawing_.last && page_ > drawing_.last)) return false;
    const std::optional<int> result = child_->wait(std::chrono::seconds(2), abort_);
    if (!result || *result <= 128 || wasStopped(result)) return false;
    KXLOG(LOG_LEVEL_DETAIL, "Ghostscript was ended by signal %d. Page %u is drawn again, without bands", *result - 128,
          page_);
    DRAWING again = drawing_;
    again.first = page_;
    again.in_bands = false;
    std::unique_ptr<GHOSTSCRIPT> other = start(again, abort_);
    DRAWNPAGE page;
    if (!other ||
        (lines_left_ && (other->nextPage(page) != 0 || page.width != width_ || !other->skipLines(lines_left_))))
        return false;
    lines_left_ = 0;
    child_.reset();
    other_ = std::move(other);
    return true;
}

bool GHOSTSCRIPT::skipLines(unsigned until_left)
{
    if (other_) return other_->skipLines(until_left);
    for (; lines_left_ > until_left; --lines_left_) {
        if (!need(bytesOfLine())) return false;
        take(bytesOfLine());
    }
    return true;
}

bool GHOSTSCRIPT::handOver()
{
    if (drawing_.postscript || !drawing_.may_change_reader) return false;
    const bool rest = pipe_ended_ || page_ >= font_lost_;
    DRAWING again = drawing_;
    again.first = page_;
    if (!rest) again.last = page_;
    again.reader = drawing_.reader == OLDER_READER ? NEWER_READER : OLDER_READER;
    again.may_change_reader = false;
    std::unique_ptr<GHOSTSCRIPT> other = start(again, abort_);
    if (!other) return false;
    if (!failed_.contains(page_) && !pipe_ended_) {
        const bool comes = other->need(1);
        other->readMessages();
        if (!comes || !other->isWhole(page_)) {
            font_lost_ = NO_PAGE;  // it would be the same on later pages
            return false;
        }
    }
    std::erase_if(messages_, [this](const MESSAGE& one) { return one.page <= page_; });
    std::erase_if(missing_, [this](const auto& one) { return one.first.first <= page_; });
    if (rest) child_.reset();
    other_ = std::move(other);
    return true;
}

int GHOSTSCRIPT::readHead(DRAWNPAGE& page)
{
    page.number = page_;
    page.rgb = drawing_.inRgb() && !to_inks_;
    planes_ = page.rgb ? 3 : 4;
    const int head = drawing_.spots        ? readPsdHead(page)
                     : to_inks_            ? readPamHead(page)
                     : drawing_.bits == 16 ? readPlainHead(page)
                     : page.rgb            ? readPpmHead(page)
                                           : readPamHead(page);
    width_ = page.width;
    lines_left_ = page.height;
    return head;
}

int GHOSTSCRIPT::nextPage(DRAWNPAGE& page)
{
    if (other_) {
        const int result = other_->nextPage(page);
        if (result == 0) page_ = page.number;
        if (result != 1 || !child_) return result;
        other_.reset();
    }
    if (!skipLines(0)) return -1;
    page = {};
    waited_ = {};
    if (!need(1)) {
        const int result = finish();
        return result == 0 ? nextPage(page) : result;
    }
    readMessages();  // what was said before the page's first byte is here by now
    page_ = drawing_.after(page_);
    const int head = readHead(page);
    if (!isWhole(page_) && handOver()) return nextPage(page);
    logMessages(page_);
    if (const auto data = KXPageData(); data && data->fonts_differ && first_with_system_fonts_ <= page_) {
        KXNoteFailureCause(FAILURE_OTHER_FONTS);
        KXLOG(LOG_LEVEL_JOB, "Page %u uses fonts of the system, which aren't the server's on this machine", page_);
        return -1;
    }
    if (failed_.contains(page_)) return pageFailed();
    if (head != 0) return fail(page_, "came without its size");
    if (std::uint64_t{page.width} * planes_ * drawing_.bits / 8 > LONGEST_LINE || page.height > MOST_LINES)
        return fail(page_, "is too large");
    return 0;
}

bool GHOSTSCRIPT::readTextLine(std::string& line)
{
    for (line.clear(); line.size() <= 200;) {
        const std::uint8_t* byte = need(1);
        if (!byte) return false;
        take(1);
        if (*byte == '\n') return true;
        line += char(*byte);
    }
    return false;
}

// Its lines are the kind of file, a comment, the sizes and the largest value.
int GHOSTSCRIPT::readPpmHead(DRAWNPAGE& page)
{
    for (std::string line; line != "255";) {
        if (!readTextLine(line)) return -1;
        if (!page.height) std::sscanf(line.c_str(), "%u %u", &page.width, &page.height);
    }
    return page.width && page.height ? 0 : -1;
}

int GHOSTSCRIPT::readPamHead(DRAWNPAGE& page)
{
    for (std::string line; line != "ENDHDR";) {
        if (!readTextLine(line)) return -1;
        std::sscanf(line.c_str(), "WIDTH %u", &page.width);
        std::sscanf(line.c_str(), "HEIGHT %u", &page.height);
    }
    return page.width && page.height ? 0 : -1;
}

int GHOSTSCRIPT::readPlainHead(DRAWNPAGE& page)
{
    if (sizes_.empty()) return -1;
    std::tie(page.width, page.height) = sizes_.front();
    sizes_.erase(sizes_.begin());
    return page.width && page.height ? 0 : -1;
}

// The head of a layered picture file: sizes, then three blocks, the second with names and values of the spots.
int GHOSTSCRIPT::readPsdHead(DRAWNPAGE& page)
{
    const std::uint8_t* head = need(26);
    if (!head || std::memcmp(head, "8BPS", 4) != 0) return -1;
    planes_ = big16(head + 12);
    if (planes_ > 4 + MAX_SPOTS) return -1;
    page.height = big32(head + 14);
    page.width = big32(head + 18);
    take(26);
    for (int block = 0; block < 3; ++block) {
        const std::uint8_t* length = need(4);
        if (!length) return -1;
        const std::size_t size = big32(length);
        take(4);
        if (size > 64 << 20)  // holds the press profile
            return -1;
        const std::uint8_t* data = need(size);
        if (!data) return -1;
        for (std::size_t at = 0; block == 1 && at + 12 <= size;) {
            const unsigned id = big16(data + at + 4);
            const std::size_t length = big32(data + at + 8);
            const std::uint8_t* resource = data + at + 12;
            if (length > size - at - 12) return -1;
            if (id == 1006)
                for (std::size_t i = 0;
                     i < length && resource[i] && i + 1 + resource[i] <= length && page.spots.size() < planes_;
                     i += 1 + resource[i])
                    page.spots.push_back(
                        {.name = std::string(reinterpret_cast<const char*>(resource) + i + 1, resource[i])});
            if (id == 1007)  // 14 bytes a spot; C, M, Y, K from the third on, 65535 = no ink
                for (std::size_t i = 0; i < page.spots.size() && 14 * (i + 1) <= length; ++i)
                    for (unsigned c = 0; c < 4; ++c)
                        page.spots[i].device[(c + 1) % 4] =
                            to8bit(std::uint16_t(65535 - big16(resource + 14 * i + 2 + 2 * c)));
            at += 12 + length + length % 2;
        }
        take(size);
    }
    if (!need(2)) return -1;
    take(2);
    return page.width && page.height && planes_ >= 4 + page.spots.size() ? 0 : -1;
}

int GHOSTSCRIPT::readLine(const SCANLINEBUF& to)
{
    if (other_) return other_->readLine(to);
    const std::size_t size = bytesOfLine();
    const std::uint8_t* from = lines_left_ ? need(size) : nullptr;
    if (!from) return lines_left_ && drawAsAWhole() ? readLine(to) : fail(page_, "is incomplete");
    const std::size_t wanted = std::min(size, to.bytes_per_line());
    if (to_inks_) to_inks_->convert(from, to.pixels, width_);
    else if (drawing_.spots) bufNegative(from, to.pixels, wanted);
    else KX_pixelToInterleavedLine(from, to.pixels, width_, 1, planes_, drawing_.bits);
    if (drawing_.bits == 16 && !to_inks_) swapBytes(to.pixels, wanted / 2);
    take(size);
    if (--lines_left_) return 0;
    readMessages();  // after an error in the middle of a page, the rest of its bytes were the next one's
    return failed_.contains(page_) ? pageFailed() : 0;
}
