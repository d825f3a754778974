#include "fields.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <qpdf/QUtil.hh>
#include <regex>
#include <sstream>
#include <utility>

namespace {

// What the field or its parents say. Null: nothing.
QPDFObjectHandle inherited(QPDFObjectHandle field, const char* key)
{
    for (int depth = 0; field.isDictionary() && depth < DEEPEST; field = field.getKey("/Parent"), ++depth)
        if (field.hasKey(key)) return field.getKey(key);
    return QPDFObjectHandle::newNull();
}

long long numberOf(QPDFObjectHandle field, const char* key)
{
    QPDFObjectHandle number = inherited(field, key);
    return number.isInteger() ? number.getIntValue() : 0;
}

// Whether a script gives the value another form. Others calculate it, or wait for the mouse.
bool isFormatted(QPDFObjectHandle field)
{
    for (int depth = 0; field.isDictionary() && depth < DEEPEST; field = field.getKey("/Parent"), ++depth)
        if (field.getKey("/AA").isDictionary() && field.getKey("/AA").hasKey("/F")) return true;
    return false;
}

// A list may show other texts than the values that it gives to programs.
std::string shownFor(const std::string& value, QPDFObjectHandle options)
{
    if (options.isArray())
        for (QPDFObjectHandle& option : options.getArrayAsVector())
            if (option.isArray() && option.getArrayNItems() == 2 && option.getArrayItem(0).isString() &&
                option.getArrayItem(1).isString() && option.getArrayItem(0).getUTF8Value() == value)
                return option.getArrayItem(1).getUTF8Value();
    return value;
}

// The text that the field is to show. Many fonts lack the blanks that keep an amount and its currency on one line.
std::string textOf(QPDFObjectHandle field)
{
    QPDFObjectHandle kind = inherited(field, "/FT"), value = inherited(field, "/V");
    if (!(kind.isNameAndEquals("/Tx") || kind.isNameAndEquals("/Ch")) || !value.isString()) return "";
    static const std::regex unbroken_blank("\u00A0|\u202F");
    return std::regex_replace(shownFor(value.getUTF8Value(), inherited(field, "/Opt")), unbroken_blank, " ");
}

// By the instructions for drawing a text, such as "0 g /Helv 12 Tf".
std::string nameOfFont(QPDFObjectHandle instructions)
{
    std::istringstream words(instructions.isString() ? instructions.getStringValue() : "");
    std::string name, size, word;
    while (words >> word && word != "Tf") name = std::exchange(size, word);
    return name;
}

// Null: there is none of that name.
QPDFObjectHandle fontIn(QPDFObjectHandle resources, const std::string& name)
{
    QPDFObjectHandle fonts = resources.isDictionary() ? resources.getKey("/Font") : resources;
    return fonts.isDictionary() ? fonts.getKey(name) : QPDFObjectHandle::newNull();
}

// Ghostscript draws fields that have no looks, with one byte a letter, which it reads in the font's encoding. None:
// that lacks some of the letters, or takes several bytes for each.
std::optional<std::string> encoded(const std::string& text, QPDFObjectHandle font)
{
    if (font.getKey("/Subtype").isNameAndEquals("/Type0")) return std::nullopt;
    const bool has_own_encoding = font.getKey("/Encoding").isDictionary();
    std::string bytes;
    if (has_own_encoding ? QUtil::utf8_to_pdf_doc(text, bytes) : QUtil::utf8_to_win_ansi(text, bytes)) return bytes;
    return std::nullopt;
}

struct STRINGS : QPDFObjectHandle::ParserCallbacks {
    void handleObject(QPDFObjectHandle object) override
    {
        if (object.isString()) all += object.getStringValue();
        if (object.isArray())
            for (QPDFObjectHandle& part : object.getArrayAsVector()) handleObject(part);
    }
    void handleEOF() override {}
    std::string all;
};

// Those of ASCII: each font may write others in its own way.
std::string commonSigns(std::string text)
{
    std::erase_if(text, [](unsigned char c) { return c <= ' ' || c > '~'; });
    return text;
}

// A script may show 5 as 5.00, 0.4 as 0, and a sum's rounding error, such as 5.7E-14, as 0.00, but not 5 as 0.00.
bool showsAnother(const std::string& shown, std::string value, bool is_formatted)
{
    if (!is_formatted) return commonSigns(shown) != commonSigns(value);
    if (shown.find_first_of("123456789") != shown.npos) return false;
    const auto zeros = std::ranges::count(shown, '0');
    value.erase(0, value.find_first_of("0123456789"));  // as in $5.00
    std::ranges::replace(value, ',', '.');              // and 0,50
    return zeros > 0 && std::abs(std::atof(value.c_str())) >= 0.5 * std::pow(10, 1 - zeros);
}

bool isEmbedded(QPDFObjectHandle font)
{
    QPDFObjectHandle descriptor = font.getKey("/FontDescriptor");
    return descriptor.isDictionary() &&
           (descriptor.hasKey("/FontFile") || descriptor.hasKey("/FontFile2") || descriptor.hasKey("/FontFile3"));
}

// Some programs leave fonts out of the form that its fields ask for. What Ghostscript takes for them lacks umlauts. One
// that is embedded for the present look may lack letters, too.
QPDFObjectHandle fontOf(QPDFObjectHandle form, QPDFObjectHandle look, const std::string& name)
{
    QPDFObjectHandle font = fontIn(form.getKey("/DR"), name);
    if (font.isDictionary()) return font;
    if (look.isStream()) font = fontIn(look.getDict().getKey("/Resources"), name);
    return font.isDictionary() && !isEmbedded(font)
               ? font
               : QPDFObjectHandle::parse("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
}

void addFont(QPDFObjectHandle form, const std::string& name, QPDFObjectHandle font)
{
    if (!name.starts_with('/') || fontIn(form.getKey("/DR"), name).isDictionary()) return;
    const auto dictionaryIn = [](QPDFObjectHandle parent, const char* key) {
        if (!parent.getKey(key).isDictionary()) parent.replaceKey(key, QPDFObjectHandle::newDictionary());
        return parent.getKey(key);
    };
    dictionaryIn(dictionaryIn(form, "/DR"), "/Font").replaceKey(name, font);
}

// Without it Müller would be M ller.
void tellEncoding(QPDFObjectHandle font)
{
    if (!font.hasKey("/Encoding")) return font.replaceKey("/Encoding", QPDFObjectHandle::newName("/WinAnsiEncoding"));
    QPDFObjectHandle descriptor = font.getKey("/FontDescriptor");
    if (!descriptor.isDictionary() || isEmbedded(font)) return;
    // Lists of LibreOffice name an encoding, and a font with signs of its own, for which that wouldn't count.
    constexpr long long own_signs = 1 << 2, latin_letters = 1 << 5;
    const long long flags = numberOf(descriptor, "/Flags");
    descriptor.replaceKey("/Flags", QPDFObjectHandle::newInteger((flags & ~own_signs) | latin_letters));
}

// Whether the look is that of an empty field, or of another value, which can be told only in the same font.
bool isOutdated(QPDFObjectHandle look, const std::optional<std::string>& value, bool is_formatted,
                const std::string& font_name, QPDFObjectHandle font)
{
    if (!look.isStream()) return true;
    STRINGS strings;
    try {
        QPDFObjectHandle::parseContentStream(look, &strings);
    } catch (const std::exception&) {  // it is damaged
        return false;
    }
    return std::ranges::all_of(strings.all, [](unsigned char c) { return std::isspace(c); }) ||
           (value && showsAnother(strings.all, *value, is_formatted) &&
            fontIn(look.getDict().getKey("/Resources"), font_name).unparseResolved() == font.unparseResolved());
}

}  // namespace

EMPTYFIELDS::EMPTYFIELDS(QPDFObjectHandle catalogue) : form_(catalogue.getKey("/AcroForm"))
{
    if (!form_.isDictionary()) form_ = QPDFObjectHandle::newDictionary();
    reader_draws_ = form_.getKey("/NeedAppearances").isBool() && form_.getKey("/NeedAppearances").getBoolValue();
}

USES EMPTYFIELDS::annotation(QPDFObjectHandle annotation)
{
    if (!reader_draws_ && annotation.hasKey("/AP")) return 0;
    std::string text = textOf(annotation);
    if (text.empty()) return 0;
    constexpr long long several_lines = 1 << 12, password = 1 << 13, folded_list = 1 << 17, cells = 1 << 24, right = 2;
    const long long flags = numberOf(annotation, "/Ff");
    const auto begins_letter = [](char byte) { return (byte & 0xC0) != 0x80; };  // in UTF-8
    if (flags & password) text.assign(std::size_t(std::ranges::count_if(text, begins_letter)), '*');
    QPDFObjectHandle instructions = inherited(annotation, "/DA");
    const std::string font_name = nameOfFont(instructions.isNull() ? form_.getKey("/DA") : instructions);
    QPDFObjectHandle looks = annotation.getKey("/AP"), look = looks.isDictionary() ? looks.getKey("/N") : looks;
    QPDFObjectHandle font = fontOf(form_, look, font_name);
    const std::optional<std::string> value = encoded(text, font);
    const bool is_text = inherited(annotation, "/FT").isNameAndEquals("/Tx");
    const bool is_one_line = is_text ? !(flags & several_lines) : (flags & folded_list) != 0;
    if (!isOutdated(look, is_one_line ? value : std::nullopt, isFormatted(annotation), font_name, font)) return 0;
    if (value) fields_.push_back({annotation, font, font_name, *value});
    else ++lost;
    return (flags & several_lines ? FIELD_OF_LINES : 0) |
           (flags & cells || numberOf(annotation, "/Q") == right ? FIELD_WITH_PLACES : 0);
}

bool EMPTYFIELDS::change()
{
    for (FIELD& field : fields_) {
        field.annotation.replaceKey("/V", QPDFObjectHandle::newString(field.value));
        field.annotation.removeKey("/AP");
        addFont(form_, field.font_name, field.font);
        tellEncoding(field.font);
    }
    return !fields_.empty();
}
