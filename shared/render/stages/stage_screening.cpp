/*
 * Turns the tone planes of a page into what one screening object per colour channel makes of them,
 * dots or contone. screeningInit has makeScreens build the objects from the paper profile, its
 * separation table and the page setup; an empty list from there means failure and a null stage.
 * SCREENS keeps the objects with the output plane at which each begins. Objects that all call
 * themselves pure go into Screening, which keeps nothing between lines; a single one that doesn't
 * sends the whole set to OrderedScreening.
 */
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/on_paper.h"
#include "kxlib/raster/screening.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/parallel.h"
#include "shared/render/screening/halftone.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"
#include "shared/render/screening/threshold_matrix.h"

#include <algorithm>

namespace {

using PLATES = std::vector<std::unique_ptr<SCREENINGOBJECT>>;

struct SCREENS {
    SCREENS(PLATES of, bool inverted) : plates(std::move(of)), inverts(inverted)
    {
        // The loop reads the member, as the parameter is empty after the move. Plates with 1, 2
        // and 1 output planes make first 0, 1, 3, 4: the last plate writes from plane 3 on, and
        // back() is the total of 4.
        for (const auto& plate : plates) first.push_back(first.back() + plate->outputPlanes());
    }

    PLATES plates;
    std::vector<unsigned> first{0};  // plane of each plate, and behind them the number of all
    bool inverts;
};

// Screens whose lines don't depend on each other.
class Screening final : public PURESTAGE {
public:
    explicit Screening(SCREENS screens) : screens_(std::move(screens)) {}
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        SCRATCH scratch;
        const SCANLINEBUF tones = onPaper(input, scratch);
        for (unsigned i = 0; i < screens_.plates.size(); ++i)
            screens_.plates[i]->screen(tones.plane(i), output.plane(screens_.first[i]), line);
        if (screens_.inverts) scanlinebufNegative(output);
        return 0;
    }

private:
    const SCREENS screens_;
};

// Screens that carry something on from line to line; their plates go side by side.
class OrderedScreening final : public ORDEREDSTAGE {
public:
    explicit OrderedScreening(SCREENS screens) : screens_(std::move(screens)) { block_lines = 16; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override
    {
        return ReadBlock(input, output, line);
    }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned first) override
    {
        SCRATCH scratch;
        const SCANLINEBUF tones = onPaper(input, scratch);
        // Each plate belongs to one range and writes from its own first plane on, so what it
        // carries from line to line needs no lock. The loop has to be finished before the negative
        // below, which covers the whole output.
        KXParallelFor(screens_.plates.size(), 1, [&](std::size_t begin, std::size_t end) {
            for (std::size_t plate = begin; plate < end; ++plate)
                screens_.plates[plate]->screenBlock(tones.plane(static_cast<unsigned>(plate)), tones.bytes_per_line(),
                                                    output.plane(screens_.first[plate]), output.bytes_per_line(), first,
                                                    output.lines);
        });
        if (screens_.inverts) scanlinebufNegative(output);
        return 0;
    }

private:
    const SCREENS screens_;
};

bool takesDots(const PAGESETUP& pagesetup)
{
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByPagesetup(pagesetup);
    return info && info->flags & OUTPUTDRIVER_SCREENED;
}

// The band that prints a single separation: the first one that is chosen for screen printing.
std::size_t chosenBand(const PAPERPROFILE& profile, unsigned mask)
{
    // Bits past 31 don't exist in the mask, and shifting that far is undefined, hence the limit.
    // Mask 4 with four bands gives band 2; mask 0, or one whose bits lie beyond the bands, gives
    // band 0.
    for (std::size_t i = 0; i < profile.bands.size() && i < 32; ++i)
        if (mask >> i & 1) return i;
    return 0;
}

// The matrix sets fewer dots than a tone asks for, since ink spreads. A page of light is dark where they lie.
THRESHOLDMATRIX thresholdsOfLight(double angle)
{
    THRESHOLDMATRIX matrix = thresholdMatrix(angle);
    // Mirrors the thresholds: 1 becomes 255, 64 becomes 192 and 128 stays, while 0 wraps round to
    // 0 in the byte.
    for (std::uint8_t& cell : matrix.cells) cell = static_cast<std::uint8_t>(256 - cell);
    return matrix;
}

// Method, dots and angle of the plate that this band prints.
SCREENREQUEST screenOf(const RENDEROBJECT& page, const PAGESETUP& pagesetup, const PAPERPROFILEBAND& band,
                       unsigned separation_type)
{
    // The coarser direction sets the halftone: a page of 1440 by 720 asks for the settings at 720,
    // though the request carries both resolutions.
    const HALFTONE halftone =
        GetHalftoneSettingsForSeptype(pagesetup, separation_type, std::min(page.x_resolution, page.y_resolution));
    const int method = screeningMethod(pagesetup);
    return {.method = method == 12 ? 8 : method,
            .width = page.width,
            .bits = page.output.bits,
            .dot_shape = pagesetup.dot_shape == 7 ? 3 : pagesetup.dot_shape,
            .band = band,
            .x_resolution = page.x_resolution,
            .y_resolution = page.y_resolution,
            .ruling = halftone.ruling,
            .angle = halftone.angle,
            .matrix = isAdditiveColourspace(page.colourspace) ? thresholdsOfLight : thresholdMatrix};
}

PLATES failed(const char* message)
{
    KXLOG(LOG_LEVEL_ERROR, "%s", message);
    return {};
}

// A screen for each plate; empty after logging.
PLATES makeScreens(const RENDEROBJECT& page, PAGESETUP& pagesetup, bool contone)
{
    constexpr unsigned most = 24;
    if (page.colour_channels > most) {
        KXLOG(LOG_LEVEL_ERROR, "Can only handle a maximum of %u bands, encoutered %u bands", most,
              page.colour_channels);
        return {};
    }
    if (!page.colour_channels) return failed("Job contains no data, it has 0 plates");
    const std::optional<PAPERPROFILE> profile = paperProfileOf(page, pagesetup);
    if (!profile) return {};
    if (profile->bands.size() < page.colour_channels)
        return failed("Number of plates in paper profile is less than number of plates in pipeline");
    // No key means a default table, which counts as loaded; only a key that is set and yields
    // nothing fails.
    const auto table =
        profile->separation_table_key.isSet() ? KXGetDBFileUsingKey(profile->separation_table_key) : SEPARATIONTABLE();
    if (!table) return failed("Cannot load requested lut");

    // A film is one plate that may be printed with a band other than the first. It keeps the
    // ruling and angle of its own separation, while the band and its tone curve follow the screen
    // printing mask.
    const bool black_film = page.colourspace == CS_BLACK && pagesetup.options2 & OPTION2_SCREENPRINT;
    const bool film = black_film || (page.colourspace == CS_SEPARATIONS && page.colour_channels == 1);
    const unsigned film_type = black_film ? unsigned{SEP_BLACK} : page.separation_type;
    PLATES plates;
    for (unsigned i = 0; i < page.colour_channels; ++i) {
        const PAPERPROFILEBAND& band = profile->bands[film ? chosenBand(*profile, pagesetup.screenprint_mask) : i];
        SCREENREQUEST request = screenOf(page, pagesetup, band, film ? film_type : KXBandTypeToSepType(band.band_type));
        request.parameter = profile->screening_parameter;
        request.contone_output = contone;
        // The first curve for this band type wins; without one the request keeps the curve it was
        // made with.
        const auto curve = std::ranges::find(table->curves, band.band_type, &KXDOTGAINCURVE::band_type);
        if (curve != table->curves.end()) request.curve = *curve;
        plates.push_back(CreateScreeningObject(request));
        if (!plates.back()) return failed("Cannot initalise screening engine");
    }
    return plates;
}

}  // namespace

STAGE_INIT(screeningInit)
{
    const bool contone = !takesDots(pagesetup);
    PLATES plates = makeScreens(producer, pagesetup, contone);
    if (plates.empty()) return nullptr;
    // In screen printing the page arrives as one separation, so the setup has to say whether it
    // prints in light.
    const bool inverts = pagesetup.options2 & OPTION2_SCREENPRINT && isAdditiveColourspace(pagesetup.colourspace);
    // Asked before the move below, which leaves plates empty; the plane total is likewise read
    // before screens moves into its stage.
    const bool pure = std::all_of(plates.begin(), plates.end(), [](const auto& plate) { return plate->pure(); });
    SCREENS screens(std::move(plates), inverts);
    const unsigned planes = screens.first.back();
    std::unique_ptr<RENDEROBJECT> stage;
    if (pure) stage = std::make_unique<Screening>(std::move(screens));
    else stage = std::make_unique<OrderedScreening>(std::move(screens));
    CopyRenderPipelineParameters(*stage, producer);
    stage->channels = stage->output.channels = stage->colour_channels;
    stage->output.flags = 0;
    if (contone) return stage;
    // Dots are one bit deep, and a plate may fill several planes: four plates of two planes each
    // give output.channels 8, while stage->channels stays 4. Contone has returned above with the
    // producer's depth.
    stage->output.bits = 1;
    stage->output.fill = 0;
    stage->output.channels = planes;
    return stage;
}
