#pragma once
// Letters that are drawings with masks and opacity, which make their shadows soft. Ghostscript keeps glyphs that begin
// with d1 as plain shapes. With d0, it draws each.

#include "walk.h"

class SOFTLETTERS final : public FINDER {
public:
    USES font(const std::string& name, QPDFObjectHandle) override;
    bool change() override;

private:
    std::vector<QPDFObjectHandle> fonts_;
};
