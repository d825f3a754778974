#include "kxapp/owner.h"

#include <array>
#include <grp.h>
#include <linux/securebits.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

std::optional<DIRECTORYOWNER> findOtherOwner(const std::string& directory)
{
    struct stat status {};
    if (::geteuid() != 0 || ::stat(directory.c_str(), &status) != 0 || status.st_uid == 0) return std::nullopt;
    DIRECTORYOWNER owner{.user = status.st_uid, .group = status.st_gid, .groups = {}, .home = {}};

    passwd account{}, *found = nullptr;
    std::array<char, 16384> texts;
    if (::getpwuid_r(owner.user, &account, texts.data(), texts.size(), &found) != 0 || !found) return owner;
    owner.group = account.pw_gid;  // the directory may have stayed in root's group
    owner.home = account.pw_dir;
    int count = 0;
    ::getgrouplist(account.pw_name, owner.group, nullptr, &count);
    owner.groups.resize(static_cast<std::size_t>(count));
    ::getgrouplist(account.pw_name, owner.group, owner.groups.data(), &count);
    return owner;
}

bool becomeOwner(const DIRECTORYOWNER& owner)
{
    return ::setgroups(owner.groups.size(), owner.groups.data()) == 0 && ::setgid(owner.group) == 0 &&
           ::setuid(owner.user) == 0;
}

WRITEASOWNER::WRITEASOWNER(const std::string& directory)
{
    const std::optional<DIRECTORYOWNER> owner = findOtherOwner(directory);
    if (!owner) return;
    // Otherwise the kernel takes root's rights over files away with the user id.
    securebits_ = ::prctl(PR_GET_SECUREBITS);
    changed_ = ::prctl(PR_SET_SECUREBITS, securebits_ | SECBIT_NO_SETUID_FIXUP) == 0;
    if (!changed_) return;
    ::setfsgid(owner->group);
    ::setfsuid(owner->user);
}

WRITEASOWNER::~WRITEASOWNER()
{
    if (!changed_) return;
    ::setfsuid(0);
    ::setfsgid(0);
    ::prctl(PR_SET_SECUREBITS, securebits_);
}
