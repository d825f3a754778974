#pragma once
// Tokens and values of the object text that document.h returns. A token is one PDF object as it is written, with its
// delimiters: "(text)", "<41>", "/Name", "[1 2]", "<< ... >>". Bad input gives an empty result and no message.

#include <array>
#include <list>
#include <map>
#include <optional>
#include <string>

// The four numbers stand in the order of the array; normally they are points.
struct PDFRECT {
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    bool operator==(const PDFRECT&) const = default;
};

// The code 0x9F, which is undefined, has 0xFFFF.
extern const std::array<char16_t, 33> PDFDOCENCODING_TO_UTF16_0x80_TO_A0;

// These three read at *text, where *remaining characters are left, and advance both.
// Comments are dropped, and the #xx codes of a name are decoded. The token is empty at the end.
std::string KX_pdfNextObject(const char** text, int* remaining);
// The result is the bytes of a literal string, with its escapes decoded; any other token gives an empty string.
std::string KX_pdfNextStringObject(const char** text, int* remaining);
// The text must begin with "<<" and hold the dictionary alone. Tokens are taken in pairs, so the value of a key with a
// reference is the object number. Keys keep their '/'.
std::map<std::string, std::string> KX_pdfParseDictionaryObject(const char** text, int* remaining);

// The result is the text of a literal or hex string in UTF-8.
std::string KX_pdfStringVal(std::string token);
std::string KX_pdfNameVal(std::string token);
// This appends the object numbers of an array of references. It answers -1 if the token is no array, else 0.
int KX_pdfParseObjectArray(const std::string& token, std::list<unsigned>& numbers);

extern "C" {
// The text begins with '['. A rectangle that reads is also stored in `into`, if that isn't null.
std::optional<PDFRECT> KX_pdfParseRect(const char* text, PDFRECT* into);
// The text begins with the key, such as "/CropBox", and the rectangle follows it.
std::optional<PDFRECT> KX_pdfParseCropBox(const char* key, const char* text, int length, PDFRECT* into);
}
