#pragma once
// Layers may be switched for print alone. Ghostscript draws those that are seen on a screen, and notes on any layer.

#include "walk.h"

class LAYERSOFPRINT final : public FINDER {
public:
    explicit LAYERSOFPRINT(QPDFObjectHandle catalogue) : catalogue_(catalogue) {}
    USES annotation(QPDFObjectHandle) override;
    bool change() override;

private:
    bool isSwitchedOn(QPDFObjectHandle layer) const
    {
        const auto known = shown_.find(layer.getObjGen());
        return known == shown_.end() ? others_are_shown_ : known->second;
    }
    bool isShown(QPDFObjectHandle place);
    bool hideNotes();

    QPDFObjectHandle catalogue_;
    std::vector<QPDFObjectHandle> notes_;  // that lie on a layer
    std::map<QPDFObjGen, bool> shown_;     // layers that the document switches, as they print
    bool others_are_shown_ = true;
};
