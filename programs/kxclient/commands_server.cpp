// The server itself: what it is, its log and its changes.
#include "kxlib/items/job.h"
#include "kxlib/items/json.h"
#include "kxlib/items/server.h"
#include "kxlib/system/text.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/jobs.h"

#include <unistd.h>

namespace {

// The reply to the first request holds one record for the server itself and then one for each of
// its nodes, so the front is printed in full and the rest as short lines.
int showServer(SERVERCONNECTION& server, ARGUMENTS)
{
    const std::vector<PRODUCTINFO> product = server.askFor<TYPE_PRODUCTINFO>(KXLP_GET_PRODUCT_INFO);
    const std::string id = server.askFor<TYPE_PATHENTRY>(KXLP_GET_SERVER_ID).path;
    // This has to come before front() and subspan(1), since both are undefined on an empty list.
    if (product.empty()) throw SERVERERROR("The server doesn't say what it is");
    const PRODUCTINFO& info = product.front();
    std::printf("%-12s %s\n%-12s %s\n", "Product", info.product.c_str(), "Version", info.version.c_str());
    std::printf("%-12s %s, port %u\n", "Host", info.host.c_str(), info.port);
    std::printf("%-12s %s, %u processors, speed %.2f\n", "Machine", info.os.c_str(), info.cpus, info.speed);
    std::printf("%-12s %s\n", "Server id", id.c_str());
    const DISKSPACEINFO disk = server.askFor<TYPE_DISKSPACEINFO>(KXLP_GET_DISK_SPACE);
    // A GB is 10^9 bytes here, not 2^30: 250,000,000,000 free bytes are shown as 250.0.
    const auto show = [](const char* what, std::uint64_t free, std::uint64_t total) {
        std::printf("%-12s %.1f of %.1f GB free\n", what, static_cast<double>(free) / 1e9,
                    static_cast<double>(total) / 1e9);
    };
    show("Spool disk", disk.spool_free, disk.spool_total);
    show("Print disk", disk.print_free, disk.print_total);
    for (const PRODUCTINFO& node : std::span(product).subspan(1)) {
        std::printf("%-12s %s (%s): %s\n", "Node", node.node_name.c_str(), node.host.c_str(), node.node_state.c_str());
        // A node with no processors to tell of gets the first line only. The empty label keeps the
        // second line in the column of the values.
        if (node.cpus > 0)
            std::printf("%-12s %u processors, speed %.2f, up to %u jobs in imaging and %u in rendering\n", "",
                        node.cpus, node.speed, node.image_limit, node.render_limit);
    }
    return 0;
}

// A line an item; what is gone has only its number left.
void printChange(SERVERCONNECTION& server, const CHANGERECORD& changes)
{
    // The printers are fetched once for all jobs of the record, and not at all when it has no
    // jobs.
    const std::vector<DBASEFILEINFO> printers =
        changes.jobs.empty() ? std::vector<DBASEFILEINFO>() : itemsOf(server, TYPE_PRINTER);
    for (const unsigned id : changes.jobs) {
        // The record carries only numbers, so each job is asked for now. What is printed is its
        // state at this moment, which may be later than the change itself, and a job can be gone
        // by then.
        const std::optional<KXJOB> job = getJob(server, id);
        if (job) std::printf("job %s\n", jobLine(*job, printers).c_str());
        else std::printf("job %7u  gone\n", id);
    }
    const struct {
        const char* what;
        const std::vector<int>& ids;
    } lists[] = {
        {"added", changes.items_added},
        {"changed", changes.items_changed},
        {"renamed", changes.items_renamed},
        {"printer", changes.printer_status},
    };
    for (const auto& list : lists)
        for (const int id : list.ids) try {
                // Pushes that arrive while this waits for its reply are queued by ask() and come
                // out of nextPush() later, so asking in the middle of a push loses none.
                const DBASEFILEINFO info =
                    server.askFor<TYPE_DBASEFILEINFO>(KXLP_GET_ITEM_INFO, one<TYPE_DBREQUEST>({.id = id}));
                std::printf("%s %s %d \"%s\"\n", list.what, storageclassHumanReadableName(info.storage_class), id,
                            plain(info.name).c_str());
            } catch (const SERVERERROR& error) {
                // An error with a code is the server's answer about this one item: it gets no line
                // and the loop goes on. Without a code the error isn't about the item, and it ends
                // the command.
                if (!error.code) throw;
            }
    for (const int id : changes.items_removed) std::printf("removed item %d\n", id);
}

// The hint goes to the error stream, so that output sent to a file or a pipe holds nothing but the
// records.
void sayThatItGoesOn()
{
    if (::isatty(STDERR_FILENO)) std::fputs("What happens from now on; Ctrl-C ends it.\n", stderr);
}

// The loop has no way out but an exception or a signal, which is why no value is returned.
int watch(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool json = takeFlag(arguments, "--json");
    if (!arguments.empty()) throw USAGEERROR("All changes are told; there is nothing to name");
    sayThatItGoesOn();
    for (;;) {
        // An hour without a push is no error; the wait just starts again.
        const std::optional<KXPACKET> push = server.nextPush(std::chrono::hours(1));
        if (!push) continue;
        for (const PACKETITEM& item : push->items) {
            // With --json each item is printed, whatever its type. Otherwise only change records
            // and messages are, and other types are passed over.
            if (json) printJson(toJson(item), true);
            else if (const CHANGERECORD* const changes = item.get<TYPE_CHANGERECORD>()) printChange(server, *changes);
            else if (const CLIENTMESSAGE* const message = item.get<TYPE_CLIENTMESSAGE>())
                std::printf("%s\n", plain(message->text).c_str());
        }
        // Standard output is buffered when it isn't a terminal, so without this a reader at the
        // other end of a pipe would get the changes late and in blocks.
        flushOutput();
    }
}

// The log session is started with the session number the server gives, so that must be asked for
// first. From then on the lines come as pushes.
int followLog(SERVERCONNECTION& server, ARGUMENTS)
{
    const INTVALUE session = server.askFor<TYPE_INTVALUE>(KXLP_GET_SESSION_ID);
    server.ask(KXLP_START_LOG_SESSION, one<TYPE_DBREQUEST>({.value = session.value}));
    sayThatItGoesOn();
    // The index is the level of the line: 2 is "error", 6 is "detail". Levels outside the table,
    // such as -1 or 7, get an empty name below rather than a read past its end.
    constexpr const char* levels[] = {"", "", "error", "warning", "server", "job", "detail"};
    for (;;) {
        const std::optional<KXPACKET> push = server.nextPush(std::chrono::hours(1));
        if (!push) continue;
        for (const PACKETITEM& item : push->items)
            if (const LOGMESSAGE* const line = item.get<TYPE_LOGMESSAGE>()) {
                const char* const level =
                    line->level >= 0 && line->level < std::ssize(levels) ? levels[line->level] : "";
                std::printf("%s  %-7s  %s\n", KX_ctime(line->time).c_str(), level, plain(line->text).c_str());
            }
        flushOutput();
    }
}

int listProfiles(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // Without an argument four directories are listed one after the other, with no heading between
    // them.
    if (arguments.empty()) arguments = {"", "match", "monitors", "printers"};
    for (const std::string& directory : arguments)
        for (const ICCPROFILEINFO& profile :
             server.askForAll<TYPE_ICCPROFILEINFO>(KXLP_LIST_ICC_PROFILES, one<TYPE_DBREQUEST>({.name = directory})))
            std::puts(plain(profile.name).c_str());
    return 0;
}

}  // namespace

std::span<const CLIENTCOMMAND> serverCommands()
{
    // The table is static because the span returned only points to it. The two numbers are the
    // fewest and the most arguments, flags included: "watch" takes one just for --json.
    static constexpr CLIENTCOMMAND commands[] = {
        {"server", "", "what the server is, the room on its disks, and its nodes", 0, 0, showServer},
        {"log", "", "follows the server's log", 0, 0, followLog},
        {"watch", "", "tells of each change of jobs, printers and items", 0, 1, watch,
         "    --json          the server's own records, a line each"},
        {"profiles", "[DIRECTORY]", "the ICC profiles, as set-ups name them", 0, 1, listProfiles,
         "Directories: monitors, printers, match."},
    };
    return commands;
}
