#pragma once
// Pictures of one bit whose table of colours says black and white as colours of light. They become grey ones, which are
// printed in black ink alone.

#include "walk.h"

class LINEART final : public FINDER {
public:
    USES picture(QPDFObjectHandle) override;
    bool change() override;

private:
    struct PICTURE {
        QPDFObjectHandle dictionary;
        std::string greys;  // a byte for each colour of its table
    };
    std::vector<PICTURE> pictures_;
};
