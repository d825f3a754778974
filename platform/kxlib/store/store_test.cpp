/*
 * Tests the item store through its public calls: finding and changing items, several processes and
 * threads at once, kills, full disks, damage, old versions, copies, profiles, snapshots and the
 * merging of set-ups. Each test gets a fresh directory with a few default items and opens the
 * store itself, often more than once to see what a restart finds. Some tests go round the store,
 * by SQL on a connection of their own or by overwriting bytes of the file. Where a test forks, it
 * does so before it opens the store, so that no SQLite connection is carried into the child.
 */
#include "kxlib/store/store.h"

#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "kxlib/items/user.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/sqlite.h"
#include "kxlib/store/sync.h"
#include "kxlib/usergui/usergui.h"
#include "tests/support/killed_writers.h"

#include <atomic>
#include <cerrno>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

// Shared by the replaced fdatasync and the tests; atomic because more than one thread may write to
// the store.
static std::atomic<int> waits_for_disk = 0;
static std::atomic<bool> disk_fails = false;
// The program's own definition is found before the C library's, so the store's waits for the disk
// come through here. RTLD_NEXT finds the real function behind it. errno is set beforehand and
// matters just when -1 is returned.
extern "C" int fdatasync(int file)
{
    static const auto real = reinterpret_cast<decltype(&fdatasync)>(::dlsym(RTLD_NEXT, "fdatasync"));
    ++waits_for_disk;
    errno = EIO;
    return disk_fails ? -1 : real(file);
}

namespace {

class Store : public testing::Test {  // in an installation directory of its own
protected:
    void SetUp() override
    {
        // A run that was killed may have left a directory under the same process number.
        fs::remove_all(root_);
        fs::create_directories(root_ / "lib/defaults");
        fs::create_directories(root_ / "etc");
        fs::current_path(root_);
        backupfs_setEnabled(true);
        // The page set-up names its printer before the printer itself is listed, so filling the
        // store has to resolve the name regardless of the order.
        write("lib/defaults/items.json", R"([
            {"class": "PAGESETUP", "name": "Poster", "item": {"printer_key": "Heron", "copies": 2}},
            {"class": "PRINTER", "name": "Heron", "item": {"driver_file_name": "drv-heron.so"}},
            {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro"}}])");
    }
    void TearDown() override
    {
        // The store is closed before its files go. The unmount has a relative path and so must
        // come before the change of directory; a mounted "small" couldn't be removed. In tests
        // that mount nothing it just fails.
        KXCloseDB();
        ::umount("small");
        fs::current_path("/");
        fs::remove_all(root_);
    }
    static void write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
    static int open(KXDBMODE mode = KXDB_OWNER, KXDBCALLBACKS callbacks = {})
    {
        return KXInitDB("lib/defaultkx", mode, std::move(callbacks));
    }

    // The version is the content by which the tests tell one state of an item from another;
    // stored() reads it back.
    static int newItem(int version) { return KXPutNewDBFile<TYPE_USERGUI>("Options", {.version = version})->id; }
    static int stored(int id)  // its version, -1: no item
    {
        const auto item = KXPeekDBFile<TYPE_USERGUI>(id);
        return item ? item->version : -1;
    }
    static void sql(const std::string& text)
    {
        // A connection of its own changes the tables without the store's knowledge, as a fault or
        // another program would.
        SQLCONNECTION connection;
        connection.open("lib/defaultkx.dbd/items.sqlite");
        EXPECT_EQ(connection.run(text.c_str()), SQLITE_OK) << connection.error();
    }
    static void damage()
    {
        // Opening for reading and writing keeps the content; writing alone would empty the file.
        // The bytes from 4096 up to 24096 are overwritten, and the SQLite header at the start
        // stays, so the file still looks like a database.
        std::fstream file("lib/defaultkx.dbd/items.sqlite", std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(4096);
        for (int i = 0; i < 20000; ++i) file.put('?');
    }
    static std::size_t setAside()
    {
        // Counts the files that repairs have put aside. The paths are relative, so the name of the
        // test directory can't add a match.
        std::size_t count = 0;
        for (const auto& entry : fs::directory_iterator("lib/defaultkx.dbd"))
            count += entry.path().string().find("damaged") != std::string::npos;
        return count;
    }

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

    // The second open meets a store that exists. The product information is taken from the new
    // defaults, while the deleted page set-up stays away.
    write("lib/defaults/items.json", R"([{"class": "OEMINFO", "name": "Product", "item": {"maker": "Orvane"}}])");
    ASSERT_EQ(open(), 0);
    EXPECT_EQ(KXGetOEMInfo()->maker, "Orvane") << "an update of the installation changes it";
    EXPECT_EQ(KXGetFirstDBFileId(TYPE_PAGESETUP), 0);
    // SQLite would by itself make a file that everybody can read.
    EXPECT_EQ(fs::status("lib/defaultkx.dbd/items.sqlite").permissions() & fs::perms::others_all, fs::perms::none);
}

TEST_F(Store, itemsAreFoundByIdKeyAndName)
{
    std::string heard;
    const auto hear = [&](const char* what) {
        return [&heard, what](int id, unsigned) {
            heard += what;
            // This would hang if the store called its listeners with a lock held.
            KXGetDBFINFO(id);  // a listener may use the store
        };
    };
    ASSERT_EQ(open(KXDB_OWNER, {.added = hear("a"), .changed = hear("c"), .removed = hear("r"), .renamed = hear("n")}),
              0);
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
    // The low half is right and the high half is 0; class 0 would accept any item, so just the
    // half key can make this fail.
    EXPECT_FALSE(KXDBFileExists({key.low, 0}, 0));
    EXPECT_EQ(KXPutDBFileUsingId<TYPE_COLOURADJUSTMENT>(info->id, {}), -1);

    EXPECT_EQ(KXDeleteDBFile(info->id), 0);
    EXPECT_EQ(KXDeleteDBFile(info->id), -1);
    EXPECT_EQ(KXPutDBFileUsingKey(key, {}), -1);
    EXPECT_FALSE(KXGetDBFileUsingKey(key));
    // The deleted item had the highest id, and its number still isn't given out again.
    EXPECT_GT(KXPutNewDBFile<TYPE_USERGUI>("Next", {})->id, info->id);
    // Added, changed by key, renamed, marked as J4, removed, and the next one added. The calls
    // that answered -1 are not heard.
    EXPECT_EQ(heard, "acnc"
                     "ra");
}

TEST_F(Store, aRenderSlaveCountsUses)
{
    ASSERT_EQ(open(), 0);
    const KXKEYTO<TYPE_USERGUI> key(KXKEY_ELEMENT{5, 6});
    // Asking for a reference to an item that isn't there must not create a count for it.
    EXPECT_FALSE(KXGetDBFileUsingKeyAddingReference(key));
    EXPECT_EQ(KXPutNewDBFileWithKey("a", {.version = 1}, key), 0);
    EXPECT_EQ(KXPutNewDBFileWithKey("a", {.version = 2}, key), 0);
    EXPECT_EQ(KXGetDBFileUsingKeyAddingReference(key)->version, 2);
    // Two puts and one reference make three uses, so the item must still be there before each of
    // the three deletes and be gone after the last.
    for (int uses = 3; uses > 0; --uses) {
        EXPECT_TRUE(KXDBFileExists(key, TYPE_USERGUI)) << uses;
        EXPECT_EQ(KXDeleteDBFileUsingKey(key, TYPE_USERGUI), 0);
    }
    EXPECT_FALSE(KXDBFileExists(key, TYPE_USERGUI));
}

TEST_F(Store, processesSeeEachOthersChanges)
{
    int ask[2], answer[2];
    ASSERT_EQ(::pipe(ask) + ::pipe(answer), 0);
    const pid_t child = ::fork();
    // The child closes its copy of the writing end; with that open, its read would never see the
    // end of the pipe. It leaves by _exit so that it doesn't run the rest of the tests or remove
    // the directory.
    if (child == 0) {
        ::close(ask[1]);
        if (open(KXDB_READER) != 0) ::_exit(1);
        // Reads an id, answers with the stored version, and ends when the parent closes its end.
        for (int id = 0; ::read(ask[0], &id, sizeof id) == sizeof id;) {
            const int version = stored(id);
            if (::write(answer[1], &version, sizeof version) < 0) ::_exit(1);
        }
        ::_exit(0);
    }
    ::close(ask[0]);
    // -2 stands for a broken pipe or a child that has gone, as -1 already means that there is no
    // item.
    const auto seen = [&](int id) {
        int version = -2;
        return ::write(ask[1], &id, sizeof id) == sizeof id &&
                       ::read(answer[0], &version, sizeof version) == sizeof version
                   ? version
                   : -2;
    };
    ASSERT_EQ(open(), 0);  // one of the two makes the store
    const int id = newItem(1);
    EXPECT_EQ(seen(id), 1);
    KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = 2});
    EXPECT_EQ(seen(id), 2);
    KXDeleteDBFile(id);
    EXPECT_EQ(seen(id), -1);

    // A repair puts another file in the store's place.
    const int last = newItem(3);
    // Puts the last item into the copies, from which the open after the damage takes it back.
    KXDBFlushCache();
    KXCloseDB();
    damage();
    ASSERT_EQ(open(), 0);
    // The child still had the damaged file open. It sees version 4 only if it notices that another
    // file has taken its place.
    KXPutDBFileUsingId<TYPE_USERGUI>(last, {.version = 4});
    EXPECT_EQ(seen(last), 4);
    ::close(ask[1]);
    int status = 1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(Store, twoProcessesWriteAtOnce)
{
    constexpr int each = 300;
    // Stops at the first call that fails, so a write refused because the other process was busy
    // fails the test.
    const auto work = [] {
        bool good = open() == 0;
        for (int i = 0; good && i < each; ++i) {
            const auto added = KXPutNewDBFile<TYPE_USERGUI>("Options", {});
            good = added && KXPutDBFileUsingId<TYPE_USERGUI>(added->id, {.version = added->id}) == 0;
        }
        return good;
    };
    // Both processes run the same work from the start, including the race to create the store.
    const pid_t child = ::fork();
    if (child == 0) ::_exit(work() ? 0 : 1);
    EXPECT_TRUE(work());
    int status = 1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    const auto all = [] { return KXGetDBListNonPacket(TYPE_USERGUI); };
    std::this_thread::sleep_for(std::chrono::milliseconds(101));  // an owner looks for the changes of others that often
    EXPECT_EQ(all().size(), 2u * each);
    // Each item holds its own id as its version, so a content stored under the wrong id would
    // show.
    for (const DBASEFILEINFO& info : all()) EXPECT_EQ(stored(info.id), info.id);
    EXPECT_EQ(KXGetDBListNonPacket(TYPE_PAGESETUP).size(), 1u) << "one of them made the store";
}

TEST_F(Store, threadsNeverReadAnOlderItemAgain)
{
    std::atomic<int> changes = 0;
    // The listener reads the item that has just changed and counts it if it is found; the 500 puts
    // below must give exactly 500.
    ASSERT_EQ(open(KXDB_OWNER, {.changed = [&](int id, unsigned) { changes += KXPeekDBItem(id) != nullptr; }}), 0);
    const int id = newItem(0);
    std::atomic<bool> stop = false;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            for (int last = 0; !stop;) {
                // The writer counts upwards, so a smaller number than the last one seen means that
                // an old content came back, for example into the cache.
                const int now = stored(id);
                EXPECT_GE(now, last);
                last = now;
                // Adding and deleting other items keeps the class's list changing under the
                // readers. The watched item was made first, so its id must stay at the front.
                KXDeleteDBFile(newItem(1));
                EXPECT_EQ(KXGetDBListNonPacket(TYPE_USERGUI).front().id, id);
            }
        });
    for (int version = 1; version <= 500; ++version) KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = version});
    // The flag must be set first: clearing the vector joins the threads, which would otherwise run
    // on.
    stop = true;
    readers.clear();
    EXPECT_EQ(stored(id), 500);
    EXPECT_EQ(changes, 500);
}

TEST_F(Store, anAnswerWaitsForTheDiskOnceForAllThatItsThreadHasChanged)
{
    ASSERT_EQ(open(), 0);
    // The count starts at 0 right before the call, so waits during the writes themselves don't
    // matter. The result is the number of waits that this one answer took.
    const auto waits = [](int result = 0) {
        waits_for_disk = 0;
        EXPECT_EQ(KXSyncOwnItems(), result);
        return waits_for_disk.load();
    };
    const int id = newItem(1);
    KXRenameDBFile(id, "Other options");
    // Adding and renaming are two changes, but one wait covers both.
    EXPECT_EQ(waits(), 1);
    std::jthread([&] { KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = 2}); }).join();
    EXPECT_EQ(waits(), 0) << "nobody is answered for the other thread's change";
    newItem(3);
    // The disk is tried once and its failure reaches the caller. The flag is taken back below
    // because it is shared with the tests that follow.
    disk_fails = true;
    EXPECT_EQ(waits(-1), 1);
    disk_fails = false;
}

TEST_F(Store, survivesAKillAtAnyMoment)
{
    KILLEDITEMWRITER writer;
    for (int kill = 0; kill < 50; ++kill) ASSERT_EQ(writer.run(), "") << "kill " << kill;
    // Shows that the writer got some work done between the kills; without stored items the checks
    // above would prove nothing.
    EXPECT_GT(writer.stored(), 30);
    EXPECT_EQ(setAside(), 0u) << "it opens without a repair";
}

TEST_F(Store, aFullDiskFailsTheCallAlone)
{
    fs::create_directory("small");
    // Mounting needs rights that an ordinary user lacks, so the test is skipped without them.
    if (::mount("none", "small", "tmpfs", 0, "size=1m") != 0)
        GTEST_SKIP() << "a small file system can't be mounted here";
    ASSERT_EQ(KXInitDB("small/kx", KXDB_OWNER, {}), 0);
    std::vector<int> ids;
    // Fills the file system until a put fails. One megabyte has room for at most 52 titles of
    // 20000 bytes, and the database's own needs lower that; the test asks for more than 5.
    while (const auto info = KXPutNewDBFile<TYPE_USERGUI>("Options", {.title = std::string(20000, 'x'), .version = 1}))
        ids.push_back(info->id);
    EXPECT_GT(ids.size(), 5u);
    // Replacing an item by a larger one must fail too, and the reopened store below must still
    // have version 1 of it.
    EXPECT_EQ(KXPutDBFileUsingId<TYPE_USERGUI>(ids[0], {.title = std::string(200000, 'x'), .version = 2}), -1);
    EXPECT_EQ(KXGetDBListNonPacket(TYPE_USERGUI).size(), ids.size());
    ASSERT_EQ(KXInitDB("small/kx", KXDB_OWNER, {}), 0);
    for (const int id : ids) EXPECT_EQ(stored(id), 1);
    // The remount enlarges the file system and keeps its files, so the same write can now succeed.
    ASSERT_EQ(::mount("none", "small", "tmpfs", MS_REMOUNT, "size=4m"), 0);
    EXPECT_EQ(KXPutDBFileUsingId<TYPE_USERGUI>(ids[0], {.title = std::string(200000, 'x'), .version = 2}), 0)
        << "with room it goes on";
}

TEST_F(Store, keepsOldVersions)
{
    std::string heard;
    ASSERT_EQ(open(KXDB_OWNER,
                   {.added = [&](int, unsigned) { heard += "a"; }, .changed = [&](int, unsigned) { heard += "c"; }}),
              0);
    const int id = newItem(1);
    const KXKEY_ELEMENT key = KXDBFindKeyFromId(id);
    KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = 2});
    KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = 2});  // nothing new
    const auto versions = backupfs_getDBItemVersions(key, TYPE_USERGUI);
    // Replacing 1 by 2 kept the 1; putting the same content again kept nothing more.
    ASSERT_EQ(versions.size(), 1u);
    // Without a version given, the content before the present one comes back.
    EXPECT_EQ(backupfs_restoreDBItemAll(key, TYPE_USERGUI), 0);
    EXPECT_EQ(stored(id), 1);
    KXSetJ4DBFile(id, true);
    KXDeleteDBFile(id);
    EXPECT_EQ(backupfs_restoreDBItemAll(key, TYPE_PRINTER), -1);
    // After a deletion the item returns with its old id, key, name and mark, not as a new item.
    EXPECT_EQ(backupfs_restoreDBItemAll(key, TYPE_USERGUI), 0);
    EXPECT_EQ(KXDBFindIdFromKey(key), id);
    EXPECT_EQ(KXGetDBFINFO(id)->name, "Options");
    EXPECT_TRUE(isJ4DBFile(id));
    EXPECT_EQ(backupfs_restoreDBItemAll(key, TYPE_USERGUI, versions[0].version), 0);
    // Added; changed by the two puts, the restore and the mark; added again by the restore after
    // the deletion; changed by the last restore. The second put is heard although it brought
    // nothing new and kept no version.
    EXPECT_EQ(heard, "acc"
                     "c"
                     "c"
                     "a"
                     "c");

    KXSetDBFileOwnership(id, {7, 8, 0700});
    EXPECT_EQ(backupfs_restoreDBItemAll(key, TYPE_USERGUI, versions[0].version), 0);
    EXPECT_EQ(KXGetDBFINFO(id)->ownership, (OWNERSHIP{7, 8, 0700})) << "an earlier content opens what was closed since";
    KXDeleteDBFile(id);
    EXPECT_EQ(backupfs_restoreDBItemAll(key, TYPE_USERGUI, versions[0].version), 0);
    EXPECT_EQ(KXGetDBFINFO(id)->ownership, (OWNERSHIP{7, 8, 0700})) << "also when it was removed";

    // Polling alone is no change.
    const auto input = KXPutNewDBFile<TYPE_INPUTFILTER>("Agency", {.address = "a"});
    // Just the time of the last poll differs from the stored filter.
    KXPutDBFileUsingId<TYPE_INPUTFILTER>(input->id, {.address = "a", .last_poll = 9});
    EXPECT_TRUE(backupfs_getDBItemVersions(input->key, TYPE_INPUTFILTER).empty());
}

TEST_F(Store, trimsOldVersions)
{
    ASSERT_EQ(open(), 0);
    // Four items with 105 old contents each. The ages given below decide what trimming leaves.
    const int kept = newItem(0), deleted = newItem(0), gone = newItem(0), recent = newItem(0);
    std::vector<KXKEY_ELEMENT> keys;
    for (const int id : {kept, deleted, gone, recent}) {
        keys.push_back(KXDBFindKeyFromId(id));
        for (int version = 1; version <= 105; ++version) KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = version});
    }
    KXDeleteDBFile(deleted);
    KXDeleteDBFile(gone);
    // Versions are times in microseconds, and 86400000000 of them make a day; 20 days take off
    // 1728000000000. Both tables are moved back together, so the present content keeps its place
    // after the old ones.
    const auto age = [](int id, int days) {
        const std::string by =
            " SET version = version - " + std::to_string(days) + " * 86400000000 WHERE id = " + std::to_string(id);
        sql("UPDATE versions" + by);
        sql("UPDATE items" + by);
    };
    age(kept, 20);
    age(deleted, 20);
    age(gone, 100);
    backupfs_trim();
    // In the order of the keys: an item in use keeps 100 versions after 20 days, a deleted one
    // just 1, one deleted 100 days ago none. Without age all 105 stay, even above 100.
    const std::size_t expected[] = {100, 1, 0, 105};
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(backupfs_getDBItemVersions(keys[static_cast<std::size_t>(i)], TYPE_USERGUI).size(), expected[i]) << i;
}

TEST_F(Store, aDamagedStoreIsReplacedAndKept)
{
    ASSERT_EQ(open(), 0);
    const int id = newItem(1);
    // The first flush makes both copies with version 1. The second, after the change, renews the
    // latest one, while the daily one keeps 1; the test tells them apart by that.
    KXDBFlushCache();
    KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = 2});
    KXDBFlushCache();
    // Closes the store first, so that nothing is written over the damage, and returns the version
    // that the repaired store has.
    const auto afterDamage = [&] {
        KXCloseDB();
        damage();
        EXPECT_EQ(open(), 0);
        return stored(id);
    };
    EXPECT_EQ(afterDamage(), 2);
    // No flush follows, so the account list can survive only if the store copied it by itself.
    const int users = KXPutNewDBFile<TYPE_USERACCOUNT>("Users", {{.name = "root"}})->id;
    afterDamage();
    EXPECT_TRUE(KXGetDBFINFO(users)) << "users are copied at once";
    backupfs_setEnabled(false);
    // A copy dated an hour ahead looks newer than the deletion below. The deletion must reach it
    // all the same, or the repair would bring the removed users back.
    fs::last_write_time("lib/backups/items-latest.sqlite", fs::file_time_type::clock::now() + std::chrono::hours(1));
    KXDeleteDBFile(users);
    afterDamage();
    EXPECT_FALSE(KXGetDBFINFO(users)) << "also in safe mode, and after the clock was set back";
    fs::remove("lib/backups/items-latest.sqlite");
    EXPECT_EQ(afterDamage(), 1) << "the daily copy";
    // With both copies gone, the repair has to start again from the default items, and the item is
    // lost.
    fs::remove("lib/backups/items.sqlite");
    EXPECT_EQ(afterDamage(), -1);
    EXPECT_NE(KXDBFindIdFromName(TYPE_PAGESETUP, "Poster"), 0) << "a new one";
    // One file for each of the five calls of afterDamage.
    EXPECT_EQ(setAside(), 5u);
    backupfs_fsck();
}

TEST_F(Store, aLostItemComesBackAsItWasLastSeen)
{
    ASSERT_EQ(open(), 0);
    const auto where = [](int id) { return " WHERE id = " + std::to_string(id) + ";"; };
    // Each item is harmed in a different way below and named after it. The flush puts these six
    // into the copies at version 1; `recent` comes later and isn't in them.
    const int only_copied = newItem(1), changed = newItem(1), garbled = newItem(1), displaced = newItem(1),
              deleted = newItem(1), quietly = newItem(1);
    KXDBFlushCache();
    const int recent = newItem(1);
    for (const int id : {changed, garbled, deleted}) KXPutDBFileUsingId<TYPE_USERGUI>(id, {.version = 2});
    KXSetDBFileOwnership(changed, {7, 8, 0700});
    KXDeleteDBFile(deleted);
    // While this is off, the deletion leaves no trace among the versions, yet the item must not be
    // reported as lost merely because the copy has it.
    backupfs_setEnabled(false);
    KXDeleteDBFile(quietly);
    backupfs_setEnabled(true);
    // Taken after both deletions, so it holds the other five items, by id; `displaced` is at index
    // 3.
    const std::vector<DBASEFILEINFO> items = KXGetDBListNonPacket(TYPE_USERGUI);
    // One record becomes unreadable. In the other row both key and record are changed, so the id
    // now belongs to a different item, with 1 in both halves of its key.
    sql("UPDATE items SET record = x'ff'" + where(garbled) +
        "UPDATE items SET key = 0x100000001, record = x'00000000'" + where(displaced));
    // Without its versions the first item exists in the copies alone. The deleted one keeps its
    // mark of deletion, but with a record that can't be read.
    sql("DELETE FROM versions" + where(only_copied) +
        "UPDATE versions SET record = x'ff' WHERE deleted AND id = " + std::to_string(deleted));
    for (const int id : {only_copied, changed, recent}) sql("DELETE FROM items" + where(id));
    // At 100 days trimming drops the versions of an item that was deleted on purpose. This one was
    // lost and must outlast it.
    sql("UPDATE versions SET version = version - 100 * 86400000000" + where(recent));
    ASSERT_EQ(open(), 0);
    KXRenameDBFile(garbled, "Renamed while damaged");
    backupfs_fsck();
    backupfs_trim();

    std::vector<int> lost;
    for (const DBASEFILEINFO& info : backupfs_getLostDBItems()) lost.push_back(info.id);
    std::ranges::sort(lost);
    // The deleted items don't count as lost. The garbled one still has its row, and the first one
    // is known to the copies alone; neither is listed, but both can be restored below.
    EXPECT_EQ(lost, (std::vector{changed, displaced, recent}));
    for (const DBASEFILEINFO& info : items) EXPECT_EQ(backupfs_restoreDBItemAll(info.key, TYPE_USERGUI), 0) << info.id;
    EXPECT_EQ(stored(only_copied), 1);
    EXPECT_EQ(stored(recent), 1);
    // The copies have version 1 of this item, so the 2 and the ownership come from what was kept
    // after them.
    EXPECT_EQ(stored(changed), 2);
    EXPECT_EQ(KXGetDBFINFO(changed)->ownership, (OWNERSHIP{7, 8, 0700}));
    EXPECT_EQ(stored(garbled), 2);
    EXPECT_EQ(stored(displaced), 0) << "the item that has its id now is left alone";
    // The old id is taken, so the item comes back under another one and is found by its key.
    EXPECT_EQ(stored(KXDBFindIdFromKey(items[3].key)), 1);
}

TEST_F(Store, aNewerStoreIsLeftAlone)
{
    const std::string header = "kxdb 2 0123456789abcdef something new\n";
    write("lib/defaultkx.dbh", header);
    // The open must fail before it makes or changes anything. After that, reads find nothing and
    // writes fail, as with no store open.
    EXPECT_EQ(open(), -1);
    EXPECT_FALSE(fs::exists("lib/defaultkx.dbd"));
    EXPECT_EQ(fs::file_size("lib/defaultkx.dbh"), header.size());
    EXPECT_EQ(KXGetFirstDBFileId(TYPE_OEMINFO), 0);
    EXPECT_FALSE(KXPutNewDBFile<TYPE_USERGUI>("Options", {}));
    EXPECT_FALSE(KXGetSystemSettings());
}

TEST_F(Store, profilesComeBack)
{
    ASSERT_EQ(open(), 0);
    fs::create_directories("lib/icc/printers");
    const std::string path = "lib/icc/printers/heron.icc";
    const auto profile = [](const std::string& text) {
        // Builds the least that passes for an ICC profile: a 128-byte header with "acsp" at offset
        // 36. 4 + 32 + 4 + 88 = 128, and the text follows. The length 4 is needed because the
        // first byte is 0 and would end the string.
        return std::string("\0\0\0\x80", 4).append(32, ' ').append("acsp").append(88, ' ') + text;
    };
    const auto content = [&] {
        std::ifstream file(path);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    write(path, profile("first"));
    backupfs_backupICCProfiles();
    write(path, profile("second"));
    backupfs_saveICCProfile(path, false);
    backupfs_saveICCProfile(path, true);
    // The directory goes too, so restoring has to make it again.
    fs::remove_all("lib/icc/printers");
    EXPECT_EQ(backupfs_restoreICCProfile(path), 0);
    EXPECT_EQ(content(), profile("second"));
    backupfs_backupICCProfiles();
    // One copy for each content: saving the second profile several times added no further file.
    EXPECT_EQ(std::distance(fs::directory_iterator("lib/backups/icc"), {}), 2);

    // Cuts the file within its 128-byte header. Such a file must not be copied, or the restore
    // would bring the damage back.
    fs::resize_file(path, 100);
    backupfs_backupICCProfiles();
    EXPECT_EQ(backupfs_restoreICCProfile(path), 0);
    EXPECT_EQ(content(), profile("second")) << "damage in place reaches no copy";
    write("secret", profile("secret"));
    // The path begins with lib/icc but leads out of it, so there must be nothing to restore for
    // it.
    backupfs_saveICCProfile("lib/icc/../../secret", false);
    EXPECT_EQ(backupfs_restoreICCProfile("lib/icc/../../secret"), -1);
}

TEST_F(Store, aBrokenOffRestoreIsTakenBack)
{
    const std::vector<std::string> items{"lib/icc", "lib/defaultkx.dbd", "lib/media", "etc/serverid"};
    ASSERT_EQ(open(), 0);
    fs::create_directories("lib/icc");
    write("lib/icc/old.icc", "old");
    ASSERT_EQ(createSnapshotBackup(items), 0);
    // The snapshot moves the items away and doesn't copy them; what is made at their places next
    // plays the part of the restore that broke off.
    EXPECT_FALSE(fs::exists("lib/icc") || fs::exists("lib/defaultkx.dbd"));
    fs::create_directories("lib/icc");
    write("lib/icc/new.icc", "new");
    write("etc/serverid", "new");
    ASSERT_EQ(restoreSnapshotBackup(items), 0);
    EXPECT_TRUE(fs::exists("lib/icc/old.icc") && fs::exists("lib/defaultkx.dbd/items.sqlite"));
    // Taking it back also removes what wasn't there before: the new profile and the server id,
    // which had no earlier file. lib/media existed at no time and must not cause a failure.
    EXPECT_FALSE(fs::exists("lib/icc/new.icc") || fs::exists("etc/serverid") || fs::exists("snapshot"));
    ASSERT_EQ(open(), 0);
    EXPECT_NE(KXGetFirstDBFileId(TYPE_PAGESETUP), 0);
}

TEST_F(Store, setupsMergeForAJob)
{
    ASSERT_EQ(open(), 0);
    MEDIASETUP media{.flags = MEDIA_MARGINS_CHANGED, .x_resolution = 720, .colourspace = CS_CMYK};
    const KXKEYTO<TYPE_MEDIASETUP> media_key = KXPutNewDBFile<TYPE_MEDIASETUP>("Film", media)->key;
    // The stored media set-up keeps 720. The changed one becomes the job's own copy below, so the
    // resolution tells which of the two was merged.
    media.x_resolution = 360;
    const JOBTICKET ticket{.version = 9, .rgb_profile = "camera.icc", .options2 = OPTION2_BLACK_POINT | OPTION2_TRIM};
    const PAGESETUP stored{.x_resolution = 100,
                           .rgb_profile = "sRGB.icc",
                           .options2 = OPTION2_LOGO | OPTION2_TRIM,
                           .media_key = media_key,
                           .version = 1.1};

    PAGESETUP copy = stored;
    // Neither the job nor the page set-up has a ticket, so nothing changes, but the step is still
    // marked as done.
    EXPECT_EQ(loadJobticketIntoPagesetupUsingKXJOB(copy, {}), 0);
    EXPECT_EQ(loadMediaIntoPagesetupUsingKXJOB(copy, {}), 0);
    EXPECT_EQ(copy.rgb_profile, "sRGB.icc");
    EXPECT_EQ(copy.x_resolution, 720) << "the page set-up's";
    EXPECT_EQ(copy.options3, unsigned(OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED));

    KXJOB job;
    job.media = media;
    job.jobticket = ticket;
    EXPECT_EQ(loadMediaIntoPagesetupUsingKXJOB(copy, job), 0);
    EXPECT_EQ(copy.x_resolution, 720) << "merged already";
    // A fresh copy has no marks for merged parts, so the job's own set-ups get their turn.
    copy = stored;
    EXPECT_EQ(loadJobticketIntoPagesetupUsingKXJOB(copy, job), 0);
    EXPECT_EQ(loadMediaIntoPagesetupUsingKXJOB(copy, job), 0);
    EXPECT_EQ(copy.x_resolution, 360) << "the job's own";
    EXPECT_EQ(copy.rgb_profile, "camera.icc");
    // The ticket's options replace those of the page set-up, so the logo bit is gone. The version
    // isn't among the merged fields and stays 1.1, not 9.
    EXPECT_EQ(copy.options2, unsigned(OPTION2_BLACK_POINT | OPTION2_TRIM));
    EXPECT_EQ(copy.version, 1.1);
    copy = stored;
    EXPECT_EQ(loadMediaIntoPagesetupUsingKey(copy, KXKEY_ELEMENT{1, 1}), -1);

    // What an upgrade moves into a ticket comes back with the merge.
    PAGESETUP upgraded = stored;
    const JOBTICKET made = createJobticketFromPagesetup(stored);
    unloadJobticketFromPagesetup(upgraded);
    EXPECT_EQ(upgraded.rgb_profile, "");
    upgraded.jobticket_key = KXPutNewDBFile<TYPE_JOBTICKET>("Ticket", made)->key;
    job.jobticket = JOBTICKET{.flags = JOBTICKET_DEFAULT | JOBTICKET_DRAXEL};  // brings only its template
    ASSERT_EQ(loadJobticketIntoPagesetupUsingKXJOB(upgraded, job), 0);
    // The key and the marks are the two things that are meant to differ; with them cleared, the
    // rest must equal the page set-up from before.
    upgraded.jobticket_key = {};
    upgraded.options3 = 0;
    EXPECT_TRUE(upgraded == stored);
    upgraded.jobticket_key = KXKEY_ELEMENT{1, 1};
    // The marks were cleared above, so the merge is really tried. A page set-up's key that names
    // nothing isn't a failure for a job that brings this ticket, unlike the unknown media key
    // above.
    EXPECT_EQ(loadJobticketIntoPagesetupUsingKXJOB(upgraded, job), 0) << "removed while the document was drawn";

    const KXKEY_ELEMENT poster = KXDBFindKeyFromId(KXGetFirstDBFileId(TYPE_PAGESETUP));
    const auto pool = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("Pool", {.members = {{.key = poster}}});
    // The 2 comes from the default page set-up "Poster", the pool's first member.
    EXPECT_EQ(KXGetCopiesForPagesetup(pool->key), 2u);
    EXPECT_FALSE(findPagesetupRef(pool->key));
}
