/*
 * Holds constant tables that tell which colour bands a page is separated into and which band each
 * ink of the printer is printed from. Each group of printers has a table of bands, with the kind
 * of pages that use them, and a table of planes, which finds its band by name. An INKSET joins the
 * two with the colour spaces and a few flags. A model refers to one of these sets if the RIP
 * screens its pages, and to none if the printer does.
 */
#pragma once
// The ink sets of the printers, for the drivers whose pages the RIP screens.

#include "plugins/drivers/canon/ivec/common/model.h"

namespace ivec {

// This is for sets that have bands for N-colour pages, such as red or orange, which can be printed
// together with CMYK.
inline constexpr SERVER_COLOURSPACE with_further_colours[] = {CS_CMYK, CS_CMYKNCOLOUR, CS_NCOLOUR, CS_BLACK};
// The sets that use this have no band of that kind, so CS_CMYKNCOLOUR is missing.
inline constexpr SERVER_COLOURSPACE without_further_colours[] = {CS_CMYK, CS_NCOLOUR, CS_BLACK};

// The PRO series has twelve inks.
inline constexpr INKBAND pro_bands[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES}, {BAND_CYAN, COLOUR_PAGES},   {BAND_LIGHT_MAGENTA, COLOUR_PAGES},
    {BAND_MAGENTA, COLOUR_PAGES},    {BAND_YELLOW, COLOUR_PAGES}, {BAND_LIGHT_GREY, EVERY_PAGE},
    {BAND_GREY, EVERY_PAGE},         {BAND_BLACK, EVERY_PAGE},    {BAND_RED, NCOLOUR_PAGES},
    {BAND_BLUE, NCOLOUR_PAGES},
};
// Twelve planes come from ten bands: both blacks are printed from BAND_BLACK, and the chroma
// optimizer has BAND_CLEAR, which isn't among pro_bands. The planes needn't be in the order of the
// bands. What the printer calls photo cyan, photo magenta and photo grey are the light bands.
inline constexpr PRINTERPLANE pro_planes[] = {
    {INK_PHOTO_BLACK, BAND_BLACK},
    {INK_MATTE_BLACK, BAND_BLACK},
    {INK_CYAN, BAND_CYAN},
    {INK_MAGENTA, BAND_MAGENTA},
    {INK_YELLOW, BAND_YELLOW},
    {INK_PHOTO_CYAN, BAND_LIGHT_CYAN},
    {INK_PHOTO_MAGENTA, BAND_LIGHT_MAGENTA},
    {INK_GREY, BAND_GREY},
    {INK_PHOTO_GREY, BAND_LIGHT_GREY},
    {INK_RED, BAND_RED},
    {INK_BLUE, BAND_BLUE},
    {INK_CHROMA_OPTIMIZER, BAND_CLEAR},
};
// As it doesn't separate N-colour pages, describe in the driver leaves CS_NCOLOUR out, though the
// list has it.
inline constexpr INKSET pro_inks{
    .colourspaces = with_further_colours, .bands = pro_bands, .planes = pro_planes, .separates_ncolour = false};

// The PRO-S series has eight.
inline constexpr INKBAND pro_s_bands[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES}, {BAND_CYAN, COLOUR_PAGES},   {BAND_LIGHT_MAGENTA, COLOUR_PAGES},
    {BAND_MAGENTA, COLOUR_PAGES},    {BAND_YELLOW, COLOUR_PAGES}, {BAND_GREY, EVERY_PAGE},
    {BAND_BLACK, EVERY_PAGE},
};
// Eight planes come from seven bands, since black feeds two. Compared with the PRO inks, the light
// grey, red, blue and chroma optimizer are missing.
inline constexpr PRINTERPLANE pro_s_planes[] = {
    {INK_PHOTO_BLACK, BAND_BLACK},
    {INK_MATTE_BLACK, BAND_BLACK},
    {INK_CYAN, BAND_CYAN},
    {INK_MAGENTA, BAND_MAGENTA},
    {INK_YELLOW, BAND_YELLOW},
    {INK_PHOTO_CYAN, BAND_LIGHT_CYAN},
    {INK_PHOTO_MAGENTA, BAND_LIGHT_MAGENTA},
    {INK_GREY, BAND_GREY},
};
// Here too CS_NCOLOUR is in the list but isn't offered, which leaves CMYK and black.
inline constexpr INKSET pro_s_inks{
    .colourspaces = without_further_colours, .bands = pro_s_bands, .planes = pro_s_planes, .separates_ncolour = false};

// The large GP printers have eleven.
inline constexpr INKBAND gp_bands[] = {
    {BAND_CYAN, COLOUR_PAGES},       {BAND_MAGENTA, COLOUR_PAGES}, {BAND_YELLOW, COLOUR_PAGES},
    {BAND_GREY, EVERY_PAGE},         {BAND_BLACK, EVERY_PAGE},     {BAND_RED, NCOLOUR_PAGES},
    {BAND_GREEN, NCOLOUR_PAGES},     {BAND_ORANGE, NCOLOUR_PAGES}, {BAND_VIOLET, NCOLOUR_PAGES},
    {BAND_NEON_PINK, NCOLOUR_PAGES},
};
// Eleven planes come from ten bands, with black used twice. The ink called pink takes the neon
// pink band.
inline constexpr PRINTERPLANE gp_planes[] = {
    {INK_PHOTO_BLACK, BAND_BLACK}, {INK_MATTE_BLACK, BAND_BLACK}, {INK_CYAN, BAND_CYAN},
    {INK_MAGENTA, BAND_MAGENTA},   {INK_YELLOW, BAND_YELLOW},     {INK_PINK, BAND_NEON_PINK},
    {INK_GREY, BAND_GREY},         {INK_RED, BAND_RED},           {INK_GREEN, BAND_GREEN},
    {INK_VIOLET, BAND_VIOLET},     {INK_ORANGE, BAND_ORANGE},
};
// Only the three GP sets say that their bands are optional. separates_ncolour isn't named, so the
// default of INKSET holds. Designated initialisers must keep the order in which INKSET declares
// its members.
inline constexpr INKSET gp_inks{
    .colourspaces = with_further_colours, .bands = gp_bands, .planes = gp_planes, .bands_optional = true};

// The GP-S series has seven.
inline constexpr INKBAND gp_s_bands[] = {
    {BAND_CYAN, COLOUR_PAGES}, {BAND_MAGENTA, COLOUR_PAGES}, {BAND_YELLOW, COLOUR_PAGES},
    {BAND_GREY, EVERY_PAGE},   {BAND_BLACK, EVERY_PAGE},     {BAND_ORANGE, NCOLOUR_PAGES},
};
// Orange is the only ink here beyond CMYK and grey, and its band is used on N-colour pages alone.
inline constexpr PRINTERPLANE gp_s_planes[] = {
    {INK_PHOTO_BLACK, BAND_BLACK}, {INK_MATTE_BLACK, BAND_BLACK}, {INK_CYAN, BAND_CYAN},
    {INK_MAGENTA, BAND_MAGENTA},   {INK_YELLOW, BAND_YELLOW},     {INK_GREY, BAND_GREY},
    {INK_ORANGE, BAND_ORANGE},
};
// One band for N-colour pages is enough for the longer list of colour spaces.
inline constexpr INKSET gp_s_inks{
    .colourspaces = with_further_colours, .bands = gp_s_bands, .planes = gp_s_planes, .bands_optional = true};

// The small GP printers have six.
inline constexpr INKBAND small_gp_bands[] = {
    {BAND_CYAN, COLOUR_PAGES}, {BAND_MAGENTA, COLOUR_PAGES},    {BAND_YELLOW, COLOUR_PAGES},
    {BAND_BLACK, EVERY_PAGE},  {BAND_NEON_PINK, NCOLOUR_PAGES},
};
// There is no grey ink, so black is the only band that every page uses, and it feeds both black
// planes.
inline constexpr PRINTERPLANE small_gp_planes[] = {
    {INK_PHOTO_BLACK, BAND_BLACK}, {INK_MATTE_BLACK, BAND_BLACK}, {INK_CYAN, BAND_CYAN},
    {INK_MAGENTA, BAND_MAGENTA},   {INK_YELLOW, BAND_YELLOW},     {INK_PINK, BAND_NEON_PINK},
};
// The further colour here is neon pink, which is why CS_CMYKNCOLOUR is in the list.
inline constexpr INKSET small_gp_inks{
    .colourspaces = with_further_colours, .bands = small_gp_bands, .planes = small_gp_planes, .bands_optional = true};

// The TX, TZ, TM and TA series have five.
inline constexpr INKBAND technical_bands[] = {
    {BAND_CYAN, COLOUR_PAGES},
    {BAND_MAGENTA, COLOUR_PAGES},
    {BAND_YELLOW, COLOUR_PAGES},
    {BAND_BLACK, EVERY_PAGE},
};
// Five planes come from the four CMYK bands. A black page uses one band and still has data for two
// planes, photo black and matte black.
inline constexpr PRINTERPLANE technical_planes[] = {
    {INK_PHOTO_BLACK, BAND_BLACK}, {INK_MATTE_BLACK, BAND_BLACK}, {INK_CYAN, BAND_CYAN},
    {INK_MAGENTA, BAND_MAGENTA},   {INK_YELLOW, BAND_YELLOW},
};
// Neither flag is named here, so the defaults of INKSET decide whether N-colour pages are
// separated and whether bands are optional.
inline constexpr INKSET technical_inks{
    .colourspaces = without_further_colours, .bands = technical_bands, .planes = technical_planes};

}  // namespace ivec
