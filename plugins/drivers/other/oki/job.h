#pragma once
// The print file: a PJL header, then the sides in PCL, each as bands of 128 rows, plane after plane.

#include "plugins/drivers/common/entry_points.h"

namespace oki {

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);
std::unique_ptr<JOBWRITER> beginJob(OutputDriverObject& object);

}  // namespace oki
