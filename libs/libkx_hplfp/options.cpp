#include "libs/libkx_hplfp/options.h"

#include "kxlib/log/log.h"
#include "kxlib/usergui/settings.h"
#include "libs/hp_common/options.h"

#include <QByteArray>

namespace hplfp {
namespace {

using hp::CHOICES, hp::OPTION;
using enum hp::REFRESH;

constexpr const char *device_rgb = "Device Calibrated", *srgb = "sRGB";

std::string rgbChosenByHand(const USERGUI* options)
{
    return hp::rgbChosenByHand(options, RGB_COLOURSPACE, device_rgb);
}

// The options that don't depend on the paper, in their order.
std::vector<OPTION> printerOptions(const CAPABILITIES& printer)
{
    CHOICES sources;
    for (const auto& [id, source] : printer.mediaSources()) sources.push_back(id);
    const CHOICES margins = hp::marginChoices([&](MARGINKIND kind) { return printer.hasMargins(kind); });
    const auto page = [&](const char* setting) { return printer.hasPageSetting(setting); };
    const CHOICES knife = {"Off", "On", "Printer's default"};

    // clang-format off
    return {
        // id              label                     display           offered                            preset     refresh   choices
        {PAPER_SOURCE,     "Paper Source",           UGD_PAPER_SOURCE, true,                              0,         REFILLED, sources},
        {ROLL_SWITCHING,   "Roll Switching Policy",  UGD_MORE,         page("AutomaticRollSwitchPolicy"), 0,         KEPT,     {"Printer's default", "Maximise Productivity", "Least Remaining Paper", "Save Paper"}},
        {DESTINATION_TRAY, "Print Destination",      UGD_MORE,         page("MediaDestination"),          1,         REFILLED, {"Auto", "Bin", "Roll", "Stacker", "High Capacity Stacker", "Generic Accessory"}},
        {DOUBLE_SIDED,     "Double Sided Printing",  UGD_MORE,         page("DualSide"),                  0,         KEPT,     {"Printer's default", "Off", "Side A", "Side B"}},
        {MARGIN_TYPE,      "Margins",                UGD_MORE,         page("MarginType"),                0,         REFILLED, margins},
        {CLIP_CONTENT,     "Clip content by margin", UGD_MORE,         page("MarginLayout"),              0,         KEPT,     {"Off", "On"}},
        {RGB_COLOURSPACE,  "RGB colourspace",        UGD_MORE,         page("ColorSpace"),                2,         REFILLED, {device_rgb, srgb, hp::RGB_OF_PAGE}},
        {RENDERING_INTENT, "Rendering intent",       UGD_MORE,         page("OutputRenderIntent"),        1,         REFILLED, {"Perceptual", "Relative Colourimetric", "Saturation", "Absolute Colourimetric"}},
        {CUTTER,           "Paper Cutter",           UGD_CUTTER,       printer.hasJobSetting("Cutter"),   KNIFE_ON,  KEPT,     knife},
        {V_TRIMMER,        "V Trimmer",              UGD_CUTTER,       page("YCutter"),                   KNIFE_OFF, KEPT,     knife},
        {DRYING_TIME,      "Drying time",            UGD_DRYING_TIME,  page("DryTimeMode"),               1,         KEPT,     {"Reduced", "Normal", "Extended", "Off"}},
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

    editor.placePapers({.id = PAPER_TYPE, .label = "Paper type"}, media.supportedMedia());
    hp::placePrintModes(editor, options, PAPER_TYPE, PRINT_MODE,
                        [&](const std::string& paper) { return media.availablePrintmodes(paper); });
    if (rgbChosenByHand(&options).empty()) editor.remove(RGB_COLOURSPACE);  // it comes back with its preset
    for (const OPTION& option : printerOptions(printer.capabilities())) hp::place(editor, option);

    if (isPaperGone(KXUserGuiFindGadget(PAPER_TYPE, &options)) && media.exists()) return;
    const std::string document =
        media.getPrintmodeXML(optionText(&options, PAPER_TYPE), optionText(&options, PRINT_MODE),
                              getMarginKind(&options) == MARGINKIND::BORDERLESS);
    editor.place({.kind = UG_DATA, .id = CURRENT_PRINTMODE}).text_value =
        QByteArray::fromStdString(document).toBase64().toStdString();
}

USERGUI withPaper(const HPLFPSDKlib& printer, USERGUI options)
{
    if (printer.media().getPrintmode(optionText(&options, PAPER_TYPE), optionText(&options, PRINT_MODE)))
        return options;
    updateUSERGUI(printer, options, int(options.gadgets.size()));
    return options;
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

hp::RGBNUMBERS declaredNumbers(const USERGUI* options, hp::RGBNUMBERS numbers)
{
    const std::string by_hand = rgbChosenByHand(options);
    if (by_hand.empty()) return numbers;
    return by_hand == srgb ? hp::RGBNUMBERS::SRGB : hp::RGBNUMBERS::DEVICE;
}

MARGINKIND getMarginKind(const USERGUI* options) { return hp::parseMargintype(optionText(options, MARGIN_TYPE)); }

std::optional<MARGINS> getHardwareMargins(const HPLFPSDKlib& printer, const USERGUI* options)
{
    const std::optional<XMLELEMENT> source = getMediasource(printer, options);
    if (!source) return std::nullopt;
    return printer.capabilities().getMargins(*source, getMarginKind(options));
}

}  // namespace hplfp
