// Printers: state and upkeep.
#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/net/raw_address.h"
#include "kxlib/output/status_text.h"
#include "kxlib/plugins/plugin_info.h"
#include "programs/kxclient/jobs.h"
#include "programs/kxclient/settings.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <set>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// Asks for the status of one printer by its id. An empty answer isn't an error but an empty
// optional, which callers show as a printer that has said nothing yet; a failed request still
// throws.
std::optional<PRINTERSTATUS> statusOf(SERVERCONNECTION& server, int printer)
{
    std::vector<PRINTERSTATUS> status =
        server.askForAll<TYPE_PRINTERSTATUS>(KXLP_GET_PRINTER_STATUS, one<TYPE_DBREQUEST>({.id = printer}));
    return status.empty() ? std::nullopt : std::optional(std::move(status[0]));
}

std::string stateOf(const PRINTER& printer, const std::optional<PRINTERSTATUS>& status)
{
    // The flag goes before the status, so a printer that is switched off reads "off" even if the
    // server still holds a status for it. "on" remains for one that is enabled and hasn't
    // reported.
    return !(printer.flags & PRINTER_ENABLED) ? "off" : status ? printerStateText(*status) : "on";
}

int listPrinters(SERVERCONNECTION& server, ARGUMENTS)
{
    const std::vector<DBASEFILEINFO> printers = itemsOf(server, TYPE_PRINTER);
    std::vector<std::string> states;
    std::size_t widest = 10;
    // The states are gathered before a line is printed, since the width of their column is known
    // only after the last. states[i] belongs to printers[i], so this loop must not skip a printer.
    // It costs two requests for each.
    for (const DBASEFILEINFO& info : printers) {
        states.push_back(stateOf(itemOf<TYPE_PRINTER>(server, info.id), statusOf(server, info.id)));
        widest = std::max(widest, states.back().size());
    }
    // The column has 10 characters at least: a longest state of 14 makes it 14 for all rows. The *
    // in the format takes an int, hence the cast.
    for (std::size_t i = 0; i < printers.size(); ++i)
        std::printf("%5d  %-*s %s\n", printers[i].id, int(widest), states[i].c_str(), plain(printers[i].name).c_str());
    return 0;
}

std::optional<OUTPUTDRIVERINFO> driverOf(SERVERCONNECTION& server, const PRINTER& printer)
{
    // A printer without a driver gives an empty result. One whose driver is named but can't be
    // described throws, so callers needn't tell the two apart.
    if (printer.driver_file_name.empty()) return {};
    try {
        return describeDriver(server, printer.driver_file_name);
    } catch (const SERVERERROR& error) {
        // Only this code is taken for a driver that isn't installed. Others pass unchanged, or a
        // broken connection would be reported as a missing plug-in.
        if (error.code != KXLP_ERR_FAILED) throw;
        throw SERVERERROR("The printer's driver " + printer.driver_file_name +
                          " isn't installed; `bin/kxclient plugins drivers` lists those that are");
    }
}

std::string resolutionsOf(const OUTPUTDRIVERINFO& driver)
{
    // With this flag the driver's own lists aren't looked at, since the resolution comes with the
    // print mode.
    if (driver.flags & OUTPUTDRIVER_RESOLUTION) return "those of the print modes; see `bin/kxclient settings media`";
    std::string list;
    for (std::size_t i = 0; i < driver.x_resolutions.size(); ++i) {
        // The list for y may be shorter than that for x; what it lacks is taken to equal x. With x
        // 360, 720 and y 360 the result is "360x360, 720x720".
        const double x = driver.x_resolutions[i], y = i < driver.y_resolutions.size() ? driver.y_resolutions[i] : x;
        list += (i ? ", " : "") + std::to_string(std::lround(x)) + 'x' + std::to_string(std::lround(y));
    }
    return list;
}

int showPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, TYPE_PRINTER, arguments[0]);
    // The entry that was found has the id and the name; flags, driver and destination stand in the
    // item itself, which takes a second request.
    const PRINTER printer = itemOf<TYPE_PRINTER>(server, info.id);
    const std::optional<PRINTERSTATUS> status = statusOf(server, info.id);
    printField("Name", info.name);
    printField("State", stateOf(printer, status));
    printField("Prints to", nameOfKey(server, printer.destination_key));
    // Without a driver both lines are left out. If it is named but not installed, this throws, and
    // the command ends after the fields above.
    if (const std::optional<OUTPUTDRIVERINFO> driver = driverOf(server, printer)) {
        printField("Driver", driver->display_name + ", version " + driver->version);
        printField("Resolutions", resolutionsOf(*driver));
    }
    // Without a status an empty one is described, so that the same loop serves both cases.
    for (const auto& [subject, text] : describePrinterStatus(status.value_or(PRINTERSTATUS())))
        printField(subject, text);
    // Only a printer that is set to be monitored is expected to say something; for others the
    // silence isn't mentioned.
    if (!status && printer.flags & PRINTER_STATUS_MONITOR) printField("It says", "nothing yet");
    return 0;
}

// The jobs of these queues that `counts` holds for, but not failed ones and others that stand.
std::set<unsigned> jobsOnTheirWay(SERVERCONNECTION& server, std::initializer_list<KXQUEUE> queues,
                                  const std::function<bool(const KXJOB&)>& counts)
{
    // A set, because a job can move on to the next queue between two requests and be met in both.
    std::set<unsigned> ids;
    for (const KXQUEUE queue : queues)
        for (const unsigned id : jobsOf(server, queue)) {
            const std::optional<KXJOB> job = getJob(server, id);
            // A job that has gone since its queue was listed is passed over. The comparison relies
            // on the order of the status values: whatever ranks above waiting doesn't count, which
            // matters to anyone who adds one.
            if (job && job->status <= JOBSTATUS_WAITING && counts(*job)) ids.insert(id);
        }
    return ids;
}

int flushPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO printer = findItem(server, TYPE_PRINTER, arguments[0]);
    // Jobs that haven't reached the nest queue are recognized by their page set-up, so the nesting
    // ones that print to this printer are collected first. Further on, jobs are matched by
    // printer_id instead.
    std::vector<KXKEY_ELEMENT> nesting;  // the page set-ups
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        const PAGESETUP pagesetup = itemOf<TYPE_PAGESETUP>(server, info.id);
        if (pagesetup.printer_key == printer.key && pagesetup.options3 & OPTION3_NESTING) nesting.push_back(info.key);
    }
    const auto isLate = [&](const KXJOB& job) { return std::ranges::count(nesting, job.pagesetup_key) != 0; };
    // In the order of a job's way, so that none is missed.
    const auto before_nesting = {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER};
    std::set<unsigned> late = jobsOnTheirWay(server, before_nesting, isLate);
    // They belong on the sheet, too. But others may come in all day, and what says why it waits may do so as long.
    const auto isAwaited = [&, newest = late.empty() ? 0 : *late.rbegin()](const KXJOB& job) {
        // `newest` is fixed when the lambda is made, and is compared with the document, not with
        // the job's own number. If jobs 12 and 19 are late, page 23 of document 19 is still
        // awaited, but document 21, handed in meanwhile, is not. If none is late it is 0, and no
        // document numbered from 1 up is waited for.
        return isLate(job) && job.document <= newest && job.waits_for.empty();
    };
    // One may be drawn for hours, and others are ready.
    const auto latest = std::chrono::steady_clock::now() + 1min;
    // Counts as told from the start when no terminal is there to read it, so scripts don't get the
    // line.
    bool told = !::isatty(STDERR_FILENO);
    // The time is checked first, so that no further round of requests begins once the minute is
    // over. If nothing is awaited, the loop is never entered and no message appears.
    while (std::chrono::steady_clock::now() < latest && !jobsOnTheirWay(server, before_nesting, isAwaited).empty()) {
        // exchange gives the old value and sets the new one, so the message comes in the first
        // round only.
        if (!std::exchange(told, true))
            std::fputs("Waiting for pages that are still drawn or rendered; Ctrl-C ends only this command\n", stderr);
        // Paces the loop; without it the queues would be asked for again and again without a
        // pause.
        server.nextPush(500ms);
    }
    // Looked up anew, since jobs have moved on during the wait, and with isLate, so that those
    // which came in later or wait for something are reported too. This must come before the next
    // look: a job that moves to the nest queue in between is then in both sets, while the other
    // way round it could be in neither.
    late = jobsOnTheirWay(server, before_nesting, isLate);
    const std::set<unsigned> waiting = jobsOnTheirWay(server, {QUEUE_NEST, QUEUE_DUPLEX},
                                                      [&](const KXJOB& job) { return job.printer_id == printer.id; });
    // Both requests are sent whatever was counted, so a page that arrived after the count isn't
    // held back by a count of zero.
    for (const int sides : {0, 1}) server.ask(KXLP_RUN_ITEM, one<TYPE_DBREQUEST>({.id = printer.id, .value = sides}));

    std::printf("Pages that are printed now: %zu\n", waiting.size());
    // Takes out the jobs that were seen in both looks. With late 23, 24 and waiting 20, 23, two
    // pages are reported as printed and one job as late.
    std::erase_if(late, [&](unsigned id) { return waiting.contains(id); });
    if (!late.empty())
        std::printf("Jobs that are still drawn or rendered, and wait for the next sheet: %zu; flush again when\n"
                    "`bin/kxclient jobs nest` lists them\n",
                    late.size());
    return 0;
}

int switchPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // Checked before anything is asked of the server, so a mistyped word changes nothing.
    if (arguments[1] != "on" && arguments[1] != "off") throw USAGEERROR("A printer is switched \"on\" or \"off\"");
    const DBASEFILEINFO info = findItem(server, TYPE_PRINTER, arguments[0]);
    // Only the one bit is set or cleared; the printer's other flags stay as they are.
    changeItem<TYPE_PRINTER>(server, info.id, [&](PRINTER& printer) {
        if (arguments[1] == "on") printer.flags |= PRINTER_ENABLED;
        else printer.flags &= ~unsigned(PRINTER_ENABLED);
    });
    // Must follow the change: addressInUse gives nothing for a printer that is off, so before it
    // no other printer would be found.
    if (arguments[1] == "on") tellOfOthersAtAddress(server, info);
    return 0;
}

// Empty if the printer is off, prints into a folder, or can't be seen.
std::optional<RAWADDRESS> addressInUse(SERVERCONNECTION& server, const DBASEFILEINFO& info)
{
    try {
        const PRINTER printer = itemOf<TYPE_PRINTER>(server, info.id);
        // Both tests need only the printer itself and spare the request for its destination.
        if (!(printer.flags & PRINTER_ENABLED) || !printer.destination_key.isSet()) return {};
        const DESTINATION destination = itemOf(server, printer.destination_key);
        if (destination.plugin_file_name == "folder.so" || destination.address.empty()) return {};
        return parseRawAddress(destination.address);
    } catch (const SERVERERROR& error) {
        // An error with a code is the server's answer about this one item, and the printer is
        // passed over, so that one unreadable destination doesn't end the search among the others.
        if (!error.code) throw;  // the connection broke
        return {};
    }
}

bool hasAddress(SERVERCONNECTION& server, const PRINTER& printer)
{
    // The key is tested first, so that no item is asked for with an unset one. Unlike in
    // addressInUse, errors reach the caller.
    return printer.destination_key.isSet() && !itemOf(server, printer.destination_key).address.empty();
}

// The others' maintenance is a print file, which can go to a folder.
bool isMaintainedOverNetwork(const OUTPUTDRIVERINFO& driver)
{
    // The names must match exactly. For these families `maintain` offers nothing until the
    // destination has an address; a new family that works this way has to be added here.
    return driver.family == "IVEC" || driver.family == "Garo" || driver.family == "HPGL2/RTL";
}

// What the driver offers; the server's own checks where it offers nothing itself, since they do the same.
int maintain(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_PRINTER, arguments[0]).id;
    // One row for both kinds of function: the name is what the user types, the command is the
    // request to send, and the value tells the server which function is meant.
    struct FUNCTION {
        std::string name;
        unsigned command;
        int value;
    };
    std::vector<FUNCTION> functions;
    const PRINTER printer = itemOf<TYPE_PRINTER>(server, id);
    const std::optional<OUTPUTDRIVERINFO> driver = driverOf(server, printer);
    if (driver && (hasAddress(server, printer) || !isMaintainedOverNetwork(*driver))) {
        // The three names get the values 0, 1 and 2, as size() is taken before each is added. They
        // stand in only if the driver lists no functions, so the two kinds never mix.
        if (driver->flags & OUTPUTDRIVER_NOZZLE_CHECK && driver->printer_functions.empty())
            for (const char* name : {"Print head clean", "Nozzle check print", "Automatic nozzle check"})
                functions.push_back({name, KXLP_RUN_NOZZLE_CHECK, static_cast<int>(functions.size())});
        // The value is the place in the driver's own list, so the functions must not be sorted or
        // filtered before they are numbered.
        for (std::size_t i = 0; i < driver->printer_functions.size(); ++i)
            functions.push_back({driver->printer_functions[i], KXLP_RUN_PRINTER_FUNCTION, static_cast<int>(i)});
    }
    if (arguments.size() == 1) {
        if (functions.empty()) std::puts("The printer offers nothing, or nothing without an address");
        for (const FUNCTION& function : functions) std::puts(function.name.c_str());
        return 0;
    }
    const auto chosen = findChoice(functions, arguments[1], &FUNCTION::name);
    if (chosen == functions.end())
        throw SERVERERROR("The printer has no function \"" + arguments[1] +
                          "\"; `bin/kxclient maintain` with its name alone lists them");
    server.ask(chosen->command, one<TYPE_DBREQUEST>({.id = id, .value = chosen->value}));
    return 0;
}

int testDestination(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_DESTINATION, arguments[0]).id;
    // The answer carries its text in the path field: empty means success, otherwise it says what
    // is wrong.
    const std::string wrong =
        server.askFor<TYPE_PATHENTRY>(KXLP_TEST_DESTINATION, one<TYPE_DBREQUEST>({.id = id})).path;
    std::puts(wrong.empty() ? "It can be reached" : wrong.c_str());
    // The exit status lets a script tell the outcome without reading the text.
    return wrong.empty() ? 0 : 1;
}

int listPlugins(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // Maps the words a user types to the type that the request names. The help text of `plugins`
    // repeats them, so a new kind belongs in both places.
    constexpr struct {
        const char* name;
        unsigned kind;
    } kinds[] = {
        {"drivers", TYPE_OUTPUTDRIVERINFO},     {"filters", TYPE_INPUTFILTERINFO},
        {"destinations", TYPE_DESTINATIONINFO}, {"effects", TYPE_RENDEREFFECTINFO},
        {"bookfilters", TYPE_BOOKFILTERINFO},
    };
    const auto kind = std::ranges::find_if(kinds, [&](const auto& row) { return arguments[0] == row.name; });
    if (kind == std::end(kinds))
        throw USAGEERROR("There are no plug-ins named \"" + arguments[0] + "\"; see `bin/kxclient help plugins`");
    for (const PLUGINENTRY& plugin :
         server.askForAll<TYPE_PLUGINENTRY>(KXLP_LIST_PLUGINS, one<TYPE_PLUGINREQUEST>({.kind = kind->kind})))
        std::printf("%-36s %s\n", plugin.file_name.c_str(), plugin.text.c_str());
    return 0;
}

}  // namespace

void tellOfOthersAtAddress(SERVERCONNECTION& server, const DBASEFILEINFO& printer)
{
    // Only advice for somebody at a terminal; otherwise the requests for all printers are spared
    // as well.
    if (!::isatty(STDERR_FILENO)) return;
    const std::optional<RAWADDRESS> address = addressInUse(server, printer);
    if (!address) return;
    // What was already printed to stdout is to appear before the lines that go to stderr.
    std::fflush(stdout);
    // The printer itself is left out by its id. The others are compared as optionals, and as
    // `address` is set here, one that is off or prints into a folder never matches.
    for (const DBASEFILEINFO& other : itemsOf(server, TYPE_PRINTER))
        if (other.id != printer.id && addressInUse(server, other) == address)
            std::fprintf(stderr, "%s is on at the same address; if its paper isn't in: `bin/kxclient switch %s off`\n",
                         plain(other.name).c_str(), shellWord(other.name).c_str());
}

std::span<const CLIENTCOMMAND> printerCommands()
{
    // Static, because the returned span only points to the rows. The two numbers are the fewest
    // and the most arguments: the functions read arguments[0] and arguments[1] without a check of
    // their own, so a number lowered here would let them read past the end.
    static constexpr CLIENTCOMMAND commands[] = {
        {"addprinter", "NAME MODEL [ADDRESS]", "sets up a printer with its paper and its hot folder", 2, any_number,
         addPrinter,
         "MODEL is the name that stands on the machine, with or without the maker's, such as SC-P9000 or\n"
         "'HP DesignJet Z6 24in'. A driver's file name will do as well; `bin/kxclient plugins drivers` lists them. ADDRESS is\n"
         "the printer's HOST or HOST:PORT; without one, print files go to the prints folder.\n"
         "Destination, printer, media set-up and page set-up all get the NAME.\n"
         "    --driver FILE         this driver, where several fit the model\n"
         "    --colours SPACE       cmyk, rgb, grey or black; extended, which is CMYK with the printer's red, orange,\n"
         "                          green, blue or violet inks; or ncolour, a profile with a channel for each colour\n"
         "                          ink. The last two need a profile of your own.\n"
         "    --set LABEL=VALUE     a driver option, as for `bin/kxclient settings media`; as often as needed\n"
         "    --resolution DPI      the resolution or print mode nearest to this one, as 720 or 1200x600"},
        {"removeprinter", "NAME", "retires a printer, with the set-ups that print to it alone", 1, 1, removePrinter,
         "`bin/kxclient restore` brings each of them back, and with a page set-up all that it prints with."},
        {"printers", "", "the printers and what they do", 0, 0, listPrinters},
        {"printer", "NAME", "its resolutions, and what it says: messages, ink, tanks", 1, 1, showPrinter},
        {"switch", "PRINTER on|off", "lets a printer take its jobs, or keeps them waiting", 2, 2, switchPrinter},
        {"maintain", "PRINTER [FUNCTION]", "nozzle checks, cleaning and the like", 1, 2, maintain,
         "Without a function it lists what the printer offers. What it prints is a job of the print queue, which waits while\n"
         "the printer can't be reached. Canon and HP printers get the command at once."},
        {"flush", "PRINTER", "prints pages that wait to share a sheet", 1, 1, flushPrinter,
         "For pages that are still drawn it waits a minute at most."},
        {"settings", "CLASS NAME [LABEL=VALUE...]", "shows or changes what a plug-in can be told", 2, any_number,
         settings,
         "For media (the printer driver's options), destinations, input filters and book filters:\n"
         "    bin/kxclient settings media 'Glossy paper, 720 dpi'\n"
         "    bin/kxclient settings media 'Glossy paper, 720 dpi' 'Cutter Control=Auto Cutting Off'\n"
         "Several are set in the order given, since one can decide what another offers."},
        {"test", "DESTINATION", "whether a destination can be reached", 1, 1, testDestination},
        {"plugins", "KIND", "what is installed", 1, 1, listPlugins,
         "Kinds: drivers, filters, destinations, effects, bookfilters."},
    };
    return commands;
}
