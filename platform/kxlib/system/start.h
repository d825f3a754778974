#pragma once

#include "kxlib/items/server.h"

#include <string>

enum KXROLE : int { KXROLE_TOOL, KXROLE_SERVER, KXROLE_SLAVE, KXROLE_MANAGER };
void KXStartLibrary(KXROLE role);                      // first call of main; logging works from here
void KXCodecStartup();                                 // after the Qt application object
void KXStopLibrary();                                  // last call
bool runningAsServer();                                // KXROLE_SERVER

const SERVERVARIABLES* KXGetVariables();               // never null, fixed after KXReadConfiguration
int  KXCreateDefaultConfigFile(const std::string& path);
int  KXReadConfiguration(const std::string& path);     // with KXCheckAndUpdateConfig; -1: unreadable, the defaults hold
