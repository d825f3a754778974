#pragma once
// A page whose rows go to the print file as a framed raster stream.

#include "plugins/drivers/canon/common/raster_rows.h"
#include "plugins/drivers/common/entry_points.h"

namespace canon {

struct RASTERPAGE {
    ROWLAYOUT layout;
    FRAMING framing;
    std::string opening;  // stands before the first frame
    std::string head;     // is the stream up to its first row
    std::string closing;  // stands behind the last frame
};

// The object's print file must be open. The result is null after logging.
std::unique_ptr<PAGEWRITER> startRasterPage(OutputDriverObject& object, const RASTERPAGE& page);

}  // namespace canon
