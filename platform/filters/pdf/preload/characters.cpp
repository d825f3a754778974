// A font that stands in for one that isn't embedded may lack characters of the text. Ghostscript draws a blank or an
// empty box in their place without a word. Here it says so.

#include "replaced.h"

#include <cstdio>
#include <ft2build.h>
#include <set>
#include <string>
#include FT_FREETYPE_H

namespace {

// Ghostscript loads simple embedded fonts in another way, and looks for no characters in composite embedded ones.
char from_memory, standing_in;  // mark a face by their addresses
FT_ULong missed = 0;            // the character that has just been looked for in vain
bool loading = false;           // then FreeType looks for characters itself, to learn the font's heights

void tellOnce(FT_Face face, FT_ULong character)
{
    static std::set<std::pair<std::string, FT_ULong>> told;
    const std::string font = face->family_name ? face->family_name : "The font";
    if (told.emplace(font, character).second) std::fprintf(stderr, "@missing %s\n", font.c_str());
}

}  // namespace

FT_Error FT_New_Memory_Face(FT_Library library, const FT_Byte* bytes, FT_Long size, FT_Long index, FT_Face* face)
{
    const FT_Error error = REPLACED(FT_New_Memory_Face)(library, bytes, size, index, face);
    if (!error) (*face)->generic.data = &from_memory;
    return error;
}

// After a character that the font lacks, and others that look like it, Ghostscript takes a space.
FT_UInt FT_Get_Char_Index(FT_Face face, FT_ULong character)
{
    const FT_UInt glyph = REPLACED(FT_Get_Char_Index)(face, character);
    if (loading) return glyph;
    if (face->generic.data == &from_memory) face->generic.data = &standing_in;
    if (face->generic.data != &standing_in) return glyph;
    if (glyph && character == ' ' && missed) tellOnce(face, missed);
    missed = glyph ? 0 : character;
    return glyph;
}

// It takes the number of a character without a Unicode value for that of a glyph.
FT_Error FT_Load_Glyph(FT_Face face, FT_UInt glyph, FT_Int32 flags)
{
    loading = true;
    const FT_Error error = REPLACED(FT_Load_Glyph)(face, glyph, flags);
    loading = false;
    constexpr FT_ULong no_character = 1UL << 31;
    if (error && face->generic.data == &standing_in) tellOnce(face, no_character + glyph);
    return error;
}
