// Stored items: whatever the server knows of printers, paper, set-ups, users.
#include "kxlib/items/job.h"
#include "kxlib/items/json.h"
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/system/text.h"
#include "kxlib/usergui/usergui.h"
#include "programs/kxclient/fields.h"
#include "programs/kxclient/jobs.h"
#include "programs/kxclient/measures.h"
#include "programs/kxclient/same_printer.h"
#include "programs/kxclient/settings.h"
#include "programs/kxclient/switches.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <ranges>
#include <unistd.h>

namespace {

// Needs no server, so the command table hands it in as `run_alone` and leaves `run` null. The
// second column is the word that classNamed accepts in the other commands.
int listClasses()
{
    // Class numbers run from 1 up to TYPE_CONNECTEDCLIENT. A number whose readable name is empty
    // is passed over, so gaps in the numbering do no harm here. A class with a number above that
    // constant would not be listed.
    for (unsigned type = 1; type <= TYPE_CONNECTEDCLIENT; ++type)
        if (const char* const name = storageclassHumanReadableName(type); *name)
            std::printf("%3u  %-22s %s\n", type, classWord(type).c_str(), name);
    return 0;
}

// The number comes first because findItem takes it in place of the name. Adding, copying and
// restoring print their result by this function too, so a script can read the new item's number
// from the same column.
void printItemLine(const DBASEFILEINFO& info) { std::printf("%5d  %s\n", info.id, plain(info.name).c_str()); }

int listItems(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    for (const DBASEFILEINFO& info : itemsOf(server, classNamed(arguments[0]))) printItemLine(info);
    return 0;
}

// The high half fills the upper 32 bits: high 0x12 and low 0xAB give the number 0x12000000AB.
// restoreItem takes such a number apart again, so both must keep the same order of halves.
std::string keyText(KXKEY_ELEMENT key) { return KXHex64(std::uint64_t{key.high} << 32 | key.low); }
// Exactly 16 hexadecimal digits, in either case. An item may bear a name of that form, which can't
// be told from a key then: uniqueNameOf doesn't offer such a name, and restoreItem reads it as a
// key.
bool isKeyText(const std::string& text)
{
    return text.size() == 16 && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

// Where a name says the same as the key; else empty.
std::string uniqueNameOf(SERVERCONNECTION& server, unsigned storage_class, KXKEY_ELEMENT key)
{
    // An error that carries a code counts as "no name", so an item can still be shown when one of
    // the classes it refers to can't be listed. An error without a code is passed on and ends the
    // command.
    try {
        const std::vector<DBASEFILEINFO> items = itemsOf(server, storage_class);
        const auto item = std::ranges::find(items, key, &DBASEFILEINFO::key);
        // With two items named "Glossy" the count is 2 and the result is empty, since the name
        // alone would not lead back to this key.
        if (item != items.end() && !isKeyText(item->name) &&
            std::ranges::count(items, item->name, &DBASEFILEINFO::name) == 1)
            return item->name;
    } catch (const SERVERERROR& error) {
        if (!error.code) throw;
    }
    return {};
}

int showItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // The flag has to be taken out before the words are counted. The table lets three words
    // through because "--all" is one of them; after this line one or two must be left, and "--all"
    // alone is refused.
    const bool all = takeFlag(arguments, "--all");
    if (arguments.empty() || arguments.size() > 2) throw USAGEERROR("A class and a name are needed");
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), arguments.size() > 1 ? arguments[1] : "");
    // toJson calls this for the keys it meets, so that the JSON names other items as a person
    // would type them. It asks the server for the whole class each time.
    const auto name_of = [&](unsigned storage_class, KXKEY_ELEMENT key) {
        return uniqueNameOf(server, storage_class, key);
    };
    printJson(toJson(contentOf(server, info), {all, name_of}));
    return 0;
}

// From the file that the third argument names, else from standard input.
QJsonValue readJson(const ARGUMENTS& arguments)
{
    // A missing third argument and "-" both mean standard input. The callers have the class and
    // the name in the first two places.
    const bool from_file = arguments.size() > 2 && arguments[2] != "-";
    std::ifstream file;
    // The hint goes to standard error and appears only when someone sits at the terminal, so piped
    // input stays without it and standard output holds nothing but the result.
    if (from_file) file.open(arguments[2]);
    else if (::isatty(STDIN_FILENO)) std::fputs("Type the item as JSON; Ctrl-D ends it.\n", stderr);
    std::istream& in = from_file ? file : std::cin;
    if (!in) throw SERVERERROR("Can't read " + arguments[2] + ": " + std::strerror(errno));
    const std::string text(std::istreambuf_iterator<char>(in), {});
    QJsonParseError wrong{};
    const QJsonDocument json = QJsonDocument::fromJson(QByteArray::fromStdString(text), &wrong);
    if (wrong.error != QJsonParseError::NoError) {
        const auto line = 1 + std::ranges::count(text.substr(0, static_cast<std::size_t>(wrong.offset)), '\n');
        throw SERVERERROR("This is no JSON: " + wrong.errorString().toStdString() + " in line " + std::to_string(line));
    }
    return json.isArray() ? QJsonValue(json.array()) : QJsonValue(json.object());
}

// Fields that are given for a list count for each of its elements.
QJsonValue withChanges(const QJsonValue& value, const QJsonValue& changes)
{
    // Anything but an object replaces the old value whole, lists included: {"ink_limits": [100,
    // 180]} leaves a list of two, whatever was there. Objects are merged field by field, by
    // recursion, and fields that the changes don't mention stay.
    if (!changes.isObject()) return changes;
    if (value.isArray()) {
        QJsonArray list = value.toArray();
        // The reference writes into the list, which is a copy of the value's. With [{"x": 1, "y":
        // 2}, {"x": 3}] and the change {"x": 0}, both elements get x 0 and the first keeps its y.
        for (QJsonValueRef element : list) element = withChanges(element, changes);
        return list;
    }
    QJsonObject fields = value.toObject();
    // A field that isn't there yet reads as undefined. Its toObject() is empty, so a nested object
    // among the changes is built up from nothing.
    for (const QString& name : changes.toObject().keys()) fields[name] = withChanges(fields[name], changes[name]);
    return fields;
}

// A paper profile lists all inks and dots of a media set-up, which only its driver knows.
QJsonValue paperProfileOf(SERVERCONNECTION& server, const std::string& media)
{
    // The request goes by the media set-up's id, so a name that findItem can't settle ends the
    // command before a profile is asked for. addItem then lays the typed JSON over the result.
    const int id = findItem(server, TYPE_MEDIASETUP, media).id;
    return toJson(server.ask(KXLP_GET_NEW_DENSITY_LUT, one<TYPE_DBREQUEST>({.id = id})).at(0));
}

unsigned rawPortIn(unsigned storage_class, const QJsonObject& fields)  // 0: it has none
{
    const std::vector<SWITCHSTATE> switches = switchesOf(storage_class, fields);
    // The field tcp_port may hold a number although the raw port is off. It counts only where one
    // of the switches carries INPUT_TCP; otherwise the result is 0.
    return std::ranges::count(switches, INPUT_TCP, &SWITCHSTATE::input) ? unsigned(fields["tcp_port"].toInt()) : 0;
}

}  // namespace

INPUTSTATE inputsOf(SERVERCONNECTION& server, const DBASEFILEINFO& info)
{
    INPUTSTATE state;
    // Only page set-ups and pools have inputs. For other classes the empty state comes back
    // without a request, so callers may pass any item, and tellOfInputs then prints nothing and
    // returns 0.
    if (info.storage_class != TYPE_PAGESETUP && info.storage_class != TYPE_PAGESETUPPOOL) return state;
    unsigned published = 0;
    // The reply mixes kinds of entries, told apart by their type: a number whose bits are the
    // inputs that are open, messages that say what is wrong, and the path of the hot folder. An
    // entry of another type is passed over.
    for (const PACKETITEM& item : server.ask(KXLP_GET_INPUT_STATE, one<TYPE_DBREQUEST>({.id = info.id}))) {
        if (const INTVALUE* const kinds = item.get<TYPE_INTVALUE>()) published = static_cast<unsigned>(kinds->value);
        if (const LOGMESSAGE* const reason = item.get<TYPE_LOGMESSAGE>())
            state.warnings += "\n    " + plain(reason->text);
        if (const PATHENTRY* const folder = item.get<TYPE_PATHENTRY>()) state.hot_folder = folder->path;
    }
    state.is_printer = published != 0;
    // The server has given the item a port by now, if it came without one.
    const QJsonObject fields = toJson(contentOf(server, info), {.all_fields = true}).toObject();
    // What the item asks for is held against what the server has opened. If the switches ask for a
    // raw port and a hot folder and only the bit of the raw port is published, the hot folder's
    // switch goes into `idle`.
    for (const SWITCHSTATE& each : switchesOf(info.storage_class, fields))
        if (each.input && !(each.input & published)) state.idle.push_back(each.name);
    // The port is given only when it is really open; a port that is asked for but idle leaves
    // `raw_port` at 0, so nobody is told to print there.
    if (published & INPUT_TCP) state.raw_port = rawPortIn(info.storage_class, fields);
    return state;
}

namespace {

// The exit code. A raw port that is known already is left out.
int tellOfInputs(const INPUTSTATE& state, unsigned known_port = 0)
{
    // setFields passes the port from before its change, so that only a new one is told. renameItem
    // passes the present one and so silences this line.
    if (state.raw_port != known_port && state.raw_port != 0) std::printf("Its raw port is %u\n", state.raw_port);
    if (state.idle.empty() && state.warnings.empty()) return 0;
    // Standard output may be buffered while standard error is not. Without the flush, the
    // complaint could appear above the lines that were printed before it.
    std::fflush(stdout);
    if (state.idle.empty()) std::fprintf(stderr, "kxclient: about its inputs:%s\n", state.warnings.c_str());
    else
        std::fprintf(stderr, "kxclient: stored, but no jobs come in by %s%s\n", joined(state.idle, ", ").c_str(),
                     state.warnings.empty() ? "" : (':' + state.warnings).c_str());
    // An input that was asked for and isn't open makes the command fail with 1, although the item
    // is stored. Warnings alone are printed and leave the code at 0.
    return state.idle.empty() ? 0 : 1;
}

int addItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // The option is taken out with its value first, wherever it stands, so that the places of
    // class, name and file are fixed. That is why the table allows five words and the next line at
    // most three.
    const std::string media = takeOption(arguments, "--media");
    if (arguments.size() < 2 || arguments.size() > 3) throw USAGEERROR("A class and a name are needed");
    const unsigned storage_class = classNamed(arguments[0]);
    if (!media.empty() && storage_class != TYPE_PAPERPROFILE) throw USAGEERROR("--media is for paper profiles");
    // Before the JSON is read, so that a taken name is refused before anybody has typed a whole
    // item.
    checkNameIsFree(server, storage_class, arguments[1]);
    QJsonValue json = readJson(arguments);
    // The driver's profile is the base and the typed JSON the change, not the other way round:
    // fields that weren't typed keep what the driver says.
    if (!media.empty()) json = withChanges(paperProfileOf(server, media), json);
    const DBASEFILEINFO added = storeNew(server, arguments[1], itemOfJson(server, storage_class, json));
    printItemLine(added);
    return tellOfInputs(inputsOf(server, added));
}

int changeItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), arguments[1]);
    // The typed JSON becomes the whole content, whereas setFields starts from what is stored and
    // changes single fields. The request goes by id, so the item keeps its name.
    server.ask(KXLP_PUT_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.id = info.id}),
                               itemOfJson(server, info.storage_class, readJson(arguments))});
    // Who edits the item by another program may have misspelt a name there.
    if (::isatty(STDERR_FILENO) && versionOf(server, info.id) == info.version)
        std::fputs("Nothing has changed: this was stored already\n", stderr);
    return tellOfInputs(inputsOf(server, info));
}

// Whether a page set-up takes the field, or the bits of that name, from items of this class.
bool decides(unsigned storage_class, const std::string& field)
{
    // A page set-up, a media set-up and a ticket have fields of these names with bits of their
    // own, so having one in common doesn't mean that one item overrules the other's.
    const bool is_own = field == "version" || field.starts_with("options");
    return !is_own && hasField(storage_class, field);
}

// A page set-up prints with its media set-up's value of every field that both have, and with its ticket's.
void checkThatFieldsCount(SERVERCONNECTION& server, const std::string& name, const PAGESETUP& pagesetup,
                          std::span<const std::string> assignments)
{
    // This runs inside the function that changeStored calls, before it returns the new content.
    // Throwing here therefore leaves the stored page set-up as it was.
    for (const std::string& assignment : assignments) {
        // The name ends at the first of the three signs, so that "copies=2" gives "copies" and
        // "options2+=4" gives "options2".
        const std::string field = assignment.substr(0, assignment.find_first_of("+-="));
        const auto refuse = [&](const std::string& part, const char* storage_class, KXKEY_ELEMENT key) {
            throw SERVERERROR("\"" + name + "\" prints with the " + field + " of its " + part + ": `bin/kxclient set " +
                              storage_class + ' ' + shellWord(nameOfKey(server, key)) + ' ' + shellWord(assignment) +
                              '`');
        };
        // The refusal contains the complete command that would work: the class, the name of the
        // item that decides, quoted for the shell, and the same assignment.
        if (pagesetup.media_key.isSet() && decides(TYPE_MEDIASETUP, field))
            refuse("media set-up", "media", pagesetup.media_key);
        // A ticket flagged JOBTICKET_DEFAULT doesn't overrule the page set-up. This test stands
        // last because it asks the server for the ticket, which is needed only when the ticket has
        // the field at all.
        if (pagesetup.jobticket_key.isSet() && decides(TYPE_JOBTICKET, field) &&
            !(itemOf(server, pagesetup.jobticket_key).flags & JOBTICKET_DEFAULT))
            refuse("job ticket", "ticket", pagesetup.jobticket_key);
    }
}

// The resolution in a media set-up counts only where no print mode decides it.
void checkThatResolutionCounts(SERVERCONNECTION& server, const std::string& name, const MEDIASETUP& media,
                               std::span<const std::string> assignments)
{
    const auto isResolution = [](const std::string& assignment) {
        return assignment.starts_with("x_resolution=") || assignment.starts_with("y_resolution=");
    };
    // The driver is described by the server, so that is asked only when a resolution is being
    // assigned and the media set-up names a driver.
    if (media.driver_file_name.empty() || std::ranges::none_of(assignments, isResolution)) return;
    if (describeDriver(server, media.driver_file_name).flags & OUTPUTDRIVER_RESOLUTION)
        throw SERVERERROR("This printer's print mode decides the resolution: `bin/kxclient settings media " +
                          shellWord(name) + '`');
}

// Its ways in change no print, and another printer or paper also counts for jobs that came before. Their copies stay,
// also with a move.
PAGESETUP whatJobsKeep(PAGESETUP pagesetup)
{
    // The function serves for comparing: two page set-ups print alike for a waiting job if they
    // are equal after this. Going from 1 copy to 2 gives 0 on both sides and so counts as no
    // difference, which is why setFields looks for "copies=" and "media_key=" by itself.
    pagesetup.copies = 0;
    pagesetup.options2 &= ~(unsigned{INPUT_ALL} | OPTION2_FILENAME_OPTIONS);
    pagesetup.tcp_port = 0;
    pagesetup.drop_folder.clear();
    pagesetup.printer_key = {};
    pagesetup.media_key = {};
    return pagesetup;
}

// On a terminal: the latest job that keeps the former page set-up is most likely one's own. A move would take a
// paper, ticket or size that was chosen for a job.
void tellOfEarlierJobs(SERVERCONNECTION& server, const DBASEFILEINFO& pagesetup)
{
    if (!::isatty(STDERR_FILENO)) return;
    // Without SETTING_FIXED_JOBTICKETS in the system settings there is nothing to tell, and the
    // list of jobs isn't asked for.
    const int settings = findItem(server, TYPE_SYSTEMSETTINGS, "").id;
    if (!(itemOf<TYPE_SYSTEMSETTINGS>(server, settings).options & SETTING_FIXED_JOBTICKETS)) return;
    // A fresh job has no id, so any fitting job beats it, and the highest id wins in whatever
    // order they come. If `latest` still has no id at the end, no job fits and nothing is printed.
    KXJOB latest;
    unfinishedJobs(server, [&](const KXJOB& job) {
        const bool has_own_size = job.pagesetup && job.pagesetup->edited;
        const bool can_move =
            job.status != JOBSTATUS_ACTIVE && !job.media_key.isSet() && !job.jobticket_key.isSet() && !has_own_size;
        if (can_move && job.pagesetup_key == pagesetup.key && job.id > latest.id) latest = job;
        return false;
    });
    if (!latest.id) return;
    std::fflush(stdout);
    std::fprintf(stderr,
                 "Jobs that came before aren't changed, such as %s; "
                 "`bin/kxclient move --document %u %s` prints it so, too\n",
                 plain(latest.name).c_str(), latest.id, shellWord(pagesetup.name).c_str());
}

int setFields(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    // A second word without "=" is the item's name; with one it is already an assignment, and the
    // class must have a single item. An item whose name contains "=" can thus be reached only by
    // its number.
    const bool named = arguments.size() > 1 && arguments[1].find('=') == std::string::npos;
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), named ? arguments[1] : "");
    // No word is left after the class and the name, so the present state is listed instead. "set
    // system" has 1 word and no name, "set pagesetup SC-P9000" has 2 and one; both end up here.
    if (arguments.size() == 1u + named) {
        const QJsonObject fields = fieldsOf(contentOf(server, info));
        const std::vector<SWITCHSTATE> switches = switchesOf(info.storage_class, fields);
        if (switches.empty()) throw USAGEERROR("A FIELD=VALUE is needed");
        for (const SWITCHSTATE& each : switches)
            std::printf("%-20s %-6s (%s)\n", each.name.c_str(), each.value.c_str(), each.possible.c_str());
        if (info.storage_class == TYPE_PAGESETUP) listMeasures(fields);
        return tellOfInputs(inputsOf(server, info));
    }
    // Skips the class and, if there is one, the name: of "pagesetup", "SC-P9000", "copies=2" it
    // begins at the third. The span points into `arguments`, which must stay unchanged from here
    // on.
    const std::span assignments = std::span(arguments).subspan(1 + named);
    std::vector<SWITCHSTATE> before, after;
    unsigned port_before = 0;
    bool is_for_next_job = false;
    std::string for_one_print;  // what `print` takes, too
    // changeStored may call this again when another client was faster. It therefore works from the
    // item it is handed and not from `info`, and it sets the switches, the port and
    // is_for_next_job anew, so that the messages below describe the content that was stored in the
    // end.
    const auto assignAll = [&](const PACKETITEM& item) {
        QJsonObject fields = fieldsOf(item);
        before = switchesOf(info.storage_class, fields);
        port_before = rawPortIn(info.storage_class, fields);
        fields = withAssignments(server, info, fields, assignments);
        after = switchesOf(info.storage_class, fields);
        PACKETITEM changed = itemOfJson(server, info.storage_class, fields);
        if (const PAGESETUP* const pagesetup = changed.get<TYPE_PAGESETUP>()) {
            checkThatFieldsCount(server, info.name, *pagesetup, assignments);
            const PAGESETUP& stored = *item.get<TYPE_PAGESETUP>();
            // Both sides are reduced to what a waiting job keeps. If they still differ, the change
            // shows only in jobs to come, and tellOfEarlierJobs may name one that came before.
            is_for_next_job = whatJobsKeep(*pagesetup) != whatJobsKeep(stored);
            // `once` is the stored page set-up with those changes that a single print can ask for.
            // If that already equals the new one, the same effect is to be had without storing
            // anything, and the text for it is kept for the message. Duplex bits that are set are
            // added by hand, so that they don't stand in the way.
            PAGESETUP once = forOnePrint(stored, *pagesetup);
            once.job_flags2 |= pagesetup->job_flags2 & JOB2_DUPLEX;
            if (once == *pagesetup) for_one_print = lookUnlike(*pagesetup, stored);
        }
        if (const MEDIASETUP* const media = changed.get<TYPE_MEDIASETUP>())
            checkThatResolutionCounts(server, info.name, *media, assignments);
        return changed;
    };
    // The change is wrapped because changeMedia takes it as a function, to do its own work around
    // it. Other classes run it directly.
    const auto change = [&] { changeStored(server, info.id, assignAll); };
    if (info.storage_class == TYPE_MEDIASETUP) changeMedia(server, info, change);
    else change();
    const INPUTSTATE inputs = inputsOf(server, info);
    // Old and new switches are compared by their place, which needs switchesOf to list a class in
    // the same order both times. A switch whose input stays idle isn't called on here;
    // tellOfInputs reports it at the end.
    for (std::size_t i = 0; i < after.size(); ++i)
        if (after[i].value != before[i].value && std::ranges::count(inputs.idle, after[i].name) == 0)
            std::printf("%s is now %s\n", after[i].name.c_str(), after[i].value.c_str());
    tellWhatFieldsMean(info, fieldsOf(contentOf(server, info)), assignments);
    tellOfOtherMedia(server, info);
    // Compares beginnings, so the sign belongs to the question: "copies=" finds "copies=2" but not
    // "copies+=1", while "sheet_" finds any field whose name begins so.
    const auto assigns = [&](const char* field) {
        return std::ranges::any_of(assignments, [&](const std::string& each) { return each.starts_with(field); });
    };
    if (info.storage_class == TYPE_MEDIASETUP && assigns("sheet_width=")) tellOfWiderPapers(server, info);
    if (info.storage_class == TYPE_MEDIASETUP && !assigns("sheet_") && !assigns("supply_"))
        tellWhatIsPrintedSo(server, info);
    // True when every assignment ends in a value that usually means "back to normal"; then no
    // advice about printing is due. The "=" is part of the ending, so "copies=1" and "rotation=0"
    // count, but "copies=10" and "rotation=90" don't.
    const bool is_changed_back = std::ranges::all_of(assignments, [](const std::string& each) {
        constexpr const char* usual[] = {"=", "=0", "=1", "=100%", "=off", "=sheet"};
        return std::ranges::any_of(usual, [&](const char* value) { return each.ends_with(value); });
    });
    if (info.storage_class == TYPE_PAGESETUP && !is_changed_back &&
        (is_for_next_job || assigns("copies=") || assigns("media_key=")))
        tellWhatIsPrintedSo(server, info, for_one_print);
    if (info.storage_class == TYPE_PAGESETUP && assigns("media_key=")) tellOfPrinterWithPaper(server, info);
    // whatCloses lists the assignments that would close what is open. Something before and nothing
    // after means that this change closed the last way in, so the printer's other page set-ups
    // that are still open are worth a word.
    if (info.storage_class == TYPE_PAGESETUP && !whatCloses(before).empty() && whatCloses(after).empty())
        tellOfOpenPagesetups(server, itemOf<TYPE_PAGESETUP>(server, info.id).printer_key);
    if (is_for_next_job) tellOfEarlierJobs(server, info);
    return tellOfInputs(inputs, port_before);
}

// Two inputs can't have one port or hot folder. The server gives each its own.
template <class Item> void forgetInputs(Item& copy)
{
    copy.drop_folder.clear();
    // Port 0 and an empty folder mean that none is given. The bits that switch the inputs on
    // aren't touched here, so an input that the original had open is asked for in the copy as
    // well, at a place of its own.
    copy.tcp_port = 0;
}

// Whom the original is closed to, the copy is, too.
void closeLike(SERVERCONNECTION& server, const DBASEFILEINFO& original, const DBASEFILEINFO& copy)
{
    // Bits are only taken away, and not from the owner: a copy with 755 of an original with 740
    // becomes 740, while a copy with 750 of an original with 777 stays as it is. The request is
    // left out when nothing would change.
    const unsigned own = maskOf(copy), wanted = own & (0700 | maskOf(original));
    if (wanted != own)
        server.ask(KXLP_CHMOD_ITEM, one<TYPE_DBREQUEST>({.id = copy.id, .value = static_cast<int>(wanted)}));
}

// On a terminal: what a copy doesn't do by itself.
void tellOfCopy(const DBASEFILEINFO& copy, const INPUTSTATE& inputs)
{
    if (!::isatty(STDERR_FILENO)) return;
    std::fflush(stdout);
    const bool can_be_open = copy.storage_class == TYPE_PAGESETUP || copy.storage_class == TYPE_PAGESETUPPOOL;
    // Nothing is open and nothing idle either, so no input was asked for. With an idle input
    // tellOfInputs has the better message, and this one would be misleading.
    if (can_be_open && !inputs.is_printer && inputs.idle.empty())
        std::fprintf(stderr,
                     "Like the original, it has no hot folder and is in no print dialogue. To open it: "
                     "bin/kxclient set %s %s hot_folder=on\n",
                     classWord(copy.storage_class).c_str(), shellWord(copy.name).c_str());
    if (copy.storage_class == TYPE_MEDIASETUP)
        std::fprintf(stderr,
                     "Its jobs are printed at once, whatever paper is in. A second name for the printer, such as %s, "
                     "lets them wait while it is switched off: see \"Jobs for another paper wait\" in docs/jobs.md\n",
                     shellWord(copy.name + " 2").c_str());
}

// Whoever follows a recipe for the second time goes on with the copy of the first, and with all that was changed there.
void checkForFormerCopy(SERVERCONNECTION& server, const DBASEFILEINFO& original, const std::string& name)
{
    // Which ways in are open says nothing about how it prints, and is often switched after
    // copying. So these bits are cleared on both sides before comparing.
    const auto withoutInputs = [](PAGESETUP pagesetup) {
        pagesetup.options2 &= ~unsigned{INPUT_ALL};
        return pagesetup;
    };
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        if (info.name != name) continue;
        const PAGESETUP former = itemOf<TYPE_PAGESETUP>(server, info.id),
                        wanted = itemOf<TYPE_PAGESETUP>(server, original.id);
        std::string own = lookUnlike(withoutInputs(former), withoutInputs(wanted));
        // The former copy's own printer and paper are added by name, in the form in which `set`
        // takes them, so that the user reads what makes it differ.
        const auto addKey = [&](const char* field, KXKEY_ELEMENT its, KXKEY_ELEMENT other) {
            if (its != other) own += std::string(" ") + field + '=' + shellWord(nameOfKey(server, its));
        };
        addKey("printer_key", former.printer_key, wanted.printer_key);
        addKey("media_key", former.media_key, wanted.media_key);
        // If nothing differs, this returns quietly, and it is left to checkNameIsFree, which
        // copyItem calls next, to deal with the name.
        if (!own.empty()) throw SERVERERROR("There is another pagesetup named \"" + name + "\", with" + own);
    }
}

// The copy gets plug-in settings of its own, so that changing them leaves the original alone, and no lists of earlier
// polls. They are copied as the plug-in offers them, since a driver notes there whose papers these are.
int copyItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), arguments[1]);
    const std::string& name = arguments[2];
    // Both checks come before anything is stored, because turning the content into JSON further
    // down may already store a new settings item under the new name.
    if (info.storage_class == TYPE_PAGESETUP) checkForFormerCopy(server, info, name);
    checkNameIsFree(server, info.storage_class, name);
    const std::optional<DBASEFILEINFO> own = settingsItem(server, info);
    // toJson asks this for each key, and what it returns goes into the copy. Lists of polled jobs,
    // poll caches and books become an unset key, other items are shared by their key, and plug-in
    // settings are stored anew, with the key of the new item in place of the old.
    const auto key_in_copy = [&](unsigned storage_class, KXKEY_ELEMENT key) {
        if (storage_class == TYPE_POLLEDJOB || storage_class == TYPE_POLLCACHEENTRY || storage_class == TYPE_BOOK)
            return keyText({});
        if (storage_class != TYPE_USERGUI) return keyText(key);
        // Only the item's own settings can be had as the plug-in offers them. Other settings, and
        // those for which the plug-in offers nothing, are copied as they are stored.
        std::optional<USERGUI> settings = own && own->key == key ? offeredSettings(server, info) : std::nullopt;
        if (!settings) settings = itemOf(server, KXKEYTO<TYPE_USERGUI>(key));
        return keyText(storeNew(server, name, PACKETITEM::make<TYPE_USERGUI>(std::move(*settings))).key);
    };
    // The way through JSON and back lets one function copy items of different classes, since
    // toJson finds the keys in them by itself.
    PACKETITEM copy = itemOfJson(server, info.storage_class, toJson(contentOf(server, info), {.name_of = key_in_copy}));
    if (auto* const pagesetup = copy.get<TYPE_PAGESETUP>()) forgetInputs(*pagesetup);
    if (auto* const pool = copy.get<TYPE_PAGESETUPPOOL>()) forgetInputs(*pool);
    if (auto* const media = copy.get<TYPE_MEDIASETUP>()) {  // another paper, which nobody has checked or measured
        media->calcheck_charts.clear();
        media->calcheck_results.clear();
        media->supply_length = 0;
        media->supply_since = 0;
    }
    const DBASEFILEINFO made = storeNew(server, name, std::move(copy));
    // Only after storing, since the mask is changed by the id that the server has given the copy,
    // and is compared with the one that it has got there.
    closeLike(server, info, made);
    printItemLine(made);
    const INPUTSTATE inputs = inputsOf(server, made);
    tellOfCopy(made, inputs);
    return tellOfInputs(inputs);
}

// The printer's destination and set-ups that have its name, as `addprinter` makes them.
std::vector<DBASEFILEINFO> namesakesOf(SERVERCONNECTION& server, const DBASEFILEINFO& printer)
{
    // The keys of what belongs to the printer are gathered first: its destination, then each page
    // set-up that prints on it, with that one's media set-up. A name alone would also catch items
    // of another printer.
    std::vector<KXKEY_ELEMENT> keys{itemOf<TYPE_PRINTER>(server, printer.id).destination_key};
    for (const DBASEFILEINFO& info : itemsOf(server, TYPE_PAGESETUP)) {
        const PAGESETUP pagesetup = itemOf<TYPE_PAGESETUP>(server, info.id);
        if (pagesetup.printer_key == printer.key) keys.insert(keys.end(), {info.key, pagesetup.media_key});
    }
    std::vector<DBASEFILEINFO> namesakes;
    // The order matters to renameItem, which goes through the list from its end and so begins with
    // the page set-ups. If the printer "Left" has the page set-ups "Left" and "Posters", only the
    // first is a namesake.
    for (const unsigned storage_class : {TYPE_DESTINATION, TYPE_MEDIASETUP, TYPE_PAGESETUP})
        for (const DBASEFILEINFO& info : itemsOf(server, storage_class))
            if (info.name == printer.name && std::ranges::count(keys, info.key) > 0) namesakes.push_back(info);
    return namesakes;
}

void tellOfNewAddress(std::string queue)
{
    if (!::isatty(STDERR_FILENO)) return;
    std::fflush(stdout);
    // The address has underscores for blanks: a queue named "Glossy paper" ends in
    // /printers/Glossy_paper. The text is taken by value because it is changed here.
    std::ranges::replace(queue, ' ', '_');
    std::fprintf(stderr, "Other computers that print to it need its new address, which ends in /printers/%s\n",
                 plain(queue).c_str());
}

int renameItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const std::string& name = arguments[2];
    std::vector<DBASEFILEINFO> items{findItem(server, classNamed(arguments[0]), arguments[1])};
    if (items[0].storage_class == TYPE_PRINTER)
        std::ranges::copy(namesakesOf(server, items[0]), std::back_inserter(items));
    // All names are checked before the first request, so that a name taken in one of the classes
    // doesn't leave a printer half renamed.
    for (const DBASEFILEINFO& info : items) checkNameIsFree(server, info.storage_class, name);
    int result = 0;
    bool is_printer = false;
    for (const DBASEFILEINFO& info : items | std::views::reverse) {  // the page set-up first: it may be refused
        server.ask(KXLP_RENAME_ITEM,
                   one<TYPE_DBREQUEST>({.storage_class = info.storage_class, .id = info.id, .name = name}));
        if (items.size() > 1)
            std::printf("Renamed %s %s\n", classWord(info.storage_class).c_str(), plain(info.name).c_str());
        const INPUTSTATE inputs = inputsOf(server, info);
        is_printer |= inputs.is_printer;
        // One item with an idle input is enough for the exit code 1, but the others are still
        // renamed. Handing in the port as known keeps it from being printed, as a new name doesn't
        // change it.
        result |= tellOfInputs(inputs, inputs.raw_port);
    }
    if (is_printer) tellOfNewAddress(name);
    return result;
}

int removeItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    removeStored(server, findItem(server, classNamed(arguments[0]), arguments[1]));
    return 0;
}

// On a terminal, who closes an item to others reads which ways into it stay open.
void tellOfOpenInputs(SERVERCONNECTION& server, const DBASEFILEINFO& info)
{
    if (!::isatty(STDERR_FILENO)) return;
    const QJsonObject fields = toJson(contentOf(server, info), {.all_fields = true}).toObject();
    // The result is a row of assignments that close what is open, ready to stand at the end of the
    // `set` command below; it is empty when nothing is open.
    const std::string closing = whatCloses(switchesOf(info.storage_class, fields));
    if (!closing.empty())
        std::fprintf(stderr,
                     "Print dialogues, hot folders and raw ports ask for no login, so everybody still prints there. To "
                     "close them, for all: bin/kxclient set %s %s %s\n",
                     classWord(info.storage_class).c_str(), shellWord(info.name).c_str(), closing.c_str());
}

int changeMask(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const unsigned storage_class = classNamed(arguments[0]);
    char* end = nullptr;
    // Read as octal, as for files: "740" is 0740. "789" stops at the 8 and is refused because
    // something is left over, "1777" because it is above 0777; an empty text has to be tested for
    // separately, since it leaves nothing over.
    const long mask = std::strtol(arguments[2].c_str(), &end, 8);
    if (arguments[2].empty() || *end || mask < 0 || mask > 0777)
        throw USAGEERROR("\"" + arguments[2] + "\" is no mask; 740 is one");
    const DBASEFILEINFO info = findItem(server, storage_class, arguments[1]);
    server.ask(KXLP_CHMOD_ITEM, one<TYPE_DBREQUEST>({.id = info.id, .value = static_cast<int>(mask)}));
    // Tests the reading bits of owner and others together: 740 gives 0400 and closes, 744 gives
    // 0404 and doesn't, and 000 gives 0, which shuts out the owner as well and gets no message.
    const bool closes = (mask & 0404) == 0400;  // its owner still reads it
    // The ways in belong to page set-ups and not to the printer, so for a printer those that print
    // on it are looked through, and the mask that was typed goes along for the message.
    if (closes && storage_class == TYPE_PRINTER) tellOfOpenPagesetups(server, info.key, arguments[2]);
    else if (closes) tellOfOpenInputs(server, info);
    return 0;
}

std::vector<DBASEFILEINFO> versionsOf(SERVERCONNECTION& server, const DBASEFILEINFO& item)
{
    return server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEM_BACKUPS, one<TYPE_DBREQUEST>({.id = item.id}));
}

// With the days on which each counted. Those of the plug-in's settings stand among the others, by their time.
int listVersions(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), arguments[1]);
    // The version numbers are times, so a map ordered by them brings the item's versions and those
    // of its settings into one sequence.
    std::map<std::uint64_t, std::string> lines;
    const auto add = [&](const DBASEFILEINFO& item, const char* what) {
        std::vector<DBASEFILEINFO> versions = versionsOf(server, item);
        versions.push_back(item);  // the present one, which tells when the last of them ended
        std::ranges::sort(versions, {}, &DBASEFILEINFO::version);
        const auto began = [&](std::size_t i) {
            return KX_ctime(static_cast<std::int64_t>(versions[i].version / 1000000));  // they count microseconds
        };
        // A version ends when the next one begins. With versions from 10 and 20 and the present
        // one from 30, the lines are "10 to 20" and "20 to 30"; the present one gets no line, so
        // an item without earlier contents prints none.
        for (std::size_t i = 0; i + 1 < versions.size(); ++i)
            lines[versions[i].version] = began(i) + " to " + began(i + 1) + "  " + plain(versions[i].name) + what;
    };
    add(info, "");
    if (const std::optional<DBASEFILEINFO> settings = settingsItem(server, info)) add(*settings, ", its settings");
    for (const auto& [version, line] : lines) std::printf("%s  %s\n", std::to_string(version).c_str(), line.c_str());
    return 0;
}

int restoreItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    DBASEFILEINFO wanted{.storage_class = classNamed(arguments[0])};
    const std::string& name = arguments[1];
    // A text that is no number gives 0, and 0 stands for "no version given". It is refused below,
    // as otherwise a misspelt version would bring back the last one.
    if (arguments.size() > 2) wanted.version = std::strtoull(arguments[2].c_str(), nullptr, 10);
    if (arguments.size() > 2 && wanted.version == 0)
        throw USAGEERROR("\"" + arguments[2] + "\" is no version; `bin/kxclient versions` lists them");
    std::optional<DBASEFILEINFO> user_of_settings;  // the item, if its settings are what comes back
    if (isKeyText(name)) {                          // the key of a removed one
        const std::uint64_t key = std::stoull(name, nullptr, 16);
        // The lower 32 bits go first, the upper ones second, which undoes keyText.
        wanted.key = {static_cast<unsigned>(key), static_cast<unsigned>(key >> 32)};
    } else {
        const DBASEFILEINFO info = findItem(server, wanted.storage_class, name,
                                            "a removed one comes back by the key that ovserver.log has kept");
        wanted.key = info.key;
        const std::optional<DBASEFILEINFO> settings = settingsItem(server, info);
        // `versions` lists the item and its settings together, so the number may belong to either.
        // If it is one of the settings' versions, the request is turned to the settings, and the
        // item is remembered for the output and for renewSettings.
        if (settings && std::ranges::count(versionsOf(server, *settings), wanted.version, &DBASEFILEINFO::version)) {
            wanted.storage_class = settings->storage_class;
            wanted.key = settings->key;
            user_of_settings = info;
        }
    }
    const auto restored = server.askForAll<TYPE_DBASEFILEINFO>(KXLP_UNDELETE_ITEMS, one<TYPE_DBASEFILEINFO>(wanted));
    if (restored.empty()) throw SERVERERROR("There is no such version");
    if (user_of_settings) renewSettings(server, *user_of_settings);
    // The first entry is what was asked for; any after it came back along with it. When the
    // settings were restored, the line shows the item they belong to, since that is what the user
    // named.
    printItemLine(user_of_settings.value_or(restored[0]));
    for (const DBASEFILEINFO& info : restored | std::views::drop(1))
        std::printf("Restored %s %s, too\n", classWord(info.storage_class).c_str(), plain(info.name).c_str());
    std::fflush(stdout);
    // The content that was replaced is now the last version, so the same command brings it back.
    // That holds only without a version, and not for a removed item that was given by its key.
    if (arguments.size() == 2 && !isKeyText(name) && ::isatty(STDERR_FILENO))
        std::fprintf(stderr, "Given again, this command undoes it; `bin/kxclient versions %s %s` lists all\n",
                     classWord(restored[0].storage_class).c_str(), shellWord(name).c_str());
    return 0;
}

int checkItems(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const bool backups = takeFlag(arguments, "--backups");
    // The table lets one word through for the flag; if it was another one, it is still there and
    // is refused here.
    if (!arguments.empty()) throw USAGEERROR("All items are checked; `bin/kxclient repair` takes a single one");
    server.ask(backups ? KXLP_CHECK_BACKUPS : KXLP_CHECK_DATABASE, one<TYPE_DBREQUEST>({}));
    // The request only starts the check, so the exit code 0 says nothing about the state of the
    // items.
    std::puts("The check has begun. The server's log tells what it finds.");
    return 0;
}

// Class 0 stands for all classes, which is what listBroken passes when none was typed.
std::vector<DBASEFILEINFO> brokenItems(SERVERCONNECTION& server, unsigned storage_class)
{
    return server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_BROKEN_ITEMS,
                                                one<TYPE_DBREQUEST>({.storage_class = storage_class}));
}

int listBroken(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    for (const DBASEFILEINFO& info : brokenItems(server, arguments.empty() ? 0 : classNamed(arguments[0])))
        std::printf("%5d  %-20s %s\n", info.id, storageclassHumanReadableName(info.storage_class),
                    plain(info.name).c_str());
    return 0;
}

int repairItem(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, classNamed(arguments[0]), arguments[1]);
    server.ask(KXLP_REPAIR_ITEMS, one<TYPE_DBASEFILEINFO>(info));
    // Success is judged by asking for the broken items of the class again: if the id is still
    // among them, the command fails.
    if (std::ranges::count(brokenItems(server, info.storage_class), info.id, &DBASEFILEINFO::id) > 0)
        throw SERVERERROR("\"" + info.name + "\" is still broken; the server's log says why");
    return 0;
}

}  // namespace

void removeStored(SERVERCONNECTION& server, const DBASEFILEINFO& info)
{
    // The reply holds messages about what remains after the removal. They are printed last, below
    // the line that says how to undo it.
    const auto left = server.askForAll<TYPE_LOGMESSAGE>(
        KXLP_DELETE_ITEM, one<TYPE_DBREQUEST>({.storage_class = info.storage_class, .id = info.id}));
    const std::string word = classWord(info.storage_class);
    // The command for bringing it back has the key and not the name, because a removed item can no
    // longer be looked up by name. `info` was read before the removal and still has it.
    std::printf("Removed %s %s. `bin/kxclient restore %s %s` brings it back.\n", word.c_str(), plain(info.name).c_str(),
                word.c_str(), keyText(info.key).c_str());
    for (const LOGMESSAGE& message : left) std::printf("%s.\n", plain(message.text).c_str());
}

// The table is static, so the span stays valid after the return. The functions take `arguments[1]`
// and the like without a test of their own wherever `fewest` covers it, so the two must be changed
// together. `most` also counts options and their values: 3 for `show` with "--all", 5 for `add`
// with "--media NAME".
std::span<const CLIENTCOMMAND> itemCommands()
{
    static constexpr CLIENTCOMMAND commands[] = {
        {"classes", "", "the classes of stored items", 0, 0, nullptr, "", listClasses},
        {"items", "CLASS", "the items of a class", 1, 1, listItems,
         "CLASS is a name or number of `bin/kxclient classes`. Items have a number and a name; each command takes either."},
        {"show", "CLASS [NAME]", "an item as JSON", 1, 3, showItem,
         "The only item of a class needs no name: `bin/kxclient show system`.\n"
         "    --all           also the fields that have their usual value"},
        {"set", "CLASS [NAME] FIELD=VALUE...", "changes fields of an item", 1, any_number, setFields,
         "A value is a text, a number, a length such as 60cm, another item's name or JSON. += and -= set and clear bits.\n"
         "Inputs, nesting, rotation and the like have names. With no FIELD=VALUE they are listed, with lengths and scales.\n"
         "    bin/kxclient set pagesetup SC-P9000\n"
         "    bin/kxclient set pagesetup SC-P9000 copies=2 rotation=90 raw_port=on tcp_port=9100\n"
         "    bin/kxclient set system render_slots=4 log_prints=on\n"
         "A calibration chart below each page, read by the printer's own instrument:\n"
         "    bin/kxclient set pagesetup SC-P9000 calibration_check=on measuring_file_name=printer.so"},
        {"copy", "CLASS NAME NEWNAME", "a new item like another one", 3, 3, copyItem,
         "It gets plug-in settings, a raw port and a hot folder of its own. A further paper with its hot folder:\n"
         "    bin/kxclient copy media Roll Glossy\n"
         "    bin/kxclient copy pagesetup Roll Glossy\n"
         "    bin/kxclient set pagesetup Glossy media_key=Glossy\n"
         "Its jobs don't wait until the paper is in the printer. With a second `bin/kxclient addprinter` for the address they\n"
         "do: see \"Jobs for another paper wait\" in docs/jobs.md."},
        {"add", "CLASS NAME [FILE]", "stores a new item from JSON", 2, 5, addItem,
         "Without a file it is read from standard input. Where a field names another item, that item's name will do:\n"
         "    echo '{\"printer_key\": \"SC-P9000\", \"media_key\": \"Glossy paper, 720 dpi\"}' | bin/kxclient add pagesetup Posters\n"
         "Two printers behind one queue and hot folder:\n"
         "    echo '{\"members\": [{\"key\": \"Left\"}, {\"key\": \"Right\"}]}' | bin/kxclient add pool Both\n"
         "    bin/kxclient set pool Both hot_folder=on\n"
         "Less ink on a paper, where one, two, three and more inks overlap:\n"
         "    echo '{\"ink_limits\": [100, 180, 230, 240, 240, 240, 240, 240]}' | bin/kxclient add paper-profile Dry --media Roll\n"
         "    --media NAME    a paper profile begins with what the driver says of this media set-up"},
        {"change", "CLASS NAME [FILE]", "replaces an item's content by JSON", 2, 3, changeItem,
         "`bin/kxclient show` gives what to edit. Passwords are not shown to everybody; an empty one stays as it is."},
        {"rename", "CLASS NAME NEWNAME", "gives an item another name", 3, 3, renameItem,
         "A printer's destination, media set-up and page set-up that have its name are renamed with it."},
        {"mask", "CLASS NAME MASK", "who may read, change and use an item", 3, 3, changeMask,
         "Three digits as for files: owner, group, others; 4 reads, 2 changes, 1 uses. It counts in secure mode."},
        {"remove", "CLASS NAME", "removes an item", 2, 2, removeItem,
         "`bin/kxclient removeprinter` retires a printer with its set-ups."},
        {"versions", "CLASS NAME", "earlier contents of an item", 2, 2, listVersions,
         "Those of the plug-in's settings, such as the driver's options of a media set-up, are marked \"its settings\"."},
        {"restore", "CLASS NAME [VERSION]", "brings an earlier content back, or a removed item", 2, 3, restoreItem,
         "Without a version the last one, and the settings stay as they are."},
        {"broken", "[CLASS]", "the items that need repair", 0, 1, listBroken,
         "Those that are damaged, that name a missing item or profile, and those without a driver, a printer or a destination."},
        {"repair", "CLASS NAME", "brings back from the backup what an item lacks", 2, 2, repairItem},
        {"check", "[--backups]", "checks and repairs all items, as each start does", 0, 1, checkItems,
         "    --backups       checks the backup itself, and removes what is damaged in it"},
    };
    return commands;
}
