// Users, their passwords, and secure mode.
#include "kxlib/items/server.h"
#include "kxlib/items/user.h"
#include "kxlib/system/crypto.h"
#include "kxlib/system/random.h"
#include "programs/kxclient/commands.h"

#include <QStringList>
#include <algorithm>
#include <unistd.h>

namespace {

// All accounts are stored together in one item, so a change to one user rewrites the list. The id
// goes along to say which item that is.
struct USERLIST {
    int id = 0;  // of the stored item; 0: there is none yet
    std::vector<USERACCOUNT> users = {};
};

USERLIST readUsers(SERVERCONNECTION& server)
{
    // Two requests: one for the items of this type, one for the content of the first. Further
    // lists, if there are some, are ignored.
    const std::vector<DBASEFILEINFO> lists = itemsOf(server, TYPE_USERACCOUNT);
    return lists.empty() ? USERLIST() : USERLIST{lists[0].id, itemOf<TYPE_USERACCOUNT>(server, lists[0].id)};
}

// Either number is enough: uid 123456789 with gid 0 is a superuser, and so is uid 0 in whatever
// group.
bool isSuperuser(const USERACCOUNT& user) { return user.uid == 0 || user.gid == 0; }

// Only the SHA-256 of the password, in hex, is handed back. Callers run this before changeUsers(),
// so that an exception here leaves the list as it was.
std::string newPasswordDigest()
{
    const std::string password = readPassword("New password: ");
    if (password.empty()) throw SERVERERROR("The password is empty; nothing was changed");
    // The repetition is for typing mistakes. When standard input is a file or a pipe, one line is
    // enough and no second one is read.
    if (::isatty(STDIN_FILENO) && readPassword("Once more: ") != password)
        throw SERVERERROR("The two differ; nothing was changed");
    return sha256Hex(password);
}

int listUsers(SERVERCONNECTION& server, ARGUMENTS)
{
    for (const USERACCOUNT& user : readUsers(server).users)
        std::printf("%9d  %-20s %s\n", user.uid, plain(user.name).c_str(),
                    isSuperuser(user) ? "superuser" : ("group " + std::to_string(user.gid)).c_str());
    return 0;
}

// Changes the list of users, which is made when there is none. Another client may do the same at the same time.
void changeUsers(SERVERCONNECTION& server, const std::function<void(std::vector<USERACCOUNT>&)>& change)
{
    // The function given may run twice, first on an empty list and then on the stored one, so it
    // must change nothing but its argument. When it throws, as for an unknown user, the exception
    // goes through to the caller.
    int id = readUsers(server).id;
    if (!id) {
        std::vector<USERACCOUNT> users;
        change(users);
        try {
            storeNew(server, "Users", PACKETITEM::make<TYPE_USERACCOUNT>(users));
            return;
        } catch (const SERVERERROR& error) {
            // If storing failed but there is a list now, another client has made it in between,
            // and the change is applied to that one below. If there is still none, or the code is
            // another, the first error is thrown on.
            id = readUsers(server).id;
            if (error.code != KXLP_ERR_FAILED || !id) throw;
        }
    }
    changeItem<TYPE_USERACCOUNT>(server, id, change);
}

// Also the number of a group of his own. It is random because nobody knows all numbers that were ever given: the jobs
// and set-ups of a removed user still carry his, and so do backups.
int numberOfNewUser() { return 100'000'000 + static_cast<int>(KX_random32() % 900'000'000); }

// The name must match exactly, case included. The reference points into the vector, so it holds
// only until users are added or removed.
USERACCOUNT& userNamed(std::vector<USERACCOUNT>& users, const std::string& name)
{
    const auto user = std::ranges::find(users, name, &USERACCOUNT::name);
    if (user == users.end()) throw SERVERERROR("There is no user \"" + name + "\"; `bin/kxclient users` lists them");
    return *user;
}

int addUser(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool superuser = takeFlag(arguments, "--superuser");
    if (arguments.size() != 1 || arguments[0].empty()) throw USAGEERROR("One name is needed");
    // The name is looked up in whichever list is given: the one read at first, and later the one
    // about to be stored.
    const auto isThere = [&](const std::vector<USERACCOUNT>& users) {
        return std::ranges::count(users, arguments[0], &USERACCOUNT::name) > 0;
    };
    const auto checkName = [&](const std::vector<USERACCOUNT>& users) {
        if (isThere(users)) throw SERVERERROR("There is a user \"" + arguments[0] + "\" already");
    };
    const std::vector<USERACCOUNT> present = readUsers(server).users;
    // A user who is there already only has his group set to 0. His uid and password stay, so no
    // password is asked for.
    if (superuser && isThere(present)) {
        changeUsers(server, [&](std::vector<USERACCOUNT>& users) { userNamed(users, arguments[0]).gid = 0; });
        std::printf("%s may do everything now, with the same password\n", plain(arguments[0]).c_str());
        return 0;
    }
    // Checked here so that nobody types a password for a name that is taken, and again within the
    // change, because another client can add the same name while the password is typed.
    checkName(present);
    const std::string digest = newPasswordDigest();
    // Drawn outside the change, so that a second run of it uses the same number. It lies between
    // 100,000,000 and 999,999,999, which fits an int and the nine columns of listUsers().
    const int uid = numberOfNewUser();
    changeUsers(server, [&](std::vector<USERACCOUNT>& users) {
        checkName(users);
        // An ordinary user is alone in a group with his own number: uid 123456789 gets gid
        // 123456789. With --superuser the gid is 0, which is what isSuperuser() looks for.
        users.push_back({.uid = uid, .gid = superuser ? 0 : uid, .name = arguments[0], .password_digest = digest});
    });
    return 0;
}

int setPassword(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    std::vector<USERACCOUNT> users = readUsers(server).users;
    // The result isn't needed: the call throws for an unknown name before a password is asked for.
    userNamed(users, arguments[0]);
    const std::string digest = newPasswordDigest();
    changeUsers(server,
                [&](std::vector<USERACCOUNT>& stored) { userNamed(stored, arguments[0]).password_digest = digest; });
    return 0;
}

// Whether each word of the text begins a word of the name, whatever the case.
bool isMeantBy(const std::string& name, const std::string& text)
{
    // Empty parts are dropped, so extra spaces don't matter. A text without words is met by each
    // name, as all_of() is true for an empty list.
    const QStringList words = QString::fromStdString(text).split(' ', Qt::SkipEmptyParts);
    // The space in front lets the first word be found like the others. "job fail" means "Job
    // Failed", since " job" and " fail" are both in " Job Failed"; "ailed" doesn't, because no
    // word begins with it.
    const QString padded = ' ' + QString::fromStdString(name);
    return std::ranges::all_of(words, [&](const QString& w) { return padded.contains(' ' + w, Qt::CaseInsensitive); });
}

// It goes through the server's events, not the chosen codes. So the order is the server's, a code
// chosen twice is printed once, and a code the server doesn't list isn't shown.
void printEvents(const std::vector<NOTIFYEVENT>& events, const std::vector<int>& chosen)
{
    for (const NOTIFYEVENT& event : events)
        if (std::ranges::count(chosen, event.code) > 0) printField("Event", event.name);
}

// The number of arguments decides: none lists the events, one shows what is set for that user, two
// or more change it.
int setMail(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const std::vector<NOTIFYEVENT> events = server.askForAll<TYPE_NOTIFYEVENT>(KXLP_LIST_NOTIFY_EVENTS);
    if (arguments.empty()) {
        for (const NOTIFYEVENT& event : events)
            std::printf("%-30s %s\n", event.name.c_str(), event.description.c_str());
        return 0;
    }
    std::vector<USERACCOUNT> users = readUsers(server).users;
    // This refers into the vector above, which therefore has to stay unchanged as long as it is
    // used.
    const USERACCOUNT& known = userNamed(users, arguments[0]);
    if (arguments.size() == 1) {
        printField("Address", known.email.empty() ? "none" : known.email);
        printEvents(events, known.events);
        return 0;
    }
    const bool off = arguments[1] == "off";
    // Only the @ is looked for; whether the address exists isn't tested.
    if (!off && arguments[1].find('@') == std::string::npos)
        throw USAGEERROR('"' + arguments[1] + "\" is no mail address");
    std::vector<std::string> wanted(arguments.begin() + 2, arguments.end());
    std::vector<int> codes;
    if (wanted.empty()) codes = known.events;  // another address changes nothing else
    // The order of these two lines matters: the events he has are taken first, and the default is
    // used only if he has none. With events {3} another address leaves {3}; with {} he gets those
    // that "Job Failed" means.
    if (wanted.empty() && codes.empty()) wanted = {"Job Failed"};
    for (const std::string& text : wanted) {
        // One text may mean several events, so the size before and after tells whether it meant at
        // least one. Texts that overlap can add the same code twice.
        const std::size_t before = codes.size();
        for (const NOTIFYEVENT& event : events)
            if (isMeantBy(event.name, text)) codes.push_back(event.code);
        if (codes.size() == before)
            throw USAGEERROR("There is no event \"" + text + "\"; `bin/kxclient mail` lists them");
    }
    // All arguments have been checked by now, so a wrong event name leaves even the address
    // unchanged. The user is looked up anew, because the stored list may differ from the one read
    // above.
    changeUsers(server, [&](std::vector<USERACCOUNT>& stored) {
        USERACCOUNT& user = userNamed(stored, arguments[0]);
        user.email = off ? "" : arguments[1];
        user.events = off ? std::vector<int>() : codes;
    });
    if (!off) printEvents(events, codes);
    // The settings are read after the change is stored: a server without a mail server still keeps
    // the address, and the user merely gets a hint.
    const SYSTEMSETTINGS settings = itemOf<TYPE_SYSTEMSETTINGS>(server, findItem(server, TYPE_SYSTEMSETTINGS, "").id);
    if (!off && settings.mail_server.empty())
        std::puts("Mails need a mail server: `bin/kxclient set system mail_server=HOST mail_sender=ADDRESS`");
    return 0;
}

int secureMode(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_SYSTEMSETTINGS, "").id;
    const USERLIST list = readUsers(server);
    if (arguments.empty()) {
        const SYSTEMSETTINGS settings = itemOf<TYPE_SYSTEMSETTINGS>(server, id);
        // The option alone isn't enough: without a stored list of users the mode is reported as
        // off, even if the bit is set.
        std::puts(settings.options & SETTING_SECURE_MODE && list.id ? "on" : "off");
        return 0;
    }
    const bool on = arguments[0] == "on";
    if (!on && arguments[0] != "off") throw USAGEERROR("Secure mode is \"on\" or \"off\"");
    // Tested before the option is touched. With an empty list none_of() is true, so a server
    // without users refuses too.
    if (on && std::ranges::none_of(list.users, isSuperuser))
        throw SERVERERROR("Nobody could change anything any more; first `bin/kxclient adduser NAME --superuser`");
    // Only this one bit is set or cleared; the other options in the same number stay as they are.
    changeItem<TYPE_SYSTEMSETTINGS>(server, id, [&](SYSTEMSETTINGS& settings) {
        if (on) settings.options |= SETTING_SECURE_MODE;
        else settings.options &= ~unsigned{SETTING_SECURE_MODE};
    });
    if (on) {
        std::puts("These users may do everything:");
        for (const USERACCOUNT& user : list.users)
            if (isSuperuser(user)) std::printf("    %s\n", plain(user.name).c_str());
        // The names are flushed before the note goes to the other stream, or the note could appear
        // ahead of them when both end in the same place.
        std::fflush(stdout);
        if (::isatty(STDERR_FILENO))
            std::fputs("Print dialogues, hot folders and raw ports still ask for no login: see \"Who may print\" in "
                       "docs/network.md\n",
                       stderr);
    }
    return 0;
}

}  // namespace

std::span<const CLIENTCOMMAND> userCommands()
{
    // The limits matter to the functions: setPassword() uses its first argument without a test
    // because "password" needs exactly one. "adduser" allows two, for the name and --superuser.
    static constexpr CLIENTCOMMAND commands[] = {
        {"users", "", "who can log in", 0, 0, listUsers,
         "Groups and rights are fields of the list: `bin/kxclient show users --all`, `bin/kxclient change users`."},
        {"adduser", "NAME", "a new user, who may print", 1, 2, addUser,
         "The password is read from the terminal, or is a line of standard input.\n"
         "    --superuser     who may do everything; it also takes a user who is there already"},
        {"password", "USER", "gives a user a new password", 1, 1, setPassword,
         "It is read from the terminal, or is a line of standard input."},
        {"mail", "[USER [ADDRESS|off [EVENT...]]]", "who is told of what by mail", 0, any_number, setMail,
         "Without a user it lists the events. One is named by words of its name. Without any, the user keeps his, at first each\n"
         "failure of a job:\n"
         "    bin/kxclient mail anna anna@example.com\n"
         "    bin/kxclient mail anna anna@example.com 'Job Failed' 'No Media'\n"
         "The server needs a mail server: `bin/kxclient set system mail_server=HOST mail_sender=ADDRESS`."},
        {"secure", "[on|off]", "whether clients must log in", 0, 1, secureMode},
    };
    return commands;
}
