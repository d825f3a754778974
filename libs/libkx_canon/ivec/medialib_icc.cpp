// The printers' ICC profiles: the downloaded copy beside the media library, and the installed one below lib/icc.

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/makers.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_canon/ivec/medialib.h"

#include <QByteArray>
#include <filesystem>
#include <unistd.h>

namespace canon {

namespace {

bool exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

// Both names come from the printer.
bool arePlainNames(const std::string& name, const std::string& model)
{
    return isPlainFileName(name) && isPlainFileName(model);
}

std::string iccFile(const std::string& name, const std::string& model)
{
    return MEDIA_DIRECTORY + ('/' + model) + "/icc/" + name;
}

const std::string installed_prefix = "Canon-";

// The installed profile as a media set-up names it.
std::string systemIccFileShort(const std::string& name, const std::string& model)
{
    return installed_prefix + model + '/' + name;
}
// Users have profiles of such names too, but not in the folder of a model.
bool isOfPrinter(const std::string& profile)
{
    return profile.starts_with(installed_prefix) && profile.find('/') != profile.npos;
}

// The name of the profile for the chosen print quality.
std::string currentICC(const USERGUI* options)
{
    const std::string encoded = optionText(options, IVEC_GADGET_CURRENTICC);
    return QByteArray::fromBase64(QByteArray::fromStdString(encoded)).constData();
}

}  // namespace

bool IVECMedialib::hasICC(const std::string& name, const std::string& model)
{
    return arePlainNames(name, model) && exists(iccFile(name, model));
}

int IVECMedialib::saveICC(const std::string& name, const std::string& model, const std::string& profile)
{
    if (!arePlainNames(name, model)) return -1;
    const std::lock_guard lock(canonlibMutex());
    return KXReplaceFile(iccFile(name, model), profile);
}

int IVECMedialib::installICC(const std::string& name, const std::string& model)
{
    const std::filesystem::path installed = "lib/icc/" + systemIccFileShort(name, model);
    if (arePlainNames(name, model) && exists(installed)) return 0;
    if (!hasICC(name, model)) {
        KXLOG(LOG_LEVEL_ERROR, "%s does not exist", iccFile(name, model).c_str());
        return -1;
    }
    std::error_code ignored;  // the copy then fails, which is logged
    // An empty file only notes that the printer had nothing to send. With it as their profile, no job would print.
    if (std::filesystem::is_empty(iccFile(name, model), ignored)) {
        KXLOG(LOG_LEVEL_ERROR, "The printer has no profile for this print quality: %s is empty",
              iccFile(name, model).c_str());
        return -1;
    }
    std::filesystem::create_directories(installed.parent_path(), ignored);
    KXLOG(LOG_LEVEL_JOB, "installing %s", installed.c_str());
    const std::lock_guard lock(canonlibMutex());
    return KX_CopyFile(iccFile(name, model), installed);
}

void IVECMedialib::checkICC(USERGUI& options, const std::string& model)
{
    USERGUIGADGET* const box = KXUserGuiFindGadget(IVEC_GADGET_COLOURMANAGEMENT, &options);
    const std::string name = currentICC(&options);
    if (!box || box->value == 0 || name.empty() || installICC(name, model) == 0) return;
    box->value = 0;
    KXLOG(LOG_LEVEL_WARNING, "The printer's colour management is off: the %s hasn't delivered the profile %s",
          model.c_str(), name.c_str());
}

int IVECMedialib::setupICC(int mediasetup_id, const USERGUI* options, const std::string& model, bool was_wanted)
{
    const std::string name = currentICC(options);
    const bool wanted = !name.empty() && optionValue(options, IVEC_GADGET_COLOURMANAGEMENT, 0) != 0;
    if (mediasetup_id <= 0 || (!wanted && !was_wanted)) return 0;
    if (wanted && installICC(name, model) != 0) return -1;

    auto setup = KXGetDBFileUsingId<TYPE_MEDIASETUP>(mediasetup_id);
    if (!setup) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot find mediasetup id = %d", mediasetup_id);
        return -1;
    }
    const std::string profile = wanted ? systemIccFileShort(name, model) : "";
    if (setup->output_profile == profile || (!wanted && !isOfPrinter(setup->output_profile))) return 0;
    setup->output_profile = profile;
    if (KXPutDBFileUsingId<TYPE_MEDIASETUP>(mediasetup_id, *setup) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot save mediasetup");
    return -1;
}

}  // namespace canon
