// The command-line client: reads its arguments and runs one command.
#include "kxlib/system/start.h"
#include "programs/kxclient/commands.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>

namespace {

const COMMANDGROUP groups[] = {
    {"Jobs", jobCommands()}, {"Printers", printerCommands()}, {"Stored items", itemCommands()}, {"Server", serverCommands()},
};

void printHelp()
{
    std::puts("Usage: kxclient [OPTION...] COMMAND [ARGUMENT...]");
    for (const COMMANDGROUP& group : groups) {
        std::printf("\n%s\n", group.title);
        for (const CLIENTCOMMAND& command : group.commands) std::printf("  %-39s %s\n", (std::string(command.name) + ' ' + command.arguments).c_str(), command.help);
    }
    std::puts("\nOptions\n"
              "  --server HOST[:PORT]                    asks this server\n"
              "  --installation DIRECTORY                asks the server of that installation; else of the client's own\n"
              "  --user NAME                             logs in; the password is read from the terminal or from KXCLIENT_PASSWORD\n"
              "\n`kxclient help COMMAND` tells more of a command.");
}

const CLIENTCOMMAND* findCommand(const std::string& name)
{
    for (const COMMANDGROUP& group : groups)
        for (const CLIENTCOMMAND& command : group.commands)
            if (name == command.name) return &command;
    return nullptr;
}

void printUsage(FILE* to, const CLIENTCOMMAND& command)
{
    std::fprintf(to, "Usage: kxclient %s %s\n", command.name, command.arguments);
}

int wrongCall(const std::string& text)
{
    std::fprintf(stderr, "kxclient: %s\n", text.c_str());
    return 2;
}

struct OPTIONS { std::string installation, server, user; };

SERVERCONNECTION connect(OPTIONS options)
{
    std::string host = "localhost";
    unsigned port = SERVERVARIABLES().port;
    if (options.server.empty()) {
        if (options.installation.empty()) options.installation = ownInstallation();
        if (KXReadConfiguration(options.installation + "/etc/kx.conf") != 0) throw SERVERERROR("Can't read " + options.installation + "/etc/kx.conf");
        port = KXGetVariables()->port;
    } else {
        host = options.server;
        if (const std::size_t colon = host.rfind(':'); colon != std::string::npos && host.find(':') == colon) {      // more of them: an IPv6 address
            port = static_cast<unsigned>(number(host.substr(colon + 1), "port"));
            host.resize(colon);
        }
    }
    return SERVERCONNECTION(host, port);
}

int run(const CLIENTCOMMAND& command, const ARGUMENTS& arguments, const OPTIONS& options)
{
    SERVERCONNECTION connection = connect(options);
    if (!options.user.empty()) {
        const char* const given = std::getenv("KXCLIENT_PASSWORD");
        const std::string password = given ? given : readPassword("Password: ");
        try {
            connection.login(options.user, password);
        } catch (const SERVERERROR& error) {
            throw error.code == KXLP_ERR_PERMISSION ? SERVERERROR("Wrong user name or password") : error;
        }
    }
    return command.run(connection, arguments);
}

}  // namespace

int main(int argc, char** argv)
{
    KXStartLibrary(KXROLE_TOOL);
    ARGUMENTS arguments(argv + 1, argv + argc);
    OPTIONS options;
    while (!arguments.empty() && arguments[0].starts_with("--") && arguments[0] != "--help") {
        std::string* const value = arguments[0] == "--installation" ? &options.installation : arguments[0] == "--server" ? &options.server : arguments[0] == "--user" ? &options.user : nullptr;
        if (!value) return wrongCall("There is no option " + arguments[0] + "; `kxclient help` lists them");
        if (arguments.size() < 2) return wrongCall(arguments[0] + " needs a value");
        *value = arguments[1];
        arguments.erase(arguments.begin(), arguments.begin() + 2);
    }
    if (arguments.empty()) {
        printHelp();
        return 2;
    }
    const bool help = arguments[0] == "help" || arguments[0] == "--help" || arguments[0] == "-h" || std::ranges::count(arguments, "--help") > 0;
    if (arguments[0] == "help" || arguments[0].starts_with('-')) arguments.erase(arguments.begin());
    if (help && arguments.empty()) {
        printHelp();
        return 0;
    }
    const CLIENTCOMMAND* const command = findCommand(arguments[0]);
    if (!command) return wrongCall("There is no command \"" + arguments[0] + "\"; `kxclient help` lists them");
    if (help) {
        printUsage(stdout, *command);
        std::printf("\n%c%s.\n", std::toupper(static_cast<unsigned char>(command->help[0])), command->help + 1);
        if (*command->details) std::printf("\n%s\n", command->details);
        return 0;
    }
    arguments.erase(arguments.begin());
    if (arguments.size() < command->fewest || arguments.size() > command->most) {
        printUsage(stderr, *command);
        return 2;
    }
    try {
        return run(*command, arguments, options);
    } catch (const USAGEERROR& error) {
        return wrongCall(error.what());
    } catch (const SERVERERROR& error) {
        const char* const hint = error.code == KXLP_ERR_PERMISSION && options.user.empty() ? "; --user NAME logs in"
                               : error.code == KXLP_ERR_FAILED                             ? "; its log says why"
                                                                                           : "";
        std::fprintf(stderr, "kxclient: %s%s\n", error.what(), hint);
        return 1;
    }
}
