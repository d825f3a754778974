/*
 * Turns the numeric media codes of a printer into English names by searching one of two constant
 * tables. The tables number their media independently, so a code means nothing without knowing
 * which kind it is: 3 is "Plain Paper" as a media type but "Photo Paper Pro" as a media name. Both
 * public functions share one search and differ in their table and in the text for a code that
 * isn't listed. They keep no state, and the result is never null.
 */
#include "libs/libkx_canon/cpca2/status.h"

#include <algorithm>

namespace canon {

namespace {

// A row of either table. The tables are constant data, so a new medium needs only a new row in the
// right one; no other code depends on the number of rows or on their positions.
struct NAMEDCODE {
    // Unique within its table, since the search stops at the first match and a second row with the
    // same code would never be found. Codes go beyond one byte: the media names run up to 272.
    unsigned code;
    // Not unique, so a name can't be turned back into its code: "Glossy Paper" stands for both 5
    // and 87 among the media names, and "CAD Tracing Paper" for both 71 and 202. It points to a
    // string literal, which lives as long as the program, so callers may keep the pointer and must
    // not free it.
    const char* name;
};

// clang-format off
constexpr NAMEDCODE cpca2_mediatypes[] = {
    // code, name
    {  1, "Unknown"},
    {  3, "Plain Paper"},
    {  4, "Transparency"},
    {  8, "Pasteboard 1"},
    { 13, "Glossy film"},
    { 14, "Special paper 1"},
    { 25, "Postcards"},
    { 27, "Special paper 2"},
    { 28, "Special paper 3"},
    { 29, "Special paper 4"},
    { 36, "Coated paper"},
    { 37, "Heavy coated paper"},
    { 38, "Semi-glossy paper"},
    { 39, "Glossy paper"},
    { 40, "Backlit film"},
    { 41, "Special paper 5"},
    { 44, "Matte film"},
    { 45, "Cloth"},
    { 50, "Custom Paper"},
    { 52, "Art paper"},
    {104, "Proofing Paper"},
    {116, "Newsprint for Proofing"},
};
// clang-format on

// clang-format off
constexpr NAMEDCODE cpca2_medias[] = {
    // code, name
    {  1, "Unknown"},
    {  3, "Photo Paper Pro"},
    {  5, "Glossy Paper"},
    {  6, "Glossy Postcard"},
    {  7, "High Resolution Paper"},
    { 27, "Glossy Paper 2"},
    { 12, "Proofing Paper (Proof B)"},
    { 13, "Proof A"},
    { 14, "Transparency"},
    { 15, "Quick Dry Transparency"},
    { 16, "Glossy Film"},
    { 17, "Postcard"},
    { 18, "IJ Postcard"},
    { 20, "Pro Photo Postcard"},
    { 25, "Glossy Photo Paper"},
    { 26, "Matte Photo Paper"},
    { 29, "Heavyweight Coated Paper"},
    { 30, "Coated Paper"},
    { 33, "Backlit Film"},
    { 35, "Flame resistant Cloth"},
    { 36, "Synthetic Paper"},
    { 37, "Adhesive Synthetic Paper"},
    { 38, "Semi-Glossy Photo Paper"},
    { 43, "Proofing paper 2"},
    { 45, "Special 1"},
    { 46, "Special 2"},
    { 47, "Special 3"},
    { 48, "Special 4"},
    { 49, "Special 5"},
    { 50, "Special 6"},
    { 51, "Special 7"},
    { 52, "Special 8"},
    { 53, "Special 9"},
    { 54, "Special 10"},
    { 55, "Heavyweight Glossy Photo Paper"},
    { 56, "Heavyweight SemiGlossy Photo Paper"},
    { 57, "Fine Art Photo"},
    { 58, "Fine Art Heavyweight Photo"},
    { 59, "Fine Art Textured"},
    { 60, "Canvas Matte"},
    { 61, "Japanese Paper Washi"},
    { 63, "Newspaper Proofing Paper 1"},
    { 64, "Newspaper Proofing Paper 2"},
    { 65, "Newspaper Proofing Paper 3"},
    { 66, "Extra Heavyweight Coated Paper"},
    { 67, "Colored Coated Paper"},
    { 68, "Plain Paper"},
    { 69, "High Quality Plain Paper"},
    { 70, "Fabric Banner"},
    { 71, "CAD Tracing Paper"},
    { 72, "CAD Translucent Matte Film"},
    { 73, "CAD Clear Film"},
    { 74, "Canvas Semi-Glossy"},
    { 75, "CAD Plain Paper"},
    { 76, "Premium Matte Paper"},
    { 77, "Recycled Coated Paper"},
    { 85, "Photo Paper Plus"},
    { 87, "Glossy Paper"},
    { 91, "Backprint Film"},
    { 93, "Thin Fabric Banner 2"},
    { 94, "Thin Fabric Banner"},
    { 95, "Fine Art Block Print"},
    { 96, "Fine Art Watercolor"},
    { 97, "Canvas Matte 2"},
    { 99, "POP Board"},
    {200, "Glossy Photo Paper 2"},
    {201, "Semi-Glossy Photo Paper 2"},
    {202, "CAD Tracing Paper"},
    {204, "Photo Paper Plus Semi-Gloss"},
    {206, "Plain Paper (High Grade)"},
    {207, "Premium Super-Gloss"},
    {208, "White Glossy Film"},
    {209, "Premium RC PhotoMatte"},
    {210, "Premium Coated Paper"},
    {211, "Graphic Canvas"},
    {212, "PE Indoor Banner Media"},
    {213, "Matte Coated Paper"},
    {214, "Extra Matte Coated Paper"},
    {215, "Opaque Paper"},
    {216, "Water Res Semi Glossy Paper"},
    {217, "Water Res Hi Glossy Paper"},
    {218, "Photo Paper Hi Gloss"},
    {219, "Hi Res Graphic Paper"},
    {220, "Instant Dry Glossy"},
    {221, "Instant Dry Photo Paper Satin"},
    {222, "Hi Res Barrier Paper"},
    {223, "Polypro Outdoor Banner"},
    {224, "Scrim Banner"},
    {226, "Prem Art Paper Embossed"},
    {227, "Prem Art Paper Smooth"},
    {228, "Backlit Film EU"},
    {229, "Uni Opaque Backlit Film"},
    {230, "Roll-Up Film"},
    {231, "Water Res Art Canvas"},
    {233, "Adhesive Matt Vinyl Stretch"},
    {234, "Adhesive Matt Vinyl"},
    {235, "Instant Dry Papers Glossy 200g"},
    {236, "Instant Dry Papers Satin 200g"},
    {237, "Photo paper High Glossy 250g"},
    {238, "Photo paper Satin 240g"},
    {239, "Photo paper Semi Matt 250g"},
    {240, "Photo paper Pearl 260g"},
    {241, "Matte Coated Paper 140g"},
    {242, "Photo Realistic Paper 210g"},
    {243, "Art Paper Extra Smooth 250g"},
    {244, "Standard Paper1569B 80g"},
    {245, "Standard Paper1570B 90g"},
    {246, "Matte Coated Paper 90gsm"},
    {247, "Glossy Photographic Paper 190gsm"},
    {248, "Satin Photographic Paper 190gsm"},
    {249, "Glossy Photographic Paper 240gsm"},
    {250, "Satin Photographic Paper 240gsm"},
    {251, "HW Glossy Photo Paper"},
    {252, "HW Satin Photo Paper"},
    {253, "Commercial Proofing Paper"},
    {254, "Commercial RC Proofing 210gsm"},
    {255, "Commercial RC Proofing 270gsm"},
    {256, "Poster Semi-Glossy Photo Paper"},
    {260, "Durable Backlit Film"},
    {261, "Durable Banner"},
    {263, "Heavyweight Glossy Photo Paper 2"},
    {264, "Heavywght SemiGlos Photo Paper 2"},
    {265, "Heavyweight Glossy Photo Paper 3"},
    {266, "Glossy Proofing Paper 195g"},
    {267, "Semiglossy Proofing Paper 195g"},
    {268, "Semiglossy Proofing Paper 255g"},
    {269, "Economy Bond Paper"},
    {270, "Universal Bond Paper"},
    {271, "Premium RC Photogloss"},
    {272, "Premium RC Photo Luster"},
};
// clang-format on

const char* nameOf(unsigned code, std::span<const NAMEDCODE> table, const char* unknown)
{
    // A linear search, which doesn't ask for sorted rows. The media names are in fact not sorted,
    // with 27 standing between 7 and 12, so a binary search would miss codes unless the table were
    // put in order first. The span lets tables of different lengths share this function.
    const auto row = std::ranges::find(table, code, &NAMEDCODE::code);
    // The numbering has gaps, so a miss is an ordinary case: code 2 is in neither table and yields
    // the caller's fallback text. Code 1 does have a row, and yields plain "Unknown" instead.
    return row == table.end() ? unknown : row->name;
}

}  // namespace

// For the broad kind of medium. Code 4 gives "Transparency" here, whereas the other table has no
// row 4 and lists its "Transparency" under 14.
const char* canonMediaTypeFromCode(unsigned code) { return nameOf(code, cpca2_mediatypes, "Unknown media type"); }

// For the particular product. Code 200 gives "Glossy Photo Paper 2", while the table of media
// types ends at 116 and would give its fallback.
const char* canonMediaNameFromCode(unsigned code) { return nameOf(code, cpca2_medias, "Unknown media"); }

}  // namespace canon
