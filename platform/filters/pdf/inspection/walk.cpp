/*
 * Follows what a page draws with from object to object, and adds up the bits that the finders
 * return. uses() starts with the page's resources, drawing and annotations; resources() opens each
 * list and hands its entries on, and form() leads back to resources() for what a form has of its
 * own. ask() puts a thing to the finders, and once() remembers in seen_ what an indirect object
 * led to. So one WALK has to serve all pages if shared objects are to be visited once. The
 * functions at the end classify colour spaces, pictures and streams.
 */
#include "walk.h"

void SPACEPLACE::replace(QPDFObjectHandle with)
{
    // In an array only item counts, and key stays empty; in a dictionary it is the other way
    // round.
    if (owner.isArray()) owner.setArrayItem(item, with);
    else owner.replaceKey(key, with);
}

template <class Look> USES WALK::ask(const Look& look)
{
    USES found = 0;
    // There is no early end when a bit is found: finders also collect what they will change later,
    // so each has to be asked.
    for (FINDER* const finder : finders_) found |= look(*finder);
    return found;
}

template <class Look> USES WALK::once(QPDFObjectHandle object, const Look& look)
{
    // A direct object has no number to be remembered by, so it is looked at each time it is met.
    if (!object.isIndirect()) return look();
    // The 0 is entered before look() runs. A form that names itself in its own resources then gets
    // this 0 back, instead of going round without end.
    const auto [place, fresh] = seen_.try_emplace(object.getObjGen(), 0);
    if (fresh) {
        const USES found = look();
        seen_[object.getObjGen()] = found;
        return found;
    }
    return place->second;
}

USES WALK::uses(QPDFObjectHandle page)
{
    // C++ doesn't fix in which order the sides of | are worked out, so a finder can't count on
    // page() being called before the rest.
    USES found = ask([&](FINDER& finder) { return finder.page(page); }) |
                 resources(page.getKey("/Resources"), 0, false) |
                 drawing(page.getKey("/Contents"), page.getKey("/Resources"));
    QPDFObjectHandle annotations = page.getKey("/Annots");
    for (int i = 0; annotations.isArray() && i < annotations.getArrayNItems(); ++i) {
        QPDFObjectHandle note = annotations.getArrayItem(i);
        if (!note.isDictionary()) continue;
        found |= ask([&](FINDER& finder) { return finder.annotation(note); });
        if (note.getKey("/AP").isDictionary()) found |= appearance(note.getKey("/AP").getKey("/N"));
    }
    return found;
}

USES WALK::appearance(QPDFObjectHandle look)
{
    // The normal look is one stream, or a dictionary with a stream for each state, as for a box
    // that is ticked or not. All states are walked, whichever is shown.
    if (look.isStream()) return form(look, QPDFObjectHandle::newNull(), 0, false);
    USES found = 0;
    forEach(look, [&](const std::string&, QPDFObjectHandle state) {
        if (state.isStream()) found |= form(state, QPDFObjectHandle::newNull(), 0, false);
    });
    return found;
}

USES WALK::form(QPDFObjectHandle stream, QPDFObjectHandle outer_resources, int depth, bool in_mask)
{
    return once(stream, [&] {
        // A form without resources draws with the outer ones, but only its own are walked from
        // here: the caller is already at work on the others.
        QPDFObjectHandle own = stream.getDict().getKey("/Resources");
        return ask([&](FINDER& finder) { return finder.form(stream, in_mask); }) |
               drawing(stream, own.isDictionary() ? own : outer_resources) | resources(own, depth + 1, in_mask);
    });
}

USES WALK::drawing(QPDFObjectHandle streams, QPDFObjectHandle resources)
{
    if (!streams.isStream() && !streams.isArray()) return 0;
    return ask([&](FINDER& finder) { return finder.drawing(streams, resources); });
}

USES WALK::resources(QPDFObjectHandle all, int depth, bool in_mask)
{
    // once() ends circles, but not a long chain of ever new objects. This limit does.
    if (!all.isDictionary() || depth > DEEPEST) return 0;
    return once(all, [&] {
        USES found = ask([&](FINDER& finder) { return finder.resources(all); });
        QPDFObjectHandle spaces = all.getKey("/ColorSpace");
        forEach(spaces, [&](const std::string& name, const auto&) { found |= colourSpace({spaces, name}, 0); });
        forEach(all.getKey("/XObject"), [&](const std::string&, QPDFObjectHandle object) {
            // Whatever isn't a form goes to picture(), null too, so that finders hear of what is
            // missing.
            const bool is_form = object.isStream() && object.getDict().getKey("/Subtype").isNameAndEquals("/Form");
            found |= is_form ? form(object, all, depth, in_mask) : picture(object);
        });
        forEach(all.getKey("/Shading"), [&](const std::string&, QPDFObjectHandle one) { found |= shading(one); });
        forEach(all.getKey("/Pattern"), [&](const std::string&, QPDFObjectHandle pattern) {
            if (pattern.isStream()) found |= form(pattern, all, depth, in_mask);
            else if (pattern.isDictionary()) found |= shading(pattern.getKey("/Shading"));
        });
        forEach(all.getKey("/ExtGState"), [&](const std::string&, QPDFObjectHandle state) {
            if (!state.isDictionary()) return;
            found |= ask([&](FINDER& finder) { return finder.state(state); });
            QPDFObjectHandle mask = state.getKey("/SMask");
            // What the mask uses isn't added to found. Its form is walked all the same, so that
            // finders see it with in_mask set.
            if (mask.isDictionary() && mask.getKey("/G").isStream()) form(mask.getKey("/G"), all, depth, true);
        });
        forEach(all.getKey("/Font"), [&](const std::string& name, QPDFObjectHandle font) {
            if (!font.isDictionary()) return;
            found |= ask([&](FINDER& finder) { return finder.font(name, font); });
            if (font.getKey("/Subtype").isNameAndEquals("/Type3"))
                found |= resources(font.getKey("/Resources"), depth + 1, in_mask);
        });
        return found;
    });
}

USES WALK::picture(QPDFObjectHandle picture)
{
    return once(picture, [&] {
        const USES found = ask([&](FINDER& finder) { return finder.picture(picture); });
        return picture.isStream() ? found | colourSpace({picture.getDict(), "/ColorSpace"}, 0) : found;
    });
}

USES WALK::shading(QPDFObjectHandle shading)
{
    return once(shading, [&] {
        const USES found = ask([&](FINDER& finder) { return finder.shading(shading); });
        if (shading.isStream()) return found | colourSpace({shading.getDict(), "/ColorSpace"}, 0);
        return shading.isDictionary() ? found | colourSpace({shading, "/ColorSpace"}, 0) : found;
    });
}

// Spaces don't pass through once(), so finders may be asked about a shared one several times, each
// time with the place where it stands.
USES WALK::colourSpace(SPACEPLACE place, int depth)
{
    constexpr int deepest = 4;  // spaces in spaces
    QPDFObjectHandle space = place.space();
    USES found = ask([&](FINDER& finder) { return finder.colourSpace(place); });
    // Depths 0 to 4 are asked about, then it ends, even if an array contains itself.
    if (!space.isArray() || space.getArrayNItems() < 2 || depth >= deepest) return found;
    QPDFObjectHandle kind = space.getArrayItem(0);
    // In [/Separation /Gold /DeviceCMYK ..] the space that stands in for the ink is item 2; in
    // [/Indexed /DeviceRGB 255 ..] the base is item 1.
    if (kind.isNameAndEquals("/Separation") || kind.isNameAndEquals("/DeviceN"))
        found |= colourSpace({space, "", 2}, depth + 1);
    else if (kind.isNameAndEquals("/Indexed") || kind.isNameAndEquals("/Pattern"))
        found |= colourSpace({space, "", 1}, depth + 1);
    return found;
}

std::vector<QPDFObjectHandle> partsOf(QPDFObjectHandle drawing)
{
    // Null also comes back as a list of one, so callers have to check each part with isStream().
    return drawing.isArray() ? drawing.getArrayAsVector() : std::vector{drawing};
}

bool isCmykByProfile(QPDFObjectHandle space)
{
    if (!space.isArray() || space.getArrayNItems() < 2 || !space.getArrayItem(0).isNameAndEquals("/ICCBased"))
        return false;
    QPDFObjectHandle profile = space.getArrayItem(1);
    return profile.isStream() && profile.getDict().getKey("/N").isInteger() &&
           profile.getDict().getKey("/N").getIntValue() == 4;
}

bool isRgb(QPDFObjectHandle space)
{
    if (!space.isArray()) return space.isNameAndEquals("/DeviceRGB");
    if (space.getArrayNItems() < 2) return false;
    QPDFObjectHandle profile = space.getArrayItem(1);
    // /CalRGB is known by its name, since a dictionary without /N follows it, not a profile.
    return space.getArrayItem(0).isNameAndEquals("/CalRGB") ||
           (profile.isStream() && profile.getDict().getKey("/N").isInteger() &&
            profile.getDict().getKey("/N").getIntValue() == 3);
}

bool isOneBit(QPDFObjectHandle picture)
{
    // A stencil may leave out its number of bits, so /ImageMask alone is enough.
    QPDFObjectHandle bits = picture.getKey("/BitsPerComponent"), stencil = picture.getKey("/ImageMask");
    return (bits.isInteger() && bits.getIntValue() == 1) || (stencil.isBool() && stencil.getBoolValue());
}

bool isPackedAs(const char* kind, QPDFObjectHandle stream)
{
    QPDFObjectHandle filter = stream.getDict().getKey("/Filter");
    // A list of one filter means the same as its name. A longer list stays an array and so matches
    // no kind.
    if (filter.isArray() && filter.getArrayNItems() == 1) filter = filter.getArrayItem(0);
    return filter.isNameAndEquals(kind);
}
