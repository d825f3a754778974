#pragma once
// The windows of comments, which may have been left open. Ghostscript would print open ones over the page.

#include "walk.h"

class COMMENTWINDOWS final : public FINDER {
public:
    USES annotation(QPDFObjectHandle) override;
    bool change() override;

private:
    std::vector<QPDFObjectHandle> open_;
};
