// From the chosen print mode to the resolution and the rows that the printer takes for it.

#include "kxlib/log/log.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_hplfp/options.h"

#include <QString>
#include <algorithm>

namespace hplfp {
namespace {

// A key names the resolution between hyphens. The first such key of the last group that has one counts.
std::string rasterConfigKey(const XMLELEMENT& printmode, double x_resolution)
{
    const std::string pattern = '-' + QString::number(x_resolution).toStdString() + '-';
    std::string key;
    for (const XMLELEMENT& group : printmode.all("printmodeList:SupportedRasterConfigs")) {
        for (const XMLELEMENT& config : group.all("printmodeList:SupportedRasterConfig")) {
            if (config.attribute("Key").find(pattern) == std::string::npos) continue;
            key = config.attribute("Key");
            break;
        }
    }
    return key;
}

// One of the planes must hold the colour space with 8 bits a sample; other channels may stand before or behind it.
bool takesLines(const XMLELEMENT& config, hp::RESOLUTION resolution, const std::string& colourspace)
{
    const std::string wanted = hp::contoneLayout(colourspace);
    return hp::planeResolutionMatchesRenderResolution(config, resolution) &&
           std::ranges::any_of(config.all("Plane"), [&](const XMLELEMENT& plane) {
               const std::string& layout = plane.attribute("layout");
               return layout.starts_with(wanted) || layout.ends_with(wanted);
           });
}

std::optional<PRINTMODE> parsePrintmode(const XMLELEMENT& element, const CAPABILITIES& printer,
                                        const std::string& colourspace)
{
    PRINTMODE mode{.element = element};
    mode.resolution = {hp::number(element.attribute("HorizResolution")),
                       hp::number(element.attribute("VertResolution"))};
    if (mode.resolution.x <= 0 || mode.resolution.y <= 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot extract print resolution from printmode");
        return std::nullopt;
    }
    mode.raster_config_key = rasterConfigKey(element, mode.resolution.x);
    const XMLELEMENT& config = printer.rasterConfig(mode.raster_config_key);
    if (!takesLines(config, mode.resolution, colourspace)) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot find matching rasterformat for printmode");
        return std::nullopt;
    }
    const auto format = hp::parseRasterFormat(config);
    if (!format) {
        KXLOG(LOG_LEVEL_ERROR, "Error parsing selected rasterformat");
        return std::nullopt;
    }
    mode.format = *format;
    return mode;
}

}  // namespace

std::optional<PRINTMODE> getPrintmode(const HPLFPSDKlib& printer, const USERGUI* options,
                                      const std::string& colourspace)
{
    if (!printer.media().exists()) {
        KXLOG(LOG_LEVEL_ERROR, "No PrinterInfo available: the media library has not come from the printer yet");
        return std::nullopt;
    }
    if (const USERGUIGADGET* const chosen = KXUserGuiFindGadget(PAPER_TYPE, options); isPaperGone(chosen)) {
        refuseGonePaper(chosenPaper(chosen).name);
        return std::nullopt;
    }
    const std::string paper = optionText(options, PAPER_TYPE);
    const bool borderless = getMarginKind(options) == MARGINKIND::BORDERLESS;
    const XMLELEMENT* const element = printer.media().getPrintmode(paper, optionText(options, PRINT_MODE), borderless);
    if (!element) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine a printmode that matches current settings");
        return std::nullopt;
    }
    auto mode = parsePrintmode(*element, printer.capabilities(), colourspace);
    if (!mode) {
        KXLOG(LOG_LEVEL_ERROR, "Error parsing selected printmode");
        return std::nullopt;
    }
    mode->media_id = printer.media().mediaIDFromName(paper);
    return mode;
}

}  // namespace hplfp
