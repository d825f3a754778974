// pdf.inspect DOCUMENT EXACT: the program behind readPdf. It is a process of its own because a hostile document can
// take libqpdf beyond any stack, memory or time; it has Ghostscript's limits (preload/resources.h). It answers in
// lines:
//   page SPOTS WIDTH      for each page
//   password              it can't be read without one
//   cut                   it is damaged and lacks its end
//   warning TEXT          EXACT is needed, but can't be written
//   error TEXT            it can't be read; the exit code is 1

#define POINTERHOLDER_TRANSITION 4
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

namespace {

constexpr int DEEPEST = 40;  // forms in forms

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

// Walks everything that pages draw with. Each object is visited once, whatever number of pages share it.
class WALK {
public:
    bool spots(QPDFObjectHandle page)  // what the page inherits is already in the page itself
    {
        const bool found = resources(page.getKey("/Resources"), 0);
        group(page);
        content(page.getKey("/Contents"));
        bool notes = false;
        QPDFObjectHandle annotations = page.getKey("/Annots");
        for (int i = 0; annotations.isArray() && i < annotations.getArrayNItems(); ++i) {
            QPDFObjectHandle note = annotations.getArrayItem(i);
            if (note.isDictionary() && note.getKey("/AP").isDictionary())
                notes |= appearance(note.getKey("/AP").getKey("/N"));
        }
        return found | notes;
    }

    // Groups that blend in another colour space change the CMYK values in them. Pages without any stay as they are.
    void finish()
    {
        if (groups_.empty()) return;
        for (std::size_t i = 0; !cmyk_ && i < contents_.size(); ++i) {
            CMYKFINDER finder;
            contents_[i].pipeStreamData(&finder, 0, qpdf_dl_generalized, true);
            cmyk_ = finder.found;
        }
        for (QPDFObjectHandle& group : groups_)
            if (cmyk_) {
                group.replaceKey("/CS", QPDFObjectHandle::newName("/DeviceCMYK"));
                changed = true;
            }
    }

    bool changed = false;

private:
    bool appearance(QPDFObjectHandle look)
    {
        if (look.isStream()) return form(look, 0, false);
        bool found = false;
        if (look.isDictionary())
            for (const std::string& key : look.getKeys())
                if (look.getKey(key).isStream()) found |= form(look.getKey(key), 0, false);
        return found;
    }

    bool form(QPDFObjectHandle stream, int depth, bool mask)
    {
        return once(stream, [&] {
            if (!mask) group(stream.getDict());
            content(stream);
            return resources(stream.getDict().getKey("/Resources"), depth + 1);
        });
    }

    template <class Look> bool once(QPDFObjectHandle object, const Look& look)
    {
        if (!object.isIndirect()) return look();
        const auto [place, fresh] = seen_.try_emplace(object.getObjGen(), false);
        if (fresh) {
            const bool found = look();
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

    void content(QPDFObjectHandle streams)
    {
        if (streams.isStream()) contents_.push_back(streams);
        for (int i = 0; streams.isArray() && i < streams.getArrayNItems(); ++i)
            if (streams.getArrayItem(i).isStream()) contents_.push_back(streams.getArrayItem(i));
    }

    bool resources(QPDFObjectHandle all, int depth)
    {
        if (!all.isDictionary() || depth > DEEPEST) return false;
        return once(all, [&] {
            bool found = false;
            QPDFObjectHandle spaces = all.getKey("/ColorSpace");
            if (spaces.isDictionary()) {
                if (spaces.hasKey("/DefaultCMYK")) {
                    spaces.removeKey("/DefaultCMYK");
                    changed = true;
                }
                for (const std::string& key : spaces.getKeys()) found |= spaceOf(spaces, key);
            }
            each(all.getKey("/XObject"), [&](QPDFObjectHandle object) {
                if (!object.isStream()) return;
                if (object.getDict().getKey("/Subtype").isNameAndEquals("/Form")) found |= form(object, depth, false);
                else found |= once(object, [&] { return spaceOf(object.getDict(), "/ColorSpace"); });
            });
            each(all.getKey("/Shading"), [&](QPDFObjectHandle shading) { found |= shadingSpace(shading); });
            each(all.getKey("/Pattern"), [&](QPDFObjectHandle pattern) {
                if (pattern.isStream()) found |= form(pattern, depth, false);
                else if (pattern.isDictionary()) found |= shadingSpace(pattern.getKey("/Shading"));
            });
            each(all.getKey("/ExtGState"), [&](QPDFObjectHandle state) {
                if (state.isDictionary() && state.getKey("/SMask").isDictionary() &&
                    state.getKey("/SMask").getKey("/G").isStream())
                    form(state.getKey("/SMask").getKey("/G"), depth, true);
            });
            each(all.getKey("/Font"), [&](QPDFObjectHandle font) {
                if (font.isDictionary() && font.getKey("/Subtype").isNameAndEquals("/Type3"))
                    found |= resources(font.getKey("/Resources"), depth + 1);
            });
            return found;
        });
    }

    template <class Look> static void each(QPDFObjectHandle dictionary, const Look& look)
    {
        if (dictionary.isDictionary())
            for (const std::string& key : dictionary.getKeys()) look(dictionary.getKey(key));
    }

    bool shadingSpace(QPDFObjectHandle shading)
    {
        if (!shading.isDictionary() && !shading.isStream()) return false;
        return once(shading, [&] { return spaceOf(shading.isStream() ? shading.getDict() : shading, "/ColorSpace"); });
    }

    bool spaceOf(QPDFObjectHandle owner, const std::string& key)
    {
        QPDFObjectHandle space = owner.getKey(key);
        bool found = false;
        if (exact(space, found, 0)) {
            owner.replaceKey(key, space);
            changed = true;
        }
        return found;
    }

    // True: `space` is now a plain one that must take the old one's place.
    bool exact(QPDFObjectHandle& space, bool& spots, int depth)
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
            space = QPDFObjectHandle::newName("/DeviceCMYK");
            return true;
        }
        int inner = 1;
        if (kind.isNameAndEquals("/Separation") || kind.isNameAndEquals("/DeviceN")) {
            QPDFObjectHandle names = space.getArrayItem(1);
            if (names.isName()) spots |= !isProcessInk(names.getName());
            for (int i = 0; names.isArray() && i < names.getArrayNItems(); ++i)
                spots |= names.getArrayItem(i).isName() && !isProcessInk(names.getArrayItem(i).getName());
            inner = 2;
        } else if (!kind.isNameAndEquals("/Indexed") && !kind.isNameAndEquals("/Pattern")) {
            return false;
        }
        QPDFObjectHandle base = space.getArrayItem(inner);
        if (exact(base, spots, depth + 1)) {
            space.setArrayItem(inner, base);
            changed = true;
        }
        return false;
    }

    std::map<QPDFObjGen, bool> seen_;  // and whether it leads to a spot colour
    std::vector<QPDFObjectHandle> groups_, contents_;
    bool cmyk_ = false;
};

// The end of a PDF file has a mark, which some programs follow with a little more.
bool lacksEnd(const char* path)
{
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    file.seekg(-std::min<std::streamoff>(file.tellg(), 64 << 10), std::ios::end);
    return file && std::string(std::istreambuf_iterator<char>(file), {}).find("%%EOF") == std::string::npos;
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
        say("warning", error);
        std::filesystem::remove(path);
    }
}

void inspect(const char* path, const char* exact, bool cut)
{
    QPDF pdf;
    pdf.setSuppressWarnings(true);
    pdf.setAttemptRecovery(!cut);
    pdf.processFile(path);
    QPDFPageDocumentHelper pages(pdf);
    pages.pushInheritedAttributesToPage();
    WALK walk;
    for (const QPDFPageObjectHelper& page : pages.getAllPages())
        std::cout << "page " << walk.spots(page.getObjectHandle()) << ' ' << pageWidth(page.getObjectHandle()) << '\n';
    if (!*exact) return;
    walk.finish();
    if (walk.changed) write(pdf, exact);
}

}  // namespace

int main(int argc, char** argv)
{
    if (argc != 3) return 2;
    const bool cut = lacksEnd(argv[1]);
    try {
        inspect(argv[1], argv[2], cut);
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
