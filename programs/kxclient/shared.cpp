/*
 * Common ground of the client's commands: takes options out of the arguments, finds the class and
 * the item that the user means, reads and stores items, and prints results. A typed class goes
 * through classNamed() and a typed item through findItem(), whose result carries the id for
 * further requests. Changes to stored items go through storeUnlessChanged(), which reads the
 * version before the content, so that a change by somebody else is noticed and the work repeated
 * on the new state. Functions that take arguments also remove them, so that what remains can be
 * read by position.
 */
#include "programs/kxclient/commands.h"

#include "kxlib/items/json.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/system/plain_text.h"
#include "kxlib/system/start.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <termios.h>
#include <unistd.h>

// Takes positive whole numbers only. "0", "-3", "12a", an empty text and a number too large for
// unsigned are all refused.
unsigned number(const std::string& text, const char* what)
{
    unsigned value = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), value);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size() || value == 0)
        throw USAGEERROR("\"" + text + "\" is no " + what);
    return value;
}

// Removes every occurrence, so a flag that was given twice doesn't remain as an argument.
bool takeFlag(ARGUMENTS& arguments, const std::string& name) { return std::erase(arguments, name) > 0; }

// Takes the first occurrence with its value: from "--to Matte a.pdf", "a.pdf" remains. An option
// that is missing and one with an empty value both return an empty text.
std::string takeOption(ARGUMENTS& arguments, const std::string& name)
{
    const auto option = std::ranges::find(arguments, name);
    if (option == arguments.end()) return {};
    if (option + 1 == arguments.end()) throw USAGEERROR(name + " needs a value");
    std::string value = option[1];
    arguments.erase(option, option + 2);
    return value;
}

bool readsAs(const std::string& text, const std::string& typed, bool in_any_case)
{
    // Only spaces at the ends are ignored; those within the text count.
    const auto visible = [](const std::string& s) { return QString::fromStdString(s).trimmed(); };
    return visible(text).compare(visible(typed), in_any_case ? Qt::CaseInsensitive : Qt::CaseSensitive) == 0;
}

std::string readPassword(const char* prompt)
{
    // Fails when stdin is a pipe or a file. The password is then read without a prompt, and no
    // terminal mode is touched. Otherwise this keeps the mode that has to be restored after
    // reading.
    termios shown{};
    const bool terminal = ::tcgetattr(STDIN_FILENO, &shown) == 0;
    if (terminal) {
        std::fputs(prompt, stderr);
        termios hidden = shown;
        hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        ::tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    }
    std::string password;
    std::getline(std::cin, password);
    if (terminal) {
        ::tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
        // With the echo off, the user's Enter didn't move the cursor to a new line.
        std::fputc('\n', stderr);
    }
    return password;
}

std::string classWord(unsigned storage_class)
{
    constexpr struct {
        unsigned storage_class;
        const char* word;
    } short_words[] = {
        {TYPE_PRINTER, "printer"},  {TYPE_DESTINATION, "destination"}, {TYPE_PAGESETUPPOOL, "pool"},
        {TYPE_JOBTICKET, "ticket"}, {TYPE_SYSTEMSETTINGS, "system"},   {TYPE_PRODUCTINFO, "cluster"},
    };
    for (const auto& row : short_words)
        if (row.storage_class == storage_class) return row.word;
    // Other classes get their readable name as one word to type: "Two Words" would become
    // "two-words".
    std::string word = storageclassHumanReadableName(storage_class);
    for (char& c : word) c = c == ' ' ? '-' : static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return word;
}

unsigned classNamed(const std::string& text)
{
    // Leaves only letters and digits, in capitals, so that "page-setup", "Page Setup" and
    // "PAGESETUP" are the same.
    const auto plain = [](std::string name) {
        std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
        std::transform(name.begin(), name.end(), name.begin(),
                       [](unsigned char c) { return static_cast<char>(std::toupper(c)); });
        return name;
    };
    const std::string wanted = plain(text);
    if (const unsigned named = storageclassNamed(wanted)) return named;
    for (unsigned type = 1; type <= TYPE_CONNECTEDCLIENT; ++type) {
        // Numbers without a readable name are no classes.
        if (!*storageclassHumanReadableName(type)) continue;
        // Each class answers to its short word, its readable name and its number. An "S" may be
        // missing or added on either side, so "printers" finds "printer".
        for (const std::string& name :
             {plain(classWord(type)), plain(storageclassHumanReadableName(type)), std::to_string(type)})
            if (wanted == name || wanted == name + 'S' || wanted + 'S' == name) return type;
    }
    throw USAGEERROR("There is no class of items named \"" + text + "\"; `bin/kxclient classes` lists them");
}

std::vector<DBASEFILEINFO> itemsOf(SERVERCONNECTION& server, unsigned storage_class)
{
    return server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, one<TYPE_DBREQUEST>({.storage_class = storage_class}));
}

DBASEFILEINFO storeNew(SERVERCONNECTION& server, const std::string& name, PACKETITEM item)
{
    // Has to be made before the item is moved into the packet below, as it takes the class from
    // it.
    const DBREQUEST request{.storage_class = item.type(), .name = name};
    return server.askFor<TYPE_DBASEFILEINFO>(KXLP_ADD_ITEM,
                                             {PACKETITEM::make<TYPE_DBREQUEST>(request), std::move(item)});
}

void checkNameIsFree(SERVERCONNECTION& server, unsigned storage_class, const std::string& name)
{
    if (name.empty()) throw USAGEERROR("An item needs a name");
    if (std::ranges::count(itemsOf(server, storage_class), name, &DBASEFILEINFO::name) > 0)
        throw SERVERERROR("There is another " + classWord(storage_class) + " named \"" + name + '"');
}

DBASEFILEINFO findItem(SERVERCONNECTION& server, unsigned storage_class, const std::string& name,
                       const std::string& where_else)
{
    std::vector<DBASEFILEINFO> items = itemsOf(server, storage_class);
    const std::string kind = classWord(storage_class), listing = "`bin/kxclient items " + kind + '`';
    // Without a name, the only item of the class is meant; with several, guessing could change the
    // wrong one.
    if (name.empty()) {
        if (items.size() == 1) return std::move(items[0]);
        if (items.empty()) throw SERVERERROR("There is no item of the class " + kind);
        throw USAGEERROR("Which one? " + listing + " lists them");
    }
    // Checked before searching, because the first of several would be picked silently. The number
    // still tells them apart.
    if (std::ranges::count(items, name, &DBASEFILEINFO::name) > 1)
        throw SERVERERROR("Several items are named \"" + name + "\"; " + listing + " tells their numbers");
    auto found = std::ranges::find(items, name, &DBASEFILEINFO::name);
    // Numbers are tried only after names: "12" finds an item named so before the item with the
    // number 12.
    if (found == items.end())
        found = std::ranges::find_if(items, [&](const DBASEFILEINFO& info) { return std::to_string(info.id) == name; });
    if (found != items.end()) return std::move(*found);
    std::string text = "There is no " + kind + " \"" + name + "\"";
    if (!where_else.empty()) text += "; " + where_else;
    else if (items.size() == 1) text += "; the only one is \"" + items[0].name + "\"";
    else if (!items.empty()) text += "; " + listing + " lists them";
    throw SERVERERROR(text);
}

// An item without an ownership gets the mask that a new OWNERSHIP has.
unsigned maskOf(const DBASEFILEINFO& info) { return info.ownership.value_or(OWNERSHIP()).mask; }

std::uint64_t versionOf(SERVERCONNECTION& server, int id)
{
    return server.askFor<TYPE_DBASEFILEINFO>(KXLP_GET_ITEM_INFO, one<TYPE_DBREQUEST>({.id = id})).version;
}

// `store` may run up to 100 times, so it must begin afresh from the server's present state each
// time.
void storeUnlessChanged(const std::function<std::uint64_t()>& version, const std::function<void(std::uint64_t)>& store)
{
    constexpr int most_tries = 100;
    for (int tries = 1;; ++tries) {
        // Read before `store` reads the content. The other way round, a change between the two
        // would go unnoticed and be overwritten.
        const std::uint64_t read = version();
        try {
            return store(read);
        } catch (const SERVERERROR& error) {
            // Tried again only if the version has moved meanwhile. If it is the same, the failure
            // has another cause, which a repetition wouldn't cure.
            if (error.code != KXLP_ERR_FAILED || tries == most_tries || version() == read) throw;
        }
    }
}

void changeStored(SERVERCONNECTION& server, int id, const std::function<PACKETITEM(PACKETITEM)>& change)
{
    const auto store = [&](std::uint64_t version) {
        // `change` gets the item as it is stored now and is called again in each try, so it must
        // not build on an earlier call.
        PACKETITEM item = change(server.ask(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.id = id})).at(0));
        server.ask(KXLP_PUT_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.id = id, .version = version}), std::move(item)});
    };
    storeUnlessChanged([&] { return versionOf(server, id); }, store);
}

std::string nameOfKey(SERVERCONNECTION& server, KXKEY_ELEMENT key)
{
    try {
        return key.isSet()
                   ? server.askFor<TYPE_DBASEFILEINFO>(KXLP_GET_ITEM_INFO, one<TYPE_DBREQUEST>({.key = key})).name
                   : "";
    } catch (const SERVERERROR& error) {
        // An error with a code means here that the key leads to no item any more. Others, without
        // one, must not pass for that.
        if (!error.code) throw;
        return gone_item;
    }
}

OUTPUTDRIVERINFO describeDriver(SERVERCONNECTION& server, const std::string& file_name)
{
    return server.askFor<TYPE_OUTPUTDRIVERINFO>(
        KXLP_GET_PLUGIN_INFO, one<TYPE_PLUGINREQUEST>({.kind = TYPE_OUTPUTDRIVERINFO, .plugin_file_name = file_name}));
}

std::string plain(std::string text) { return KXPlainText(std::move(text)); }

std::string shellWord(const std::string& text) { return KXShellWord(plain(text)); }

std::string wholePathOf(const std::string& path)
{
    const std::filesystem::path& root = KXGetVariables()->root;
    // An absolute path replaces the root when joined with "/". Without a known root, the text only
    // says that the path is the server's.
    return root.empty() ? path + " of the server" : (root / path).string();
}

void printField(const char* what, const std::string& value)
{
    if (!value.empty()) std::printf("%-12s %s\n", what, plain(value).c_str());
}

void printJson(const QJsonValue& json, bool compact)
{
    // A document holds an array or an object; a value that is neither comes out as an empty
    // object.
    const QJsonDocument document = json.isArray() ? QJsonDocument(json.toArray()) : QJsonDocument(json.toObject());
    std::fputs(document.toJson(compact ? QJsonDocument::Compact : QJsonDocument::Indented).constData(), stdout);
    // The indented form already ends with a newline, the compact one doesn't.
    if (compact) std::fputc('\n', stdout);
}

void flushOutput()
{
    // Output is buffered, so a full disk may show only now. ferror() also finds a write that
    // failed earlier, after which the flush itself can succeed.
    if (std::fflush(stdout) != 0 || std::ferror(stdout))
        throw SERVERERROR(std::string("Can't write the output: ") + std::strerror(errno));
}
