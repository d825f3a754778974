#pragma once
// Pages whose colours blend as on a screen, and groups that would blend in RGB on a page that is drawn in inks: they
// would change the CMYK values in them, and make black text one of four inks. Where nothing blends in them, they become
// CMYK.

#include "walk.h"

class GROUPS final : public FINDER {
public:
    // Whether the page must be drawn in light. uses: those of the page.
    bool blendsLight(QPDFObjectHandle page, USES uses);
    USES form(QPDFObjectHandle, bool in_mask) override;
    USES state(QPDFObjectHandle) override;
    USES picture(QPDFObjectHandle) override;
    bool change() override;

private:
    struct TRAITS {
        bool blends = false;
        bool inks = false;  // CMYK colours, or pictures of one bit, which are black ink alone
        void operator|=(TRAITS more)
        {
            blends |= more.blends;
            inks |= more.inks;
        }
    };
    TRAITS traitsOfPage(QPDFObjectHandle page);
    TRAITS traitsOfForm(QPDFObjectHandle form, QPDFObjectHandle outer_resources, int depth);
    TRAITS traitsOfDrawing(QPDFObjectHandle streams, QPDFObjectHandle resources, int depth);

    std::vector<QPDFObjectHandle> pages_, forms_;  // with groups that may have to become CMYK
    std::map<QPDFObjGen, TRAITS> known_;           // of forms
};
