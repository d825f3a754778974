// Printers: state, upkeep, and the settings of their drivers and of other plug-ins.
#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/output/status_text.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/usergui/usergui.h"
#include "programs/kxclient/commands.h"

#include <QByteArray>
#include <algorithm>
#include <charconv>
#include <cmath>
#include <fstream>
#include <iterator>
#include <sstream>

namespace {

std::optional<PRINTERSTATUS> statusOf(SERVERCONNECTION& server, int printer)
{
    std::vector<PRINTERSTATUS> status =
        server.askForAll<TYPE_PRINTERSTATUS>(KXLP_GET_PRINTER_STATUS, one<TYPE_DBREQUEST>({.id = printer}));
    return status.empty() ? std::nullopt : std::optional(std::move(status[0]));
}

std::string stateOf(const PRINTER& printer, const std::optional<PRINTERSTATUS>& status)
{
    return !(printer.flags & PRINTER_ENABLED) ? "off" : status ? printerStateText(*status) : "on";
}

int listPrinters(SERVERCONNECTION& server, ARGUMENTS)
{
    const std::vector<DBASEFILEINFO> printers = itemsOf(server, TYPE_PRINTER);
    std::vector<std::string> states;
    std::size_t widest = 10;
    for (const DBASEFILEINFO& info : printers) {
        states.push_back(stateOf(itemOf<TYPE_PRINTER>(server, info.id), statusOf(server, info.id)));
        widest = std::max(widest, states.back().size());
    }
    for (std::size_t i = 0; i < printers.size(); ++i)
        std::printf("%5d  %-*s %s\n", printers[i].id, int(widest), states[i].c_str(), printers[i].name.c_str());
    return 0;
}

std::vector<OUTPUTDRIVERINFO> driverOf(SERVERCONNECTION& server, const PRINTER& printer)
{
    if (printer.driver_file_name.empty()) return {};
    const PLUGINREQUEST driver{.kind = TYPE_OUTPUTDRIVERINFO, .plugin_file_name = printer.driver_file_name};
    try {
        return server.askForAll<TYPE_OUTPUTDRIVERINFO>(KXLP_GET_PLUGIN_INFO, one<TYPE_PLUGINREQUEST>(driver));
    } catch (const SERVERERROR& error) {
        if (error.code != KXLP_ERR_FAILED) throw;
        throw SERVERERROR("The printer's driver " + printer.driver_file_name +
                          " isn't installed; `kxclient plugins drivers` lists those that are");
    }
}

std::string resolutionsOf(const OUTPUTDRIVERINFO& driver)
{
    if (driver.flags & OUTPUTDRIVER_RESOLUTION) return "those of the print modes; see `kxclient settings media`";
    std::string list;
    for (std::size_t i = 0; i < driver.x_resolutions.size(); ++i) {
        const double x = driver.x_resolutions[i], y = i < driver.y_resolutions.size() ? driver.y_resolutions[i] : x;
        list += (i ? ", " : "") + std::to_string(std::lround(x)) + 'x' + std::to_string(std::lround(y));
    }
    return list;
}

int showPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, TYPE_PRINTER, arguments[0]);
    const PRINTER printer = itemOf<TYPE_PRINTER>(server, info.id);
    const std::optional<PRINTERSTATUS> status = statusOf(server, info.id);
    printField("Name", info.name);
    printField("State", stateOf(printer, status));
    printField("Prints to", nameOfKey(server, printer.destination_key));
    for (const OUTPUTDRIVERINFO& driver : driverOf(server, printer)) {
        printField("Driver", driver.display_name + ", version " + driver.version);
        printField("Resolutions", resolutionsOf(driver));
    }
    for (const auto& [subject, text] : describePrinterStatus(status.value_or(PRINTERSTATUS())))
        printField(subject, text);
    if (!status && printer.flags & PRINTER_STATUS_MONITOR) printField("It says", "nothing yet");
    return 0;
}

int flushPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_PRINTER, arguments[0]).id;
    for (const int sides : {0, 1}) server.ask(KXLP_RUN_ITEM, one<TYPE_DBREQUEST>({.id = id, .value = sides}));
    return 0;
}

int switchPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    if (arguments[1] != "on" && arguments[1] != "off") throw USAGEERROR("A printer is switched \"on\" or \"off\"");
    const int id = findItem(server, TYPE_PRINTER, arguments[0]).id;
    PRINTER printer = itemOf<TYPE_PRINTER>(server, id);
    if (arguments[1] == "on") printer.flags |= PRINTER_ENABLED;
    else printer.flags &= ~unsigned(PRINTER_ENABLED);
    storeItem<TYPE_PRINTER>(server, id, printer);
    return 0;
}

// The server's own checks, then what the driver offers.
int maintain(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_PRINTER, arguments[0]).id;
    struct FUNCTION {
        std::string name;
        unsigned command;
        int value;
    };
    std::vector<FUNCTION> functions;
    for (const OUTPUTDRIVERINFO& driver : driverOf(server, itemOf<TYPE_PRINTER>(server, id))) {
        if (driver.flags & OUTPUTDRIVER_NOZZLE_CHECK)
            for (const char* name : {"Print head clean", "Nozzle check print", "Automatic nozzle check"})
                functions.push_back({name, KXLP_RUN_NOZZLE_CHECK, static_cast<int>(functions.size())});
        for (std::size_t i = 0; i < driver.printer_functions.size(); ++i)
            functions.push_back({driver.printer_functions[i], KXLP_RUN_PRINTER_FUNCTION, static_cast<int>(i)});
    }
    if (arguments.size() == 1) {
        if (functions.empty()) std::puts("The printer's driver offers nothing");
        for (const FUNCTION& function : functions) std::puts(function.name.c_str());
        return 0;
    }
    const auto chosen = std::ranges::find(functions, arguments[1], &FUNCTION::name);
    if (chosen == functions.end())
        throw SERVERERROR("The printer has no function \"" + arguments[1] +
                          "\"; `kxclient maintain` with its name alone lists them");
    server.ask(chosen->command, one<TYPE_DBREQUEST>({.id = id, .value = chosen->value}));
    return 0;
}

int testDestination(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const int id = findItem(server, TYPE_DESTINATION, arguments[0]).id;
    const std::string wrong =
        server.askFor<TYPE_PATHENTRY>(KXLP_TEST_DESTINATION, one<TYPE_DBREQUEST>({.id = id})).path;
    std::puts(wrong.empty() ? "It can be reached" : wrong.c_str());
    return wrong.empty() ? 0 : 1;
}

int listPlugins(SERVERCONNECTION& server, ARGUMENTS arguments)
{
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
        throw USAGEERROR("There are no plug-ins named \"" + arguments[0] + "\"; see `kxclient help plugins`");
    for (const PLUGINENTRY& plugin :
         server.askForAll<TYPE_PLUGINENTRY>(KXLP_LIST_PLUGINS, one<TYPE_PLUGINREQUEST>({.kind = kind->kind})))
        std::printf("%-36s %s\n", plugin.file_name.c_str(), plugin.text.c_str());
    return 0;
}

// ---- settings by their labels

struct SETTINGSCOMMANDS {
    unsigned storage_class, get, put;
};
constexpr SETTINGSCOMMANDS settings_commands[] = {
    {TYPE_PRINTER, KXLP_GET_DRIVER_CUSTOM_DATA, KXLP_PUT_DRIVER_CUSTOM_DATA},
    {TYPE_MEDIASETUP, KXLP_GET_DRIVER_CUSTOM_DATA, KXLP_PUT_DRIVER_CUSTOM_DATA},
    {TYPE_PAGESETUP, KXLP_GET_DRIVER_CUSTOM_DATA, KXLP_PUT_DRIVER_CUSTOM_DATA},
    {TYPE_DESTINATION, KXLP_GET_DESTINATION_CUSTOM_DATA, KXLP_PUT_DESTINATION_CUSTOM_DATA},
    {TYPE_INPUTFILTER, KXLP_GET_INPUTFILTER_CUSTOM_DATA, KXLP_PUT_INPUTFILTER_CUSTOM_DATA},
    {TYPE_BOOKFILTER, KXLP_GET_BOOKFILTER_CUSTOM_DATA, KXLP_PUT_BOOKFILTER_CUSTOM_DATA},
};

const SETTINGSCOMMANDS& settingsCommandsOf(unsigned storage_class)
{
    const auto found = std::ranges::find(settings_commands, storage_class, &SETTINGSCOMMANDS::storage_class);
    if (found == std::end(settings_commands)) throw USAGEERROR("Items of this class have no plug-in with settings");
    return *found;
}

// What a user sees of a gadget: check boxes are settings of their own.
struct SETTING {
    USERGUIGADGET& gadget;
    int box = -1;  // index of a check box
    const std::string& label() const { return box < 0 ? gadget.label : gadget.choices[static_cast<std::size_t>(box)]; }
};

std::vector<SETTING> settingsIn(USERGUI& gui)
{
    std::vector<SETTING> settings;
    for (USERGUIGADGET& gadget : gui.gadgets) {
        if (gadget.kind == UG_MULTINONEX)
            for (int box = 0; box < static_cast<int>(gadget.choices.size()); ++box) settings.push_back({gadget, box});
        else if (gadget.kind != UG_SEPARATOR && gadget.kind != UG_DATA) settings.push_back({gadget});
    }
    return settings;
}

// Some drivers' texts begin or end with blanks, which nobody sees or types.
bool readsAs(const std::string& text, const std::string& typed)
{
    return QByteArray::fromStdString(text).trimmed() == QByteArray::fromStdString(typed).trimmed();
}

std::string numberText(double value)
{
    char text[40];
    std::snprintf(text, sizeof text, "%.6g", value);
    return text;
}

std::string valueOf(const SETTING& setting)
{
    const USERGUIGADGET& gadget = setting.gadget;
    const std::string unit = gadget.unit.empty() ? "" : ' ' + gadget.unit;
    switch (gadget.kind) {
    case UG_CHOICE:
        return gadget.value >= 0 && gadget.value < std::ssize(gadget.choices)
                   ? gadget.choices[static_cast<std::size_t>(gadget.value)]
                   : "";
    case UG_MULTINONEX: return gadget.value >> setting.box & 1 ? "on" : "off";
    case UG_INTEGER: return std::to_string(gadget.value) + unit;
    case UG_FLOAT: return numberText(gadget.float_value) + unit;
    case UG_FILE: return gadget.text_value.empty() ? "no file" : std::to_string(gadget.text_value.size()) + " bytes";
    default: return gadget.text_value;
    }
}

std::string possibleValues(const SETTING& setting)
{
    const USERGUIGADGET& gadget = setting.gadget;
    std::string text;
    if (gadget.kind == UG_CHOICE)
        for (const std::string& choice : gadget.choices) text += (text.empty() ? "" : " | ") + choice;
    else if (gadget.kind == UG_INTEGER && gadget.minimum < gadget.maximum)
        text = std::to_string(gadget.minimum) + " to " + std::to_string(gadget.maximum);
    else if (gadget.kind == UG_FLOAT && gadget.float_minimum < gadget.float_maximum)
        text = numberText(gadget.float_minimum) + " to " + numberText(gadget.float_maximum);
    else if (gadget.kind == UG_MULTINONEX) text = "on | off";
    return text;
}

void setValue(const SETTING& setting, const std::string& value)
{
    USERGUIGADGET& gadget = setting.gadget;
    const auto refuse = [&] {
        const std::string possible = possibleValues(setting);
        throw SERVERERROR("\"" + setting.label() + "\" can't be \"" + value + "\"" +
                          (possible.empty() ? "" : "; it can be " + possible));
    };
    const auto read = [&](auto number, auto minimum, auto maximum) {
        const auto end = std::from_chars(value.data(), value.data() + value.size(), number);
        if (end.ec != std::errc() || end.ptr != value.data() + value.size()) refuse();
        if (minimum < maximum && !(number >= minimum && number <= maximum)) refuse();
        return number;
    };
    switch (gadget.kind) {
    case UG_CHOICE: {
        const auto choice =
            std::ranges::find_if(gadget.choices, [&](const auto& text) { return readsAs(text, value); });
        if (choice == gadget.choices.end()) refuse();
        gadget.value = static_cast<int>(choice - gadget.choices.begin());
        break;
    }
    case UG_MULTINONEX:
        if (value != "on" && value != "off") refuse();
        gadget.value = value == "on" ? gadget.value | 1 << setting.box : gadget.value & ~(1 << setting.box);
        break;
    case UG_INTEGER: gadget.value = read(gadget.value, gadget.minimum, gadget.maximum); break;
    case UG_FLOAT: gadget.float_value = read(gadget.float_value, gadget.float_minimum, gadget.float_maximum); break;
    case UG_FILE: {
        std::ifstream file(value, std::ios::binary);
        if (!file) throw SERVERERROR("Can't read " + value);
        std::ostringstream content;
        content << file.rdbuf();
        gadget.text_value = content.str();
        break;
    }
    default: gadget.text_value = value;
    }
}

// The driver's options of a printer or a page set-up count only for page set-ups without a media set-up.
void checkThatOptionsCount(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    if (item.storage_class != TYPE_PRINTER && item.storage_class != TYPE_PAGESETUP) return;
    std::string media;
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        const PAGESETUP pagesetup = itemOf<TYPE_PAGESETUP>(server, info.id);
        if (info.key != item.key && pagesetup.printer_key != item.key) continue;
        if (!pagesetup.media_key.isSet()) return;
        media = nameOfKey(server, pagesetup.media_key);
    }
    if (!media.empty())
        throw SERVERERROR("\"" + item.name +
                          "\" prints with the options of its media set-up: `kxclient settings media '" + media + "'`");
}

int settings(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    const SETTINGSCOMMANDS& commands = settingsCommandsOf(storage_class);
    const DBASEFILEINFO info = findItem(server, storage_class, arguments[1]);
    checkThatOptionsCount(server, info);
    const int id = info.id;
    const PACKETITEM item = PACKETITEM::make<TYPE_DBREQUEST>({.id = id});
    USERGUI gui = server.askFor<TYPE_USERGUI>(commands.get, {item});
    for (std::size_t i = 2; i < arguments.size(); ++i) {
        assignSetting(gui, arguments[i]);
        if (commands.get == KXLP_GET_DRIVER_CUSTOM_DATA) updateDriverOptions(server, storage_class, id, gui);
    }
    if (arguments.size() > 2) {
        server.ask(commands.put, {item, PACKETITEM::make<TYPE_USERGUI>(gui)});
        return 0;
    }
    const std::vector<SETTING> all = settingsIn(gui);
    if (all.empty()) std::puts("There are no settings");
    for (const SETTING& setting : all) {
        const std::string possible = possibleValues(setting);
        if (possible.empty()) std::printf("%-28s %s\n", setting.label().c_str(), valueOf(setting).c_str());
        else std::printf("%-28s %-24s (%s)\n", setting.label().c_str(), valueOf(setting).c_str(), possible.c_str());
    }
    return 0;
}

}  // namespace

void assignSetting(USERGUI& gui, const std::string& assignment)
{
    const std::size_t equals = assignment.find('=');
    if (equals == std::string::npos) throw USAGEERROR("\"" + assignment + "\" lacks a \"=\"");
    const std::string label = assignment.substr(0, equals);
    const std::vector<SETTING> all = settingsIn(gui);
    const auto setting = std::ranges::find_if(all, [&](const SETTING& s) { return readsAs(s.label(), label); });
    if (setting == all.end()) throw SERVERERROR("There is no setting \"" + label + "\"");
    setValue(*setting, assignment.substr(equals + 1));
}

void updateDriverOptions(SERVERCONNECTION& server, unsigned storage_class, int id, USERGUI& options)
{
    DBREQUEST request{.id = id};
    if (storage_class == TYPE_MEDIASETUP)
        request.value = static_cast<int>(itemOf<TYPE_MEDIASETUP>(server, id).colourspace);
    options = server.askFor<TYPE_USERGUI>(KXLP_UPDATE_DRIVER_CUSTOM_DATA, {PACKETITEM::make<TYPE_DBREQUEST>(request),
                                                                           PACKETITEM::make<TYPE_USERGUI>(options)});
}

std::span<const CLIENTCOMMAND> printerCommands()
{
    static constexpr CLIENTCOMMAND commands[] = {
        {"addprinter", "NAME DRIVER [ADDRESS]", "sets up a printer with its paper and its hot folder", 2, any_number,
         addPrinter,
         "DRIVER is a word of the model's name, or a file name that `kxclient plugins drivers` lists.\n"
         "ADDRESS is the printer's HOST or HOST:PORT; without one, print files go to the prints folder.\n"
         "Destination, printer, media set-up and page set-up all get the NAME.\n"
         "    --colours SPACE       cmyk, rgb, grey, black or ncolour, where the driver takes it\n"
         "    --set LABEL=VALUE     a driver option, as for `kxclient settings media`; as often as needed\n"
         "    --resolution DPI      the resolution or print mode nearest to this one, as 720 or 1200x600; else to 600"},
        {"printers", "", "the printers and what they do", 0, 0, listPrinters},
        {"printer", "NAME", "its resolutions, and what it says: messages, ink, tanks", 1, 1, showPrinter},
        {"switch", "PRINTER on|off", "lets a printer take its jobs, or keeps them waiting", 2, 2, switchPrinter},
        {"maintain", "PRINTER [FUNCTION]", "nozzle checks, cleaning and the like", 1, 2, maintain,
         "Without a function it lists what the printer offers."},
        {"flush", "PRINTER", "prints pages that wait to share a sheet", 1, 1, flushPrinter},
        {"settings", "CLASS NAME [LABEL=VALUE...]", "shows or changes what a plug-in can be told", 2, any_number,
         settings,
         "For media (the printer driver's options), destinations, input filters and book filters:\n"
         "    kxclient settings media 'Luster paper, 600 dpi'\n"
         "    kxclient settings media 'Luster paper, 600 dpi' 'Cutter Control=Auto Cutting Off'\n"
         "Several are set in the order given, since one can decide what another offers."},
        {"test", "DESTINATION", "whether a destination can be reached", 1, 1, testDestination},
        {"plugins", "KIND", "what is installed", 1, 1, listPlugins,
         "Kinds: drivers, filters, destinations, effects, bookfilters."},
    };
    return commands;
}
