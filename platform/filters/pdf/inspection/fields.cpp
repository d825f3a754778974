#include "fields.h"

#include <algorithm>

namespace {

// A list may show other texts than the values that it gives to programs.
std::string shownFor(const std::string& value, QPDFObjectHandle options)
{
    if (options.isInitialized() && options.isArray())
        for (QPDFObjectHandle& option : options.getArrayAsVector())
            if (option.isArray() && option.getArrayNItems() == 2 && option.getArrayItem(0).isString() &&
                option.getArrayItem(1).isString() && option.getArrayItem(0).getUTF8Value() == value)
                return option.getArrayItem(1).getUTF8Value();
    return value;
}

// The text that the field has and doesn't show.
std::string textLackedBy(QPDFObjectHandle field)
{
    QPDFObjectHandle looks = field.getKey("/AP"), kind, value, options;
    QPDFObjectHandle look = looks.isDictionary() ? looks.getKey("/N") : looks;
    for (int depth = 0; field.isDictionary() && depth < DEEPEST; field = field.getKey("/Parent"), ++depth) {
        if (!kind.isInitialized() && field.hasKey("/FT")) kind = field.getKey("/FT");
        if (!value.isInitialized() && field.hasKey("/V")) value = field.getKey("/V");
        if (!options.isInitialized() && field.hasKey("/Opt")) options = field.getKey("/Opt");
    }
    const bool shows_text = kind.isInitialized() && (kind.isNameAndEquals("/Tx") || kind.isNameAndEquals("/Ch"));
    if (!shows_text || !value.isInitialized() || !value.isString()) return "";
    const std::string text = shownFor(value.getUTF8Value(), options);
    if (!look.isStream()) return text;
    try {
        const std::shared_ptr<Buffer> data = look.getStreamData(qpdf_dl_generalized);
        const std::string_view drawing(reinterpret_cast<const char*>(data->getBuffer()), data->getSize());
        return drawing.find("Tj") == drawing.npos && drawing.find("TJ") == drawing.npos ? text : "";
    } catch (const std::exception&) {  // it is damaged
        return "";
    }
}

long long numberOf(QPDFObjectHandle field, const char* key)
{
    for (int depth = 0; field.isDictionary() && depth < DEEPEST; field = field.getKey("/Parent"), ++depth)
        if (field.getKey(key).isInteger()) return field.getKey(key).getIntValue();
    return 0;
}

}  // namespace

EMPTYFIELDS::EMPTYFIELDS(QPDFObjectHandle catalogue)
{
    QPDFObjectHandle form = catalogue.getKey("/AcroForm");
    reader_draws_ = form.isDictionary() && form.getKey("/NeedAppearances").isBool() &&
                    form.getKey("/NeedAppearances").getBoolValue();
}

// Ghostscript draws fields that have no looks, with one byte a letter.
USES EMPTYFIELDS::annotation(QPDFObjectHandle annotation)
{
    std::string text = reader_draws_ || !annotation.hasKey("/AP") ? textLackedBy(annotation) : "";
    if (text.empty()) return 0;
    constexpr long long several_lines = 1 << 12, password = 1 << 13, cells = 1 << 24, right = 2;
    const long long flags = numberOf(annotation, "/Ff");
    const auto begins_letter = [](char byte) { return (byte & 0xC0) != 0x80; };  // in UTF-8
    if (flags & password) text.assign(std::size_t(std::ranges::count_if(text, begins_letter)), '*');
    QPDFObjectHandle value = QPDFObjectHandle::newUnicodeString(text);
    if (value.getStringValue().starts_with("\xFE\xFF")) ++lost;
    else fields_.push_back({annotation, value});
    return (flags & several_lines ? FIELD_OF_LINES : 0) |
           (flags & cells || numberOf(annotation, "/Q") == right ? FIELD_WITH_PLACES : 0);
}

bool EMPTYFIELDS::change()
{
    for (FIELD& field : fields_) {
        field.annotation.replaceKey("/V", field.value);
        field.annotation.removeKey("/AP");
    }
    return !fields_.empty();
}
