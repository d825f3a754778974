#pragma once
// Start-up of a program and its configuration.

#include "kxlib/items/server.h"

#include <cstdint>
#include <string>

enum KXROLE : int { KXROLE_TOOL, KXROLE_SERVER, KXROLE_SLAVE, KXROLE_MANAGER };
void KXStartLibrary(KXROLE role);  // first call of main; logging works from here
void KXCodecStartup();             // after the Qt application object, which takes over the user's number format
void KXStopLibrary();              // last call
bool runningAsSlave();             // KXROLE_SLAVE

// etc/kx.conf: UTF-8 text, one "name = value" a line, "#" begins a comment line.
const SERVERVARIABLES* KXGetVariables();  // never null, fixed after KXReadConfiguration
int KXCreateDefaultConfigFile(const std::string& path);
// appends what the file lacks, makes the work directories; -1: unreadable, the defaults hold
int KXReadConfiguration(const std::string& path);
// Makes those for documents, pages and scratch files. Empty, or why one is missing: its drive may come later.
std::string KXMakeWorkDirectories();
std::uint16_t KXConfiguredPort(const std::string& path);  // as a program that starts now reads it; logs nothing
