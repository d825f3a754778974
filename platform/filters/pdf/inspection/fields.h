#pragma once
// Fields of forms that look as they did when they were empty or had another value. Some programs that fill them in
// leave them so, and ask the reader to draw them.

#include "walk.h"

class EMPTYFIELDS final : public FINDER {
public:
    explicit EMPTYFIELDS(QPDFObjectHandle catalogue);
    USES annotation(QPDFObjectHandle) override;
    bool change() override;

    unsigned lost = 0;  // fields whose text can't be drawn

private:
    struct FIELD {
        QPDFObjectHandle annotation, font;
        std::string font_name, value;  // the value in the font's encoding
    };
    QPDFObjectHandle form_;
    bool reader_draws_ = false;  // the document asks for it
    std::vector<FIELD> fields_;
};
