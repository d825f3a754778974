#pragma once

#include "kxlib/items/server.h"

PRODUCTINFO KXGetOSInfo();          // operating system and processor
unsigned KX_numberOfCPUS();         // cores that this process may use, at least 1
unsigned KX_numberOfLogicalCPUS();  // and hardware threads
