#pragma once
// Browsers write a gradient that repeats itself, such as concentric stripes, as one function of both coordinates.
// Ghostscript looks at the corners of an area, and where their colours are alike it fills all between them: stripes
// would be lost. Here stripes and rings become ordinary gradients, and any other one a pattern of small parts of
// itself.

#include "walk.h"

class REPEATEDGRADIENTS final : public FINDER {
public:
    explicit REPEATEDGRADIENTS(QPDF& document) : document_(document) {}
    USES resources(QPDFObjectHandle) override;
    bool change() override;

private:
    struct PLACE {
        QPDFObjectHandle patterns;
        std::string name;
    };
    QPDF& document_;
    std::vector<PLACE> found_;
};
