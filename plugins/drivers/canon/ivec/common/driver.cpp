// The entry points of an IVEC driver: what it says of itself, its options, its inks, a page, maintenance and status.

#include "plugins/drivers/canon/ivec/common/driver.h"

#include "libs/libkx_canon/ivec/downloads.h"
#include "libs/libkx_canon/ivec/medialib.h"
#include "libs/libkx_canon/ivec/monitor.h"
#include "libs/libovserver/network.h"
#include "plugins/drivers/canon/ivec/common/media.h"
#include "plugins/drivers/common/printers.h"

#include "kxlib/usergui/settings.h"

namespace ivec {
namespace {

// A model without an ink set leaves the screening to the printer. The addition tells its driver
// from the screened one of the same series.
std::string displayName() { return std::string(model.series.name) + (model.inks ? "" : " (Printer's Screening)"); }

// The functions that clients offer. The maintenance of these printers follows them, and isn't offered.
constexpr canon::MAINTENANCE client_functions[] = {{"Fetch papers", canon::ivecRequestMedia}};

// The description follows from the model, so that one set of entry points serves both kinds of
// driver: those that get screened planes and those whose printer screens.
OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = displayName(),
                          .family = "IVEC",
                          .version = model.version,
                          .extension = ".sgr",
                          .flags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_PAPER_PROFILE |
                                   OUTPUTDRIVER_UNUSED_10000 | OUTPUTDRIVER_STATUS_MONITOR |
                                   OUTPUTDRIVER_HARDWARE_MARGINS};
    // The position in this list is the index by which a client calls a function, and
    // printerFunction counts on these coming first.
    for (const canon::MAINTENANCE& function : client_functions) info.printer_functions.emplace_back(function.name);
    if (model.inks) info.flags |= OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_COLOUR_SEPS | OUTPUTDRIVER_NCOLOUR_SEPS;
    if (model.takes_16_bits) info.flags |= OUTPUTDRIVER_16BIT;
    // Without a separation of N-colour pages none of them would print.
    const bool takes_ncolour = !model.inks || model.inks->separates_ncolour;
    // CS_NCOLOUR is dropped when there is an ink set that can't separate it, even if that set
    // lists it, as pro_inks does. CS_CMYKNCOLOUR stays.
    std::ranges::copy_if(colourspaces(), std::back_inserter(info.colourspaces),
                         [&](SERVER_COLOURSPACE space) { return space != CS_NCOLOUR || takes_ncolour; });
    info.models = printersOfOption("Canon ", model.series.printers);
    info.series_words = {"Canon", "imagePROGRAF"};
    info.model_option = idOfAny(model.options, {PRINTER_MODEL});
    info.paper_option = canon::IVEC_GADGET_PAPERTYPE;
    info.serial_option = canon::IVEC_GADGET_SERIALNUMBER;
    return info;
}

int imagingModel() { return 1; }

// Both reading and storing options go through here, so that they are brought up to date with the
// printer that the media belongs to. Anything but 0 counts as a failure for the callers.
int updateOptions(int media_id, USERGUI& options, int colourspace)
{
    return refreshOptions(options, SERVER_COLOURSPACE(colourspace), addressOfPrinterForMedia(media_id, options));
}

std::optional<USERGUI> getOptions(int media_id)
{
    const auto colourspace = colourspaceOfMedia(media_id, CS_RGB);
    if (!colourspace) return std::nullopt;
    USERGUI options =
        storedOrDefaultOptions(media_id, displayName() + " options", model.options_version, model.options);
    // The update changes `options` in place and is done before they are copied into the result. If
    // it fails, the caller gets nothing rather than options that are out of date.
    return updateOptions(media_id, options, *colourspace) == 0 ? std::optional(options) : std::nullopt;
}

int putOptions(int media_id, USERGUI& options)
{
    const auto colourspace = colourspaceOfMedia(media_id, CS_RGB);
    // The update comes first, because the margins below are worked out from the options it leaves.
    if (!colourspace || updateOptions(media_id, options, *colourspace) != 0) return -1;
    // Borderless printing can be on while the other settings don't allow it. The margins tell, as
    // they say whether the page really comes out borderless.
    if (!marginsOf(model.series, decodeOptions(&options, model.options)).borderless)  // as on sheets of a roll printer
        refuseToSwitchOn(media_id, options, optionId(model.options, BORDERLESS));
    return storeOptions(media_id, options);
}

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    const auto quality = chosenQuality(decodeOptions(options, model.options), options, pagesetup.colourspace,
                                       addressOfPrinterFor(pagesetup), "Failed to set print quality");
    // Without a quality, or with one that lacks a positive resolution, the page setup keeps its
    // old values and the caller gets -1.
    if (!quality || !(quality->x_resolution > 0 && quality->y_resolution > 0)) return -1;
    pagesetup.x_resolution = quality->x_resolution;
    pagesetup.y_resolution = quality->y_resolution;
    return 0;
}

// The margins and sheet sizes are kept in units_per_inch and handed over in inches. Left and right
// are the same, as there is one margin for both sides.
int hardwareMargins(MEDIASETUP& media)
{
    const SETTINGS settings = decodeOptions(media.driver_options_key, model.options);
    const MARGINS margins = marginsOf(model.series, settings);
    // Only a sheet printer has a sheet to report; for a roll printer an empty size is handed over.
    const PAPERSIZE sheet = model.series.sheets_only ? chosenSheet(settings) : PAPERSIZE{};
    media.hardware_margin_left = media.hardware_margin_right = margins.side / units_per_inch;
    media.hardware_margin_top = margins.top / units_per_inch;
    media.hardware_margin_bottom = margins.bottom / units_per_inch;
    media.cut_sheet_width = sheet.width / units_per_inch;
    media.cut_sheet_height = sheet.height / units_per_inch;
    return 0;
}

std::vector<std::string> needs(const PAGESETUP& pagesetup, const std::string&)
{
    // The media library depends on the options of the page, so it is looked up anew for each one.
    return {mediaLibraryOf(pagesetup.driver_options_key)};
}

// One index runs through two lists, first the functions that clients are offered and then the
// maintenance of the series. With one offered function, index 0 fetches the papers and index 1 is
// the first entry of the series.
int printerFunction(int printer_id, const std::string& path, unsigned index)
{
    constexpr unsigned offered = std::size(client_functions);
    if (index < offered) return canon::runPrinterFunction(client_functions, printer_id, path, index);
    // The offset is taken off here, so the series' own table starts at 0 whatever number of
    // functions is offered before it.
    return canon::runPrinterFunction(model.series.functions, printer_id, path, index - offered);
}

auto createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    return canon::ivecStatusMonitorCreate(printer_id, callback, model.series.ink_capacity);
}

}  // namespace
}  // namespace ivec

// These entry points are the same for all IVEC drivers. The separation isn't among them:
// EXPORT_IVEC_SCREENED_DRIVER adds it, as only a driver with an ink set needs it.
EXPORT_DRIVER(ivec)
EXPORT_NEEDS(ivec)
EXPORT_OPTION_UPDATE(ivec)
EXPORT_RESOLUTION(ivec)
EXPORT_PAPER_PROFILE(ivec)
EXPORT_HARDWARE_MARGINS(ivec)
EXPORT_NOZZLE_CHECK(canon)
EXPORT_PRINTER_FUNCTIONS(ivec)
EXPORT_STATUS_MONITOR(ivec)
