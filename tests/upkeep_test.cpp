// What a start of the server repairs and upgrades, and what clients can ask of that.
#include "tests/support/installation.h"

#include "kxlib/store/sqlite.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr const char* store_file = "lib/defaultkx.dbd/items.sqlite";

// A statement that fails is reported but doesn't end the test.
void sql(const INSTALLATION& server, const std::string& text)
{
    SQLCONNECTION store;
    store.open(server.root / store_file);
    EXPECT_EQ(store.run(text.c_str()), SQLITE_OK) << store.error();
}

// The server lets no client store a missing profile, so the name is changed behind its back to one that is as long. It
// notices that within 100 ms.
void renameProfile(const INSTALLATION& server, const std::string& item, const std::string& from, const std::string& to)
{
    ASSERT_EQ(from.size(), to.size());
    // An SQL expression for the 1-based byte position of the old name; the cast makes instr count
    // bytes and not characters. For a name of 17 bytes at position 40, the update keeps bytes 1 to
    // 39, puts in the new name and goes on from byte 57. The equal length leaves everything behind
    // it where it was.
    const std::string place = "instr(record, CAST('" + from + "' AS BLOB))", end = std::to_string(from.size());
    sql(server, "UPDATE items SET version = version + 1, record = CAST(substr(record, 1, " + place + " - 1) || '" + to +
                    "' || substr(record, " + place + " + " + end + ") AS BLOB) WHERE name = '" + item + "'");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
}

// All that users rely on: each item with its id, name, owner and content, and the profiles.
std::string stock(const INSTALLATION& server)
{
    SQLCONNECTION store;
    store.open(server.root / store_file);
    // The version column is left out, so an item that was put back under a higher version still
    // counts as the same. hex() makes the binary record comparable as text, and the fixed order
    // makes two results comparable at all.
    SQLSTATEMENT items = store.prepare(
        "SELECT printf('%d %d %d %s %d %d %d %s', id, class, key, name, uid, gid, mask, hex(record)) FROM items ORDER BY id");
    std::string text;
    while (items.row()) text += items.text(0) + '\n';
    for (const char* const profile : {"printers/printer.icc", "match/cmyk.icc", "monitors/sRGB.icc"})
        text += std::to_string(std::hash<std::string>()(contentOf(server.root / "lib/icc" / profile))) + '\n';
    return text;
}

void overwrite(const fs::path& path, std::streamoff at, std::size_t bytes)
{
    // Opening for reading as well as writing keeps the rest of the file and its length; for
    // writing alone it would be emptied.
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(at) << std::string(bytes, '?');
}

// Starts the server and gives what it logged on the way.
std::string start(INSTALLATION& server, const std::vector<std::string>& arguments = {"etc/kx.conf"})
{
    // Only what is logged from here on is returned, so a message of an earlier start can't satisfy
    // a test of this one.
    const std::size_t before = server.log().size();
    const std::vector<std::string> lines = server.start(arguments);
    EXPECT_EQ(lines.empty() ? "" : lines.back(), "<progress = -1>");
    return server.log().substr(before);
}

// Gives the quoted path with a space before it, ready to be appended to a client command. All
// calls write the same file, so a command has to run before the next call.
std::string json(const INSTALLATION& server, const std::string& text)
{
    std::ofstream(server.root / "item.json") << text;
    return " '" + (server.root / "item.json").string() + "'";
}

}  // namespace

// Each case damages the files of a stopped server, starts it, and demands the log message, a store
// without broken items and the very stock of before. As every case ends with that stock, the next
// one can begin from it.
TEST(Upkeep, aDamagedStoreIsRepairedAtTheStart)
{
    INSTALLATION server;
    EXPECT_THAT(start(server), Not(HasSubstr("restore")));
    ASSERT_EQ(server.end(SIGTERM), 0);  // the daily copy is made
    // Read only after the server has ended, so that its own writing at the start and the end is
    // included.
    const std::string whole = stock(server);
    const fs::path store = server.root / store_file, icc = server.root / "lib/icc";

    // These cases leave no usable items table, so a single message is expected for all of them,
    // unlike for the loss of single items.
    const char* const replaced = "The item store was restored from its copy";
    const struct {
        const char* what;
        std::function<void()> damage;
        const char* logged;
    } cases[] = {
        {"a lost printer, its destination and that one's settings",
         [&] { sql(server, "DELETE FROM items WHERE class = 15 OR name = 'Folder prints'"); },
         "Pagesetup SC-P9000 has missing Output, attempting"},
        {"a lost page set-up, which nothing names", [&] { sql(server, "DELETE FROM items WHERE class = 11"); },
         "Restored lost Pagesetup SC-P9000"},
        {"a garbled page set-up", [&] { sql(server, "UPDATE items SET record = x'ffffffff00' WHERE class = 11"); },
         "Restored damaged Pagesetup SC-P9000 from rolling backup"},
        {"driver options cut short",
         [&] {
             // Keeps the first 30 bytes, so the record begins properly and then breaks off.
             sql(server, "UPDATE items SET record = substr(record, 1, 30) WHERE class = 26 AND name LIKE 'Glossy%'");
         },
         "Restored damaged Plug-in settings from rolling backup"},
        {"empty system settings", [&] { sql(server, "UPDATE items SET record = x'' WHERE class = 29"); },
         "Restored damaged System settings"},
        {"a media set-up of another class", [&] { sql(server, "UPDATE items SET class = 77 WHERE class = 76"); },
         "Restored missing Media"},
        {"a lost item whose versions are garbled",
         [&] { sql(server, "UPDATE versions SET record = x'ff'; DELETE FROM items WHERE class = 76"); },
         "Removing a damaged backup"},
        {"a lost profile", [&] { fs::remove(icc / "printers/printer.icc"); },
         "Restored missing ICC Profile lib/icc/printers/printer.icc"},
        {"a profile cut short", [&] { fs::resize_file(icc / "match/cmyk.icc", 5000); },
         "Restored damaged ICC Profile lib/icc/match/cmyk.icc"},
        {"a profile overwritten", [&] { overwrite(icc / "monitors/sRGB.icc", 0, 200); },
         "Restored damaged ICC Profile lib/icc/monitors/sRGB.icc"},
        {"pages of the store overwritten", [&] { overwrite(store, 4096, 12000); }, replaced},
        {"its header overwritten", [&] { overwrite(store, 0, 100); }, replaced},
        {"the store cut short", [&] { fs::resize_file(store, 6000); }, replaced},
        {"the store emptied", [&] { fs::resize_file(store, 0); }, replaced},
        {"the store lost", [&] { fs::remove(store); }, replaced},
        {"its table lost", [&] { sql(server, "DROP TABLE items"); }, replaced},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        c.damage();
        EXPECT_THAT(start(server), HasSubstr(c.logged));
        EXPECT_EQ(server.client("broken"), "");
        // The server has to be down before the store is compared and before the next case damages
        // its files.
        ASSERT_EQ(server.end(SIGTERM), 0);
        // An ASSERT, because later cases would start from a stock that is already wrong. Comparing
        // inside ASSERT_TRUE keeps a failure from printing every record in hex.
        ASSERT_TRUE(stock(server) == whole);
    }
    // The first damage once more, now with -safe: the start checks nothing, so the page set-up is
    // still broken when the client asks.
    cases[0].damage();
    EXPECT_THAT(start(server, {"-safe", "etc/kx.conf"}), Not(HasSubstr("Verifying integrity")));
    EXPECT_THAT(server.client("broken"), HasSubstr("SC-P9000"));
    ASSERT_EQ(server.end(SIGTERM), 0);

    // An ordinary start after the safe one repairs what that left. The print shows that the
    // restored printer, destination and settings work together, and not just that they are there.
    start(server);
    server.client("print '" + (server.root / "lib/testprints/welcome.pdf").string() + "'");
    // The job is done some time after the print command has returned, so the list is polled.
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs done").find("welcome") != std::string::npos; }))
        << "it prints again";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Here the server stays up, and repairs are made at a client's request. First come losses that can
// be mended from backups, one found by "broken" and one by "check", then items that no repair can
// help.
TEST(Upkeep, clientsFindAndRepairWhatIsBroken)
{
    INSTALLATION server;
    start(server);
    server.client("remove media 'Glossy paper, 720 dpi'");  // its driver options go with it
    EXPECT_THAT(server.client("broken"), HasSubstr("Pagesetup"));
    // Asked about outputs alone, the answer is empty: the missing media breaks the page set-up and
    // not the printer.
    EXPECT_EQ(server.client("broken output"), "");
    EXPECT_EQ(server.client("repair pagesetup SC-P9000"), "");
    EXPECT_EQ(server.client("broken"), "");
    // Only the page set-up was named in the repair, yet the driver options of its media are back
    // too, so the repair follows references further than one step.
    EXPECT_THAT(server.client("items usergui"), HasSubstr("Glossy"));

    server.client("remove output SC-P9000");
    server.client("check");
    const std::string missing = "The Output of Pagesetup SC-P9000 was removed";
    // The finding is awaited in the log, as the answer to "check" doesn't carry it here.
    EXPECT_TRUE(waitUntil([&] { return server.log().find(missing) != std::string::npos; }));
    EXPECT_EQ(server.client("repair pagesetup SC-P9000"), "");
    EXPECT_EQ(server.client("broken"), "");

    // `profile` is set only where the item has to name a profile that the server wouldn't accept
    // from a client; such an item is added with a good one, which is then replaced in the store.
    const struct {
        const char *storage_class, *content, *logged, *profile = nullptr;
    } hopeless[] = {
        {"output", R"({"destination_key": "Folder prints"})", "no driver selected for Output New"},
        {"output", R"({"driver_file_name": "heron.so"})", "Output New does not point to an Output destination"},
        {"pagesetup", "{}", "Pagesetup New does not point to an Output"},
        {"pagesetup", R"({"printer_key": "0000000100000001"})", "Failed to restore missing Output from backup"},
        {"inputfilter", "{}", "no driver selected for Input filter New"},
        {"jobticket", R"({"rgb_profile": "monitors/sRGB.icc"})",
         "Failed to restore missing ICC Profile lib/icc/cameras/first.icc from backup", "cameras/first.icc"},
        {"jobticket", R"({"rgb_profile": "monitors/sRGB.icc"})",
         "Job ticket New names ICC Profile ../../etc/kx.conf, which lies outside", "../../etc/kx.conf"},
    };
    for (const auto& c : hopeless) {
        const std::string item = std::string(c.storage_class) + " New";
        server.client("add " + item + json(server, c.content));
        // Must come before the repair, which would otherwise find the good profile. The path
        // ../../etc/kx.conf, taken from lib/icc, leads to a file that does exist, so that case
        // tests the place and not the absence.
        if (c.profile) renameProfile(server, "New", "monitors/sRGB.icc", c.profile);
        EXPECT_THAT(server.client("repair " + item), HasSubstr("is still broken")) << c.logged;
        EXPECT_THAT(server.log(), HasSubstr(c.logged));
        // All cases use the name New, so each has to make room for the next.
        server.client("remove " + item);
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Removes items that others use and checks what the client is told about those. Then a reference
// to a removed item is put back by hand, and a start must drop it and not restore the item. The
// last part shows that an explicit restore does bring back what the item names.
TEST(Upkeep, noStartBringsBackWhatSomebodyHasRemoved)
{
    INSTALLATION server;
    start(server);
    server.client("add ticket Miller" + json(server, "{}"));
    // Copied before the ticket is assigned, so Window doesn't use Miller and the removal below
    // concerns SC-P9000 alone.
    server.client("copy pagesetup SC-P9000 Window");
    server.client("set pagesetup SC-P9000 jobticket_key=Miller");
    server.client("add pool Both" + json(server, R"({"members": [{"key": "SC-P9000"}, {"key": "Window"}]})"));
    EXPECT_THAT(server.client("remove ticket Miller"), HasSubstr("\nPagesetup SC-P9000 no longer prints with it."));
    // In contrast to Miller, which a page set-up can do without, this ticket has a template, and
    // its removal must leave the page set-up unable to print.
    server.client("add ticket Cards" + json(server, R"({"flags": 512, "draxel_template_key": "0000000100000001"})"));
    server.client("set pagesetup Window jobticket_key=Cards");
    EXPECT_THAT(server.client("remove ticket Cards"), HasSubstr("\nPagesetup Window can't print without it."))
        << "each card would be printed alone";
    // The answer is kept because it contains the restore command with the key of the removed page
    // set-up, which is needed below.
    const std::string removed = server.client("remove pagesetup Window");
    EXPECT_THAT(removed, HasSubstr("\nPagesetup pool Both no longer prints with it."));
    const std::string pool = server.client("show pool Both");
    EXPECT_THAT(pool, HasSubstr("SC-P9000"));

    // An older server left the key there.
    const std::size_t key = removed.find("restore pagesetup ") + 18;
    // "restore pagesetup " has 18 characters, so `key` is where the 16 characters of the key
    // begin. The pool gets them as its second member although Window is gone.
    server.client("change pool Both" +
                  json(server, R"({"members": [{"key": "SC-P9000"}, {"key": ")" + removed.substr(key, 16) + "\"}]}"));
    // Proves that the dangling member was really stored; without it the comparison after the start
    // would show nothing.
    EXPECT_NE(server.client("show pool Both"), pool);
    ASSERT_EQ(server.end(SIGTERM), 0);
    start(server);
    // The pool is again as the removal of Window had left it, with SC-P9000 as its only member.
    EXPECT_EQ(server.client("show pool Both"), pool);
    EXPECT_THAT(server.client("items pagesetup"), Not(HasSubstr("Window")));
    // Neither Miller nor Cards has come back with the start.
    EXPECT_EQ(server.client("items ticket"), "");

    // With its only member gone the pool has nothing left to print with, whereas the loss of
    // Window had left it one.
    EXPECT_THAT(server.client("remove pagesetup SC-P9000"), HasSubstr("\nPagesetup pool Both can't print without it."));
    server.client("restore pool Both");
    EXPECT_EQ(server.client("show pool Both"), pool) << "what it names comes back with it";
    EXPECT_THAT(server.client("items pagesetup"), HasSubstr("SC-P9000"));
    server.client("change cluster SlaveConfig" + json(server, R"([{"host": "192.0.2.1", "pool_key": "Both"}])"));
    EXPECT_THAT(server.client("remove pool Both"), HasSubstr("SlaveConfig can't print without it"))
        << "the node would take all jobs";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Restored items have to return to the places that used them, but only where nobody has changed
// anything since. The three page set-ups compared at the end differ in just that respect.
TEST(Upkeep, whatComesBackIsUsedWhereItWas)
{
    INSTALLATION server;
    start(server);
    server.client("add ticket Miller" + json(server, "{}"));
    server.client("set pagesetup SC-P9000 jobticket_key=Miller");
    // The copies are made after the ticket was assigned, so all three begin with Miller.
    for (const char* const copy : {"Window", "Changed", "Freed"})
        server.client("copy pagesetup SC-P9000 " + std::string(copy));
    // Freed gives up the ticket before that is removed, so its return is no reason to assign it
    // again.
    server.client("set pagesetup Freed jobticket_key=");
    server.client("add pool Both" +
                  json(server, R"({"members": [{"key": "SC-P9000"}, {"key": "Window"}, {"key": "Freed"}]})"));
    const std::string pool = server.client("show pool Both");

    // Removes an item and cuts the command that would restore it out of the answer: from "restore
    // " up to the next backquote.
    const auto remove = [&](const std::string& item) {
        const std::string answer = server.client("remove " + item), command = "restore ";
        const std::size_t begin = answer.find(command);
        return answer.substr(begin, answer.find('`', begin) - begin);
    };
    const std::string ticket = remove("ticket Miller"), window = remove("pagesetup Window"),
                      freed = remove("pagesetup Freed");
    // This change falls between the removal of the ticket and its return, so Changed counts as
    // edited and has to stay without it.
    server.client("set pagesetup Changed copies=2");
    for (const std::string& restore : {ticket, window, freed}) server.client(restore);
    // The two members that were removed are back in the pool, and it shows exactly what it did
    // before.
    EXPECT_EQ(server.client("show pool Both"), pool);
    // SC-P9000 wasn't touched after the removal and gets its ticket back; the other two must not.
    const std::pair<const char*, bool> setups[] = {{"SC-P9000", true}, {"Changed", false}, {"Freed", false}};
    for (const auto& [name, has_ticket] : setups)
        EXPECT_EQ(server.client("show pagesetup " + std::string(name)).find("Miller") != std::string::npos, has_ticket)
            << name;
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// The list of pending upgrades goes through four starts: a safe one that skips it, one that fails
// and must keep it, one that succeeds, and one with the same list again, which must do nothing.
TEST(Upkeep, upgradesRunAtTheStartUntilTheyAreDone)
{
    INSTALLATION server;
    start(server);
    server.client("add pagesetup Old" +
                  json(server, R"({"printer_key": "SC-P9000", "x_resolution": 600, "version": 1})"));
    ASSERT_EQ(server.end(SIGTERM), 0);
    const fs::path todo = server.root / "lib/postinstall/upgradestodo";
    const std::string lines = "upgrade v3 to v4\nupgrade v5.4 to v6\n";
    fs::create_directories(todo.parent_path());
    std::ofstream(todo) << lines;
    // Gives the log of a single start and stops the server again, so that the store and the list
    // can be changed in between.
    const auto run = [&](const std::vector<std::string>& arguments) {
        const std::string log = start(server, arguments);
        EXPECT_EQ(server.end(SIGTERM), 0);
        return log;
    };
    EXPECT_THAT(run({"-safe", "etc/kx.conf"}), Not(HasSubstr("Performing")));

    // The trigger makes every insert into the items table fail and, being part of the store file,
    // is still there when the server opens it. The upgrade has to add items, so it can't complete.
    sql(server, "CREATE TRIGGER no_room BEFORE INSERT ON items BEGIN SELECT raise(ABORT, 'disk full'); END");
    EXPECT_THAT(run({"etc/kx.conf"}), HasSubstr("Upgrade for pagesetup Old failed"));
    // The list is unchanged after the failure, so the next start tries again.
    EXPECT_EQ(contentOf(todo), lines);
    sql(server, "DROP TRIGGER no_room");
    EXPECT_THAT(run({"etc/kx.conf"}), HasSubstr("Performing: upgrade v5.4 to v6"));

    // What has been done must be remembered elsewhere than in this list, since the same lines now
    // lead to no upgrade.
    std::ofstream(todo) << lines;  // as a second update of the installation would
    EXPECT_THAT(start(server), Not(HasSubstr("Performing")));
    // The upgrade has made a media set-up and a job ticket, both named Old, out of the old page
    // set-up; the resolution of 600 has gone to the media.
    EXPECT_THAT(server.client("show media Old"), HasSubstr("\"x_resolution\": 600"));
    EXPECT_THAT(server.client("items jobticket"), HasSubstr("Old"));
    EXPECT_EQ(server.end(SIGTERM), 0);
}
