#include "command.h"

#include "interpreter.h"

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

bool isForAScreen(const DRAWING& drawing) { return drawing.rgb || drawing.inRgb(); }

// What the interpreter runs before the document, in pieces: Ghostscript takes no argument of 2,000 characters.
std::vector<std::string> preparation(const DRAWING& drawing)
{
    using namespace interpreter;
    const bool older_reader = !drawing.postscript && drawing.reader == OLDER_READER,
               newer_reader = !drawing.postscript && drawing.reader == NEWER_READER;
    std::vector<std::string> parts;
    if (drawing.spots) {
        parts = nameSpotColours(drawing.only_plates);
        if (drawing.eps) parts.push_back(keep_eps_corner);
        if (!drawing.only_plates.empty()) parts.push_back(announce_plates);
        if (older_reader) parts.push_back(announceOnly(drawing.most_spots));
        if (newer_reader) parts.push_back(drawAllPlates(drawing.most_spots));
    } else if (drawing.bits == 16 && !drawing.blends_light) parts.push_back(announce_pages);
    if (drawing.covers_edges) parts.push_back(cover_edges);
    if (!isForAScreen(drawing)) parts.push_back(keep_black_text);
    if (!isForAScreen(drawing) && drawing.black_drawings) parts.push_back(keep_black_drawings);
    if (!isForAScreen(drawing) || drawing.blends_light) parts.push_back(tell_pictures);
    if (drawing.blends_light && newer_reader) parts.push_back(take_all_for_blending);
    if (older_reader)
        parts.insert(parts.end(),
                     {box_missing_characters, tellTextFromAreas(drawing.blends_light, drawing.black_drawings),
                      prepare_areas, tell_what_blends, tell_pictures_that_blend, around_each_picture});
    if (newer_reader) parts.insert(parts.end(), {warn_at_once, end_font_name});
    if (drawing.tells_copies) {
        parts.push_back(tell_copies);
        if (drawing.first > 1) parts.push_back(countPagesBefore(drawing.first));
        parts.push_back(keep_prepared);
    }
    return parts;
}

std::vector<std::string> arguments(const DRAWING& drawing)
{
    const bool on_a_screen = isForAScreen(drawing);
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
    };
    // Without a word it is on, and the interpreter may turn it off (tell_what_blends).
    if (!drawing.blends_light)
        list.push_back(drawing.black_point || on_a_screen ? "-dBlackPtComp=1" : "-dBlackPtComp=0");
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
    } else if (drawing.blends_light) {
        list.push_back("-sDEVICE=bitrgbtags");
    } else if (drawing.bits == 16) {
        list.push_back(drawing.rgb ? "-sDEVICE=bitrgb" : "-sDEVICE=bitcmyk");
        list.push_back("-dGrayValues=65536");
    } else {
        list.push_back(drawing.rgb ? "-sDEVICE=ppmraw" : "-sDEVICE=pamcmyk32");
    }
    if (!drawing.in_bands) list.push_back("-dMaxBitmap=" + largestPicture());
    const std::vector<std::string> parts = preparation(drawing);
    list.push_back("-c");
    list.insert(list.end(), parts.begin(), parts.end());
    list.push_back("-f");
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
        KXNoteWriteError(error.value(), KXGetVariables()->temp_dir);
        KXLOG(LOG_LEVEL_ERROR, "Cannot write to %s: %s", drawing.directory.c_str(), error.message().c_str());
        return std::nullopt;
    }
    KXPROGRAM program{.path = ghostscript_program,
                      .arguments = arguments(drawing),
                      .environment =
                          KXLimitsOfDocuments(KXGetVariables()->ghostscript_time_limit, KXGetVariables()->temp_dir),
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
