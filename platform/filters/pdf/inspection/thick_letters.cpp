/*
 * Turns black RGB lines around letters into grey ones by rewriting the drawings that have them.
 * During the walk, drawing() only searches the bytes for a text mode that strokes, and keeps what
 * seems to have one. change() then runs each kept drawing through a tokenizer into GREYSTROKES,
 * which follows the graphics state and wraps the operators that show text. A drawing is replaced
 * only if all its streams were unpacked and something in it changed.
 */
#include "thick_letters.h"

#include "operations.h"

#include <qpdf/Pl_Concatenate.hh>
#include <qpdf/Pl_Function.hh>
#include <qpdf/Pl_QPDFTokenizer.hh>
#include <qpdf/Pl_String.hh>

#include <algorithm>
#include <string_view>

namespace {

constexpr std::string_view MODES_THAT_STROKE = "1256";

struct LOOK {
    bool strokes_letters = false;  // or so it seems
    std::uint64_t size = 0;        // bytes
};

// Most drawings have nothing to find, and this takes much less time than to understand them. They come in pieces.
LOOK lookAt(QPDFObjectHandle streams)
{
    constexpr std::size_t longest = 8;  // of what is looked for, with its blanks
    LOOK seen;
    std::string text;
    Pl_Function look("drawing", nullptr, [&](const unsigned char* data, std::size_t size) {
        seen.size += size;
        if (seen.strokes_letters) return;
        // The last 8 bytes of the piece before stay, so a "2 T" at its end and an "r" at the start
        // of the next are still found together.
        text.erase(0, text.size() - std::min(text.size(), longest));
        text.append(reinterpret_cast<const char*>(data), size);
        for (std::size_t at = text.find("Tr"); at != text.npos; at = text.find("Tr", at + 1)) {
            // In "2 Tr" this steps back over the blank to the 2. A Tr inside a text may match too,
            // but GREYSTROKES decides later by the operators themselves.
            const std::size_t mode = at ? text.find_last_not_of(" \t\r\n", at - 1) : text.npos;
            seen.strokes_letters |= mode != text.npos && MODES_THAT_STROKE.find(text[mode]) != text.npos;
        }
    });
    for (QPDFObjectHandle& stream : partsOf(streams))
        if (stream.isStream()) stream.pipeStreamData(&look, 0, qpdf_dl_generalized, true);
    return seen;
}

class GREYSTROKES final : public OPERATIONFILTER {
public:
    explicit GREYSTROKES(QPDFObjectHandle resources) : spaces_(resources.getKey("/ColorSpace")) {}

    bool changed = false;

private:
    struct STATE {
        std::string rgb;  // the name of the colour space of lines; empty: it isn't RGB, or a form inherits it
        bool is_black = false, strokes_letters = false;
    };

    void understand(const std::string& name) override
    {
        const auto isBlack = [&] {
            // Operands such as 0, 0.0 or -0 are black; .1 isn't, nor is the name of a pattern.
            return std::ranges::all_of(
                operands_, [](const std::string& value) { return value.find_first_not_of("+-.0") == value.npos; });
        };
        if (name == "q") saved_.push_back(now_);
        else if (name == "Q" && !saved_.empty()) {
            now_ = saved_.back();
            saved_.pop_back();
        } else if (name == "Tr")
            now_.strokes_letters = !operands_.empty() && MODES_THAT_STROKE.find(operands_.back()) != std::string::npos;
        else if (name == "G" || name == "K") now_.rgb.clear();
        else if (name == "RG") {
            now_.rgb = "/DeviceRGB";
            now_.is_black = isBlack();
        } else if (name == "CS") {
            now_.rgb = !operands_.empty() && isRgbHere(operands_.back()) ? operands_.back() : "";
            now_.is_black = true;  // until another colour is set
        } else if (name == "SC" || name == "SCN") now_.is_black = !now_.rgb.empty() && isBlack();
        else if (name == "Tj" || name == "TJ" || name == "'" || name == "\"") strokeInGrey();
    }

    bool isRgbHere(const std::string& name)
    {
        return name == "/DeviceRGB" || (spaces_.isDictionary() && isRgb(spaces_.getKey(name)));
    }

    void strokeInGrey()
    {
        if (!now_.strokes_letters || !now_.is_black || now_.rgb.empty()) return;
        // In DeviceRGB the operation then stands between "0 G" and "/DeviceRGB CS". CS also sets
        // the first colour of the space, which is black, so the state agrees with now_ again and
        // no values need to follow.
        operation_ = " 0 G " + operation_ + ' ' + QPDFObjectHandle::newName(now_.rgb).unparse() + " CS";
        changed = true;
    }

    QPDFObjectHandle spaces_;
    std::vector<STATE> saved_;
    STATE now_;
};

}  // namespace

USES THICKLETTERS::drawing(QPDFObjectHandle streams, QPDFObjectHandle resources)
{
    if (!resources.isDictionary() || !resources.hasKey("/Font")) return 0;
    const LOOK seen = lookAt(streams);
    // A drawing too large for what is left stays as it is, while smaller ones may still fit. The
    // check also keeps the unsigned subtraction below from wrapping around.
    if (!seen.strokes_letters || seen.size > allowance_) return 0;
    allowance_ -= seen.size;
    drawings_.push_back({streams, resources});
    return 0;
}

bool THICKLETTERS::change()
{
    bool changed = false;
    for (auto& [streams, resources] : drawings_) {
        GREYSTROKES filter(resources);
        std::string drawing;
        Pl_String written("drawing", nullptr, drawing);
        Pl_QPDFTokenizer tokens("drawing", &filter, &written);
        // Holds back the finish of each stream, so that the tokenizer and the filter's state run
        // on through all of them until manualFinish().
        Pl_Concatenate all("drawing", &tokens);
        bool sound = true;
        for (QPDFObjectHandle& stream : partsOf(streams)) {
            if (!stream.isStream()) continue;
            bool unpacked = false;
            sound &= stream.pipeStreamData(&all, &unpacked, 0, qpdf_dl_generalized, true) && unpacked;
            // Without it the last token of one stream could grow together with the first of the
            // next, as Q and q to Qq.
            all.writeCStr("\n");
        }
        all.manualFinish();
        if (!sound || !filter.changed) continue;  // Ghostscript says what is damaged
        if (streams.isStream())
            streams.replaceStreamData(drawing, QPDFObjectHandle::newNull(), QPDFObjectHandle::newNull());
        else {
            // Pages may share some of the streams.
            while (streams.getArrayNItems() > 1) streams.eraseItem(1);
            streams.setArrayItem(0, QPDFObjectHandle::newStream(&document_, drawing));
        }
        changed = true;
    }
    return changed;
}
