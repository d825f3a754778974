// The entry points of an ESC/P2 driver: what it says of itself, its options, its inks, a page, maintenance.

#include "plugins/drivers/escp2/common/driver.h"

#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/common/separations.h"
#include "plugins/drivers/escp2/common/bands.h"
#include "plugins/drivers/escp2/common/commands.h"
#include "plugins/drivers/escp2/common/page.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/entry.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <memory>

using escp2::model;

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

// A page

struct PRINTING {  // between Init and Cleanup
    PAGE page;
    BANDWRITER bands;
};
PRINTING& printingOf(OutputDriverObject& object) { return *static_cast<PRINTING*>(object.private_data); }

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

int beginPage(OutputDriverObject& object)
{
    if (object.colourspace != CS_SEPARATIONS &&
        std::ranges::find(colourspaces, object.colourspace) == std::end(colourspaces)) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(object.colourspace));
        return -1;
    }
    const SETTINGS settings = decodeSettings(model, object.driver_options_key);
    const PRINTMODE* const mode = modeOf(model, settings, object.x_resolution, object.y_resolution);
    if (!mode) return -1;
    if (std::size_t(object.bytes_per_plane_line) * mode->bits > BANDWRITER::LONGEST_ROW) {
        KXLOG(LOG_LEVEL_ERROR, "A page of %u pixels is too wide for the printer", object.width);
        return -1;
    }
    const std::vector<std::uint8_t> planes = planesOf(settings, *mode, object);
    if (planes.empty()) return -1;

    std::unique_ptr<PRINTING> printing(
        new PRINTING{makePage(model, settings, *mode, object),
                     BANDWRITER(model, *mode, planes, object.bytes_per_plane_line, object.height)});
    if (printing->bands.bytesPerLine() != object.bytes_per_line) {
        KXLOG(LOG_LEVEL_ERROR, "Lines have %u bytes, the printer wants %zu", object.bytes_per_line,
              printing->bands.bytesPerLine());
        return -1;
    }
    if (OpenOutputDriverScratchFiles(object) != 0 ||
        writePrintData(object.files.front().get(), makeCommands(printing->page, model.header)) != 0)
        return -1;
    object.private_data = printing.release();
    return 0;
}

int endPage(OutputDriverObject& object)
{
    FILE* const file = object.files.front().get();
    PRINTING& printing = printingOf(object);
    if (printing.bands.finish(file) != 0 || writePrintData(file, makeCommands(printing.page, model.trailer)) != 0)
        return -1;
    return checkPrintFile(file);
}

}  // namespace

std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo() { return guarded(std::optional<OUTPUTDRIVERINFO>(), describe); }
int OutputDriverGetImagingModel() { return 3; }

std::optional<USERGUI> OutputDriverGetCustomData(int item_id)
{
    return guarded(std::optional<USERGUI>(), [&]() -> USERGUI {
        const std::string title = model.options_title ? model.options_title : std::string(model.name) + " options";
        USERGUI options = storedOrDefaultOptions(item_id, title, model.options_version, model.options);
        return refresh(options);
    });
}

int OutputDriverPutCustomData(int item_id, USERGUI& options)
{
    return guarded(-1, [&] { return KXOutputDriverPutCustomData(item_id, refresh(options)); });
}

int escp2::updateOptions(USERGUI& options)
{
    return guarded(-1, [&] {
        refresh(options);
        return 0;
    });
}

int escp2::getResolution(PAGESETUP& pagesetup)
{
    return guarded(-1, [&] {
        const PRINTMODE& mode = chosenMode(model, decodeSettings(model, pagesetup.driver_options_key));
        pagesetup.x_resolution = mode.x_dpi;
        pagesetup.y_resolution = mode.y_dpi;
        return 0;
    });
}

int OutputDriverGetHardwareMargins(MEDIASETUP& media)
{
    return guarded(-1, [&] {
        const auto [left, top, right, bottom] =
            model.placement(decodeSettings(model, media.driver_options_key)).hardware_margins;
        media.hardware_margin_left = left;
        media.hardware_margin_top = top;
        media.hardware_margin_right = right;
        media.hardware_margin_bottom = bottom;
        return 0;
    });
}

std::optional<PAPERPROFILE> OutputDriverGetPaperProfile(const PAGESETUP& pagesetup)
{
    return guarded(std::optional<PAPERPROFILE>(), [&] { return paperProfile(pagesetup); });
}

ColourSepsInfo* OutputDriverColourSepsInit(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,
                                           const std::vector<CMYKCOLOUR>& device_spots,
                                           std::optional<PAPERPROFILE>& profile)
{
    return guarded<ColourSepsInfo*>(nullptr, [&] {
        return makeSeparation({.source = source,
                               .pagesetup = pagesetup,
                               .bits = bits,
                               .device_spots = device_spots,
                               .sources = colourspaces,
                               .refusal = model.separation_refusal,
                               .printer = [&] { return paperProfile(pagesetup); }},
                              profile)
            .release();
    });
}

int OutputDriverColourSepsConvert(const ColourSepsInfo* seps, const std::uint8_t* source, std::uint8_t* destination,
                                  unsigned pixels, const std::uint8_t* spot_planes)
{
    return guarded(-1, [&] { return convertSeparation(seps, source, destination, pixels, spot_planes); });
}

void OutputDriverColourSepsFree(ColourSepsInfo* seps) { delete seps; }

int OutputDriverInit(OutputDriverObject& object)
{
    return guarded(-1, [&] { return beginPage(object); });
}

int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line)
{
    return guarded(-1, [&] { return printingOf(object).bands.writeLine(line, object.files.front().get()); });
}

int OutputDriverClose(OutputDriverObject& object)
{
    return guarded(-1, [&] { return endPage(object); });
}
void OutputDriverCleanup(void* private_data) { delete static_cast<PRINTING*>(private_data); }

int OutputDriverCreateNozzleCheckJob(int, const std::string& path, MAINTENANCEKIND kind)
{
    return guarded(-1, [&] { return writeNozzleCheck(model.auto_nozzle_check, path, kind); });
}

int OutputDriverCreatePrinterFunctionJob(int, const std::string& path, unsigned index)
{
    return guarded(-1, [&] { return writePrinterFunction(model.functions, model.auto_nozzle_check, path, index); });
}

// The engine doesn't ask printers for their status, so they go without a monitor, like those that aren't on the
// network.
void* OutputDriverStatusMonitorCreate(int, PRINTERSTATUSCALLBACK, ABORTFLAG*) { return nullptr; }
void OutputDriverStatusMonitorDestroy(void*) {}
void OutputDriverStatusMonitorJobStart(void*, unsigned) {}
void OutputDriverStatusMonitorJobEnd(void*, unsigned) {}

int escp2::refuseChart(const KXJOB& job)
{
    KXLOG(LOG_LEVEL_ERROR, "%s cannot be measured with the printer's own instrument", job.name.c_str());
    return -1;
}
