#pragma once
// What a printer model can do, from the document in which the SDK describes it.

#include "kxlib/xml/xml.h"
#include "libs/hp_common/margins.h"

#include <map>
#include <optional>
#include <string>

namespace hplfp {

using hp::MARGINKIND, hp::MARGINS;

class CAPABILITIES {
public:
    using ELEMENTS = std::map<std::string, XMLELEMENT, std::less<>>;

    // Nothing comes back, after logging, if the document lacks one of its sections.
    static std::optional<CAPABILITIES> read(const XMLELEMENT& document);

    bool hasJobSetting(std::string_view name) const;
    bool needsJobSetting(std::string_view name) const;  // it is supported and mandatory
    bool hasPageSetting(std::string_view name) const;
    bool hasMargins(MARGINKIND kind) const;

    // The raster configuration with that key, or the missing element.
    const XMLELEMENT& rasterConfig(std::string_view key) const;

    // The supported media sources by their ids.
    const ELEMENTS& mediaSources() const { return media_sources_; }

    // The margins of that kind in a media source, which may be missing. Those that aren't described are 50 all round.
    MARGINS getMargins(const XMLELEMENT& source, MARGINKIND kind) const;

private:
    ELEMENTS raster_configs_, job_settings_, page_settings_, media_sources_;
    XMLELEMENT overspray_;
};

}  // namespace hplfp
