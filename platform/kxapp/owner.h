#pragma once
// An installation belongs to one user, who runs its server. An administrator may run its programs as root: what they
// write there must be that user's.

#include <string>

// Makes root's process one of the directory's owner, for good, with his groups and his home. Of all others only the
// owner himself may go on. Empty, or the reason why this process can't.
std::string becomeOwner(const std::string& directory = ".");

// While it exists, what this thread creates belongs to the directory's owner. Root's rights stay.
class WRITEASOWNER {
public:
    explicit WRITEASOWNER(const std::string& directory = ".");
    ~WRITEASOWNER();
    WRITEASOWNER(const WRITEASOWNER&) = delete;

private:
    bool changed_ = false;
    int securebits_ = 0;
};
