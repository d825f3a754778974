// The settings of plug-ins, by the labels that users read.
#include "programs/kxclient/settings.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/items/input.h"
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/usergui/texts.h"
#include "programs/kxclient/same_printer.h"
#include "programs/kxclient/switches.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <iterator>
#include <unistd.h>

namespace {

// The requests by which the settings of a class's plug-in are read and stored.
struct SETTINGSCOMMANDS {
    unsigned storage_class, get, put;
};
// A class that isn't listed has no settings: settingsCommandsOf() throws for it, while
// settingsItem() and offeredSettings() return nothing. The three classes whose plug-in is a driver
// share one pair of requests, and changeSettings() recognizes a driver by it.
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

std::string numberText(double value)
{
    char text[40];
    std::snprintf(text, sizeof text, "%.6g", value);
    return text;
}

// Shown in the listing and in errors. Empty when the gadget sets no limits that could be told.
std::string possibleValues(const USERSETTING& setting)
{
    const USERGUIGADGET& gadget = setting.gadget;
    if (gadget.kind == UG_CHOICE) return joined(gadget.choices, " | ");
    if (gadget.kind == UG_MULTINONEX) return "on | off";
    // Limits count only if the minimum is below the maximum, so 0 and 0 mean that there are none.
    // setValue() keeps to the same rule, and both must change together.
    if (gadget.kind == UG_INTEGER && gadget.minimum < gadget.maximum)
        return std::to_string(gadget.minimum) + " to " + std::to_string(gadget.maximum);
    if (gadget.kind == UG_FLOAT && gadget.float_minimum < gadget.float_maximum)
        return numberText(gadget.float_minimum) + " to " + numberText(gadget.float_maximum);
    return {};
}

// The setting is const but its gadget is not: the value is written to the gadget of the USERGUI
// from which settingsIn() listed the setting. A refused value throws before the gadget is touched.
void setValue(const USERSETTING& setting, const std::string& value)
{
    USERGUIGADGET& gadget = setting.gadget;
    const auto refuse = [&] {
        const std::string possible = possibleValues(setting);
        throw SERVERERROR("\"" + setting.label() + "\" can't be \"" + value + "\"" +
                          (possible.empty() ? "" : "; it can be " + possible));
    };
    // The first argument only lends its type, integer or floating point. The whole text must be a
    // number, so "12mm" is refused, and so is "+5", as from_chars takes no plus sign.
    const auto read = [&](auto number, auto minimum, auto maximum) {
        const auto end = std::from_chars(value.data(), value.data() + value.size(), number);
        if (end.ec != std::errc() || end.ptr != value.data() + value.size()) refuse();
        // Written as a negated "within", so that "nan", which from_chars reads as a number, is
        // refused as well when there are limits.
        if (minimum < maximum && !(number >= minimum && number <= maximum)) refuse();
        return number;
    };
    switch (gadget.kind) {
    case UG_CHOICE: {
        const auto choice = findChoice(gadget.choices, value);
        if (choice == gadget.choices.end()) refuse();
        // A choice is stored as its index: the second of "A | B | C" is 1.
        gadget.value = static_cast<int>(choice - gadget.choices.begin());
        break;
    }
    case UG_MULTINONEX: {
        const bool on = readsAs("on", value, true);
        if (!on && !readsAs("off", value, true)) refuse();
        // A row of check boxes shares one number, with a bit for each box. From 5, which is boxes
        // 0 and 2, switching box 1 on gives 7, and switching box 0 off gives 4.
        gadget.value = on ? gadget.value | 1 << setting.box : gadget.value & ~(1 << setting.box);
        break;
    }
    case UG_INTEGER: gadget.value = read(gadget.value, gadget.minimum, gadget.maximum); break;
    case UG_FLOAT: gadget.float_value = read(gadget.float_value, gadget.float_minimum, gadget.float_maximum); break;
    // The value is a path on the machine where the client runs. The server gets the content of the
    // file, not its name.
    case UG_FILE: {
        std::ifstream file(value, std::ios::binary);
        if (!file) throw SERVERERROR("Can't read " + value);
        gadget.text_value.assign(std::istreambuf_iterator<char>(file), {});
        break;
    }
    default: gadget.text_value = value;
    }
}

// The pointer leads into the vector that was passed, so it is good only as long as that vector is.
// Null means that the plug-in doesn't offer the setting.
const USERSETTING* findSetting(const std::vector<USERSETTING>& settings, unsigned gadget, int box)
{
    const auto found = std::ranges::find_if(
        settings, [&](const USERSETTING& setting) { return setting.gadget.id == gadget && setting.box == box; });
    return found == settings.end() ? nullptr : &*found;
}

// The colour space with which the driver is asked to update its options. A printer has none of its
// own here and gets CMYK.
SERVER_COLOURSPACE colourspaceOf(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    if (item.storage_class == TYPE_MEDIASETUP) return itemOf<TYPE_MEDIASETUP>(server, item.id).colourspace;
    if (item.storage_class == TYPE_PAGESETUP) return itemOf<TYPE_PAGESETUP>(server, item.id).colourspace;
    return CS_CMYK;
}

// The driver's options of a printer or a page set-up count only for page set-ups without a media set-up.
void checkThatOptionsCount(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    if (item.storage_class != TYPE_PRINTER && item.storage_class != TYPE_PAGESETUP) return;
    std::string media;
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        const PAGESETUP pagesetup = itemOf<TYPE_PAGESETUP>(server, info.id);
        // For a page set-up only itself passes, by its key; for a printer, all page set-ups that
        // print on it.
        if (info.key != item.key && pagesetup.printer_key != item.key) continue;
        // One page set-up without a paper is enough: the options have an effect there, so they may
        // be changed.
        if (!pagesetup.media_key.isSet()) return;
        media = nameOfKey(server, pagesetup.media_key);
    }
    // Still empty if no page set-up was found, so a printer without any is let through. Otherwise
    // the error names the paper that was found last.
    if (!media.empty())
        throw SERVERERROR("\"" + item.name +
                          "\" prints with the options of its media set-up: `bin/kxclient settings media " +
                          shellWord(media) + '`');
}

// Names a colour space in which a media set-up's options take what they refuse in the present one; else empty.
std::string colourspaceThatAllows(SERVERCONNECTION& server, const DBASEFILEINFO& media, const USERGUI& options,
                                  const std::string& assignment)
{
    if (media.storage_class != TYPE_MEDIASETUP) return {};
    const MEDIASETUP setup = itemOf<TYPE_MEDIASETUP>(server, media.id);
    for (const SERVER_COLOURSPACE colourspace : describeDriver(server, setup.driver_file_name).colourspaces) {
        if (colourspace == setup.colourspace) continue;
        // Each colour space is tried on a fresh copy, so that neither the caller's options nor the
        // next attempt see what this one changed.
        USERGUI there = options;
        try {
            // The first update brings in what the driver offers in this colour space, so that the
            // assignment can find it. The second lets the driver take the value back if it clashes
            // with others; only a wish that outlasts it is worth recommending.
            updateDriverOptions(server, media.id, colourspace, there);
            const SETTINGWISH wish = assignSetting(there, assignment);
            updateDriverOptions(server, media.id, colourspace, there);
            if (unfulfilled({wish}, there).empty())
                return std::string("; the colour space ") + colourspaceHumanReadableName(colourspace) +
                       " allows it: `bin/kxclient set media " + shellWord(media.name) +
                       " colourspace=" + std::to_string(colourspace) + '`';
        } catch (const SERVERERROR&) {  // it isn't offered there either
        }
    }
    return {};
}

// Does the same as assignSetting(), but a refusal ends with advice: the command for a field of
// that name, or a colour space that allows the value.
SETTINGWISH assignOrExplain(SERVERCONNECTION& server, const DBASEFILEINFO& info, USERGUI& options,
                            const std::string& assignment)
{
    try {
        return assignSetting(options, assignment);
    } catch (const SERVERERROR& error) {
        // A field is looked for only if no setting has the label. If there is no such field
        // either, the colour spaces are still tried, since a setting may be offered in another one
        // only.
        const std::string label = assignment.substr(0, assignment.find('=')),
                          field = hasSetting(options, label) ? "" : commandForField(info, assignment);
        if (!field.empty()) throw SERVERERROR("There is no setting \"" + label + "\"; did you mean `" + field + "`?");
        throw SERVERERROR(error.what() + colourspaceThatAllows(server, info, options, assignment));
    }
}

// The server doesn't store a paper that is gone. Another model often lacks the paper of the one before it, so the paper
// is then chosen in the same command.
void checkPaper(USERGUI& options)
{
    // With an empty list there would be no paper to name as a way out, so that case passes.
    for (const USERSETTING& setting : settingsIn(options))
        if (isPaperGone(&setting.gadget) && !setting.gadget.choices.empty())
            throw SERVERERROR("The printer's list lacks the paper \"" + chosenPaper(&setting.gadget).name +
                              "\": add '" + setting.label() + "=NAME' to this command; it can be " +
                              possibleValues(setting));
}

void tellOf(const std::vector<std::string>& changes)
{
    for (const std::string& change : changes) std::puts(plain(change).c_str());
}

// A choice can change what others offer, and a printer's list may have changed since they were stored: the server tells
// all that isn't as before.
int changeSettings(SERVERCONNECTION& server, const SETTINGSCOMMANDS& commands, const DBASEFILEINFO& info,
                   const ARGUMENTS& assignments)
{
    // Filled anew in each try below, and read after the last one to see which wishes the server
    // has kept.
    USERGUI stored;
    std::vector<SETTINGWISH> wishes;
    std::vector<std::string> changes;
    // The version belongs to the stored settings, not to the item they are for. 0 stands for
    // settings that were never stored.
    const auto version = [&] {
        const std::optional<DBASEFILEINFO> settings = settingsItem(server, info);
        return settings ? settings->version : 0;
    };
    // This function can run several times, when somebody else stores in between. Each run reads
    // the settings again and repeats all assignments on them, so the other's change isn't
    // overwritten with old values.
    storeUnlessChanged(version, [&](std::uint64_t read) {
        stored = server.askFor<TYPE_USERGUI>(commands.get, one<TYPE_DBREQUEST>({.id = info.id}));
        // Wishes of a try that failed would otherwise be reported twice.
        wishes.clear();
        for (const std::string& assignment : assignments) {
            wishes.push_back(assignOrExplain(server, info, stored, assignment));
            // The driver answers after each assignment, not once at the end, so that the next one
            // is checked against the choices that the last one left. The order of the arguments
            // therefore matters: a paper has to come before a setting that is offered only with
            // it.
            if (commands.get == KXLP_GET_DRIVER_CUSTOM_DATA)
                updateDriverOptions(server, info.id, colourspaceOf(server, info), stored);
        }
        checkPaper(stored);
        for (PACKETITEM& answer :
             server.ask(commands.put, {PACKETITEM::make<TYPE_DBREQUEST>({.id = info.id, .version = read}),
                                       PACKETITEM::make<TYPE_USERGUI>(stored)})) {
            // The server's answer replaces what was sent, as the plug-in may have altered it. The
            // comparison with the wishes below needs the altered one.
            if (USERGUI* const gui = answer.get<TYPE_USERGUI>()) stored = std::move(*gui);
            if (const LOGMESSAGE* const change = answer.get<TYPE_LOGMESSAGE>()) changes.push_back(change->text);
        }
    });

    tellOf(changes);
    const std::vector<std::string> missed = unfulfilled(wishes, stored);
    for (const std::string& text : missed) std::fprintf(stderr, "kxclient: %s\n", plain(text).c_str());
    // By now the settings are stored, even if some wishes were not fulfilled. The exit status 1
    // lets a script notice that.
    return missed.empty() ? 0 : 1;
}

// Drivers don't choose the black ink with the paper, and the wrong one is seen only in the print.
void tellOfBlackInk(SERVERCONNECTION& server, const DBASEFILEINFO& info, const ARGUMENTS& assignments)
{
    // Compares only what stands before the "=", in any case of letters: "media type=Matte" counts
    // as "Media Type".
    const auto assigns = [&](const char* label) {
        return std::ranges::any_of(
            assignments, [&](const std::string& each) { return readsAs(each.substr(0, each.find('=')), label, true); });
    };
    constexpr const char* label = "Black Ink Type";
    // Whoever has set the ink in the same command has already thought of it.
    if (!::isatty(STDERR_FILENO) || !assigns("Media Type") || assigns(label)) return;
    // Asked for again after the change, so that the ink named is the one that is stored now.
    std::optional<USERGUI> options = offeredSettings(server, info);
    if (!options) return;
    const std::vector<USERSETTING> all = settingsIn(*options);
    // Not every driver has this setting; without it there is nothing to tell.
    const auto black = findChoice(all, label, &USERSETTING::label);
    if (black == all.end()) return;
    std::fflush(stdout);
    std::fprintf(stderr, "It prints with %s; if the paper needs another black: bin/kxclient settings %s %s '%s=%s'\n",
                 black->value().c_str(), classWord(info.storage_class).c_str(), shellWord(info.name).c_str(), label,
                 possibleValues(*black).c_str());
}

}  // namespace

// Lists the settings of the item that the first two arguments name, class and item, or changes
// them if "LABEL=VALUE" arguments follow. The first two must be there.
int settings(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    const SETTINGSCOMMANDS& commands = settingsCommandsOf(storage_class);
    const DBASEFILEINFO info = findItem(server, storage_class, arguments[1]);
    // Comes before both listing and changing, since options without effect would mislead in either
    // case.
    checkThatOptionsCount(server, info);
    if (arguments.size() > 2) {
        const int result = changeSettings(server, commands, info, {arguments.begin() + 2, arguments.end()});
        // The hints follow also when some wishes failed, because the other changes are stored. If
        // changeSettings() throws, none of them is printed.
        tellOfBlackInk(server, info, arguments);
        tellOfOtherMedia(server, info);
        if (storage_class == TYPE_MEDIASETUP) tellWhatIsPrintedSo(server, info);
        return result;
    }

    USERGUI gui = server.askFor<TYPE_USERGUI>(commands.get, one<TYPE_DBREQUEST>({.id = info.id}));
    const std::vector<USERSETTING> all = settingsIn(gui);
    if (all.empty()) std::puts("There are no settings");
    for (const USERSETTING& setting : all) {
        const std::string possible = possibleValues(setting);
        const std::string value = plain(setting.value());  // papers may be named by a printer
        if (possible.empty()) std::printf("%-28s %s\n", setting.label().c_str(), value.c_str());
        else std::printf("%-28s %-24s (%s)\n", setting.label().c_str(), value.c_str(), plain(possible).c_str());
    }
    tellOfOtherMedia(server, info);
    return 0;
}

SETTINGWISH assignSetting(USERGUI& gui, const std::string& assignment)
{
    // Split at the first "=", so the value may contain more of them: "Options=a=b" sets "Options"
    // to "a=b".
    const std::size_t equals = assignment.find('=');
    if (equals == std::string::npos) throw USAGEERROR("\"" + assignment + "\" lacks a \"=\"");
    const std::string label = assignment.substr(0, equals);
    std::string value = assignment.substr(equals + 1);
    if (label.ends_with(' ')) value.erase(0, value.find_first_not_of(' '));  // "Folder = /mnt" means "Folder=/mnt"
    const std::vector<USERSETTING> all = settingsIn(gui);
    if (all.empty()) throw SERVERERROR("It has no settings of its own");
    const auto setting = findChoice(all, label, &USERSETTING::label);
    if (setting == all.end())
        throw SERVERERROR("There is no setting \"" + label + "\"; there are " +
                          joined(all, " | ", &USERSETTING::label));
    setValue(*setting, value);
    // The wish holds the value as the gadget now gives it, not as it was typed. unfulfilled()
    // compares it with the same kind of text later, so another spelling by the user doesn't look
    // like a refusal.
    return {setting->gadget.id, setting->box, label, setting->value()};
}

std::vector<std::string> unfulfilled(const std::vector<SETTINGWISH>& wishes, USERGUI options)
{
    std::vector<std::string> texts;
    std::vector<USERSETTING> settings = settingsIn(options);
    for (auto wish = wishes.begin(); wish != wishes.end(); ++wish) {
        // After "A=1 A=2" only the last wish is judged; the first was replaced on purpose.
        const bool changed_again = std::any_of(wish + 1, wishes.end(), [&](const SETTINGWISH& later) {
            return later.gadget == wish->gadget && later.box == wish->box;
        });
        // Looked up by gadget and box, not by label, as assignSetting() noted them. A setting that
        // has vanished with another choice is reported as "not offered".
        const USERSETTING* const setting = findSetting(settings, wish->gadget, wish->box);
        if (changed_again || (setting && setting->value() == wish->value)) continue;
        texts.push_back('"' + wish->label + "\" can't be \"" + wish->value + "\" with the other settings; it is " +
                        (setting ? '"' + setting->value() + '"' : "not offered"));
    }
    return texts;
}

// The options are replaced as a whole by the driver's answer. A list that settingsIn() made from
// them before must not be used afterwards.
void updateDriverOptions(SERVERCONNECTION& server, int id, SERVER_COLOURSPACE colourspace, USERGUI& options)
{
    const DBREQUEST request{.id = id, .value = static_cast<int>(colourspace)};
    options = server.askFor<TYPE_USERGUI>(KXLP_UPDATE_DRIVER_CUSTOM_DATA, {PACKETITEM::make<TYPE_DBREQUEST>(request),
                                                                           PACKETITEM::make<TYPE_USERGUI>(options)});
}

bool hasSetting(USERGUI settings, const std::string& label)
{
    const std::vector<USERSETTING> all = settingsIn(settings);
    return findChoice(all, label, &USERSETTING::label) != all.end();
}

std::string commandForField(const DBASEFILEINFO& item, const std::string& assignment)
{
    const std::string field = assignment.substr(0, assignment.find('=')), change = ' ' + shellWord(assignment);
    // The item's own class comes first, since there the command can name the item.
    if (hasField(item.storage_class, field))
        return "bin/kxclient set " + classWord(item.storage_class) + ' ' + shellWord(item.name) + change;
    // The first class with the field wins, so the order decides for a field that several have.
    // Which item is meant isn't known here, hence "NAME".
    for (const unsigned other : {TYPE_PAGESETUP, TYPE_MEDIASETUP, TYPE_PRINTER, TYPE_SYSTEMSETTINGS})
        if (hasField(other, field)) return "bin/kxclient set " + classWord(other) + " NAME" + change;
    return {};
}

std::optional<DBASEFILEINFO> settingsItem(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    if (std::ranges::count(settings_commands, item.storage_class, &SETTINGSCOMMANDS::storage_class) == 0) return {};
    // Asks for all rather than for one, so that an item without stored settings gives an empty
    // list.
    std::vector<DBASEFILEINFO> settings =
        server.askForAll<TYPE_DBASEFILEINFO>(KXLP_GET_CUSTOM_DATA_INFO, one<TYPE_DBREQUEST>({.id = item.id}));
    return settings.empty() ? std::nullopt : std::optional(std::move(settings[0]));
}

void renewSettings(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    const SETTINGSCOMMANDS& commands = settingsCommandsOf(item.storage_class);
    const DBREQUEST request{.id = item.id};
    USERGUI settings = server.askFor<TYPE_USERGUI>(commands.get, one<TYPE_DBREQUEST>(request));
    server.ask(commands.put,
               {PACKETITEM::make<TYPE_DBREQUEST>(request), PACKETITEM::make<TYPE_USERGUI>(std::move(settings))});
}

std::optional<USERGUI> offeredSettings(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    if (std::ranges::count(settings_commands, item.storage_class, &SETTINGSCOMMANDS::storage_class) == 0) return {};
    try {
        return server.askFor<TYPE_USERGUI>(settingsCommandsOf(item.storage_class).get,
                                           one<TYPE_DBREQUEST>({.id = item.id}));
    } catch (const SERVERERROR& error) {
        // An error with a code is taken to mean that no settings are offered. One without a code
        // is passed on, so that it isn't mistaken for that.
        if (!error.code) throw;
        return std::nullopt;
    }
}

void tellOfOtherMedia(SERVERCONNECTION& server, const DBASEFILEINFO& media)
{
    if (media.storage_class != TYPE_MEDIASETUP || !::isatty(STDERR_FILENO)) return;
    std::fflush(stdout);
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        // Only a page set-up with the paper's own name can be confused with it. Checking this
        // first also spares fetching all the others.
        if (info.name != media.name) continue;
        const KXKEY_ELEMENT printed = itemOf<TYPE_PAGESETUP>(server, info.id).media_key;
        if (printed.isSet() && !(printed == media.key))
            std::fprintf(stderr, "The page set-up %s prints on another media set-up: %s\n", plain(info.name).c_str(),
                         plain(nameOfKey(server, printed)).c_str());
    }
}

void changeMedia(SERVERCONNECTION& server, const DBASEFILEINFO& media, const std::function<void()>& change)
{
    // Must be read before the change runs, or there would be nothing to compare with. If the
    // change throws, nothing is told; if either side has no settings, the comparison is left out.
    const std::optional<USERGUI> before = offeredSettings(server, media);
    change();
    const std::optional<USERGUI> after = offeredSettings(server, media);
    if (before && after) tellOf(changedSettings(*before, *after));
}
