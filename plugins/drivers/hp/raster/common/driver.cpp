// What a driver says of itself and of its printer, and what it asks of the printer over the network.

#include "plugins/drivers/hp/raster/common/driver.h"

#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/common/printers.h"
#include "plugins/drivers/hp/raster/common/config.h"

#include "kxlib/plugins/model_names.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/pool.h"
#include "libs/libkx_hp/monitor.h"
#include "libs/libkx_hp/options.h"
#include "libs/libkx_hp/supplied_media.h"
#include "libs/libkx_hp/unilib.h"
#include "libs/libovserver/network.h"

#include <filesystem>

namespace hpraster {
namespace {

struct CALIBRATION {
    const char *name, *type;
};
constexpr CALIBRATION calibrations[] = {{"Perform colour calibration", "COLOR"}};

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = "HPGL2/RTL",
                          .version = model.version,
                          .extension = ".rtl",
                          .flags = model.flags,
                          .colourspaces = {model.colourspaces.begin(), model.colourspaces.end()}};
    if (model.calibrates)
        for (const CALIBRATION& calibration : calibrations) info.printer_functions.emplace_back(calibration.name);
    info.models = printersOfOption("", namesOf(model.models));
    info.series_words = {"HP", "DesignJet", "Latex", "PageWide", "XL", "Stitch", "MFP"};
    info.model_option = modelOption();
    info.paper_option = PAPER_TYPE;
    return info;
}

int imagingModel() { return 1; }

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    const PRINTER_CONFIG config(options, addressOfPrinterFor(pagesetup));
    const std::optional<PRINTMODE> mode = config.printmode(pagesetup.colourspace);
    if (!mode || !(mode->resolution.x > 0 && mode->resolution.y > 0)) return -1;
    pagesetup.x_resolution = mode->resolution.x;
    pagesetup.y_resolution = mode->resolution.y;
    return 0;
}

// All papers of a model have the same margins.
int hardwareMargins(MEDIASETUP& media)
{
    const PRINTER_CONFIG config(media.driver_options_key, "");
    const std::optional<HPRasterlib> printer = config.options ? config.open() : std::nullopt;
    if (!printer) return -1;
    const USERGUI present = presentOptions(*printer, config.options);
    hp::setHardwareMargins(media, getHardwareMargins(*printer, &present));
    return 0;
}

std::vector<std::string> needs(const PAGESETUP& pagesetup, const std::string& address)
{
    std::vector<std::string> files{"Frameworks/libhpldrlgl.so"};
    const std::string media =
        papersOf(PRINTER_CONFIG(pagesetup.driver_options_key, address).printerModel().library_name, address).present();
    std::error_code error;
    if (std::filesystem::exists(media, error)) files.push_back(media);  // many printers supply none
    return files;
}

// The model is known from a media set-up that prints there. The result is null when there is none.
const PRINTERMODEL* modelOfPrinter(int printer_id)
{
    const PRINTERMODEL* found = nullptr;
    extractPrinterConfigFromPrinterid(printer_id, [&](KXKEYTO<TYPE_USERGUI> options) {
        found = &PRINTER_CONFIG(options, "").printerModel();
        return 0;
    });
    return found;
}

// The papers of a printer that was exchanged for another model aren't those of the set-up's model.
bool isAnotherModel(int printer_id, const std::string& told)
{
    std::optional<USERGUI> options;
    extractPrinterConfigFromPrinterid(printer_id, [&](KXKEYTO<TYPE_USERGUI> key) {
        options = KXGetDBFileUsingKey(key);
        return 0;
    });
    const OUTPUTDRIVERINFO driver = describe();
    const DRIVERMODEL* const other = options ? otherModelThanChosen(told, driver, *options, kxdrivers.infos) : nullptr;
    if (!other) return false;
    KXLOG(LOG_LEVEL_ERROR, "The printer is an %s, but its media set-up is for an %s", other->name.c_str(),
          chosenModel(driver, *options).c_str());
    return true;
}

// A new printer gets its media set-up after its monitor, so the monitor asks for the model when it needs it.
std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    return hpStatusMonitorCreate(printer_id, callback, [printer_id](const std::string& told) {
        const PRINTERMODEL* const printer = model.unilib ? modelOfPrinter(printer_id) : nullptr;
        std::optional<std::string> name(printer && printer->unilib ? printer->library_name : "");
        if (!name->empty() && isAnotherModel(printer_id, told)) name.reset();
        return name;
    });
}

}  // namespace

// The printer begins at once; the empty file tells the host that there is nothing to print.
int printerFunction(int printer_id, const std::string& path, unsigned index)
{
    const CALIBRATION* const calibration = findPrinterFunction<CALIBRATION>(calibrations, index);
    if (!calibration) return -1;
    const PRINTERMODEL* const printer = modelOfPrinter(printer_id);
    if (!printer) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine the modelname of the printer");
        return -1;
    }
    std::string address;
    if (extractTCPIPAddressFromPrinterid(printer_id, address) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine the IP address of the printer");
        return -1;
    }
    if (writeMaintenanceFile(path, "", "Cannot create printer function file") != 0) return -1;
    return hpUniLibTriggerCalibration(address, printer->library_name, calibration->type, threadpoolOwnAbortFlag());
}

}  // namespace hpraster

EXPORT_DRIVER(hpraster)
EXPORT_NEEDS(hpraster)
EXPORT_OPTION_UPDATE(hpraster)
EXPORT_RESOLUTION(hpraster)
EXPORT_HARDWARE_MARGINS(hpraster)
EXPORT_STATUS_MONITOR(hpraster)
