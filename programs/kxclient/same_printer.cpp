/*
 * After one item was changed, looks through the server's papers and page set-ups for what no
 * longer fits it, and prints a sentence with a ready command to stderr. Every function returns at
 * once unless stderr is a terminal, so scripts and pipes see nothing of it. The items are read
 * from the server anew, which is why a caller must have stored its change before. Nothing is
 * changed here: the user decides whether to type the command. The text goes out through tell(),
 * and commands that are the same for several items are put together by commandsFor().
 */
#include "programs/kxclient/same_printer.h"

#include "kxlib/items/json.h"
#include "kxlib/items/setup.h"
#include "kxlib/system/units.h"
#include "programs/kxclient/switches.h"

#include <QJsonObject>
#include <unistd.h>

namespace {

// For an item Matte, {"set media", "sheet_width=610mm"} becomes `bin/kxclient set media Matte
// sheet_width=610mm`.
struct COMMAND {
    std::string begin, end;  // the item's name stands between them
};

// What to type for the same change of each item. Behind a pipe, none of the commands names the items that come next.
std::string commandsFor(const std::vector<std::string>& names, const std::vector<COMMAND>& changes)
{
    // A single name is written into the command itself. Several need a shell loop, where "$i"
    // stands in double quotes so that a name with spaces stays one word.
    const bool single = names.size() == 1;
    const std::string name = single ? shellWord(names[0]) : "\"$i\"";
    const std::string commands = joined(changes, "; ", [&](const COMMAND& change) {
        return "bin/kxclient " + change.begin + ' ' + name + ' ' + change.end;
    });
    // The names A and B give `for i in A B; do ...; done 2>&1 | cat`. The pipe takes the terminal
    // from stderr, and with it the hints of each command in the loop, while errors still reach the
    // user.
    return single ? commands : "for i in " + joined(names, " ", shellWord) + "; do " + commands + "; done 2>&1 | cat";
}

void tell(const std::string& what, const std::string& command)
{
    // stdout is buffered and stderr is not: without the flush, the hint could appear above the
    // output that it follows.
    std::fflush(stdout);
    std::fprintf(stderr, "%s:\n    %s\n", what.c_str(), command.c_str());
}

// A paper whose roll has no width yet, that has a sheet height, or that has a cut sheet width
// isn't compared with others at all.
bool isOnKnownRoll(const MEDIASETUP& media)
{
    return media.sheet_width > 0 && !(media.sheet_height > 0) && !(media.cut_sheet_width > 0);
}

}  // namespace

void tellOfWiderPapers(SERVERCONNECTION& server, const DBASEFILEINFO& media)
{
    if (!::isatty(STDERR_FILENO)) return;
    const MEDIASETUP changed = itemOf<TYPE_MEDIASETUP>(server, media.id);
    if (!isOnKnownRoll(changed)) return;
    // Read once for all papers, since printersOf() runs again for each candidate below.
    const std::vector<STORED<TYPE_PAGESETUP>> pagesetups = allOf<TYPE_PAGESETUP>(server);
    // A printer comes up once for each of its page set-ups with the paper. Duplicates do no harm,
    // as the lists are only searched for a common printer.
    const auto printersOf = [&](KXKEY_ELEMENT paper) {
        std::vector<KXKEY_ELEMENT> printers;
        for (const auto& [info, pagesetup] : pagesetups)
            if (pagesetup.media_key == paper) printers.push_back(pagesetup.printer_key);
        return printers;
    };
    // One that no page set-up names is chosen for single jobs, on any printer with its driver.
    const auto sharePrinter = [](const std::vector<KXKEY_ELEMENT>& some, const std::vector<KXKEY_ELEMENT>& others) {
        return some.empty() || others.empty() || std::ranges::find_first_of(some, others) != some.end();
    };
    const std::vector<KXKEY_ELEMENT> printers = printersOf(media.key);
    std::vector<std::string> wider;
    // The changed paper drops out by itself, as its width isn't greater than its own.
    for (const auto& [info, other] : allOf<TYPE_MEDIASETUP>(server))
        if (isOnKnownRoll(other) && other.sheet_width > changed.sheet_width &&
            other.driver_file_name == changed.driver_file_name && sharePrinter(printers, printersOf(info.key)))
            wider.push_back(info.name);
    if (wider.empty()) return;
    char width[50];
    // The width is kept in inches but typed in millimetres: 24 inches give "sheet_width=609.6mm".
    std::snprintf(width, sizeof width, "sheet_width=%.7gmm", InchesToMillimetres(changed.sheet_width));
    tell("Other papers still take a wider roll for granted. If they are on this one, too",
         commandsFor(wider, {{"set media", width}}));
}

void tellOfOpenPagesetups(SERVERCONNECTION& server, KXKEY_ELEMENT printer, const std::string& mask)
{
    if (!::isatty(STDERR_FILENO) || !printer.isSet()) return;
    std::vector<std::string> names;
    // One closing command has to fit all the listed page set-ups, so their input bits are joined:
    // 1 from one and 4 from another make 5.
    PAGESETUP open;  // has the inputs of them all
    for (const auto& [info, pagesetup] : allOf<TYPE_PAGESETUP>(server)) {
        const unsigned inputs = pagesetup.options2 & INPUT_ALL;
        // That others may read a page set-up matters only when there is a mask to give it. Without
        // one, only page set-ups with an input are listed.
        const bool is_seen = !mask.empty() && maskOf(info) & PERMISSION_READ;
        if (pagesetup.printer_key != printer || (!inputs && !is_seen)) continue;
        names.push_back(info.name);
        open.options2 |= inputs;
    }
    if (names.empty()) return;
    std::vector<COMMAND> changes;
    const QJsonObject fields = toJson(PACKETITEM::make<TYPE_PAGESETUP>(open), {.all_fields = true}).toObject();
    const std::string closing = whatCloses(switchesOf(TYPE_PAGESETUP, fields));
    if (!closing.empty()) changes.push_back({"set pagesetup", closing});
    if (!mask.empty()) changes.push_back({"mask pagesetup", mask});
    tell("Others still print on this printer by page set-ups that are open. To close them",
         commandsFor(names, changes));
}

void tellWhatIsPrintedSo(SERVERCONNECTION& server, const DBASEFILEINFO& changed, const std::string& for_one_print)
{
    if (!::isatty(STDERR_FILENO)) return;
    const bool is_paper = changed.storage_class == TYPE_MEDIASETUP;
    std::vector<std::string> names;
    for (const auto& [info, pagesetup] : allOf<TYPE_PAGESETUP>(server)) {
        // Whoever has given a page set-up another name than its printer's knows for which documents it is.
        const bool is_for_all = info.id == changed.id && info.name == nameOfKey(server, pagesetup.printer_key);
        // The name of the printer is asked for only when the ids are equal, so the loop costs at
        // most one such request.
        if (is_for_all || pagesetup.media_key == changed.key) names.push_back(plain(info.name));
    }
    if (names.empty()) return;
    const std::string all = "All that comes to " + joined(names, " or ") + " is printed so now. For ";
    // for_one_print brings its own leading space: " image_width=600mm" gives `print --to NAME
    // image_width=600mm FILE`.
    if (!for_one_print.empty())
        return tell(all + "one print alone, change it back, and",
                    "bin/kxclient print --to " + shellWord(changed.name) + for_one_print + " FILE");
    tell(all + "some documents only, change it back, and change a copy that you print with " +
             (is_paper ? "--media" : "--to") + " NAME",
         "bin/kxclient copy " + classWord(changed.storage_class) + ' ' + shellWord(changed.name) + " NAME");
}

void tellOfPrinterWithPaper(SERVERCONNECTION& server, const DBASEFILEINFO& pagesetup)
{
    if (!::isatty(STDERR_FILENO)) return;
    const PAGESETUP changed = itemOf<TYPE_PAGESETUP>(server, pagesetup.id);
    KXKEY_ELEMENT other;
    for (const auto& [info, its] : allOf<TYPE_PAGESETUP>(server)) {
        // Without skipping itself, the changed page set-up would match its own printer below and
        // end every search.
        if (info.id == pagesetup.id || its.media_key != changed.media_key) continue;
        // Another page set-up already prints with this paper on this printer, so the paper belongs
        // here and there is nothing to tell.
        if (its.printer_key == changed.printer_key) return;
        other = its.printer_key;
    }
    // Page set-ups without a paper may have matched each other above; that says nothing about a
    // printer.
    if (!changed.media_key.isSet() || !other.isSet()) return;
    tell("It still prints on " + plain(nameOfKey(server, changed.printer_key)) + ". For the printer " +
             plain(nameOfKey(server, other)) + ", which has this paper",
         "bin/kxclient set pagesetup " + shellWord(pagesetup.name) +
             " printer_key=" + shellWord(nameOfKey(server, other)));
}
