#pragma once
// The pages of a document are rendered side by side, but reach their printer in their order.

#include "kxlib/items/job.h"

#include <memory>

// As KXJobGetNextJob for the print queue, but a page is passed over while an earlier one of its document is waiting or
// active in the render or print queue, or is imaged again.
std::shared_ptr<const KXJOB> KXJobGetNextToPrint(int printer_id);
