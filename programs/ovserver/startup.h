#pragma once

// The server's whole life, from its arguments to its exit code.
int ovserver(int argc, char** argv);
