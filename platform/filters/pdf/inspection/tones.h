#pragma once
// Pages with photographs and gradients. The black of drawings is to be the same as in these.

#include "walk.h"

class TONEFINDER final : public FINDER {
public:
    USES picture(QPDFObjectHandle) override;
    USES shading(QPDFObjectHandle) override;
};
