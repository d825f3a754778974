/*
 * Makes layers and notes appear as they print. The walk collects the notes that lie on layers;
 * change() then reads the document's usual settings into shown_, puts the print states over them
 * and hides notes by the result. The lists of layers are rewritten only if printing differs from
 * the usual view.
 */
#include "layers.h"

#include <algorithm>
#include <qpdf/QPDF.hh>

namespace {

std::vector<QPDFObjectHandle> members(QPDFObjectHandle owner, const char* key)
{
    // An owner that is no dictionary is taken for the array itself. A missing key gives an empty
    // list.
    QPDFObjectHandle array = owner.isDictionary() ? owner.getKey(key) : owner;
    return array.isArray() ? array.getArrayAsVector() : std::vector<QPDFObjectHandle>{};
}

}  // namespace

USES LAYERSOFPRINT::annotation(QPDFObjectHandle note)
{
    if (note.getKey("/OC").isDictionary()) notes_.push_back(note);
    return 0;
}

// place: a layer, or a group of layers with a rule.
bool LAYERSOFPRINT::isShown(QPDFObjectHandle place)
{
    if (!place.getKey("/Type").isNameAndEquals("/OCMD")) return isSwitchedOn(place);
    std::vector<QPDFObjectHandle> layers = members(place, "/OCGs");
    if (place.getKey("/OCGs").isDictionary()) layers.push_back(place.getKey("/OCGs"));
    std::erase_if(layers, [](QPDFObjectHandle layer) { return !layer.isDictionary(); });
    const auto is_on = [this](QPDFObjectHandle layer) { return isSwitchedOn(layer); };
    QPDFObjectHandle rule = place.getKey("/P");
    // A group without any usable layer hides nothing.
    if (layers.empty()) return true;
    if (rule.isNameAndEquals("/AllOn")) return std::ranges::all_of(layers, is_on);
    // One layer of two switched off is enough here.
    if (rule.isNameAndEquals("/AnyOff")) return !std::ranges::all_of(layers, is_on);
    if (rule.isNameAndEquals("/AllOff")) return std::ranges::none_of(layers, is_on);
    // Any layer that is on will do, also where there is no rule.
    return std::ranges::any_of(layers, is_on);
}

bool LAYERSOFPRINT::hideNotes()
{
    constexpr long long hidden = 2;  // of the flags
    bool changed = false;
    for (QPDFObjectHandle& note : notes_) {
        if (isShown(note.getKey("/OC"))) continue;
        const long long flags = note.getKey("/F").isInteger() ? note.getKey("/F").getIntValue() : 0;
        // The other flags stay: 4 becomes 6.
        note.replaceKey("/F", QPDFObjectHandle::newInteger(flags | hidden));
        changed = true;
    }
    return changed;
}

bool LAYERSOFPRINT::change()
{
    QPDFObjectHandle layers = catalogue_.getKey("/OCProperties");
    QPDFObjectHandle usual = layers.isDictionary() ? layers.getKey("/D") : layers;
    if (!usual.isDictionary()) return false;
    others_are_shown_ = !usual.getKey("/BaseState").isNameAndEquals("/OFF");
    for (QPDFObjectHandle layer : members(usual, "/ON")) shown_[layer.getObjGen()] = true;
    // Read after /ON, so a layer in both lists is off.
    for (QPDFObjectHandle layer : members(usual, "/OFF")) shown_[layer.getObjGen()] = false;
    bool differs = false;
    for (QPDFObjectHandle automatic : members(usual, "/AS"))
        for (QPDFObjectHandle layer : members(automatic, "/OCGs")) {
            QPDFObjectHandle usage = layer.isDictionary() ? layer.getKey("/Usage") : layer;
            QPDFObjectHandle print = usage.isDictionary() ? usage.getKey("/Print") : usage;
            if (!automatic.getKey("/Event").isNameAndEquals("/Print") || !layer.isIndirect() || !print.isDictionary() ||
                !print.getKey("/PrintState").isName())
                continue;
            const bool printed = print.getKey("/PrintState").isNameAndEquals("/ON");
            // A layer in neither list starts from the base state. If that is on and it prints as
            // off, differs becomes true.
            bool& seen = shown_.try_emplace(layer.getObjGen(), others_are_shown_).first->second;
            differs |= seen != printed;
            seen = printed;
        }
    // This needs the finished shown_, and must come before the return, since notes may need hiding
    // even if no layer differs.
    const bool has_hidden = hideNotes();
    if (!differs) return has_hidden;
    QPDFObjectHandle on = QPDFObjectHandle::newArray(), off = QPDFObjectHandle::newArray();
    // Layers that aren't in shown_ stay out of both lists and keep the base state.
    for (const auto& [layer, seen] : shown_) (seen ? on : off).appendItem(catalogue_.getOwningQPDF()->getObject(layer));
    usual.replaceKey("/ON", on);
    usual.replaceKey("/OFF", off);
    return true;
}
