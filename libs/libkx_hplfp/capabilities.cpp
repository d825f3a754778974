/*
 * Turns the SDK's description of a printer into maps that can be asked by name. `read` checks that
 * the document has its sections and copies their elements into the maps, and the questions look
 * them up there. A name that isn't found yields an empty element rather than an error, so a lookup
 * can be followed directly by a question for an attribute, and an unknown setting counts as
 * unsupported.
 */
#include "libs/libkx_hplfp/capabilities.h"

#include "kxlib/log/log.h"

#include <QByteArray>
#include <algorithm>

namespace hplfp {
namespace {

const XMLELEMENT& lookUp(const CAPABILITIES::ELEMENTS& elements, std::string_view key)
{
    // Callers get a reference, so the empty element has to be static: a local one would be gone by
    // the time they read it.
    static const XMLELEMENT missing;
    const auto found = elements.find(key);
    return found == elements.end() ? missing : found->second;
}

bool isSupported(const XMLELEMENT& element) { return element.attribute("Supported") == "true"; }

// The element of a media source that holds margins of that kind.
const char* marginElement(MARGINKIND kind)
{
    // BORDERLESS would end up at NormalMargin too, but `hasMargins` and `getMargins` deal with it
    // before they ask here.
    return kind == MARGINKIND::SMALL ? "SmallMargin" : kind == MARGINKIND::EXTENDED ? "ExtendedMargin" : "NormalMargin";
}

}  // namespace

std::optional<CAPABILITIES> CAPABILITIES::read(const XMLELEMENT& document)
{
    if (!document) return std::nullopt;
    if (document.name != "PrinterCapabilities") {
        KXLOG(LOG_LEVEL_ERROR, "Could not find PrinterCapabilities tag in printer xml");
        return std::nullopt;
    }
    // Overspray isn't in this list: a printer without it is accepted, and `hasMargins` then denies
    // borderless printing.
    for (const char* const section : {"Capabilities", "SupportedJobPackerList", "RasterConfigList",
                                      "JobSettingsCapabilities", "PageSettingsCapabilities", "MediaSources"}) {
        if (document.child(section)) continue;
        KXLOG(LOG_LEVEL_ERROR, "Could not find %s tag in printer xml", section);
        return std::nullopt;
    }

    CAPABILITIES printer;
    for (const XMLELEMENT& config : document.child("RasterConfigList").all("Config"))
        if (!config.attribute("key").empty()) printer.raster_configs_[config.attribute("key")] = config;
    for (const XMLELEMENT& setting : document.child("JobSettingsCapabilities").children)
        printer.job_settings_[setting.name] = setting;
    for (const XMLELEMENT& setting : document.child("PageSettingsCapabilities").children)
        printer.page_settings_[setting.name] = setting;
    // Settings are kept above even if unsupported, as `hasJobSetting` and `hasPageSetting` check
    // that when asked. Sources are filtered here, since `mediaSources` hands out the map as it is.
    for (const XMLELEMENT& source : document.child("MediaSources").all("MediaSource"))
        if (isSupported(source) && !source.attribute("id").empty())
            printer.media_sources_[source.attribute("id")] = source;
    printer.overspray_ = document.child("Overspray");
    return printer;
}

bool CAPABILITIES::hasJobSetting(std::string_view name) const { return isSupported(lookUp(job_settings_, name)); }

bool CAPABILITIES::needsJobSetting(std::string_view name) const
{
    return hasJobSetting(name) && lookUp(job_settings_, name).attribute("Mandatory") == "true";
}

bool CAPABILITIES::hasPageSetting(std::string_view name) const { return isSupported(lookUp(page_settings_, name)); }

bool CAPABILITIES::hasMargins(MARGINKIND kind) const
{
    if (kind == MARGINKIND::NORMAL) return true;
    if (kind == MARGINKIND::BORDERLESS) return overspray_ && hasPageSetting("BorderlessMethod");
    // One source with such margins is enough. Another may still lack them, for which `getMargins`
    // has its fallback.
    return std::ranges::any_of(media_sources_,
                               [&](const auto& source) { return bool(source.second.child(marginElement(kind))); });
}

const XMLELEMENT& CAPABILITIES::rasterConfig(std::string_view key) const { return lookUp(raster_configs_, key); }

MARGINS CAPABILITIES::getMargins(const XMLELEMENT& source, MARGINKIND kind) const
{
    const bool borderless = kind == MARGINKIND::BORDERLESS;
    const XMLELEMENT& element = borderless ? overspray_ : source.child(marginElement(kind));
    // Only a missing element gives 50 all round. One that is there but has no whole number for a
    // side gives 0 for that side, as `toInt` does on failure.
    if (!element) return {50, 50, 50, 50};
    const auto side = [&](const char* name) {
        const std::int64_t margin = QByteArray::fromStdString(element.attribute(name)).toInt();
        // Overspray reaches beyond the paper's edge, so it counts as a negative margin: a
        // LeftMargin of 20 becomes -20.
        return borderless ? -margin : margin;
    };
    return {side("LeftMargin"), side("TopMargin"), side("RightMargin"), side("BottomMargin")};
}

}  // namespace hplfp
