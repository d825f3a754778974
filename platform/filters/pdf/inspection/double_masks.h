#pragma once
// Pictures with both a soft mask and a hard one, of which only the soft one counts. Ghostscript would use both.

#include "walk.h"

class DOUBLEMASKS final : public FINDER {
public:
    USES picture(QPDFObjectHandle) override;
    bool change() override;

private:
    std::vector<QPDFObjectHandle> pictures_;
};
