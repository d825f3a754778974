#pragma once
// The server manager's use of the update object.

#include "libs/libfreshen/freshen.h"
#include "programs/servercontrol/server_info.h"

namespace manager {

// Tells the object which product this is and where its download extras lie, and has what it finds mailed to the users.
// Without product information in the item store the object stays disabled.
void setUpUpdates(Freshen& freshen);

std::vector<INSTALLEDUPDATE> installedUpdates(Freshen& freshen);

}  // namespace manager
