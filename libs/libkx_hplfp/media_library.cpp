#include "libs/libkx_hplfp/media_library.h"

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "libs/hp_common/print_mode.h"

#include <filesystem>

namespace hplfp {
namespace {

constexpr const char* MEDIUM_LIST = "EngineOperations:MediumList";
constexpr const char* MEDIUM = "EngineOperations:Medium";
constexpr const char* CONTONE_MODES = "EngineOperations:supportedPrintmodesContonePath";
constexpr const char* HALFTONE_MODES = "EngineOperations:supportedPrintmodesHalftonePath";

std::string documentText(const XMLELEMENT& root)
{
    return "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n" + KXXmlWrite(root, 1);
}

const std::string& idOf(const XMLELEMENT& medium) { return medium.child("EngineOperations:MediumId").text; }

std::string nameOf(const XMLELEMENT& medium)
{
    for (const XMLELEMENT& localization : medium.all("EngineOperations:Localization")) {
        const std::string& name = localization.child("EngineOperations:Name").text;
        if (localization.attribute("language") == "en_US" && !name.empty()) return name;
    }
    return {};
}

template <class Map> std::vector<std::string> keysOf(const Map& map)
{
    const auto keys = std::views::keys(map);
    return {keys.begin(), keys.end()};
}

}  // namespace

hp::PAPERLIST papersOf(const std::string& model, const std::string& address)
{
    if (!isPlainFileName(model)) return {};
    const std::string of_model = "lib/media/hp/" + model + "/medialib";
    return {of_model + (address.empty() ? "" : '-' + address) + ".xml", of_model + ".xml"};
}

XMLELEMENT openMedialibrary(const std::string& model, const std::string& address)
{
    const std::string path = KXPageDataPath(papersOf(model, address).present());
    std::error_code error;
    if (!std::filesystem::exists(path, error)) return {};
    const std::optional<std::string> text = KXReadFile(path);
    if (!text) return {};
    XMLELEMENT document = KXXmlRead(*text);
    if (!document) KXLOG(LOG_LEVEL_ERROR, "Error while parsing XML data from %s", path.c_str());
    return document;
}

int saveMedialibrary(const XMLELEMENT& document, const std::string& model, const std::string& address)
{
    if (MEDIALIBRARY(document).supportedMedia().empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The %s has listed no papers", model.c_str());
        return -1;
    }
    return papersOf(model, address).store(documentText(document));
}

std::string printmodeString(const XMLELEMENT& printmode, bool long_form)
{
    hp::MODENAME name(true);
    const auto captioned = [&](const std::string& attribute) {
        name.word(printmode.attribute(attribute), attribute + '-');
    };
    name.resolution(printmode.attribute("HorizResolution"), printmode.attribute("VertResolution"));
    name.passes(printmode.attribute("Passes"));
    name.word(printmode.attribute("Direction"));
    name.word(printmode.attribute("PrintQuality"));
    for (const char* const attribute : {"Speed", "Bpp", "GlossEnhancer", "Econofast"}) captioned(attribute);
    if (long_form) {
        captioned("Color");
        captioned("Borderless");
    }
    return name.text();
}

MEDIALIBRARY::MEDIALIBRARY(XMLELEMENT document) : document_(std::move(document))
{
    if (document_.name != MEDIUM_LIST) return;
    for (const XMLELEMENT& medium : document_.all(MEDIUM)) {
        const std::string name = nameOf(medium);
        if (!idOf(medium).empty() && !name.empty() && medium.child(CONTONE_MODES)) media_[name] = &medium;
    }
}

std::vector<LISTEDPAPER> MEDIALIBRARY::supportedMedia() const
{
    std::vector<LISTEDPAPER> papers;
    for (const auto& [name, medium] : media_) papers.push_back({idOf(*medium), name});
    return papers;
}

std::string MEDIALIBRARY::mediaIDFromName(const std::string& paper) const
{
    const auto medium = media_.find(paper);
    return medium == media_.end() ? "" : idOf(*medium->second);
}

std::map<std::string, const XMLELEMENT*> MEDIALIBRARY::printmodes(const std::string& paper, bool long_form) const
{
    std::map<std::string, const XMLELEMENT*> modes;
    const std::string id = mediaIDFromName(paper);
    if (id.empty()) return modes;
    for (const XMLELEMENT& medium : document_.all(MEDIUM)) {
        if (idOf(medium) != id || nameOf(medium).empty()) continue;
        for (const XMLELEMENT& mode : medium.child(CONTONE_MODES).all("printmodeList:printmode")) {
            const std::string name = printmodeString(mode, long_form);
            if (mode.attribute("Color") == "COLOR" && !name.empty()) modes[name] = &mode;
        }
    }
    return modes;
}

std::vector<std::string> MEDIALIBRARY::availablePrintmodes(const std::string& paper) const
{
    return keysOf(printmodes(paper, false));
}

const XMLELEMENT* MEDIALIBRARY::getPrintmode(const std::string& paper, const std::string& name, bool borderless) const
{
    const XMLELEMENT* found = nullptr;
    for (const auto& [long_name, mode] : printmodes(paper, true)) {
        const bool is_wanted = (mode->attribute("Borderless") == "true") == borderless;
        if (printmodeString(*mode, false) == name && (!found || is_wanted)) found = mode;
    }
    return found;
}

std::string MEDIALIBRARY::getPrintmodeXML(const std::string& paper, const std::string& name, bool borderless) const
{
    const XMLELEMENT* const printmode = getPrintmode(paper, name, borderless);
    if (!printmode) return {};
    // The root's attributes declare the prefixes of the names.
    XMLELEMENT list{.name = MEDIUM_LIST, .attributes = document_.attributes};
    XMLELEMENT& medium = list.append(*media_.at(paper));
    medium.children.remove_if(
        [](const XMLELEMENT& child) { return child.name == CONTONE_MODES || child.name == HALFTONE_MODES; });
    medium.add(CONTONE_MODES).append(*printmode);
    return documentText(list);
}

}  // namespace hplfp
