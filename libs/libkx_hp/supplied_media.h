#pragma once
// The media that printers supply for their model. HP's raster library holds them in memory; a file keeps them for the
// next start and for render nodes.

#include "kits/hpldrlgl/hpldrlgl.h"

#include <string>

namespace hpraster {

std::string suppliedMediaPath(const std::string& model);  // from the installation's root

// Gives the library new media settings of a model, and keeps them. The result is 0 or, after logging, -1.
int supplyMedia(const HpldrlglKit& library, const std::string& model, const std::string& settings);

// Gives the library the settings that were kept, unless it has them. The caller holds hpRasterlibMutex().
void useSuppliedMediaLocked(const HpldrlglKit& library, const std::string& model);

}  // namespace hpraster
