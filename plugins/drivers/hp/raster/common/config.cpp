#include "plugins/drivers/hp/raster/common/config.h"

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/hp/raster/common/driver.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_hp/options.h"

namespace hpraster {
namespace {

// No driver has both of the last two.
enum OWNOPTION : unsigned { PRINTER_MODEL = 1, MODE_SELECTION = 2, MATTE_BLACK = 2 };
enum MODESELECTION : int { STANDARD_SELECTION, ADVANCED_SELECTION };

bool hasMatteBlack() { return !model.inks.empty(); }

// The options that stand before those of the library.
USERGUI leadingOptions()
{
    USERGUI options = buildOptions(model.name, model.options_version, {});
    if (model.models.size() > 1) {
        appendOption(options, {.id = PRINTER_MODEL, .label = "Printer model", .value = model.default_model});
        for (const PRINTERMODEL& row : model.models) options.gadgets.back().choices.push_back(row.name);
    }
    if (model.mode_selection)
        appendOption(options,
                     {.id = MODE_SELECTION, .label = "Printmode selection", .choices = texts<"Standard", "Advanced">});
    return options;
}

}  // namespace

PRINTER_CONFIG::PRINTER_CONFIG(KXKEYTO<TYPE_USERGUI> stored) : options_(KXGetDBFileUsingKey(stored)) {}

const PRINTERMODEL& PRINTER_CONFIG::printerModel() const
{
    const int row =
        optionChoice(options(), PRINTER_MODEL, int(model.models.size()), model.default_model, model.default_model);
    return model.models[std::size_t(row)];
}

std::optional<HPRasterlib> PRINTER_CONFIG::open(const char* failure) const
{
    MODEUSE modes = model.modes;
    if (model.mode_selection && optionValue(options(), MODE_SELECTION, STANDARD_SELECTION) == ADVANCED_SELECTION)
        modes.type = HPRASTERLIB_PRINTMODETYPE::CONTONE;
    std::optional<HPRasterlib> printer = HPRasterlib::open(printerModel().library_name, modes);
    if (!printer) KXLOG(LOG_LEVEL_ERROR, "%s", failure);
    return printer;
}

char PRINTER_CONFIG::letterOf(BANDTYPE plane) const
{
    constexpr struct {
        BANDTYPE band;
        char letter;
    } colours[] = {{BAND_CYAN, 'C'}, {BAND_MAGENTA, 'M'},   {BAND_YELLOW, 'Y'}, {BAND_BLACK, 'K'},
                   {BAND_RED, 'R'},  {BAND_RGB_GREEN, 'G'}, {BAND_BLUE, 'B'}};
    constexpr char unknown = '?';

    const bool matte = plane == BAND_BLACK && hasMatteBlack() && optionValue(options(), MATTE_BLACK, 0);
    const auto ink = std::ranges::find(model.inks, plane, &INK::band);
    if (ink != model.inks.end() && !matte) return ink->letter;
    const auto colour = std::ranges::find(colours, plane, [](const auto& row) { return row.band; });
    return colour == std::end(colours) ? unknown : colour->letter;
}

std::string PRINTER_CONFIG::channels(const std::vector<PAPERPROFILEBAND>& planes) const
{
    std::string letters;
    for (const PAPERPROFILEBAND& plane : planes) letters += letterOf(plane.band_type);
    return letters;
}

std::string PRINTER_CONFIG::channels(SERVER_COLOURSPACE page) const
{
    std::string letters;
    for (const BANDTYPE plane : planesOf(page)) letters += letterOf(plane);
    return letters;
}

std::vector<BANDTYPE> planesOf(SERVER_COLOURSPACE page)
{
    std::vector<BANDTYPE> planes;
    for (const INK& ink : model.inks)
        if (isUsedOn(page, ink.use)) planes.push_back(ink.band);
    if (!model.inks.empty()) return planes;
    const bool prints_light = page == CS_RGB && !(model.flags & OUTPUTDRIVER_SCREENED);
    const SERVER_COLOURSPACE colours = page == CS_BLACK || prints_light ? page : CS_CMYK;
    for (unsigned channel = 0; channel < NumberofBandsFromColourSpace(colours); ++channel)
        planes.push_back(bandTypeFromColourspaceAndChannel(colours, channel));
    return planes;
}

std::optional<PRINTMODE> PRINTER_CONFIG::printmode(SERVER_COLOURSPACE page) const
{
    const std::optional<HPRasterlib> printer = open();
    return printer ? printer->getPrintmode(options(), channels(page)) : std::nullopt;
}

int updateOptions(int, USERGUI& options, int)
{
    const std::optional<HPRasterlib> printer = PRINTER_CONFIG(options).open("Failed to open HP Raster Library");
    if (!printer) return -1;
    int position = int(leadingOptions().gadgets.size());
    updateUSERGUI(*printer, options, position);
    if (USERGUIGADGET* const last = KXUserGuiFindGadget(MATTE_BLACK, &options); last && hasMatteBlack())
        last->position = unsigned(position);
    return 0;
}

std::optional<USERGUI> getOptions(int item_id)
{
    std::optional<USERGUI> options = KXOutputDriverGetCustomData(item_id);
    if (!options) {
        options = leadingOptions();
        if (hasMatteBlack())
            appendOption(*options, {.kind = UG_MULTINONEX,
                                    .id = MATTE_BLACK,
                                    .label = "Use Matte Black",
                                    .choices = texts<"Use Matte Black">});
    }
    return updateOptions(item_id, *options, 0) == 0 ? options : std::nullopt;
}

int putOptions(int item_id, USERGUI& options)
{
    return updateOptions(item_id, options, 0) == 0 ? KXOutputDriverPutCustomData(item_id, options) : -1;
}

}  // namespace hpraster
