/*
 * Declares the function that runs the program working on masters' jobs.
 */
#pragma once

int ovslave(int argc, char** argv);
