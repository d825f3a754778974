// An ESC/P2 driver: what it says of itself, its options, its inks, a page, maintenance.

#include "plugins/drivers/escp2/common/driver.h"

#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/common/sheet_size.h"
#include "plugins/drivers/escp2/common/bands.h"
#include "plugins/drivers/escp2/common/page.h"

#include "libs/libkx_epson/status.h"

#include "kxlib/output/driverobject.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <memory>

namespace escp2 {
namespace {

// The x and y resolutions are pushed together, so entries at the same place belong to one mode:
// 1440 x 720 adds 1440 to one list and 720 to the other. A model whose modes are an option has an
// empty model.modes and announces at most announced_dpi.
OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = "ESC P2",
                          .version = model.version,
                          .extension = ".ep2",
                          .flags = model.flags};
    info.colourspaces.assign(model.colourspaces.begin(), model.colourspaces.end());
    if (model.announced_dpi) {
        info.x_resolutions.push_back(model.announced_dpi);
        info.y_resolutions.push_back(model.announced_dpi);
    }
    for (const PRINTMODE& mode : model.modes) {
        info.x_resolutions.push_back(mode.x_dpi);
        info.y_resolutions.push_back(mode.y_dpi);
    }
    // The names keep the order of the table, because printerFunction() gets an index and looks it
    // up in the same model.functions.
    for (const PRINTERFUNCTION& function : model.functions) info.printer_functions.push_back(function.name);
    info.models = printersNamed(model.printers_series, model.printers);
    info.series_words.assign(std::begin(series_words), std::end(series_words));
    info.model_option = idOfAny(model.options, {PRINTER_MODEL});
    info.paper_option = idOfAny(model.options, {MEDIA, PAPER_TYPE});
    info.ink_option = idOfAny(model.options, {INK_SET, SPECIAL_INK});
    return info;
}

int imagingModel() { return 3; }

// Options

std::string modeName(const PRINTMODE& mode)
{
    // A model's own function replaces the whole name. Otherwise format gets two unsigned values, x
    // before y, and missing parts are left out: 1440 x 720 with the quality "Fine" and no detail
    // gives "1440x720dpi - Fine".
    if (model.mode_option.name) return model.mode_option.name(mode);
    char resolution[40];
    std::snprintf(resolution, sizeof resolution, model.mode_option.format, mode.x_dpi, mode.y_dpi);
    std::string name = resolution;
    for (const char* const part : {mode.quality, mode.detail})
        if (part) name.append(" - ").append(part);
    return name;
}

// Fills in what depends on other options: the print modes follow the media.
int refresh(USERGUI& options, SERVER_COLOURSPACE colourspace)
{
    // Fixed modes leave no list to refill. This also returns before model.refresh, which therefore
    // runs only for models whose print mode is an option.
    if (!model.modes.empty()) return 0;
    const SETTINGS settings = decodeSettings(&options, colourspace);
    int position = int(options.gadgets.size());
    OPTIONEDITOR editor(options, position);
    const OPTIONROW& row = findOption(model.options, PRINT_MODE).row;
    const unsigned anchor = model.mode_option.anchor;
    // With needs_anchor, a missing anchor option makes the whole refresh fail. Without it the
    // failure is only logged and the modes are still placed.
    if (model.mode_option.needs_anchor) {
        if (!goBehind(editor, anchor)) return -1;
    } else if (anchor && !editor.after(anchor)) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for print modes");
    }
    std::vector<std::string> names;
    // The names must stay in the order of offeredModes(), since row.value, the default, is a place
    // in that list; usable() checks that each mode table is long enough for it.
    for (const PRINTMODE& mode : offeredModes(settings)) names.push_back(modeName(mode));
    refillChoices(anchor ? editor.place(row) : editor.keep(row), std::move(names), row.value);
    // The settings were decoded before the choices were refilled, so the model's own refresh sees
    // the options as they came in.
    return model.refresh ? model.refresh(editor, settings) : 0;
}

// The options of a printer whose print modes depend on the colour space belong to a media set-up, which tells it.
std::optional<SERVER_COLOURSPACE> colourspaceOf(int item_id)
{
    // A condition without a setting never equals NCOLOUR_PAGE, so a catch-all table at the end
    // doesn't count here.
    const bool matters = std::ranges::any_of(model.mode_tables, [](const MODETABLE& table) {
        return table.first.setting == NCOLOUR_PAGE || table.second.setting == NCOLOUR_PAGE;
    });
    // The media is asked only if a table needs the answer; otherwise CMYK stands in for any colour
    // space. An empty result makes getOptions() and putOptions() fail.
    return matters ? colourspaceOfMedia(item_id, CS_CMYK) : CS_CMYK;
}

// Stored options may hold a list of print modes that no longer fits the media, so they are
// refreshed before anyone sees them. If that fails there are no options at all rather than
// outdated ones.
std::optional<USERGUI> getOptions(int item_id)
{
    const std::optional<SERVER_COLOURSPACE> colourspace = colourspaceOf(item_id);
    const std::string title = model.options_title ? model.options_title : std::string(model.name) + " options";
    USERGUI options = storedOrDefaultOptions(item_id, title, model.options_version, model.options);
    if (!colourspace || refresh(options, *colourspace) != 0) return std::nullopt;
    return options;
}

// Serves as a callback that gets nothing but the options, so the placement is worked out as for a
// CMYK page.
bool takesSheets(const USEROPTIONS& options) { return model.placement(decodeSettings(options, CS_CMYK)).sheet; }

// The sheet size is settled first, then the dependent options are refreshed, and only then does
// the model adjust them. An unknown colour space or a failed refresh returns -1 before the options
// are stored.
int putOptions(int item_id, USERGUI& options)
{
    const std::optional<SERVER_COLOURSPACE> colourspace = colourspaceOf(item_id);
    chooseSheetSize(item_id, options, optionId(model.options, SHEET_SIZE), takesSheets);
    if (!colourspace || refresh(options, *colourspace) != 0) return -1;
    // Decodes again, because the refresh may have changed the options since.
    if (model.before_storing) model.before_storing(options, decodeSettings(&options, *colourspace));
    return KXOutputDriverPutCustomData(item_id, options);
}

// The margins come from the model's placement and may be negative: a borderless roll with a margin
// of 0.1 gets -0.1 on the left and right. On sheets the bottom may grow: with 0.5 inch for both
// bottom values and an untold foot of 25.4 mm it becomes max(0.5, 0.5 + 1) = 1.5 inches.
int hardwareMargins(MEDIASETUP& media)
{
    const SETTINGS settings = decodeSettings(media.driver_options_key, media.colourspace);
    const PLACEMENT placement = model.placement(settings);
    const auto [left, top, right, bottom] = placement.hardware_margins;
    media.hardware_margin_left = left;
    media.hardware_margin_top = top;
    media.hardware_margin_right = right;
    media.hardware_margin_bottom = bottom;
    const SHEETSIZE sheet = placement.sheet ? chosenSheet(settings) : SHEETSIZE{};
    media.cut_sheet_width = MillimetresToInches(sheet.width);
    media.cut_sheet_height = MillimetresToInches(sheet.height);
    // The printer leaves out what lies beyond the bottom margin of the sheet that it is told.
    if (sheet.height > 0)
        media.hardware_margin_bottom = std::max(bottom, placement.bottom + MillimetresToInches(untoldFoot(sheet)));
    return 0;
}

// Inks

unsigned bitsOf(const INK& ink, const PRINTMODE& mode) { return ink.large_dots_only ? 1 : mode.bits; }

// The dots of one ink after the other, lightest first, without those that aren't darker than the one before.
void listDots(PAPERPROFILEBAND& band, const INK& ink, unsigned bits)
{
    // The largest dot prints the full strength of its plane, smaller ones a proportional part:
    // with 2 bits the dots 1, 2 and 3 give 1/3, 2/3 and all of it.
    const unsigned largest = (1u << bits) - 1;
    // Both lists start with the blank pixel. They must stay equally long, and the comparison below
    // needs a last tone to begin with.
    band.tone_values = {0};
    band.dot_values = {0};
    for (unsigned plane = 0; plane < ink.planes; ++plane)
        for (unsigned dot = 1; dot <= largest; ++dot) {
            const double tone = ink.strengths[plane] * dot / largest;
            // Keeps the tones strictly rising. With 2 bits and strengths 0.4 and 1, the light ink
            // gives 0.13, 0.27 and 0.4; the small dark dot, 0.33, is dropped, and 0.67 and 1
            // follow.
            if (tone <= band.tone_values.back()) continue;
            band.tone_values.push_back(tone);
            // Each plane has its own bits in the value, the lightest the lowest. In the same
            // example the dots are 0, 1, 2, 3, then 2 << 2 = 8 and 3 << 2 = 12, which makes six
            // levels.
            band.dot_values.push_back(std::uint16_t(dot << plane * bits));
        }
    band.levels = std::uint16_t(band.tone_values.size());
}

// Makes one band for each ink that the colour space and the options call for, in the order of the
// model's rows. Without a mode for the page's resolution there is no profile.
std::optional<PAPERPROFILE> builtInProfile(const SETTINGS& settings, const PAGESETUP& pagesetup)
{
    const PRINTMODE* const mode = modeOf(settings, pagesetup.x_resolution, pagesetup.y_resolution);
    if (!mode) return std::nullopt;
    PAPERPROFILE profile;
    for (const INK& ink : model.inks) {
        if (!isUsedOn(pagesetup.colourspace, ink.use) || (ink.when && !ink.when(settings))) continue;
        PAPERPROFILEBAND& band = profile.bands.emplace_back();
        // planesOf() compares this product with the page's print mode and refuses a profile that
        // differs, so both must count bits in the same way.
        band.bits = std::uint16_t(ink.planes * bitsOf(ink, *mode));
        // For inks of several planes this is provisional: listDots() replaces it by the number of
        // tones that it kept.
        band.levels = std::uint16_t(ink.planes == 1 && mode->levels ? mode->levels : 1u << band.bits);
        band.band_type = ink.band;
        band.name = ink.name;
        // A special ink brings its own coverage, and the flags mark it so; the others share that
        // of the print mode.
        band.maximum_coverage = ink.special ? ink.coverage : mode->coverage;
        if (ink.special) band.flags = PAPERBAND_SPECIAL | PAPERBAND_OWN_COVERAGE;
        band.scale_factor = model.scale_factor;
        if (ink.planes > 1) listDots(band, ink, bitsOf(ink, *mode));
        else if (band.levels == 3) band.dot_values = {0, 1, 3};
    }
    return profile;
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeSettings(pagesetup.driver_options_key, pagesetup.colourspace);
    // Returns the text of the first option in the table that differs, or null if the profile fits.
    // It refers to the local settings, so it must not be used after paperProfile() has returned.
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        // Both sides are decoded for the colour space of this page, so that only the options can
        // make them differ.
        const SETTINGS then = decodeSettings(made_with, pagesetup.colourspace);
        for (const PROFILEOPTION& option : model.profile_options)
            if ((!option.when || option.when(settings)) && then[option.setting] != settings[option.setting])
                return option.objection;
        return nullptr;
    };
    return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                          .colourspaces = model.colourspaces,
                                          .advice = model.profile_advice,
                                          .complete_dots = model.complete_dots,
                                          .objection = objection,
                                          .built_in = [&] { return builtInProfile(settings, pagesetup); }});
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    const PAGESETUP& pagesetup = request.pagesetup;
    const SETTINGS settings = decodeSettings(pagesetup.driver_options_key, pagesetup.colourspace);
    request.sources = model.colourspaces;
    request.refusal = model.separation_refusal;
    // Each special ink gets a plate of its own, but the one setting PLATE_GENERATION decides how
    // all of them are made.
    for (const INK& ink : model.inks)
        if (ink.special) request.plates.push_back({ink.band, PLATEGENERATION(settings[PLATE_GENERATION])});
    return makeSeparation(request, profile);
}

// A page

class PageWriter final : public PAGEWRITER {
public:
    // The page refers to its print mode and medium instead of copying them, so both must outlive
    // the writer.
    PageWriter(const SETTINGS& settings, const PRINTMODE& mode, std::vector<BANDPLANE> planes,
               const OutputDriverObject& object)
        : page_(makePage(settings, mode, object)),
          bands_(model, mode, std::move(planes), object.bytes_per_plane_line, object.height)
    {
    }

    // Must succeed before writeLine() or close(), which use the first scratch file. The line
    // length is checked first, so a mismatch opens no files.
    int open(OutputDriverObject& object)
    {
        if (bands_.bytesPerLine() != object.bytes_per_line) {
            KXLOG(LOG_LEVEL_ERROR, "Lines have %u bytes, the printer wants %zu", object.bytes_per_line,
                  bands_.bytesPerLine());
            return -1;
        }
        // The header is handed over before there is a file; begin() takes only the commands, and
        // the file comes with the later calls.
        bands_.begin(makeCommands(page_, model.header));
        return OpenOutputDriverScratchFiles(object);
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        return bands_.writeLine(line, object.files.front().get());
    }

    int close(OutputDriverObject& object) override
    {
        return bands_.finish(makeCommands(page_, model.trailer), object.files.front().get());
    }

private:
    // Kept for the whole page, since the header and the trailer are both made from it.
    const PAGE page_;
    BANDWRITER bands_;
};

// The planes of a page, or none after logging.
std::vector<BANDPLANE> planesOf(const SETTINGS& settings, const PRINTMODE& mode, const OutputDriverObject& object)
{
    std::vector<BANDPLANE> planes;
    for (const PAPERPROFILEBAND& band : object.paper_profile.bands) {
        const INK* const ink = inkOf(settings, band.band_type);
        if (!ink) {
            KXLOG(LOG_LEVEL_ERROR, "Unknown bandtype %d encountered", int(band.band_type));
            return {};
        }
        const unsigned bits = bitsOf(*ink, mode);
        // A profile made for another dot depth would be read wrongly: a one-plane band of 2 bits
        // doesn't fit a mode of 1 bit and is refused.
        if (band.bits != ink->planes * bits) {
            KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bits for bandtype %d, the print mode %u", band.bits,
                  int(band.band_type), ink->planes * bits);
            return {};
        }
        const std::uint8_t layer = model.layer ? model.layer(*ink, settings) : 0;
        // A band with a light and a dark ink becomes several planes, in the order in which
        // listDots() assigned the bits. The layer is merged into the id: 0x02 with layer 0x10
        // gives 0x12.
        for (unsigned i = 0; i < ink->planes; ++i) planes.push_back({std::uint8_t(ink->colour_ids[i] | layer), bits});
    }
    // Bands and planes are counted apart: eight bands, one of them with three planes, make ten
    // planes, which the usual limit of 11 allows.
    if (planes.empty() || object.paper_profile.bands.size() < object.planes || planes.size() > model.planes) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has %zu bands for %u planes; the printer takes %u",
              object.paper_profile.bands.size(), object.planes, model.planes);
        return {};
    }
    return planes;
}

// Checks everything that can rule the page out before a writer exists. A null result means that no
// page was begun.
std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (!takesColoursOrPlates(object.colourspace, model.colourspaces)) return nullptr;
    const SETTINGS settings = decodeSettings(object.driver_options_key, object.colourspace);
    const PRINTMODE* const mode = modeOf(settings, object.x_resolution, object.y_resolution);
    if (!mode) return nullptr;
    // Widened before multiplying, so that the product can't wrap. The bits of the mode are the
    // upper limit, as an ink with large dots only uses one.
    if (std::size_t(object.bytes_per_plane_line) * mode->bits > BANDWRITER::LONGEST_ROW) {
        KXLOG(LOG_LEVEL_ERROR, "A page of %u pixels is too wide for the printer", object.width);
        return nullptr;
    }
    const std::vector<BANDPLANE> planes = planesOf(settings, *mode, object);
    if (planes.empty()) return nullptr;

    auto writer = std::make_unique<PageWriter>(settings, *mode, planes, object);
    // If opening fails, the writer is destroyed here and the caller gets null.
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
    // The printer reports a medium by its code, so the name is found by MEDIUM::id and not by its
    // place in the table.
    const auto media_name = [](unsigned id) { return epson::mediaNameIn(model.media, &MEDIUM::id, id); };
    return epson::epsonStatusMonitorCreate(printer_id, callback, *model.status, {.media_name = media_name});
}

}  // namespace

// Prepares the options in the same order as putOptions(), but takes the colour space from the
// caller and stores nothing.
int updateOptions(int item_id, USERGUI& options, int colourspace)
{
    chooseSheetSize(item_id, options, optionId(model.options, SHEET_SIZE), takesSheets);
    return refresh(options, SERVER_COLOURSPACE(colourspace));
}

// The chosen print mode fixes the resolution, and beginPage() later finds a mode by the settings
// and this resolution.
int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    const PRINTMODE& mode = chosenMode(decodeSettings(options, pagesetup.colourspace));
    pagesetup.x_resolution = mode.x_dpi;
    pagesetup.y_resolution = mode.y_dpi;
    return 0;
}

std::vector<std::string> needs(const PAGESETUP&, const std::string&)
{
    std::vector<std::string> files;
    for (const char* const name : model.resources) files.push_back(resourcePath(name));
    return files;
}

int deliver(int, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    const epson::MEASURINGOPTIONS options{.label = optionId(model.options, INLINE_LABEL),
                                          .illumination = optionId(model.options, ILLUMINATION),
                                          .drying_time = optionId(model.options, MEASURING_DRYING_TIME),
                                          .skip_always = optionId(model.options, SKIP_ALWAYS),
                                          .skip_charts = optionId(model.options, SKIP_CHARTS)};
    // Charts get a label unless the options say otherwise.
    const epson::SPECTROPROOFER printer{.printer_name = model.measuring_name, .label_by_default = true};
    return epson::printAndMeasure(printer, options, LABELDRIVER{".ep2"}, job, destination, abort);
}

}  // namespace escp2

// The exports stand in this file because the functions in the unnamed namespace can't be reached
// from another one. Those for print modes and measuring are left to the plug-in, so their
// functions are declared in driver.h.
EXPORT_DRIVER(escp2)
EXPORT_NEEDS(escp2)
EXPORT_HARDWARE_MARGINS(escp2)
EXPORT_PAPER_PROFILE(escp2)
EXPORT_SEPARATION(escp2)
EXPORT_NOZZLE_CHECK(escp2)
EXPORT_PRINTER_FUNCTIONS(escp2)
EXPORT_STATUS_MONITOR(escp2)
