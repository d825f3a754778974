#include "fonts.h"

#include "inks.h"

#include "filters/common/limits.h"
#include "filters/pdf/standard_fonts.h"

#include <algorithm>
#include <array>

namespace {

// The font within a composite one that has its letters. Null: it isn't composite, or damaged.
QPDFObjectHandle lettersOf(QPDFObjectHandle font)
{
    QPDFObjectHandle descendants = font.isDictionary() ? font.getKey("/DescendantFonts") : font;
    QPDFObjectHandle letters =
        descendants.isArray() && descendants.getArrayNItems() ? descendants.getArrayItem(0) : descendants;
    return letters.isDictionary() && letters.getKey("/BaseFont").isName() ? letters : QPDFObjectHandle::newNull();
}

std::string nameOf(QPDFObjectHandle font) { return font.getKey("/BaseFont").getName().substr(1); }

bool isEmbedded(QPDFObjectHandle font) { return !embeddedDataOf(font).isNull(); }

// Programs that embed only the letters in use number them anew, and call the font "ABCDEF+Name".
bool isPart(const std::string& name)
{
    constexpr std::size_t letters = 6;
    return name.size() > letters && name[letters] == '+' &&
           std::all_of(name.begin(), name.begin() + letters, [](char c) { return c >= 'A' && c <= 'Z'; });
}

// Whether text is seen that is written in one of these fonts. Scans have their words behind the picture.
class TEXTFINDER : public QPDFObjectHandle::ParserCallbacks {
public:
    TEXTFINDER(const std::set<std::string>& fonts, QPDFObjectHandle resources)
    {
        if (!resources.isDictionary()) return;
        forEach(resources.getKey("/Font"), [&](const std::string& name, QPDFObjectHandle font) {
            QPDFObjectHandle letters = lettersOf(font);
            if (!letters.isNull() && fonts.contains(nameOf(letters))) called_.insert(name);
        });
    }
    void handleObject(QPDFObjectHandle object) override
    {
        if (!object.isOperator()) return operands_.push_back(object);
        const std::string name = object.getOperatorValue();
        if (name == "q") saved_.push_back(now_);
        if (name == "Q" && !saved_.empty()) {
            now_ = saved_.back();
            saved_.pop_back();
        }
        if (name == "Tf" && operands_.size() == 2 && operands_[0].isName())
            now_.in_font = called_.contains(operands_[0].getName());
        if (name == "Tr" && operands_.size() == 1)
            now_.invisible = operands_[0].isInteger() && operands_[0].getIntValue() == 3;
        found |= (name == "Tj" || name == "TJ" || name == "'" || name == "\"") && now_.in_font && !now_.invisible;
        operands_.clear();
    }
    void handleEOF() override {}
    bool looks() const { return !called_.empty(); }
    bool found = false;

private:
    struct STATE {
        bool in_font = false, invisible = false;
    };
    std::set<std::string> called_;  // by the drawing
    std::vector<QPDFObjectHandle> operands_;
    std::vector<STATE> saved_;
    STATE now_;
};

}  // namespace

QPDFObjectHandle embeddedDataOf(QPDFObjectHandle font)
{
    if (QPDFObjectHandle letters = lettersOf(font); !letters.isNull()) font = letters;
    QPDFObjectHandle descriptor = font.isDictionary() ? font.getKey("/FontDescriptor") : font;
    if (descriptor.isDictionary())
        for (const char* const file : {"/FontFile", "/FontFile2", "/FontFile3"})
            if (descriptor.getKey(file).isStream()) return descriptor.getKey(file);
    return QPDFObjectHandle::newNull();
}

USES FONTFINDER::drawing(QPDFObjectHandle streams, QPDFObjectHandle resources)
{
    texts_.push_back({streams, resources});
    return 0;
}

// The numbers in a text mean characters only together with a known collection, or with the font itself.
USES FONTFINDER::font(const std::string& name, QPDFObjectHandle font)
{
    const std::string base = font.getKey("/BaseFont").isName() ? nameOf(font) : "";
    if (!base.empty() && !font.hasKey("/DescendantFonts") && !isEmbedded(font)) replaced_.push_back(font);
    if (!font.hasKey("/DescendantFonts") && !(isPart(base) && isEmbedded(font))) return 0;
    with_own_numbers.insert({name.substr(1), base});
    if (!font.hasKey("/DescendantFonts")) return 0;
    QPDFObjectHandle letters = lettersOf(font);
    if (letters.isNull()) return 0;
    QPDFObjectHandle collection = letters.getKey("/CIDSystemInfo");
    QPDFObjectHandle ordering =
        collection.isDictionary() ? collection.getKey("/Ordering") : QPDFObjectHandle::newNull();
    const std::string characters = ordering.isString() ? ordering.getStringValue() : std::string();
    const std::string own_name = nameOf(letters);
    const bool embedded = isEmbedded(letters);
    static const char* const known[] = {"Japan1", "Japan2", "GB1", "CNS1", "Korea1", "KR"};
    if (std::find(std::begin(known), std::end(known), characters) != std::end(known)) {
        if (embedded || characters != "Japan1") return 0;
        constexpr long long with_serifs = 2;  // of the flags
        QPDFObjectHandle descriptor = letters.getKey("/FontDescriptor");
        const bool flagged = descriptor.isDictionary() && descriptor.getKey("/Flags").isInteger() &&
                             descriptor.getKey("/Flags").getIntValue() & with_serifs;
        (flagged || withoutCase(own_name).find("min") != own_name.npos ? lacks_mincho_ : lacks_gothic_) = true;
        return 0;
    }
    irreplaceable_.insert(own_name);
    if (embedded) return 0;
    not_embedded_.insert(own_name);
    return 0;
}

bool FONTFINDER::showsMissing()
{
    return std::ranges::any_of(texts_, [this](TEXT& text) {
        restartTimeLimit();
        TEXTFINDER finder(not_embedded_, text.resources);
        if (!finder.looks()) return false;
        try {
            QPDFObjectHandle::parseContentStream(text.streams, &finder);
        } catch (const std::exception&) {  // it is damaged
            return true;
        }
        return finder.found;
    });
}

std::set<std::string> FONTFINDER::irreplaceable()
{
    std::set<std::string> fonts = irreplaceable_;
    if (!not_embedded_.empty() && !showsMissing())
        for (const std::string& font : not_embedded_) fonts.erase(font);
    return fonts;
}

// For a font that isn't embedded, Ghostscript's older reader looks for one like it, by the name and by the flags in the
// font's description. It doesn't look at the flag of letters that are all equally wide, and without a description it
// takes Courier for any name that it doesn't know.
bool FONTFINDER::change()
{
    constexpr long long equally_wide = 1, with_latin_letters = 32;  // of the flags
    bool changed = false;
    for (QPDFObjectHandle& font : replaced_) {
        const std::string name = nameOf(font);
        QPDFObjectHandle description = font.getKey("/FontDescriptor");
        if (!description.isDictionary()) {
            if (isStandardFont(name)) continue;
            description = QPDFObjectHandle::parse("<</Type/FontDescriptor>>");
            description.replaceKey("/FontName", font.getKey("/BaseFont"));
            description.replaceKey("/Flags", QPDFObjectHandle::newInteger(with_latin_letters));
            font.replaceKey("/FontDescriptor", description);
        } else if (description.getKey("/Flags").isInteger() &&
                   description.getKey("/Flags").getIntValue() & equally_wide && name.find("Cour") == name.npos) {
            description.replaceKey("/FontName", QPDFObjectHandle::newName("/Courier-" + name));
        } else {
            continue;
        }
        changed = true;
    }
    return changed;
}
