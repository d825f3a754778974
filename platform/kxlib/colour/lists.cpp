/*
 * Builds lists of the colours that a page or paper profile prints with, and translates between ink
 * types, plate codes, channels and colour spaces. Lists are made from the table of inks through
 * colourOf, where one NUMBERS object per list hands out the channels in order. Further functions
 * change existing colours: they give a combo colour its screen RGB, turn plates named after lights
 * into RGB plates, and mark or split off spot colours that the device has as inks. Names are
 * compared through isSameInkName in both of the latter cases.
 */
#include "kxlib/colour/lists.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/profile.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/raster/kernels.h"

#include <QString>
#include <algorithm>
#include <cmath>
#include <tuple>

namespace {

struct INK {
    BANDTYPE type;
    const char* name;
    double L, a, b;  // of its usual solid on white paper
};
// Searched by type and not by name, so names may repeat: BAND_GREEN and BAND_RGB_GREEN are both
// "Green" with different colours. A type should stand here once, as the first entry found is
// taken.
constexpr INK inks[] = {
    {BAND_CYAN, "Cyan", 55, -37, -50},
    {BAND_MAGENTA, "Magenta", 48, 74, -3},
    {BAND_YELLOW, "Yellow", 89, -5, 93},
    {BAND_BLACK, "Black", 16, 0, 0},
    {BAND_ORANGE, "Orange", 66, 58, 80},
    {BAND_GREEN, "Green", 58, -68, 27},
    {BAND_RED, "Red", 47, 68, 48},
    {BAND_WHITE, "White", 100, 0, 0},
    {BAND_LIGHT_CYAN, "Light Cyan", 78, -20, -25},
    {BAND_LIGHT_MAGENTA, "Light Magenta", 74, 34, -6},
    {BAND_GREY, "Grey", 57, 0, 0},
    {BAND_LIGHT_GREY, "Light Grey", 78, 0, 0},
    {BAND_BLUE, "Blue", 24, 22, -46},
    {BAND_RGB_GREEN, "Green", 50, -65, 27},
    {BAND_CLEAR, "Clear", 100, 0, 0},
    {BAND_GREYSCALE, "Grey", 16, 0, 0},
    {BAND_L, "L", 100, 0, 0},
    {BAND_A, "a", 100, 0, 0},
    {BAND_B, "b", 100, 0, 0},
    {BAND_METALLIC, "Metallic", 72, 0, 3},
    {BAND_VIOLET, "Violet", 28, 45, -55},
    {BAND_PALE_GREY, "Pale Grey", 87, 0, 0},
    {BAND_FLUORESCENT_PINK, "Fluorescent Pink", 64, 78, -5},
    {BAND_FLUORESCENT_YELLOW, "Fluorescent Yellow", 97, -25, 95},
    {BAND_OPTIMISER, "Optimiser", 100, 0, 0},
    {BAND_MAINTENANCE_LIQUID, "Maintenance Liquid", 100, 0, 0},
    {BAND_NEON_PINK, "Fluorescent Pink", 64, 78, -5},
};

// The first plate of each process ink has that ink's number; every other plate is a further one, numbered by place.
class NUMBERS {
public:
    // Cyan, black, cyan, orange get the channels of cyan and black, then SEP_EXTRA and SEP_EXTRA +
    // 1. The process inks must have consecutive values in the same order in BANDTYPE and in the
    // SEP codes. The range is tested before seen_ is indexed.
    unsigned next(BANDTYPE type)
    {
        if (type < BAND_CYAN || type > BAND_BLACK || seen_[type]) return further_++;
        seen_[type] = true;
        return SEP_CYAN + (type - BAND_CYAN);
    }

private:
    bool seen_[BAND_BLACK + 1] = {};
    unsigned further_ = SEP_EXTRA;
};

CMYKCOLOUR colourOf(BANDTYPE type, NUMBERS& numbers)
{
    // A type missing from the table still gets a colour with its band type, so the list keeps one
    // entry for each plate and positions stay in step.
    CMYKCOLOUR colour =
        KXBandTypeToColour(type).value_or(CMYKCOLOUR{.name = "Unknown", .flags = COLOUR_LAB, .band_type = type});
    colour.channel = numbers.next(type);
    return colour;
}

SERVER_COLOURSPACE spaceOfWholeFile(unsigned type)
{
    switch (type) {
    case SEP_CMYK: return CS_CMYK;
    case SEP_RGB: return CS_RGB;
    case SEP_GREY: return CS_GREY;
    case SEP_HEXACHROME: return CS_HEXACHROME;
    case SEP_BLACK: return CS_BLACK;
    case SEP_LAB: return CS_LAB;
    case SEP_CMYKRGB: return CS_CMYKRGB;
    // Also the answer for the code of a single ink such as SEP_CYAN: such a file holds one plate
    // and not a whole image.
    default: return CS_SEPARATIONS;
    }
}

BANDTYPE inkOfPlate(unsigned type)
{
    switch (type) {
    case SEP_CYAN: return BAND_CYAN;
    case SEP_MAGENTA: return BAND_MAGENTA;
    case SEP_YELLOW: return BAND_YELLOW;
    case SEP_BLACK: return BAND_BLACK;
    case SEP_RED: return BAND_RED;
    // Plate codes of red, green and blue mean lights here, so green becomes BAND_RGB_GREEN and not
    // the press ink BAND_GREEN.
    case SEP_GREEN: return BAND_RGB_GREEN;
    case SEP_BLUE: return BAND_BLUE;
    default: return BAND_UNKNOWN;
    }
}

// Returns the first spot of that name. The pointer leads into the caller's vector and holds only
// while that is unchanged.
const CMYKCOLOUR* deviceSpot(const CMYKCOLOUR& colour, const std::vector<CMYKCOLOUR>& device_spots)
{
    for (const CMYKCOLOUR& spot : device_spots)
        if (isSameInkName(colour.name, spot.name)) return &spot;
    return nullptr;
}

}  // namespace

bool isSameInkName(const std::string& a, const std::string& b)
{
    const auto text = [](const std::string& name) {
        // Blanks at the end don't count, those at the front do. For a name of blanks alone
        // find_last_not_of gives npos, and adding 1 wraps to a length of 0.
        const int length = static_cast<int>(name.find_last_not_of(" \t") + 1);
        const QString text = QString::fromUtf8(name.data(), length);
        // Bytes that are not valid UTF-8 decode to the replacement character and are then read as
        // Latin-1. A lone 0xFC thus becomes the same letter as the UTF-8 pair 0xC3 0xBC, and both
        // spellings match.
        return text.contains(QChar::ReplacementCharacter) ? QString::fromLatin1(name.data(), length) : text;
    };
    return text(a).compare(text(b), Qt::CaseInsensitive) == 0;
}

std::optional<CMYKCOLOUR> KXBandTypeToColour(BANDTYPE type)
{
    for (const INK& ink : inks)
        if (ink.type == type)
            return CMYKCOLOUR{.name = ink.name,
                              .channel = type <= BAND_BLACK ? SEP_CYAN + (type - BAND_CYAN) : unsigned{SEP_EXTRA},
                              .flags = COLOUR_LAB,
                              .band_type = type,
                              .L = ink.L,
                              .a = ink.a,
                              .b = ink.b};
    return std::nullopt;
}

std::vector<CMYKCOLOUR> PaperprofileToColourList(const PAPERPROFILE& profile)
{
    std::vector<CMYKCOLOUR> colours;
    NUMBERS numbers;
    for (const PAPERPROFILEBAND& band : profile.bands) {
        colours.push_back(colourOf(band.band_type, numbers));
        // The custom name wins over the band's own name, and the ink's usual name stays when both
        // are empty.
        if (!band.custom_name.empty()) colours.back().name = band.custom_name;
        else if (!band.name.empty()) colours.back().name = band.name;
    }
    return colours;
}

std::vector<CMYKCOLOUR> KXPageToColourList(const RIPJOBPAGE& page)
{
    // Colours stated by the page win; the files are consulted only when there are none.
    if (!page.colours.empty()) return page.colours;
    std::vector<CMYKCOLOUR> colours;
    // One object for all files: a second file that also has cyan gets a further channel for it and
    // not SEP_CYAN again.
    NUMBERS numbers;
    for (const PAGEFILE& file : page.files) {
        // A file with one plate may hold a whole image, whose bands are then listed from its
        // space. Several plates are always taken as separations, one colour for each.
        const SERVER_COLOURSPACE space =
            file.plates.size() == 1 ? spaceOfWholeFile(file.plates[0].code) : CS_SEPARATIONS;
        for (unsigned channel = 0; channel < NumberofBandsFromColourSpace(space); ++channel)
            colours.push_back(colourOf(bandTypeFromColourspaceAndChannel(space, channel), numbers));
        if (space == CS_SEPARATIONS)
            for (const PAGEFILETYPE& plate : file.plates) colours.push_back(colourOf(inkOfPlate(plate.code), numbers));
    }
    return colours;
}

CMYKCOLOUR KXCOMBOCOLOURToCMYKCOLOUR(const KXCOMBOCOLOUR& combo)
{
    CMYKCOLOUR colour{.name = combo.name,
                      .channel = SEP_EXTRA,
                      .flags = combo.flags,
                      .dotgain_key = combo.dotgain_key,
                      .L = combo.L,
                      .a = combo.a,
                      .b = combo.b,
                      .tint = combo.tint,
                      .ncolour = combo.ncolour};
    const bool wide = combo.flags & COLOUR_16BIT;
    // Counts components from the lowest bits, 16 or 8 bits apart. Eight bit values stay between 0
    // and 255 here and are not widened.
    const auto value = [&](unsigned from_below) {
        return static_cast<std::uint16_t>(wide ? combo.device >> (16 * from_below)
                                               : combo.device >> (8 * from_below) & 255);
    };
    if (combo.flags & COLOUR_RGB) colour.device = {0, value(2), value(1), value(0)};
    else if (!(combo.flags & (COLOUR_LAB | COLOUR_NCOLOUR))) colour.device = {value(0), value(3), value(2), value(1)};
    return colour;
}

void KXComboColourToRgb(KXCOMBOCOLOUR& colour)
{
    const unsigned shift = colour.flags & COLOUR_16BIT ? 16 : 8, top = (1u << shift) - 1;
    const auto value = [&](unsigned from_below) {
        // Multiplying by 257 spreads 8 bits over 16, so that 255 becomes 65535.
        return static_cast<std::uint16_t>(((colour.device >> (shift * from_below)) & top) * (shift == 16 ? 1 : 257));
    };
    std::uint16_t rgb[3] = {value(2), value(1), value(0)};
    // Lab values go before device values: any part that is not 0 selects this way even without the
    // flag. Device RGB without them is used as it stands.
    if (colour.flags & (COLOUR_LAB | COLOUR_NCOLOUR) || colour.L != 0 || colour.a != 0 || colour.b != 0) {
        static const auto from_lab =
            EXACTTRANSFORM::make({.source = cmsSigLabData, .destination = cmsSigRgbData}, labProfile(), srgbProfile());
        const auto code = [](double part) {
            return static_cast<std::uint16_t>(std::lround(std::clamp(part, 0.0, 1.0) * 65535));
        };
        // Scales L from 0 to 100 and a and b from -128 to 127 over 16 bits: a = 0 gives 128 / 255
        // * 65535 = 32896. Values outside are clamped first, as the cast would wrap them.
        const std::uint16_t lab[3] = {code(colour.L / 100), code((colour.a + 128) / 255), code((colour.b + 128) / 255)};
        from_lab->convert(lab, rgb, 1);
    } else if (!(colour.flags & COLOUR_RGB)) {
        // Runs once. If the profile cannot be opened then, the null result stays for the life of
        // the process and the formula below is used each time.
        static const auto from_cmyk = [] {
            auto profile = openProfile(defaultMatchProfile());
            return profile ? EXACTTRANSFORM::make({.source = cmsSigCmykData, .destination = cmsSigRgbData},
                                                  std::move(profile), srgbProfile())
                           : nullptr;
        }();
        const std::uint16_t cmyk[4] = {value(3), value(2), value(1), value(0)};
        if (!from_cmyk || from_cmyk->convert(cmyk, rgb, 1) != 0)
            for (int i = 0; i < 3; ++i)
                rgb[i] = static_cast<std::uint16_t>((65535 - cmyk[i]) * (65535u - cmyk[3]) / 65535);
    }
    colour.display_rgb = 0;
    // Red ends in bits 16 to 23, green in 8 to 15 and blue in 0 to 7.
    for (const std::uint16_t v : rgb) colour.display_rgb = colour.display_rgb << 8 | to8bit(v);
}

SERVER_COLOURSPACE canonicalServerColourspace(const PAGEFILE& file)
{
    const auto& plates = file.plates;
    if (plates.size() == 1 && spaceOfWholeFile(plates[0].code) != CS_SEPARATIONS)
        return spaceOfWholeFile(plates[0].code);
    // The order matters: the same four plates in another order are separations.
    if (plates.size() == 4 && plates[0].code == SEP_CYAN && plates[1].code == SEP_MAGENTA &&
        plates[2].code == SEP_YELLOW && plates[3].code == SEP_BLACK)
        return CS_CMYK;
    const auto light = [](const PAGEFILETYPE& plate) { return plate.code >= SEP_RED && plate.code <= SEP_BLUE; };
    // One plate of red, green or blue is enough, even beside other inks. The range test needs the
    // codes from SEP_RED to SEP_BLUE to lie together.
    return std::any_of(plates.begin(), plates.end(), light) ? CS_RGB_SEPARATIONS : CS_SEPARATIONS;
}

SERVER_COLOURSPACE fundamentalServerColourspace(const RIPJOBPAGE& page)
{
    for (const SERVER_COLOURSPACE space : {CS_BLACK, CS_RGB, CS_CMYK, CS_HEXACHROME, CS_CMYKRGB, CS_GREY}) {
        unsigned channel = 0;
        while (channel < page.colours.size() && channel < NumberofBandsFromColourSpace(space) &&
               page.colours[channel].band_type == bandTypeFromColourspaceAndChannel(space, channel))
            ++channel;
        // Both counts must be reached. CMYK with a spot colour stops at channel 4 of 5, so it is
        // not CS_CMYK and ends as separations if no other space fits.
        if (channel == page.colours.size() && channel == NumberofBandsFromColourSpace(space)) return space;
    }
    return CS_SEPARATIONS;
}

void RIPJOBPAGEToRgb(RIPJOBPAGE& page)
{
    for (const CMYKCOLOUR& colour : page.colours)
        if (colour.channel >= SEP_CYAN && colour.channel <= SEP_BLACK) return;  // its red is an ink
    // Reached only when no colour has a process channel, so here a colour named Red is taken as
    // light.
    const std::pair<const char*, BANDTYPE> lights[] = {
        {"Red", BAND_RED}, {"Green", BAND_RGB_GREEN}, {"Blue", BAND_BLUE}};
    std::size_t plate = 0;  // the page's colours follow its plates through all files
    const auto rename = [&](CMYKCOLOUR& colour, PAGEFILETYPE* type) {
        for (const auto& [name, light] : lights)
            if (isSameInkName(colour.name, name)) {
                colour.band_type = light;
                colour.channel = KXBandTypeToSepType(light);
                // The file's plate gets the same code as the page's colour, so that both
                // descriptions keep agreeing.
                if (type) *type = {colour.channel, colour.channel};
            }
    };
    for (PAGEFILE& file : page.files)
        for (PAGEFILETYPE& type : file.plates)
            if (plate < page.colours.size()) rename(page.colours[plate++], &type);
    while (plate < page.colours.size()) rename(page.colours[plate++], nullptr);
}

void identifyDeviceSpotColours(std::vector<CMYKCOLOUR>& colours, const std::vector<CMYKCOLOUR>& device_spots)
{
    for (CMYKCOLOUR& colour : colours)
        if (const CMYKCOLOUR* spot = deviceSpot(colour, device_spots)) {
            if (const auto ink = KXBandTypeToColour(spot->band_type)) {
                // The colour is given by Lab from here on, so the flags of other kinds must go. An
                // ink missing from the table leaves the document's own values in place.
                colour.flags = (colour.flags & ~(COLOUR_RGB | COLOUR_NCOLOUR)) | COLOUR_LAB;
                std::tie(colour.L, colour.a, colour.b) = std::tie(ink->L, ink->a, ink->b);
            }
            colour.band_type = spot->band_type;
            colour.dotgain_key = spot->dotgain_key;
            colour.flags |= COLOUR_DEVICE_SPOT;
        }
}

std::vector<CMYKCOLOUR> extractDeviceSpotColours(std::vector<CMYKCOLOUR>& colours,
                                                 const std::vector<CMYKCOLOUR>& device_spots)
{
    // Must come before the split, so that the colours moved out already carry the device's band
    // type, dot gain key and flag.
    identifyDeviceSpotColours(colours, device_spots);
    // Stable, so both the colours that stay and those moved out keep their order. The test is by
    // name again, and several colours that match one spot are all moved.
    const auto spots = std::stable_partition(
        colours.begin(), colours.end(), [&](const CMYKCOLOUR& colour) { return !deviceSpot(colour, device_spots); });
    // The matching colours are moved out before erase destroys their places.
    std::vector<CMYKCOLOUR> moved(std::make_move_iterator(spots), std::make_move_iterator(colours.end()));
    colours.erase(spots, colours.end());
    return moved;
}
