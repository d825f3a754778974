#pragma once
// Gradients whose colours are joined by a curve. Offices ask for it where three colours are known, but viewers join
// them by straight lines, and only Ghostscript would let the middle one take half of the place.

#include "walk.h"

class EVENGRADIENTS final : public FINDER {
public:
    USES shading(QPDFObjectHandle) override;
    bool change() override;

private:
    void look(QPDFObjectHandle function, int depth);

    std::vector<QPDFObjectHandle> curved_;  // functions
};
