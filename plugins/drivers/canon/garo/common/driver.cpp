// The entry points of a GARO driver: what it says of itself, its options, a page, maintenance and status.

#include "plugins/drivers/canon/garo/common/driver.h"

#include "plugins/drivers/canon/garo/common/paper_profile.h"
#include "plugins/drivers/canon/garo/common/print_mode.h"
#include "plugins/drivers/canon/garo/common/settings.h"
#include "plugins/drivers/canon/garo/common/status.h"

#include "kxlib/usergui/settings.h"

namespace garo {
namespace {

// The suffix marks a model whose own printer does the screening; getOptions() also builds the
// title of the options from this string.
std::string displayName()
{
    return std::string(model.series.name) + (model.rip_screens ? "" : " (Printer's Screening)");
}

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = displayName(),
                          .family = "Garo",
                          .version = model.version,
                          .extension = ".gar",
                          .flags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_PAPER_PROFILE |
                                   OUTPUTDRIVER_UNUSED_10000 | OUTPUTDRIVER_STATUS_MONITOR};
    // These flags must agree with what the plug-in exports: a model that leaves the screening to
    // the printer announces downloadExtras(), the others don't.
    info.flags |= model.rip_screens ? OUTPUTDRIVER_SCREENED : OUTPUTDRIVER_DOWNLOAD_EXTRAS;
    info.x_resolutions = model.rip_screens ? std::vector{1200.0} : std::vector{300.0, 600.0};
    info.y_resolutions = info.x_resolutions;
    std::ranges::copy(colourspaces(), std::back_inserter(info.colourspaces));
    if (model.has_maintenance) {
        info.flags |= OUTPUTDRIVER_NOZZLE_CHECK;
        for (const canon::MAINTENANCE& function : canon::basic_maintenance)
            info.printer_functions.emplace_back(function.name);
    }
    const std::string series = "Canon imagePROGRAF ";
    // The id is negative if the description has no printer option. The list of models then holds
    // the series' further names alone.
    info.model_option = idOfAny(model.options, {PRINTER_MODEL});
    if (info.model_option >= 0) info.models = printersOfOption(series, namesOf(model.series.printers));
    std::ranges::copy(printersNamed(series, model.series.further_names), std::back_inserter(info.models));
    info.series_words = {"Canon", "imagePROGRAF"};
    info.paper_option = idOfAny(model.options, {MEDIA_TYPE});
    return info;
}

int imagingModel() { return 1; }

// The maker's library has a list of media for RGB and one for CMYK. The media set-up with the options tells which.
SERVER_COLOURSPACE colourspaceOfMediaList(int media_id)
{
    // A medium set-up whose colourspace can't be told counts as RGB, and so does every set-up of a
    // model that doesn't use the library.
    return model.usesLibrary() ? colourspaceOfMedia(media_id, CS_RGB).value_or(CS_RGB) : CS_RGB;
}

// The list of paper types is refreshed from the library on each call, even for stored options. If
// that fails there are no options at all, rather than options with an outdated list.
std::optional<USERGUI> getOptions(int item_id)
{
    USERGUI options = storedOrDefaultOptions(item_id, displayName() + " options", model.options_version, model.options);
    if (model.usesLibrary() && updatePapertypeList(options, colourspaceOfMediaList(item_id)) != 0) return std::nullopt;
    return options;
}

// Storing comes last, so options that can't be reconciled return -1 before they are put into the
// custom data.
int putOptions(int item_id, USERGUI& options)
{
    if (!settingsOf(&options)[BORDERLESS]) refuseToSwitchOn(item_id, options, optionId(model.options, BORDERLESS));
    if (reconcileOptions(options, colourspaceOfMediaList(item_id)) != 0) return -1;
    return KXOutputDriverPutCustomData(item_id, options);
}

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    // A set key with no options behind it means that loading failed. Such a model stops here
    // instead of going on with defaults.
    if (model.needs_stored_options && pagesetup.driver_options_key.isSet() && !options) {
        KXLOG(LOG_LEVEL_ERROR, "Could not load custom data for printer");
        return -1;
    }
    const std::optional<SETTINGS> settings = settingsOfPage(options, pagesetup.colourspace);
    // Only the page's resolution is wanted, so the mode is worked out without its tables. The page
    // set-up is changed only after this has succeeded.
    const auto mode = settings ? printModeOf(*settings, pagesetup.colourspace, TABLES::WITHOUT) : std::nullopt;
    if (!mode) return -1;
    pagesetup.x_resolution = mode->page.x;
    pagesetup.y_resolution = mode->page.y;
    return 0;
}

std::vector<std::string> needs(const PAGESETUP&, const std::string&)
{
    std::vector<std::string> needed;
    if (model.usesLibrary()) needed.emplace_back("Frameworks/libipfmlib.so");
    // The data directory is also needed without the library, where the model reads tables.
    if (model.usesLibrary() || model.read_tables) needed.emplace_back(model.series.data_directory);
    return needed;
}

auto createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    return canon::canonStatusMonitorCreate(printer_id, callback, processCanonStatusReply);
}

}  // namespace

std::vector<std::string> downloadExtras() { return {model.series.data_directory}; }

// Uses the table from which describe() lists the names, so that names and indices stay in step.
int printerFunction(int printer_id, const std::string& path, unsigned index)
{
    return canon::runPrinterFunction(canon::basic_maintenance, printer_id, path, index);
}

}  // namespace garo

// Only the groups that don't depend on the model are exported here. Maintenance and download
// extras vary with the description, so the plug-in exports those itself.
EXPORT_DRIVER(garo)
EXPORT_NEEDS(garo)
EXPORT_RESOLUTION(garo)
EXPORT_PAPER_PROFILE(garo)
EXPORT_STATUS_MONITOR(garo)
