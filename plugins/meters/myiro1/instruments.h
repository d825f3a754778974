#pragma once
// The MYIRO-1 instruments that are attached. Hosts may list them too.

#include "kits/fdx/fdx.h"
#include "kxlib/plugins/loader.h"
#include "plugins/meters/common/instrument_list.h"

// The list stays the plug-in's. This answers 0, or -1 for a null argument.
KX_PLUGIN int getMYIRO1Instruments(const FDXPORT** instruments, int* count);
// This writes the name under which the settings offer the instrument, and an empty one for null.
KX_PLUGIN void getMYIRO1InstrumentName(const FDXPORT* instrument, std::string* name);

namespace myiro1 {

extern meters::INSTRUMENTLIST<FDXPORT> attached;
std::string nameOf(const FDXPORT& instrument);

}  // namespace myiro1
