/*
 * Hands the command line to ovslave and returns its result as the exit code.
 */
#include "programs/ovslave/startup.h"

int main(int argc, char** argv) { return ovslave(argc, argv); }
