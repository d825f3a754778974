#pragma once
// The filter for pictures as its tests open it.

#include "filters/common/filter_test.h"

#include "kxlib/system/start.h"

class ImageFilter : public FILTERTEST {
protected:
    ImageFilter() : FILTERTEST("images.so") {}
    ~ImageFilter() override { limitMemory(usual.ghostscript_memory_limit); }
    static void limitMemory(unsigned megabytes)
    {
        const_cast<SERVERVARIABLES&>(*KXGetVariables()).ghostscript_memory_limit = megabytes;
    }
    const SERVERVARIABLES usual{};
};
