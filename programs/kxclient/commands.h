#pragma once
// What the command-line client can do, a row a command.

#include "programs/kxclient/connection.h"

#include <span>
#include <string>
#include <vector>

using ARGUMENTS = std::vector<std::string>;

struct CLIENTCOMMAND {
    const char* name;
    const char* arguments;
    const char* help;                      // one line
    std::size_t fewest, most;              // arguments; most 0: none
    int (*run)(SERVERCONNECTION& server, ARGUMENTS arguments);     // the exit code
    const char* details = "";              // what else its user must know
};
inline constexpr std::size_t any_number = ~std::size_t(0);
struct COMMANDGROUP {
    const char* title;
    std::span<const CLIENTCOMMAND> commands;
};
std::span<const CLIENTCOMMAND> jobCommands();
std::span<const CLIENTCOMMAND> printerCommands();
std::span<const CLIENTCOMMAND> itemCommands();
std::span<const CLIENTCOMMAND> serverCommands();

// ---- what they share

class USAGEERROR : public std::runtime_error {         // the command was called wrongly
public:
    using std::runtime_error::runtime_error;
};

template <unsigned Type> std::vector<PACKETITEM> one(ItemOf<Type> item) { return {PACKETITEM::make<Type>(std::move(item))}; }

int  number(const std::string& text, const char* what);            // 0 or more
bool takeFlag(ARGUMENTS& arguments, const std::string& name);      // "--name", wherever it stands
std::string takeOption(ARGUMENTS& arguments, const std::string& name);   // "--name VALUE"; empty without it
std::string readPassword(const char* prompt);          // from the terminal, without showing it; or a line of standard input

unsigned classNamed(const std::string& text);          // "pagesetup", "Pagesetup" and "11" name the same class
std::vector<DBASEFILEINFO> itemsOf(SERVERCONNECTION& server, unsigned storage_class);
DBASEFILEINFO findItem(SERVERCONNECTION& server, unsigned storage_class, const std::string& name);   // by name or id
template <unsigned Type> ItemOf<Type> itemOf(SERVERCONNECTION& server, int id)
{
    return server.askFor<Type>(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = Type, .id = id}));
}
template <unsigned Type> ItemOf<Type> itemOf(SERVERCONNECTION& server, KXKEYTO<Type> key)
{
    return server.askFor<Type>(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = Type, .key = key}));
}
void printJson(const PACKETITEM& item, bool compact = false);

std::optional<KXJOB> getJob(SERVERCONNECTION& server, unsigned id);      // empty: it is gone, or not to be seen
std::vector<unsigned> jobsOf(SERVERCONNECTION& server, int queue);
std::string jobLine(const KXJOB& job);

std::string ownInstallation();             // from the program's own path
