// pdf.inspect DOCUMENT EXACT inks|light PLATES [INK...]: the program behind readPdf. It is a process of its own because
// a hostile document can take libqpdf beyond any stack, memory or time; it has Ghostscript's limits
// (filters/common/limits.h). It answers in lines:
//   page SPOTS MIXTURES OVERPRINT INCOMPLETE DAMAGED WIDTH   for each page
//   spot L A B NAME       a colour that can have a plate; 0 0 0: the document doesn't give it in L*a*b*
//   font NAME             no other font can take its place: the text would be random signs
//   composite NAME        a font whose text no ordinary font can show
//   gothic                Japanese text lacks its fonts, which are all without serifs
//   password              it can't be read without one
//   cut                   it is damaged and lacks its end
//   warning TEXT          for the user
//   error TEXT            it can't be read; the exit code is 1

#include "damage.h"

#include "filters/common/limits.h"

#include <qpdf/QPDF.hh>
#include <qpdf/QPDFExc.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <set>
#include <sstream>

namespace {

constexpr int DEEPEST = 40;  // forms in forms

enum : unsigned {  // what a page, or a part of it, draws with
    SPOTS = 1,
    NAMED_INKS = 2,       // spots, or process inks by name
    OVERPRINT = 4,        // of any colour
    OVERPRINT_NAMED = 8,  // of named inks alone
    INCOMPLETE = 16,      // a gradient or picture that can't be drawn
    MIXTURES = 32,        // colours of several inks, which get no plates
    DAMAGED = 64          // a picture or a drawing whose data aren't what was written
};

// Looks for numbers followed by the operator k or K, which sets a CMYK colour.
class CMYKFINDER : public Pipeline {
public:
    CMYKFINDER() : Pipeline("colours", nullptr) {}
    void write(const unsigned char* data, std::size_t size) override
    {
        for (std::size_t i = 0; i < size; ++i) {
            const unsigned char c = data[i];
            const bool blank = std::strchr(" \t\r\n", c) != nullptr;
            if (blank && state_ == OPERATOR) found = true;
            if ((c >= '0' && c <= '9') || c == '.') state_ = NUMBER;
            else if (blank) state_ = state_ == NUMBER || state_ == AFTER_NUMBER ? AFTER_NUMBER : OTHER;
            else state_ = (c == 'k' || c == 'K') && state_ == AFTER_NUMBER ? OPERATOR : OTHER;
        }
    }
    void finish() override {}
    bool found = false;

private:
    enum { OTHER, NUMBER, AFTER_NUMBER, OPERATOR } state_ = OTHER;
};

bool isProcessInk(const std::string& name)
{
    static const char* const names[] = {"/Cyan", "/Magenta", "/Yellow", "/Black", "/None", "/All"};
    return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

struct LAB {
    double L = 0, a = 0, b = 0;
    bool operator==(const LAB&) const = default;
};

// The last value of a function of one number, where the document has it as it is; else none.
std::vector<double> solidOf(QPDFObjectHandle function)
{
    std::vector<double> solid;
    QPDFObjectHandle dictionary = function.isStream() ? function.getDict() : function;
    if (!dictionary.isDictionary() || !dictionary.getKey("/FunctionType").isInteger()) return solid;
    const auto numbers = [&](const char* key) {
        std::vector<double> list;
        QPDFObjectHandle array = dictionary.getKey(key);
        for (int i = 0; array.isArray() && i < array.getArrayNItems(); ++i)
            list.push_back(array.getArrayItem(i).isNumber() ? array.getArrayItem(i).getNumericValue() : 0);
        return list;
    };
    const long long type = dictionary.getKey("/FunctionType").getIntValue();
    if (type == 2) return numbers("/C1");
    if (type != 0 || !function.isStream()) return solid;
    const std::vector<double> range = numbers("/Range");
    const std::vector<double> decode = dictionary.hasKey("/Decode") ? numbers("/Decode") : range;
    const std::vector<double> size = numbers("/Size"), encode = numbers("/Encode");
    QPDFObjectHandle bits = dictionary.getKey("/BitsPerSample");
    if (size.size() != 1 || !bits.isInteger() || bits.getIntValue() != 8 || decode.size() != range.size()) return solid;
    const std::size_t channels = range.size() / 2;
    const double last = encode.size() == 2 ? encode[1] : size[0] - 1;
    std::shared_ptr<Buffer> samples;
    try {
        samples = function.getStreamData(qpdf_dl_generalized);
    } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
        return solid;
    }
    if (!(last >= 0) || (last + 1) * double(channels) > double(samples->getSize())) return solid;
    const unsigned char* const sample = samples->getBuffer() + std::size_t(last) * channels;
    for (std::size_t i = 0; i < channels; ++i)
        solid.push_back(decode[2 * i] + sample[i] / 255. * (decode[2 * i + 1] - decode[2 * i]));
    return solid;
}

// Which inks of the document get plates: each one; those that stand alone, and what is mixed with an ink of the
// printer; or the printer's inks alone.
enum class PLATES { ALL, SPOTS, PRINTER_INKS };

std::string withoutCase(std::string name)
{
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return name;
}

// Layers may be switched for print alone. Ghostscript draws those that are seen on a screen. False: they are the same.
bool showLayersOfPrint(QPDFObjectHandle catalogue)
{
    QPDFObjectHandle layers = catalogue.getKey("/OCProperties");
    QPDFObjectHandle usual = layers.isDictionary() ? layers.getKey("/D") : layers;
    if (!usual.isDictionary()) return false;
    const auto members = [](QPDFObjectHandle owner, const char* key) {
        QPDFObjectHandle array = owner.isDictionary() ? owner.getKey(key) : owner;
        return array.isArray() ? array.getArrayAsVector() : std::vector<QPDFObjectHandle>{};
    };
    std::map<QPDFObjGen, bool> shown;
    for (QPDFObjectHandle layer : members(usual, "/ON")) shown[layer.getObjGen()] = true;
    for (QPDFObjectHandle layer : members(usual, "/OFF")) shown[layer.getObjGen()] = false;
    bool differs = false;
    for (QPDFObjectHandle automatic : members(usual, "/AS"))
        for (QPDFObjectHandle layer : members(automatic, "/OCGs")) {
            QPDFObjectHandle usage = layer.isDictionary() ? layer.getKey("/Usage") : layer;
            QPDFObjectHandle print = usage.isDictionary() ? usage.getKey("/Print") : usage;
            if (!automatic.getKey("/Event").isNameAndEquals("/Print") || !layer.isIndirect() || !print.isDictionary() ||
                !print.getKey("/PrintState").isName())
                continue;
            const bool printed = print.getKey("/PrintState").isNameAndEquals("/ON");
            bool& seen =
                shown.try_emplace(layer.getObjGen(), !usual.getKey("/BaseState").isNameAndEquals("/OFF")).first->second;
            differs |= seen != printed;
            seen = printed;
        }
    if (!differs) return false;
    QPDFObjectHandle on = QPDFObjectHandle::newArray(), off = QPDFObjectHandle::newArray();
    for (const auto& [layer, seen] : shown) (seen ? on : off).appendItem(catalogue.getOwningQPDF()->getObject(layer));
    usual.replaceKey("/ON", on);
    usual.replaceKey("/OFF", off);
    return true;
}

// Some programs that fill in a form leave the fields as they looked when they were empty, and ask the reader to draw
// them. This is the text that such a field lacks.
std::string textLackedBy(QPDFObjectHandle field)
{
    QPDFObjectHandle look = field.getKey("/AP").getKey("/N"), kind, value;
    for (int depth = 0; field.isDictionary() && depth < DEEPEST; field = field.getKey("/Parent"), ++depth) {
        if (!kind.isInitialized() && field.hasKey("/FT")) kind = field.getKey("/FT");
        if (!value.isInitialized() && field.hasKey("/V")) value = field.getKey("/V");
    }
    const bool shows_text = kind.isInitialized() && (kind.isNameAndEquals("/Tx") || kind.isNameAndEquals("/Ch"));
    if (!shows_text || !look.isStream() || !value.isInitialized() || !value.isString()) return "";
    try {
        const std::shared_ptr<Buffer> data = look.getStreamData(qpdf_dl_generalized);
        const std::string_view drawing(reinterpret_cast<const char*>(data->getBuffer()), data->getSize());
        return drawing.find("Tj") == drawing.npos && drawing.find("TJ") == drawing.npos ? value.getUTF8Value() : "";
    } catch (const std::exception&) {  // it is damaged
        return "";
    }
}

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

// Walks everything that pages draw with. Each object is visited once, whatever number of pages share it.
class WALK {
public:
    WALK(bool in_light, PLATES plates, std::set<std::string> printer_inks)
        : in_light_(in_light), plates_(plates), printer_inks_(std::move(printer_inks))
    {
    }

    unsigned uses(QPDFObjectHandle page)  // what the page inherits is already in the page itself
    {
        const unsigned found = resources(page.getKey("/Resources"), 0) | content(page.getKey("/Contents"));
        group(page);
        unsigned notes = 0;
        QPDFObjectHandle annotations = page.getKey("/Annots");
        for (int i = 0; annotations.isArray() && i < annotations.getArrayNItems(); ++i) {
            QPDFObjectHandle note = annotations.getArrayItem(i);
            if (!note.isDictionary() || !note.getKey("/AP").isDictionary()) continue;
            if (const std::string text = draws_fields ? textLackedBy(note) : ""; !text.empty()) drawField(note, text);
            else notes |= appearance(note.getKey("/AP").getKey("/N"));
        }
        return found | notes;
    }

    // Groups that blend in another colour space change the CMYK values in them, and black text becomes one of four
    // inks.
    void finish()
    {
        if (groups_.empty() || in_light_) return;
        for (QPDFObjectHandle& group : groups_) group.replaceKey("/CS", QPDFObjectHandle::newName("/DeviceCMYK"));
        changed = true;
    }

    // Ghostscript draws a mixture ink by ink when it has a plate for each of its names.
    void renameMixtures()
    {
        if (spots.empty() || in_light_) return;
        for (QPDFObjectHandle& space : mixtures_) {
            QPDFObjectHandle names = space.getArrayItem(1).shallowCopy();
            names.setArrayItem(0, QPDFObjectHandle::newName("/ mixture"));
            space.setArrayItem(1, names);
            while (space.getArrayNItems() > 4) space.eraseItem(4);  // tells more about its inks
            changed = true;
        }
    }

    // Whether anything that was walked so far is in CMYK.
    bool hasCmyk()
    {
        for (; !cmyk_ && searched_ < contents_.size(); ++searched_) {
            CMYKFINDER finder;
            contents_[searched_].pipeStreamData(&finder, 0, qpdf_dl_generalized, true);
            cmyk_ = finder.found;
        }
        return cmyk_;
    }

    // Whether anybody sees text in the fonts that aren't embedded and that nothing can replace.
    bool showsMissingFonts()
    {
        return std::ranges::any_of(texts_, [this](QPDFObjectHandle& text) {
            TEXTFINDER finder(missing_);
            try {
                QPDFObjectHandle::parseContentStream(text, &finder);
            } catch (const std::exception&) {  // it is damaged
                return true;
            }
            return finder.found;
        });
    }

    bool draws_fields = false;  // the document asks its reader for it
    unsigned empty_fields = 0;  // whose text can't be drawn
    bool changed = false;
    std::set<std::string> fonts;            // that nothing can replace
    std::set<std::string> missing_fonts;    // those of them that aren't embedded
    std::set<std::string> composite_fonts;  // by their own names, and by those that pages call them
    std::map<std::string, LAB> spots;       // that can have plates
    // Japanese fonts that aren't embedded, without and with serifs
    bool lacks_gothic = false, lacks_mincho = false;

private:
    // Ghostscript draws fields that have no looks, with one byte a letter.
    void drawField(QPDFObjectHandle field, const std::string& text)
    {
        QPDFObjectHandle value = QPDFObjectHandle::newUnicodeString(text);
        if (value.getStringValue().starts_with("\xFE\xFF")) {
            ++empty_fields;
            return;
        }
        field.replaceKey("/V", value);
        field.removeKey("/AP");
        changed = true;
    }

    unsigned appearance(QPDFObjectHandle look)
    {
        if (look.isStream()) return form(look, 0, false);
        unsigned found = 0;
        if (look.isDictionary())
            for (const std::string& key : look.getKeys())
                if (look.getKey(key).isStream()) found |= form(look.getKey(key), 0, false);
        return found;
    }

    // A mask is made of light, and so are the groups in it.
    unsigned form(QPDFObjectHandle stream, int depth, bool mask)
    {
        return once(stream, [&] {
            if (!mask) group(stream.getDict());
            return content(stream) | resources(stream.getDict().getKey("/Resources"), depth + 1, mask);
        });
    }

    template <class Look> unsigned once(QPDFObjectHandle object, const Look& look)
    {
        if (!object.isIndirect()) return look();
        const auto [place, fresh] = seen_.try_emplace(object.getObjGen(), 0);
        if (fresh) {
            const unsigned found = look();
            seen_[object.getObjGen()] = found;
            return found;
        }
        return place->second;
    }

    void group(QPDFObjectHandle owner)
    {
        QPDFObjectHandle group = owner.getKey("/Group");
        if (!group.isDictionary() || !group.getKey("/S").isNameAndEquals("/Transparency")) return;
        QPDFObjectHandle space = group.getKey("/CS");
        if (!space.isNull() && !space.isNameAndEquals("/DeviceCMYK")) groups_.push_back(group);
    }

    unsigned content(QPDFObjectHandle streams)
    {
        if (streams.isStream() || streams.isArray()) texts_.push_back(streams);
        unsigned found = 0;
        for (QPDFObjectHandle stream : streams.isArray() ? streams.getArrayAsVector() : std::vector{streams}) {
            if (!stream.isStream()) continue;
            contents_.push_back(stream);
            if (isDamagedDrawing(stream, allowance_)) found |= DAMAGED;
        }
        return found;
    }

    unsigned picture(QPDFObjectHandle picture)
    {
        return once(picture, [&] {
            QPDFObjectHandle mask = picture.getDict().getKey("/SMask");
            const bool damaged =
                isDamagedPicture(picture, allowance_) || (mask.isStream() && isDamagedPicture(mask, allowance_));
            return spaceOf(picture.getDict(), "/ColorSpace") | (damaged ? unsigned{DAMAGED} : 0u);
        });
    }

    unsigned resources(QPDFObjectHandle all, int depth, bool mask = false)
    {
        if (!all.isDictionary() || depth > DEEPEST) return 0;
        return once(all, [&] {
            unsigned found = 0;
            QPDFObjectHandle spaces = all.getKey("/ColorSpace");
            if (spaces.isDictionary()) {
                if (spaces.hasKey("/DefaultCMYK") && !in_light_) {
                    spaces.removeKey("/DefaultCMYK");
                    changed = true;
                }
                for (const std::string& key : spaces.getKeys()) found |= spaceOf(spaces, key);
            }
            each(all.getKey("/XObject"), [&](QPDFObjectHandle object) {
                if (!object.isStream()) found |= INCOMPLETE;
                else if (object.getDict().getKey("/Subtype").isNameAndEquals("/Form"))
                    found |= form(object, depth, mask);
                else found |= picture(object);
            });
            each(all.getKey("/Shading"), [&](QPDFObjectHandle shading) { found |= shadingSpace(shading); });
            each(all.getKey("/Pattern"), [&](QPDFObjectHandle pattern) {
                if (pattern.isStream()) found |= form(pattern, depth, mask);
                else if (pattern.isDictionary()) found |= shadingSpace(pattern.getKey("/Shading"));
            });
            each(all.getKey("/ExtGState"), [&](QPDFObjectHandle state) {
                if (state.isDictionary()) found |= overprint(state);
                if (state.isDictionary() && state.getKey("/SMask").isDictionary() &&
                    state.getKey("/SMask").getKey("/G").isStream())
                    form(state.getKey("/SMask").getKey("/G"), depth, true);
            });
            each(all.getKey("/Font"), [&](QPDFObjectHandle font) {
                if (!font.isDictionary()) return;
                if (!font.getKey("/Subtype").isNameAndEquals("/Type3")) return;
                found |= resources(font.getKey("/Resources"), depth + 1, mask);
                softGlyphs(font);
            });
            QPDFObjectHandle fonts = all.getKey("/Font");
            if (fonts.isDictionary())
                for (auto& [key, font] : fonts.getDictAsMap())
                    if (font.isDictionary() && font.hasKey("/DescendantFonts")) compositeFont(key, font);
            return found;
        });
    }

    template <class Look> static void each(QPDFObjectHandle dictionary, const Look& look)
    {
        if (dictionary.isDictionary())  // getKeys leaves out what the file names and doesn't have
            for (const auto& [key, object] : dictionary.getDictAsMap()) look(object);
    }

    static unsigned overprint(QPDFObjectHandle state)
    {
        const auto isTrue = [&](const char* key) {
            return state.getKey(key).isBool() && state.getKey(key).getBoolValue();
        };
        if (!isTrue("/OP") && !isTrue("/op")) return 0;
        QPDFObjectHandle mode = state.getKey("/OPM");
        return mode.isInteger() && mode.getIntValue() == 1 ? OVERPRINT : OVERPRINT_NAMED;
    }

    // Ghostscript keeps glyphs that begin with d1 as plain shapes, without the masks and opacity that make the shadows
    // of letters soft. With d0, it draws each.
    void softGlyphs(QPDFObjectHandle font)
    {
        QPDFObjectHandle resources = font.getKey("/Resources");
        bool soft = false;
        if (resources.isDictionary())
            each(resources.getKey("/ExtGState"), [&](QPDFObjectHandle state) {
                if (!state.isDictionary()) return;
                QPDFObjectHandle opacity = state.getKey("/ca");
                soft |= state.getKey("/SMask").isDictionary() || (opacity.isNumber() && opacity.getNumericValue() < 1);
            });
        if (!soft) return;
        each(font.getKey("/CharProcs"), [this](QPDFObjectHandle glyph) {
            if (!glyph.isStream()) return;
            std::shared_ptr<Buffer> data;
            try {
                data = glyph.getStreamData(qpdf_dl_generalized);
            } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
                return;
            }
            const std::string drawing(reinterpret_cast<const char*>(data->getBuffer()), data->getSize());
            std::istringstream words(drawing);
            std::string x, y, left, bottom, right, top, kind;
            words >> x >> y >> left >> bottom >> right >> top >> kind;
            if (kind != "d1" || words.eof()) return;
            glyph.replaceStreamData(x + ' ' + y + " d0" + drawing.substr(std::size_t(words.tellg())),
                                    QPDFObjectHandle::newNull(), QPDFObjectHandle::newNull());
            changed = true;
        });
    }

    // The numbers in a text mean characters only together with a known collection, or with the font itself.
    void compositeFont(const std::string& key, QPDFObjectHandle font)
    {
        composite_fonts.insert(key.substr(1));
        if (font.getKey("/BaseFont").isName()) composite_fonts.insert(font.getKey("/BaseFont").getName().substr(1));
        QPDFObjectHandle descendants = font.getKey("/DescendantFonts");
        if (!descendants.isArray() || descendants.getArrayNItems() == 0) return;
        QPDFObjectHandle descendant = descendants.getArrayItem(0);
        if (!descendant.isDictionary() || !descendant.getKey("/BaseFont").isName()) return;
        QPDFObjectHandle collection = descendant.getKey("/CIDSystemInfo");
        QPDFObjectHandle ordering =
            collection.isDictionary() ? collection.getKey("/Ordering") : QPDFObjectHandle::newNull();
        const std::string name = ordering.isString() ? ordering.getStringValue() : std::string();
        const std::string own_name = descendant.getKey("/BaseFont").getName().substr(1);
        QPDFObjectHandle descriptor = descendant.getKey("/FontDescriptor");
        const bool described = descriptor.isDictionary();
        const auto holds = [&](const char* file) { return described && descriptor.getKey(file).isStream(); };
        const bool embedded = holds("/FontFile2") || holds("/FontFile3") || holds("/FontFile");
        static const char* const known[] = {"Japan1", "Japan2", "GB1", "CNS1", "Korea1", "KR"};
        if (std::find(std::begin(known), std::end(known), name) != std::end(known)) {
            if (embedded || name != "Japan1") return;
            constexpr long long with_serifs = 2;  // of the flags
            const bool flagged = described && descriptor.getKey("/Flags").isInteger() &&
                                 descriptor.getKey("/Flags").getIntValue() & with_serifs;
            (flagged || withoutCase(own_name).find("min") != own_name.npos ? lacks_mincho : lacks_gothic) = true;
            return;
        }
        fonts.insert(own_name);
        if (embedded) return;
        missing_fonts.insert(own_name);
        missing_.insert(key);
    }

    unsigned shadingSpace(QPDFObjectHandle shading)
    {
        if (!shading.isDictionary() && !shading.isStream()) return INCOMPLETE;
        return once(shading, [&] {
            QPDFObjectHandle dictionary = shading.isStream() ? shading.getDict() : shading;
            return spaceOf(dictionary, "/ColorSpace") |
                   (canBeDrawn(dictionary, shading.isStream()) ? 0u : unsigned{INCOMPLETE});
        });
    }

    static bool canBeDrawn(QPDFObjectHandle shading, bool has_data)
    {
        QPDFObjectHandle type = shading.getKey("/ShadingType");
        if (!type.isInteger() || shading.getKey("/ColorSpace").isNull()) return false;
        constexpr int last_by_function = 3, last = 7;
        const long long number = type.getIntValue();
        if (number > last_by_function) return number <= last && has_data;
        QPDFObjectHandle function = shading.getKey("/Function");
        if (function.isArray()) function = function.getArrayNItems() ? function.getArrayItem(0) : function;
        if (function.isStream()) function = function.getDict();
        if (!function.isDictionary() || !function.getKey("/FunctionType").isInteger()) return false;
        const long long kind = function.getKey("/FunctionType").getIntValue();
        return number >= 1 && (kind == 0 || (kind >= 2 && kind <= 4));
    }

    unsigned spaceOf(QPDFObjectHandle owner, const std::string& key)
    {
        QPDFObjectHandle space = owner.getKey(key);
        unsigned found = 0;
        if (exact(space, found, 0)) {
            owner.replaceKey(key, space);
            changed = true;
        }
        return found;
    }

    unsigned inksOf(QPDFObjectHandle space)
    {
        QPDFObjectHandle names = space.getArrayItem(1);
        std::vector<std::string> inks;
        bool has_spots = false, has_printer_ink = false;
        for (QPDFObjectHandle name : names.isArray() ? names.getArrayAsVector() : std::vector{names}) {
            if (!name.isName() || name.getName() == "/None") continue;
            inks.push_back(name.getName().substr(1));
            has_spots |= !isProcessInk(name.getName());
            has_printer_ink |= printer_inks_.contains(withoutCase(inks.back()));
        }
        if (!has_spots) return NAMED_INKS;
        if (inks.size() > 1 && plates_ != PLATES::ALL && !has_printer_ink) {
            mixtures_.push_back(space);
            return NAMED_INKS | MIXTURES;
        }
        for (const std::string& ink : inks) {
            if (isProcessInk('/' + ink)) continue;
            LAB& lab = spots[ink];
            if (inks.size() == 1 && lab == LAB{}) lab = labOf(space);
        }
        return has_printer_ink || plates_ != PLATES::PRINTER_INKS ? NAMED_INKS | SPOTS : NAMED_INKS;
    }

    static LAB labOf(QPDFObjectHandle space)
    {
        QPDFObjectHandle shown = space.getArrayNItems() > 3 ? space.getArrayItem(2) : QPDFObjectHandle::newNull();
        if (!shown.isArray() || !shown.getArrayNItems() || !shown.getArrayItem(0).isNameAndEquals("/Lab")) return {};
        const std::vector<double> solid = solidOf(space.getArrayItem(3));
        return solid.size() == 3 ? LAB{solid[0], solid[1], solid[2]} : LAB{};
    }

    // True: `space` is now a plain one that must take the old one's place.
    bool exact(QPDFObjectHandle& space, unsigned& found, int depth)
    {
        if (space.isNameAndEquals("/DeviceCMYK")) cmyk_ = true;
        if (!space.isArray() || space.getArrayNItems() < 2 || depth > 4) return false;
        QPDFObjectHandle kind = space.getArrayItem(0);
        if (kind.isNameAndEquals("/ICCBased")) {
            QPDFObjectHandle profile = space.getArrayItem(1);
            if (!profile.isStream() || !profile.getDict().getKey("/N").isInteger() ||
                profile.getDict().getKey("/N").getIntValue() != 4)
                return false;
            cmyk_ = true;
            if (in_light_) return false;
            space = QPDFObjectHandle::newName("/DeviceCMYK");
            return true;
        }
        int inner = 1;
        if (kind.isNameAndEquals("/Separation") || kind.isNameAndEquals("/DeviceN")) {
            found |= inksOf(space);
            inner = 2;
        } else if (!kind.isNameAndEquals("/Indexed") && !kind.isNameAndEquals("/Pattern")) {
            return false;
        }
        QPDFObjectHandle base = space.getArrayItem(inner);
        if (exact(base, found, depth + 1)) {
            space.setArrayItem(inner, base);
            changed = true;
        }
        return false;
    }

    std::map<QPDFObjGen, unsigned> seen_;  // and what it leads to
    std::vector<QPDFObjectHandle> groups_, contents_, mixtures_;
    std::vector<QPDFObjectHandle> texts_;  // the contents again, those of a page as one
    std::set<std::string> missing_;        // fonts, by the names that pages call them
    std::size_t searched_ = 0;             // of the contents
    std::uint64_t allowance_ = 1 << 30;    // of damage.h
    bool cmyk_ = false;
    const bool in_light_;  // nothing is drawn with inks
    const PLATES plates_;
    const std::set<std::string> printer_inks_;  // in lower case
};

// The end of a PDF file has a mark, which some programs follow with a little more. Without it the file is whole if the
// table of its objects is there, which comes last: as text with a trailer, or as an object of its own.
bool lacksEnd(const char* path)
{
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    file.seekg(-std::min<std::streamoff>(file.tellg(), 64 << 10), std::ios::end);
    if (!file) return false;
    const std::string tail(std::istreambuf_iterator<char>(file), {});
    if (tail.find("%%EOF") != tail.npos) return false;
    const std::size_t last_end = tail.rfind("endobj"), last_begin = tail.rfind(" obj", last_end);
    if (last_end == tail.npos || last_begin == tail.npos) return true;
    const std::size_t trailer = tail.find("trailer", last_end), table = tail.find("/XRef", last_begin);
    return (trailer == tail.npos || tail.find(">>", trailer) == tail.npos) && table > last_end;
}

double pageWidth(QPDFObjectHandle page)
{
    QPDFObjectHandle box = page.getKey("/CropBox");
    if (!box.isRectangle()) box = page.getKey("/MediaBox");
    if (!box.isRectangle()) return 0;
    const QPDFObjectHandle::Rectangle r = box.getArrayAsRectangle();
    const int turned = page.getKey("/Rotate").isInteger() ? page.getKey("/Rotate").getIntValueAsInt() : 0;
    const double unit = page.getKey("/UserUnit").isNumber() ? page.getKey("/UserUnit").getNumericValue() : 1;
    return std::abs(turned % 180 ? r.ury - r.lly : r.urx - r.llx) * unit / 72;
}

void say(const char* kind, const std::exception& error)
{
    const std::string_view text = error.what();
    std::cout << kind << ' ' << text.substr(0, text.find('\n')) << '\n';
}

void write(QPDF& pdf, const std::string& path)
{
    try {
        QPDFWriter writer(pdf, path.c_str());
        writer.setStreamDataMode(qpdf_s_preserve);
        writer.setPreserveEncryption(false);
        writer.write();
    } catch (const std::exception& error) {  // the original will do
        say("warning Parts of the document may look different, since no copy of it can be written:", error);
        std::filesystem::remove(path);
    }
}

void inspect(const char* path, const char* exact, bool in_light, bool cut, WALK walk)
{
    QPDF pdf;
    pdf.setSuppressWarnings(true);
    pdf.setAttemptRecovery(!cut);
    pdf.processFile(path);
    QPDFPageDocumentHelper pages(pdf);
    pages.pushInheritedAttributesToPage();
    QPDFObjectHandle form = pdf.getRoot().getKey("/AcroForm");
    walk.draws_fields = form.isDictionary() && form.getKey("/NeedAppearances").isBool() &&
                        form.getKey("/NeedAppearances").getBoolValue();
    walk.changed = showLayersOfPrint(pdf.getRoot());
    for (const QPDFPageObjectHelper& page : pages.getAllPages()) {
        const unsigned uses = walk.uses(page.getObjectHandle());
        // Only where the page isn't drawn with inks, overprinting has to be known of.
        const bool overprint =
            in_light && (uses & OVERPRINT || (uses & OVERPRINT_NAMED && uses & NAMED_INKS)) && walk.hasCmyk();
        std::cout << "page " << !!(uses & SPOTS) << ' ' << !!(uses & MIXTURES) << ' ' << overprint << ' '
                  << !!(uses & INCOMPLETE) << ' ' << !!(uses & DAMAGED) << ' ' << pageWidth(page.getObjectHandle())
                  << '\n';
    }
    for (const auto& [name, lab] : walk.spots)
        if (name.find('\n') == name.npos)
            std::cout << "spot " << lab.L << ' ' << lab.a << ' ' << lab.b << ' ' << name << '\n';
    if (!walk.missing_fonts.empty() && !walk.showsMissingFonts())
        for (const std::string& font : walk.missing_fonts) walk.fonts.erase(font);
    for (const std::string& font : walk.fonts) std::cout << "font " << font << '\n';
    for (const std::string& font : walk.composite_fonts) std::cout << "composite " << font << '\n';
    if (walk.empty_fields)
        std::cout << "warning Form fields whose text can't be printed: " << walk.empty_fields
                  << ". Print the form into a new PDF file and send that\n";
    if (walk.lacks_gothic && !walk.lacks_mincho) std::cout << "gothic\n";
    walk.finish();
    walk.renameMixtures();
    if (walk.changed) write(pdf, exact);
}

}  // namespace

int main(int argc, char** argv)
{
    if (argc < 5) return 2;
    keepToLimits();
    const bool in_light = std::string_view(argv[3]) == "light";
    const std::string_view plates = argv[4];
    std::set<std::string> printer_inks;
    for (int i = 5; i < argc; ++i) printer_inks.insert(withoutCase(argv[i]));
    const bool cut = lacksEnd(argv[1]);
    try {
        inspect(argv[1], argv[2], in_light, cut,
                WALK(in_light,
                     plates == "all"     ? PLATES::ALL
                     : plates == "spots" ? PLATES::SPOTS
                                         : PLATES::PRINTER_INKS,
                     std::move(printer_inks)));
    } catch (const std::exception& error) {
        const auto* const known = dynamic_cast<const QPDFExc*>(&error);
        const bool locked = known && known->getErrorCode() == qpdf_e_password;
        if (!locked && !cut) {
            say("error", error);
            return 1;
        }
        std::cout << (locked ? "password\n" : "cut\n");
    }
}
