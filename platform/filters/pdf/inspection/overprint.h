#pragma once
// Which pages have inks that leave those below them, and so change what is seen where nothing is drawn with inks.

#include "walk.h"

class OVERPRINTFINDER final : public FINDER {
public:
    USES state(QPDFObjectHandle) override;
    USES drawing(QPDFObjectHandle, QPDFObjectHandle) override;
    USES colourSpace(SPACEPLACE) override;

    // `uses`: of a page that has just been walked.
    bool isSeen(USES uses);

private:
    bool hasCmyk();  // anything that was walked so far

    std::vector<QPDFObjectHandle> drawings_;
    std::size_t searched_ = 0;  // of them
    bool cmyk_ = false;
};
