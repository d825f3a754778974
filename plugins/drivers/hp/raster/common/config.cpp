/*
 * Translates between the options stored for a media set-up and what the HP raster library needs to
 * open a printer and pick a print mode. A PRINTER_CONFIG decodes the options by the table
 * own_options, opens the library for the chosen model and writes the planes of a page as letters,
 * which printmode() hands to the library. updateOptions() fits the options to what the library
 * offers; getOptions() and putOptions() both go through it, so options are refitted before they
 * are shown or stored. The driver's model decides which options, inks and modes there are.
 */
#include "plugins/drivers/hp/raster/common/config.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "libs/hp_common/options.h"
#include "libs/libkx_hp/options.h"
#include "libs/libkx_hp/supplied_media.h"
#include "libs/libkx_hp/unilib.h"
#include "libs/libovserver/network.h"

namespace hpraster {
namespace {

// The library's options stand before matte black.
std::vector<DRIVEROPTION> makeOptions()
{
    static const std::vector<const char*> models = namesOf(model.models);
    std::vector<DRIVEROPTION> options;
    // With a single model there is nothing to choose, and modelOption() then returns -1.
    if (models.size() > 1) options.push_back(choice(1, "Printer model", models, model.default_model, PRINTER_MODEL));
    if (model.mode_selection)
        options.push_back(choice(2, "Printmode selection", texts<"Standard", "Advanced">, 0, ADVANCED_MODES));
    if (!model.inks.empty()) {
        options.push_back(box(2, texts<"Use Matte Black">, 0, MATTE_BLACK));
        options.back().row.label = "Use Matte Black";
    }
    return options;
}
const std::vector<DRIVEROPTION> own_options = makeOptions();

// The printer can list its papers, and hasn't yet.
bool awaitsPapers(const USERGUI& options, const std::string& address)
{
    const PRINTERMODEL& printer = PRINTER_CONFIG(&options, address).printerModel();
    // All three must hold: the driver can use UniLib, so can the chosen model, and the papers
    // found are not this printer's own.
    return model.unilib && printer.unilib && papersOf(printer.library_name, address).isOthers();
}

}  // namespace

// settings_ is decoded from the member options, because chosen has been moved from. So options has
// to be declared before settings_ in the class.
PRINTER_CONFIG::PRINTER_CONFIG(USEROPTIONS chosen, std::string printer_address)
    : options(std::move(chosen)), address_(std::move(printer_address)), settings_(decodeOptions(options, own_options))
{
}

std::optional<HPRasterlib> PRINTER_CONFIG::open(const char* failure) const
{
    // A copy, so that choosing the advanced modes doesn't change the driver's own.
    MODEUSE modes = model.modes;
    if (settings_[ADVANCED_MODES]) modes.type = HPRASTERLIB_PRINTMODETYPE::CONTONE;
    std::optional<HPRasterlib> printer = HPRasterlib::open(printerModel().library_name, modes, address_);
    if (!printer) KXLOG(LOG_LEVEL_ERROR, "%s", failure);
    return printer;
}

// The driver's own letter for an ink comes first. With matte black chosen, the black plane skips
// that table and gets the plain K.
char PRINTER_CONFIG::letterOf(BANDTYPE plane) const
{
    constexpr struct {
        BANDTYPE band;
        char letter;
    } colours[] = {{BAND_CYAN, 'C'}, {BAND_MAGENTA, 'M'},   {BAND_YELLOW, 'Y'}, {BAND_BLACK, 'K'},
                   {BAND_RED, 'R'},  {BAND_RGB_GREEN, 'G'}, {BAND_BLUE, 'B'}};
    constexpr char unknown = '?';

    const bool matte = plane == BAND_BLACK && settings_[MATTE_BLACK];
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

// A driver with inks uses those meant for the page. Without inks, black stays one plane and RGB
// stays RGB if the driver isn't screened; a screened RGB page becomes CMYK, thus four planes.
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
    // Without options the library isn't opened at all, and options can be dereferenced below.
    const std::optional<HPRasterlib> printer = options ? open() : std::nullopt;
    if (!printer) return std::nullopt;
    const USERGUI present = presentOptions(*printer, options);
    hp::warnOfGonePrintmode(*options, present, PAPER_TYPE, PRINT_MODE);
    return printer->getPrintmode(&present, channels(page));
}

int updateOptions(int media_id, USERGUI& options, int)
{
    const std::string address = addressOfPrinterForMedia(media_id, options);
    const PRINTER_CONFIG config(&options, address);
    const std::optional<HPRasterlib> printer = config.open("Failed to open HP Raster Library");
    if (!printer) return -1;
    const unsigned last = optionId(own_options, MATTE_BLACK);
    // The library's options start where matte black would stand: with model, mode selection and
    // matte black in the table that is 3 - 1 = 2. Matte black then moves to wherever
    // updateUSERGUI() leaves position.
    int position = int(own_options.size()) - (last ? 1 : 0);
    updateUSERGUI(*printer, options, position);
    // Marks the papers as provisional only if UniLib is installed; putOptions() marks them even
    // without it.
    noteWhosePapers(KXUserGuiFindGadget(PAPER_TYPE, &options), hpHasUniLib() && awaitsPapers(options, address));
    if (USERGUIGADGET* const matte_black = KXUserGuiFindGadget(last, &options))
        matte_black->position = unsigned(position);
    return 0;
}

int modelOption()
{
    const DRIVEROPTION* const option = optionOf(own_options, PRINTER_MODEL);
    return option ? int(option->row.id) : -1;
}

std::optional<USERGUI> getOptions(int item_id)
{
    USERGUI options =
        storedOrDefaultOptions(item_id, std::string(model.name) + " options", model.options_version, own_options);
    return updateOptions(item_id, options, 0) == 0 ? std::optional(options) : std::nullopt;
}

// Refits the options in place first, and stores nothing if the library can't be opened.
int putOptions(int item_id, USERGUI& options)
{
    if (updateOptions(item_id, options, 0) != 0) return -1;
    // The library that fetches the papers may come later. A paper that nobody has chosen then gives way to them.
    noteWhosePapers(KXUserGuiFindGadget(PAPER_TYPE, &options),
                    awaitsPapers(options, addressOfPrinterForMedia(item_id, options)));
    return KXOutputDriverPutCustomData(item_id, options);
}

}  // namespace hpraster
