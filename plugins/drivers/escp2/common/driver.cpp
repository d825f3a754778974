#include "plugins/drivers/escp2/common/driver.h"

#include "plugins/drivers/common/stored_profile.h"
#include "plugins/drivers/escp2/common/bands.h"
#include "plugins/drivers/escp2/common/commands.h"
#include "plugins/drivers/escp2/common/page.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <memory>

namespace {

constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_HEXACHROME, CS_NCOLOUR, CS_BLACK, CS_CMYKNCOLOUR};
constexpr SERVER_COLOURSPACE separated[] = {CS_CMYK, CS_HEXACHROME, CS_NCOLOUR, CS_CMYKNCOLOUR};

struct PRINTING {                        // the state of a page between Init and Cleanup
    PAGE page;
    BANDWRITER bands;
};

bool isUsedOn(SERVER_COLOURSPACE colourspace, INKUSE use)
{
    const bool ncolour = colourspace == CS_NCOLOUR || colourspace == CS_CMYKNCOLOUR;
    switch (use) {
    case EVERY_PAGE: return true;
    case COLOUR_PAGES: return colourspace != CS_BLACK && colourspace != CS_GREY;
    case SIX_COLOUR_PAGES: return ncolour || colourspace == CS_HEXACHROME;
    case NCOLOUR_PAGES: return ncolour;
    }
    return false;
}

std::string modeName(const MODEL& model, const PRINTMODE& mode)
{
    char resolution[40];
    std::snprintf(resolution, sizeof resolution, model.mode_format, mode.x_dpi, mode.y_dpi);
    std::string name = resolution;
    for (const char* const part : {mode.quality, mode.detail})
        if (part) name.append(" - ").append(part);
    return name;
}

// Fills in what depends on other options: the print modes follow the media.
void refreshOptions(const MODEL& model, USERGUI& options)
{
    if (!model.modes.empty())
        return;
    const SETTINGS settings = decodeSettings(model, &options);
    int position = int(options.gadgets.size());
    OPTIONEDITOR editor(options, position);
    const OPTIONROW& row = findOption(model.options, PRINT_MODE).row;
    if (model.mode_anchor && !editor.after(model.mode_anchor))
        KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for print modes");
    std::vector<std::string> names;
    for (const PRINTMODE& mode : mediumOf(model, settings).modes)
        names.push_back(modeName(model, mode));
    refillChoices(model.mode_anchor ? editor.place(row) : editor.keep(row), std::move(names), 0);
    if (model.refresh)
        model.refresh(editor, settings);
}

// The colour ids of the planes of a page, or none after logging.
std::vector<std::uint8_t> planesOf(const MODEL& model, const SETTINGS& settings, const PRINTMODE& mode, const OutputDriverObject& object)
{
    std::vector<std::uint8_t> ids;
    for (const PAPERPROFILEBAND& band : object.paper_profile.bands) {
        const INK* const ink = inkOf(model, settings, band.band_type);
        if (!ink) {
            KXLOG(LOG_LEVEL_ERROR, "Unknown bandtype %d encountered", int(band.band_type));
            return {};
        }
        if (band.bits != ink->planes * mode.bits) {
            KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bits for bandtype %d, the print mode %u", band.bits, int(band.band_type),
                  ink->planes * mode.bits);
            return {};
        }
        ids.insert(ids.end(), ink->colour_ids.begin(), ink->colour_ids.begin() + ink->planes);
    }
    if (ids.empty() || object.paper_profile.bands.size() < object.planes || ids.size() > model.planes) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has %zu bands for %u planes; the printer takes %u", object.paper_profile.bands.size(),
              object.planes, model.planes);
        return {};
    }
    return ids;
}

int writeAll(const std::string& bytes, FILE* file)
{
    if (std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size())
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    return -1;
}

} // namespace

namespace escp2 {

std::optional<OUTPUTDRIVERINFO> getInfo(const MODEL& model)
{
    OUTPUTDRIVERINFO info{.display_name = model.name, .family = "ESC P2", .version = model.version, .extension = ".ep2", .flags = model.flags};
    info.colourspaces.assign(std::begin(colourspaces), std::end(colourspaces));
    for (const PRINTMODE& mode : model.modes) {
        info.x_resolutions.push_back(mode.x_dpi);
        info.y_resolutions.push_back(mode.y_dpi);
    }
    for (const PRINTERFUNCTION& function : model.functions)
        info.printer_functions.push_back(function.name);
    return info;
}

int init(const MODEL& model, OutputDriverObject& object)
{
    if (object.colourspace != CS_SEPARATIONS && std::ranges::find(colourspaces, object.colourspace) == std::end(colourspaces)) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(object.colourspace));
        return -1;
    }
    const SETTINGS settings = decodeSettings(model, object.driver_options_key);
    const PRINTMODE* const mode = modeOf(model, settings, object.x_resolution, object.y_resolution);
    if (!mode) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot fetch epson weave modes");
        return -1;
    }
    const std::vector<std::uint8_t> planes = planesOf(model, settings, *mode, object);
    if (planes.empty())
        return -1;

    const bool large_dots_only = model.large_dots_only && mode->x_dpi == 1200 && mode->y_dpi == 1200;
    auto printing = std::make_unique<PRINTING>(makePage(model, settings, *mode, object),
                                               BANDWRITER(model, planes, mode->bits, object.bytes_per_plane_line, object.height, large_dots_only));
    if (printing->bands.bytesPerLine() != object.bytes_per_line) {
        KXLOG(LOG_LEVEL_ERROR, "Lines have %u bytes, the printer wants %zu", object.bytes_per_line, printing->bands.bytesPerLine());
        return -1;
    }
    if (OpenOutputDriverScratchFiles(object) != 0 || writeAll(makeCommands(printing->page, model.header), object.files.front().get()) != 0)
        return -1;
    object.private_data = printing.release();
    return 0;
}

int writeScanline(OutputDriverObject& object, const std::uint8_t* line)
{
    return static_cast<PRINTING*>(object.private_data)->bands.writeLine(line, object.files.front().get());
}

int close(OutputDriverObject& object)
{
    const PAGE& page = static_cast<PRINTING*>(object.private_data)->page;
    FILE* const file = object.files.front().get();
    if (writeAll(makeCommands(page, page.model.trailer), file) != 0)
        return -1;
    if (std::fflush(file) == 0 && !std::ferror(file))
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    return -1;
}

void cleanup(void* private_data) { delete static_cast<PRINTING*>(private_data); }

std::optional<USERGUI> getCustomData(const MODEL& model, int item_id)
{
    std::optional<USERGUI> options = KXOutputDriverGetCustomData(item_id);
    if (!options) {
        options = buildOptions(model.name, model.options_version, {});
        if (model.options_title)
            options->title = model.options_title;
        for (const DRIVEROPTION& option : model.options)
            if (!option.conditional) appendOption(*options, option.row);
    }
    refreshOptions(model, *options);
    return options;
}

int putCustomData(const MODEL& model, int item_id, USERGUI& options)
{
    refreshOptions(model, options);
    return KXOutputDriverPutCustomData(item_id, options);
}

int updateCustomData(const MODEL& model, USERGUI& options)
{
    refreshOptions(model, options);
    return 0;
}

int getResolution(const MODEL& model, PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeSettings(model, pagesetup.driver_options_key);
    const PRINTMODE* const mode = modeOf(model, settings, 0, 0);
    pagesetup.x_resolution = mode->x_dpi;
    pagesetup.y_resolution = mode->y_dpi;
    return 0;
}

int getHardwareMargins(const MODEL& model, MEDIASETUP& media)
{
    const auto margins = model.placement(decodeSettings(model, media.driver_options_key)).hardware_margins;
    media.hardware_margin_left = margins[0];
    media.hardware_margin_top = margins[1];
    media.hardware_margin_right = margins[2];
    media.hardware_margin_bottom = margins[3];
    return 0;
}

std::optional<PAPERPROFILE> getPaperProfile(const MODEL& model, const PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeSettings(model, pagesetup.driver_options_key);
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        const SETTINGS then = decodeSettings(model, made_with);
        for (const PROFILEOPTION& option : model.profile_options)
            if ((!option.when || option.when(settings)) && then[unsigned(option.setting)] != settings[unsigned(option.setting)])
                return option.objection;
        return nullptr;
    };
    std::optional<PAPERPROFILE> profile;
    const STOREDPROFILE stored = findStoredProfile(pagesetup, {.driver_file_name = model.file_name, .colourspaces = colourspaces, .objection = objection}, profile);
    if (stored != STOREDPROFILE::NONE)
        return profile;

    const PRINTMODE* const mode = modeOf(model, settings, pagesetup.x_resolution, pagesetup.y_resolution);
    if (!mode)
        return std::nullopt;
    profile.emplace();
    profile->driver_file_name = model.file_name;
    for (const INK& ink : model.inks) {
        if (!isUsedOn(pagesetup.colourspace, ink.use) || (ink.when && !ink.when(settings)))
            continue;
        PAPERPROFILEBAND band;
        band.bits = std::uint16_t(ink.planes * mode->bits);
        band.levels = std::uint16_t(ink.planes == 1 && mode->levels ? mode->levels : 1u << band.bits);
        band.band_type = ink.band;
        band.name = ink.name;
        band.maximum_coverage = mode->coverage;
        band.scale_factor = model.scale_factor;
        if (band.levels == 3)
            band.dot_values = {0, 1, 3};
        profile->bands.push_back(std::move(band));
    }
    RepairPaperProfileUsingPagesetup(*profile, pagesetup);
    return profile;
}

ColourSepsInfo* colourSepsInit(const MODEL& model, SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,
                               const std::vector<CMYKCOLOUR>& device_spots, std::optional<PAPERPROFILE>& profile)
{
    profile.reset();
    const SEPARATIONREQUEST request{.source = source, .pagesetup = pagesetup, .bits = bits, .sources = separated, .refusal = model.separation_refusal};
    if (checkSeparation(request) != 0)
        return nullptr;
    std::optional<PAPERPROFILE> printer = getPaperProfile(model, pagesetup);
    auto info = printer ? makeSeparation(request, *printer, device_spots) : nullptr;
    if (info)
        profile = std::move(printer);
    return info.release();
}

int refuseChart(const KXJOB& job)
{
    KXLOG(LOG_LEVEL_ERROR, "%s cannot be measured with the printer's own instrument", job.name.c_str());
    return -1;
}

} // namespace escp2
