/*
 * Keeps the raster library's media settings for each model in step with files under lib/media/hp.
 * Settings that come from a printer go to the library first, are tested by asking it for its print
 * modes, and reach the files only after that. Settings from a file go to the library only if they
 * differ from those it accepted last. The map of accepted settings and the library are both used
 * under hpRasterlibMutex().
 */
#include "libs/libkx_hp/supplied_media.h"

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/threads/makers.h"

#include <filesystem>
#include <map>

namespace hpraster {
namespace {

std::map<std::string, std::string> given;  // to the library, by model; guarded by hpRasterlibMutex()

// The map changes only when the library accepts the settings, so after a refusal the next
// comparison still differs and they are given again.
int giveLocked(const HpldrlglKit& library, const std::string& model, const std::string& settings)
{
    const int status =
        library.ReconfigureMediaSettingsByBuffer(model.c_str(), settings.data(), unsigned(settings.size()));
    if (status) KXLOG(LOG_LEVEL_ERROR, "HPDRLGL_ReconfigureMediaSettingsByBuffer failed with error code %d", status);
    else given[model] = settings;
    return status ? -1 : 0;
}

}  // namespace

hp::PAPERLIST papersOf(const std::string& model, const std::string& address)
{
    const std::string of_model = "lib/media/hp/" + MakeValidFilename(model);
    return {of_model + (address.empty() ? "" : '-' + address) + ".media", of_model + ".media"};
}

int supplyMedia(const HpldrlglKit& library, const std::string& model, const std::string& address,
                const std::string& settings)
{
    const std::lock_guard lock(hpRasterlibMutex());
    XMLELEMENT document;
    if (giveLocked(library, model, settings) != 0) return -1;
    // The library may accept settings that list no paper. They have replaced the earlier ones by
    // then, so those in the file are given back.
    if (queryPrintmodesLocked(library, model, document) != 0 || !document.child("PrintModes").child("PrintMode")) {
        KXLOG(LOG_LEVEL_ERROR, "The %s has listed no papers", model.c_str());
        useSuppliedMediaLocked(library, model, papersOf(model, address).present());
        return -1;
    }
    return papersOf(model, address).store(settings);
}

void useSuppliedMediaLocked(const HpldrlglKit& library, const std::string& model, const std::string& path)
{
    const std::string present = KXPageDataPath(path);
    std::error_code error;
    if (!std::filesystem::exists(present, error)) return;
    const std::optional<std::string> settings = KXReadFile(present);
    if (settings && given[model] != *settings) giveLocked(library, model, *settings);
}

int queryPrintmodesLocked(const HpldrlglKit& library, const std::string& model, XMLELEMENT& document)
{
    // The first query, without a buffer, only yields the size for the second.
    std::uint32_t size = 0;
    if (const int status = library.QueryPrinterInfoXML(model.c_str(), nullptr, &size, 0)) return status;
    std::string text(size, '\0');
    if (const int status = library.QueryPrinterInfoXML(model.c_str(), text.data(), &size, 0)) return status;
    document = KXXmlRead(text.c_str());
    // Another root leaves an empty document but still gives 0, so callers have to look for the
    // elements they need.
    if (document.name != "PrinterInfo") document = {};
    return 0;
}

}  // namespace hpraster
