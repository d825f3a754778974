#pragma once
// The print file of a page: the start documents, the raster stream in SendData chunks, the end document.

#include "plugins/drivers/canon/ivec/common/model.h"
#include "plugins/drivers/common/entry_points.h"

namespace ivec {

// The result is null after logging.
std::unique_ptr<PAGEWRITER> startPage(const MODEL& model, OutputDriverObject& object);

}  // namespace ivec
