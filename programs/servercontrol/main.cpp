/*
 * Passes the command line on and makes the result the exit code.
 */
#include "programs/servercontrol/startup.h"

int main(int argc, char** argv) { return manager::servercontrol(argc, argv); }
