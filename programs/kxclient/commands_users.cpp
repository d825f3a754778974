// Users, their passwords, and secure mode.
#include "kxlib/items/server.h"
#include "kxlib/items/user.h"
#include "kxlib/system/crypto.h"
#include "programs/kxclient/commands.h"

#include <algorithm>
#include <unistd.h>

namespace {

constexpr int first_uid = 100;

struct USERLIST {
    int id = 0;  // of the stored item; 0: there is none yet
    std::vector<USERACCOUNT> users = {};
};

USERLIST readUsers(SERVERCONNECTION& server)
{
    const std::vector<DBASEFILEINFO> lists = itemsOf(server, TYPE_USERACCOUNT);
    return lists.empty() ? USERLIST() : USERLIST{lists[0].id, itemOf<TYPE_USERACCOUNT>(server, lists[0].id)};
}

bool isSuperuser(const USERACCOUNT& user) { return user.uid == 0 || user.gid == 0; }

std::string newPasswordDigest()
{
    const std::string password = readPassword("New password: ");
    if (password.empty()) throw SERVERERROR("The password is empty; nothing was changed");
    if (::isatty(STDIN_FILENO) && readPassword("Once more: ") != password)
        throw SERVERERROR("The two differ; nothing was changed");
    return sha256Hex(password);
}

int listUsers(SERVERCONNECTION& server, ARGUMENTS)
{
    for (const USERACCOUNT& user : readUsers(server).users)
        std::printf("%5d  %-20s %s\n", user.uid, user.name.c_str(),
                    isSuperuser(user) ? "superuser" : ("group " + std::to_string(user.gid)).c_str());
    return 0;
}

int addUser(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool superuser = takeFlag(arguments, "--superuser");
    if (arguments.size() != 1 || arguments[0].empty()) throw USAGEERROR("One name is needed");
    USERLIST list = readUsers(server);
    if (std::ranges::count(list.users, arguments[0], &USERACCOUNT::name) > 0)
        throw SERVERERROR("There is a user \"" + arguments[0] + "\" already");
    int uid = first_uid;
    // Also the number of a group of his own, so that he shares nothing by accident.
    for (const USERACCOUNT& user : list.users) uid = std::max({uid, user.uid + 1, user.gid + 1});
    for (const DBASEFILEINFO& groups : itemsOf(server, TYPE_USERGROUP))
        for (const USERGROUP& group : itemOf<TYPE_USERGROUP>(server, groups.id)) uid = std::max(uid, group.gid + 1);
    list.users.push_back(
        {.uid = uid, .gid = superuser ? 0 : uid, .name = arguments[0], .password_digest = newPasswordDigest()});
    if (list.id) storeItem<TYPE_USERACCOUNT>(server, list.id, list.users);
    else
        server.ask(KXLP_ADD_ITEM,
                   {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_USERACCOUNT, .name = "Users"}),
                    PACKETITEM::make<TYPE_USERACCOUNT>(list.users)});
    return 0;
}

int setPassword(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    USERLIST list = readUsers(server);
    const auto user = std::ranges::find(list.users, arguments[0], &USERACCOUNT::name);
    if (user == list.users.end()) throw SERVERERROR("There is no user \"" + arguments[0] + '"');
    user->password_digest = newPasswordDigest();
    storeItem<TYPE_USERACCOUNT>(server, list.id, list.users);
    return 0;
}

int secureMode(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_SYSTEMSETTINGS, "").id;
    SYSTEMSETTINGS settings = itemOf<TYPE_SYSTEMSETTINGS>(server, id);
    const USERLIST list = readUsers(server);
    if (arguments.empty()) {
        std::puts(settings.options & SETTING_SECURE_MODE && list.id ? "on" : "off");
        return 0;
    }
    if (arguments[0] == "off") settings.options &= ~unsigned{SETTING_SECURE_MODE};
    else if (arguments[0] != "on") throw USAGEERROR("Secure mode is \"on\" or \"off\"");
    else if (std::ranges::any_of(list.users, isSuperuser)) settings.options |= SETTING_SECURE_MODE;
    else throw SERVERERROR("Nobody could change anything any more; first `kxclient adduser NAME --superuser`");
    storeItem<TYPE_SYSTEMSETTINGS>(server, id, settings);
    if (settings.options & SETTING_SECURE_MODE) {
        std::puts("These users may do everything:");
        for (const USERACCOUNT& user : list.users)
            if (isSuperuser(user)) std::printf("    %s\n", user.name.c_str());
    }
    return 0;
}

}  // namespace

std::span<const CLIENTCOMMAND> userCommands()
{
    static constexpr CLIENTCOMMAND commands[] = {
        {"users", "", "who can log in", 0, 0, listUsers,
         "Groups, rights and mail are fields of the list: `kxclient show users --all`, `kxclient change users`."},
        {"adduser", "NAME", "a new user, who may print", 1, 2, addUser,
         "The password is read from the terminal, or is a line of standard input.\n"
         "    --superuser     who may do everything"},
        {"password", "USER", "gives a user a new password", 1, 1, setPassword,
         "It is read from the terminal, or is a line of standard input."},
        {"secure", "[on|off]", "whether clients must log in", 0, 1, secureMode},
    };
    return commands;
}
