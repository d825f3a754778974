/*
 * Decides which planes of a page go to the printer, and makes them line by line. `make` gives the
 * plates their colours from the set-up, settles the colour space, and sorts each plate: copied
 * through a dot-gain table, painted into CMYK, or printed with a second set of inks. `convert`
 * then treats each line in a fixed order: copies, second set, painted spots, inversion. `from_`,
 * `curves_` and `tables_` run in parallel, one entry for each plane that comes out. `changes`
 * tells whether `convert` would do more than copy.
 */
#include "kxlib/draw/page_planes.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/lut.h"
#include "kxlib/colour/profile.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>
#include <numeric>

namespace {

// Stands for a plane that the page doesn't have; `convert` fills it with zeros.
constexpr unsigned NO_PLANE = ~0u;

// What is gone doesn't hold up the page, but the job tells of it.
template <unsigned Type> std::optional<ItemOf<Type>> readNamed(KXKEYTO<Type> key, const char* what)
{
    // A key that isn't set yields nothing in silence. Only one that is set but leads nowhere is
    // worth a warning.
    auto item = KXGetDBFileUsingKey(key);
    if (key.isSet() && !item)
        KXLOG(LOG_LEVEL_WARNING, "The set-up names a %s that is missing. The page is printed without it", what);
    return item;
}

std::optional<KXDOTGAINCURVE> readDotgain(KXKEYTO<TYPE_KXDOTGAINCURVE> key) { return readNamed(key, "dot-gain curve"); }

// They were measured, and must look so on the printer's paper, too. Proofs show the press's, and the general profile
// doesn't know the printer's. Nodes have copies under other names, so bytes tell which one it is.
template <unsigned Type> std::optional<ItemOf<Type>> readColours(KXKEYTO<Type> key, const PAGESETUP& pagesetup)
{
    auto colours = readNamed(key, "colour list");
    if (!colours || pagesetup.output_profile.empty() || pagesetup.intent == INTENT_ABSOLUTE_COLORIMETRIC)
        return colours;
    const auto general = openProfile(iccPath("cmyk.icc")), own = openProfile(iccPath(pagesetup.output_profile));
    // If either profile can't be opened, the colours stay as they are listed.
    if (general && own && own->digest != general->digest) coloursToRelative(*colours, pagesetup.output_profile);
    return colours;
}

KXKEYTO<TYPE_KXDOTGAINCURVE> dotgainOf(const PAGESETUP& pagesetup, BANDTYPE ink)
{
    switch (ink) {
    case BAND_CYAN: return pagesetup.dotgain_cyan_key;
    case BAND_MAGENTA: return pagesetup.dotgain_magenta_key;
    case BAND_YELLOW: return pagesetup.dotgain_yellow_key;
    case BAND_BLACK: return pagesetup.dotgain_black_key;
    default: return pagesetup.dotgain_spot_key;
    }
}

// Inks beyond CMYK mean something to the document's own profile alone.
bool hasInksOfItsOwn(const RIPJOBPAGE& page, std::size_t plates)
{
    if (!page.icc_profile) return false;
    const unsigned inks = numActualsChannelsFromIccColourspace(ICCColourspaceMembased(*page.icc_profile));
    // Further plates may lie beside the profile's inks: one for six inks fits a page of six or
    // eight plates, but not one of five.
    return inks > 4 && inks <= plates;
}

// Where the plate lies over what is there, both are seen. `covered` goes with tints that begin with the press's paper:
// these leave it out where something lies on it already.
template <class Sample>
void paintOver(Sample* __restrict to, const Sample* __restrict plate, unsigned width, const std::vector<float>& tints,
               const std::uint8_t* covered)
{
    // The step is 1 for 8 bits and 257 for 16, so that dividing by it leads to one of the 256
    // tints.
    constexpr unsigned full = Sample(-1), step = full / 255;
    // With `covered`, the tint of an empty plate is the paper alone, and that isn't painted where
    // the plate has nothing. Without it, a first tint above zero is painted everywhere.
    const bool begins_empty = covered || tints[0] == 0;
    for (unsigned x = 0; x < width; ++x) {
        if (begins_empty && !plate[x]) continue;
        // 16-bit samples fall between two tints: 1000 is tint 3 and 229/257 of the way to tint 4.
        // Full is tint 255 with nothing beyond, so the entry after the last is never read.
        const unsigned below = plate[x] / step, beyond = plate[x] % step;
        float tint = tints[below];
        if (beyond) tint += (tints[below + 1] - tint) * float(beyond) / step;
        // Takes the paper out so that laying the rest over it gives the tint again: with paper at
        // 10, a tint of 100 becomes 93.7, and 10 + 93.7 * (1 - 10/255) is 100.
        if (covered && covered[x]) tint = std::max(0.f, (tint - tints[0]) / (1 - tints[0] / 255));
        // Only the part still free takes ink, so the sum can't pass full: a tint of 100 over 128
        // gives 178.
        to[x] = Sample(float(to[x]) + tint * step * (1 - float(to[x]) / full) + 0.5f);
    }
}

// What is light becomes dark, which black ink prints as far as it can.
template <class Sample> void invertInks(const SCANLINEBUF& line)
{
    constexpr unsigned full = Sample(-1);
    const std::array<Sample*, 4> inks{
        reinterpret_cast<Sample*>(line.plane(0)), reinterpret_cast<Sample*>(line.plane(1)),
        reinterpret_cast<Sample*>(line.plane(2)), reinterpret_cast<Sample*>(line.plane(3))};
    for (unsigned x = 0; x < line.width; ++x) {
        std::array<unsigned, 3> light;
        // Ink and black together may exceed full, hence the limit before subtracting. Inks 100,
        // 50, 0 with black 20 leave light of 135, 185 and 235, which turns into 0, 50, 100 with
        // black 135. Empty paper becomes solid black.
        for (unsigned i = 0; i < 3; ++i) light[i] = full - std::min<unsigned>(full, inks[i][x] + inks[3][x]);
        const unsigned black = std::ranges::min(light);
        for (unsigned i = 0; i < 3; ++i) inks[i][x] = Sample(light[i] - black);
        inks[3][x] = Sample(black);
    }
}

// What its dot gain makes of the tints of a colour.
std::vector<std::uint8_t> coverageOf(const CMYKCOLOUR& colour)
{
    std::vector<std::uint8_t> coverage(256);
    // Sends the ramp from 0 to 255 through the curve, so that entry t is what tint t prints as. A
    // missing curve is replaced by a default one.
    std::iota(coverage.begin(), coverage.end(), std::uint8_t{});
    KXDOTGAINCURVE curve = readDotgain(colour.dotgain_key).value_or(KXDOTGAINCURVE{});
    applyLUT(coverage.data(), coverage.data(), 256, curveTable(curve, 8), 8);
    return coverage;
}

// Whether the process colours are converted for the printer, and show the press's paper then.
bool showsPressPaper(const PAGESETUP& pagesetup, const PAGECOLOURS& page)
{
    // Between these and the press's inks only colour management converts.
    constexpr SERVER_COLOURSPACE alike[] = {CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_CMYKRGB};
    // Three things lead to conversion: colour management is on, the page brings a profile, or the
    // printer's space isn't close to CMYK. The paper shows only if the intent is absolute as well.
    const bool converted = pagesetup.options2 & OPTION2_COLOUR_MANAGEMENT || page.icc_profile ||
                           std::ranges::count(alike, pagesetup.colourspace) == 0;
    return converted && pagesetup.intent == INTENT_ABSOLUTE_COLORIMETRIC;
}

// How much of each ink the printer needs for the tints of a colour in L*a*b*. None: its profile is for other inks.
std::vector<std::vector<float>> tintsThroughProfile(const CMYKCOLOUR& colour, const PAGESETUP& pagesetup,
                                                    const std::optional<cmsCIELab>& paper, std::size_t inks)
{
    const auto profile = openProfile(iccPath(pagesetup.output_profile));
    // The answers are laid out one plane an ink, so the profile must have exactly `inks` channels.
    // With an empty result the caller leaves the spot to be painted into CMYK.
    if (!profile || numActualsChannelsFromIccColourspace(profile->colourspace) != inks) return {};
    const auto printer = EXACTTRANSFORM::make(
        {.source = cmsSigLabData, .destination = profile->colourspace, .intent = toIccIntent(int(pagesetup.intent))},
        labProfile(), profile);
    if (!printer) return {};
    // Without a press's paper, tints begin at perfect white.
    const auto [L, a, b] = paper.value_or(cmsCIELab{100, 0, 0});
    constexpr unsigned tints = 256;
    const std::vector<std::uint8_t> coverage = coverageOf(colour);
    std::vector<std::uint16_t> lab(3 * tints), answers(inks * tints);
    for (unsigned tint = 0; tint < tints; ++tint) {
        // Each tint lies on the straight line from paper to full colour, by its coverage after dot
        // gain. For an L of 50 on white, a coverage of 51 is a part of 0.2 and gives an L of 90.
        // Codes run from 0 to 1, with a and b shifted by 128, so that a neutral a is stored as
        // 32896.
        const double part = coverage[tint] / 255.;
        const double codes[] = {L / 100 - part * (L / 100 - colour.L / 100), (a + part * (colour.a - a) + 128) / 255,
                                (b + part * (colour.b - b) + 128) / 255};
        for (unsigned i = 0; i < 3; ++i)
            lab[i * tints + tint] = std::uint16_t(std::lround(std::clamp(codes[i], 0., 1.) * 65535));
    }
    if (printer->convert(lab.data(), answers.data(), tints) != 0) return {};
    std::vector<std::vector<float>> all(inks, std::vector<float>(tints));
    // Dividing by 257 brings 16-bit answers to the scale from 0 to 255 that `paintOver` expects.
    // Where no paper is shown, a coverage of zero stays without ink, whatever the profile answers
    // for white.
    for (std::size_t ink = 0; ink < inks; ++ink)
        for (unsigned tint = 0; tint < tints; ++tint)
            if (coverage[tint] || paper) all[ink][tint] = float(answers[ink * tints + tint]) / 257;
    return all;
}

}  // namespace

// The planes that the printer's own inks get beside those of CMYK, where it takes such.
PAGEPLANES::SECONDSET PAGEPLANES::secondSetFor(const PAGESETUP& pagesetup, const PAPERPROFILE* inks)
{
    SERVER_COLOURSPACE channels = pagesetup.colourspace;
    SECONDSET set;
    // The set's size matters beyond its planes: listed colours with values for the printer's inks,
    // and the output profile, are both held against it. A six-colour printer counts as CMYK here
    // and gets four further planes.
    switch (channels) {
    case CS_CMYK:
    case CS_SIX_COLOUR:
        set.both = CS_CMYK_AND_CMYK;
        channels = CS_CMYK;
        break;
    case CS_HEXACHROME: set.both = CS_CMYK_AND_HEXACHROME; break;
    case CS_CMYKRGB: set.both = CS_CMYK_AND_CMYKRGB; break;
    case CS_CMYKNCOLOUR:
    case CS_NCOLOUR:
        // The inks of such a printer are known from its paper profile alone; without one there is
        // no second set.
        if (!inks) return {};
        set = {CS_CMYK_AND_NCOLOUR, PaperprofileToColourList(*inks)};
        std::erase_if(set.inks, [](const CMYKCOLOUR& ink) { return isCoating(ink.band_type); });
        return set;
    default: return {};
    }
    // A band that no colour is known for still gets an entry, so that positions keep matching the
    // channels.
    for (unsigned i = 0; i < NumberofBandsFromColourSpace(channels); ++i)
        set.inks.push_back(KXBandTypeToColour(bandTypeFromColourspaceAndChannel(channels, i)).value_or(CMYKCOLOUR{}));
    return set;
}

// The colours that the set-up gives to plates by their name; first those that replace a plate, name and all.
void PAGEPLANES::defineSpots(std::vector<PLATE>& plates, const PAGESETUP& pagesetup, std::size_t printer_inks)
{
    const bool has_spots =
        std::ranges::any_of(plates, [](const PLATE& plate) { return plate.colour.channel >= SEP_EXTRA; });
    const auto replacing = readColours(pagesetup.replace_colours_key, pagesetup);
    // Read only if there are spots, so that a page without them isn't warned of a missing list.
    // Replacing keeps a plate's channel, so the answer found before stays true.
    const auto known = has_spots ? readColours(pagesetup.special_colours_key, pagesetup) : std::nullopt;
    const auto take = [&](PLATE& plate, const std::optional<std::vector<KXCOMBOCOLOUR>>& colours,
                          std::string KXCOMBOCOLOUR::*name) {
        if (!colours) return;
        const auto colour = std::find_if(colours->begin(), colours->end(), [&](const KXCOMBOCOLOUR& each) {
            return isSameInkName(each.*name, plate.colour.name);
        });
        if (colour == colours->end()) return;
        // The list decides name and values, while the plate keeps its channel. Its dot gain
        // survives only if the list's colour has none.
        const CMYKCOLOUR before = std::exchange(plate.colour, KXCOMBOCOLOURToCMYKCOLOUR(*colour));
        plate.colour.channel = before.channel;
        if (!plate.colour.dotgain_key.isSet()) plate.colour.dotgain_key = before.dotgain_key;
        plate.is_listed = true;
        // The count must match the second set: seven values serve a printer with seven further
        // inks; with any other number they are dropped with a warning.
        plate.printer_inks = colour->flags & COLOUR_NCOLOUR && colour->ncolour.size() == printer_inks;
        if (plate.printer_inks || !(colour->flags & COLOUR_NCOLOUR)) return;
        KXLOG(LOG_LEVEL_WARNING,
              "The set-up gives the colour \"%s\" in %zu inks that this printer doesn't have. It is printed by its "
              "L*a*b* value",
              plate.colour.name.c_str(), colour->ncolour.size());
    };
    // Replacement goes first because it can change the name that the second list is searched for.
    // It may hit process colours too, while the second list is for spots only. If both match, the
    // second list's values remain.
    for (PLATE& plate : plates) {
        take(plate, replacing, &KXCOMBOCOLOUR::source_name);
        if (plate.colour.channel >= SEP_EXTRA) take(plate, known, &KXCOMBOCOLOUR::name);
    }
}

void PAGEPLANES::tellOfMissingInks(const std::vector<PLATE>& plates)
{
    for (const PLATE& plate : plates) {
        // Values in L*a*b*, RGB or the printer's inks count, and so do press inks that differ from
        // those of an empty colour.
        const bool has_values = plate.colour.flags & (COLOUR_LAB | COLOUR_RGB | COLOUR_NCOLOUR) ||
                                plate.colour.device != CMYKCOLOUR{}.device;
        if (plate.is_listed && !has_values)
            KXLOG(LOG_LEVEL_WARNING,
                  "No colour list of the set-up says how the colour \"%s\" is printed. Nothing is printed in its place",
                  plate.colour.name.c_str());
    }
}

// The order of steps matters: colours are found by name, dot gain is filled in, plates for the
// printer's own inks are set aside, and only then is the colour space read from what is left.
// `page` is described anew if it came as separations. Null means that spots had to be painted and
// no renderer could be made for them.
std::unique_ptr<PAGEPLANES> PAGEPLANES::make(RIPJOBPAGE& page, const SCANLINEBUF& line, const PAGESETUP& pagesetup,
                                             const PAPERPROFILE* inks, SPOTHANDLING handling)
{
    auto planes = std::make_unique<PAGEPLANES>();
    planes->format = planes->source_ = line;
    planes->press_profile_ = cmykProfileOf(pagesetup);
    // A negative is a painted page that is inverted at the very end, so from here on its spots are
    // handled like any others.
    const bool negative = planes->negative_ = handling == NEGATIVE_MADE;
    if (negative) handling = SPOTS_PAINTED;
    std::vector<CMYKCOLOUR> colours = KXPageToColourList(page);
    const unsigned count = scanlinebufColours(line);
    const bool light = line.colourspace == CS_RGB_SEPARATIONS;
    // Without a colour for each plane, or with fewer than 8 bits, plates can't be told apart or
    // painted; they then pass as planes of the line's space.
    const bool separations = (light || line.colourspace == CS_SEPARATIONS) && line.bits >= 8 && colours.size() == count;
    std::vector<PLATE> all, device;
    for (unsigned i = 0; i < count; ++i) all.push_back({i, i < colours.size() ? std::move(colours[i]) : CMYKCOLOUR{}});

    SECONDSET second;
    if (separations) {
        second = secondSetFor(pagesetup, inks);
        defineSpots(all, pagesetup, second.inks.size());
        // Emptied only now, since `defineSpots` compares ink counts with it and would otherwise
        // warn of colours that do fit the printer.
        if (negative) second = {};  // those inks couldn't be inverted
    }
    // A curve of the plate's own wins over the set-up's. In light separations only spots get one,
    // as the process plates there aren't ink.
    for (PLATE& plate : all)
        if (!plate.colour.dotgain_key.isSet() && (!light || plate.colour.channel >= SEP_EXTRA))
            plate.colour.dotgain_key = dotgainOf(pagesetup, plate.colour.band_type);
    if (separations) {
        // Must come before the colour space is worked out, which these plates have no say in.
        device = takeDeviceSpots(all, pagesetup);
        tellOfMissingInks(all);
    }

    const bool own_inks =
        separations && !light && handling != PLATES_KEPT && !negative && hasInksOfItsOwn(page, all.size());
    SERVER_COLOURSPACE& space = planes->format.colourspace;
    // Plates that form a whole space are treated as that space. A negative stays away from spaces
    // of more than four colours: it remains separations here, and is painted into CMYK and
    // inverted there.
    if (separations && !own_inks && handling != PLATES_KEPT)
        if (const SERVER_COLOURSPACE whole = spaceOf(all);
            whole != CS_SEPARATIONS && !(negative && NumberofBandsFromColourSpace(whole) > 4))
            space = whole;
    const bool paints = separations && !own_inks && handling == SPOTS_PAINTED && space == CS_SEPARATIONS;
    if (paints) space = CS_CMYK;
    // Held against the final space, so it has to wait until painting has turned separations into
    // CMYK.
    const bool honoured = pagesetup.options3 & OPTION3_EMBEDDED_ICC && page.icc_profile &&
                          ICCProfileCompatibleWithColourspaceMembased(*page.icc_profile, space);
    // Must be set before spots are handled, because `cmykProfile` and `showsPressPaper` read it
    // from `colours`.
    if (own_inks || honoured) planes->colours.icc_profile = page.icc_profile;
    if (paints) {
        // The second set takes the spots it can print out of the list, and the painter gets what
        // remains.
        std::vector<PLATE> spots = takeSpots(all);
        planes->addSecondSet(all, spots, std::move(second), pagesetup);
        if (!spots.empty() && !planes->paint(spots, pagesetup)) return nullptr;
    }

    // Whoever renders plates applies their dot gain; inks of a colour space get it here.
    const bool applies_dotgain = line.bits >= 8 && !isAdditiveColourspace(space) &&
                                 (separations ? handling == SPOTS_PAINTED && !own_inks : space != CS_SEPARATIONS);
    // The key is taken away as its curve is read, so that what comes later doesn't apply the same
    // dot gain again.
    for (PLATE& plate : all)
        planes->addPlane(plate.plane,
                         applies_dotgain ? readDotgain(std::exchange(plate.colour.dotgain_key, {})) : std::nullopt);
    // Planes come out as process colours, second set, the printer's own spots, then alpha.
    // `convert` and `describe` count on this order.
    for (const PLATE& spot : device) planes->addPlane(spot.plane, std::nullopt);
    if (scanlinebufHaveAlpha(line)) planes->addPlane(line.channels - 1, std::nullopt);
    planes->format.channels = unsigned(planes->from_.size());
    // Tables are made after the last plane was added, since `curves_` may move its entries as it
    // grows.
    for (KXDOTGAINCURVE& curve : planes->curves_) planes->tables_.push_back(curveTable(curve, line.bits));

    PAGECOLOURS& described = planes->colours;
    described.colourspace = space;
    if (!separations) {
        described.colours = KXPageToColourList(page);
        return planes;
    }
    for (PLATE& plate : all) described.colours.push_back(std::move(plate.colour));
    for (PLATE& spot : device) described.device_spots.push_back(std::move(spot.colour));
    describe(page, described, line.bits);
    return planes;
}

// Moves the plates for the printer's own inks out.
std::vector<PAGEPLANES::PLATE> PAGEPLANES::takeDeviceSpots(std::vector<PLATE>& plates, const PAGESETUP& pagesetup)
{
    std::vector<PLATE> others, device;
    for (PLATE& plate : plates) {
        // Asked with one colour at a time, so that an answer can be tied to its plate.
        std::vector<CMYKCOLOUR> one{plate.colour};
        const std::vector<CMYKCOLOUR> spot = extractDeviceSpotColours(one, pagesetup.device_spots);
        if (spot.empty()) others.push_back(std::move(plate));
        else device.push_back({plate.plane, spot.front()});
    }
    plates = std::move(others);
    return device;
}

void PAGEPLANES::addPlane(unsigned plane, std::optional<KXDOTGAINCURVE> curve)
{
    // Both lists grow together, even without a curve: `convert` uses one index for all.
    from_.push_back(plane);
    curves_.push_back(std::move(curve).value_or(KXDOTGAINCURVE{}));
}

const std::string& PAGEPLANES::cmykProfile()
{
    // The page's own CMYK profile is written out once, at the first call, and then used for every
    // other. Its path is empty if that failed, which callers have to check; without such a profile
    // it is the press's.
    if (!own_profile_ && colours.icc_profile && ICCColourspaceMembased(*colours.icc_profile) == ICC_CMYK)
        own_profile_ = std::make_unique<SCRATCHPROFILE>(*colours.icc_profile);
    return own_profile_ ? own_profile_->path : press_profile_;
}

bool PAGEPLANES::paint(const std::vector<PLATE>& spots, const PAGESETUP& pagesetup)
{
    // This call of `cmykProfile` may create `own_profile_`, which the next lines look at, so it
    // has to be first.
    PLATESREQUEST request{.output_profile = cmykProfile(), .bits = source_.bits, .paint_over = true};
    if (own_profile_ && own_profile_->path.empty()) return false;  // no room: another profile would change the colours
    if (own_profile_) request.cmyk_profile = press_profile_;
    if (showsPressPaper(pagesetup, colours)) request.intent = INTENT_ABSOLUTE_COLORIMETRIC;
    for (const PLATE& spot : spots) {
        // `convert` packs the plates in the order of `painted_`, which must stay that of the
        // request's colours and curves.
        painted_.push_back(spot.plane);
        CMYKCOLOUR& colour = request.colours.emplace_back(spot.colour);
        // What drew the page has converted its L*a*b* colours into these inks already.
        if (colour.flags & COLOUR_LAB && colour.device != CMYKCOLOUR{}.device) {
            // Flag and values go together, which leaves the renderer the press inks to work with.
            colour.flags &= ~COLOUR_LAB;
            colour.L = colour.a = colour.b = 0;
        }
        request.dotgain.push_back(readDotgain(spot.colour.dotgain_key).value_or(KXDOTGAINCURVE{}));
    }
    painter_ = KX_PlatesRendererInitCMYKCOLOUR(request);
    if (!painter_) KXLOG(LOG_LEVEL_ERROR, "Cannot create spot colour renderer");
    return painter_ != nullptr;
}

SERVER_COLOURSPACE PAGEPLANES::spaceOf(const std::vector<PLATE>& plates)
{
    RIPJOBPAGE page;
    for (const PLATE& plate : plates) page.colours.push_back(plate.colour);
    return fundamentalServerColourspace(page);
}

// Leaves cyan, magenta, yellow and black, of which some may be missing in the page.
std::vector<PAGEPLANES::PLATE> PAGEPLANES::takeSpots(std::vector<PLATE>& plates)
{
    std::vector<PLATE> process, spots;
    for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
        process.push_back({NO_PLANE, KXBandTypeToColour(ink).value_or(CMYKCOLOUR{})});
    for (PLATE& plate : plates) {
        // Relies on the four bands following each other from cyan on. A band before cyan wraps to
        // a huge number and fails the same test. Of two black plates the first becomes process
        // black, the second a spot; a colour that the page lacks keeps `NO_PLANE`.
        const unsigned ink = plate.colour.band_type - BAND_CYAN;
        if (ink < process.size() && process[ink].plane == NO_PLANE) process[ink] = std::move(plate);
        else spots.push_back(std::move(plate));
    }
    plates = std::move(process);
    return spots;
}

void PAGEPLANES::addSecondSet(std::vector<PLATE>& plates, std::vector<PLATE>& spots, SECONDSET set,
                              const PAGESETUP& pagesetup)
{
    if (set.inks.empty()) return;
    // The process colours pass the output profile beside a second set, and must do so without one.
    const bool managed = set.both == CS_CMYK_AND_NCOLOUR || pagesetup.options2 & OPTION2_COLOUR_MANAGEMENT;
    // True takes the spot out of the list, as `second_` now prints it. The others stay for the
    // painter.
    std::erase_if(spots, [&](const PLATE& spot) {
        const CMYKCOLOUR& colour = spot.colour;
        SECONDPAINT paint{.plane = spot.plane};
        // A colour that isn't listed comes in the press's inks where it is mixed with others, as in shadows, and a
        // device link reads no other inks. What such a colour gains by further inks is worth the difference.
        const bool exact = set.inks.size() > 4 || (spot.is_listed && pagesetup.devicelink_profile.empty());
        if (spot.printer_inks) {
            const float full = colour.flags & COLOUR_16BIT ? 65535 : 255;
            const std::vector<std::uint8_t> coverage = coverageOf(colour);
            for (std::size_t i = 0; i < set.inks.size(); ++i) {
                std::vector<float>& tints = paint.inks.emplace_back();
                // Coverage times the listed amount: a coverage of 128 with an ink at 51 of 255
                // gives 25.6.
                for (const std::uint8_t tint : coverage) tints.push_back(float(tint) * float(colour.ncolour[i]) / full);
            }
        } else if (exact && managed && colour.flags & COLOUR_LAB && !pagesetup.output_profile.empty()) {
            // The press's paper goes into the tints only where it is shown. `shows_paper` then
            // tells `convert` to find out what is covered already.
            const auto press = showsPressPaper(pagesetup, colours) ? openProfile(cmykProfile()) : nullptr;
            const auto paper = press ? paperOf(*press) : std::nullopt;
            paint.inks = tintsThroughProfile(colour, pagesetup, paper, set.inks.size());
            paint.shows_paper = paper.has_value();
        }
        if (paint.inks.empty()) return false;
        second_.push_back(std::move(paint));
        return true;
    });
    // If no spot uses the further inks, the page stays CMYK and gets no planes for them.
    if (second_.empty()) return;
    // These have no source: `convert` clears them and then paints the spots in.
    for (CMYKCOLOUR& ink : set.inks) plates.push_back({NO_PLANE, std::move(ink)});
    format.colourspace = set.both;
}

void PAGEPLANES::describe(RIPJOBPAGE& page, const PAGECOLOURS& colours, unsigned bits)
{
    page.colours = colours.colours;
    page.colours.insert(page.colours.end(), colours.device_spots.begin(), colours.device_spots.end());
    // Bits and plates are rebuilt to match the planes that `convert` writes, without alpha. A page
    // without files has no plates to correct.
    page.bits.assign(page.colours.size(), bits);
    if (page.files.empty()) return;
    page.files[0].plates.clear();
    for (const CMYKCOLOUR& colour : page.colours) page.files[0].plates.push_back({colour.channel, colour.channel});
}

bool PAGEPLANES::changes() const
{
    // A plane that is dropped, moved or added counts as a change, as do a dot-gain table, a
    // painted spot and the inversion. Otherwise lines can be used as they are.
    bool same = from_.size() == source_.channels && painted_.empty() && second_.empty() && !negative_;
    for (unsigned i = 0; same && i < from_.size(); ++i) same = from_[i] == i && !tables_[i];
    return !same;
}

// `to` needs the layout of `format` with the width and bits of `from`, and pixels of its own:
// spots are still read from `from` after `to` has been written.
int PAGEPLANES::convert(const SCANLINEBUF& from, SCANLINEBUF& to) const
{
    const std::size_t plane = from.bytes_per_plane_line();
    for (unsigned i = 0; i < from_.size(); ++i)
        if (from_[i] == NO_PLANE) std::memset(to.plane(i), 0, plane);
        else applyLUT(from.plane(from_[i]), to.plane(i), from.width, tables_[i], from.bits);
    SCRATCH scratch;
    for (const SECONDPAINT& paint : second_) {
        // Worked out anew for each spot and before its first ink, so that earlier spots count as
        // covering and its own inks don't.
        std::uint8_t* const covered = paint.shows_paper ? scratch.bytes(from.width) : nullptr;
        if (covered)
            KXCalculateAlphaChannel(to.pixels, covered, 4 + unsigned(paint.inks.size()), from.width, from.bits);
        // The second set begins at plane 4, behind cyan, magenta, yellow and black, which
        // `takeSpots` puts there even if the page lacks them.
        for (unsigned i = 0; i < paint.inks.size(); ++i)
            if (from.bits == 16)
                paintOver(reinterpret_cast<std::uint16_t*>(to.plane(4 + i)),
                          reinterpret_cast<const std::uint16_t*>(from.plane(paint.plane)), from.width, paint.inks[i],
                          covered);
            else paintOver(to.plane(4 + i), from.plane(paint.plane), from.width, paint.inks[i], covered);
    }
    if (!painted_.empty()) {
        // The renderer expects the plates packed one after the other, while in the page they may
        // lie anywhere.
        std::uint8_t* const spots = scratch.bytes(plane * painted_.size());
        for (std::size_t i = 0; i < painted_.size(); ++i)
            std::memcpy(spots + i * plane, from.plane(painted_[i]), plane);
        if (const int result = KX_PlatesRendererPaint(*painter_, CS_CMYK, to.pixels, plane, spots, plane, from.width))
            return result;
    }
    // Comes last, so that painted spots are inverted along with the process colours.
    if (negative_) invert(to);
    return 0;
}

void PAGEPLANES::invert(const SCANLINEBUF& line) const
{
    if (format.colourspace == CS_CMYK) {
        if (line.bits == 16) invertInks<std::uint16_t>(line);
        else invertInks<std::uint8_t>(line);
        return;
    }
    // Outside CMYK each process plane is turned by itself. Spots among the colours stay as they
    // are, and the printer's own spots and alpha aren't in this list at all.
    for (unsigned i = 0; i < colours.colours.size(); ++i)
        if (KXBandTypeToSepType(colours.colours[i].band_type) < SEP_EXTRA)
            bufNegative(line.plane(i), line.plane(i), line.bytes_per_plane_line());
}
