/*
 * Prepares a process and reads the settings of its installation into one object that the whole
 * process shares. A table ties the name of each setting to its member, and reading, checking and
 * writing of configuration files go through it. KXStartLibrary must come before
 * KXReadConfiguration, because the role decides whether the work directories become those of a
 * render node. Reading also adds missing lines to the file and makes the directories.
 */
#include "kxlib/system/start.h"

#include "kxlib/files/drives.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/system/node_directory.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <clocale>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <sys/stat.h>
#include <unistd.h>
#include <variant>

namespace fs = std::filesystem;

namespace {

// A process that never calls KXStartLibrary counts as a tool.
KXROLE program_role = KXROLE_TOOL;

// Never destroyed: threads may read it until the process is gone.
SERVERVARIABLES& variables()
{
    static SERVERVARIABLES* const all = new SERVERVARIABLES;
    return *all;
}

// One setting. The type of the member that `field` points to decides how its text is read, which
// range holds and how it is written, so a new setting of these types needs only a line in the
// table.
struct VARIABLE {
    const char* name;
    std::variant<std::string SERVERVARIABLES::*, std::uint16_t SERVERVARIABLES::*, unsigned SERVERVARIABLES::*,
                 double SERVERVARIABLES::*>
        field;
    const char* about = nullptr;  // the comment above its line
};
// The order here is the order of the lines in a new file. The names are what existing files
// contain: after a renaming, the old line would be reported as unknown and the new one appended
// with its usual value.
const VARIABLE all_variables[] = {
    {"installation_root", &SERVERVARIABLES::root},
    {"spool_directory", &SERVERVARIABLES::spool_dir, "Documents as they came. They may lie on another disk."},
    {"print_directory", &SERVERVARIABLES::print_dir, "Drawn pages and print files. They may lie on another disk."},
    {"production_temp_directory", &SERVERVARIABLES::temp_dir, "Scratch files."},
    {"drop_directory", &SERVERVARIABLES::drop_dir},
    {"asset_drop_directory", &SERVERVARIABLES::asset_drop_dir},
    {"item_database", &SERVERVARIABLES::database_path},
    {"icc_monitor_directory", &SERVERVARIABLES::icc_monitor_dir},
    {"icc_printer_directory", &SERVERVARIABLES::icc_printer_dir},
    {"icc_match_directory", &SERVERVARIABLES::icc_match_dir},
    {"default_monitor_profile", &SERVERVARIABLES::monitor_profile},
    {"default_printer_profile", &SERVERVARIABLES::printer_profile},
    {"default_match_profile", &SERVERVARIABLES::match_profile},
    {"port", &SERVERVARIABLES::port},
    {"driver_directory", &SERVERVARIABLES::driver_dir},
    {"inputfilter_directory", &SERVERVARIABLES::inputfilter_dir},
    {"destination_directory", &SERVERVARIABLES::destination_dir},
    {"testprint_directory", &SERVERVARIABLES::testprint_dir},
    {"http_port", &SERVERVARIABLES::http_port},
    {"ipp_port", &SERVERVARIABLES::ipp_port},
    {"free_space_reserve", &SERVERVARIABLES::free_space_reserve,
     "Gigabytes of each disk that finished jobs leave free. Without a number: 5 % of it, at most 20."},
    {"keep_finished_days", &SERVERVARIABLES::keep_finished_days,
     "Finished jobs are deleted after so many days. 0: only when their room is needed."},
    {"rpc_peers", &SERVERVARIABLES::rpc_peers,
     "Addresses and networks (192.0.2.0/24) that may call port 5003 (port + 3); spaces separate them. Empty: all."},
    {"allowed_directories", &SERVERVARIABLES::allowed_directories,
     "Where hot folders, folders for print files and logos may lie beside the usual places; \":\" separates them."},
    {"host_names", &SERVERVARIABLES::host_names,
     "Further names of this machine in addresses of status pages and IPP printers; spaces separate them."},
    {"ghostscript_memory_limit", &SERVERVARIABLES::ghostscript_memory_limit,
     "Megabytes of memory that the drawing of a document may take. 0: no limit."},
    {"ghostscript_time_limit", &SERVERVARIABLES::ghostscript_time_limit,
     "Seconds of processor time that the drawing of a document may take without any output. 0: no limit."},
    {"canon_application_key", &SERVERVARIABLES::canon_application_key},
    {"canon_namespace_host", &SERVERVARIABLES::canon_namespace_host},
    {"hp_default_pin", &SERVERVARIABLES::hp_default_pin,
     "The PIN of private jobs at HP printers whose settings have none."},
    {"hp_partner_id", &SERVERVARIABLES::hp_partner_id},
    {"hp_application_uuid", &SERVERVARIABLES::hp_application_uuid},
    {"hp_fm_token", &SERVERVARIABLES::hp_fm_token},
    {"update_service", &SERVERVARIABLES::update_service},
    {"knowledge_base", &SERVERVARIABLES::knowledge_base},
    {"iso28178_root", &SERVERVARIABLES::iso28178_root},
};

std::string trimmed(std::string_view text)
{
    // The \r lets files with Windows line ends be read; it would otherwise make each number
    // invalid.
    const std::size_t first = text.find_first_not_of(" \t\r");
    return first == text.npos ? std::string()
                              : std::string(text.substr(first, text.find_last_not_of(" \t\r") - first + 1));
}

std::string valueText(const SERVERVARIABLES& from, const VARIABLE& variable)
{
    return std::visit(
        [&](auto field) -> std::string {
            if constexpr (std::is_same_v<decltype(field), std::string SERVERVARIABLES::*>) return from.*field;
            else if constexpr (std::is_same_v<decltype(field), double SERVERVARIABLES::*>) {
                // A double below 0 stands for "no number" and is written as an empty value, which
                // setValue in turn accepts.
                if (from.*field < 0) return {};
                char text[40];
                // to_chars takes no notice of the locale and writes the shortest text that reads
                // back as the same number, such as 0.5.
                return {text, std::to_chars(text, text + sizeof text, from.*field).ptr};
            } else return std::to_string(from.*field);
        },
        variable.field);
}

// The lines that a configuration lacks, with their usual values. The root needs none: the file's place tells it.
std::string usualLines(const std::set<std::string>& present)
{
    std::string lines;
    for (const VARIABLE& variable : all_variables) {
        if (present.contains(variable.name) || std::strcmp(variable.name, "installation_root") == 0) continue;
        if (variable.about) lines.append("# ").append(variable.about).append("\n");
        // The value comes from a fresh object and not from the shared one, so what was read or
        // changed at run time doesn't get into the file.
        lines.append(variable.name).append(" = ").append(valueText(SERVERVARIABLES(), variable)).append("\n");
    }
    return lines;
}

// Returns false for a value that doesn't fit and then leaves the member as it was. A string may be
// empty only if its usual value is empty too.
bool setValue(SERVERVARIABLES& to, const VARIABLE& variable, const std::string& value)
{
    return std::visit(
        [&](auto field) {
            if constexpr (std::is_same_v<decltype(field), std::string SERVERVARIABLES::*>) {
                // Without a spool directory, for one, its files would lie in the root of the file system.
                if (value.empty() && !(SERVERVARIABLES().*field).empty()) return false;
                to.*field = value;
                return true;
            } else {
                auto number = to.*field;
                // An empty double keeps what the member holds. For the whole numbers an empty
                // value is an error, which from_chars reports.
                if (std::is_same_v<decltype(number), double> && value.empty()) return true;
                const char* const end = value.data() + value.size();
                // The whole text must be a number: "50x" stops before the x and is refused, and
                // 70000 doesn't fit a 16-bit port.
                const auto read = std::from_chars(value.data(), end, number);
                // A port takes its neighbours with it: + 4 is the highest that is derived.
                if (read.ec != std::errc() || read.ptr != end || number < 0) return false;
                // 65531 + 4 is 65535, the last port there is.
                if (std::is_same_v<decltype(number), std::uint16_t> && (number == 0 || number > 65531)) return false;
                to.*field = number;
                return true;
            }
        },
        variable.field);
}

struct SETTING {
    std::string name, value;
};
SETTING readLine(const std::string& line)  // without a name: it sets nothing
{
    const std::string text = trimmed(line);
    if (text.empty() || text[0] == '#') return {};
    // Only the first "=" separates, so "a = b=c" gives the value "b=c". A line without one is a
    // name with an empty value. A # later in the line belongs to the value.
    const std::size_t equals = text.find('=');
    return {.name = trimmed(std::string_view(text).substr(0, equals)),
            .value = equals == std::string::npos ? "" : trimmed(std::string_view(text).substr(equals + 1))};
}

std::string ownInstallation()
{
    std::error_code error;
    // Two steps up from the program: /opt/x/bin/server belongs to /opt/x. This works before a
    // configuration has been read, which the log needs.
    return fs::read_symlink("/proc/self/exe", error).parent_path().parent_path();
}

}  // namespace

void KXStartLibrary(KXROLE role)
{
    program_role = role;
    // Numbers in files and protocols need a decimal point, whatever the user's locale says.
    std::setlocale(LC_NUMERIC, "C");
    // Writing to a connection or pipe whose reader has gone then fails with EPIPE and doesn't end
    // the process.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGIO, SIG_IGN);  // a broken file lease must not end the process
    if (role == KXROLE_SERVER) LogErrorLogtofile(ownInstallation() + "/ovserver.log");
    if (role == KXROLE_SLAVE) LogErrorLogtofile(ownInstallation() + "/ovslave.log");
}

void KXCodecStartup() { std::setlocale(LC_NUMERIC, "C"); }

void KXStopLibrary() {}

bool runningAsSlave() { return program_role == KXROLE_SLAVE; }

// The pointer stays valid until the process ends. The object behind it is filled in place, so a
// holder sees what KXReadConfiguration sets later.
const SERVERVARIABLES* KXGetVariables() { return &variables(); }

int KXCreateDefaultConfigFile(const std::string& path)
{
    std::error_code error;
    if (fs::is_symlink(path, error)) return -1;  // the file that it leads to may be away for now
    fs::create_directories(fs::path(path).parent_path(), error);
    KXREPLACEFILE file(path);
    if (!file.stream()) return -1;
    std::fputs("# Settings of this installation, which are read at each start.\n"
               "# Relative paths count from its root, the directory above this file's.\n\n",
               file.stream());
    // With no names present, this writes each setting of the table but the root.
    std::fputs(usualLines({}).c_str(), file.stream());
    return file.commit();
}

// Looks up the port alone, in an object of its own: the shared variables stay untouched, nothing
// is appended to the file and no directory is made. The last valid line counts; without one, or
// without the file, it is the usual port.
std::uint16_t KXConfiguredPort(const std::string& path)
{
    SERVERVARIABLES all;
    std::ifstream in(path);
    for (std::string line; std::getline(in, line);)
        if (const SETTING setting = readLine(line); setting.name == "port")
            setValue(all, {"port", &SERVERVARIABLES::port}, setting.value);
    return all.port;
}

int KXReadConfiguration(const std::string& path)
{
    // Values are set here without a lock, so the reading must be over before other threads use
    // them.
    SERVERVARIABLES& all = variables();
    std::error_code error;
    // For /opt/x/etc/file this is /opt/x. The path is made absolute first, since a relative one
    // may hold too few parts to go up twice.
    const fs::path above = fs::absolute(path, error).lexically_normal().parent_path().parent_path();
    all.root = above;
    std::ifstream in(path);
    std::set<std::string> seen;
    std::string line;
    bool line_ended = true;
    while (std::getline(in, line)) {
        // A last line without a line break meets the end of the file while it is read. The lines
        // appended below would otherwise continue it.
        line_ended = !in.eof();
        const auto [name, value] = readLine(line);
        if (name.empty()) continue;
        const auto known = std::find_if(std::begin(all_variables), std::end(all_variables),
                                        [&](const VARIABLE& v) { return name == v.name; });
        if (known == std::end(all_variables))
            KXLOG(LOG_LEVEL_WARNING, "Unknown name %s in %s", name.c_str(), path.c_str());
        else if (!setValue(all, *known, value))
            KXLOG(LOG_LEVEL_WARNING, "Value of %s in %s is out of range: %s", name.c_str(), path.c_str(),
                  value.c_str());
        // Refused values count as seen too, so the user's line stays the only one of its name and
        // isn't followed by one with the usual value.
        seen.insert(name);
    }
    // A file that can't be opened ends here as well, because the failed opening doesn't set eof.
    // So nothing is appended to a file that wasn't read.
    if (!in.eof()) {  // it has more lines, which only seem to be missing
        KXLOG(LOG_LEVEL_ERROR, "Cannot read configuration %s: %s", path.c_str(), std::strerror(errno));
        return -1;
    }
    in.close();
    // An absolute root replaces `above` in this joining, and a relative one is added to it: with
    // /opt/x above, "data" gives /opt/x/data and "/srv/y" stays /srv/y.
    all.root = all.root.empty() ? above : above / all.root;  // absolute, since the daemon changes its directory

    // An older file gains the settings that have been added to the table. The process holds their
    // usual values already and doesn't depend on this writing.
    if (const std::string missing = usualLines(seen); !missing.empty()) {
        std::ofstream append(path, std::ios::app);
        append << (line_ended ? "" : "\n") << missing;
    }
    // A node's files are kept apart by a suffix: /var/spool becomes /var/spool/.node. It has to be
    // added before the directories are made.
    if (runningAsSlave()) {
        for (std::string* const directory : {&all.spool_dir, &all.print_dir, &all.temp_dir})
            *directory += NODE_DIRECTORY;
        all.database_path += ".node";
    }
    // The message isn't used here: the configuration counts as read even if a drive is away.
    KXMakeWorkDirectories();
    return 0;
}

// Returns the reason why a work directory can't be had, or an empty text. It is also empty when
// the root belongs to another user or can't be examined, and then nothing was made.
std::string KXMakeWorkDirectories()
{
    const SERVERVARIABLES& all = variables();
    struct stat root;
    // Those that root makes with a client program would be closed to the server.
    if (::stat(all.root.c_str(), &root) != 0 || root.st_uid != ::geteuid()) return {};
    std::error_code error;
    fs::create_directories(fs::path(all.root) / all.drop_dir, error);
    for (const fs::path configured : {all.spool_dir, all.print_dir, all.temp_dir}) {
        const fs::path directory = fs::path(all.root) / configured;
        // This has to come before the creation, which would otherwise make the directory on the
        // disk below the mount point, where a drive mounted later would hide it.
        if (const std::string drive = KXMissingDriveOf(directory); !drive.empty())
            return "The drive of " + drive + " isn't mounted";
        const bool created = fs::create_directories(directory, error);
        // create_directories returns false for a directory that was there already, so its result
        // can't tell failure. What counts is whether the directory exists now.
        if (std::error_code unreadable; !fs::is_directory(directory, unreadable))
            return "Cannot make " + directory.string() + ": " + error.message();
        // Documents aren't for every user of the machine. Directories elsewhere may serve others too, as /tmp does.
        if (created || configured.is_relative())
            fs::permissions(directory, fs::perms::others_all, fs::perm_options::remove, error);
    }
    return {};
}
