#pragma once
// Groups that blend in another colour space than CMYK. They change the CMYK values in them, and black text becomes one
// of four inks.

#include "walk.h"

class GROUPS final : public FINDER {
public:
    USES page(QPDFObjectHandle) override;
    USES form(QPDFObjectHandle, bool in_mask) override;
    bool change() override;

private:
    void group(QPDFObjectHandle owner);

    std::vector<QPDFObjectHandle> groups_;
};
