/*
 * Writes the drawings of pages and forms anew so that paint which would overprint is blended with
 * Multiply, while overprinting itself is switched off. page() and form() gather those whose states
 * overprint, endPage() takes back the ones of a page that has SPOTS, and change() sends the rest
 * through an OVERPRINTFILTER, a new one for each. The filter follows colours, states, q and Q, and
 * at painting operations it switches between the added states if the mode must change. endPage()
 * has to come after the finds of its own page and before those of the next.
 */
#include "overprint.h"

#include "contents.h"
#include "operations.h"

#include "filters/common/limits.h"

#include <qpdf/Pl_String.hh>
#include <qpdf/QPDFPageObjectHelper.hh>

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

// States that are added. The last one follows each of the document's that overprints, since Ghostscript drops text that
// both overprints and blends.
constexpr const char *MULTIPLY = "/OverprintAsLight", *NORMAL = "/NoOverprint", *OFF = "/OverprintIsOff";

bool isTrue(QPDFObjectHandle state, const char* key)
{
    return state.getKey(key).isBool() && state.getKey(key).getBoolValue();
}

bool overprints(QPDFObjectHandle state)
{
    return state.isDictionary() && (isTrue(state, "/OP") || isTrue(state, "/op"));
}

// A form is a stream and has its resources in the stream's dictionary; a page is a dictionary
// itself. change() tells the two apart by the same test.
QPDFObjectHandle resourcesOf(QPDFObjectHandle owner)
{
    return owner.isStream() ? owner.getDict().getKey("/Resources") : owner.getKey("/Resources");
}

bool hasOverprint(QPDFObjectHandle owner)
{
    bool found = false;
    if (resourcesOf(owner).isDictionary())
        forEach(resourcesOf(owner).getKey("/ExtGState"),
                [&](const std::string&, QPDFObjectHandle state) { found |= overprints(state); });
    return found;
}

// Puts these states where the drawing needs them.
class OVERPRINTFILTER final : public OPERATIONFILTER {
public:
    explicit OVERPRINTFILTER(QPDFObjectHandle resources) : resources_(resources) {}

private:
    // Paint in OTHER is never taken to overprint. BLACK_INK is a Separation or DeviceN space whose
    // only or last ink is /Black, which fits isBlack(), since that reads the last operand.
    enum SPACE { OTHER, CMYK, BLACK_INK, OTHER_INK };
    struct COLOUR {
        SPACE space = OTHER;
        // In 0 0 0 1 k the last operand makes it true. So does 1 g, which is white, but there the
        // space is OTHER and it doesn't count. It is also true right after cs or CS, as DeviceCMYK
        // starts at 0 0 0 1 and Separation at full ink.
        bool is_black = false;  // where the space has black ink
    };
    struct STATE {
        COLOUR fill, stroke;
        bool fill_overprints = false, stroke_overprints = false;
        bool keeps_others = false;      // of CMYK, an ink of 0 leaves what is below
        bool blends_otherwise = false;  // the document's own blend mode
        bool multiplies = false;        // it was written so
        bool fills_text = true, strokes_text = false;
    };

    // Runs before operation_ is written, so what multiply() writes comes before the operation, and
    // what is added to operation_ comes after it.
    void understand(const std::string& name) override
    {
        static const std::map<std::string, SPACE> device{{"g", OTHER}, {"rg", OTHER}, {"k", CMYK}};
        static const std::map<std::string, SPACE> device_stroke{{"G", OTHER}, {"RG", OTHER}, {"K", CMYK}};
        const auto isOneOf = [&](std::initializer_list<const char*> names) {
            return std::ranges::any_of(names, [&](const char* one) { return name == one; });
        };
        const std::string operand = operands_.empty() ? "" : operands_.back();
        // Q brings back the earlier blend mode in the drawing, too, so multiplies has to be saved
        // with the rest. A Q without its q is passed over.
        if (name == "q") saved_.push_back(now_);
        else if (name == "Q" && !saved_.empty()) {
            now_ = saved_.back();
            saved_.pop_back();
        } else if (name == "gs") {
            QPDFObjectHandle state = named("/ExtGState", operand);
            setState(state);
            // now_ still holds what the state said, although the drawing itself no longer
            // overprints: /A gs becomes /A gs /OverprintIsOff gs.
            if (overprints(state)) operation_ += ' ' + std::string(OFF) + " gs";
        } else if (device.contains(name)) now_.fill = {device.at(name), isBlack()};
        else if (device_stroke.contains(name)) now_.stroke = {device_stroke.at(name), isBlack()};
        else if (name == "cs") now_.fill = {spaceOf(operand), true};
        else if (name == "CS") now_.stroke = {spaceOf(operand), true};
        else if (isOneOf({"sc", "scn"})) now_.fill.is_black = isBlack();
        else if (isOneOf({"SC", "SCN"})) now_.stroke.is_black = isBlack();
        else if (name == "Tr") {
            // Modes 1 and 5 draw the outline alone, 2 and 6 both. Any other counts as filling,
            // even 3 and 7, which paint nothing.
            now_.fills_text = operand != "1" && operand != "5";
            now_.strokes_text = !now_.fills_text || operand == "2" || operand == "6";
        } else if (isOneOf({"f", "F", "f*"})) multiply(fillOverprints());
        else if (isOneOf({"S", "s"})) multiply(strokeOverprints());
        else if (isOneOf({"B", "B*", "b", "b*"})) multiply(overprintsBoth());
        else if (isOneOf({"Tj", "TJ", "'", "\""}))
            multiply(!now_.strokes_text ? fillOverprints() : now_.fills_text ? overprintsBoth() : strokeOverprints());
        else if (name == "Do") multiply(isStencil(named("/XObject", operand)) && fillOverprints());
        else if (isOneOf({"sh", "BI"})) multiply(false);
    }

    QPDFObjectHandle named(const char* kind, const std::string& name)
    {
        QPDFObjectHandle list = resources_.getKey(kind);
        return list.isDictionary() ? list.getKey(name) : QPDFObjectHandle::newNull();
    }

    void setState(QPDFObjectHandle state)
    {
        if (!state.isDictionary()) return;
        // /OP holds for areas too unless /op says otherwise, so it must be read first: /OP true
        // with /op false leaves only lines overprinting.
        if (state.hasKey("/OP")) now_.stroke_overprints = now_.fill_overprints = isTrue(state, "/OP");
        if (state.hasKey("/op")) now_.fill_overprints = isTrue(state, "/op");
        if (state.getKey("/OPM").isInteger()) now_.keeps_others = state.getKey("/OPM").getIntValue() == 1;
        if (!state.hasKey("/BM")) return;
        // The document's mode replaces whatever multiply() has written before, so multiplies
        // starts again at false.
        now_.blends_otherwise = !state.getKey("/BM").isNameAndEquals("/Normal");
        now_.multiplies = false;
    }

    SPACE spaceOf(const std::string& name)
    {
        QPDFObjectHandle space = named("/ColorSpace", name);
        if (name == "/DeviceCMYK" || space.isNameAndEquals("/DeviceCMYK") || isCmykByProfile(space)) return CMYK;
        if (!space.isArray() || space.getArrayNItems() < 2) return OTHER;
        QPDFObjectHandle kind = space.getArrayItem(0);
        if (!kind.isNameAndEquals("/Separation") && !kind.isNameAndEquals("/DeviceN")) return OTHER;
        QPDFObjectHandle ink = space.getArrayItem(1);  // or several, of which black is usually the last
        if (ink.isArray() && ink.getArrayNItems() > 0) ink = ink.getArrayItem(ink.getArrayNItems() - 1);
        return ink.isNameAndEquals("/Black") ? BLACK_INK : OTHER_INK;
    }

    // Whether the operands are those of full black ink, whatever else is in it.
    bool isBlack() const { return !operands_.empty() && std::strtod(operands_.back().c_str(), nullptr) >= 1; }

    static bool isStencil(QPDFObjectHandle picture)
    {
        return picture.isStream() && isTrue(picture.getDict(), "/ImageMask");
    }

    bool fillOverprints() const { return now_.fill_overprints && leavesOthers(now_.fill); }
    bool strokeOverprints() const { return now_.stroke_overprints && leavesOthers(now_.stroke); }
    // An area or letter and the line around it have one blend mode. A white line would vanish if it multiplied.
    bool overprintsBoth() const { return fillOverprints() && (strokeOverprints() || isFullBlack(now_.stroke)); }
    // It hides what is below, on paper too. If it multiplied, it would be darker on black, and words that somebody has
    // blacked out could be read.
    static bool isFullBlack(COLOUR colour)
    {
        return colour.is_black && (colour.space == CMYK || colour.space == BLACK_INK);
    }
    bool leavesOthers(COLOUR colour) const
    {
        // With /OPM 1, 1 0 0 0 k leaves the other inks below and counts. Without it the zeros
        // would wipe them out, so it doesn't. 0 0 0 1 k is full black and doesn't count either
        // way.
        return !isFullBlack(colour) && colour.space != OTHER && (colour.space != CMYK || now_.keeps_others);
    }

    void multiply(bool wanted)
    {
        // Two overprinted areas in a row need one switch, and a blend mode of the document's own
        // is kept. Forms, shadings and ordinary pictures ask for false, so a form doesn't begin
        // with an added Multiply, just as the fresh STATE of its own filter assumes.
        if (wanted == now_.multiplies || now_.blends_otherwise) return;
        now_.multiplies = wanted;
        write(std::string(wanted ? MULTIPLY : NORMAL) + " gs ");
    }

    QPDFObjectHandle resources_;
    std::vector<STATE> saved_;
    STATE now_;
};

}  // namespace

USES OVERPRINT::page(QPDFObjectHandle page)
{
    if (hasOverprint(page)) found_.push_back(page);
    return 0;
}

USES OVERPRINT::form(QPDFObjectHandle form, bool)
{
    if (hasOverprint(form)) found_.push_back(form);
    return 0;
}

void OVERPRINT::endPage(USES uses)
{
    // With 3 finds from earlier pages and 2 from this one, SPOTS cuts the list from 5 back to 3;
    // otherwise all 5 stay and in_light_ becomes 5.
    if (uses & SPOTS) found_.resize(in_light_);
    in_light_ = found_.size();
}

bool OVERPRINT::change()
{
    bool changed = false;
    for (QPDFObjectHandle& owner : found_) {
        restartTimeLimit();
        QPDFObjectHandle resources = resourcesOf(owner), states = resources.getKey("/ExtGState");
        const CONTENTS contents = contentsOf(owner.isStream() ? owner : owner.getKey("/Contents"));
        // A state in the resources has no effect until gs names it, so the drawing itself must use
        // one that overprints.
        if (std::ranges::none_of(contents.names,
                                 [&](const std::string& name) { return overprints(states.getKey(name)); }))
            continue;
        OVERPRINTFILTER filter(resources);
        // The new drawing is collected apart, so an exception leaves the owner and its states as
        // they were.
        std::string drawing;
        Pl_String pipeline("drawing", nullptr, drawing);
        try {
            if (owner.isStream()) owner.filterAsContents(&filter, &pipeline);
            else QPDFPageObjectHelper(owner).filterContents(&filter, &pipeline);
        } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
            continue;
        }
        // The names are fixed, so owners that share this dictionary just put the same three states
        // in again.
        states.replaceKey(MULTIPLY, QPDFObjectHandle::parse("<</BM/Multiply>>"));
        states.replaceKey(NORMAL, QPDFObjectHandle::parse("<</BM/Normal>>"));
        states.replaceKey(OFF, QPDFObjectHandle::parse("<</OP false/op false>>"));
        // A form keeps its dictionary and gets unpacked data. A page gets one new stream for its
        // /Contents, even if that was a list.
        if (owner.isStream())
            owner.replaceStreamData(drawing, QPDFObjectHandle::newNull(), QPDFObjectHandle::newNull());
        else owner.replaceKey("/Contents", QPDFObjectHandle::newStream(owner.getOwningQPDF(), drawing));
        changed = true;
    }
    return changed;
}
