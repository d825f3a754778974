// What a driver says of itself, its options, what they mean for a set-up, and its status monitor.

#include "plugins/drivers/hp/lfp/driver.h"

#include "plugins/drivers/common/printers.h"

#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "libs/hp_common/options.h"
#include "libs/libkx_hplfp/media_library.h"
#include "libs/libkx_hplfp/monitor.h"
#include "libs/libkx_hplfp/options.h"
#include "libs/libovserver/network.h"

#include <algorithm>

namespace hp_lfp {
namespace {

enum SETTING : int { PRINTER_MODEL, SETTING_COUNT };
// The library's options come behind it.
const OPTIONOF<SETTING> own_options[] = {
    choice(1, "Printer model", series.models, series.default_model, PRINTER_MODEL)};

// It isn't released when the process exits, as the SDK may have gone by then.
hplfp::SDKREFERENCE* plugin_reference = nullptr;

// The printer and the print mode that the stored options of a set-up choose.
struct SETUP {
    USERGUI options;
    std::unique_ptr<hplfp::HPLFPSDKlib> printer;
    std::optional<hplfp::PRINTMODE> mode;  // nothing after logging

    SETUP(const USEROPTIONS& chosen, SERVER_COLOURSPACE colourspace, const std::string& printer_address)
        : options(chosen ? *chosen : USERGUI()),
          printer(hplfp::HPLFPSDKlib::openForJob(&options, modelOf(&options), printer_address))
    {
        const char* const letters = colourspace == CS_BLACK ? "K" : colourspace == CS_RGB ? "RGB" : "CMYK";
        if (!printer) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot initialise HP LFP library");
            return;
        }
        options = hplfp::withPaper(*printer, std::move(options));
        mode = hplfp::getPrintmode(*printer, &options, letters);
    }
};

// The options of the newest media set-up for this driver that no page set-up uses yet; unset if there is none.
KXKEYTO<TYPE_USERGUI> optionsOfNewMedia()
{
    std::vector<DBASEFILEINFO> unused = KXGetDBListNonPacket(TYPE_MEDIASETUP);
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUP))
        if (const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id))
            std::erase_if(unused, [&](const DBASEFILEINFO& media) { return media.key == pagesetup->media_key; });
    std::ranges::sort(unused, std::greater(), &DBASEFILEINFO::id);
    for (const DBASEFILEINFO& item : unused) {
        const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(item.id);
        if (media && media->driver_file_name == series.file_name) return media->driver_options_key;
    }
    return {};
}

// Empty while nobody has chosen one. A media set-up can't be finished before the monitor has fetched the papers, so
// for a printer without page set-ups the media set-up that is being made counts.
std::string modelOfPrinter(int printer_id)
{
    KXKEYTO<TYPE_USERGUI> key;
    const auto keep = [&](KXKEYTO<TYPE_USERGUI> found) {
        key = found;
        return 0;
    };
    if (extractPrinterConfigFromPrinterid(printer_id, keep) != 0) {
        key = optionsOfNewMedia();
        if (!key.isSet()) return {};
    }
    return modelOf(key);
}

}  // namespace

const char* modelOf(const USEROPTIONS& options)
{
    return series.models[std::size_t(decodeOptions(options, own_options)[PRINTER_MODEL])];
}

void holdSdk()
{
    // Most installations have no such printer, and shouldn't be told at each start that its SDK is missing.
    if (hplfp::SDKREFERENCE::isInstalled()) plugin_reference = hplfp::SDKREFERENCE::take().release();
}

void releaseSdk() { delete std::exchange(plugin_reference, nullptr); }

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = series.name,
                          .family = "PCL3GUI",
                          .version = series.version,
                          .extension = ".rtl",
                          .flags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_UNUSED_10000 |
                                   OUTPUTDRIVER_STATUS_MONITOR | OUTPUTDRIVER_HARDWARE_MARGINS};
    if (series.measures_charts) info.flags |= OUTPUTDRIVER_MEASURES_CHARTS;
    info.colourspaces = {CS_RGB};
    info.models = printersOfOption("", series.models);
    info.series_words = {"HP", "DesignJet", "XL", "MFP"};
    info.model_option = idOfAny(own_options, {PRINTER_MODEL});
    info.paper_option = hplfp::PAPER_TYPE;
    return info;
}

int updateOptions(int media_id, USERGUI& options, int)
{
    const std::string model = modelOf(&options), address = addressOfPrinterForMedia(media_id, options);
    const auto printer = hplfp::HPLFPSDKlib::openForOptions(model, address);
    if (!printer) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to open HP Raster Library");
        return -1;
    }
    hplfp::updateUSERGUI(*printer, options, 1);
    noteWhosePapers(KXUserGuiFindGadget(hplfp::PAPER_TYPE, &options), hplfp::papersOf(model, address).isOthers());
    return 0;
}

std::optional<USERGUI> getOptions(int item_id)
{
    USERGUI options =
        storedOrDefaultOptions(item_id, std::string(series.name) + " options", series.options_version, own_options);
    if (updateOptions(item_id, options, CS_RGB) != 0) return std::nullopt;
    return options;
}

int putOptions(int item_id, USERGUI& options)
{
    return updateOptions(item_id, options, CS_RGB) == 0 ? KXOutputDriverPutCustomData(item_id, options) : -1;
}

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    const SETUP setup(options, pagesetup.colourspace, addressOfPrinterFor(pagesetup));
    if (!setup.mode) {
        if (setup.printer) KXLOG(LOG_LEVEL_ERROR, "Cannot set printmode in HP LFP library");
        return -1;
    }
    pagesetup.x_resolution = setup.mode->resolution.x;
    pagesetup.y_resolution = setup.mode->resolution.y;
    return 0;
}

// All papers of a model have the same margins.
int hardwareMargins(MEDIASETUP& media)
{
    const USEROPTIONS stored(media.driver_options_key);
    const auto printer = stored ? hplfp::HPLFPSDKlib::openForOptions(modelOf(stored), "") : nullptr;
    if (!printer) return -1;
    const USERGUI options = hplfp::withPaper(*printer, *stored);
    const auto margins = hplfp::getHardwareMargins(*printer, &options);
    if (!margins) return -1;
    hp::setHardwareMargins(media, *margins);
    return 0;
}

std::vector<std::string> needs(const PAGESETUP& pagesetup, const std::string& address)
{
    return {"Frameworks/libhplfpsdk.so", hplfp::papersOf(modelOf(pagesetup.driver_options_key), address).present()};
}

std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    return hplfp::HPLFPSDKlibStatusMonitorCreate([=] { return modelOfPrinter(printer_id); }, printer_id, callback);
}

}  // namespace hp_lfp
