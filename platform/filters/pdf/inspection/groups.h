#pragma once
// Groups that blend in another colour space than the inks of the page. In RGB, they would change the CMYK values in
// them, and make black text one of four inks. Where nothing blends, they become CMYK; where something does, its colours
// are those of a screen, and black keeps an ink of its own (preload/light_profile.h).

#include "walk.h"

#include <optional>

class GROUPS final : public FINDER {
public:
    // rgb_profile: as for makeLightProfile.
    GROUPS(QPDF& document, std::string rgb_profile) : document_(document), rgb_profile_(std::move(rgb_profile)) {}
    USES page(QPDFObjectHandle) override;
    USES form(QPDFObjectHandle, bool in_mask) override;
    USES state(QPDFObjectHandle) override;
    USES picture(QPDFObjectHandle) override;
    bool change() override;

private:
    struct TRAITS {
        bool blends = false, light_alone = false, cmyk = false;
        void operator|=(TRAITS more)
        {
            blends |= more.blends;
            light_alone |= more.light_alone;
            cmyk |= more.cmyk;
        }
    };
    TRAITS traitsOfPage(QPDFObjectHandle page);
    TRAITS traitsOfForm(QPDFObjectHandle form, QPDFObjectHandle outer_resources, int depth);
    TRAITS traitsOfDrawing(QPDFObjectHandle streams, QPDFObjectHandle resources, int depth);
    QPDFObjectHandle lightSpace(const TRAITS&);

    QPDF& document_;
    const std::string rgb_profile_;
    std::vector<QPDFObjectHandle> pages_, forms_;
    bool something_blends_ = false;       // in the whole document
    std::map<QPDFObjGen, TRAITS> known_;  // of forms
    std::optional<QPDFObjectHandle> light_space_;
};
