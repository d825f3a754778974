#pragma once
// Which pages name a gradient or picture that can't be drawn, since the document lacks it or a part of it.

#include "walk.h"

class MISSINGPARTS final : public FINDER {
public:
    USES picture(QPDFObjectHandle) override;
    USES shading(QPDFObjectHandle) override;
};
