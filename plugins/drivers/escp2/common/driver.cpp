// An ESC/P2 driver: what it says of itself, its options, its inks, a page, maintenance.

#include "plugins/drivers/escp2/common/driver.h"

#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/escp2/common/bands.h"
#include "plugins/drivers/escp2/common/page.h"

#include "libs/libkx_epson/status.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <memory>

namespace escp2 {
namespace {

constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_HEXACHROME, CS_NCOLOUR, CS_BLACK, CS_CMYKNCOLOUR};

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = "ESC P2",
                          .version = model.version,
                          .extension = ".ep2",
                          .flags = model.flags};
    info.colourspaces.assign(std::begin(colourspaces), std::end(colourspaces));
    for (const PRINTMODE& mode : model.modes) {
        info.x_resolutions.push_back(mode.x_dpi);
        info.y_resolutions.push_back(mode.y_dpi);
    }
    for (const PRINTERFUNCTION& function : model.functions) info.printer_functions.push_back(function.name);
    return info;
}

int imagingModel() { return 3; }

// Options

std::string modeName(const PRINTMODE& mode)
{
    char resolution[40];
    std::snprintf(resolution, sizeof resolution, model.mode_format, mode.x_dpi, mode.y_dpi);
    std::string name = resolution;
    for (const char* const part : {mode.quality, mode.detail})
        if (part) name.append(" - ").append(part);
    return name;
}

// Fills in what depends on other options: the print modes follow the media.
USERGUI& refresh(USERGUI& options)
{
    if (!model.modes.empty()) return options;
    const SETTINGS settings = decodeSettings(model, &options);
    int position = int(options.gadgets.size());
    OPTIONEDITOR editor(options, position);
    const OPTIONROW& row = findOption(model.options, PRINT_MODE).row;
    if (model.mode_anchor && !editor.after(model.mode_anchor))
        KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for print modes");
    std::vector<std::string> names;
    for (const PRINTMODE& mode : mediumOf(model, settings).modes) names.push_back(modeName(mode));
    refillChoices(model.mode_anchor ? editor.place(row) : editor.keep(row), std::move(names), 0);
    if (model.refresh) model.refresh(editor, settings);
    return options;
}

USERGUI getOptions(int item_id)
{
    const std::string title = model.options_title ? model.options_title : std::string(model.name) + " options";
    USERGUI options = storedOrDefaultOptions(item_id, title, model.options_version, model.options);
    return refresh(options);
}

int putOptions(int item_id, USERGUI& options) { return KXOutputDriverPutCustomData(item_id, refresh(options)); }

int hardwareMargins(MEDIASETUP& media)
{
    const auto [left, top, right, bottom] =
        model.placement(decodeSettings(model, media.driver_options_key)).hardware_margins;
    media.hardware_margin_left = left;
    media.hardware_margin_top = top;
    media.hardware_margin_right = right;
    media.hardware_margin_bottom = bottom;
    return 0;
}

// Inks

std::optional<PAPERPROFILE> builtInProfile(const SETTINGS& settings, const PAGESETUP& pagesetup)
{
    const PRINTMODE* const mode = modeOf(model, settings, pagesetup.x_resolution, pagesetup.y_resolution);
    if (!mode) return std::nullopt;
    PAPERPROFILE profile;
    for (const INK& ink : model.inks) {
        if (!isUsedOn(pagesetup.colourspace, ink.use) || (ink.when && !ink.when(settings))) continue;
        PAPERPROFILEBAND& band = profile.bands.emplace_back();
        band.bits = std::uint16_t(ink.planes * mode->bits);
        band.levels = std::uint16_t(ink.planes == 1 && mode->levels ? mode->levels : 1u << band.bits);
        band.band_type = ink.band;
        band.name = ink.name;
        band.maximum_coverage = mode->coverage;
        band.scale_factor = model.scale_factor;
        if (band.levels == 3) band.dot_values = {0, 1, 3};
    }
    return profile;
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeSettings(model, pagesetup.driver_options_key);
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        const SETTINGS then = decodeSettings(model, made_with);
        for (const PROFILEOPTION& option : model.profile_options)
            if ((!option.when || option.when(settings)) && then[option.setting] != settings[option.setting])
                return option.objection;
        return nullptr;
    };
    return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                          .colourspaces = colourspaces,
                                          .objection = objection,
                                          .built_in = [&] { return builtInProfile(settings, pagesetup); }});
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,
                                                const std::vector<CMYKCOLOUR>& device_spots,
                                                std::optional<PAPERPROFILE>& profile)
{
    return makeSeparation({.source = source,
                           .pagesetup = pagesetup,
                           .bits = bits,
                           .device_spots = device_spots,
                           .sources = colourspaces,
                           .refusal = model.separation_refusal,
                           .printer = [&] { return paperProfile(pagesetup); }},
                          profile);
}

// A page

class PageWriter final : public PAGEWRITER {
public:
    PageWriter(const SETTINGS& settings, const PRINTMODE& mode, std::vector<std::uint8_t> planes,
               const OutputDriverObject& object)
        : page_(makePage(model, settings, mode, object)),
          bands_(model, mode, std::move(planes), object.bytes_per_plane_line, object.height)
    {
    }

    int open(OutputDriverObject& object)
    {
        if (bands_.bytesPerLine() != object.bytes_per_line) {
            KXLOG(LOG_LEVEL_ERROR, "Lines have %u bytes, the printer wants %zu", object.bytes_per_line,
                  bands_.bytesPerLine());
            return -1;
        }
        if (OpenOutputDriverScratchFiles(object) != 0) return -1;
        return writePrintData(object.files.front().get(), makeCommands(page_, model.header));
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        return bands_.writeLine(line, object.files.front().get());
    }

    int close(OutputDriverObject& object) override
    {
        FILE* const file = object.files.front().get();
        if (bands_.finish(file) != 0 || writePrintData(file, makeCommands(page_, model.trailer)) != 0) return -1;
        return checkPrintFile(file);
    }

private:
    const PAGE page_;
    BANDWRITER bands_;
};

// The colour ids of the planes of a page, or none after logging.
std::vector<std::uint8_t> planesOf(const SETTINGS& settings, const PRINTMODE& mode, const OutputDriverObject& object)
{
    std::vector<std::uint8_t> ids;
    for (const PAPERPROFILEBAND& band : object.paper_profile.bands) {
        const INK* const ink = inkOf(model, settings, band.band_type);
        if (!ink) {
            KXLOG(LOG_LEVEL_ERROR, "Unknown bandtype %d encountered", int(band.band_type));
            return {};
        }
        if (band.bits != ink->planes * mode.bits) {
            KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bits for bandtype %d, the print mode %u", band.bits,
                  int(band.band_type), ink->planes * mode.bits);
            return {};
        }
        ids.insert(ids.end(), ink->colour_ids.begin(), ink->colour_ids.begin() + ink->planes);
    }
    if (ids.empty() || object.paper_profile.bands.size() < object.planes || ids.size() > model.planes) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has %zu bands for %u planes; the printer takes %u",
              object.paper_profile.bands.size(), object.planes, model.planes);
        return {};
    }
    return ids;
}

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (object.colourspace != CS_SEPARATIONS &&
        std::ranges::find(colourspaces, object.colourspace) == std::end(colourspaces)) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(object.colourspace));
        return nullptr;
    }
    const SETTINGS settings = decodeSettings(model, object.driver_options_key);
    const PRINTMODE* const mode = modeOf(model, settings, object.x_resolution, object.y_resolution);
    if (!mode) return nullptr;
    if (std::size_t(object.bytes_per_plane_line) * mode->bits > BANDWRITER::LONGEST_ROW) {
        KXLOG(LOG_LEVEL_ERROR, "A page of %u pixels is too wide for the printer", object.width);
        return nullptr;
    }
    const std::vector<std::uint8_t> planes = planesOf(settings, *mode, object);
    if (planes.empty()) return nullptr;

    auto writer = std::make_unique<PageWriter>(settings, *mode, planes, object);
    return writer->open(object) == 0 ? std::move(writer) : nullptr;
}

// Maintenance and status

int nozzleCheck(int, const std::string& path, MAINTENANCEKIND kind)
{
    return writeNozzleCheck(model.auto_nozzle_check, path, kind);
}

int printerFunction(int, const std::string& path, unsigned index)
{
    return writePrinterFunction(model.functions, model.auto_nozzle_check, path, index);
}

std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    const auto media_name = [](unsigned id) { return epson::mediaNameIn(model.media, &MEDIUM::id, id); };
    return epson::epsonStatusMonitorCreate(printer_id, callback, *model.status, {.media_name = media_name});
}

}  // namespace

int updateOptions(int, USERGUI& options, int)
{
    refresh(options);
    return 0;
}

int getResolution(PAGESETUP& pagesetup)
{
    const PRINTMODE& mode = chosenMode(model, decodeSettings(model, pagesetup.driver_options_key));
    pagesetup.x_resolution = mode.x_dpi;
    pagesetup.y_resolution = mode.y_dpi;
    return 0;
}

std::vector<std::string> downloadExtras() { return {"lib/epson/plugins/ACCEL_SDK"}; }

int deliver(int, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    const epson::MEASURINGOPTIONS options{.label = optionId(model.options, INLINE_LABEL),
                                          .illumination = optionId(model.options, ILLUMINATION),
                                          .drying_time = optionId(model.options, MEASURING_DRYING_TIME),
                                          .skip_always = optionId(model.options, SKIP_ALWAYS),
                                          .skip_charts = optionId(model.options, SKIP_CHARTS)};
    const epson::SPECTROPROOFER printer{.printer_name = model.measuring_name, .label_by_default = true};
    return epson::printAndMeasure(printer, options, LABELDRIVER{".ep2"}, job, destination, abort);
}

}  // namespace escp2

EXPORT_DRIVER(escp2)
EXPORT_HARDWARE_MARGINS(escp2)
EXPORT_PAPER_PROFILE(escp2)
EXPORT_SEPARATION(escp2)
EXPORT_NOZZLE_CHECK(escp2)
EXPORT_PRINTER_FUNCTIONS(escp2)
EXPORT_STATUS_MONITOR(escp2)
