/*
 * Turns the words of a command line into one call of a command's function, and its outcome into an
 * exit code. "--name=value" is first split in two, then the client's own options are taken out;
 * the first word left picks the command, and the rest is checked against that command's details
 * and argument counts before a connection is opened. The server and the login follow from the
 * options, the environment and the installation's files. Errors travel up as exceptions to
 * kxclient(), where a USAGEERROR gives 2 and other standard exceptions give 1.
 */
#include "programs/kxclient/command_line.h"

#include "kxlib/system/start.h"
#include "libs/libovserver/server_lock.h"
#include "programs/kxclient/commands.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>

namespace {

enum : int { DONE = 0, NOT_DONE = 1, CALLED_WRONGLY = 2 };

std::vector<COMMANDGROUP> groups()
{
    return {{"Jobs", jobCommands()},
            {"Printers", printerCommands()},
            {"Stored items", itemCommands()},
            {"Users", userCommands()},
            {"Server", serverCommands()}};
}

std::string callOf(const CLIENTCOMMAND& command)
{
    // The arguments text may be empty but not null, as its first character is read; an empty one
    // gives the bare name without a trailing blank.
    return command.name + (*command.arguments ? ' ' + std::string(command.arguments) : "");
}

void printHelp(FILE* to)
{
    std::fputs("Usage: kxclient [OPTION...] COMMAND [ARGUMENT...]\n", to);
    for (const COMMANDGROUP& group : groups()) {
        std::fprintf(to, "\n%s\n", group.title);
        for (const CLIENTCOMMAND& command : group.commands)
            std::fprintf(to, "  %-39s %s\n", callOf(command).c_str(), command.help);
    }
    std::fputs(
        "\nOptions\n"
        "  --server HOST[:PORT]                    asks this server\n"
        "  --installation DIRECTORY                asks the server of that installation; else of the client's own\n"
        "  --user NAME                             logs in; KXCLIENT_USER and KXCLIENT_PASSWORD spare the typing\n"
        "\n`bin/kxclient help COMMAND` tells more of a command. Exit codes: 0 done, 1 not done, 2 called wrongly.\n",
        to);
}

void printHelp(const CLIENTCOMMAND& command)
{
    std::printf("Usage: kxclient %s\n\n", callOf(command).c_str());
    std::printf("%c%s.\n", std::toupper(static_cast<unsigned char>(command.help[0])), command.help + 1);
    for (const char* const text : {command.details, command.elsewhere})
        if (*text) std::printf("\n%s\n", text);
}

// Begun, with letters swapped, or with one too many at its end.
bool mayMean(const std::string& typed, const std::string& name)
{
    // One typed letter is too little for the first test. "pritn" is a permutation of "print", and
    // "jobss" without its last letter is "jobs". For an empty word size() - 1 wraps round, which
    // substr takes as "to the end", so the result is just an empty string.
    return (typed.size() > 1 && name.starts_with(typed)) || std::ranges::is_permutation(typed, name) ||
           typed.substr(0, typed.size() - 1) == name;
}

// What people type, though it is called otherwise here.
constexpr struct {
    const char *typed, *instead;
} called_otherwise[] = {
    // clang-format off
    {"delete", "did you mean cancel or remove?"},
    {"pause", "did you mean hold or switch?"},
    {"reprint", "did you mean release?"},
    {"status", "did you mean jobs or printers?"},
    {"stop", "did you mean cancel or switch?"},
    {"--duplex", "type duplex=on"},
    {"--height", "type image_height=60cm"},
    {"--priority", "see \"Print an urgent job first\" in docs/jobs.md"},
    {"--rotate", "type rotation=90"},
    {"--urgent", "see \"Print an urgent job first\" in docs/jobs.md"},
    {"--width", "type image_width=60cm"},
    // clang-format on
};

std::string insteadOf(const std::string& typed, const std::string& unless_known)
{
    // A row of the table wins over the caller's text, which is used when no row has exactly the
    // typed word.
    const auto found = std::ranges::find_if(called_otherwise, [&](const auto& row) { return typed == row.typed; });
    return found == std::end(called_otherwise) ? unless_known : found->instead;
}

const CLIENTCOMMAND& commandNamed(const std::string& name)
{
    std::string similar;
    for (const COMMANDGROUP& group : groups())
        for (const CLIENTCOMMAND& command : group.commands) {
            // An exact name ends the search at once, so the collected names matter only when no
            // group has the command. With commands "job" and "jobs", typing "jo" collects "job or
            // jobs".
            if (name == command.name) return command;
            if (mayMean(name, command.name)) similar += (similar.empty() ? "" : " or ") + std::string(command.name);
        }
    throw USAGEERROR(
        "There is no command \"" + name + "\"; " +
        insteadOf(name, similar.empty() ? "`bin/kxclient help` lists them" : "did you mean " + similar + '?'));
}

bool hasOption(const CLIENTCOMMAND& command, const std::string& option)
{
    // The help text doubles as the list of permitted options: one counts if details has it after
    // four blanks and with a blank behind it. The blank behind keeps "--cop" from passing for
    // "--copies". Whoever changes the layout of details changes what is accepted.
    return std::string_view(command.details).find("    " + option + ' ') != std::string_view::npos;
}

// "--name=value" is "--name value".
ARGUMENTS withValuesApart(const ARGUMENTS& arguments)
{
    ARGUMENTS apart;
    for (const std::string& argument : arguments) {
        // Words without leading dashes stay whole, so "duplex=on" reaches the command as typed.
        // The first equals sign splits: "--to=a=b" becomes "--to" and "a=b", and "--to=" gives an
        // empty value.
        const std::size_t equals = argument.starts_with("--") ? argument.find('=') : std::string::npos;
        apart.push_back(argument.substr(0, equals));
        if (equals != std::string::npos) apart.push_back(argument.substr(equals + 1));
    }
    return apart;
}

struct ADDRESS {
    std::string host = "localhost";
    unsigned port = SERVERVARIABLES().port;
};

// "host", "host:port", "[IPv6]:port"; several colons without brackets are an IPv6 address as a whole.
ADDRESS addressIn(const std::string& text)
{
    ADDRESS address{text};
    const std::size_t colon = text.rfind(':');
    // A colon parts host and port if it is the sole one or follows a bracket. "printhost:9000" and
    // "[::1]:9000" are split, while "::1" and "[::1]" stay whole and keep the default port. The
    // test for colon > 0 also keeps text[colon - 1] inside the string.
    if (colon != std::string::npos && colon > 0 && (text.find(':') == colon || text[colon - 1] == ']')) {
        address = {text.substr(0, colon), number(text.substr(colon + 1), "port")};
        if (address.port > 65535) throw USAGEERROR("\"" + text.substr(colon + 1) + "\" is no port");
    }
    // Brackets merely mark where an IPv6 address ends, so "[::1]" goes on as "::1", with or
    // without a port.
    if (address.host.starts_with('[') && address.host.ends_with(']'))
        address.host = address.host.substr(1, address.host.size() - 2);
    return address;
}

std::string ownInstallation()
{
    std::error_code error;
    // The link names the running program, and two steps up from it is the installation:
    // /opt/kx/bin/kxclient gives /opt/kx.
    return std::filesystem::read_symlink("/proc/self/exe", error).parent_path().parent_path();
}

ADDRESS addressOfInstallation(const std::string& directory)
{
    std::error_code error;
    const std::string configuration = directory + "/etc/kx.conf";
    // Existence is tested before readability, so that a directory where no server ever ran gets
    // other advice than a file that belongs to another user.
    if (!std::filesystem::exists(configuration, error))
        throw SERVERERROR("No server has run in " + directory +
                          "; start bin/ovserver there, or name one with --server");
    if (::access(configuration.c_str(), R_OK) != 0)  // it holds keys, so the server keeps it from other users
        throw SERVERERROR("You may not read " + configuration +
                          "; name the server, as in `bin/kxclient --server localhost printers`");
    if (KXReadConfiguration(configuration) != 0) throw SERVERERROR("Can't read " + configuration);
    // The port is all that is taken from the configuration. The host keeps its default, localhost,
    // because an installation is a directory on this machine.
    return {.port = KXGetVariables()->port};
}

// A server in safe mode lets its installation's owner do everything.
void logInAsOwner(SERVERCONNECTION& server, const std::string& directory)
{
    std::string key;
    // The file's name serves as user name and its first line as password. If the file can't be
    // opened or is empty, getline fails, nothing is sent and the connection goes on without a
    // login.
    if (std::getline(std::ifstream(directory + '/' + owners_key_file), key)) server.login(owners_key_file, key);
}

void logIn(SERVERCONNECTION& server, const std::string& user)
{
    const char* const usual = std::getenv("KXCLIENT_USER");  // whose password the environment has
    // The password in the environment belongs to KXCLIENT_USER. If that is "anna" and --user says
    // "bert", it is passed over and typed in instead; if KXCLIENT_USER is unset or empty, it
    // counts for whoever logs in.
    const char* const given = !usual || !*usual || user == usual ? std::getenv("KXCLIENT_PASSWORD") : nullptr;
    const std::string password = given ? given : readPassword("Password: ");
    try {
        server.login(user, password);
    } catch (const SERVERERROR& error) {
        throw error.code == KXLP_ERR_PERMISSION ? SERVERERROR("Wrong user name or password") : error;
    }
}

int run(ARGUMENTS arguments)
{
    // The client's own options have to be out of the list before arguments[0] is taken for the
    // command, and before leftover words with two dashes are checked against that command's
    // options.
    std::string installation = takeOption(arguments, "--installation");
    if (installation.empty()) installation = ownInstallation();
    const std::string server = takeOption(arguments, "--server");
    std::string user = takeOption(arguments, "--user");
    if (const char* const usual = std::getenv("KXCLIENT_USER"); usual && user.empty()) user = usual;
    // The single | makes both calls run; with || a "-h" beside "--help" would not be looked for.
    bool help = takeFlag(arguments, "--help") | takeFlag(arguments, "-h");
    if (!arguments.empty() && arguments[0] == "help") {
        help = true;
        arguments.erase(arguments.begin());
    }
    if (arguments.empty()) {
        // Help that was asked for is output and a success; a call without any command gets the
        // same text as an error.
        printHelp(help ? stdout : stderr);
        return help ? DONE : CALLED_WRONGLY;
    }
    if (arguments[0].starts_with('-'))
        throw USAGEERROR("There is no option " + arguments[0] + "; `bin/kxclient help` lists them");
    const CLIENTCOMMAND& command = commandNamed(arguments[0]);
    if (help) {
        printHelp(command);
        return DONE;
    }
    arguments.erase(arguments.begin());
    const std::string help_of_command = "see `bin/kxclient help " + std::string(command.name) + '`' +
                                        (*command.elsewhere ? '\n' + std::string(command.elsewhere) : "");
    // This looks at words with two dashes; others pass as plain arguments. The table of other
    // names is consulted for print alone, since its option rows tell how to set up a print.
    for (const std::string& argument : arguments)
        if (argument.starts_with("--") && !hasOption(command, argument))
            throw USAGEERROR("\"" + std::string(command.name) + "\" has no option " + argument + "; " +
                             (command.run == printFiles ? insteadOf(argument, help_of_command) : help_of_command));
    // Options of the command and their values are still in the list and count too: "print a.pdf
    // --to x" has three arguments here, so a command's upper limit must leave room for them.
    if (arguments.size() < command.fewest || arguments.size() > command.most) {
        std::fprintf(stderr, "Usage: kxclient %s\n", callOf(command).c_str());
        return CALLED_WRONGLY;
    }
    // Commands that need no server end here, before a configuration is read or a connection made,
    // so they work where no server has run.
    if (command.run_alone) return command.run_alone();

    const ADDRESS address = server.empty() ? addressOfInstallation(installation) : addressIn(server);
    SERVERCONNECTION connection(address.host, address.port);
    if (!user.empty()) logIn(connection, user);
    else if (server.empty()) logInAsOwner(connection, installation);
    try {
        return command.run(connection, std::move(arguments));
    } catch (const SERVERERROR& error) {
        // The advice depends on the login: without a user it tells how to log in, with user anna
        // the message gets " to anna" at its end.
        if (error.code == KXLP_ERR_PERMISSION)
            throw SERVERERROR(error.what() + (user.empty() ? "; --user NAME logs in" : " to " + user));
        if (error.code == KXLP_ERR_FAILED && error.reasons.empty())
            throw SERVERERROR(error.what() + std::string("; its log may say why"));
        throw;
    }
}

}  // namespace

int kxclient(std::vector<std::string> arguments)
{
    KXStartLibrary(KXROLE_TOOL);
    const auto failed = [](const char* text, int exitcode) {
        // What the command has printed so far is flushed first, so that it comes before the error
        // when both streams go to the same place.
        std::fflush(stdout);
        std::istringstream lines(std::string("kxclient: ") + text);
        for (std::string line; std::getline(lines, line);) std::fprintf(stderr, "%s\n", plain(line).c_str());
        return exitcode;
    };
    try {
        const int exitcode = run(withValuesApart(arguments));
        // Stands inside the try block, so that an exception thrown while flushing gives exit code
        // 1 instead of the command's own.
        flushOutput();
        return exitcode;
    } catch (const USAGEERROR& error) {
        return failed(error.what(), CALLED_WRONGLY);
    } catch (const std::exception& error) {
        return failed(error.what(), NOT_DONE);
    }
}
