// An ESC/P-R driver: what it says of itself, its options, a job of one side or of several, maintenance.

#include "plugins/drivers/escpr/common/driver.h"

#include "libs/libkx_epson/status.h"
#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/common/printers.h"
#include "plugins/drivers/escp2/common/maintenance.h"
#include "plugins/drivers/escpr/common/commands.h"
#include "plugins/drivers/escpr/common/rows.h"

#include "kxlib/output/driverobject.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>

namespace escpr {
namespace {

// The description, the choice of a paper profile and the check of each page all use this list, so
// they can't disagree.
constexpr SERVER_COLOURSPACE colourspaces[] = {CS_RGB, CS_GREY};
// The host is given these names in this order and later asks for a function by its index, so the
// order matters.
constexpr escp2::PRINTERFUNCTION functions[] = {{"Print Nozzle Check Pattern", escp2::PRINT_NOZZLE_CHECK},
                                                {"Head Clean", escp2::HEAD_CLEAN}};

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = "ESC P-R",
                          .version = "1.04",
                          .extension = ".epr",
                          .flags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_PAGE_API |
                                   OUTPUTDRIVER_PAPER_PROFILE | OUTPUTDRIVER_STATUS_MONITOR |
                                   OUTPUTDRIVER_HARDWARE_MARGINS | OUTPUTDRIVER_UNUSED_10000};
    info.colourspaces.assign(std::begin(colourspaces), std::end(colourspaces));
    for (const escp2::PRINTERFUNCTION& function : functions) info.printer_functions.push_back(function.name);
    info.models = {{model.name}};
    info.series_words = {"Epson", "WorkForce", "Pro", "WF"};
    info.paper_option = idOfAny(model.options, {MEDIA});
    return info;
}

int imagingModel() { return 3; }

// Options

SETTINGS decodeSettings(const USEROPTIONS& options)
{
    SETTINGS settings = decodeOptions(options, model.options);

    // A gamma below the range counts as none at all.
    const OPTIONROW& gamma = gammaOption.row;
    // A gamma that is absent is read as 0 and judged like any other value. The negated comparison
    // also replaces one that is not a number.
    if (!(optionFloat(options, gamma.id, 0) >= gamma.float_minimum)) settings.set(GAMMA, gamma.float_value);

    const auto own = [&](SETTING size) { return escp2::userMillimetres(settings.number(size), settings[UNITS]); };
    // The size is replaced by what standardSheet makes of it and the user's measures, so
    // chosenSheet has to be given settings that went through here. The units must be decoded
    // before, as own depends on them.
    settings.set(SHEET_SIZE,
                 escp2::standardSheet(model.sheet_sizes, settings[SHEET_SIZE], own(USER_WIDTH), own(USER_HEIGHT)));
    return settings;
}

USERGUI getOptions(int item_id)
{
    return storedOrDefaultOptions(item_id, std::string(model.name) + " options", model.options_version, model.options);
}

int putOptions(int item_id, USERGUI& options) { return KXOutputDriverPutCustomData(item_id, options); }

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    // The quality alone decides the resolution, for both directions. The job header fails later
    // unless it is one of the four that putGeometry lists.
    const unsigned dpi = model.qualities[std::size_t(decodeSettings(options)[QUALITY])].dpi;
    pagesetup.x_resolution = dpi;
    pagesetup.y_resolution = dpi;
    return 0;
}

int hardwareMargins(MEDIASETUP& media)
{
    const SETTINGS settings = decodeSettings(media.driver_options_key);
    const SHEETSIZE sheet = chosenSheet(settings);
    media.hardware_margin_left = MARGIN;
    media.hardware_margin_top = MARGIN;
    media.hardware_margin_right = MARGIN;
    media.hardware_margin_bottom = bottomMargin(settings);
    media.cut_sheet_width = MillimetresToInches(sheet.width);
    media.cut_sheet_height = MillimetresToInches(sheet.height);
    // This is the same condition by which beginSide treats a back as turned. The two must change
    // together, or the backs would lie in the wrong place.
    if (settings[BINDING_EDGE] == LONG_EDGE) media.flags |= MEDIA_TURNS_BACKS;
    return 0;
}

// The host gives the bands the bits of its contone lines.
std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const auto built_in = [&] {
        // One band for grey and three for colour, the same numbers of planes that isPrintable asks
        // for.
        if (!isUsedOn(pagesetup.colourspace, COLOUR_PAGES)) return profileOfInks(std::array{BAND_GREYSCALE}, 1);
        return profileOfInks(std::array{BAND_RED, BAND_RGB_GREEN, BAND_BLUE}, 1);
    };
    return choosePaperProfile(
        pagesetup, {.driver_file_name = model.file_name, .colourspaces = colourspaces, .built_in = built_in});
}

// A job

bool isPrintable(const OutputDriverObject& object)
{
    const unsigned planes = object.colourspace == CS_GREY ? 1 : 3;
    // One comparison checks both the number of planes and their depth: an RGB page needs 8, 8, 8
    // or 16, 16, 16, so a mixture fails, and so does a fourth plane.
    const auto all_have = [&](unsigned bits) { return object.bits_per_plane == std::vector(planes, bits); };
    if (!takesColourspace(object.colourspace, colourspaces)) return false;
    if (!all_have(8) && !all_have(16))
        KXLOG(LOG_LEVEL_ERROR, "The paper profile must have %u contone bands for this page", planes);
    else if (object.height > ROWWRITER::MOST_ROWS)
        KXLOG(LOG_LEVEL_ERROR, "A page of %u lines is too long for the printer", object.height);
    else return true;
    return false;
}

// Writes one print file. After open, each side takes beginSide, its lines and endSide, and endJob
// comes once at the end. Bytes gather in out_ and are passed on to the file after each line, so a
// long page needn't be held as a whole unless its rows are held back.
class JobWriter final : public JOBWRITER {
public:
    JobWriter(const OutputDriverObject& object, KIND kind)
        : settings_(decodeSettings(object.driver_options_key)), duplex_(kind == DUPLEX)
    {
    }

    int open(OutputDriverObject& object)
    {
        // The header is made before the scratch files are opened, so a page that is refused opens
        // none.
        const auto header = isPrintable(object) ? jobHeader(settings_, object, duplex_) : std::nullopt;
        if (!header || OpenOutputDriverScratchFiles(object) != 0) return -1;
        out_.bytes() += *header;
        sheet_ = sheetInPixels(settings_, object);
        return 0;
    }

    int beginSide(OutputDriverObject& object, SIDE side) override
    {
        // Checked again for each side, since open has seen only the object as it was at the start
        // of the job.
        if (!isPrintable(object)) return -1;
        SIDEFORMAT format{.width = object.width,
                          .height = object.height,
                          .planes = object.planes,
                          .bits = object.bits_per_plane.front(),
                          .turned = side == BACK && settings_[BINDING_EDGE] == LONG_EDGE,
                          .incoming_width = object.width};
        // With 4819 printable pixels, a page 4700 wide starts 119 from the left. A larger page is
        // cut to the printable size first, which also keeps the unsigned subtraction from
        // wrapping. incoming_width still tells how long the lines are that arrive.
        if (format.turned) {  // its upper left corner lies on that of the front, whatever the size of the page
            format.width = std::min(object.width, sheet_.printable_width);
            format.height = std::min(object.height, sheet_.printable_height);
            format.left = sheet_.printable_width - format.width;
            format.top = sheet_.printable_height - format.height;
        }
        rows_.emplace(format);
        out_.bytes() += startOfSide(settings_, object.colourspace == CS_GREY, duplex_);
        return 0;
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        return rows_.value().add(line, out_.bytes()) == 0 ? passOn(object) : -1;
    }

    int endSide(OutputDriverObject& object) override
    {
        if (rows_.value().flush(out_.bytes()) != 0) return -1;
        // Pieces that were held back go out from the last to the first, before the end of the
        // side. rows_ is reset only after this, because the loop and the error message in passOn
        // still read it.
        for (auto piece = rows_->held().rbegin(); piece != rows_->held().rend(); ++piece) {
            out_.bytes() += *piece;
            if (passOn(object) != 0) return -1;
        }
        out_.bytes() += endOfSide(duplex_);
        rows_.reset();
        return 0;
    }

    int endJob(OutputDriverObject& object) override
    {
        out_.bytes() += endOfJob();
        return out_.finish(object.files.front().get());
    }

    // Ends the side in work and then the job, so a side must have been begun. If the side fails,
    // the end of the job isn't written.
    int close(OutputDriverObject& object) override { return endSide(object) == 0 ? endJob(object) : -1; }

private:
    int passOn(OutputDriverObject& object)
    {
        if (out_.passOn(object.files.front().get()) == 0) return 0;
        KXLOG(LOG_LEVEL_ERROR, "Error writing scanline %d, Disk full ?", int(rows_->lines()) - 1);
        return -1;
    }

    const SETTINGS settings_;
    const bool duplex_;
    SHEETPIXELS sheet_;
    std::optional<ROWWRITER> rows_;  // of the side in work
    WRITEBEHIND out_;
};

std::unique_ptr<JOBWRITER> beginJob(OutputDriverObject& object)
{
    // The caller begins the sides of this job itself. DUPLEX marks every side as one with pages to
    // follow, even if just one comes.
    auto writer = std::make_unique<JobWriter>(object, JOBWRITER::DUPLEX);
    return writer->open(object) == 0 ? std::move(writer) : nullptr;
}

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    auto writer = std::make_unique<JobWriter>(object, JOBWRITER::ONE_PAGE);
    // The page calls know no sides, so the front is begun here and ended by close. A failure of
    // either step destroys the writer and gives null.
    return writer->open(object) == 0 && writer->beginSide(object, JOBWRITER::FRONT) == 0 ? std::move(writer) : nullptr;
}

// Maintenance and status

int printerFunction(int, const std::string& path, unsigned index)
{
    // An index without a row gives null and ends in -1. Head cleaning is left to the shared ESC/P2
    // code, while the nozzle check is a print file made here.
    const escp2::PRINTERFUNCTION* const row = findPrinterFunction<escp2::PRINTERFUNCTION>(functions, index);
    if (!row) return -1;
    if (row->function == escp2::HEAD_CLEAN) return escp2::writePrinterFunction(functions, 0, path, index);
    const std::optional<std::string> pattern = nozzleCheckPattern();
    return pattern ? writeMaintenanceFile(path, *pattern, "Cannot create printer function file") : -1;
}

std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    return epson::epsonStatusMonitorCreate(printer_id, callback, epson::status_of::wf_r8590);
}

}  // namespace
}  // namespace escpr

// The functions above have internal linkage, so their exports have to stand in this file. Several
// flags in describe announce calls that are exported here, and the two should be kept in step.
EXPORT_DRIVER(escpr)
EXPORT_RESOLUTION(escpr)
EXPORT_HARDWARE_MARGINS(escpr)
EXPORT_PAPER_PROFILE(escpr)
EXPORT_JOB_AND_PAGE_CALLS(escpr)
EXPORT_PRINTER_FUNCTIONS(escpr)
EXPORT_STATUS_MONITOR(escpr)
