#pragma once
// Drawings without any data that are said to be packed, as for empty fields of forms. Ghostscript's newer reader takes
// them for damaged.

#include "walk.h"

class EMPTYDRAWINGS final : public FINDER {
public:
    USES drawing(QPDFObjectHandle, QPDFObjectHandle) override;
    bool change() override;

private:
    std::vector<QPDFObjectHandle> empty_;
};
