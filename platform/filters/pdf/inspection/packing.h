#pragma once
// Data that a list of methods has packed, with the parameters beside it in no list or in a shorter one, or the reverse.
// Ghostscript would leave the parameters out, and draw wrong pictures or none.

#include "walk.h"

class QPDF;

class PACKING final : public FINDER {
public:
    explicit PACKING(QPDF& document) : document_(document) {}
    USES drawing(QPDFObjectHandle, QPDFObjectHandle) override;
    USES picture(QPDFObjectHandle) override;
    bool change() override;

private:
    QPDF& document_;
    bool uneven_ = false;
};
