#include "kxapp/owner.h"

#include "kxlib/system/plain_text.h"

#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <grp.h>
#include <optional>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

struct OWNER {
    uid_t user;
    gid_t group;
    std::string name;           // his number, if the system has no account for it
    std::vector<gid_t> groups;  // all that he belongs to
    std::string home;
};

// Empty, if the directory belongs to the user of this process.
std::optional<OWNER> findOtherOwner(const std::string& directory)
{
    struct stat status {};
    if (::stat(directory.c_str(), &status) != 0 || status.st_uid == ::geteuid()) return std::nullopt;
    OWNER owner{.user = status.st_uid, .group = status.st_gid, .name = std::to_string(status.st_uid)};

    passwd account{}, *found = nullptr;
    std::array<char, 16384> texts;
    if (::getpwuid_r(owner.user, &account, texts.data(), texts.size(), &found) != 0 || !found) return owner;
    owner.name = account.pw_name;
    owner.group = account.pw_gid;  // the directory may have stayed in root's group
    owner.home = account.pw_dir;
    int count = 0;
    ::getgrouplist(account.pw_name, owner.group, nullptr, &count);
    owner.groups.resize(static_cast<std::size_t>(count));
    ::getgrouplist(account.pw_name, owner.group, owner.groups.data(), &count);
    return owner;
}

}  // namespace

std::string becomeOwner(const std::string& directory)
{
    const std::optional<OWNER> owner = findOtherOwner(directory);
    if (!owner) return {};
    if (::geteuid() != 0) {
        std::error_code error;
        const std::string path = std::filesystem::canonical(directory, error);
        return path + " belongs to " + owner->name +
               "; only that user may start its server. Root can give it to another: chown -R USER: " +
               KXShellWord(path);
    }
    if (::setgroups(owner->groups.size(), owner->groups.data()) != 0 || ::setgid(owner->group) != 0 ||
        ::setuid(owner->user) != 0)
        return "Can't become " + owner->name + ": " + std::strerror(errno);
    if (!owner->home.empty()) ::setenv("HOME", owner->home.c_str(), 1);
    ::prctl(PR_SET_DUMPABLE, 1);  // else the owner's other programs couldn't see what this one has open
    return {};
}
