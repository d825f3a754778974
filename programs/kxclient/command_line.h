#pragma once

#include <string>
#include <vector>

// Runs one command. The exit code: 0 done, 1 not done, 2 called wrongly.
int kxclient(std::vector<std::string> arguments);
