#pragma once
// Opacities above 1, which viewers take for 1. Ghostscript would count on from 0.

#include "walk.h"

class OPACITIES final : public FINDER {
public:
    USES state(QPDFObjectHandle) override;
    bool change() override;

private:
    std::vector<QPDFObjectHandle> states_;
};
