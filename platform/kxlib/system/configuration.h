#pragma once
// Everything that etc/kx.conf says: the server's variables, and what a single module reads.

#include "kxlib/items/server.h"

struct CONFIGURATION : SERVERVARIABLES {
    std::string knowledge_base;                         // web address of the maker's help pages; empty = there are none
    std::string iso28178_root = "swatch-in-iso-28178";  // the root element of colour data in the XML form of ISO 28178
};

const CONFIGURATION* KXGetConfiguration();  // never null, fixed after KXReadConfiguration
