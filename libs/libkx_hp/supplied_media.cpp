#include "libs/libkx_hp/supplied_media.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/threads/makers.h"

#include <fstream>
#include <map>
#include <sstream>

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
    KXREPLACEFILE file(suppliedMediaPath(model));
    if (file.stream() && std::fwrite(settings.data(), 1, settings.size(), file.stream()) == settings.size() &&
        file.commit() == 0)
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s", suppliedMediaPath(model).c_str());
    return -1;
}

void useSuppliedMediaLocked(const HpldrlglKit& library, const std::string& model)
{
    std::ifstream file(KXPageDataPath(suppliedMediaPath(model)), std::ios::binary);
    if (!file) return;
    std::ostringstream settings;
    settings << file.rdbuf();
    if (given[model] != settings.view()) giveLocked(library, model, settings.str());
}

}  // namespace hpraster
