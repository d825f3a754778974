#pragma once
// Programs that have no bold font fill and stroke letters. To Ghostscript the strokes are lines, and black ones in RGB
// would get all inks around a letter of black ink alone. So they become a black of grey, which is black ink alone too.

#include "walk.h"

#include <cstdint>

class THICKLETTERS final : public FINDER {
public:
    explicit THICKLETTERS(QPDF& document) : document_(document) {}
    USES drawing(QPDFObjectHandle streams, QPDFObjectHandle resources) override;
    bool change() override;

private:
    struct DRAWING {
        QPDFObjectHandle streams, resources;
    };
    QPDF& document_;
    // How many bytes of drawings may still be written anew: 10 MB take a second, and the inspection has a limit.
    std::uint64_t allowance_ = 100 << 20;
    std::vector<DRAWING> drawings_;  // that stroke letters
};
