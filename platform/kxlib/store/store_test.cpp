#include "kxlib/store/store.h"

#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/usergui/usergui.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

class Store : public testing::Test {                   // in an installation directory of its own
protected:
    void SetUp() override
    {
        fs::remove_all(root_);
        fs::create_directories(root_ / "lib/defaults");
        fs::create_directories(root_ / "etc");
        fs::current_path(root_);
        write("lib/defaults/items.json", R"([
            {"class": "PAGESETUP", "name": "Poster", "item": {"printer_key": "Heron", "copies": 2}},
            {"class": "PRINTER", "name": "Heron", "item": {"driver_file_name": "drv-heron.so"}},
            {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro"}}])");
    }
    void TearDown() override
    {
        KXCloseDB();
        fs::current_path("/");
        fs::remove_all(root_);
    }
    static void write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
    static int open(KXDBMODE mode = KXDB_OWNER, KXDBCALLBACKS callbacks = {}) { return KXInitDB("lib/defaultkx", mode, std::move(callbacks)); }

    const fs::path root_ = fs::temp_directory_path() / ("store_test_" + std::to_string(::getpid()));
};

}  // namespace

TEST_F(Store, fillsANewStoreAndKeepsItsItems)
{
    ASSERT_EQ(open(), 0);
    const int id = KXDBFindIdFromName(TYPE_PAGESETUP, "Poster");
    const auto ref = findPagesetupRef(KXDBFindKeyFromId(id));
    ASSERT_TRUE(ref);
    EXPECT_EQ(ref->driver_file_name, "drv-heron.so");
    EXPECT_EQ(ref->printer_id, KXGetFirstDBFileId(TYPE_PRINTER));
    KXDeleteDBFile(id);

    write("lib/defaults/items.json", R"([{"class": "OEMINFO", "name": "Product", "item": {"maker": "Orvane"}}])");
    ASSERT_EQ(open(), 0);
    EXPECT_EQ(KXGetOEMInfo()->maker, "Orvane") << "an update of the installation changes it";
    EXPECT_EQ(KXGetFirstDBFileId(TYPE_PAGESETUP), 0);
    EXPECT_EQ(fs::status("lib/defaultkx.dbd/items.sqlite").permissions() & fs::perms::others_all, fs::perms::none);
}

TEST_F(Store, itemsAreFoundByIdKeyAndName)
{
    std::string heard;
    const auto hear = [&](const char* what) {
        return [&heard, what](int id, unsigned) {
            heard += what;
            KXGetDBFINFO(id);                          // a listener may use the store
        };
    };
    ASSERT_EQ(open(KXDB_OWNER, {.added = hear("a"), .changed = hear("c"), .removed = hear("r"), .renamed = hear("n")}), 0);
    const auto info = KXPutNewDBFile<TYPE_USERGUI>("Options", {.title = "first"}, {.uid = 7, .gid = 8, .mask = 0600});
    ASSERT_TRUE(info);
    const KXKEYTO<TYPE_USERGUI> key = info->key;
    EXPECT_EQ(KXGetDBFileUsingKey(key)->title, "first");
    EXPECT_EQ(KXPutDBFileUsingKey(key, {.title = "second"}), 0);
    EXPECT_EQ(KXPeekDBFile<TYPE_USERGUI>(info->id)->title, "second");
    EXPECT_EQ(KXRenameDBFile(info->id, "More"), 0);
    EXPECT_EQ(KXSetJ4DBFile(info->id, true), 0);
    EXPECT_TRUE(isJ4DBFile(info->id));
    EXPECT_EQ(KXGetDBListNonPacket(TYPE_USERGUI).at(0), *KXGetDBFINFO(info->id));
    EXPECT_EQ(KXGetDBFINFO(info->id)->ownership, (OWNERSHIP{7, 8, 0600}));
    EXPECT_EQ(KXDBFindIdFromName(TYPE_USERGUI, "More"), info->id);

    // Nothing is found under another class or half a key, and nothing is written there.
    EXPECT_FALSE(KXGetDBFileUsingId<TYPE_PRINTER>(info->id));
    EXPECT_FALSE(KXGetDBFileUsingKey(KXKEYTO<TYPE_PRINTER>(key)));
    EXPECT_FALSE(KXDBFileExists({key.low, 0}, 0));
    EXPECT_EQ(KXPutDBFileUsingId<TYPE_COLOURADJUSTMENT>(info->id, {}), -1);

    EXPECT_EQ(KXDeleteDBFile(info->id), 0);
    EXPECT_EQ(KXDeleteDBFile(info->id), -1);
    EXPECT_EQ(KXPutDBFileUsingKey(key, {}), -1);
    EXPECT_FALSE(KXGetDBFileUsingKey(key));
    EXPECT_GT(KXPutNewDBFile<TYPE_USERGUI>("Next", {})->id, info->id);
    EXPECT_EQ(heard, "acnc" "ra");
}
