#include "programs/ovserver/inputs/folder_owners.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/usergui/usergui.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <iomanip>
#include <map>
#include <set>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

struct CLAIM {
    int item_id;
    std::string name;
    fs::path folder;
    std::shared_ptr<KXINPUT> input;  // null: it is a destination's
};

bool holds(const fs::path& folder, const fs::path& other)  // or is the same
{
    return std::mismatch(folder.begin(), folder.end(), other.begin(), other.end()).first == folder.end();
}

bool overlap(const fs::path& a, const fs::path& b) { return holds(a, b) || holds(b, a); }

std::vector<std::string> foldersOf(const DESTINATION& destination)
{
    return foldersIn(KXGetDBFileUsingKey<TYPE_USERGUI>(destination.settings_key).value_or(USERGUI()));
}

// Everybody may have a folder in these places, so they are nobody's own.
std::string commonPlaceIn(const fs::path& folder)
{
    for (const std::string& common : {KXGetVariables()->drop_dir, std::string("prints"), std::string("lib/logos")})
        if (holds(folder, resolvedPath(common))) return "all in " + common;
    return {};
}

constexpr const char* folder_list = "etc/hot-folders";
using FOLDERLIST = std::map<std::string, KXKEY_ELEMENT>;  // the items by the names of their folders

std::string folderNameOf(const KXINPUT& input) { return MakeValidFilename(input.name); }
fs::path pathOf(const std::string& folder_name) { return fs::path(KXGetVariables()->drop_dir) / folder_name; }

std::optional<FOLDERLIST> readFolderList()
{
    const std::optional<std::string> text = KXReadFile(folder_list);
    if (!text) return std::nullopt;
    FOLDERLIST list;
    std::istringstream lines(*text);
    KXKEY_ELEMENT key;
    for (std::string name; lines >> key.high >> key.low >> std::quoted(name);) list[name] = key;
    return list;
}

bool writeFolderList(FOLDERLIST list)
{
    std::error_code error;
    std::erase_if(list, [&](const auto& entry) {
        const bool is_there = entry.second == ASSETDROP_KEY || KXDBFindIdFromKey(entry.second) > 0;
        return !is_there && !fs::exists(pathOf(entry.first), error);
    });
    std::ostringstream lines;
    for (const auto& [name, key] : list) lines << key.high << ' ' << key.low << ' ' << std::quoted(name) << '\n';
    return KXReplaceFile(folder_list, lines.str()) == 0;
}

// Also a file that lies in the folder's place.
bool putFilesAside(const fs::path& folder)
{
    std::error_code error;
    const bool is_file = fs::is_regular_file(fs::symlink_status(folder, error));
    if (!is_file && (!fs::exists(folder, error) || fs::is_empty(folder, error))) return true;
    const std::size_t files = is_file ? 1 : countFilesIn(folder);
    fs::path aside = folder.string() + " (not printed)";
    for (int number = 2; fs::exists(aside, error); ++number)
        aside = folder.string() + " (not printed " + std::to_string(number) + ')';
    fs::rename(folder, aside, error);
    if (error)
        KXLOG(LOG_LEVEL_ERROR, "%s holds %zu files that aren't for this printer, and they can't be put aside: %s",
              folder.c_str(), files, error.message().c_str());
    else if (is_file)
        KXLOG(LOG_LEVEL_WARNING,
              "A file lay in the place of the hot folder %s. It is %s now. To print it, move it into the folder",
              folder.c_str(), aside.c_str());
    else if (files > 0)
        KXLOG(LOG_LEVEL_WARNING, "%zu files lay in %s before. They aren't printed, and are in %s now", files,
              folder.c_str(), aside.c_str());
    return !error;
}

// Nobody can write there. The sticky bit tells it from folders that others have closed.
constexpr mode_t closed = 01555;
bool isClosed(const fs::path& folder)
{
    struct stat status;
    return ::lstat(folder.c_str(), &status) == 0 && (status.st_mode & 01777) == closed;
}

// What was given up, perhaps while no inputs ran, as in safe mode, would take files that nobody prints. Without the
// folder, each copy would become a file of that name, in place of the one before. So an item keeps it closed.
void closeGivenUpFolders(const std::vector<std::shared_ptr<KXINPUT>>& inputs)
{
    std::set<fs::path> served;
    for (const auto& input : inputs)
        if (input->kind == INPUT_DROP_FOLDER) served.insert(input->place);
    for (const auto& [name, key] : readFolderList().value_or(FOLDERLIST())) {
        const fs::path folder = pathOf(name);
        if (served.contains(resolvedPath(folder))) continue;
        if (::rmdir(folder.c_str()) != 0 && errno != ENOENT) continue;  // it isn't empty
        std::string item;
        if (KXDBFindIdFromKey(key, 0, &item) > 0 && MakeValidFilename(item) == name) ::mkdir(folder.c_str(), closed);
    }
}

}  // namespace

std::string dropFolderPath(const KXINPUT& input)
{
    return input.drop_folder.empty() ? pathOf(folderNameOf(input)).string() : input.drop_folder;
}

// Whatever the options name as a whole path or one below the installation.
std::vector<std::string> foldersIn(const USERGUI& destination_options)
{
    std::vector<std::string> folders;
    for (const auto& gadget : destination_options.gadgets)
        if (gadget.kind == UG_TEXT && !gadget.text_value.empty()) folders.push_back(gadget.text_value);
    return folders;
}

void findFolderOwners(const std::vector<std::shared_ptr<KXINPUT>>& inputs)
{
    std::vector<CLAIM> claims, granted;
    for (const auto& input : inputs)
        if (input->kind == INPUT_DROP_FOLDER || input->kind == INPUT_SAMBA)
            claims.push_back({input->item_id, input->name, resolvedPath(dropFolderPath(*input)), input});
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_DESTINATION))
        if (const auto destination = KXPeekDBFile<TYPE_DESTINATION>(item.id))
            for (const std::string& folder : foldersOf(*destination))
                claims.push_back({item.id, item.name, resolvedPath(folder), {}});
    std::ranges::stable_sort(claims, {}, &CLAIM::item_id);

    for (const CLAIM& claim : claims) {
        std::string owner = commonPlaceIn(claim.folder);
        for (const CLAIM& older : granted)
            if (older.item_id != claim.item_id && overlap(claim.folder, older.folder)) owner = older.name;
        if (owner.empty()) granted.push_back(claim);
        if (!claim.input) continue;
        claim.input->folder_owner = owner;
        claim.input->place = claim.folder;
    }
}

bool overlaps(const KXINPUT& hot_folder, const std::string& folder)
{
    const fs::path path = resolvedPath(folder);
    return commonPlaceIn(path).empty() && overlap(resolvedPath(dropFolderPath(hot_folder)), path);
}

bool takesFilesOf(const KXINPUT& hot_folder, const DESTINATION& destination)
{
    return std::ranges::any_of(foldersOf(destination), [&](const std::string& folder) {
        return holds(hot_folder.place, resolvedPath(folder));
    });
}

void beginFolderList(const std::vector<std::shared_ptr<KXINPUT>>& inputs)
{
    std::error_code error;
    if (fs::exists(folder_list, error)) return closeGivenUpFolders(inputs);
    if (inputs.empty()) return;
    FOLDERLIST list;
    for (const auto& input : inputs)
        if (input->kind == INPUT_DROP_FOLDER && input->drop_folder.empty() && input->folder_owner.empty())
            list[folderNameOf(*input)] = input->key;
    writeFolderList(std::move(list));
}

// The list is written before the files move, so that a kill between the two leaves nothing behind.
bool takeOverFolder(const KXINPUT& input)
{
    std::optional<FOLDERLIST> known = readFolderList();
    const std::string name = folderNameOf(input);
    if (!known) {
        KXLOG(LOG_LEVEL_ERROR, "The files in %s stay there: only %s tells whose they are", pathOf(name).c_str(),
              folder_list);
        return false;
    }
    FOLDERLIST& list = *known;
    if (const auto listed = list.find(name); listed == list.end() || listed->second != input.key) {
        // As it is, at first: who can't write it mustn't move anything either.
        if (!writeFolderList(list) || (countFilesIn(pathOf(name)) > 0 && !putFilesAside(pathOf(name)))) return false;
        list[name] = input.key;
        if (!writeFolderList(list)) return false;
    }
    std::error_code error;
    if (fs::is_regular_file(fs::symlink_status(pathOf(name), error)) && !putFilesAside(pathOf(name))) return false;
    const auto hasMoved = [&](const auto& entry) {
        const fs::path former = pathOf(entry.first);
        if (entry.second != input.key || entry.first == name) return false;
        // A link leads to a share, which may be away, and to which files come later. What can't be read may hold some.
        const fs::file_status status = fs::symlink_status(former, error);
        if (countFilesIn(former) == 0 && fs::status_known(status) && !fs::is_symlink(status)) return true;
        // An empty subfolder or a desktop's hidden file would be in the way.
        if (countFilesIn(pathOf(name)) == 0) putFilesAside(pathOf(name));
        ::rmdir(pathOf(name).c_str());
        fs::rename(former, pathOf(name), error);
        if (error)
            KXLOG(LOG_LEVEL_ERROR, "The files in %s aren't printed, as they can't be moved to %s: %s", former.c_str(),
                  pathOf(name).c_str(), error.message().c_str());
        return !error;
    };
    if (std::erase_if(list, hasMoved) > 0 && !writeFolderList(list)) return false;
    if (isClosed(pathOf(name))) fs::permissions(pathOf(name), fs::perms::all, error);
    return true;
}

bool isPassedOver(const std::string& name, bool is_folder)
{
    return name.starts_with('.') || name.starts_with("~$") || (is_folder && name.find_first_of("#@$") == 0);
}

std::size_t countFilesIn(const std::string& hot_folder)
{
    std::size_t files = 0;
    std::error_code error;
    constexpr auto options = fs::directory_options::skip_permission_denied;  // else it would end at such a subfolder
    for (fs::recursive_directory_iterator entry(hot_folder, options, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code none;
        if (isPassedOver(entry->path().filename(), entry->is_directory(none))) entry.disable_recursion_pending();
        else files += entry->is_regular_file(error);
    }
    return files;
}
