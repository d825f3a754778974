#pragma once
// Makers' kits are modules that lie inside the installation and are loaded when they are first asked for. Each folder
// here has the interface of one. Records are little-endian and zero-filled; a number in a comment is a size or an
// offset.

#include <string>

// The code of a bundle: a regular file is itself, a directory "NAME.plugin" or "NAME.bundle" holds it as "NAME.so".
// A path that is not absolute counts from lib/epson/plugins. Empty: no code for this machine.
std::string bundleBinary(const std::string& path);

// The absolute path of something inside the installation that this library belongs to.
std::string pathInInstallation(const std::string& relative);
