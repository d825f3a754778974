#pragma once

#include "programs/kxclient/connection.h"

#include <span>
#include <string>
#include <vector>

struct CLIENTCOMMAND {
    const char* name;
    const char* arguments;
    const char* help;
    std::size_t fewest;                // arguments
    int (*run)(SERVERCONNECTION& server, const std::vector<std::string>& arguments);   // the exit code
};
std::span<const CLIENTCOMMAND> clientCommands();

std::string ownInstallation();         // from the program's own path
