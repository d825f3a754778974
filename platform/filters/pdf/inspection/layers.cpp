#include "layers.h"

#include <qpdf/QPDF.hh>

bool LAYERSOFPRINT::change()
{
    QPDFObjectHandle layers = catalogue_.getKey("/OCProperties");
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
    for (const auto& [layer, seen] : shown) (seen ? on : off).appendItem(catalogue_.getOwningQPDF()->getObject(layer));
    usual.replaceKey("/ON", on);
    usual.replaceKey("/OFF", off);
    return true;
}
