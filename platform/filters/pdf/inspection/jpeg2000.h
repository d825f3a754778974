#pragma once
// JPEG 2000 pictures that are a bare codestream, without the file around it that tells their colours. Ghostscript then
// believes the document, which may say something else than the codestream, or nothing.

#include "walk.h"

class BARECODESTREAMS final : public FINDER {
public:
    USES picture(QPDFObjectHandle) override;
    bool change() override;

private:
    struct PICTURE {
        QPDFObjectHandle dictionary;
        int bits, components;
    };
    std::vector<PICTURE> pictures_;  // of which the document says something else
};
