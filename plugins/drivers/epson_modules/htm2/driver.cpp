// The entry points that all HTM2 drivers have: what they say of themselves, their options, maintenance.

#include "plugins/drivers/epson_modules/htm2/driver.h"

#include "libs/libkx_epson/status.h"

#include "kxlib/output/pagesetup.h"
#include "kxlib/usergui/settings.h"

namespace htm2 {
namespace {

// The description comes wholly from the model, so a change to a model's table reaches the server
// without a change here. The names of the printer functions are listed in the order of the
// maintenance table.
OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = "ESC P2",
                          .version = model.version,
                          .extension = ".ep2",
                          .flags = model.flags};
    // Only a module with an RGB bundle is offered RGB pages; processInks() makes the same test, so
    // that bands and colourspaces agree.
    if (model.module.rgb_bundle) info.colourspaces = {CS_RGB, CS_CMYK, CS_BLACK};
    else info.colourspaces = {CS_CMYK, CS_BLACK};
    for (const escp2::PRINTERFUNCTION& function : model.maintenance.functions)
        info.printer_functions.push_back(function.name);
    info.models = printersNamed(model.printers_series, model.printers);
    info.series_words.assign(std::begin(escp2::series_words), std::end(escp2::series_words));
    info.paper_option = idOfAny(model.options, {PAPER_TYPE});
    info.ink_option = idOfAny(model.options, {INKS});
    return info;
}

int imagingModel() { return 1; }

std::vector<std::string> downloadExtras() { return {epson_modules::pluginPath(model.module.directory)}; }

// The media data directory is added only when the model names one and the printer has an address.
// For "lib/media/epson/scf6300" and address "a" the second entry is "lib/media/epson/scf6300/a";
// otherwise only the module's directory is needed.
std::vector<std::string> needs(const PAGESETUP&, const std::string& address)
{
    std::vector<std::string> needed = downloadExtras();
    if (model.media_directory && !address.empty()) needed.push_back(std::string(model.media_directory) + '/' + address);
    return needed;
}

std::optional<USERGUI> getOptions(int item_id)
{
    const std::string title = model.options_title ? model.options_title : std::string(model.name) + " Options";
    USERGUI options = storedOrDefaultOptions(item_id, title, model.options_version, model.options);
    // The update depends on the colourspace of the item, and options that can't be updated for it
    // are not handed out at all.
    if (updateUSERGUI(options, colourspaceOfItem(item_id)) != 0) return std::nullopt;
    return options;
}

int putOptions(int item_id, USERGUI& options)
{
    // The update runs before the write, so options that it rejects are never stored.
    if (updateUSERGUI(options, colourspaceOfItem(item_id)) != 0) return -1;
    return KXOutputDriverPutCustomData(item_id, options);
}

int updateOptions(int, USERGUI& options, int colourspace)
{
    return updateUSERGUI(options, SERVER_COLOURSPACE(colourspace));
}

// Only two resolutions are ever rendered, the same in both directions. The smaller side of the
// print mode decides: with low_dpi 360, a mode of 360 x 720 gives 360 and one of 720 x 1440 gives
// 720. With 300, a mode of 1200 x 1200 still gives 600. The page setup stays unchanged when no
// print mode is found.
int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    const std::optional<PRINTER_CONFIG> config =
        storedConfig(options, pagesetup.colourspace, "Could not find a valid printmode for current settings");
    if (!config) return -1;
    const bool coarse = std::min(config->printmode_xres, config->printmode_yres) <= int(model.low_dpi);
    pagesetup.x_resolution = pagesetup.y_resolution = coarse ? model.low_dpi : 2 * model.low_dpi;
    return 0;
}

int nozzleCheck(int, const std::string& path, MAINTENANCEKIND kind)
{
    return escp2::writeNozzleCheck(model.maintenance.auto_nozzle_check, path, kind);
}

// The index goes on with the same table from which describe() lists the names, so the order of
// that table ties a name to its function.
int printerFunction(int, const std::string& path, unsigned index)
{
    return escp2::writePrinterFunction(model.maintenance.functions, model.maintenance.auto_nozzle_check, path, index);
}

// The status can be dereferenced without a test because usable() refuses a model without one at
// compile time. A model without a media directory passes an empty string instead of null.
std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    const epson::STATUSHOOKS hooks{.media_data_directory = model.media_directory ? model.media_directory : ""};
    return epson::epsonStatusMonitorCreate(printer_id, callback, *model.status, hooks);
}

}  // namespace

int hardwareMargins(MEDIASETUP& media)
{
    // About 5 mm, on all four sides.
    constexpr double margin = 0.197;  // inches
    // The configuration itself isn't used for the margins; it only has to exist, else the media is
    // left as it was.
    if (!storedConfig(media.driver_options_key, media.colourspace)) return -1;
    media.hardware_margin_left = media.hardware_margin_right = margin;
    media.hardware_margin_top = media.hardware_margin_bottom = margin;
    return 0;
}

}  // namespace htm2

EXPORT_DRIVER(htm2)
EXPORT_NEEDS(htm2)
EXPORT_OPTION_UPDATE(htm2)
EXPORT_RESOLUTION(htm2)
EXPORT_DOWNLOAD_EXTRAS(htm2)
EXPORT_NOZZLE_CHECK(htm2)
EXPORT_PRINTER_FUNCTIONS(htm2)
EXPORT_STATUS_MONITOR(htm2)
