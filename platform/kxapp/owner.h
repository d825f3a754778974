#pragma once
// An installation may belong to a user of its own, who runs its server, while an administrator runs other programs of
// it as root. The server must then be able to change what those programs write there.

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

struct DIRECTORYOWNER {
    uid_t user;
    gid_t group;
    std::vector<gid_t> groups;  // all that the user belongs to
    std::string home;           // empty: the system has no account for that number
};

// The directory's owner, if this program runs as root and the directory belongs to somebody else.
std::optional<DIRECTORYOWNER> findOtherOwner(const std::string& directory = ".");

// Makes root's process one of that user, for good. False: it may still have rights of root and should end.
bool becomeOwner(const DIRECTORYOWNER& owner);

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
