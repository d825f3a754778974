/*
 * Passes on the arguments without the program's own name; what kxclient returns is the exit
 * status.
 */
#include "programs/kxclient/command_line.h"

int main(int argc, char** argv) { return kxclient({argv + 1, argv + argc}); }
