#include "groups.h"

#include "contents.h"
#include "light_profile.h"

#include <algorithm>
#include <array>
#include <qpdf/QPDF.hh>

namespace {

// Null: it is no group, or one without a colour space of its own.
QPDFObjectHandle spaceOfGroup(QPDFObjectHandle owner)
{
    QPDFObjectHandle group = owner.getKey("/Group");
    const bool blends = group.isDictionary() && group.getKey("/S").isNameAndEquals("/Transparency");
    return blends ? group.getKey("/CS") : QPDFObjectHandle::newNull();
}

bool hasOtherSpace(QPDFObjectHandle owner)
{
    QPDFObjectHandle space = spaceOfGroup(owner);
    return !space.isNull() && !space.isNameAndEquals("/DeviceCMYK");
}

// Null: it has none.
QPDFObjectHandle blendModeOf(QPDFObjectHandle state)
{
    QPDFObjectHandle mode = state.isDictionary() ? state.getKey("/BM") : QPDFObjectHandle::newNull();
    return mode.isArray() && mode.getArrayNItems() ? mode.getArrayItem(0) : mode;
}

// These treat black ink in ways of their own, and would make colours black.
bool stateBlendsLightAlone(QPDFObjectHandle state)
{
    QPDFObjectHandle mode = blendModeOf(state);
    return std::ranges::any_of(std::array{"/Difference", "/Exclusion"},
                               [&](const char* name) { return mode.isNameAndEquals(name); });
}

bool stateBlends(QPDFObjectHandle state)
{
    if (!state.isDictionary()) return false;
    const auto isBelowOne = [&](const char* opacity) {
        return state.getKey(opacity).isNumber() && state.getKey(opacity).getNumericValue() < 1;
    };
    QPDFObjectHandle mode = blendModeOf(state);
    const bool normal = !mode.isName() || mode.isNameAndEquals("/Normal") || mode.isNameAndEquals("/Compatible");
    return !normal || isBelowOne("/ca") || isBelowOne("/CA") || state.getKey("/SMask").isDictionary();
}

bool isCmyk(QPDFObjectHandle space, int depth = 0)
{
    constexpr int deepest = 4;  // spaces in spaces
    if (space.isNameAndEquals("/DeviceCMYK") || isCmykByProfile(space)) return true;
    if (!space.isArray() || depth > deepest) return false;
    for (int inner = 1; inner < std::min(space.getArrayNItems(), 3); ++inner)
        if (isCmyk(space.getArrayItem(inner), depth + 1)) return true;
    return false;
}

}  // namespace

USES GROUPS::page(QPDFObjectHandle page)
{
    pages_.push_back(page);
    return 0;
}

// A mask is made of light, and so are the groups in it.
USES GROUPS::form(QPDFObjectHandle form, bool in_mask)
{
    if (!in_mask && hasOtherSpace(form.getDict())) forms_.push_back(form);
    return 0;
}

USES GROUPS::state(QPDFObjectHandle state)
{
    something_blends_ |= stateBlends(state);
    return 0;
}

USES GROUPS::picture(QPDFObjectHandle picture)
{
    something_blends_ |= picture.isStream() && picture.getDict().getKey("/SMask").isStream();
    return 0;
}

GROUPS::TRAITS GROUPS::traitsOfPage(QPDFObjectHandle page)
{
    TRAITS traits = traitsOfDrawing(page.getKey("/Contents"), page.getKey("/Resources"), 0);
    QPDFObjectHandle notes = page.getKey("/Annots");
    for (int i = 0; notes.isArray() && i < notes.getArrayNItems(); ++i) {
        QPDFObjectHandle looks = notes.getArrayItem(i).isDictionary() ? notes.getArrayItem(i).getKey("/AP") : notes;
        QPDFObjectHandle look = looks.isDictionary() ? looks.getKey("/N") : looks;
        if (look.isStream()) traits |= traitsOfForm(look, QPDFObjectHandle::newNull(), 0);
    }
    return traits;
}

GROUPS::TRAITS GROUPS::traitsOfForm(QPDFObjectHandle form, QPDFObjectHandle outer_resources, int depth)
{
    const auto [known, fresh] = known_.try_emplace(form.getObjGen());
    if (!fresh || depth > DEEPEST) return known->second;
    QPDFObjectHandle own = form.getDict().getKey("/Resources");
    return known_[form.getObjGen()] = traitsOfDrawing(form, own.isDictionary() ? own : outer_resources, depth + 1);
}

GROUPS::TRAITS GROUPS::traitsOfDrawing(QPDFObjectHandle streams, QPDFObjectHandle resources, int depth)
{
    const CONTENTS contents = contentsOf(streams);
    TRAITS traits{.cmyk = contents.sets_cmyk};
    if (!resources.isDictionary()) return traits;
    const auto forEachNamed = [&](const char* kind, const auto& look) {
        forEach(resources.getKey(kind), [&](const std::string& name, QPDFObjectHandle object) {
            if (contents.names.contains(name)) look(object);
        });
    };
    traits.cmyk |= contents.names.contains("/DeviceCMYK");
    forEachNamed("/ColorSpace", [&](QPDFObjectHandle space) { traits.cmyk |= isCmyk(space); });
    forEachNamed("/ExtGState", [&](QPDFObjectHandle state) {
        traits.blends |= stateBlends(state);
        traits.light_alone |= stateBlendsLightAlone(state);
    });
    forEachNamed("/XObject", [&](QPDFObjectHandle object) {
        if (!object.isStream()) return;
        QPDFObjectHandle dictionary = object.getDict();
        if (dictionary.getKey("/Subtype").isNameAndEquals("/Form")) traits |= traitsOfForm(object, resources, depth);
        else traits |= TRAITS{dictionary.getKey("/SMask").isStream(), isCmyk(dictionary.getKey("/ColorSpace"))};
    });
    const auto addShading = [&](QPDFObjectHandle shading) {
        QPDFObjectHandle dictionary = shading.isStream() ? shading.getDict() : shading;
        traits.cmyk |= dictionary.isDictionary() && isCmyk(dictionary.getKey("/ColorSpace"));
    };
    forEachNamed("/Shading", addShading);
    forEachNamed("/Pattern", [&](QPDFObjectHandle pattern) {
        if (pattern.isStream()) traits |= traitsOfForm(pattern, resources, depth);
        else if (pattern.isDictionary()) addShading(pattern.getKey("/Shading"));
    });
    forEachNamed("/Font", [&](QPDFObjectHandle font) {
        QPDFObjectHandle of_letters = font.isDictionary() ? font.getKey("/Resources") : font;
        if (!of_letters.isDictionary()) return;
        forEach(of_letters.getKey("/ExtGState"),
                [&](const std::string&, QPDFObjectHandle state) { traits.blends |= stateBlends(state); });
    });
    return traits;
}

QPDFObjectHandle GROUPS::lightSpace(const TRAITS& traits)
{
    if (traits.light_alone) return QPDFObjectHandle::newName("/DeviceRGB");
    if (!light_space_) {
        QPDFObjectHandle profile = QPDFObjectHandle::newStream(&document_, makeLightProfile(rgb_profile_));
        profile.getDict().replaceKey("/N", QPDFObjectHandle::newInteger(4));
        light_space_ = QPDFObjectHandle::newArray({QPDFObjectHandle::newName("/ICCBased"), profile});
    }
    return *light_space_;
}

bool GROUPS::change()
{
    bool changed = !forms_.empty();
    for (QPDFObjectHandle& page : pages_) {
        // Browsers leave the group out.
        const bool has_group = page.getKey("/Group").isDictionary();
        if (has_group && !hasOtherSpace(page)) continue;
        const TRAITS traits = traitsOfPage(page);
        if (!has_group && (!traits.blends || traits.cmyk)) continue;
        QPDFObjectHandle group =
            has_group ? page.getKey("/Group") : QPDFObjectHandle::parse("<</S/Transparency/I true>>");
        group.replaceKey("/CS", traits.blends ? lightSpace(traits) : QPDFObjectHandle::newName("/DeviceCMYK"));
        page.replaceKey("/Group", group);
        changed = true;
    }
    for (QPDFObjectHandle& form : forms_) {
        QPDFObjectHandle group = form.getDict().getKey("/Group");
        const TRAITS traits = traitsOfForm(form, QPDFObjectHandle::newNull(), 0);
        if (traits.blends) group.replaceKey("/CS", lightSpace(traits));
        else group.removeKey("/CS");  // that of the page
    }
    return changed;
}
