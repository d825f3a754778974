#pragma once
// Inks that leave those below them, on pages that aren't drawn with inks. Blended as light that passes through both
// colours, they look the same, and nothing else on the page changes.

#include "walk.h"

class OVERPRINT final : public FINDER {
public:
    USES page(QPDFObjectHandle) override;
    USES form(QPDFObjectHandle, bool in_mask) override;
    void endPage(USES);  // what was found since the last one is drawn with plates if this page is
    bool change() override;

private:
    std::vector<QPDFObjectHandle> found_;  // pages and forms that have a state which overprints
    std::size_t in_light_ = 0;             // of them, those of earlier pages
};
