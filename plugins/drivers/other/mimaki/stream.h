#pragma once
// The MRL stream. A command is two letters, a length byte and that many bytes; each plane of each line follows its
// command in PackBits.

#include "plugins/drivers/common/entry_points.h"

namespace mimaki {

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);

}  // namespace mimaki
