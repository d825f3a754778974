#pragma once
// An installation belongs to one user, who runs its programs.

#include <string>

// Makes root's process one of the directory's owner, for good, with his groups and his home. Of all others only the
// owner himself may go on. Empty, or the reason why this process can't.
std::string becomeOwner(const std::string& directory = ".");
