#include "programs/ovserver/upkeep/upgrades.h"

#include "kxlib/items/output.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/sqlite.h"
#include "kxlib/store/store.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

class Upgrades : public testing::Test {
protected:
    void SetUp() override
    {
        for (const char* const directory : {"lib/postinstall", "lib/defaults", "lib/destinations"})
            fs::create_directories(root_ / directory);
        fs::current_path(root_);
        std::ofstream("lib/defaults/items.json")
            << R"([{"class": "OEMINFO", "name": "Product", "item": {"product": "Quenta"}}])";
        ASSERT_EQ(KXInitDB("lib/kx", KXDB_OWNER, {}), 0);
        listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) { log_ += message.text + '\n'; });
    }
    void TearDown() override
    {
        LogErrorRemoveClient(listener_);
        KXCloseDB();
        fs::current_path("/");
        fs::remove_all(root_);
    }
    std::string start(const char* todo = nullptr)  // what it logs
    {
        if (todo) std::ofstream("lib/postinstall/upgradestodo") << todo;
        log_.clear();
        EXPECT_EQ(KXPerformAnyPostInstallStuff(), 0);
        return log_;
    }
    static std::string lines(const std::string& name)
    {
        std::ifstream file("lib/postinstall/" + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static void sql(const char* text)
    {
        SQLCONNECTION connection;
        connection.open("lib/kx.dbd/items.sqlite");
        EXPECT_EQ(connection.run(text), SQLITE_OK) << connection.error();
    }
    static int add(const std::string& name, const PAGESETUP& pagesetup, bool j4 = false)
    {
        const int id = KXPutNewDBFile<TYPE_PAGESETUP>(name, pagesetup)->id;
        KXSetJ4DBFile(id, j4);
        return id;
    }
    static PAGESETUP stored(int id) { return KXGetDBFileUsingId<TYPE_PAGESETUP>(id).value(); }

private:
    const fs::path root_ = fs::temp_directory_path() / ("upgrades_test_" + std::to_string(::getpid()));
    std::string log_;
    int listener_ = 0;
};

}  // namespace

TEST_F(Upgrades, eachRunsOnce)
{
    EXPECT_EQ(start(), "");
    EXPECT_FALSE(fs::exists("lib/postinstall/upgradesdone"));
    EXPECT_EQ(start("Upgrade V4 to V5\r\nupgrade v9 to v10\nUpgrade V4 to V5\nupgrade v3 to v4"),
              "Performing: Upgrade V4 to V5\nPerforming: upgrade v3 to v4\n");
    EXPECT_EQ(lines("upgradestodo"), "");
    EXPECT_EQ(start("upgrade v3 to v4\nupgrade v4 to v5\n"), "Performing: upgrade v4 to v5\n")
        << "what is done is compared exactly";
    EXPECT_EQ(lines("upgradesdone"), "Upgrade V4 to V5\nupgrade v3 to v4\nupgrade v4 to v5\n");
}

TEST_F(Upgrades, aPagesetupOfVersion3PrintsAsBefore)
{
    const KXKEY_ELEMENT printer = KXPutNewDBFile<TYPE_PRINTER>("Heron", {.driver_file_name = "heron.so"})->key,
                        curve{3, 4};
    const PAGESETUP old{.x_resolution = 720,
                        .colourspace = CS_CMYK,
                        .screening_method = 7,
                        .dot_shape = 2,
                        .printer_key = printer,
                        .options1 = OPTION1_LAYOUT_A | OPTION1_RETAIN_BLACK,
                        .old_layout_a = 1.5,
                        .old_layout_b = 2.5,
                        .press_profile = "press.icc",
                        .output_profile = "film.icc",
                        .intent = 1,
                        .options2 = OPTION2_BLACK_POINT | OPTION2_TRIM,
                        .driver_options_key = KXKEY_ELEMENT{1, 2},
                        .y_resolution = 360,
                        .dotgain_black_key = curve,
                        .halftones = {{.ruling = 60}},
                        .version = 1.0};
    const PAGESETUP current{.x_resolution = 300,
                            .options1 = OPTION1_LAYOUT_B,
                            .old_layout_b = 1,
                            .media_key = KXKEY_ELEMENT{5, 6},
                            .layout_b = 2};
    const int id = add("Film", old), current_id = add("Current", current);
    start("upgrade v3 to v4\nupgrade v4 to v5\nupgrade v5.4 to v6\n");
    EXPECT_TRUE(stored(current_id) == current);

    PAGESETUP upgraded = stored(id);
    EXPECT_EQ(upgraded.colourspace, CS_FROM_MEDIA);
    EXPECT_EQ(upgraded.output_profile + upgraded.press_profile, "");
    EXPECT_EQ(KXGetDBFileUsingKey(upgraded.media_key).value().driver_file_name, "heron.so");
    ASSERT_EQ(loadJobticketIntoPagesetupUsingKXJOB(upgraded, {}) + loadMediaIntoPagesetupUsingKXJOB(upgraded, {}), 0);
    PAGESETUP expected = old;
    expected.options3 = OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED;
    expected.media_key = KXDBFindKeyFromId(KXDBFindIdFromName(TYPE_MEDIASETUP, "Film"));
    expected.jobticket_key = KXDBFindKeyFromId(KXDBFindIdFromName(TYPE_JOBTICKET, "Film"));
    expected.dotgain_cyan_key = expected.dotgain_magenta_key = expected.dotgain_yellow_key = curve;
    expected.layout_a = 1.5;
    expected.version = 1.1;
    EXPECT_TRUE(upgraded == expected);
}

TEST_F(Upgrades, equalJobSettingsShareATicket)
{
    const struct {
        const char* name;
        unsigned intent;
        bool j4;
        const char* ticket;
    } cases[] = {{"first", 1, false, "first"},
                 {"the same", 1, false, "first"},
                 {"other intent", 2, false, "other intent"},
                 {"marked", 1, true, "marked"}};
    for (const auto& c : cases) add(c.name, {.intent = c.intent, .version = 1.0, .copies = c.name[0] + 0u}, c.j4);
    start("upgrade v5.4 to v6\n");
    for (const auto& c : cases) {
        const DBASEFILEINFO ticket =
            KXGetDBFINFO(KXDBFindIdFromKey(stored(KXDBFindIdFromName(TYPE_PAGESETUP, c.name)).jobticket_key)).value();
        EXPECT_EQ(ticket.name, c.ticket) << c.name;
        EXPECT_EQ(isJ4DBFile(ticket.id), c.j4) << c.name;
    }
}

TEST_F(Upgrades, settingsPrintersAndColoursFollow)
{
    kxdrivers.infos = {{.file_name = "plain.so"}, {.file_name = "talks.so"}};
    kxdrivers.infos[1].flags = OUTPUTDRIVER_STATUS_MONITOR;
    const struct {
        const char* driver;
        bool j4, monitored;
    } printers[] = {
        {"talks.so", true, true}, {"talks.so", false, false}, {"plain.so", true, false}, {"gone.so", true, false}};
    std::vector<int> ids;
    for (const auto& p : printers) {
        ids.push_back(KXPutNewDBFile<TYPE_PRINTER>("Printer", {.driver_file_name = p.driver})->id);
        KXSetJ4DBFile(ids.back(), p.j4);
    }
    const std::vector<KXCOMBOCOLOUR> colours{{.flags = COLOUR_LAB}, {.flags = COLOUR_RGB | COLOUR_KNOCKOUT}};
    const int specials = KXPutNewDBFile<TYPE_KXCOMBOCOLOUR>("Specials", colours)->id;
    const int replacements = KXPutNewDBFile<TYPE_REPLACECOLOURS>("Replacements", colours)->id;
    KXPutSystemSettings({.options = SETTING_DITHER, .broadcast_pacing = 0, .multiresolution = 0});
    for (const char* const name : {"pap.so", "epson-xio.so", "folder.so"})
        std::ofstream("lib/destinations/" + std::string(name));

    start("upgrade v5 to v5.3\nupgrade v5.4 to v6\n");
    EXPECT_TRUE(KXGetSystemSettings() ==
                (SYSTEMSETTINGS{.options = SETTING_DITHER | SETTING_FIXED_JOBTICKETS, .broadcast_pacing = 2}));
    for (std::size_t i = 0; i < ids.size(); ++i)
        EXPECT_EQ(KXPeekDBFile<TYPE_PRINTER>(ids[i])->flags != 0, printers[i].monitored) << i;
    const std::vector<KXCOMBOCOLOUR> cleared{{.flags = COLOUR_LAB}, {.flags = COLOUR_KNOCKOUT}};
    EXPECT_TRUE(KXGetDBFileUsingId<TYPE_KXCOMBOCOLOUR>(specials) == cleared);
    EXPECT_TRUE(KXGetDBFileUsingId<TYPE_REPLACECOLOURS>(replacements) == cleared);
    EXPECT_EQ(std::distance(fs::directory_iterator("lib/destinations"), {}), 1);

    KXPutSystemSettings({.broadcast_pacing = 5});
    start("UPGRADE v5 to v5.3\n");
    EXPECT_EQ(KXGetSystemSettings()->broadcast_pacing, 5);
}

TEST_F(Upgrades, aFailedOneGoesOnAtTheNextStartAndDoublesNothing)
{
    const int good = add("Good", {.version = 1.0}), stuck = add("Stuck", {.x_resolution = 720, .version = 1.0});
    add("Damaged", {});
    sql("UPDATE items SET record = x'ff' WHERE name = 'Damaged';"
        "CREATE TRIGGER no_room BEFORE UPDATE ON items WHEN old.name = 'Stuck' BEGIN SELECT raise(ABORT, 'disk full'); END");
    const std::string log = start("upgrade v4 to v5\nupgrade v3 to v4\nupgrade v5.4 to v6\n");
    EXPECT_NE(log.find("Failed to save pagesetup Stuck. Will have to do it manually"), log.npos) << log;
    EXPECT_NE(log.find("Skipping pagesetup Damaged as it is damaged"), log.npos) << log;
    EXPECT_TRUE(stored(good).media_key.isSet());
    EXPECT_EQ(lines("upgradesdone"), "upgrade v4 to v5\n");
    EXPECT_EQ(lines("upgradestodo"), "upgrade v3 to v4\nupgrade v5.4 to v6\n");

    sql("DROP TRIGGER no_room");
    start();
    EXPECT_EQ(KXGetDBFileUsingKey(stored(stuck).media_key).value().x_resolution, 720);
    EXPECT_EQ(KXGetDBListNonPacket(TYPE_MEDIASETUP).size(), 2u);
    EXPECT_EQ(lines("upgradesdone"), "upgrade v4 to v5\nupgrade v3 to v4\nupgrade v5.4 to v6\n");
    EXPECT_EQ(start(), "");
}
