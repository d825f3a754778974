#include "libs/libkx_hplfp/options.h"

#include "kxlib/log/log.h"
#include "kxlib/usergui/options.h"

#include <QByteArray>

namespace hplfp {
namespace {

struct MARGINCHOICE {
    const char* name;
    MARGINKIND kind;
};
constexpr MARGINCHOICE margin_choices[] = {{"Normal", MARGINKIND::NORMAL},
                                           {"Small", MARGINKIND::SMALL},
                                           {"Extended", MARGINKIND::EXTENDED},
                                           {"Borderless", MARGINKIND::BORDERLESS}};

using CHOICES = std::vector<std::string>;

// One gadget of the list. It is removed where the printer doesn't have it or there is nothing to choose.
struct OPTION {
    OPTIONID id;
    const char* label;
    USERGUIDISPLAY display;
    bool offered;
    int preset;
    bool refilled;  // else a stored gadget keeps its choices and its value
    CHOICES choices;
};

void place(OPTIONEDITOR& editor, const OPTION& option)
{
    if (!option.offered || option.choices.empty()) return editor.remove(option.id);
    USERGUIGADGET& gadget = editor.place({.id = option.id, .label = option.label, .display = option.display});
    if (option.refilled || gadget.choices.empty())
        refillChoices(gadget, option.choices, option.preset, LOST::USE_FALLBACK, true);
}

// The options that don't depend on the paper, in their order.
std::vector<OPTION> printerOptions(const CAPABILITIES& printer)
{
    CHOICES sources, margins;
    for (const auto& [id, source] : printer.mediaSources()) sources.push_back(id);
    for (const MARGINCHOICE& choice : margin_choices)
        if (printer.hasMargins(choice.kind)) margins.push_back(choice.name);
    const auto page = [&](const char* setting) { return printer.hasPageSetting(setting); };
    const CHOICES knife = {"Off", "On", "Printer's default"};

    // clang-format off
    return {
        // id              label                     display           offered                            preset     refilled
        {PAPER_SOURCE,     "Paper Source",           UGD_PAPER_SOURCE, true,                              0,         true,  sources},
        {ROLL_SWITCHING,   "Roll Switching Policy",  UGD_MORE,         page("AutomaticRollSwitchPolicy"), 0,         false, {"Printer's default", "Maximise Productivity", "Least Remaining Paper", "Save Paper"}},
        {DESTINATION_TRAY, "Print Destination",      UGD_MORE,         page("MediaDestination"),          1,         true,  {"Auto", "Bin", "Roll", "Stacker", "High Capacity Stacker", "Generic Accessory"}},
        {DOUBLE_SIDED,     "Double Sided Printing",  UGD_MORE,         page("DualSide"),                  0,         false, {"Printer's default", "Off", "Side A", "Side B"}},
        {MARGIN_TYPE,      "Margins",                UGD_MORE,         page("MarginType"),                0,         true,  margins},
        {CLIP_CONTENT,     "Clip content by margin", UGD_MORE,         page("MarginLayout"),              0,         false, {"Off", "On"}},
        {RGB_COLOURSPACE,  "RGB colourspace",        UGD_MORE,         page("ColorSpace"),                0,         true,  {"Device Calibrated", "sRGB"}},
        {RENDERING_INTENT, "Rendering intent",       UGD_MORE,         page("OutputRenderIntent"),        1,         true,  {"Perceptual", "Relative Colourimetric", "Saturation", "Absolute Colourimetric"}},
        {CUTTER,           "Paper Cutter",           UGD_CUTTER,       printer.hasJobSetting("Cutter"),   KNIFE_ON,  false, knife},
        {V_TRIMMER,        "V Trimmer",              UGD_CUTTER,       page("YCutter"),                   KNIFE_OFF, false, knife},
        {DRYING_TIME,      "Drying time",            UGD_DRYING_TIME,  page("DryTimeMode"),               1,         false, {"Reduced", "Normal", "Extended", "Off"}},
    };
    // clang-format on
}

}  // namespace

void updateUSERGUI(const HPLFPSDKlib& printer, USERGUI& options, int position)
{
    const MEDIALIBRARY& media = printer.media();
    OPTIONEDITOR editor(options, position);
    editor.remove(FOLDING_METHOD);
    editor.remove(PRINT_AREA);

    place(editor, {PAPER_TYPE, "Paper type", UGD_NONE, true, 0, true, media.supportedMedia()});
    const std::string paper = optionText(&options, PAPER_TYPE);
    place(editor, {PRINT_MODE, "Print mode", UGD_PRINT_MODE, true, 0, true, media.availablePrintmodes(paper)});
    for (const OPTION& option : printerOptions(printer.capabilities())) place(editor, option);

    const std::string document = media.getPrintmodeXML(paper, optionText(&options, PRINT_MODE));
    editor.place({.kind = UG_DATA, .id = CURRENT_PRINTMODE}).text_value =
        QByteArray::fromStdString(document).toBase64().toStdString();
}

std::optional<XMLELEMENT> getMediasource(const HPLFPSDKlib& printer, const USERGUI* options)
{
    const CAPABILITIES& capabilities = printer.capabilities();
    if (!capabilities.hasPageSetting("MediaSource")) return XMLELEMENT();
    const std::string chosen = optionText(options, PAPER_SOURCE);
    const auto source = capabilities.mediaSources().find(chosen.empty() ? "Auto" : chosen);
    if (source != capabilities.mediaSources().end()) return source->second;
    KXLOG(LOG_LEVEL_ERROR, "Could not determine a mediasource that matches current settings");
    KXLOG(LOG_LEVEL_ERROR, "Could not determine an appropriate mediasource to use");
    return std::nullopt;
}

MARGINKIND getMarginKind(const USERGUI* options)
{
    const std::string chosen = optionText(options, MARGIN_TYPE);
    for (const MARGINCHOICE& choice : margin_choices)
        if (chosen == choice.name) return choice.kind;
    return MARGINKIND::NORMAL;
}

std::optional<MARGINS> getHardwareMargins(const HPLFPSDKlib& printer, const USERGUI* options)
{
    const std::optional<XMLELEMENT> source = getMediasource(printer, options);
    if (!source) return std::nullopt;
    return printer.capabilities().getMargins(*source, getMarginKind(options));
}

}  // namespace hplfp
