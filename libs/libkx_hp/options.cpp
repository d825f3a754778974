/*
 * Turns a printer's capabilities into driver options, and turns the chosen options back into
 * names, codes and margins for printing. updateUSERGUI places the papers, then the print modes,
 * then the rows of printerOptions; presentOptions does the same on a copy of stored settings. The
 * tables at the top serve both directions: their names fill the choices, and the chosen text or
 * index later leads back to a row, so the order of rows matters.
 */
#include "libs/libkx_hp/options.h"

#include "kxlib/usergui/settings.h"
#include "libs/hp_common/options.h"

#include <algorithm>
#include <cstring>

namespace hpraster {
namespace {

using hp::CHOICES, hp::MARGINKIND, hp::OPTION;
using enum hp::REFRESH;

// A row's position links the name to the code: index 1 is "DIN B 210x297", for which foldingCode
// returns 256. The codes have gaps, so an index can't be turned into a code by adding to it: index
// 9 gives 266 and index 16 gives 192.
struct FOLDING {
    const char* name;
    int code;
};
// clang-format off
constexpr FOLDING foldings[] = {
    // name                 code
    {"Not Folded",            3},
    {"DIN B 210x297",       256},
    {"DIN C 210x297",       257},
    {"DIN B 210x305",       258},
    {"Fan Fold Only 210",   259},
    {"DIN B 210 TAB",       260},
    {"DIN B 198 TAB",       261},
    {"DIN A 190/20x297",    262},
    {"DIN 185/25x297",      263},
    {"INVERSE DIN 210x297", 266},
    {"AFNOR 297x210",       267},
    {"ANSI 8.5x11",         279},
    {"ANSI 7.5+1x11",       280},
    {"ARCH 9.0x12",         281},
    {"Mailer 7.5x10",       291},
    {"Fan Fold only 9.0",   293},
    {"Predefined 1",        192},
    {"Predefined 2",        193},
    {"Predefined 3",        194},
    {"Predefined 4",        195},
    {"Predefined 5",        196},
    {"Predefined 6",        197},
    {"Predefined 7",        198},
    {"Predefined 8",        199},
    {"Predefined 9",        200},
    {"Predefined 10",       201},
};
// clang-format on

// The last one needs a printer that folds.
constexpr struct {
    // `name` is the text of the choice and `library_name` what mediaDestinationName returns for
    // it. "Folder" has to stay last, because destinationNames drops it with pop_back.
    const char *name, *library_name;
} destinations[] = {{"Bin", "Bin"},
                    {"Stacker", "Stacker"},
                    {"High Capacity Stacker", "HighCapacityStacker"},
                    {"Generic Accessory", "Generic"},
                    {"Folder", "Folder"}};

// Keeps the order of the rows, so that an index into the choices is also an index into the table.
template <class Rows> CHOICES namesOf(const Rows& rows)
{
    CHOICES names;
    for (const auto& row : rows) names.push_back(row.name);
    return names;
}

CHOICES paperSourceNames(const HPRasterlib& printer)
{
    CHOICES names;
    // The name sits in an array of fixed size; strnlen stops at its end even when no zero
    // terminates the text.
    for (const HPPAPERSOURCE& source : printer.paperSources())
        names.emplace_back(source.name, ::strnlen(source.name, sizeof source.name));
    return names;
}

CHOICES destinationNames(const HPRasterlib& printer)
{
    CHOICES names = namesOf(destinations);
    if (!printer.has(CAN_FOLD)) names.pop_back();
    return names;
}

CHOICES marginNames(const HPRasterlib& printer)
{
    return hp::marginChoices([&](MARGINKIND kind) {
        switch (kind) {
        case MARGINKIND::SMALL: return printer.has(HAS_SMALL_MARGINS);
        case MARGINKIND::EXTENDED: return printer.has(HAS_EXTENDED_MARGINS);
        // Borderless needs both capabilities, as getHardwareMargins then answers with the
        // overspray instead of a paper source's margins.
        case MARGINKIND::BORDERLESS: return printer.has(HAS_NO_MARGINS) && printer.has(CAN_OVERSPRAY);
        default: return true;
        }
    });
}

constexpr const char *device_rgb = "DeviceRGB", *srgb = "sRGB";

// The order counts at both ends. The first name is the fallback of rgbChosenByHand and
// rgbColourspaceName; the last, always present, is the preset. A printer that takes DeviceRGB and
// sRGB gets three names and the preset index 2.
CHOICES rgbNames(const HPRasterlib& printer)
{
    CHOICES names;
    if (printer.has(TAKES_DEVICE_RGB)) names.push_back(device_rgb);
    if (printer.has(TAKES_SRGB)) names.push_back(srgb);
    if (printer.has(TAKES_ADOBE_RGB)) names.push_back("AdobeRGB");
    names.push_back(hp::RGB_OF_PAGE);
    return names;
}

// An empty result means that no colourspace was chosen by hand: rgbColourspaceName then goes by
// the numbers of the page.
std::string rgbChosenByHand(const HPRasterlib& printer, const USERGUI* options)
{
    return hp::rgbChosenByHand(options, RGB_COLOURSPACE, printer.has(TAKES_SRGB) ? srgb : rgbNames(printer).front());
}

// The options that don't depend on the paper, in their order.
std::vector<OPTION> printerOptions(const HPRasterlib& printer)
{
    const auto has = [&](CAPABILITY features) { return printer.has(features); };
    const bool manages_rgb = printer.printmodeType() != HPRASTERLIB_PRINTMODETYPE::HALFTONE && has(MANAGES_RGB);
    const CHOICES rgb = rgbNames(printer);
    // The index of RGB_OF_PAGE, which rgbNames puts last whatever the printer takes.
    const int by_page = int(rgb.size()) - 1;
    const bool continuous = printer.info().continuousPrinting != 0;

    // clang-format off
    return {
        // id                 label                     display           offered                preset     refresh    choices or maximum
        {PAPER_SOURCE,        "Paper Source",           UGD_PAPER_SOURCE, true,                  0,         REFILLED,  paperSourceNames(printer)},
        {PRINT_DESTINATION,   "Print Destination",      UGD_MORE,         has(HAS_DESTINATIONS), 0,         REFILLED,  destinationNames(printer)},
        {DOUBLE_SIDED,        "Double Sided Printing",  UGD_MORE,         has(HAS_TWO_SIDES),    0,         KEPT,      {"Printer's default", "Off", "Side A", "Side B"}},
        {FOLDING_METHOD,      "Folding Method",         UGD_MORE,         has(CAN_FOLD),         0,         REFILLED,  namesOf(foldings)},
        {MARGIN_TYPE,         "Margins",                UGD_MORE,         has(HAS_MARGIN_TYPES), 0,         REFILLED,  marginNames(printer)},
        {CLIP_CONTENT,        "Clip content by margin", UGD_MORE,         has(CAN_CLIP),         0,         KEPT,      {"Off", "On"}},
        {RGB_COLOURSPACE,     "RGB colourspace",        UGD_MORE,         manages_rgb,           by_page,   REFILLED,  rgb},
        {PAPER_CUTTER,        "Paper Cutter",           UGD_CUTTER,       has(CAN_CUT),          CUTTER_ON, COMPLETED, {"Off", "On", "Printer's default"}},
        {DRYING_TIME,         "Drying time (%)",        UGD_DRYING_TIME,  has(HAS_DRYING_TIME),  100,       KEPT,      {}, 100},
        {PRINT_AREA,          "Print",                  UGD_MORE,         has(HAS_PRINT_AREA),   1,         KEPT,      {"FullArea", "InkedArea"}},
        {INK_VOLUME,          "Ink volume (%)",         UGD_MORE,         has(HAS_INK_VOLUME),   100,       KEPT,      {}, 100},
        {PRIVACY_LEVEL,       "Privacy Level",          UGD_MORE,         has(HAS_PRIVACY),      0,         KEPT,      {"Print and Store", "Print and Delete", "Personal Job", "Private Job"}},
        {PIN_NUMBER,          "Pin number",             UGD_MORE,         has(HAS_PRIVACY),      0,         KEPT,      {}, 9999},
        {CONTINUOUS_PRINTING, "Continuous Printing",    UGD_MORE,         continuous,            0,         KEPT,      {"Printer's default", "Off", "On"}},
    };
    // clang-format on
}

// The chosen index of a choice, or 0 when there is no such choice.
std::size_t chosenIndex(const USERGUI* options, OPTIONID id)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    // The cast makes a negative value very large, so one comparison rejects it together with an
    // index behind the last choice. The caller can't tell such a fallback from a real choice of 0.
    return gadget && std::size_t(gadget->value) < gadget->choices.size() ? std::size_t(gadget->value) : 0;
}

}  // namespace

void updateUSERGUI(const HPRasterlib& printer, USERGUI& options, int& position)
{
    OPTIONEDITOR editor(options, position);
    editor.placePapers({.id = PAPER_TYPE, .label = "Paper type"}, printer.supportedMedia());
    // The papers have to be placed before this, since the modes are listed for a paper. The names
    // come from a map, so they are sorted and none occurs twice.
    hp::placePrintModes(editor, options, PAPER_TYPE, PRINT_MODE, [&](const std::string& paper) {
        CHOICES modes;
        for (const auto& [name, mode] : printer.availablePrintmodes(paper)) modes.push_back(name);
        return modes;
    });
    // This has to happen before the loop below, which places the option again; after it, the
    // option would stay away.
    if (rgbChosenByHand(printer, &options).empty()) editor.remove(RGB_COLOURSPACE);  // it comes back with its preset
    for (const OPTION& option : printerOptions(printer)) hp::place(editor, option);
}

// Works on a copy, so the stored settings stay as they are. The position starts behind the stored
// gadgets, or at 0 when nothing is stored.
USERGUI presentOptions(const HPRasterlib& printer, const USERGUI* stored)
{
    USERGUI options = stored ? *stored : USERGUI();
    int position = int(options.gadgets.size());
    updateUSERGUI(printer, options, position);
    return options;
}

// Searches by text, not by index: "High Capacity Stacker" gives "HighCapacityStacker". A text that
// is in no row gives "Bin". The result points to a string literal, so the caller needn't free or
// copy it.
const char* mediaDestinationName(const USERGUI* options)
{
    const std::string chosen = optionText(options, PRINT_DESTINATION);
    for (const auto& destination : destinations)
        if (chosen == destination.name) return destination.library_name;
    return destinations[0].library_name;
}

int foldingCode(const USERGUI* options)
{
    const std::size_t index = chosenIndex(options, FOLDING_METHOD);
    // chosenIndex checks the index against the gadget's own choices, which may be more than the
    // table has rows. Falling back to row 0 means "Not Folded", code 3.
    return foldings[index < std::size(foldings) ? index : 0].code;
}

// A choice by hand wins over the page. Otherwise pages with sRGB numbers get sRGB if the printer
// takes it, and the rest get DeviceRGB or else the first name on offer. With a printer that takes
// only DeviceRGB, a page with sRGB numbers is thus printed as DeviceRGB.
std::string rgbColourspaceName(const HPRasterlib& printer, const USERGUI* options, hp::RGBNUMBERS numbers)
{
    const std::string by_hand = rgbChosenByHand(printer, options);
    if (!by_hand.empty()) return by_hand;
    if (numbers == hp::RGBNUMBERS::SRGB && printer.has(TAKES_SRGB)) return srgb;
    return printer.has(TAKES_DEVICE_RGB) ? device_rgb : rgbNames(printer).front();
}

MARGINKIND getMarginKind(const HPRasterlib& printer, const USERGUI* options)
{
    // Without margin types the stored text isn't looked at, so a leftover choice has no effect.
    return printer.has(HAS_MARGIN_TYPES) ? hp::parseMargintype(optionText(options, MARGIN_TYPE)) : MARGINKIND::NORMAL;
}

hp::MARGINS getHardwareMargins(const HPRasterlib& printer, const USERGUI* options)
{
    const MARGINKIND kind = getMarginKind(printer, options);
    if (kind == MARGINKIND::BORDERLESS) {
        const auto& overspray = printer.info().overspray;
        // Overspray reaches beyond the edge of the paper, so it counts as a negative margin: an
        // overspray of 3 on the left gives a left margin of -3.
        return {-overspray.left, -overspray.top, -overspray.right, -overspray.bottom};
    }
    const std::size_t source = chosenIndex(options, PAPER_SOURCE);
    // chosenIndex gives 0 even when there is nothing to choose from, so this also catches a
    // printer that lists no paper sources.
    if (source >= printer.paperSources().size()) return {};
    // The kind serves as the index into the library's margins, so the values of MARGINKIND must
    // keep to the order of that array.
    const HPMARGINS& margins = printer.paperSources()[source].margins[int(kind)];
    return {margins.left, margins.top, margins.right, margins.bottom};
}

}  // namespace hpraster
