/*
 * Runs the hot folder rules on real directories and stored items: counting files, moving a renamed
 * item's folder, closing or removing what no input serves, and settling overlaps by age. The tests
 * build the KXINPUT records by hand. The first beginFolderList finds no list on disk and writes
 * one; later calls read it and tidy up. That tidying compares paths with KXINPUT::place, so
 * findFolderOwners has to run before it wherever an input is still served.
 */
#include "programs/ovserver/inputs/folder_owners.h"

#include "tests/support/render_fixture.h"

#include <fstream>
#include <set>
#include <unistd.h>

class FolderOwners : public Installation {};

TEST_F(FolderOwners, seeFilesBesideFoldersThatAreClosedToThem)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root can close a folder to others and look as one of them";
    // The order of entries in a directory isn't defined. With 20 of each, a walk that ended at the
    // first closed folder would almost surely miss a file, while with one of each it might pass by
    // luck.
    constexpr std::size_t files = 20;
    for (std::size_t i = 0; i < files; ++i) {
        const std::filesystem::path closed = "drop/A/closed" + std::to_string(i);
        std::filesystem::create_directories(closed);
        std::filesystem::permissions(closed, std::filesystem::perms::owner_all);
        std::ofstream("drop/A/poster" + std::to_string(i)) << "poster";
    }
    std::filesystem::permissions(root, std::filesystem::perms::all);
    ASSERT_EQ(::seteuid(61234), 0);
    const std::size_t found = countFilesIn("drop/A");
    ASSERT_EQ(::seteuid(0), 0);
    EXPECT_EQ(found, files);
}

TEST_F(FolderOwners, keepTheLinkToAShareThatIsAway)
{
    std::filesystem::create_directories("drop");
    std::filesystem::create_directory_symlink(root / "away", "drop/Posters");
    // The item must be in the store: the link leads nowhere, so writeFolderList would drop the
    // entry if its item were unknown too, and takeOverFolder would find no former folder to move.
    const KXKEY_ELEMENT item = KXPutNewDBFile<TYPE_DESTINATION>("any item", {})->key;
    const auto input = std::make_shared<KXINPUT>(KXINPUT{.name = "Posters", .kind = INPUT_DROP_FOLDER, .key = item});
    beginFolderList({input});
    input->name = "Banners";
    EXPECT_TRUE(takeOverFolder(*input));
    EXPECT_TRUE(std::filesystem::is_symlink("drop/Banners"));
}

TEST_F(FolderOwners, leaveNoEmptyFolderThatNobodyServes)
{
    std::vector<std::shared_ptr<KXINPUT>> inputs;
    for (const char* name : {"Served", "Given up", "Given up with a file"}) {
        std::filesystem::create_directories(std::string("drop/") + name);
        inputs.push_back(std::make_shared<KXINPUT>(KXINPUT{.name = name, .kind = INPUT_DROP_FOLDER, .key = {1, 1}}));
    }
    // This one never gets into the list, so it has to stay although it is empty.
    std::filesystem::create_directories("drop/Of a user");
    std::ofstream("drop/Given up with a file/poster") << "poster";
    beginFolderList(inputs);
    const auto left = [&](std::size_t served) {  // the others were switched off in safe mode, in which no inputs run
        inputs.resize(served);
        // Sets the place of each input that is left. Without it closeGivenUpFolders wouldn't
        // recognise the folder of Served, and would remove it as it is empty.
        findFolderOwners(inputs);
        beginFolderList(inputs);
        std::set<std::string> folders;
        for (const auto& folder : std::filesystem::directory_iterator("drop")) folders.insert(folder.path().filename());
        return folders;
    };
    EXPECT_EQ(left(1), (std::set<std::string>{"Served", "Given up with a file", "Of a user"}));
    EXPECT_EQ(left(0), (std::set<std::string>{"Given up with a file", "Of a user"}));
}

TEST_F(FolderOwners, keepTheFolderClosedWhileNobodyServesIt)
{
    namespace fs = std::filesystem;
    const KXKEY_ELEMENT item = KXPutNewDBFile<TYPE_DESTINATION>("Wide", {})->key;
    const auto input = std::make_shared<KXINPUT>(KXINPUT{.name = "Wide", .kind = INPUT_DROP_FOLDER, .key = item});
    const auto mode = [] { return static_cast<unsigned>(fs::status("drop/Wide").permissions()) & 0777; };
    fs::create_directories("drop/Wide");
    beginFolderList({input});
    // No input serves the empty folder now, so it is removed and made again with mode 01555, as
    // the stored item still has its name. The lambda above masks the sticky bit away, hence 0555.
    beginFolderList({});
    EXPECT_EQ(mode(), 0555u) << "a copy would become a file of that name, in place of the one before";
    // Root can write there despite the mode. The list already names this item for the folder, so
    // takeOverFolder just opens it and puts nothing aside.
    std::ofstream("drop/Wide/by root") << "poster";
    EXPECT_TRUE(takeOverFolder(*input));
    EXPECT_EQ(mode(), 0777u);
    EXPECT_TRUE(fs::exists("drop/Wide/by root"));

    fs::remove_all("drop/Wide");
    std::ofstream("drop/Wide") << "poster";  // as earlier versions let it come
    beginFolderList({});
    EXPECT_TRUE(takeOverFolder(*input));
    EXPECT_FALSE(fs::exists("drop/Wide"));
    EXPECT_EQ(fs::file_size("drop/Wide (not printed)"), 6u);

    // A missing folder is treated like an empty one: the first call makes it again, closed, and
    // the second, with the item gone, removes it for good.
    beginFolderList({});
    KXDeleteDBFile(KXDBFindIdFromKey(item));
    beginFolderList({});
    EXPECT_FALSE(fs::exists("drop/Wide"));
}

TEST_F(FolderOwners, areTheOlderItems)
{
    std::filesystem::create_directories("drop");
    for (const char* link : {"drop/left", "drop/right"})
        std::filesystem::create_directory_symlink(root / "share that comes later", link);
    struct ITEM {  // a hot folder, or a destination's
        std::string name, folder;
        bool destination = false;
    };
    // The loop writes refused as "input for owner;" and looping as the destinations whose files a
    // remaining hot folder would take. In the fourth case B wants drop/x, which holds A's older
    // drop/x/y, and is refused; a refused claim blocks nobody, so C still gets drop/x/z. In the
    // fifth, drop/xy isn't below drop/x, as paths are compared by whole components.
    const struct {
        std::vector<ITEM> items;  // the oldest first
        std::string refused, looping;
    } cases[] = {
        {{{"A", ""}, {"A", ""}, {"B", ""}}, "A for A;", ""},
        {{{"A", "drop/B"}, {"B", ""}}, "B for A;", ""},
        {{{"A", "drop/left"}, {"B", "drop/right/x"}}, "B for A;", ""},
        {{{"A", "drop/x/y"}, {"B", "drop/x"}, {"C", "drop/x/z"}}, "B for A;", ""},
        {{{"A", "drop/x"}, {"B", "drop/x/y"}, {"C", "drop/xy"}}, "B for A;", ""},
        {{{"A", "drop"}, {"B", "prints/"}, {"C", "/"}, {"D", ""}},
         "A for all in drop;B for all in prints;C for all in drop;",
         ""},
        {{{"/", "/", true}, {"drop", "drop", true}, {"A", ""}, {"B", "prints/B"}, {"prints", "prints", true}}, "", ""},
        {{{"A", ""}, {"into A", "drop/A", true}, {"below A", "drop/A/x", true}}, "", "into A;below A;"},
        {{{"folder", "drop/A", true}, {"A", ""}, {"B", "drop/A/x"}}, "A for folder;B for folder;", ""},
    };
    for (const auto& c : cases) {
        std::vector<std::shared_ptr<KXINPUT>> inputs;
        std::vector<DBASEFILEINFO> stored;
        std::string refused, looping, what;
        for (const ITEM& item : c.items) {
            what += item.name + ' ' + item.folder + ", ";
            const USERGUI folder{.gadgets = {{.kind = UG_TEXT, .id = 1, .text_value = item.folder}}};
            // A hot folder's item is stored as a destination too, just to get an id in order of
            // age. Without options it claims no folder.
            stored.push_back(*KXPutNewDBFile<TYPE_DESTINATION>(
                item.name, {.settings_key = item.destination ? KXPutNewDBFile<TYPE_USERGUI>("options", folder)->key
                                                             : KXKEYTO<TYPE_USERGUI>()}));
            if (!item.destination)
                inputs.push_back(std::make_shared<KXINPUT>(KXINPUT{.name = item.name,
                                                                   .kind = INPUT_DROP_FOLDER,
                                                                   .item_id = stored.back().id,
                                                                   .drop_folder = item.folder}));
        }
        findFolderOwners(inputs);
        for (const auto& input : inputs)
            if (!input->folder_owner.empty()) refused += input->name + " for " + input->folder_owner + ';';
        // A refused input has a place as well. In the last case A would otherwise be found to take
        // the files of the very destination that it was refused for.
        std::erase_if(inputs, [](const auto& input) { return !input->folder_owner.empty(); });
        for (const DBASEFILEINFO& item : stored)
            for (const auto& input : inputs)
                if (takesFilesOf(*input, *KXPeekDBFile<TYPE_DESTINATION>(item.id))) looping += item.name + ';';
        EXPECT_EQ(refused, c.refused) << what;
        EXPECT_EQ(looping, c.looping) << what;
        // findFolderOwners reads the stored destinations, so one left over from this case would be
        // older than the next case's items and win its folders.
        for (const DBASEFILEINFO& item : stored) KXDeleteDBFile(item.id);
    }
}
