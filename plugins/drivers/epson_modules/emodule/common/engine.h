#pragma once
// One page on its way through an E-module.

#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// Loads the module and starts its job and page. The answer is null, after logging, when that fails. The module writes
// the object's first print file. Whatever the module has begun is ended when the writer goes.
std::unique_ptr<PAGEWRITER> startPage(const MODEL& model, OutputDriverObject& object);

}  // namespace emodule
