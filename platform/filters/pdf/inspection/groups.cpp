/*
 * Decides which pages have to blend in light, and rewrites the colour spaces of groups for the
 * rest. During the walk, state and picture report what blends, and form gathers forms whose group
 * has a space other than DeviceCMYK. blendsLight weighs the reports against what the page really
 * draws, and gathers pages in turn. change edits what both have gathered, so it has to come after
 * them. The functions for traits call one another down through forms and patterns, and share their
 * results in known_.
 */
#include "groups.h"

#include "contents.h"

#include "filters/common/limits.h"

#include <algorithm>

namespace {

// Null: it is no group, or one without a colour space of its own.
QPDFObjectHandle spaceOfGroup(QPDFObjectHandle owner)
{
    QPDFObjectHandle group = owner.getKey("/Group");
    const bool blends = group.isDictionary() && group.getKey("/S").isNameAndEquals("/Transparency");
    return blends ? group.getKey("/CS") : QPDFObjectHandle::newNull();
}

// A CMYK profile counts as another space too, so a page with such a group also gets plain
// DeviceCMYK.
bool hasOtherSpace(QPDFObjectHandle owner)
{
    QPDFObjectHandle space = spaceOfGroup(owner);
    return !space.isNull() && !space.isNameAndEquals("/DeviceCMYK");
}

bool stateBlends(QPDFObjectHandle state)
{
    if (!state.isDictionary()) return false;
    const auto isBelowOne = [&](const char* opacity) {
        return state.getKey(opacity).isNumber() && state.getKey(opacity).getNumericValue() < 1;
    };
    QPDFObjectHandle mode = state.getKey("/BM");
    // A list of modes is judged by its first one.
    if (mode.isArray() && mode.getArrayNItems()) mode = mode.getArrayItem(0);
    const bool normal = !mode.isName() || mode.isNameAndEquals("/Normal") || mode.isNameAndEquals("/Compatible");
    // /SMask may also be the name /None, which ends a mask and blends nothing.
    return !normal || isBelowOne("/ca") || isBelowOne("/CA") || state.getKey("/SMask").isDictionary();
}

bool isCmyk(QPDFObjectHandle space, int depth = 0)
{
    constexpr int deepest = 4;  // spaces in spaces
    if (space.isNameAndEquals("/DeviceCMYK") || isCmykByProfile(space)) return true;
    if (!space.isArray() || depth > deepest) return false;
    // Items 1 and 2 hold the inner space: the base of /Indexed or /Pattern is item 1, the
    // alternate of /Separation or /DeviceN is item 2. In [/Indexed [/Separation /Gold /DeviceCMYK
    // f] 255 data], item 1 leads to the inner array, and item 2 of that is CMYK. The depth ends
    // the search in a space that contains itself.
    for (int inner = 1; inner < std::min(space.getArrayNItems(), 3); ++inner)
        if (isCmyk(space.getArrayItem(inner), depth + 1)) return true;
    return false;
}

}  // namespace

// A mask is made of light, and so are the groups in it.
USES GROUPS::form(QPDFObjectHandle form, bool in_mask)
{
    if (!in_mask && hasOtherSpace(form.getDict())) forms_.push_back(form);
    return 0;
}

USES GROUPS::state(QPDFObjectHandle state) { return stateBlends(state) ? BLENDS : 0; }

USES GROUPS::picture(QPDFObjectHandle picture)
{
    return picture.isStream() && picture.getDict().getKey("/SMask").isStream() ? BLENDS : 0;
}

GROUPS::TRAITS GROUPS::traitsOfPage(QPDFObjectHandle page)
{
    TRAITS traits = traitsOfDrawing(page.getKey("/Contents"), page.getKey("/Resources"), 0);
    QPDFObjectHandle notes = page.getKey("/Annots");
    for (int i = 0; notes.isArray() && i < notes.getArrayNItems(); ++i) {
        // notes is an array, so it serves as a value that fails the next two tests, and the entry
        // is passed over.
        QPDFObjectHandle looks = notes.getArrayItem(i).isDictionary() ? notes.getArrayItem(i).getKey("/AP") : notes;
        QPDFObjectHandle look = looks.isDictionary() ? looks.getKey("/N") : looks;
        if (look.isStream()) traits |= traitsOfForm(look, QPDFObjectHandle::newNull(), 0);
    }
    return traits;
}

GROUPS::TRAITS GROUPS::traitsOfForm(QPDFObjectHandle form, QPDFObjectHandle outer_resources, int depth)
{
    // The empty entry is made before the form is read, so a form that draws itself finds it and
    // the recursion ends. Later calls, from other pages or from change, get the finished result
    // without reading the form again.
    const auto [known, fresh] = known_.try_emplace(form.getObjGen());
    if (!fresh || depth > DEEPEST) return known->second;
    QPDFObjectHandle own = form.getDict().getKey("/Resources");
    return known_[form.getObjGen()] = traitsOfDrawing(form, own.isDictionary() ? own : outer_resources, depth + 1);
}

GROUPS::TRAITS GROUPS::traitsOfDrawing(QPDFObjectHandle streams, QPDFObjectHandle resources, int depth)
{
    const CONTENTS contents = contentsOf(streams);
    TRAITS traits{.inks = contents.sets_cmyk};
    if (!resources.isDictionary()) return traits;
    // A resource counts if its name occurs in the content; what is merely listed has no influence
    // on the traits.
    const auto forEachNamed = [&](const char* kind, const auto& look) {
        forEach(resources.getKey(kind), [&](const std::string& name, QPDFObjectHandle object) {
            if (contents.names.contains(name)) look(object);
        });
    };
    // Content can choose this space by its name, with no entry under /ColorSpace.
    traits.inks |= contents.names.contains("/DeviceCMYK");
    forEachNamed("/ColorSpace", [&](QPDFObjectHandle space) { traits.inks |= isCmyk(space); });
    forEachNamed("/ExtGState", [&](QPDFObjectHandle state) { traits.blends |= stateBlends(state); });
    forEachNamed("/XObject", [&](QPDFObjectHandle object) {
        if (!object.isStream()) return;
        QPDFObjectHandle dictionary = object.getDict();
        if (dictionary.getKey("/Subtype").isNameAndEquals("/Form")) traits |= traitsOfForm(object, resources, depth);
        else
            traits |= TRAITS{.blends = dictionary.getKey("/SMask").isStream(),
                             .inks = isCmyk(dictionary.getKey("/ColorSpace")) || isOneBit(dictionary)};
    });
    const auto addShading = [&](QPDFObjectHandle shading) {
        QPDFObjectHandle dictionary = shading.isStream() ? shading.getDict() : shading;
        traits.inks |= dictionary.isDictionary() && isCmyk(dictionary.getKey("/ColorSpace"));
    };
    forEachNamed("/Shading", addShading);
    // A tiling pattern is a stream with content of its own and is read like a form; the other kind
    // is a dictionary around a shading.
    forEachNamed("/Pattern", [&](QPDFObjectHandle pattern) {
        if (pattern.isStream()) traits |= traitsOfForm(pattern, resources, depth);
        else if (pattern.isDictionary()) addShading(pattern.getKey("/Shading"));
    });
    // The letters of a Type 3 font are small drawings with their own resources. Their content
    // isn't read here, so each graphics state listed counts, used or not.
    forEachNamed("/Font", [&](QPDFObjectHandle font) {
        QPDFObjectHandle of_letters = font.isDictionary() ? font.getKey("/Resources") : font;
        if (!of_letters.isDictionary()) return;
        forEach(of_letters.getKey("/ExtGState"),
                [&](const std::string&, QPDFObjectHandle state) { traits.blends |= stateBlends(state); });
    });
    return traits;
}

bool GROUPS::blendsLight(QPDFObjectHandle page, USES uses)
{
    QPDFObjectHandle space = spaceOfGroup(page);
    // These tests are cheap, while traitsOfPage reads all the page's content. Spot inks and
    // register marks need plates, so they rule out light.
    if (uses & BLENDS && !(uses & (SPOTS | MARKS)) && !isCmyk(space)) {
        const TRAITS traits = traitsOfPage(page);
        // A space of the page's own, such as /DeviceRGB, settles it as soon as something blends.
        // Without one, inks decide: /ca 0.5 over a CMYK picture stays in inks, over RGB alone it
        // gives light.
        if (traits.blends && !(space.isNull() && traits.inks)) return true;
    }
    // Reached just by pages that stay in inks; one drawn in light keeps its space.
    if (hasOtherSpace(page)) pages_.push_back(page);
    return false;
}

bool GROUPS::change()
{
    // Pages and forms may share the dictionary of their group.
    const auto ownGroup = [](QPDFObjectHandle owner) {
        // Entries in pages_ and forms_ have passed hasOtherSpace, so /Group is a dictionary here.
        owner.replaceKey("/Group", owner.getKey("/Group").shallowCopy());
        return owner.getKey("/Group");
    };
    for (QPDFObjectHandle& page : pages_) ownGroup(page).replaceKey("/CS", QPDFObjectHandle::newName("/DeviceCMYK"));
    bool changed = !pages_.empty();
    for (QPDFObjectHandle& form : forms_) {
        restartTimeLimit();
        // A form where something blends keeps its space, as another would alter the result. Forms
        // on pages that blendsLight didn't look into are read here for the first time.
        if (traitsOfForm(form, QPDFObjectHandle::newNull(), 0).blends) continue;
        ownGroup(form.getDict()).removeKey("/CS");  // that of the page
        changed = true;
    }
    return changed;
}
