#pragma once
// What the command-line client can do, a row a command.

#include "programs/kxclient/connection.h"

#include <algorithm>
#include <functional>
#include <span>
#include <string>
#include <vector>

class QJsonValue;
struct OUTPUTDRIVERINFO;

using ARGUMENTS = std::vector<std::string>;

struct CLIENTCOMMAND {
    const char* name;
    const char* arguments;
    const char* help;                                           // one line
    std::size_t fewest, most;                                   // arguments; most 0: none
    int (*run)(SERVERCONNECTION& server, ARGUMENTS arguments);  // the exit code
    const char* details = "";  // what else its user must know; it takes the options that stand here as "    --name "
    int (*run_alone)() = nullptr;  // instead of `run`: it needs no server
    const char* elsewhere = "";    // what is often looked for among its options, and where that is
};
inline constexpr std::size_t any_number = ~std::size_t(0);
struct COMMANDGROUP {
    const char* title;
    std::span<const CLIENTCOMMAND> commands;
};
std::span<const CLIENTCOMMAND> jobCommands();
std::span<const CLIENTCOMMAND> printerCommands();
std::span<const CLIENTCOMMAND> itemCommands();
std::span<const CLIENTCOMMAND> userCommands();
std::span<const CLIENTCOMMAND> serverCommands();

// ---- what they share

class USAGEERROR : public std::runtime_error {  // the command was called wrongly
public:
    using std::runtime_error::runtime_error;
};

template <unsigned Type> std::vector<PACKETITEM> one(ItemOf<Type> item)
{
    return {PACKETITEM::make<Type>(std::move(item))};
}

unsigned number(const std::string& text, const char* what);             // above 0
bool takeFlag(ARGUMENTS& arguments, const std::string& name);           // "--name", wherever it stands
std::string takeOption(ARGUMENTS& arguments, const std::string& name);  // "--name VALUE"; empty without it
std::string readPassword(const char* prompt);  // from the terminal, without showing it; or a line of standard input

// The texts of a list's elements, with something between them.
template <class List, class Text = std::identity>
std::string joined(const List& list, const char* separator, Text text_of = {})
{
    std::string all;
    for (const auto& each : list) all.append(all.empty() ? "" : separator).append(std::invoke(text_of, each));
    return all;
}

// Blanks around a text don't count: some drivers' texts have them, and nobody sees or types them.
bool readsAs(const std::string& text, const std::string& typed, bool in_any_case);

// What reads as typed; the case of letters counts only where it tells two apart.
template <class List, class Text = std::identity>
auto findChoice(List& list, const std::string& typed, Text text_of = {})
{
    const auto find = [&](bool in_any_case) {
        return std::ranges::find_if(
            list, [&](const auto& each) { return readsAs(std::invoke(text_of, each), typed, in_any_case); });
    };
    const auto exact = find(false);
    return exact != std::ranges::end(list) ? exact : find(true);
}

std::string classWord(unsigned storage_class);  // what to type for it
unsigned classNamed(const std::string& text);   // "pagesetup", "Pagesetup" and "11" name the same class
void checkNameIsFree(SERVERCONNECTION& server, unsigned storage_class, const std::string& name);
DBASEFILEINFO storeNew(SERVERCONNECTION& server, const std::string& name, PACKETITEM item);
void removeStored(SERVERCONNECTION& server, const DBASEFILEINFO& info);  // and says what brings it back
std::vector<DBASEFILEINFO> itemsOf(SERVERCONNECTION& server, unsigned storage_class);
// By name or id; empty: the only one. When there is none, the user is told where else it may be, or what there is.
DBASEFILEINFO findItem(SERVERCONNECTION& server, unsigned storage_class, const std::string& name,
                       const std::string& where_else = {});

struct INPUTSTATE {           // of a page set-up or a pool
    bool is_printer = false;  // for other computers
    unsigned raw_port = 0;
    std::string hot_folder;
    std::vector<std::string> idle;  // asked for, but their port is taken, or their folder isn't allowed
    std::string warnings;           // each on an indented line of its own
};
INPUTSTATE inputsOf(SERVERCONNECTION& server, const DBASEFILEINFO& info);

template <unsigned Type> ItemOf<Type> itemOf(SERVERCONNECTION& server, int id)
{
    return server.askFor<Type>(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = Type, .id = id}));
}
template <unsigned Type> ItemOf<Type> itemOf(SERVERCONNECTION& server, KXKEYTO<Type> key)
{
    return server.askFor<Type>(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = Type, .key = key}));
}

template <unsigned Type> struct STORED {
    DBASEFILEINFO info;
    ItemOf<Type> item;
};
template <unsigned Type> std::vector<STORED<Type>> allOf(SERVERCONNECTION& server)
{
    std::vector<STORED<Type>> all;
    for (DBASEFILEINFO& info : itemsOf(server, Type)) {
        ItemOf<Type> item = itemOf<Type>(server, info.id);
        all.push_back({std::move(info), std::move(item)});
    }
    return all;
}

unsigned maskOf(const DBASEFILEINFO& info);                 // who may read, change and use it
std::uint64_t versionOf(SERVERCONNECTION& server, int id);  // another one after each change of the item

// Stores what `change` makes of an item. Another client may have changed the item since it was read; then the change is
// made once more, to what is stored now.
void changeStored(SERVERCONNECTION& server, int id, const std::function<PACKETITEM(PACKETITEM)>& change);
template <unsigned Type, class Change> void changeItem(SERVERCONNECTION& server, int id, Change change)
{
    changeStored(server, id, [&](PACKETITEM item) {
        change(*item.get<Type>());
        return item;
    });
}
// The same for anything that has a version: `store` hands it in with its request.
void storeUnlessChanged(const std::function<std::uint64_t()>& version, const std::function<void(std::uint64_t)>& store);

inline constexpr const char* gone_item = "(gone, or not to be seen)";
std::string nameOfKey(SERVERCONNECTION& server, KXKEY_ELEMENT key);  // empty for an unset one, or gone_item
std::string wholePathOf(const std::string& path);  // as far as the client knows the server's installation
OUTPUTDRIVERINFO describeDriver(SERVERCONNECTION& server, const std::string& file_name);

// Printers often have a name for each paper. On a terminal, whoever has switched one on reads which others take jobs at
// the same address.
void tellOfOthersAtAddress(SERVERCONNECTION& server, const DBASEFILEINFO& printer);

int addPrinter(SERVERCONNECTION& server, ARGUMENTS arguments);
int removePrinter(SERVERCONNECTION& server, ARGUMENTS arguments);
int printFiles(SERVERCONNECTION& server, ARGUMENTS arguments);
int savePreview(SERVERCONNECTION& server, ARGUMENTS arguments);

void printField(const char* what, const std::string& value);  // a line, unless the value is empty
void printJson(const QJsonValue& json, bool compact = false);
void flushOutput();  // throws when nobody takes it, or the disk is full
