/*
 * Answers questions about colour spaces from one constant table, and maps band types and intents
 * to the numbers used elsewhere. The lookups go through find, which falls back to a neutral entry,
 * so an unlisted number gets a usable answer instead of an error. Nothing here changes at run
 * time.
 */
#include "kxlib/colour/spaces.h"

#include <initializer_list>
#include <span>

namespace {

// `channels` must agree with the bands listed, since it alone says how many of them count; the
// rest of the array is zero-filled. The array is as long as the largest set, CMYK + CMYKRGB with
// 11, and has to grow with a larger one.
struct SPACE {
    SERVER_COLOURSPACE number;
    const char* name;
    bool additive;
    unsigned channels;  // 0: as many as the profile or the job has
    BANDTYPE bands[11];
};
// Entries are found by number, so their order is free. Joint sets list a type twice: in CMYK +
// CMYK, channels 0 and 4 are both cyan, so there a type doesn't tell the channel.
constexpr SPACE spaces[] = {
    {CS_BLACK, "Black", false, 1, {BAND_BLACK}},
    {CS_RGB, "RGB", true, 3, {BAND_RED, BAND_RGB_GREEN, BAND_BLUE}},
    {CS_CMYK, "CMYK", false, 4, {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}},
    {CS_LAB, "L*a*b*", true, 3, {BAND_L, BAND_A, BAND_B}},
    {CS_SIX_COLOUR,
     "Six colour",
     false,
     6,
     {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_LIGHT_CYAN, BAND_LIGHT_MAGENTA}},
    {CS_HEXACHROME,
     "Hexachrome",
     false,
     6,
     {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE, BAND_GREEN}},
    {CS_SEPARATIONS, "Separations", false, 0, {}},
    {CS_CMYK_AND_CMYK,
     "CMYK + CMYK",
     false,
     8,
     {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}},
    {CS_NCOLOUR, "N-colour", false, 0, {}},
    {CS_CMYKRGB,
     "CMYKRGB",
     false,
     7,
     {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_RED, BAND_RGB_GREEN, BAND_BLUE}},
    {CS_CMYK_AND_HEXACHROME,
     "CMYK + Hexachrome",
     false,
     10,
     {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE,
      BAND_GREEN}},
    {CS_GREY, "Grey", true, 1, {BAND_GREYSCALE}},
    {CS_CMYK_AND_CMYKRGB,
     "CMYK + CMYKRGB",
     false,
     11,
     {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_RED,
      BAND_RGB_GREEN, BAND_BLUE}},
    {CS_CMYKNCOLOUR, "CMYK + N-colour", false, 0, {}},
    {CS_CMYK_AND_NCOLOUR, "CMYK + N-colour set", false, 0, {}},
    {CS_RGB_SEPARATIONS, "RGB separations", true, 0, {}},
    {CS_FROM_MEDIA, "From media", false, 0, {}},
};
// Stands for numbers that the table lacks. With 0 channels it gives BAND_UNKNOWN for any channel
// and leaves the count to the profile; its own number is never read.
constexpr SPACE unknown{CS_BLACK, "Unknown", false, 0, {}};

const SPACE& find(SERVER_COLOURSPACE number)
{
    for (const SPACE& space : spaces)
        if (space.number == number) return space;
    return unknown;
}

}  // namespace

unsigned NumberofBandsFromColourSpace(SERVER_COLOURSPACE space) { return find(space).channels; }
const char* colourspaceHumanReadableName(SERVER_COLOURSPACE space) { return find(space).name; }
bool isAdditiveColourspace(SERVER_COLOURSPACE space) { return find(space).additive; }
std::uint8_t fillcharFromColourspace(SERVER_COLOURSPACE space) { return find(space).additive ? 255 : 0; }

bool isLightOrBlack(SERVER_COLOURSPACE space)
{
    // Named one by one because `additive` doesn't fit: L*a*b* is additive but doesn't belong here,
    // and black belongs here but isn't additive.
    return space == CS_RGB || space == CS_RGB_SEPARATIONS || space == CS_GREY || space == CS_BLACK;
}

BANDTYPE bandTypeFromColourspaceAndChannel(SERVER_COLOURSPACE number, unsigned channel)
{
    const SPACE& space = find(number);
    // The check comes before the access, so a channel beyond the end is harmless, and spaces
    // without a fixed number have no band to name.
    return channel < space.channels ? space.bands[channel] : BAND_UNKNOWN;
}

unsigned numberofBandsFromColourSpaceAndPaperprofile(SERVER_COLOURSPACE space, const PAPERPROFILE& profile)
{
    const unsigned channels = find(space).channels;
    // An empty profile gives 0 for such a space, which callers have to expect.
    return channels ? channels : static_cast<unsigned>(profile.bands.size());
}

// Light cyan and light magenta count as their main ink, but the greys form a group of their own
// and don't count as black, unlike in the separation.
unsigned KXBandTypeToSepType(BANDTYPE type)
{
    switch (type) {
    case BAND_CYAN:
    case BAND_LIGHT_CYAN: return SEP_CYAN;
    case BAND_MAGENTA:
    case BAND_LIGHT_MAGENTA: return SEP_MAGENTA;
    case BAND_YELLOW: return SEP_YELLOW;
    case BAND_BLACK: return SEP_BLACK;
    case BAND_GREY:
    case BAND_LIGHT_GREY:
    case BAND_GREYSCALE:
    case BAND_PALE_GREY: return SEP_GREY;
    case BAND_RED: return SEP_RED;
    case BAND_RGB_GREEN: return SEP_GREEN;
    case BAND_BLUE: return SEP_BLUE;
    // This green is another ink than BAND_RGB_GREEN. It gets a number apart from SEP_EXTRA, so
    // that Hexachrome's orange and green stay distinct; the other types without a case share
    // SEP_EXTRA.
    case BAND_GREEN: return SEP_EXTRA + 1;
    default: return SEP_EXTRA;
    }
}

// Both sides number the intents alike.
unsigned toIccIntent(int intent) { return intent < 0 || intent > 3 ? 1 : static_cast<unsigned>(intent); }
// 0 to 3 pass unchanged both ways. Being unsigned, the value needs no test for negative numbers: a
// converted -1 is huge and becomes 1 too.
int fromIccIntent(unsigned intent) { return intent > 3 ? 1 : static_cast<int>(intent); }
