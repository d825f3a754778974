#pragma once
// What the SDK is told of a job and of a page. Only the settings that the printer supports are made.

#include "libs/libkx_hplfp/options.h"

namespace hplfp {

// What a job's options have selected.
struct SELECTION {
    USERGUI options;
    PRINTMODE mode;
    XMLELEMENT source;
    hp::RGBNUMBERS numbers = hp::RGBNUMBERS::SRGB;  // that the page sends
};

void fillJobSettings(HPLFPSDK::IPacker::IJobSettings& settings, const CAPABILITIES& printer, const USERGUI& options,
                     const std::string& job_name);

// The size is that of the raster, in pixels. The result is 0 or, after logging, -1.
int fillPageSettings(HPLFPSDK::IPacker::IPageSettings& settings, const CAPABILITIES& printer,
                     const SELECTION& selection, unsigned width, unsigned height);

}  // namespace hplfp
