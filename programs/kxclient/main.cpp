// The command-line client: reads its arguments and runs one command.
#include "kxlib/system/start.h"
#include "programs/kxclient/commands.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <iostream>
#include <memory>
#include <termios.h>
#include <unistd.h>

namespace {

void printHelp()
{
    std::puts("kxclient [--installation DIRECTORY | --server HOST[:PORT]] [--user NAME] COMMAND ...\n");
    for (const CLIENTCOMMAND& command : clientCommands()) std::printf("  %-42s %s\n", (std::string(command.name) + ' ' + command.arguments).c_str(), command.help);
    std::puts("\nWithout a server the one of this installation is asked. A password is read from the terminal or from KXCLIENT_PASSWORD.");
}

std::string readPassword()
{
    if (const char* const given = std::getenv("KXCLIENT_PASSWORD")) return given;
    termios shown{}, hidden{};
    const bool terminal = ::tcgetattr(STDIN_FILENO, &shown) == 0;
    if (terminal) {
        std::fputs("Password: ", stderr);
        hidden = shown;
        hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        ::tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    }
    std::string password;
    std::getline(std::cin, password);
    if (terminal) {
        ::tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
        std::fputc('\n', stderr);
    }
    return password;
}

}  // namespace

int main(int argc, char** argv)
{
    KXStartLibrary(KXROLE_TOOL);
    std::vector<std::string> arguments(argv + 1, argv + argc);
    std::string installation, server, user;
    while (arguments.size() > 1 && arguments[0].rfind("--", 0) == 0) {
        std::string* const value = arguments[0] == "--installation" ? &installation : arguments[0] == "--server" ? &server : arguments[0] == "--user" ? &user : nullptr;
        if (!value) break;
        *value = arguments[1];
        arguments.erase(arguments.begin(), arguments.begin() + 2);
    }
    if (arguments.empty() || arguments[0] == "help" || arguments[0] == "--help") {
        printHelp();
        return arguments.empty() ? 2 : 0;
    }
    const auto commands = clientCommands();
    const auto command = std::find_if(commands.begin(), commands.end(), [&](const CLIENTCOMMAND& c) { return c.name == arguments[0]; });
    if (command == commands.end()) {
        std::fprintf(stderr, "kxclient: there is no command %s; `kxclient help` lists them\n", arguments[0].c_str());
        return 2;
    }
    arguments.erase(arguments.begin());
    if (arguments.size() < command->fewest) {
        std::fprintf(stderr, "Usage: kxclient %s %s\n", command->name, command->arguments);
        return 2;
    }
    try {
        std::string host = server.empty() ? "localhost" : server;
        unsigned port = SERVERVARIABLES().port;
        if (server.empty()) {
            if (installation.empty()) installation = ownInstallation();
            KXReadConfiguration(installation + "/etc/kx.conf");
            port = KXGetVariables()->port;
        } else if (const std::size_t colon = server.rfind(':'); colon != std::string::npos && server.find(':') == colon) {
            host = server.substr(0, colon);
            std::from_chars(server.data() + colon + 1, server.data() + server.size(), port);
        }
        SERVERCONNECTION connection(host, port);
        if (!user.empty()) connection.login(user, readPassword());
        return command->run(connection, arguments);
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "kxclient: %s\n", error.what());
        return 1;
    }
}
