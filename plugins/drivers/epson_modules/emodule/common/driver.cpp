// What an E-module driver answers its host.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"

#include "libs/libkx_epson/status.h"
#include "libs/libkx_epson/status_reply.h"
#include "plugins/drivers/common/sheet_size.h"
#include "plugins/drivers/epson_modules/common/bundle.h"
#include "plugins/drivers/epson_modules/emodule/common/engine.h"
#include "plugins/drivers/epson_modules/emodule/common/modules.h"

#include "kxlib/output/paperprofile.h"
#include "kxlib/system/units.h"
#include "kxlib/usergui/settings.h"

namespace emodule {
namespace {

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = model.stream.family,
                          .version = model.version,
                          .extension = model.stream.extension,
                          .flags = model.flags};
    info.colourspaces.assign(model.colourspaces.begin(), model.colourspaces.end());
    for (const PRINTERFUNCTION& function : model.functions) info.printer_functions.push_back(function.name);
    info.models = printersNamed(model.printers_series, model.printers);
    info.series_words.assign(std::begin(escp2::series_words), std::end(escp2::series_words));
    info.paper_option = idOfAny(model.options, {PAPER_TYPE});
    info.ink_option = idOfAny(model.options, {INK_SET});
    return info;
}

int imagingModel() { return 1; }

std::optional<USERGUI> getOptions(int item_id) { return optionsOf(model, item_id); }

bool takesSheets(const USEROPTIONS& options)
{
    return extractPrinterConfigFromUsergui(model, options).source.feed == FEED::SHEET;
}

int putOptions(int item_id, USERGUI& options)
{
    if (updateOptions(item_id, options, 0) != 0) return -1;
    const DRIVEROPTION* const borderless = optionOf(model.options, BORDERLESS);
    if (borderless && !extractPrinterConfigFromUsergui(model, &options).source.margins.borderless)
        refuseToSwitchOn(item_id, options, borderless->row.id);
    return KXOutputDriverPutCustomData(item_id, options);
}

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object) { return startPage(model, object); }

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    const PRINTER_CONFIG config = extractPrinterConfigFromUsergui(model, options);
    pagesetup.x_resolution = model.resolution ? model.resolution(config) : config.printmode.resolution;
    pagesetup.y_resolution = pagesetup.x_resolution;
    return 0;
}

int hardwareMargins(MEDIASETUP& media)
{
    const PRINTER_CONFIG config = extractPrinterConfigFromUsergui(model, media.driver_options_key);
    const MARGINS& margins = config.source.margins;
    const SHEETSIZE sheet = config.source.feed == FEED::SHEET ? chosenSheet(model, config.settings) : SHEETSIZE{};
    media.hardware_margin_left = media.hardware_margin_right = margins.side;
    media.hardware_margin_top = margins.top;
    media.hardware_margin_bottom = margins.bottom;
    media.cut_sheet_width = MillimetresToInches(sheet.width);
    media.cut_sheet_height = MillimetresToInches(sheet.length);
    // Where the printer has an allowance, that and the image lie on the length that it is told.
    if (sheet.length > 0 && margins.bottom > 0)
        media.hardware_margin_bottom = std::max(
            margins.bottom, MillimetresToInches(untoldFoot(model, config.settings)) + model.allowance - margins.top);
    return 0;
}

std::vector<std::string> modules()
{
    std::vector<std::string> folders{epson_modules::pluginPath(model.folder)};
    if (model.media_folder) folders.push_back(epson_modules::pluginPath("xio"));  // fetches the calibration data
    return folders;
}

std::vector<std::string> downloadExtras()
{
    std::vector<std::string> extras = modules();
    if (model.flags & OUTPUTDRIVER_MEASURES_CHARTS)
        std::ranges::copy(epson::downloadExtras(), std::back_inserter(extras));
    return extras;
}

std::vector<std::string> needs(const PAGESETUP&, const std::string& address)
{
    std::vector<std::string> needed = modules();
    if (model.media_folder && !address.empty()) needed.push_back(mediaFolder(model, address));
    return needed;
}

std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    epson::STATUSHOOKS hooks;
    hooks.media_name = [](unsigned id) {
        // The printer's numbers are those of all Epson printers, but for plain paper.
        const char* const name = epson::epsonMedianameFromMediaid(id);
        return name ? name : epson::mediaNameIn(model.papers, &PAPER::media_code, id);
    };
    if (model.media_folder)
        hooks.fetch_calibration_data = [](const std::string& address, const ABORTFLAG& stop, const GOESON& goes_on) {
            return fetchCalibrationData(model, address, stop, goes_on);
        };
    return epson::epsonStatusMonitorCreate(printer_id, callback, *model.status, hooks);
}

constexpr std::uint8_t AUTO_CHECK_CODE = 0x01;

}  // namespace

int updateOptions(int item_id, USERGUI& options, int)
{
    chooseSheetSize(item_id, options, optionId(model.options, SHEET_SIZE), takesSheets);
    return updateUSERGUI(model, options);
}

int nozzleCheck(int, const std::string& path, MAINTENANCEKIND kind)
{
    return escp2::writeNozzleCheck(AUTO_CHECK_CODE, path, kind, escp2::WAKEUP::FIRST);
}

int printerFunction(int, const std::string& path, unsigned index)
{
    return escp2::writePrinterFunction(model.functions, AUTO_CHECK_CODE, path, index);
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    return CreateDefaultPaperProfileFromPagesetup(pagesetup, 8, 256);
}

int deliver(int, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    const epson::MEASURINGOPTIONS options{.label = optionId(model.options, INLINE_LABEL),
                                          .illumination = optionId(model.options, ILLUMINATION),
                                          .drying_time = optionId(model.options, MEASURING_DRYING_TIME),
                                          .skip_always = optionId(model.options, SKIP_ALWAYS),
                                          .skip_charts = optionId(model.options, SKIP_CHARTS)};
    const LABELDRIVER driver{.extension = model.stream.extension, .paper_profile = paperProfile};
    return epson::printAndMeasure(model.spectroproofer, options, driver, job, destination, abort);
}

}  // namespace emodule

EXPORT_DRIVER(emodule)
EXPORT_NEEDS(emodule)
EXPORT_RESOLUTION(emodule)
EXPORT_HARDWARE_MARGINS(emodule)
EXPORT_DOWNLOAD_EXTRAS(emodule)
EXPORT_STATUS_MONITOR(emodule)
