#pragma once
// Opacities that Ghostscript takes otherwise than viewers: above 1 it counts on from 0, and the one of a note that
// doesn't say how it looks holds for its lines alone, so its area would hide the text below.

#include "walk.h"

class OPACITIES final : public FINDER {
public:
    USES state(QPDFObjectHandle) override;
    USES annotation(QPDFObjectHandle) override;
    bool change() override;

private:
    std::vector<QPDFObjectHandle> states_, notes_;
};
