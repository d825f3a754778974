#pragma once
// Profiles that would change the document's CMYK values on their way to the inks. They are taken away.

#include "walk.h"

class CMYKPROFILES final : public FINDER {
public:
    USES resources(QPDFObjectHandle) override;
    USES colourSpace(SPACEPLACE) override;
    bool change() override;

private:
    std::vector<SPACEPLACE> with_profile_;
    std::vector<QPDFObjectHandle> with_default_;  // lists of colour spaces that say what all CMYK means
};
