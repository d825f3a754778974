#include "fonts.h"

#include "inks.h"

#include <algorithm>

namespace {

// Whether text is seen that is written in a font with one of these names. Scans have their words behind the picture.
class TEXTFINDER : public QPDFObjectHandle::ParserCallbacks {
public:
    explicit TEXTFINDER(const std::set<std::string>& fonts) : fonts_(fonts) {}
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
            now_.in_font = fonts_.contains(operands_[0].getName());
        if (name == "Tr" && operands_.size() == 1)
            now_.invisible = operands_[0].isInteger() && operands_[0].getIntValue() == 3;
        found |= (name == "Tj" || name == "TJ" || name == "'" || name == "\"") && now_.in_font && !now_.invisible;
        operands_.clear();
    }
    void handleEOF() override {}
    bool found = false;

private:
    struct STATE {
        bool in_font = false, invisible = false;
    };
    const std::set<std::string>& fonts_;
    std::vector<QPDFObjectHandle> operands_;
    std::vector<STATE> saved_;
    STATE now_;
};

}  // namespace

USES FONTFINDER::drawing(QPDFObjectHandle streams)
{
    texts_.push_back(streams);
    return 0;
}

// The numbers in a text mean characters only together with a known collection, or with the font itself.
USES FONTFINDER::font(const std::string& name, QPDFObjectHandle font)
{
    if (!font.hasKey("/DescendantFonts")) return 0;
    composite.insert(name.substr(1));
    if (font.getKey("/BaseFont").isName()) composite.insert(font.getKey("/BaseFont").getName().substr(1));
    QPDFObjectHandle descendants = font.getKey("/DescendantFonts");
    if (!descendants.isArray() || descendants.getArrayNItems() == 0) return 0;
    QPDFObjectHandle descendant = descendants.getArrayItem(0);
    if (!descendant.isDictionary() || !descendant.getKey("/BaseFont").isName()) return 0;
    QPDFObjectHandle collection = descendant.getKey("/CIDSystemInfo");
    QPDFObjectHandle ordering =
        collection.isDictionary() ? collection.getKey("/Ordering") : QPDFObjectHandle::newNull();
    const std::string characters = ordering.isString() ? ordering.getStringValue() : std::string();
    const std::string own_name = descendant.getKey("/BaseFont").getName().substr(1);
    QPDFObjectHandle descriptor = descendant.getKey("/FontDescriptor");
    const bool described = descriptor.isDictionary();
    const auto holds = [&](const char* file) { return described && descriptor.getKey(file).isStream(); };
    const bool embedded = holds("/FontFile2") || holds("/FontFile3") || holds("/FontFile");
    static const char* const known[] = {"Japan1", "Japan2", "GB1", "CNS1", "Korea1", "KR"};
    if (std::find(std::begin(known), std::end(known), characters) != std::end(known)) {
        if (embedded || characters != "Japan1") return 0;
        constexpr long long with_serifs = 2;  // of the flags
        const bool flagged = described && descriptor.getKey("/Flags").isInteger() &&
                             descriptor.getKey("/Flags").getIntValue() & with_serifs;
        (flagged || withoutCase(own_name).find("min") != own_name.npos ? lacks_mincho_ : lacks_gothic_) = true;
        return 0;
    }
    irreplaceable_.insert(own_name);
    if (embedded) return 0;
    not_embedded_.insert(own_name);
    called_.insert(name);
    return 0;
}

bool FONTFINDER::showsMissing()
{
    return std::ranges::any_of(texts_, [this](QPDFObjectHandle& text) {
        TEXTFINDER finder(called_);
        try {
            QPDFObjectHandle::parseContentStream(text, &finder);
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
