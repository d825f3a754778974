// Stored items: whatever the server knows of printers, paper, set-ups, users.
#include "kxlib/items/json.h"
#include "kxlib/system/text.h"
#include "programs/kxclient/commands.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>

namespace {

int listClasses(SERVERCONNECTION&, ARGUMENTS)
{
    for (unsigned type = 1; type <= TYPE_CONNECTEDCLIENT; ++type)
        if (const char* const name = storageclassHumanReadableName(type); *name) std::printf("%3u  %s\n", type, name);
    return 0;
}

int listItems(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    for (const DBASEFILEINFO& info : itemsOf(server, classNamed(arguments[0]))) std::printf("%5d  %s\n", info.id, info.name.c_str());
    return 0;
}

int showItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    const int id = findItem(server, storage_class, arguments[1]).id;
    for (const PACKETITEM& item : server.ask(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = id}))) printJson(item);
    return 0;
}

PACKETITEM readItem(SERVERCONNECTION& server, unsigned storage_class, const ARGUMENTS& arguments)
{
    std::ifstream file;
    if (arguments.size() > 2) file.open(arguments[2]);
    std::istream& in = arguments.size() > 2 ? file : std::cin;
    if (!in) throw SERVERERROR("Can't read " + arguments[2] + ": " + std::strerror(errno));
    const std::string text(std::istreambuf_iterator<char>(in), {});
    QJsonParseError wrong{};
    const QJsonDocument json = QJsonDocument::fromJson(QByteArray::fromStdString(text), &wrong);
    if (wrong.error != QJsonParseError::NoError) throw SERVERERROR("This is no JSON: " + wrong.errorString().toStdString() + " at byte " + std::to_string(wrong.offset));
    std::string error;
    const auto key_of = [&](unsigned of_class, const std::string& name) {
        for (const DBASEFILEINFO& info : itemsOf(server, of_class))
            if (info.name == name) return info.key;
        return KXKEY_ELEMENT();
    };
    std::optional<PACKETITEM> item = fromJson(storage_class, json.isArray() ? QJsonValue(json.array()) : QJsonValue(json.object()), error, key_of);
    if (!item) throw SERVERERROR("Not understood: " + error);
    return std::move(*item);
}

int addItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    std::vector<PACKETITEM> request = one<TYPE_DBREQUEST>({.storage_class = storage_class, .name = arguments[1]});
    request.push_back(readItem(server, storage_class, arguments));
    const DBASEFILEINFO info = server.askFor<TYPE_DBASEFILEINFO>(KXLP_ADD_ITEM, std::move(request));
    std::printf("%5d  %s\n", info.id, info.name.c_str());
    return 0;
}

int changeItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    std::vector<PACKETITEM> request = one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = findItem(server, storage_class, arguments[1]).id});
    request.push_back(readItem(server, storage_class, arguments));
    server.ask(KXLP_PUT_ITEM, std::move(request));
    return 0;
}

int renameItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    const int id = findItem(server, storage_class, arguments[1]).id;
    for (const DBASEFILEINFO& info : itemsOf(server, storage_class))
        if (info.name == arguments[2] && info.id != id) throw SERVERERROR("There is another item of that name");
    server.ask(KXLP_RENAME_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = id, .name = arguments[2]}));
    return 0;
}

std::string keyText(KXKEY_ELEMENT key) { return KXHex64(std::uint64_t{key.high} << 32 | key.low); }

int removeItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    const DBASEFILEINFO info = findItem(server, storage_class, arguments[1]);
    server.ask(KXLP_DELETE_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = info.id}));
    std::printf("Removed. `kxclient restore %u %s` brings it back.\n", storage_class, keyText(info.key).c_str());
    return 0;
}

int changeMask(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    char* end = nullptr;
    const long mask = std::strtol(arguments[2].c_str(), &end, 8);
    if (arguments[2].empty() || *end || mask < 0 || mask > 0777) throw USAGEERROR("\"" + arguments[2] + "\" is no mask; 740 is one");
    server.ask(KXLP_CHMOD_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = findItem(server, storage_class, arguments[1]).id, .value = static_cast<int>(mask)}));
    return 0;
}

int listVersions(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    const int id = findItem(server, storage_class, arguments[1]).id;
    const auto versions = server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEM_BACKUPS, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = id}));
    for (const DBASEFILEINFO& version : versions)      // versions count microseconds
        std::printf("%llu  %s  %s\n", static_cast<unsigned long long>(version.version), KX_ctime(static_cast<std::int64_t>(version.version / 1000000)).c_str(), version.name.c_str());
    return 0;
}

int restoreItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    DBASEFILEINFO wanted{.storage_class = classNamed(arguments[0])};
    const std::string& name = arguments[1];
    if (name.size() == 16 && name.find_first_not_of("0123456789abcdefABCDEF") == name.npos) {     // the key of a removed one
        const std::uint64_t key = std::stoull(name, nullptr, 16);
        wanted.key = {static_cast<unsigned>(key), static_cast<unsigned>(key >> 32)};
    } else {
        wanted.key = findItem(server, wanted.storage_class, name).key;
    }
    if (arguments.size() > 2) wanted.version = std::strtoull(arguments[2].c_str(), nullptr, 10);
    const auto restored = server.askForAll<TYPE_DBASEFILEINFO>(KXLP_UNDELETE_ITEMS, one<TYPE_DBASEFILEINFO>(wanted));
    if (restored.empty()) throw SERVERERROR("There is no such version");
    std::printf("%5d  %s\n", restored[0].id, restored[0].name.c_str());
    return 0;
}

int checkItems(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool backups = takeFlag(arguments, "--backups");
    if (!arguments.empty()) throw USAGEERROR("There is no option " + arguments[0]);
    server.ask(backups ? KXLP_CHECK_BACKUPS : KXLP_CHECK_DATABASE, one<TYPE_DBREQUEST>({}));
    std::puts("The check has begun. The server's log tells what it finds.");
    return 0;
}

std::vector<DBASEFILEINFO> brokenItems(SERVERCONNECTION& server, unsigned storage_class)
{
    return server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_BROKEN_ITEMS, one<TYPE_DBREQUEST>({.storage_class = storage_class}));
}

int listBroken(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    for (const DBASEFILEINFO& info : brokenItems(server, arguments.empty() ? 0 : classNamed(arguments[0])))
        std::printf("%5d  %-20s %s\n", info.id, storageclassHumanReadableName(info.storage_class), info.name.c_str());
    return 0;
}

int repairItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), arguments[1]);
    server.ask(KXLP_REPAIR_ITEMS, one<TYPE_DBASEFILEINFO>(info));
    if (std::ranges::count(brokenItems(server, info.storage_class), info.id, &DBASEFILEINFO::id) > 0)
        throw SERVERERROR("\"" + info.name + "\" is still broken; the server's log says why");
    return 0;
}

}  // namespace

std::span<const CLIENTCOMMAND> itemCommands()
{
    static constexpr CLIENTCOMMAND commands[] = {
        {"classes", "", "the classes of stored items", 0, 0, listClasses},
        {"items", "CLASS", "the items of a class", 1, 1, listItems, "CLASS is a name or number of `kxclient classes`. Items have a number and a name; each command takes either."},
        {"show", "CLASS NAME", "an item as JSON", 2, 2, showItem, "Fields that have their usual value are left out."},
        {"add", "CLASS NAME [FILE]", "stores a new item from JSON", 2, 3, addItem,
         "Without a file it is read from standard input. Where a field names another item, that item's name will do:\n"
         "    echo '{\"printer_key\": \"SC-P9500\", \"media_key\": \"Luster\"}' | kxclient add pagesetup Posters"},
        {"change", "CLASS NAME [FILE]", "replaces an item's content by JSON", 2, 3, changeItem,
         "`kxclient show` gives what to edit. Passwords are not shown to everybody; an empty one stays as it is."},
        {"rename", "CLASS NAME NEWNAME", "gives an item another name", 3, 3, renameItem},
        {"mask", "CLASS NAME MASK", "who may read, change and use an item", 3, 3, changeMask,
         "Three digits as for files: owner, group, others; 4 reads, 2 changes, 1 uses. It counts in secure mode."},
        {"remove", "CLASS NAME", "removes an item", 2, 2, removeItem},
        {"versions", "CLASS NAME", "earlier contents of an item", 2, 2, listVersions},
        {"restore", "CLASS NAME [VERSION]", "brings an earlier content back, or a removed item", 2, 3, restoreItem, "Without a version the last one."},
        {"broken", "[CLASS]", "the items that need repair", 0, 1, listBroken,
         "Those that are damaged, that name a missing item or profile, and those without a driver, a printer or a destination."},
        {"repair", "CLASS NAME", "brings back from the backup what an item lacks", 2, 2, repairItem},
        {"check", "[--backups]", "checks and repairs all items, as each start does", 0, 1, checkItems,
         "With --backups the backup itself is checked, and what is damaged in it is removed."},
    };
    return commands;
}
