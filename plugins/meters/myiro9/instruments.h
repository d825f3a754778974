#pragma once
// The MYIRO-9 instruments that are attached. Hosts may list them too.

#include "kits/fd9/fd9.h"
#include "kxlib/plugins/loader.h"
#include "plugins/meters/common/instrument_list.h"

// The list stays the plug-in's. This answers 0, or -1 for a null argument.
KX_PLUGIN int getMYIRO9Instruments(const FD9DEVICE** instruments, int* count);
// This writes the name under which the settings offer the instrument, and an empty one for null.
KX_PLUGIN void getMYIRO9InstrumentName(const FD9DEVICE* instrument, std::string* name);

namespace myiro9 {

extern meters::INSTRUMENTLIST<FD9DEVICE> attached;
std::string nameOf(const FD9DEVICE& instrument);

}  // namespace myiro9
