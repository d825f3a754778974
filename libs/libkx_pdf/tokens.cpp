/*
 * Cuts object text into tokens and turns tokens into values: bytes, UTF-8 text, names,
 * dictionaries, object numbers and rectangles. The cutting is left to takeObject, while the
 * functions here keep the caller's pointer and count in step with it. String text passes through
 * two stages: escapes or hex digits become bytes, and the mark at the start of the bytes then
 * decides how they become UTF-8.
 */
#include "libs/libkx_pdf/tokens.h"

#include "kxapp/colour_text.h"
#include "libs/libkx_pdf/syntax.h"

#include <QString>
#include <algorithm>

using namespace pdf;

// ISO 32000-1, Annex D.
const std::array<char16_t, 33> PDFDOCENCODING_TO_UTF16_0x80_TO_A0 = {
    0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x0192, 0x2044, 0x2039, 0x203A, 0x2212,
    0x2030, 0x201E, 0x201C, 0x201D, 0x2018, 0x2019, 0x201A, 0x2122, 0xFB01, 0xFB02, 0x0141,
    0x0152, 0x0160, 0x0178, 0x017D, 0x0131, 0x0142, 0x0153, 0x0161, 0x017E, 0xFFFF, 0x20AC};

namespace {

bool hasText(const char** text, const int* remaining) { return text && *text && remaining && *remaining > 0; }

bool isEnclosed(std::string_view token, char first, char last)
{
    return token.size() >= 2 && token.front() == first && token.back() == last;
}

std::string_view withoutEnds(std::string_view token) { return token.substr(1, token.size() - 2); }

// This takes what follows a backslash off the text and appends the byte that it stands for, if any.
void takeEscape(std::string_view& text, std::string& bytes)
{
    // The two strings run in parallel: a letter's position in the first is that of its control
    // character in the second. The text must not be empty, since text[0] is read.
    constexpr std::string_view letters = "nrtbf", controls = "\n\r\t\b\f";
    const std::string_view three = text.substr(0, 3);
    const std::string_view octal = three.substr(0, three.find_first_not_of("01234567"));
    std::size_t taken = 1;
    if (!octal.empty()) {
        unsigned code = 0;
        // At most three digits count: of "0533" this takes 053, which is 5 * 8 + 3 = 43 or '+',
        // and leaves the last '3'. A code above 255 keeps its low eight bits.
        for (const char digit : octal) code = code * 8 + (digit - '0');
        bytes += static_cast<char>(code);
        taken = octal.size();
    } else if (text[0] == '\r' || text[0] == '\n') {
        // A backslash before a line end joins the lines, so no byte is appended.
        taken = text.starts_with("\r\n") ? 2 : 1;
    } else {
        const std::size_t letter = letters.find(text[0]);
        bytes += letter == letters.npos ? text[0] : controls[letter];
    }
    text.remove_prefix(taken);
}

std::string unescaped(std::string_view text)
{
    std::string bytes;
    while (!text.empty()) {
        const char c = text.front();
        text.remove_prefix(1);
        // A backslash at the very end has nothing behind it and is dropped.
        if (c != '\\') bytes += c;
        else if (!text.empty()) takeEscape(text, bytes);
    }
    return bytes;
}

std::string utf16_to_utf8(std::string_view bytes, bool big_endian)
{
    QString text;
    // A last byte without a partner is left out. QChar takes the low byte first, hence the swap
    // for big-endian text.
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        const uchar first = bytes[i], second = bytes[i + 1];
        text += big_endian ? QChar(second, first) : QChar(first, second);
    }
    return text.toStdString();
}

std::string pdfdocencoding_to_utf8(std::string_view bytes)
{
    QString text;
    for (const unsigned char code : bytes) {
        // Skipping 0x9F keeps the table's 0xFFFF out of the text.
        if (code == 0x7F || code == 0x9F) continue;
        text += QChar(code >= 0x80 && code <= 0xA0 ? PDFDOCENCODING_TO_UTF16_0x80_TO_A0[code - 0x80] : char16_t(code));
    }
    return text.toStdString();
}

std::string decodedText(std::string_view bytes)
{
    // A UTF-16 mark counts only if the number of bytes is even; otherwise the bytes are read as
    // PDFDocEncoding, mark included.
    const bool big_endian = bytes.starts_with("\xFE\xFF");
    if (bytes.size() % 2 == 0 && (big_endian || bytes.starts_with("\xFF\xFE")))
        return utf16_to_utf8(bytes.substr(2), big_endian);
    // PDF 2.0 also has UTF-8. The way through a QString replaces what isn't valid.
    if (bytes.starts_with("\xEF\xBB\xBF")) return QString::fromStdString(std::string(bytes.substr(3))).toStdString();
    return pdfdocencoding_to_utf8(bytes);
}

}  // namespace

std::string KX_pdfNextObject(const char** text, int* remaining)
{
    // A negative count must not reach the string_view, whose size is unsigned.
    if (!hasText(text, remaining)) return {};
    std::string_view rest(*text, *remaining);
    std::string token = takeObject(rest);
    *text = rest.data();
    *remaining = static_cast<int>(rest.size());
    return token;
}

std::string KX_pdfNextStringObject(const char** text, int* remaining)
{
    const std::string token = KX_pdfNextObject(text, remaining);
    if (token.size() < 2 || !(token.starts_with('(') || token.ends_with(')'))) return {};
    return unescaped(withoutEnds(token));
}

std::map<std::string, std::string> KX_pdfParseDictionaryObject(const char** text, int* remaining)
{
    std::map<std::string, std::string> entries;
    if (!hasText(text, remaining) || !std::string_view(*text, *remaining).starts_with("<<")) return entries;
    *text += 2;
    *remaining -= 2;
    // The closing ">>" needs no check: takeObject passes over it, and the end of the text gives
    // the empty value that ends the loop. "/Root 1 0 R" makes two pairs, "/Root" with "1" and "0"
    // with "R", so the next key is in step again. A key that comes twice keeps its last value.
    for (;;) {
        const std::string key = KX_pdfNextObject(text, remaining);
        const std::string value = KX_pdfNextObject(text, remaining);
        if (value.empty()) return entries;
        entries[key] = value;
    }
}

std::string KX_pdfStringVal(std::string token)
{
    if (isEnclosed(token, '(', ')')) return decodedText(unescaped(withoutEnds(token)));
    if (!isEnclosed(token, '<', '>')) return decodedText(token);

    std::string digits(withoutEnds(token));
    std::erase_if(digits, isWhiteSpace);
    // An odd number of digits is taken as plain text, so "<414>" gives "414".
    if (digits.size() % 2 != 0) return pdfdocencoding_to_utf8(digits);
    std::string bytes;
    // A pair that isn't hex becomes a zero byte.
    for (std::size_t i = 0; i < digits.size(); i += 2) bytes += hexByte(std::string_view(digits).substr(i)).value_or(0);
    return decodedText(bytes);
}

std::string KX_pdfNameVal(std::string token) { return token.starts_with('/') ? token.substr(1) : token; }

int KX_pdfParseObjectArray(const std::string& token, std::list<unsigned>& numbers)
{
    if (!token.starts_with('[')) return -1;
    // Each round takes three tokens, such as "7", "0" and "R". The loop ends at the first round
    // whose numbers don't read, which the end of the array brings about as well; numbers appended
    // before that stay.
    for (std::string_view elements = elementsOf(token);;) {
        const auto number = unsignedOf(takeObject(elements));
        const auto generation = unsignedOf(takeObject(elements));
        if (!number || *number > UINT32_MAX || !generation) return 0;
        if (takeObject(elements) == "R") numbers.push_back(static_cast<unsigned>(*number));
    }
}

std::optional<PDFRECT> KX_pdfParseRect(const char* text, PDFRECT* into)
{
    if (!text) return std::nullopt;
    std::string_view whole = text;
    const std::string array = takeObject(whole);
    // Only the first object is searched, so the 4 in "[1 2 3] 4" can't serve as the fourth number.
    std::string_view elements = elementsOf(array);
    PDFRECT rectangle;
    for (double* const corner : {&rectangle.x1, &rectangle.y1, &rectangle.x2, &rectangle.y2}) {
        const std::optional<double> number = colour_text::decimal(takeObject(elements));
        if (!number) return std::nullopt;
        *corner = *number;
    }
    // This waits until all four numbers are read, so a failure leaves the caller's rectangle as it
    // was.
    if (into) *into = rectangle;
    return rectangle;
}

std::optional<PDFRECT> KX_pdfParseCropBox(const char* key, const char* text, int length, PDFRECT* into)
{
    // The whole token is compared, so "/Crop" doesn't match "/CropBox".
    if (!key || KX_pdfNextObject(&text, &length) != key) return std::nullopt;
    return KX_pdfParseRect(KX_pdfNextObject(&text, &length).c_str(), into);
}
