/*
 * Passes the command line on to ovserver and returns its result as the exit code.
 */
#include "programs/ovserver/startup.h"

int main(int argc, char** argv) { return ovserver(argc, argv); }
