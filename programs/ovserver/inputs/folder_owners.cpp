#include "programs/ovserver/inputs/folder_owners.h"

#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/usergui/usergui.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

namespace {

struct CLAIM {
    int item_id;
    std::string name;
    fs::path folder;
    std::shared_ptr<KXINPUT> input;  // null: it is a destination's
};

fs::path resolved(const std::string& path)
{
    std::error_code error;
    const fs::path real = fs::weakly_canonical(fs::absolute(path, error), error);
    return real.has_filename() ? real : real.parent_path();
}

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
        if (holds(folder, resolved(common))) return "all in " + common;
    return {};
}

}  // namespace

std::string dropFolderPath(const KXINPUT& input)
{
    return input.drop_folder.empty() ? KXGetVariables()->drop_dir + '/' + MakeValidFilename(input.name)
                                     : input.drop_folder;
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
            claims.push_back({input->item_id, input->name, resolved(dropFolderPath(*input)), input});
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_DESTINATION))
        if (const auto destination = KXPeekDBFile<TYPE_DESTINATION>(item.id))
            for (const std::string& folder : foldersOf(*destination))
                claims.push_back({item.id, item.name, resolved(folder), {}});
    std::ranges::stable_sort(claims, {}, &CLAIM::item_id);

    for (const CLAIM& claim : claims) {
        std::string owner = commonPlaceIn(claim.folder);
        for (const CLAIM& older : granted)
            if (older.item_id != claim.item_id && overlap(claim.folder, older.folder)) owner = older.name;
        if (owner.empty()) granted.push_back(claim);
        if (claim.input) claim.input->folder_owner = owner;
    }
}

bool overlaps(const KXINPUT& hot_folder, const std::string& folder)
{
    const fs::path path = resolved(folder);
    return commonPlaceIn(path).empty() && overlap(resolved(dropFolderPath(hot_folder)), path);
}

bool takesFilesOf(const KXINPUT& hot_folder, const DESTINATION& destination)
{
    const fs::path own = resolved(dropFolderPath(hot_folder));
    return std::ranges::any_of(foldersOf(destination),
                               [&](const std::string& folder) { return holds(own, resolved(folder)); });
}
