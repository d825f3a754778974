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

int giveLocked(const HpldrlglKit& library, const std::string& model, const std::string& settings)
{
    const int status =
        library.ReconfigureMediaSettingsByBuffer(model.c_str(), settings.data(), unsigned(settings.size()));
    if (status) KXLOG(LOG_LEVEL_ERROR, "HPDRLGL_ReconfigureMediaSettingsByBuffer failed with error code %d", status);
    else given[model] = settings;
    return status ? -1 : 0;
}

}  // namespace

std::string suppliedMediaPath(const std::string& model)
{
    return "lib/media/hp/" + MakeValidFilename(model) + ".media";
}

int supplyMedia(const HpldrlglKit& library, const std::string& model, const std::string& settings)
{
    const std::lock_guard lock(hpRasterlibMutex());
    if (giveLocked(library, model, settings) != 0) return -1;
    return KXReplaceFile(suppliedMediaPath(model), settings);
}

void useSuppliedMediaLocked(const HpldrlglKit& library, const std::string& model)
{
    const std::string path = KXPageDataPath(suppliedMediaPath(model));
    std::error_code error;
    if (!std::filesystem::exists(path, error)) return;
    const std::optional<std::string> settings = KXReadFile(path);
    if (settings && given[model] != *settings) giveLocked(library, model, *settings);
}

}  // namespace hpraster
