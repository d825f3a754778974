#pragma once

// Makes sure that the programs and plug-ins of this installation find its own libraries: puts the directory on the
// library search path and runs the program again, once. Returns when nothing had to be done or the restart failed.
// argv[0] is an absolute path, or a name without a slash.
void appendToDYLDSearchPath(const char* directory, char** argv);
