// The server as client programs meet it.
#include "tests/support/installation.h"
#include "tests/support/requests.h"

#include "kxlib/items/input.h"
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/items/records.h"
#include "kxlib/items/user.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/crypto.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// The items refer to one another by name: "Plots" leads to "Plotter" and "Paper", "Plotter" to
// "Folder", and "Folder" to "Folder options". The tests look items up by these names, and one of
// them replaces the text of broadcast_pacing, so its spelling and spacing matter too.
const std::string plotter = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test server", "product_key": "test", "product_line": "T"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"options": 8480, "broadcast_pacing": 0}},
  {"class": "USERGUI", "name": "Folder options", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
  {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder options"}},
  {"class": "PRINTER", "name": "Plotter", "item": {"flags": 4, "destination_key": "Folder"}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {}},
  {"class": "PAGESETUP", "name": "Plots", "item": {"printer_key": "Plotter", "media_key": "Paper", "options2": 4096}}
])";

}  // namespace

// Sets up users while the server is still open to everybody, switches secure mode on, and then
// sends the same commands as five different clients, most of them about one media set-up of
// Anna's. What follows the table looks at side doors: settings stored apart from their item,
// commands without a login, pushes to a session from before secure mode, and passwords in answers
// and in the log.
TEST(Clients, readAndChangeOnlyWhatTheyMay)
{
    INSTALLATION server(plotter);
    server.start();
    // An empty name gives a connection that doesn't log in. For the others the password is the
    // name with "'s" behind it, which is what the digests below are made of.
    const auto connect = [&](const std::string& user) {
        auto client = std::make_unique<SERVERCONNECTION>("localhost", server.port);
        if (!user.empty()) client->login(user, user + "'s");
        return client;
    };
    // Who owns what. Anna and Berta are colleagues; Carl is of another group and a member of theirs; Dora belongs
    // nowhere.
    enum : int { ANNA = 10, BERTA, CARL, DORA };
    const auto digest = [](const std::string& user) { return sha256Hex(user + "'s"); };
    auto chief = connect("");
    // This goes through without a login because secure mode is still off. Anna's digest is an MD5
    // one on purpose: the end of the test expects her login to have replaced it. Her place as
    // second in the list matters there as well.
    const DBASEFILEINFO users =
        add(*chief, "Users",
            one<TYPE_USERACCOUNT>({{.uid = 0, .gid = 0, .name = "root", .password_digest = digest("root")},
                                   {.uid = ANNA,
                                    .gid = 1,
                                    .name = "anna",
                                    .password_digest = md5Hex("anna's"),
                                    .access_types = {ACCESS_NEW_ITEMS},
                                    .mask = 0740},
                                   {.uid = BERTA, .gid = 1, .name = "berta", .password_digest = digest("berta")},
                                   {.uid = CARL, .gid = 2, .name = "carl", .password_digest = digest("carl")},
                                   {.uid = DORA,
                                    .gid = 3,
                                    .name = "dora",
                                    .password_digest = digest("dora"),
                                    .access_types = {ACCESS_NEW_ITEMS}}}));
    // Carl's own group is 2, so he has the rights of Anna's group through this list of members
    // alone.
    add(*chief, "Groups", one<TYPE_USERGROUP>({{.gid = 1, .name = "Printers", .members = {CARL}}}));
    // This session starts following the log without a login and before secure mode. It stays open,
    // so that the test can see at the end what the server still sends it.
    const auto follower = connect("");
    follower->ask(KXLP_START_LOG_SESSION, {one<TYPE_DBREQUEST>({.value = 1})});
    const DBASEFILEINFO settings =
        chief
            ->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS,
                                            {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})})
            .at(0);
    // The settings are read first and one option is added, so that putting them back leaves the
    // others as they were.
    SYSTEMSETTINGS secure =
        chief->askFor<TYPE_SYSTEMSETTINGS>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = settings.id})});
    secure.options |= SETTING_SECURE_MODE;
    // The expectations below mean nothing without secure mode, so the test stops here if it can't
    // be switched on.
    ASSERT_EQ(
        errorOf(*chief, KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = settings.id}), one<TYPE_SYSTEMSETTINGS>(secure)}),
        0);
    EXPECT_EQ(errorOf(*chief, KXLP_LOGIN, {one<TYPE_DBREQUEST>({.id = -1, .name = "root"})}), KXLP_ERR_PERMISSION)
        << "no password";

    // These log in after secure mode began. "nobody" is a connection without a login and stands
    // for a stranger.
    auto anna = connect("anna"), berta = connect("berta"), carl = connect("carl"), dora = connect("dora"),
         nobody = connect(""), root = connect("root");
    // Under this mask Anna may do everything, her group may read, and others get nothing. The
    // table below rests on it: Berta and Carl read but don't change, and Dora is refused both.
    const DBASEFILEINFO media = add(*anna, "Secret paper", one<TYPE_MEDIASETUP>({.sheet_width = 42}));  // mask 0740
    // mask 0774
    const DBASEFILEINFO source = add(*dora, "Source", one<TYPE_INPUTFILTER>({.user_name = "u", .password = "secret"}));
    // "Plots" is the one page set-up at this point, so the first of the list is the right one.
    // "Open" is added further down and would make this ambiguous if it came earlier.
    const KXKEY_ELEMENT plots =
        root->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})})
            .at(0)
            .key;
    const std::string file = server.root / "plot.dat";
    std::ofstream(file) << "plot";
    chief->login("root", "root's");
    // The job names Anna's paper itself, and its readers turn out to be those of the paper: in the
    // table Berta and Carl may read the job, Dora may not, and Anna alone may hold it.
    const INTVALUE job = anna->askFor<TYPE_INTVALUE>(
        KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({.pagesetup_key = plots, .name = "plot.dat", .media_key = media.key})},
        file);

    // A page set-up lets Dora print on Anna's paper, but not look at it.
    const DBASEFILEINFO printer =
        root->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PRINTER})})
            .at(0);
    // The paper is bound to the set-up here by root, so Dora's request below names the set-up and
    // no media of its own.
    const KXKEY_ELEMENT open_setup =
        add(*root, "Open", one<TYPE_PAGESETUP>({.printer_key = printer.key, .options2 = 4096, .media_key = media.key}))
            .key;
    const INTVALUE doras = dora->askFor<TYPE_INTVALUE>(
        KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({.pagesetup_key = open_setup, .name = "plot.dat"})}, file);
    // Counts which of the two copies, of the media and of the page set-up, a client finds in
    // Dora's job: from 0 for neither to 2 for both.
    const auto copiesIn = [&](SERVERCONNECTION& client) {
        const KXJOB seen =
            client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = unsigned(doras.value)})});
        return int(bool(seen.media)) + int(bool(seen.pagesetup));
    };
    // Root has to see both copies first. Without this wait Dora's 0 could merely mean that the
    // server hadn't put them into the job yet.
    EXPECT_TRUE(waitUntil([&] { return copiesIn(*root) == 2; }, 10s));
    EXPECT_EQ(copiesIn(*dora), 0);

    constexpr int refused = KXLP_ERR_PERMISSION;
    // A destination that points at the settings of "Folder". The table tries to store it as a new
    // item and in place of Dora's own destination; both are refused to all five, since it would
    // open those settings by a detour.
    const PACKETITEM borrowing = one<TYPE_DESTINATION>(
        {.plugin_file_name = "folder.so", .settings_key = itemNamed(*root, TYPE_USERGUI, "Folder options").key});
    // Dora owns this one and gives it no settings yet. It serves the table as an item that she may
    // change, and the steps after the table as one that gets settings of its own.
    const int own_destination = add(*dora, "Dora's", one<TYPE_DESTINATION>({.plugin_file_name = "folder.so"})).id;
    // A storage class of 0 claims none, and the id alone picks the item. Some cases claim a wrong
    // class, to show that calling the paper a user list or system settings doesn't get round its
    // mask. The value carries a mask or a queue, depending on the command.
    const auto item = [](unsigned storage_class, int id, int value = 0) {
        return one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = id, .value = value});
    };
    // The second of these would put Dora into group 0, to which root belongs. It is tried on the
    // real user list, as a second list, and as new contents for Anna's paper.
    const PACKETITEM new_media = one<TYPE_MEDIASETUP>({.sheet_width = 1}),
                     new_users = one<TYPE_USERACCOUNT>({{.uid = DORA, .gid = 0, .name = "dora"}});
    // Both name Anna's job: some commands take a single job, others a list of them.
    const PACKETITEM wanted_job = one<TYPE_JOBREQUEST>({.job_id = unsigned(job.value)}),
                     wanted_jobs = one<TYPE_JOBIDLIST>({{unsigned(job.value)}});
    // Each row holds one command and the error that each client must get, 0 being success.
    // KXLP_ERR_FAILED where others are refused means that the user got past the permission check
    // and the command failed for another reason: "add an item" ends so for Anna and Dora, who have
    // ACCESS_NEW_ITEMS. Rows share the same paper, so their order counts: "change the mask" sets
    // 0740 again to keep later rows valid, and "delete" comes last.
    const struct {
        const char* what;
        unsigned command;
        std::vector<PACKETITEM> items;
        int anna, berta, carl, dora, nobody;
        std::string file = {};
    } cases[] = {
        {"read", KXLP_GET_ITEM, {item(0, media.id)}, 0, 0, 0, refused, refused},
        {"read by key", KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.key = media.key})}, 0, 0, 0, refused, refused},
        {"read as an open class",
         KXLP_GET_ITEM,
         {item(TYPE_USERACCOUNT, media.id)},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"describe", KXLP_GET_ITEM_INFO, {item(0, media.id)}, 0, 0, 0, refused, refused},
        {"names inside", KXLP_LIST_SUBLIST_NAMES, {item(0, media.id)}, 0, 0, 0, refused, refused},
        {"its settings", KXLP_GET_CUSTOM_DATA_INFO, {item(0, media.id)}, 0, 0, 0, refused, refused},
        {"its old versions", KXLP_LIST_ITEM_BACKUPS, {item(0, media.id)}, 0, 0, 0, refused, refused},
        {"read its job", KXLP_GET_JOB, {wanted_job}, 0, 0, 0, refused, refused},
        {"print with it",
         KXLP_SUBMIT_JOB,
         {one<TYPE_JOBREQUEST>({.pagesetup_key = plots, .name = "a", .media_key = media.key})},
         0,
         0,
         0,
         refused,
         refused,
         file},
        {"change", KXLP_PUT_ITEM, {item(0, media.id), new_media}, 0, refused, refused, refused, refused},
        {"change quietly", KXLP_PUT_ITEM_QUIET, {item(0, media.id), new_media}, 0, refused, refused, refused, refused},
        {"change as an open class",
         KXLP_PUT_ITEM,
         {item(TYPE_SYSTEMSETTINGS, media.id), new_media},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"put another class there",
         KXLP_PUT_ITEM,
         {item(0, media.id), new_users},
         KXLP_ERR_FAILED,
         refused,
         refused,
         refused,
         refused},
        {"change its settings",
         KXLP_PUT_DRIVER_CUSTOM_DATA,
         {item(0, media.id), one<TYPE_USERGUI>({})},
         KXLP_ERR_FAILED,
         refused,
         refused,
         refused,
         refused},
        {"rename",
         KXLP_RENAME_ITEM,
         {one<TYPE_DBREQUEST>({.id = media.id, .name = "Paper 2"})},
         0,
         refused,
         refused,
         refused,
         refused},
        {"change the mask", KXLP_CHMOD_ITEM, {item(0, media.id, 0740)}, 0, refused, refused, refused, refused},
        {"hold the job",
         KXLP_SET_JOB_STATUS,
         {wanted_jobs, one<TYPE_INTVALUE>({JOBSTATUS_HELD})},
         0,
         refused,
         refused,
         refused,
         refused},
        {"change the system",
         KXLP_PUT_ITEM,
         {item(0, settings.id), one<TYPE_SYSTEMSETTINGS>({})},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"become superuser",
         KXLP_PUT_ITEM,
         {item(0, users.id), new_users},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"add an item",
         KXLP_ADD_ITEM,
         {one<TYPE_DBREQUEST>({.name = "New"}), new_media},
         KXLP_ERR_FAILED,
         refused,
         refused,
         KXLP_ERR_FAILED,
         refused},
        {"add second users",
         KXLP_ADD_ITEM,
         {one<TYPE_DBREQUEST>({.storage_class = TYPE_USERACCOUNT, .name = "U"}), new_users},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"add the server's first host map",
         KXLP_ADD_ITEM,
         {one<TYPE_DBREQUEST>({.storage_class = TYPE_HOSTTOUSER, .name = "H"}), one<TYPE_HOSTTOUSER>({{"pc", 0}})},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"reach another's settings by a new item",
         KXLP_ADD_ITEM,
         {one<TYPE_DBREQUEST>({.storage_class = TYPE_DESTINATION, .name = "D"}), borrowing},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"and by an own one",
         KXLP_PUT_ITEM,
         {item(0, own_destination), borrowing},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"its settings as another class",
         KXLP_GET_CUSTOM_DATA_INFO,
         {item(TYPE_PRINTER, media.id)},
         refused,
         refused,
         refused,
         refused,
         refused},
        {"repair, named as one's own",
         KXLP_REPAIR_ITEMS,
         {one<TYPE_DBASEFILEINFO>({.ownership = OWNERSHIP{DORA, 3, 0777}, .id = media.id})},
         0,
         refused,
         refused,
         refused,
         refused},
        {"list what is broken", KXLP_LIST_BROKEN_ITEMS, {item(0, 0)}, 0, 0, 0, 0, refused},
        {"check the items", KXLP_CHECK_DATABASE, {item(0, 0)}, refused, refused, refused, refused, refused},
        {"check the backups", KXLP_CHECK_BACKUPS, {item(0, 0)}, refused, refused, refused, refused, refused},
        {"run the printer", KXLP_RUN_NOZZLE_CHECK, {item(0, printer.id)}, refused, refused, refused, refused, refused},
        {"read the settings", KXLP_GET_ITEM, {item(0, settings.id)}, 0, 0, 0, 0, 0},
        {"list jobs", KXLP_LIST_JOBS, {item(0, 0, QUEUE_DONE)}, 0, 0, 0, 0, refused},
        {"follow the log",
         KXLP_END_LOG_SESSION,
         {item(0, 0, 7)},
         KXLP_ERR_FAILED,
         KXLP_ERR_FAILED,
         KXLP_ERR_FAILED,
         KXLP_ERR_FAILED,
         refused},
        {"leave the profiles",
         KXLP_GET_ICC_PROFILE,
         {one<TYPE_DBREQUEST>({.name = "../../etc/serverid"})},
         KXLP_ERR_FAILED,
         KXLP_ERR_FAILED,
         KXLP_ERR_FAILED,
         KXLP_ERR_FAILED,
         refused},
        {"delete", KXLP_DELETE_ITEM, {item(0, media.id)}, 0, refused, refused, refused, refused},
    };
    // Anna comes last in each row because her commands take effect. If she deleted the paper
    // first, the others would be asking about an item that is gone, and their refusals would prove
    // nothing about its mask.
    for (const auto& c : cases) {
        EXPECT_EQ(errorOf(*nobody, c.command, c.items, c.file), c.nobody) << c.what;
        EXPECT_EQ(errorOf(*dora, c.command, c.items, c.file), c.dora) << c.what;
        EXPECT_EQ(errorOf(*carl, c.command, c.items, c.file), c.carl) << c.what;
        EXPECT_EQ(errorOf(*berta, c.command, c.items, c.file), c.berta) << c.what;
        EXPECT_EQ(errorOf(*anna, c.command, c.items, c.file), c.anna) << c.what;
    }

    // The same destination twice: the second request carries the mask 0700, which leaves it to
    // Dora alone.
    const PACKETITEM folder = item(0, own_destination), closed = item(0, own_destination, 0700);
    // Writing back what the server just returned gives the destination a stored settings item,
    // whose number the next line asks for.
    dora->ask(KXLP_PUT_DESTINATION_CUSTOM_DATA, {folder, dora->ask(KXLP_GET_DESTINATION_CUSTOM_DATA, {folder}).at(0)});
    const int its_settings = dora->askFor<TYPE_DBASEFILEINFO>(KXLP_GET_CUSTOM_DATA_INFO, {folder}).id;
    // Anna isn't in Dora's group, but the destination is still readable by others, and so are its
    // settings. This has to succeed first, or the refusal after the change of the mask would show
    // nothing.
    EXPECT_EQ(errorOf(*anna, KXLP_GET_ITEM, {item(0, its_settings)}), 0);
    // The mask is changed on the destination alone; the settings item isn't named in the request.
    dora->ask(KXLP_CHMOD_ITEM, {closed});
    EXPECT_EQ(errorOf(*anna, KXLP_GET_ITEM, {item(0, its_settings)}), refused) << "it was closed with the destination";

    // Every command but those of the session needs a login.
    for (unsigned command = 4; command <= 183; ++command) {
        // A login is the one command that must work without one, and has its own checks elsewhere
        // in this test.
        if (command == KXLP_LOGIN) continue;
        // These are the commands that a client may send before it logs in: they must succeed,
        // where the rest must be refused.
        const bool open = command == KXLP_GET_SESSION_ID || command == KXLP_GET_PRODUCT_INFO ||
                          (command >= KXLP_GET_SERVER_ID && command <= KXLP_LIST_NOTIFY_EVENTS);
        // One set of items serves for all the commands, each kind being there for those that look
        // for it. The refusal has to come whatever the items are.
        const int error = errorOf(
            *nobody, command,
            {item(0, printer.id, 1), wanted_job, wanted_jobs, one<TYPE_DATERANGE>({}), one<TYPE_PLUGINREQUEST>({})});
        // The range has numbers without a command behind them; those are passed over.
        if (error != KXLP_ERR_UNKNOWN_COMMAND) {
            EXPECT_EQ(error, open ? 0 : refused) << "command " << command;
        }
    }
    root->ask(KXLP_GET_CUSTOM_DATA_INFO, {item(0, printer.id)});  // logs a line
    // Puts the same settings again, so secure mode stays on while the server has a change to
    // report.
    root->ask(KXLP_PUT_ITEM, {item(0, settings.id), one<TYPE_SYSTEMSETTINGS>(secure)});
    // Takes what has piled up for the follower and ends once a second passes without a push.
    while (const std::optional<KXPACKET> push = follower->nextPush(1s))
        for (const PACKETITEM& told : push->items) {
            // Lines from before secure mode may rightly be among these, so the test looks for a
            // certain text and not for the mere presence of a line.
            if (const LOGMESSAGE* const line = told.get<TYPE_LOGMESSAGE>()) {
                EXPECT_EQ(line->text.find("Unhandled"), std::string::npos) << "a session from before secure mode";
            }
            // News of changes may still come, but it must not tell of jobs or of Anna's paper,
            // both of which came after secure mode began.
            if (const CHANGERECORD* const changes = told.get<TYPE_CHANGERECORD>()) {
                EXPECT_TRUE(changes->jobs.empty() && std::ranges::count(changes->items_added, media.id) == 0);
            }
        }

    // Counts the users whose digest the client gets to see. The list has five: Anna sees none, not
    // even her own, and root sees them all.
    const auto digests = [&](SERVERCONNECTION& client) {
        const auto list = client.askFor<TYPE_USERACCOUNT>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = users.id})});
        return std::ranges::count_if(list, [](const USERACCOUNT& user) { return !user.password_digest.empty(); });
    };
    EXPECT_EQ(digests(*anna), 0);
    EXPECT_EQ(digests(*nobody), 0);
    EXPECT_EQ(digests(*root), 5);
    // The item belongs to Dora but others may read it. Anna therefore gets the item with an empty
    // password, and Dora gets "secret".
    const auto password = [&](SERVERCONNECTION& client) {
        return client.askFor<TYPE_INPUTFILTER>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = source.id})}).password;
    };
    EXPECT_EQ(password(*anna), "");
    EXPECT_EQ(password(*dora), "secret");
    // This put changes the user name and leaves the password empty, as a client would that was
    // never shown it.
    ASSERT_EQ(errorOf(*dora, KXLP_PUT_ITEM,
                      {one<TYPE_DBREQUEST>({.id = source.id}), one<TYPE_INPUTFILTER>({.user_name = "v"})}),
              0);
    EXPECT_EQ(password(*dora), "secret") << "an empty one keeps it";
    // Index 1 is Anna, as in the list that was stored at the start. Her MD5 digest must have
    // become the SHA-256 one that the other users have.
    const auto list = root->askFor<TYPE_USERACCOUNT>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = users.id})});
    EXPECT_EQ(list.at(1).password_digest, digest("anna")) << "the old digest was replaced";
    // The password went to the server when Anna logged in, so a log that records requests word for
    // word would contain it.
    EXPECT_EQ(server.log().find("anna's"), std::string::npos) << "a password in the log";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// A session logged in with the third argument true has media set-ups apart from those of the
// others: neither side lists, deletes or hears of what the other adds. The system settings are
// common to both.
TEST(Clients, ofJ4SeeItemsAndJobsOfTheirOwn)
{
    INSTALLATION server(plotter);
    server.start();
    SERVERCONNECTION j4("localhost", server.port), other("localhost", server.port);
    j4.login("", "", true);
    EXPECT_TRUE(namesOf(j4, TYPE_MEDIASETUP).empty());
    const DBASEFILEINFO paper = add(j4, "J4 paper", one<TYPE_MEDIASETUP>({}));
    EXPECT_EQ(namesOf(j4, TYPE_MEDIASETUP), std::vector<std::string>{"J4 paper"});
    EXPECT_EQ(namesOf(other, TYPE_MEDIASETUP), std::vector<std::string>{"Paper"});
    // System settings aren't kept apart: this session finds the one item that the installation
    // has.
    EXPECT_EQ(namesOf(j4, TYPE_SYSTEMSETTINGS).size(), 1u);
    // The answer is the general failure and not a refusal, so the other client doesn't learn from
    // it that the item exists.
    EXPECT_EQ(errorOf(other, KXLP_DELETE_ITEM, {one<TYPE_DBREQUEST>({.id = paper.id})}), KXLP_ERR_FAILED);
    // Added before the first push is read, so that news of it would show up either in that push or
    // in the half second after it.
    add(other, "Other paper", one<TYPE_MEDIASETUP>({}));
    const std::optional<KXPACKET> push = j4.nextPush(10s);
    ASSERT_TRUE(push);
    // The whole list is compared: the session hears of its own paper, and a second number beside
    // it would be wrong.
    EXPECT_EQ(push->items.at(0).get<TYPE_CHANGERECORD>()->items_added, std::vector<int>{paper.id});
    EXPECT_FALSE(j4.nextPush(500ms)) << "it was told of the other's paper";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Two hundred clients, and two that don't read: one leaves its answers, the other the log that it follows.
TEST(Clients, areToldOfEveryChangeWhateverOthersDo)
{
    INSTALLATION server(plotter);
    server.start();
    std::vector<std::unique_ptr<SERVERCONNECTION>> clients;
    // Asking for the session number makes each client wait for an answer. A bare connection might
    // not have been taken up by the server yet when the first change is made, and the count of 200
    // would fall short.
    for (int i = 0; i < 200; ++i) {
        clients.push_back(std::make_unique<SERVERCONNECTION>("localhost", server.port));
        clients.back()->ask(KXLP_GET_SESSION_ID);  // answered: it is on the server's list
    }
    // A plain socket, because a SERVERCONNECTION would read what comes in. The small receive
    // buffer makes the server's sends back up after little data.
    const auto silent = [&] {
        const int socket = KX_connect("localhost", server.port, SOCK_STREAM, 10s);
        const int small = 4096;
        ::setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
        return socket;
    };
    // Neither is read from until the end: "deaf" asks without taking its answers, "listener"
    // follows the log without taking its lines.
    int deaf = silent(), listener = silent();
    const std::vector<unsigned char> question =
        KXPacketBytes({.request_id = 2,
                       .command = KXLP_GET_ITEM,
                       .items = {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS, .id = 2})}});
    // Sends the same question until the socket takes nothing more for 200 ms. By then the unread
    // answers fill the way back and the questions the way there, so the server is stuck with this
    // client.
    while (KX_send(deaf, question.data(), question.size(), 200ms) == 0) {}
    const std::vector<unsigned char> follow = KXPacketBytes(
        {.request_id = 2, .command = KXLP_START_LOG_SESSION, .items = {one<TYPE_DBREQUEST>({.value = 1})}});
    // From here on the server has log lines to send to a client that doesn't take them; the 60000
    // requests below produce them.
    ASSERT_EQ(KX_send(listener, follow.data(), follow.size(), 10s), 0);
    const int printer =
        clients[0]
            ->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PRINTER})})
            .at(0)
            .id;
    // each logs a line
    for (int i = 0; i < 60000; ++i) clients[0]->ask(KXLP_GET_CUSTOM_DATA_INFO, {one<TYPE_DBREQUEST>({.id = printer})});

    // Three rounds, since a server that copes with one change could still get stuck on the next
    // one.
    for (int round = 0; round < 3; ++round) {
        const int id = add(*clients[0], "Paper " + std::to_string(round), one<TYPE_MEDIASETUP>({})).id;
        int told = 0;
        // Clients are read one after another, which works because pushes wait in each connection.
        // A client that gets nothing for 20 seconds ends its loop uncounted, and the total shows
        // it.
        for (const auto& client : clients)
            for (std::optional<KXPACKET> push; (push = client->nextPush(20s));) {
                const CHANGERECORD* const changes = push->items.at(0).get<TYPE_CHANGERECORD>();
                // Pushes without a change record, and records that don't name this round's paper,
                // are skipped; the search goes on until the right one comes.
                if (!changes || std::ranges::find(changes->items_added, id) == changes->items_added.end()) continue;
                ++told;
                break;
            }
        EXPECT_EQ(told, 200);
    }
    // The two silent sockets are still open and full here, and are closed after the measurement.
    // Closing them earlier would free the server and leave nothing to test.
    const auto stop = std::chrono::steady_clock::now();
    EXPECT_EQ(server.end(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - stop, 20s) << "a stop waited for those that don't read";
    KX_closesocket(deaf);
    KX_closesocket(listener);
}

// With a pacing of 10 the first change is told at once and opens an interval in which further ones
// are gathered. The test makes several changes within it and expects a single record of them.
TEST(Clients, hearOfFurtherChangesTogetherAndOfQuietOnesNot)
{
    std::string items = plotter;
    const std::string no_pause = R"("broadcast_pacing": 0)";
    // If the text isn't found, replace throws, so a change to the shared items can't silently turn
    // this into a test without pacing.
    items.replace(items.find(no_pause), no_pause.size(), R"("broadcast_pacing": 10)");  // a busy disk takes seconds
    INSTALLATION server(items);
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const int paper = itemNamed(client, TYPE_MEDIASETUP, "Paper").id;
    // A push that doesn't come within 30 seconds makes value() throw, which ends the test in place
    // of a wait without end.
    const auto nextChanges = [&] { return *client.nextPush(30s).value().items.at(0).get<TYPE_CHANGERECORD>(); };
    // Taken before the first change. The gathered record can't come sooner than 10 seconds after
    // the first one, so measuring from here gives a bound that holds however slow the machine is.
    const auto start = std::chrono::steady_clock::now();
    const int told_at_once = add(client, "Told at once", one<TYPE_MEDIASETUP>({})).id;
    // Other records may come first and are dropped until the one with this paper arrives. That one
    // starts the interval that the following steps rely on.
    while (std::ranges::count(nextChanges().items_added, told_at_once) == 0) {}

    // The quiet change falls into the same interval, so if it were reported it would turn up in
    // the record compared below.
    client.ask(KXLP_PUT_ITEM_QUIET, {one<TYPE_DBREQUEST>({.id = paper}), one<TYPE_MEDIASETUP>({.sheet_width = 1})});
    // "First" stays and is renamed twice; "Second" is deleted again before anybody has been told
    // of it.
    const int first = add(client, "First", one<TYPE_MEDIASETUP>({})).id,
              second = add(client, "Second", one<TYPE_MEDIASETUP>({})).id;
    for (const char* name : {"Third", "Fourth"})
        client.ask(KXLP_RENAME_ITEM, {one<TYPE_DBREQUEST>({.id = first, .name = name})});
    client.ask(KXLP_DELETE_ITEM, {one<TYPE_DBREQUEST>({.id = second})});
    // The two renames make one entry, and the paper that came and went is listed as added and as
    // removed. Fields not named here must be empty, and the quietly changed paper appears nowhere.
    const CHANGERECORD expected{.mask = KXLP_CHANGE_MEDIASETUPS,
                                .items_added = {first, second},
                                .items_removed = {second},
                                .items_renamed = {first}};
    EXPECT_TRUE(nextChanges() == expected);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Runs the command-line client as an administrator would, from an open server to a secure one and
// back. The steps build on one another: users, passwords and masks made early are used to the end
// of the test.
TEST(CommandLine, setsUpUsersAndLogsThemIn)
{
    INSTALLATION server(plotter);
    server.start();
    // With "--user anna adduser dora" the first line logs anna in and the second becomes dora's
    // password, so both are "first"; dora logs in with it further down.
    for (const std::string password : {"first", "second", "third"})  // to log in, and for a new user
        std::ofstream(server.root / password) << password + '\n' + password + '\n';
    // A redirection for the shell; the quotes allow for spaces in the path of the installation.
    const auto typing = [&](const char* password) { return " < '" + (server.root / password).string() + "'"; };
    const std::string address = " --server=127.0.0.1:" + std::to_string(server.port);
    // The lines run in this order and each output must match in full. "secure on" is turned down
    // until anna is a superuser. Berta's password changes from "second" to "third", so the former
    // is wrong later. Carl exists already when anna adds him, which fails at first and then, with
    // --superuser, promotes him; his last line therefore gets as far as an answer about the
    // set-up.
    const struct {
        std::string command, says;
    } lines[] = {
        {"adduser berta" + typing("second"), ""},
        {"secure on",
         "kxclient: Nobody could change anything any more; first `bin/kxclient adduser NAME --superuser`\n"},
        {"adduser anna --superuser" + typing("first"), ""},
        {"password berta" + typing("third"), ""},
        {"adduser carl" + typing("third"), ""},
        {"set system mail_server=localhost", ""},
        {"mail berta berta@example.com 'No Media'", "Event        No Media Remaining\n"},
        {"mail berta berta@new.example", "Event        No Media Remaining\n"},
        {"secure on", "These users may do everything:\n    anna\n"},
        {"secure" + address, "on\n"},
        {"jobs", "kxclient: The server doesn't permit this; --user NAME logs in\n"},
        {"jobs --user berta" + typing("second"), "kxclient: Wrong user name or password\n"},
        {"jobs --user berta" + typing("third"), ""},
        {"--user berta secure off" + typing("third"), "kxclient: The server doesn't permit this to berta\n"},
        {"--user anna adduser carl" + typing("first"), "kxclient: There is a user \"carl\" already\n"},
        {"--user anna adduser carl --superuser" + typing("first"),
         "carl may do everything now, with the same password\n"},
        {"--user carl set pagesetup Plots output_profile=x.icc" + typing("third"),
         "kxclient: \"Plots\" prints with the output_profile of its media set-up: "
         "`bin/kxclient set media 'Paper' 'output_profile=x.icc'`\n"},
    };
    for (const auto& line : lines) EXPECT_EQ(server.client(line.command), line.says) << line.command;
    ::setenv("KXCLIENT_USER", "anna", 1);
    ::setenv("KXCLIENT_PASSWORD", "first", 1);
    // No --user here: the name and the password come from the environment.
    EXPECT_EQ(server.client("jobs"), "");
    // Takes the set-up from the view of others, berta among them; its copy must not be more open
    // than the original.
    server.client("mask pagesetup Plots 740");
    server.client("copy pagesetup Plots Drafts");
    EXPECT_EQ(server.client("items pagesetup --user berta" + typing("third")), "") << "the copy is closed, too";
    // The environment still holds anna's password here, and the typed one has to count for berta.
    EXPECT_EQ(server.client("jobs --user berta" + typing("third")), "") << "whose password is another one";
    ::unsetenv("KXCLIENT_USER");
    ::unsetenv("KXCLIENT_PASSWORD");
    // The users are listed in the order in which they were added: berta, anna, carl. The steps
    // below rely on it when they take the first and the last of the list.
    EXPECT_THAT(server.client("users"), testing::MatchesRegex("[0-9]+  berta                group [0-9]+\n"
                                                              "[0-9]+  anna                 superuser\n"
                                                              "[0-9]+  carl                 superuser\n"));

    // Who is removed, or no superuser any more, is so on open connections too.
    SERVERCONNECTION anna("localhost", server.port), berta("localhost", server.port), carl("localhost", server.port);
    // These connections stay open while the user list changes under them, and none of them logs in
    // again.
    anna.login("anna", "first");
    berta.login("berta", "third");
    carl.login("carl", "third");
    const std::vector<PACKETITEM> jobs = {one<TYPE_DBREQUEST>({.value = 1})};
    // This and the next line show what works beforehand: berta may list jobs, and carl, a
    // superuser, may check the backups.
    EXPECT_EQ(errorOf(berta, KXLP_LIST_JOBS, jobs), 0);
    EXPECT_EQ(errorOf(carl, KXLP_CHECK_BACKUPS, {}), 0);
    const int id = itemNamed(anna, TYPE_USERACCOUNT, "Users").id;
    auto users = storedItem<TYPE_USERACCOUNT>(anna, id);
    // Decimal 700 is octal 01274, more than the nine bits of 0777, so the server can tell the slip
    // and turns the whole list down.
    users.back().mask = 700;  // typed as kxclient's masks are
    EXPECT_EQ(errorOf(anna, KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)}),
              KXLP_ERR_FAILED);
    users.back().mask = 0;
    // The uid stays the same, and it is by this that the session still knows its user.
    users.front().name = "bertha";
    anna.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(errorOf(berta, KXLP_LIST_JOBS, jobs), 0) << "who is renamed stays logged in";
    // Berta goes, which leaves anna and carl. Carl's group becomes his own number, so he remains a
    // user but leaves group 0.
    users.erase(users.begin());
    users.back().gid = users.back().uid;
    anna.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(errorOf(berta, KXLP_LIST_JOBS, jobs), KXLP_ERR_PERMISSION);
    // Carl may still list jobs, but the check of the backups, which he was allowed before, is
    // refused on the same connection.
    EXPECT_EQ(errorOf(carl, KXLP_LIST_JOBS, jobs), 0);
    EXPECT_EQ(errorOf(carl, KXLP_CHECK_BACKUPS, {}), KXLP_ERR_PERMISSION);

    // Nobody gets the number of a removed user, whose jobs and set-ups still carry it.
    const int former = users.back().uid;
    // Carl was added last, so a number worked out from the remaining list alone might be his
    // again.
    users.pop_back();
    anna.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(server.client("--user anna adduser dora" + typing("first")), "");
    // Dora is the newest user and therefore the last in the stored list.
    EXPECT_NE(storedItem<TYPE_USERACCOUNT>(anna, id).back().uid, former);
    EXPECT_EQ(server.end(SIGTERM), 0);

    // The server starts anew on the same installation, with other arguments; the users and secure
    // mode are still there.
    server.start({"-safe", "etc/kx.conf"});
    SERVERCONNECTION owner("localhost", server.port), dora("localhost", server.port);
    // This login gives the path of a key file as the name and its contents as the password, so it
    // works for whoever can read the files of the installation, without being in the user list.
    owner.login("lock/owners-key", contentOf(server.root / "lock/owners-key"));
    dora.login("dora", "first");
    // This list was read before dora was added and holds anna alone, so putting it removes dora
    // while she is connected.
    owner.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(errorOf(dora, KXLP_LIST_JOBS, jobs), KXLP_ERR_PERMISSION);
    EXPECT_EQ(errorOf(owner, KXLP_CHECK_BACKUPS, {}), 0) << "who is no user stays logged in";
    // With an address given, the client doesn't use the key and is refused; without one, the next
    // line gets through and sets anna's password to "third".
    EXPECT_THAT(server.client("password anna" + address + typing("third")), testing::HasSubstr("doesn't permit this"));
    EXPECT_EQ(server.client("password anna" + typing("third")), "") << "its key lies in the installation";
    EXPECT_EQ(server.end(SIGTERM), 0);
    server.start();
    // After a normal start the plain command is refused even on the installation itself, and anna
    // has to log in with her new password.
    EXPECT_THAT(server.client("secure off"), testing::HasSubstr("doesn't permit this"));
    EXPECT_EQ(server.client("--user anna secure off" + typing("third")), "");
    // Secure mode is off again, so a client without a login gets an answer.
    EXPECT_EQ(server.client("jobs"), "");
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// A put may carry the version that the client has read, and fails if the item has changed since.
// The second half checks the same with eight command-line clients that extend one user list
// together.
TEST(Clients, loseNoChangeThatAnotherMakesAtTheSameTime)
{
    INSTALLATION server(plotter);
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    // This keeps the version as it was before the first put. The second put uses it again and is
    // out of date by then.
    const DBASEFILEINFO paper = itemNamed(client, TYPE_MEDIASETUP, "Paper");
    const auto put = [&](std::uint64_t version, double width) {
        return errorOf(
            client, KXLP_PUT_ITEM,
            {one<TYPE_DBREQUEST>({.id = paper.id, .version = version}), one<TYPE_MEDIASETUP>({.sheet_width = width})});
    };
    EXPECT_EQ(put(paper.version, 1), 0);
    EXPECT_EQ(put(paper.version, 2), KXLP_ERR_FAILED) << "it has changed since";
    // The failed put left nothing behind: the width is still that of the first.
    EXPECT_EQ(storedItem<TYPE_MEDIASETUP>(client, paper.id).sheet_width, 1);
    // Reading the item again gives the present version, and with it the put goes through.
    EXPECT_EQ(put(itemNamed(client, TYPE_MEDIASETUP, "Paper").version, 3), 0);
    // Version 0 turns the comparison off and overwrites whatever is there.
    EXPECT_EQ(put(0, 4), 0) << "of a client that doesn't ask";

    std::ofstream(server.root / "password") << "secret\n";
    std::vector<std::jthread> at_once;
    // Each thread takes a copy of the number, since the loop goes on while the threads run.
    for (int user = 0; user < 8; ++user)
        at_once.emplace_back([&, user] {
            server.client("adduser user" + std::to_string(user) + " < '" + (server.root / "password").string() + "'");
        });
    // Destroying a jthread joins it, so all eight clients have finished before the users are
    // counted.
    at_once.clear();
    const std::string users = server.client("users");
    // One line for each user: fewer than eight would mean that one client had overwritten the list
    // of another.
    EXPECT_EQ(std::ranges::count(users, '\n'), 8) << users;
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Follows a chart from the print through its results to the history, then tries a measuring
// plug-in that doesn't exist and a server that is killed in the middle. The charts that the server
// stores for a print must disappear in each case.
TEST(Clients, haveChartsPrintedAndMeasured)
{
    INSTALLATION server;
    fs::create_directories(server.root / "lib/readers");
    // The plug-in is put in place before the server starts, under the name that the page set-up
    // gives below.
    fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/lib/readers/test_instrument.so",
                  server.root / "lib/readers/test_instrument.so");
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const DBASEFILEINFO setup =
        client.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})})
            .at(0);
    // The set-up is changed in this copy alone and travels with each print request; the stored
    // item stays as it is.
    PAGESETUP pagesetup = client.askFor<TYPE_PAGESETUP>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = setup.id})});
    pagesetup.measuring_file_name = "test_instrument.so";
    const CALCHECKCHART chart{
        .name = "Two patches",
        .patches_per_row = 2,
        .patches = {{.name = "paper", .flags = COLOUR_LAB, .L = 95}, {.name = "grey", .flags = COLOUR_LAB, .L = 50}}};
    // Refers to the page set-up and doesn't copy it, so a measuring_file_name changed later holds
    // for the next print.
    const auto print = [&] {
        return unsigned(client
                            .askFor<TYPE_INTVALUE>(KXLP_PRINT_CALCHECK_CHART,
                                                   {one<TYPE_PAGESETUP>(pagesetup), one<TYPE_KXJOB>({.name = "Strip"}),
                                                    one<TYPE_CALCHECKCHART>(chart)})
                            .value);
    };
    const unsigned id = print();
    const PACKETITEM wanted = one<TYPE_JOBREQUEST>({.job_id = id}), listed = one<TYPE_JOBIDLIST>({{id}});
    // The printed file shows that the job was rendered. The test stops with the server's log if it
    // doesn't appear, as the rest needs this job.
    ASSERT_TRUE(waitUntil([&] {
        return fs::exists(server.root / "prints" / ("Strip_" + std::to_string(id) + ".ep2"));
    })) << server.log();
    EXPECT_TRUE(waitUntil([&] { return namesOf(client, TYPE_CALCHECKCHART).empty(); }))
        << "the chart was for this print alone";

    // Fetches the job anew each time, so the results read after the put are those that the server
    // stored.
    const auto chartPage = [&] {
        const KXJOB job = client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {wanted});
        return *std::ranges::find(job.output_pages, PAGE_CALCHECK, &RIPJOBPAGE::type);
    };
    RIPJOBPAGE page = chartPage();
    EXPECT_EQ(page.calcheck_chart->patches.size(), 2u);
    page.calcheck_results = {{.date = 1, .score = 98}};
    // This path is sent along with the results, and the server must take the results without it.
    page.files = {{.path = "/etc/passwd"}};
    const int settings =
        client
            .askFor<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})})
            .id;
    // The history is switched on before the results are sent, so that they leave a row in it.
    client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = settings}),
                               one<TYPE_SYSTEMSETTINGS>({.options = SETTING_CALCHECK_HISTORY})});
    // The results are sent once the job has reached the done queue.
    ASSERT_TRUE(waitUntil([&] { return client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {wanted}).queue == QUEUE_DONE; }));
    EXPECT_EQ(errorOf(client, KXLP_SET_JOB_CALCHECK_RESULTS, {listed, one<TYPE_RIPJOBPAGE>(page)}), 0);
    EXPECT_EQ(chartPage().calcheck_results.at(0).score, 98);
    EXPECT_TRUE(chartPage().files.empty()) << "a client's path in the server's record";

    const auto history = [&] {
        // The range from 1 to 1 takes in the date 1 that the result above was given.
        return client.askForAll<TYPE_JOBCALCHECKROW>(KXLP_GET_JOB_CALCHECK_HISTORY, {one<TYPE_DATERANGE>({1, 1})});
    };
    ASSERT_EQ(history().size(), 1u);
    EXPECT_EQ(history()[0].score, 98);
    // The list carries the number of a history row here, not that of a job; the next line gets the
    // job that belongs to the row.
    const PACKETITEM row = one<TYPE_JOBIDLIST>({{static_cast<unsigned>(history()[0].id)}});
    EXPECT_EQ(client.askFor<TYPE_KXJOB>(KXLP_GET_CALCHECK_HISTORY_JOBS, {row}).id, id);
    client.ask(KXLP_DELETE_JOB_CALCHECK_HISTORY, {row});
    EXPECT_TRUE(history().empty());

    pagesetup.measuring_file_name = "none.so";
    // The print is accepted and gets a number although the plug-in is missing. The failure comes
    // while rendering, so it is looked for in the log, and the job must be gone afterwards.
    const unsigned failed = print();
    EXPECT_TRUE(waitUntil([&] { return server.log().find("Job Strip failed to render") != std::string::npos; }));
    EXPECT_TRUE(waitUntil(
        [&] { return errorOf(client, KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = failed})}) == KXLP_ERR_FAILED; }));

    pagesetup.measuring_file_name = "test_instrument.so";
    const PACKETITEM interrupted = one<TYPE_JOBREQUEST>({.job_id = print()});
    // SIGKILL leaves the server no chance to tidy up, so whatever the print had stored is still
    // there at the next start.
    server.end(SIGKILL);
    server.start();
    // The old connection ended with the server that was killed.
    SERVERCONNECTION after("localhost", server.port);
    // How far the job got before the kill is a matter of time, so both outcomes are allowed. If
    // the job is there, it must have exactly one chart page; if not, its chart must be cleared
    // away in the end.
    if (errorOf(after, KXLP_GET_JOB, {interrupted}) == 0) {  // it was rendered already
        const KXJOB job = after.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {interrupted});
        EXPECT_EQ(std::ranges::count(job.output_pages, PAGE_CALCHECK, &RIPJOBPAGE::type), 1) << "an empty page";
    } else {
        EXPECT_TRUE(waitUntil([&] { return namesOf(after, TYPE_CALCHECKCHART).empty(); }))
            << "it may be printed just now";
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}
