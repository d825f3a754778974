#pragma once
// Layers may be switched for print alone. Ghostscript draws those that are seen on a screen.

#include "walk.h"

class LAYERSOFPRINT final : public FINDER {
public:
    explicit LAYERSOFPRINT(QPDFObjectHandle catalogue) : catalogue_(catalogue) {}
    bool change() override;

private:
    QPDFObjectHandle catalogue_;
};
