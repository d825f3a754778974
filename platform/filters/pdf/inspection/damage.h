#pragma once
// Which pages have a picture, a drawing or a font whose data aren't what was written, as far as Ghostscript says
// nothing of it.

#include "walk.h"

#include <cstdint>

class DAMAGEFINDER final : public FINDER {
public:
    USES drawing(QPDFObjectHandle, QPDFObjectHandle) override;
    USES picture(QPDFObjectHandle) override;

private:
    bool isDamagedFont(QPDFObjectHandle);

    std::map<QPDFObjGen, bool> fonts_;  // their data, and whether these are damaged
    // How many bytes may still be unpacked for this. It must not hold up the drawing of huge pictures, which are then
    // taken as they are.
    std::uint64_t allowance_ = 1 << 30;
};
