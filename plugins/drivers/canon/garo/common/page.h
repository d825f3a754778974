#pragma once
// One page as a print file: a stream of PJL and PCL raster commands inside CPCA2 packets.

#include "plugins/drivers/canon/garo/common/model.h"
#include "plugins/drivers/common/entry_points.h"

namespace garo {

// The result is null after logging.
std::unique_ptr<PAGEWRITER> startPage(const MODEL& model, OutputDriverObject& object);

}  // namespace garo
