// The server as client programs meet it.
#include "tests/support/documents.h"
#include "tests/support/installation.h"
#include "tests/support/peers.h"
#include "tests/support/requests.h"

#include "kxlib/items/input.h"
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/items/records.h"
#include "kxlib/items/user.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/crypto.h"
#include "kxlib/system/plain_text.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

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

TEST(Clients, readAndChangeOnlyWhatTheyMay)
{
    INSTALLATION server(plotter);
    server.start();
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
    add(*chief, "Groups", one<TYPE_USERGROUP>({{.gid = 1, .name = "Printers", .members = {CARL}}}));
    const auto follower = connect("");
    follower->ask(KXLP_START_LOG_SESSION, {one<TYPE_DBREQUEST>({.value = 1})});
    const DBASEFILEINFO settings =
        chief
            ->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS,
                                            {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})})
            .at(0);
    SYSTEMSETTINGS secure =
        chief->askFor<TYPE_SYSTEMSETTINGS>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = settings.id})});
    secure.options |= SETTING_SECURE_MODE;
    ASSERT_EQ(
        errorOf(*chief, KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = settings.id}), one<TYPE_SYSTEMSETTINGS>(secure)}),
        0);
    EXPECT_EQ(errorOf(*chief, KXLP_LOGIN, {one<TYPE_DBREQUEST>({.id = -1, .name = "root"})}), KXLP_ERR_PERMISSION)
        << "no password";

    auto anna = connect("anna"), berta = connect("berta"), carl = connect("carl"), dora = connect("dora"),
         nobody = connect(""), root = connect("root");
    const DBASEFILEINFO media = add(*anna, "Secret paper", one<TYPE_MEDIASETUP>({.sheet_width = 42}));  // mask 0740
    // mask 0774
    const DBASEFILEINFO source = add(*dora, "Source", one<TYPE_INPUTFILTER>({.user_name = "u", .password = "secret"}));
    const KXKEY_ELEMENT plots =
        root->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})})
            .at(0)
            .key;
    const std::string file = server.root / "plot.dat";
    std::ofstream(file) << "plot";
    chief->login("root", "root's");
    const INTVALUE job = anna->askFor<TYPE_INTVALUE>(
        KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({.pagesetup_key = plots, .name = "plot.dat", .media_key = media.key})},
        file);

    // A page set-up lets Dora print on Anna's paper, but not look at it.
    const DBASEFILEINFO printer =
        root->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PRINTER})})
            .at(0);
    const KXKEY_ELEMENT open_setup =
        add(*root, "Open", one<TYPE_PAGESETUP>({.printer_key = printer.key, .options2 = 4096, .media_key = media.key}))
            .key;
    const INTVALUE doras = dora->askFor<TYPE_INTVALUE>(
        KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({.pagesetup_key = open_setup, .name = "plot.dat"})}, file);
    const auto copiesIn = [&](SERVERCONNECTION& client) {
        const KXJOB seen =
            client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = unsigned(doras.value)})});
        return int(bool(seen.media)) + int(bool(seen.pagesetup));
    };
    EXPECT_TRUE(waitUntil([&] { return copiesIn(*root) == 2; }, 10s));
    EXPECT_EQ(copiesIn(*dora), 0);

    constexpr int refused = KXLP_ERR_PERMISSION;
    const PACKETITEM borrowing = one<TYPE_DESTINATION>(
        {.plugin_file_name = "folder.so", .settings_key = itemNamed(*root, TYPE_USERGUI, "Folder options").key});
    const int own_destination = add(*dora, "Dora's", one<TYPE_DESTINATION>({.plugin_file_name = "folder.so"})).id;
    const auto item = [](unsigned storage_class, int id, int value = 0) {
        return one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = id, .value = value});
    };
    const PACKETITEM new_media = one<TYPE_MEDIASETUP>({.sheet_width = 1}),
                     new_users = one<TYPE_USERACCOUNT>({{.uid = DORA, .gid = 0, .name = "dora"}});
    const PACKETITEM wanted_job = one<TYPE_JOBREQUEST>({.job_id = unsigned(job.value)}),
                     wanted_jobs = one<TYPE_JOBIDLIST>({{unsigned(job.value)}});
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
    for (const auto& c : cases) {
        EXPECT_EQ(errorOf(*nobody, c.command, c.items, c.file), c.nobody) << c.what;
        EXPECT_EQ(errorOf(*dora, c.command, c.items, c.file), c.dora) << c.what;
        EXPECT_EQ(errorOf(*carl, c.command, c.items, c.file), c.carl) << c.what;
        EXPECT_EQ(errorOf(*berta, c.command, c.items, c.file), c.berta) << c.what;
        EXPECT_EQ(errorOf(*anna, c.command, c.items, c.file), c.anna) << c.what;
    }

    const PACKETITEM folder = item(0, own_destination), closed = item(0, own_destination, 0700);
    dora->ask(KXLP_PUT_DESTINATION_CUSTOM_DATA, {folder, dora->ask(KXLP_GET_DESTINATION_CUSTOM_DATA, {folder}).at(0)});
    const int its_settings = dora->askFor<TYPE_DBASEFILEINFO>(KXLP_GET_CUSTOM_DATA_INFO, {folder}).id;
    EXPECT_EQ(errorOf(*anna, KXLP_GET_ITEM, {item(0, its_settings)}), 0);
    dora->ask(KXLP_CHMOD_ITEM, {closed});
    EXPECT_EQ(errorOf(*anna, KXLP_GET_ITEM, {item(0, its_settings)}), refused) << "it was closed with the destination";

    // Every command but those of the session needs a login.
    for (unsigned command = 4; command <= 183; ++command) {
        if (command == KXLP_LOGIN) continue;
        const bool open = command == KXLP_GET_SESSION_ID || command == KXLP_GET_PRODUCT_INFO ||
                          (command >= KXLP_GET_SERVER_ID && command <= KXLP_LIST_NOTIFY_EVENTS);
        const int error = errorOf(
            *nobody, command,
            {item(0, printer.id, 1), wanted_job, wanted_jobs, one<TYPE_DATERANGE>({}), one<TYPE_PLUGINREQUEST>({})});
        if (error != KXLP_ERR_UNKNOWN_COMMAND) {
            EXPECT_EQ(error, open ? 0 : refused) << "command " << command;
        }
    }
    root->ask(KXLP_GET_CUSTOM_DATA_INFO, {item(0, printer.id)});  // logs a line
    root->ask(KXLP_PUT_ITEM, {item(0, settings.id), one<TYPE_SYSTEMSETTINGS>(secure)});
    while (const std::optional<KXPACKET> push = follower->nextPush(1s))
        for (const PACKETITEM& told : push->items) {
            if (const LOGMESSAGE* const line = told.get<TYPE_LOGMESSAGE>()) {
                EXPECT_EQ(line->text.find("Unhandled"), std::string::npos) << "a session from before secure mode";
            }
            if (const CHANGERECORD* const changes = told.get<TYPE_CHANGERECORD>()) {
                EXPECT_TRUE(changes->jobs.empty() && std::ranges::count(changes->items_added, media.id) == 0);
            }
        }

    const auto digests = [&](SERVERCONNECTION& client) {
        const auto list = client.askFor<TYPE_USERACCOUNT>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = users.id})});
        return std::ranges::count_if(list, [](const USERACCOUNT& user) { return !user.password_digest.empty(); });
    };
    EXPECT_EQ(digests(*anna), 0);
    EXPECT_EQ(digests(*nobody), 0);
    EXPECT_EQ(digests(*root), 5);
    const auto password = [&](SERVERCONNECTION& client) {
        return client.askFor<TYPE_INPUTFILTER>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = source.id})}).password;
    };
    EXPECT_EQ(password(*anna), "");
    EXPECT_EQ(password(*dora), "secret");
    ASSERT_EQ(errorOf(*dora, KXLP_PUT_ITEM,
                      {one<TYPE_DBREQUEST>({.id = source.id}), one<TYPE_INPUTFILTER>({.user_name = "v"})}),
              0);
    EXPECT_EQ(password(*dora), "secret") << "an empty one keeps it";
    const auto list = root->askFor<TYPE_USERACCOUNT>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = users.id})});
    EXPECT_EQ(list.at(1).password_digest, digest("anna")) << "the old digest was replaced";
    EXPECT_EQ(server.log().find("anna's"), std::string::npos) << "a password in the log";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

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
    EXPECT_EQ(namesOf(j4, TYPE_SYSTEMSETTINGS).size(), 1u);
    EXPECT_EQ(errorOf(other, KXLP_DELETE_ITEM, {one<TYPE_DBREQUEST>({.id = paper.id})}), KXLP_ERR_FAILED);
    add(other, "Other paper", one<TYPE_MEDIASETUP>({}));
    const std::optional<KXPACKET> push = j4.nextPush(10s);
    ASSERT_TRUE(push);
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
    for (int i = 0; i < 200; ++i) {
        clients.push_back(std::make_unique<SERVERCONNECTION>("localhost", server.port));
        clients.back()->ask(KXLP_GET_SESSION_ID);  // answered: it is on the server's list
    }
    const auto silent = [&] {
        const int socket = KX_connect("localhost", server.port, SOCK_STREAM, 10s);
        const int small = 4096;
        ::setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
        return socket;
    };
    int deaf = silent(), listener = silent();
    const std::vector<unsigned char> question =
        KXPacketBytes({.request_id = 2,
                       .command = KXLP_GET_ITEM,
                       .items = {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS, .id = 2})}});
    while (KX_send(deaf, question.data(), question.size(), 200ms) == 0) {}
    const std::vector<unsigned char> follow = KXPacketBytes(
        {.request_id = 2, .command = KXLP_START_LOG_SESSION, .items = {one<TYPE_DBREQUEST>({.value = 1})}});
    ASSERT_EQ(KX_send(listener, follow.data(), follow.size(), 10s), 0);
    const int printer =
        clients[0]
            ->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PRINTER})})
            .at(0)
            .id;
    // each logs a line
    for (int i = 0; i < 60000; ++i) clients[0]->ask(KXLP_GET_CUSTOM_DATA_INFO, {one<TYPE_DBREQUEST>({.id = printer})});

    for (int round = 0; round < 3; ++round) {
        const int id = add(*clients[0], "Paper " + std::to_string(round), one<TYPE_MEDIASETUP>({})).id;
        int told = 0;
        for (const auto& client : clients)
            for (std::optional<KXPACKET> push; (push = client->nextPush(20s));) {
                const CHANGERECORD* const changes = push->items.at(0).get<TYPE_CHANGERECORD>();
                if (!changes || std::ranges::find(changes->items_added, id) == changes->items_added.end()) continue;
                ++told;
                break;
            }
        EXPECT_EQ(told, 200);
    }
    const auto stop = std::chrono::steady_clock::now();
    EXPECT_EQ(server.end(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - stop, 20s) << "a stop waited for those that don't read";
    KX_closesocket(deaf);
    KX_closesocket(listener);
}

TEST(Clients, hearOfFurtherChangesTogetherAndOfQuietOnesNot)
{
    std::string items = plotter;
    const std::string no_pause = R"("broadcast_pacing": 0)";
    items.replace(items.find(no_pause), no_pause.size(), R"("broadcast_pacing": 10)");  // a busy disk takes seconds
    INSTALLATION server(items);
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const int paper = itemNamed(client, TYPE_MEDIASETUP, "Paper").id;
    const auto nextChanges = [&] { return *client.nextPush(30s).value().items.at(0).get<TYPE_CHANGERECORD>(); };
    const auto start = std::chrono::steady_clock::now();
    const int told_at_once = add(client, "Told at once", one<TYPE_MEDIASETUP>({})).id;
    while (std::ranges::count(nextChanges().items_added, told_at_once) == 0) {}

    client.ask(KXLP_PUT_ITEM_QUIET, {one<TYPE_DBREQUEST>({.id = paper}), one<TYPE_MEDIASETUP>({.sheet_width = 1})});
    const int first = add(client, "First", one<TYPE_MEDIASETUP>({})).id,
              second = add(client, "Second", one<TYPE_MEDIASETUP>({})).id;
    for (const char* name : {"Third", "Fourth"})
        client.ask(KXLP_RENAME_ITEM, {one<TYPE_DBREQUEST>({.id = first, .name = name})});
    client.ask(KXLP_DELETE_ITEM, {one<TYPE_DBREQUEST>({.id = second})});
    const CHANGERECORD expected{.mask = KXLP_CHANGE_MEDIASETUPS,
                                .items_added = {first, second},
                                .items_removed = {second},
                                .items_renamed = {first}};
    EXPECT_TRUE(nextChanges() == expected);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// What somebody types who runs a print shop, and what he reads.
TEST(CommandLine, doesWhatAnOperatorNeeds)
{
    INSTALLATION server;
    server.start();
    std::ofstream(server.root / "pool.json") << R"({"members": [{"key": "White"}]})";
    std::ofstream(server.root / "curve.json") << R"({"curves": [{"table": [0, 50, 100]}]})";
    std::ofstream(server.root / "ticket.json") << "{}";
    std::ofstream(server.root / "dots.json") << R"({"ink_limits": [90], "bands": {"levels": 2}})";
    const std::string media = "'Glossy paper, 720 dpi'";
    const struct {
        const char* what;
        std::string command;
        std::vector<std::string> says, never = {};
    } lines[] = {
        {"printers", "printers", {"on", "SC-P9000"}},
        {"a printer off", "switch SC-P9000 off", {}, {"kxclient"}},
        {"upkeep, each once", "maintain SC-P9000", {"Print Nozzle Check Pattern", "Head Clean"}, {"head clean"}},
        {"a driver's function", "maintain SC-P9000 'Head Clean'", {}, {"kxclient"}},
        {"it waits once", "maintain SC-P9000 'Head Clean'", {}, {"kxclient"}},
        {"a nozzle check", "maintain SC-P9000 'print nozzle check pattern'", {}, {"kxclient"}},
        {"no such function", "maintain SC-P9000 Coffee", {"no function \"Coffee\""}},
        {"the queue",
         "jobs print",
         {"1  print      waiting     0 %  SC-P9000  Head Clean (printer SC-P9000 is switched off on this server)\n",
          "2  print      waiting     0 %  SC-P9000  Print Nozzle Check Pattern (printer SC-P9000 is switched off on this server)\n"},
         {"3  print"}},
        {"hold a queue", "hold print", {}, {"kxclient"}},
        {"held", "jobs print", {"held"}, {"waiting"}},
        {"on again", "switch SC-P9000 on", {}, {"kxclient"}},
        {"release one", "release 2", {}, {"kxclient"}},
        {"cancel the other", "cancel 1", {}, {"kxclient"}},
        {"settings by their labels", "settings media " + media, {"Ink Set", "8 Colour ", "Media Type", "| "}},
        {"change one", "settings media " + media + " 'platen gap=LARGE'", {}, {"kxclient"}},
        {"changed", "settings media " + media, {"Platen gap                   Large"}},
        {"not a choice",
         "settings media " + media + " 'Platen gap=Huge'",
         {"\"Platen gap\" can't be \"Huge\"; it can be Default | "}},
        {"not a setting",
         "settings media " + media + " Colour=red",
         {"There is no setting \"Colour\"; there are ", " | Platen gap | "}},
        {"another plug-in", "settings destination 'Folder prints' Folder=prints/out", {}, {"kxclient"}},
        {"a destination", "test 'Folder prints'", {"out is no folder"}},
        {"and back", "settings destination 'Folder prints' 'Folder = prints'", {}, {"kxclient"}},
        {"without the blank", "settings destination 'Folder prints'", {"Folder                       prints\n"}},
        {"names, not keys", "show pagesetup", {"\"printer_key\": \"SC-P9000\""}, {"\"copies\""}},
        {"all fields", "show --all pagesetup SC-P9000", {"\"copies\": 0"}},
        {"a curve in percent",
         "add separation-table Even '" + (server.root / "curve.json").string() + "'",
         {"Even"},
         {"kxclient"}},
        {"has 256 tones", "show separation-table Even", {"\"AAECAwQF", "/P3+/w==\""}},
        {"the other way round", "set separation-table Even 'curves=[{\"table\": [100, 0]}]'", {}, {"kxclient"}},
        {"no percentage",
         "set separation-table Even 'curves=[{\"table\": [0, 101]}]'",
         {"curves[0].table: not two or more numbers from 0 to 100"}},
        {"the last good one", "show separation-table Even", {"\"//79/Pv6", "AwIBAA==\""}},
        {"less ink",
         "add paper-profile Dry --media " + media + " '" + (server.root / "dots.json").string() + "'",
         {"Dry"},
         {"kxclient"}},
        {"of those that the printer has",
         "show paper-profile Dry",
         {"\"band_type\": 9", "\"levels\": 2", " 90\n"},
         {"\"levels\": 4"}},
        {"a new roll", "set media " + media + " supply_length=1181 supply_since=1", {}, {"kxclient"}},
        {"a copy", "copy media " + media + " Matte", {"Matte"}, {"kxclient"}},
        {"is another one", "show media Matte", {"driver_file_name"}, {"supply"}},
        {"not twice", "copy media " + media + " Matte", {"There is another media named \"Matte\""}},
        {"its settings", "settings media Matte 'Platen gap=Default'", {}, {"kxclient"}},
        {"are its own", "settings media " + media, {"Platen gap                   Large"}},
        {"a paper for another printer", "copy media Matte Cloth", {"Cloth"}, {"kxclient"}},
        {"of a model", "settings media Cloth 'Media Type=Canvas Satin'", {}, {"kxclient"}},
        {"that has it, too", "set media Cloth driver_file_name=drv-epson-sc-p9500.so", {"Print mode is"}, {"Media T"}},
        {"or not", "set media Cloth driver_file_name=drv-epson-sc-f9300.so", {"Paper type is now Fabric"}},
        {"has other settings", "settings media Cloth", {"Vertical line print mode"}, {"Platen gap"}},
        {"and stores them", "settings media Cloth 'Paper type=Rigid'", {}, {"kxclient"}},
        {"it is gone", "remove media Cloth", {"brings it back"}},
        {"which", "show media", {"Which one? `bin/kxclient items media`"}},
        {"a set-up for it", "copy pagesetup SC-P9000 Posters", {"Posters"}, {"kxclient"}},
        {"fields",
         "set pagesetup Posters media_key=Matte copies=3 options2-=0x1002 options2+=512 x_scale=0.5 measuring_file_name=7 printer_key=",
         {},
         {"kxclient"}},
        {"set",
         "show pagesetup Posters",
         {"\"media_key\": \"Matte\"", "\"copies\": 3", "\"options2\": 268435969", "\"x_scale\": 0.5", "\"7\"",
          "\"intent\": 1"},
         {"printer_key"}},
        {"switches by name", "set pagesetup Posters rotation=270 nesting=on hot_folder=on", {"rotation is now 270"}},
        {"are bits", "show pagesetup Posters", {"\"options1\": 320", "\"options3\": 516"}},
        {"a whole word",
         "set pagesetup Posters options2=32",
         {"hot_folder is now off", "raw_port is now on", "Its raw port is 91"},
         {"nesting"}},
        {"listed",
         "set pagesetup Posters",
         {"nesting              on ", "copies               3\n", "x_scale              50%\n"}},
        {"of the only item", "set system", {"status_pages         on ", "unknown_files        fail "}},
        {"checks are kept", "set system check_history=on", {"check_history is now on"}},
        {"a port that is taken",
         "set pagesetup Posters hot_folder=on tcp_port=" + std::to_string(server.port),
         {"hot_folder is now on", "no jobs come in by raw_port:\n", "used by the server"}},
        {"and a free one", "set pagesetup Posters tcp_port=" + std::to_string(server.port + 8), {}, {"kxclient"}},
        {"a folder that isn't allowed",
         "set pagesetup Posters drop_folder=/etc/in",
         {"no jobs come in by hot_folder:\n", "allowed_directories"}},
        {"a copy with its own port", "copy pagesetup Posters Flyers", {"Its raw port is"}, {"kxclient"}},
        {"and its own folder", "show pagesetup Flyers", {"Matte"}, {"/etc/in"}},
        {"no such value", "set pagesetup Posters rotation=45", {"rotation can be sheet | auto | 90"}},
        {"options without effect", "settings printer SC-P9000 'Platen gap=Large'", {"settings media " + media}},
        {"of a page set-up too", "settings pagesetup Posters", {"settings media 'Matte'"}},
        {"the example of the help",
         "settings media " + media + " 'Cutter Control= Auto Cutting Off '",
         {},
         {"kxclient"}},
        {"a choice that another one forbids",
         "addprinter White SC-S80600 --set 'Inks to use=Colour + White'",
         {"Added"}},
        {"is told", "settings media White 'Paper Type=Banner'", {"Inks to use is now Colour\n"}, {"kxclient"}},
        {"and refused",
         "settings media White 'Inks to use=Colour + Metallic'",
         {"\"Inks to use\" can't be \"Colour + Metallic\" with the other settings; it is \"Colour\""}},
        {"white toner",
         "addprinter Toner C941 --set 'Printer model=OKI C941/Pro9541/ES9541' --set 'Inks to use=CMYK + White'",
         {"Added"}},
        {"which black pages lack", "set media Toner colourspace=0", {"Inks to use is now CMYK\n"}, {"kxclient"}},
        {"RGB isn't printed at all", "set media Toner colourspace=1", {"it can be 2 (CMYK), "}},
        {"and why",
         "settings media Toner 'Inks to use=CMYK + White'",
         {"the colour space CMYK allows it: `bin/kxclient set media 'Toner' colourspace=2`"}},
        {"also of a new one",
         "addprinter Grey C941 --colours black --set 'Printer model=OKI C941/Pro9541/ES9541' --set 'Inks to use=CMYK + White'",
         {"Nothing was added", "--colours cmyk allows it"}},
        {"further inks",
         "addprinter More SC-P9000 --colours extended",
         {"beyond CMYK\n    --set 'Ink Set=8 Colour | K3"}},
        {"and their profile",
         "addprinter More SC-P9000 --colours extended --set 'Ink Set=Violet'",
         {"7 channels (Cyan, Magenta, Yellow, Black, Orange, Green, Violet)"}},
        {"which may separate the light inks",
         "addprinter Light SC-P9000 --colours ncolour",
         {"8 channels (Light Cyan, Cyan, Light Magenta, Magenta, Yellow, Light Grey, Grey, Black)"}},
        {"another name for it all",
         "rename printer Toner Laser",
         {"Renamed printer Toner", "Renamed destination Toner", "Renamed media Toner", "Renamed pagesetup Toner"}},
        {"with its options", "settings media Laser", {"Inks to use"}},
        {"which have the new name, too", "items usergui", {" Laser\n"}},
        {"a ticket", "add ticket Miller '" + (server.root / "ticket.json").string() + "'", {"Miller"}},
        {"for all that comes", "set pagesetup Posters jobticket_key=Miller", {}, {"prints with"}},
        {"decides its fields",
         "set pagesetup Posters calibration_check=on",
         {"prints with the calibration_check of its job ticket: `bin/kxclient set ticket 'Miller' 'calibration_check=on'`"}},
        {"and no others", "set pagesetup Posters mirror=on", {"mirror is now on"}},
        {"until it is removed", "remove ticket Miller", {"Pagesetup Posters no longer prints with it"}},
        {"then they count again",
         "set pagesetup Posters mirror=off calibration_check=on",
         {"calibration_check is now on"}},
        {"as before", "set pagesetup Posters calibration_check=off", {"calibration_check is now off"}},
        {"a pool", "add pool Alone '" + (server.root / "pool.json").string() + "'", {"Alone"}, {"kxclient"}},
        {"a printer retires",
         "removeprinter White",
         {"Removed pool Alone", "Removed printer White. `bin/kxclient restore printer ", "Removed media White"},
         {"kxclient:"}},
        {"with all that was its own", "items destination", {"Folder prints"}, {"White"}},
        {"a printer with a list", "addprinter Flat drv-cet-k2.so --resolution 498x300 127.0.0.1:1", {"Added"}},
        {"of resolutions", "printer Flat", {"Resolutions  498x300, 498x600"}},
        {"no such field", "set system slots=3", {"slots: there is no such field"}},
        {"a part of its name", "set pagesetup SC-P9000 scale=2", {"did you mean x_scale or y_scale? `bin"}},
        {"what is done otherwise", "set pagesetup SC-P9000 size=A2", {"type image_width=420mm, or"}},
        {"nor on paper, but in a page set-up",
         "set media " + media + " image_width=20",
         {"did you mean `bin/kxclient set pagesetup NAME 'image_width=20'`?"}},
        {"an option is no field",
         "set media " + media + " 'Platen gap=Large'",
         {"did you mean `bin/kxclient settings media " + media + " 'Platen gap=Large'`?"}},
        {"nor a field an option",
         "settings media " + media + " x_resolution=360",
         {"did you mean `bin/kxclient set media " + media + " 'x_resolution=360'`?"}},
        {"a comma", "set pagesetup Posters image_width=60,5cm", {"not a number; type 600mm, 60cm or 23.62in"}},
        {"within an item", R"(set pagesetup Posters 'logo={"x": "2,5cm"}')", {"logo.x: not a number; type 600mm"}},
        {"less than nothing", "set pagesetup Posters crop_top=-1cm", {"can't be below 0"}},
        {"lengths with units", R"(set pagesetup Posters crop_top=0.127m 'logo={"x": "254 mm"}')", {}},
        {"are stored in inches", "show pagesetup Posters", {"\"crop_top\": 5", "\"x\": 10"}},
        {"decided by the print mode",
         "set media Laser x_resolution=1440",
         {"print mode decides the resolution: `bin/kxclient settings media 'Laser'`"}},
        {"no such item", "set pagesetup Posters media_key=Glossy", {"There is no media \"Glossy\""}},
        {"no such printer", "removeprinter Roll", {"There is no printer \"Roll\""}},
        {"nor one to restore", "restore printer Roll", {"comes back by the key"}, {"kxclient items"}},
        {"no such option", "jobs --all", {"\"jobs\" has no option --all"}},
        {"remove", "remove media " + media, {"brings it back"}},
        {"removed", "settings media " + media, {"There is no media"}},
        {"a wrong class", "items printesr", {"There is no class of items named \"printesr\""}},
        {"a wrong command", "prnit x", {"There is no command \"prnit\"; did you mean print?"}},
        {"another word for it", "stop 1", {"did you mean cancel or switch?"}},
        {"an option that is a field", "print --width 60cm a.pdf", {"has no option --width; type image_width=60cm"}},
        {"too few words", "cancel", {"Usage: kxclient cancel NUMBER...|QUEUE"}},
        {"help", "help settings", {"kxclient settings media 'Glossy"}},
        {"a missing file", "print nothing.pdf", {"Can't read nothing.pdf: No such file"}},
        {"neither a file nor a field",
         "print --to SC-P9000 /etc/passwd image_widht=60cm",
         {"There is no file image_widht=60cm, and image_widht: there is no such field"}},
        {"a field with a path",
         "print --to SC-P9000 /etc/passwd pres_profile=match/cmyk.icc",
         {"pres_profile: there is no such field; `bin/kxclient set pagesetup 'SC-P9000'` names them"}},
        {"a size without its unit", "print --to SC-P9000 /etc/passwd image_width=600", {"such as image_width=600mm"}},
        {"half a scale", "print --to SC-P9000 /etc/passwd x_scale=50%", {"Also type y_scale=50%"}},
        {"an angle alone", "print --to SC-P9000 /etc/passwd rotation_angle=30", {"Also type rotation=free"}},
        {"a width below 0", "print --to SC-P9000 /etc/passwd image_width=-5cm", {"can't be below 0"}},
        {"what has an option", "print --to SC-P9000 /etc/passwd copies=3", {"type --copies '3'"}},
        {"what lasts", "print --to SC-P9000 /etc/passwd output_profile=a.icc", {"can't be chosen for one print"}},
        {"a folder behind a file",
         "print '" + (server.root / "pool.json").string() + "' /etc",
         {"Can't print /etc: it is a folder"},
         {"job"}},
        {"a file of one's own as a test", "print --test pool.json", {"There is no test print pool.json"}},
        {"no copies", "print --copies 0 pool.json", {"\"0\" is no number of copies"}},
        {"copies of an empty cell", "print --copies '' pool.json", {"\"\" is no number of copies"}},
        {"a command as a queue", "cancel print 1", {"name either queues or job numbers"}},
        {"a queue behind a job", "cancel 1 print", {"name either queues or job numbers"}},
        {"a printer as a queue", "cancel SC-P9000", {"`bin/kxclient cancel --from 'SC-P9000'` ends all its jobs"}},
        {"a preview in place of a document",
         "preview 1 '" + (server.root / "pool.json").string() + "'",
         {"pool.json is there already"}},
        {"plug-ins", "plugins destinations", {"rawsocket.so", "Raw socket Rev 1.0"}},
    };
    std::string removed;
    for (const auto& line : lines) {
        const std::string said = server.client(line.command);
        for (const std::string& text : line.says)
            EXPECT_NE(said.find(text), std::string::npos) << line.what << ": " << said;
        for (const std::string& text : line.never)
            EXPECT_EQ(said.find(text), std::string::npos) << line.what << ": " << said;
        if (line.command.starts_with("remove")) removed = said;
    }
    EXPECT_TRUE(std::filesystem::exists(server.root / "lib/databases/calcheck.db")) << "also before the first check";
    // "Removed. `kxclient restore 76 0123...` brings it back."
    const std::size_t from = removed.find("restore"), to = removed.find('`', from);
    ASSERT_NE(to, std::string::npos);
    EXPECT_NE(server.client(removed.substr(from, to - from)).find("Glossy"), std::string::npos);
    EXPECT_NE(server.client("settings media " + media).find("Platen gap                   Large"), std::string::npos)
        << "its settings came back, too";

    server.client("settings media " + media + " 'Platen gap=Default'");
    const std::string versions = server.client("versions media " + media);
    const std::size_t last = versions.rfind('\n', versions.rfind("its settings")) + 1;
    server.client("restore media " + media + ' ' + versions.substr(last, versions.find(' ', last) - last));
    EXPECT_NE(server.client("settings media " + media).find("Platen gap                   Large"), std::string::npos)
        << "an earlier version of the settings:\n"
        << versions;

    const std::string printed = server.client("print --test welcome.pdf");
    EXPECT_NE(printed.find("welcome is printed: "), std::string::npos) << printed;
    EXPECT_NE(printed.find("how it looks: "), std::string::npos) << printed;
    EXPECT_EQ(shell("stat -c '%a %g' '" + (server.root / "prints").string() + "'/* | sort -u | wc -l").output, "1\n")
        << "who may see a print file may see its picture";

    server.client("switch SC-P9000 off");
    auto waiting = std::async(std::launch::async, [&] { return server.client("print --test welcome.pdf"); });
    ASSERT_TRUE(waitUntil([&] { return server.client("jobs print").find("switched off") != std::string::npos; }));
    EXPECT_EQ(server.end(SIGTERM), 0);
    server.start();
    server.client("switch SC-P9000 on");
    EXPECT_THAT(waiting.get(), testing::HasSubstr("welcome is printed: ")) << "a restart ends the connection alone";

    const std::string failed = server.client("print '" + (server.root / "bin/kxclient").string() + "'");
    EXPECT_NE(failed.find("kxclient failed"), std::string::npos) << failed;
    EXPECT_THAT(server.client("jobs"), testing::ContainsRegex("failed  .*SC-P9000  kxclient \\(.+\\)\n"));
    const std::string sent = server.client("print --no-wait --to Flat --test welcome.pdf"),
                      number = std::to_string(std::atoi(sent.c_str() + sent.find("job ") + 4));
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs").find("(127.0.0.1 is busy") != std::string::npos; }));
    const auto moved = [&] { return server.client("move --from Flat SC-P9000").empty(); };
    EXPECT_TRUE(waitUntil(moved)) << "between two tries to connect";
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs done").find(number + "  done") != std::string::npos; }))
        << server.client("job " + number);

    if (::geteuid() == 0) {  // another user of the machine, who can't read a configuration that the server has made
        std::filesystem::permissions(server.root / "etc/kx.conf", std::filesystem::perms(0660));
        const std::string stranger =
            "setpriv --reuid=65534 --regid=65534 --clear-groups '" + (server.root / "bin/kxclient").string() + "' ";
        EXPECT_THAT(shell(stranger + "printers").output, testing::HasSubstr("kxclient --server localhost"));
        const std::string address = "--server localhost:" + std::to_string(server.port);
        const SHELLRESULT printed_too = shell(stranger + address + " print --test welcome.pdf");
        EXPECT_EQ(printed_too.status, 0) << printed_too.output;
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}

static std::string onTerminal(const INSTALLATION& server, const std::string& command,
                              const std::string& keyboard = "true")
{
    const std::string typed = "cd " + KXShellWord(server.root) + " && " + command;
    return shell(keyboard + " | SHELL=/bin/bash script -qec " + KXShellWord(typed) + " /dev/null").output;
}

// What scripts needn't read.
TEST(CommandLine, tellsOnATerminalWhatIsOftenMeantOtherwise)
{
    using testing::HasSubstr, testing::Not;
    INSTALLATION server;
    server.start();
    const auto type = [&](const std::string& command) { return onTerminal(server, command); };
    std::ofstream(server.root / "plan.ps") << "%!PS\n5 {showpage} repeat\n";
    std::ofstream(server.root / "exam.pdf") << document({"", ""});
    std::ofstream(server.root / "password") << "secret\n";
    server.client("switch SC-P9000 off");
    const std::string printed = server.client("print --no-wait " + KXShellWord(server.root / "plan.ps"));
    const std::string number = std::to_string(std::atoi(printed.c_str() + printed.find("job ") + 4));
    const auto jobsThatAre = [&](const std::string& status) {
        const std::string jobs = server.client("jobs");
        return std::ranges::count(jobs, '\n') == 5 ? countOf(jobs, "print      " + status) : 0;
    };
    ASSERT_TRUE(waitUntil([&] { return jobsThatAre("waiting") == 5; })) << server.client("jobs");
    for (const auto& [command, status] : {std::pair{"hold ", "held"}, {"release ", "waiting"}}) {
        const std::string told = type("bin/kxclient " + (command + number));
        EXPECT_EQ(jobsThatAre(status), 1) << told;
        const std::size_t rest = told.find("bin/kxclient");
        ASSERT_NE(rest, std::string::npos) << told;
        EXPECT_EQ(type(told.substr(rest, told.find('\r', rest) - rest)), "") << told;
        EXPECT_EQ(jobsThatAre(status), 5) << told;
    }

    server.client("copy media 'Glossy paper, 720 dpi' SC-P9000");
    server.client("adduser Tom < " + KXShellWord(server.root / "password"));
    const std::string without = "bin/kxclient show users --all | jq 'map(select(.name != \"";
    const struct {
        std::string command, says;
    } cases[] = {
        {"bin/kxclient preview plan.ps page.png", "print --no-wait --to PRINTER 'plan.ps'"},
        {"bin/kxclient removeprinter SC-P9000", "bin/kxclient cancel {"},
        {"true; bin/kxclient print --copies 3 exam.pdf & for i in {1..100}; do bin/kxclient jobs print | grep -q 'exam page 2' "
         "&& break; sleep 0.2; done; sleep 2; kill $!; bin/kxclient cancel --document $(bin/kxclient jobs | awk '/exam/ "
         "{print $1}')",
         "'exam.pdf' --pages $(printf '. %.0s' {1..3}) -- sets.pdf"},
        {"bin/kxclient set pagesetup SC-P9000 x_scale=2", "such as plan page 5; `bin/kxclient move --document"},
        {"bin/kxclient set pagesetup SC-P9000 x_scale=3", "print --to 'SC-P9000' x_scale=300% y_scale=100% FILE"},
        {"bin/kxclient set pagesetup SC-P9000 x_scale=200", "Type x_scale=200%, or x_scale=20000%"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=600mm",
         "bin/kxclient print --to 'SC-P9000' image_width=600mm FILE"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=60", "image_width is now 60 inches, 1524 mm"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=1524mm x_scale=150%",
         "image_width is now 60 inches, 1524 mm"},
        {"bin/kxclient set pagesetup SC-P9000 image_height=20",
         "stretched to 1524 x 508 mm. To keep their shape: `bin"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=9 image_height=9", "stretched to 228.6 x 228.6 mm"},
        {"bin/kxclient move " + number + " Baryta",
         "without SC-P9000's image_width=228.6mm image_height=228.6mm x_scale=150%."},
        {"bin/kxclient mask pagesetup SC-P9000 700", "bin/kxclient set pagesetup 'SC-P9000' hot_folder=off"},
        {"cp plan.ps 'plan#pages=2.ps'; bin/kxclient print plan#pages=2.ps", "count only in a hot folder"},
        {"bin/kxclient set media SC-P9000 output_profile=cmyk.icc && bin/kxclient set media SC-P9000 colourspace=0",
         "`bin/kxclient set media 'SC-P9000' output_profile=`"},
        {"bin/kxclient set pagesetup SC-P9000 crop_top=1cm", "Crops are measured on the page in its own size"},
        {"bin/kxclient set pagesetup SC-P9000 intent=0", "for RGB ones, such as photographs, intent_rgb counts"},
        {"bin/kxclient set pagesetup SC-P9000 rotation_angle=20", "no effect without rotation=free"},
        {"bin/kxclient set media SC-P9000 sheet_width=610mm", "the roll is taken to be 610 mm wide"},
        {"bin/kxclient settings media SC-P9000 'Media Type=Canvas'", "It prints with Photo Black; if"},
        {"bin/kxclient copy media SC-P9000 New; bin/kxclient set media New driver_file_name=drv-epson-sc-p9500.so "
         "sheet_width=610mm",
         "The roll's width isn't known now"},
        {"bin/kxclient copy media SC-P9000 \"Rag d'Arches\"", "such as 'Rag d'\\''Arches 2'"},
        {"bin/kxclient set media SC-P9000 sheet_width=420mm",
         "for i in 'Glossy paper, 720 dpi' 'Rag d'\\''Arches'; do bin/kxclient set media \"$i\" sheet_width=420mm; done"},
        {"bin/kxclient settings media SC-P9000 'Platen gap=Large'", "SC-P9000 prints on another media set-up: Glossy"},
        {without + "tom\"))' | bin/kxclient change users ''", "Nothing has changed"},
        {"bin/kxclient print --test welcome.pdf & sleep 2; kill $!", "bin/kxclient cancel --document"},
        {"bin/kxclient set pagesetup SC-P9000 image_height=0; bin/kxclient help print | grep '^ *bin/' | sed 's/poster.pdf/--no-wait --test welcome.pdf/' | sh -e",
         "welcome.pdf: job"},
        {"bin/kxclient addprinter Rag drv-cet-k2.so --resolution 498x300 socket://127.0.0.1:1", "switch 'Baryta' off"},
        {"bin/kxclient switch Baryta on", "switch 'Rag' off"},
    };
    server.client("addprinter Baryta drv-cet-k2.so --resolution 498x300 127.0.0.1:1");
    for (const auto& c : cases) EXPECT_THAT(type(c.command), HasSubstr(c.says));
    server.client("set media 'Glossy paper, 720 dpi' sheet_width=0");
    server.client("set pagesetup SC-P9000 image_width=0 image_height=0 crop_top=0 x_scale=1");
    std::ofstream(server.root / "label.ps")
        << "%!PS\n<</PageSize[4000 72]>>setpagedevice [/Separation /CutContour /DeviceCMYK "
           "{0 exch dup 0}] setcolorspace 1 setcolor 0 0 72 72 rectfill showpage\n";
    const auto beginOf = [&](const std::string& file) {  // until it could be printed
        return type("true; cp label.ps " + file + "; bin/kxclient print " + file +
                    " & for i in {1..100}; do bin/kxclient jobs print | grep -q " + file.substr(0, file.find('.')) +
                    " && break; sleep 0.2; done; sleep 2; kill $!");
    };
    EXPECT_THAT(beginOf("wide.ps"),
                testing::AllOf(HasSubstr("wide.ps gets 1411 mm wide"), HasSubstr("also this one while it waits"),
                               HasSubstr("wide.ps: The document's colour CutContour")))
        << "while it can still be cancelled";
    server.client("set media 'Glossy paper, 720 dpi' sheet_width=610mm");
    EXPECT_THAT(beginOf("turned.ps"), HasSubstr("turned.ps gets 25 x 1411 mm"));
    EXPECT_THAT(type("KXCLIENT_USER=Tom KXCLIENT_PASSWORD=secret bin/kxclient print --no-wait turned.ps"),
                Not(HasSubstr("An earlier print")))
        << "that isn't his";
    EXPECT_THAT(type("bin/kxclient print --no-wait turned.ps"),
                HasSubstr("An earlier print of turned hasn't ended; if this one replaces it: `bin/kxclient cancel"));
    EXPECT_THAT(
        type("bin/kxclient print --no-wait --to SC-P9000 plan.ps"),
        HasSubstr("An earlier print of plan hasn't ended; if this one replaces it: `bin/kxclient cancel --document " +
                  number + '`'))
        << "its first page is elsewhere";
    EXPECT_THAT(type(without + "Tom\"))' | bin/kxclient change users ''"), Not(HasSubstr("Nothing")));

    server.client("copy pagesetup SC-P9000 Wide");
    server.client("copy pagesetup SC-P9000 Posters");
    server.client("set pagesetup Posters mirror=on raw_port=on");
    EXPECT_THAT(type("bin/kxclient copy pagesetup SC-P9000 Posters"), HasSubstr("named \"Posters\", with mirror=on\r"));
    EXPECT_THAT(
        type("bin/kxclient set pagesetup SC-P9000 hot_folder=off"),
        HasSubstr("for i in 'Wide' 'Posters'; do bin/kxclient set pagesetup \"$i\" hot_folder=off raw_port=off; "));
    const std::string told = type("bin/kxclient mask printer SC-P9000 700");
    const std::size_t closing = told.find("for i in");
    ASSERT_NE(closing, std::string::npos) << told;
    EXPECT_THAT(type(told.substr(closing, told.find('\r', closing) - closing)), HasSubstr("raw_port is now off"));
    EXPECT_EQ(type("bin/kxclient mask printer SC-P9000 700"), "") << "all are closed";
    EXPECT_THAT(type("bin/kxclient copy pagesetup Posters Flyers"), HasSubstr("set pagesetup 'Flyers' hot_folder=on"));

    EXPECT_THAT(type("bin/kxclient cancel print"), HasSubstr("These are jobs of SC-P9000 and Baryta"));
    EXPECT_THAT(server.client("jobs print"), HasSubstr("plan")) << "they wait as before";
    EXPECT_THAT(type("bin/kxclient cancel --from SC-P9000"), HasSubstr("plan"));

    EXPECT_EQ(server.client("set pagesetup SC-P9000 image_width=50"), "") << "a script reads it";
    EXPECT_EQ(server.client("switch Baryta on"), "");
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(CommandLine, tellsOnATerminalWhatElseCanBeDoneWithAJob)
{
    using testing::HasSubstr, testing::Not;
    INSTALLATION server;
    server.start();
    const auto type = [&](const std::string& command) { return onTerminal(server, command); };
    // The number of the job whose line in the list has these texts; empty if there is none.
    const auto jobWith = [&](const std::string& status, const std::string& name) {
        return shell("cd " + KXShellWord(server.root) + " && bin/kxclient jobs | awk '/" + status + ".*" + name +
                     "/ {printf \"%s\", $1; exit}'")
            .output;
    };
    ASSERT_TRUE(waitUntil([&] { return std::filesystem::exists(server.root / "drop/SC-P9000"); }));
    server.drop("SC-P9000", "letter.docx", "Dear");
    std::ofstream(server.root / "endless.ps") << "%!PS\n{} loop\n";

    server.client("print --no-wait " + KXShellWord(server.root / "endless.ps"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("image +active", "endless").empty(); })) << server.client("jobs");
    const std::string endless = jobWith("active", "endless");
    EXPECT_THAT(type("bin/kxclient hold " + endless), HasSubstr("bin/kxclient switch 'SC-P9000' off"));
    EXPECT_THAT(type("bin/kxclient hold print"), HasSubstr("bin/kxclient switch PRINTER off"));
    server.client("cancel --document " + endless);

    server.client("print --test welcome.pdf");
    const std::string told = type("bin/kxclient release " + jobWith("done", "welcome"));
    const std::size_t again = told.find("bin/kxclient print");
    ASSERT_NE(again, std::string::npos) << told;
    EXPECT_THAT(type(told.substr(again, told.find('\r', again) - again)), HasSubstr("is printed"));

    server.drop("SC-P9000", "exam#copies=2#pages=2-3.pdf", document({"", "", "", ""}));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("done", "exam page 3").empty(); })) << server.client("jobs");
    const std::string exam = jobWith("done", "exam page 3");
    for (const std::string& command : {"move " + exam + " SC-P9000", "release " + exam}) {
        const std::string answer = type("bin/kxclient " + command);
        const std::size_t same = answer.find("qpdf");
        ASSERT_NE(same, std::string::npos) << answer;
        EXPECT_THAT(type(answer.substr(same, answer.find('\r', same) - same)), HasSubstr("some page 2 is printed"));
        const std::string page = jobWith("done", "some page 2");
        EXPECT_THAT(server.client("job " + page), HasSubstr("2, 2 printed")) << answer;
        EXPECT_EQ(jobWith("done", "some page 3"), "") << answer;
        server.client("cancel " + page);
    }
    server.client("cancel --document " + exam);

    server.client("addprinter Office drv-epson-wf-c869r.so");
    std::ofstream(server.root / "slides.pdf") << document({"0 0 960 540 re f"}, 960, 540);
    std::ofstream(server.root / "drawing.pdf") << document({"0 0 842 1191 re f"}, 842, 1191);
    for (const std::string name : {"slides", "drawing"}) {
        const std::string answer = type("bin/kxclient print --to Office " + name + ".pdf");
        const std::size_t whole = answer.find("bin/kxclient copy"), other = answer.find("To print", whole);
        ASSERT_LT(whole, other) << answer;
        EXPECT_EQ(answer.find("on A3:") < whole, name == "drawing") << answer;
        std::string commands = answer.substr(whole, other - whole);
        std::erase(commands, '\r');
        type(commands);
        EXPECT_TRUE(waitUntil([&] { return !jobWith("done", name).empty(); })) << server.client("jobs");
        EXPECT_THAT(server.client("jobs"), Not(HasSubstr("fit"))) << "all of it is printed";
        server.client("cancel done");
    }

    std::ofstream(server.root / "card.pdf") << document({"", ""}, 150, 240);
    for (const auto& [printed, says] :
         {std::pair{"Office --copies 6 card.pdf", "6 copies of 53 x 85 mm take a sheet each, and 10 fit side by side"},
          {"Office card.pdf card.pdf card.pdf card.pdf",
           "The first 6 pages of 53 x 85 mm take a sheet each, and 10 fit side by side: see \"Names from a list\""},
          {"SC-P9000 --copies 30 card.pdf", "30 copies of 53 x 85 mm take 2.5 m of the roll, and 21 fit side by side"}})
        EXPECT_THAT(type(std::string("bin/kxclient print --to ") + printed), HasSubstr(says));

    server.client("copy media 'Glossy paper, 720 dpi' Card");
    server.client("copy pagesetup SC-P9000 Half");
    server.client("set pagesetup Half x_scale=50% y_scale=50%");
    server.client("copy pagesetup Half Quarter");
    EXPECT_THAT(type("bin/kxclient print --to Half slides.pdf"),
                HasSubstr("gets 169 x 95 mm; its own size is 339 x 190"));
    std::ofstream(server.root / "full.pdf") << document({"0 0 9 9 re f"}, 3168, 90);  // as wide as the roll
    EXPECT_THAT(type("bin/kxclient print --to SC-P9000 full.pdf"), Not(HasSubstr("its own size")));
    server.client("switch SC-P9000 off");
    server.client("print --no-wait --to Half --media Card " + KXShellWord(server.root / "slides.pdf"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("print +waiting", "slides").empty(); })) << server.client("jobs");
    EXPECT_THAT(type("bin/kxclient move " + jobWith("print +waiting", "slides") + " Quarter"),
                HasSubstr("media_key='Card'"));
    server.client("print --no-wait --to SC-P9000 negative=on " + KXShellWord(server.root / "card.pdf"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("print +waiting", "card page 2").empty(); })) << server.client("jobs");
    EXPECT_THAT(type("bin/kxclient move --document " + jobWith("print +waiting", "card") + " Office"),
                HasSubstr("without negative=on, chosen for this print"));

    server.client("set pagesetup SC-P9000 nesting=on");
    server.client("print --no-wait --to SC-P9000 " + KXShellWord(server.root / "card.pdf"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("nest +waiting", "card page 2").empty(); })) << server.client("jobs");
    server.client("hold " + jobWith("nest +waiting", "card page 2"));
    server.client("flush SC-P9000");
    ASSERT_TRUE(waitUntil([&] { return !jobWith("nested +waiting", "card").empty(); })) << server.client("jobs");
    EXPECT_EQ(server.client("move --document " + jobWith("nested +waiting", "card") + " Half"), "")
        << "its sheet isn't printed yet";
    std::ofstream(server.root / "wall.pdf") << document({"0 0 2800 9000 re f"}, 2800, 9000);
    server.client("print --no-wait --to SC-P9000 " + KXShellWord(server.root / "wall.pdf"));
    EXPECT_TRUE(waitUntil([&] {
        const std::string wall = jobWith("render +active", "wall");
        return !wall.empty() &&
               server.client("preview " + wall + " /dev/null").find("still being drawn") != std::string::npos;
    }));
    EXPECT_TRUE(waitUntil([&] { return !jobWith("nest +waiting", "wall").empty(); })) << server.client("jobs");
    EXPECT_THAT(type("bin/kxclient jobs"), HasSubstr("bin/kxclient flush 'SC-P9000'"));
    EXPECT_THAT(server.client("jobs"), Not(HasSubstr("flush"))) << "a script reads it";

    ASSERT_TRUE(waitUntil([&] { return !jobWith("failed", "letter").empty(); })) << server.client("jobs");
    const std::string letter = jobWith("failed", "letter");
    EXPECT_THAT(onTerminal(server, "timeout --foreground -s INT 2 bin/kxclient cancel " + letter, "sleep 3"),
                HasSubstr("Ctrl-C"));
    EXPECT_EQ(jobWith("failed", "letter"), letter) << "its file may be the only one";
    EXPECT_EQ(server.client("cancel " + letter), "") << "a script doesn't think again";
    EXPECT_EQ(jobWith("failed", "letter"), "");

    server.drop("SC-P9000", "half.ps", "%!PS\nshowpage nothing");
    ASSERT_TRUE(waitUntil([&] { return !jobWith("failed", "half page 2").empty(); })) << server.client("jobs");
    ASSERT_TRUE(waitUntil([&] { return !jobWith("nest +waiting", "half").empty(); })) << server.client("jobs");
    server.client("cancel " + jobWith("waiting", "half") + ' ' + jobWith("failed", "half page 2"));
    EXPECT_NE(jobWith("cancelled", "half"), "") << "with the only copy of its file";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(CommandLine, setsUpUsersAndLogsThemIn)
{
    INSTALLATION server(plotter);
    server.start();
    for (const std::string password : {"first", "second", "third"})  // to log in, and for a new user
        std::ofstream(server.root / password) << password + '\n' + password + '\n';
    const auto typing = [&](const char* password) { return " < '" + (server.root / password).string() + "'"; };
    const std::string address = " --server=127.0.0.1:" + std::to_string(server.port);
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
    EXPECT_EQ(server.client("jobs"), "");
    server.client("mask pagesetup Plots 740");
    server.client("copy pagesetup Plots Drafts");
    EXPECT_EQ(server.client("items pagesetup --user berta" + typing("third")), "") << "the copy is closed, too";
    EXPECT_EQ(server.client("jobs --user berta" + typing("third")), "") << "whose password is another one";
    ::unsetenv("KXCLIENT_USER");
    ::unsetenv("KXCLIENT_PASSWORD");
    EXPECT_THAT(server.client("users"), testing::MatchesRegex("[0-9]+  berta                group [0-9]+\n"
                                                              "[0-9]+  anna                 superuser\n"
                                                              "[0-9]+  carl                 superuser\n"));

    // Who is removed, or no superuser any more, is so on open connections too.
    SERVERCONNECTION anna("localhost", server.port), berta("localhost", server.port), carl("localhost", server.port);
    anna.login("anna", "first");
    berta.login("berta", "third");
    carl.login("carl", "third");
    const std::vector<PACKETITEM> jobs = {one<TYPE_DBREQUEST>({.value = 1})};
    EXPECT_EQ(errorOf(berta, KXLP_LIST_JOBS, jobs), 0);
    EXPECT_EQ(errorOf(carl, KXLP_CHECK_BACKUPS, {}), 0);
    const int id = itemNamed(anna, TYPE_USERACCOUNT, "Users").id;
    auto users = storedItem<TYPE_USERACCOUNT>(anna, id);
    users.back().mask = 700;  // typed as kxclient's masks are
    EXPECT_EQ(errorOf(anna, KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)}),
              KXLP_ERR_FAILED);
    users.back().mask = 0;
    users.front().name = "bertha";
    anna.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(errorOf(berta, KXLP_LIST_JOBS, jobs), 0) << "who is renamed stays logged in";
    users.erase(users.begin());
    users.back().gid = users.back().uid;
    anna.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(errorOf(berta, KXLP_LIST_JOBS, jobs), KXLP_ERR_PERMISSION);
    EXPECT_EQ(errorOf(carl, KXLP_LIST_JOBS, jobs), 0);
    EXPECT_EQ(errorOf(carl, KXLP_CHECK_BACKUPS, {}), KXLP_ERR_PERMISSION);

    // Nobody gets the number of a removed user, whose jobs and set-ups still carry it.
    const int former = users.back().uid;
    users.pop_back();
    anna.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(server.client("--user anna adduser dora" + typing("first")), "");
    EXPECT_NE(storedItem<TYPE_USERACCOUNT>(anna, id).back().uid, former);
    EXPECT_EQ(server.end(SIGTERM), 0);

    server.start({"-safe", "etc/kx.conf"});
    SERVERCONNECTION owner("localhost", server.port), dora("localhost", server.port);
    owner.login("lock/owners-key", contentOf(server.root / "lock/owners-key"));
    dora.login("dora", "first");
    owner.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_USERACCOUNT>(users)});
    EXPECT_EQ(errorOf(dora, KXLP_LIST_JOBS, jobs), KXLP_ERR_PERMISSION);
    EXPECT_EQ(errorOf(owner, KXLP_CHECK_BACKUPS, {}), 0) << "who is no user stays logged in";
    EXPECT_THAT(server.client("password anna" + address + typing("third")), testing::HasSubstr("doesn't permit this"));
    EXPECT_EQ(server.client("password anna" + typing("third")), "") << "its key lies in the installation";
    EXPECT_EQ(server.end(SIGTERM), 0);
    server.start();
    EXPECT_THAT(server.client("secure off"), testing::HasSubstr("doesn't permit this"));
    EXPECT_EQ(server.client("--user anna secure off" + typing("third")), "");
    EXPECT_EQ(server.client("jobs"), "");
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Clients, loseNoChangeThatAnotherMakesAtTheSameTime)
{
    INSTALLATION server(plotter);
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const DBASEFILEINFO paper = itemNamed(client, TYPE_MEDIASETUP, "Paper");
    const auto put = [&](std::uint64_t version, double width) {
        return errorOf(
            client, KXLP_PUT_ITEM,
            {one<TYPE_DBREQUEST>({.id = paper.id, .version = version}), one<TYPE_MEDIASETUP>({.sheet_width = width})});
    };
    EXPECT_EQ(put(paper.version, 1), 0);
    EXPECT_EQ(put(paper.version, 2), KXLP_ERR_FAILED) << "it has changed since";
    EXPECT_EQ(storedItem<TYPE_MEDIASETUP>(client, paper.id).sheet_width, 1);
    EXPECT_EQ(put(itemNamed(client, TYPE_MEDIASETUP, "Paper").version, 3), 0);
    EXPECT_EQ(put(0, 4), 0) << "of a client that doesn't ask";

    std::ofstream(server.root / "password") << "secret\n";
    std::vector<std::jthread> at_once;
    for (int user = 0; user < 8; ++user)
        at_once.emplace_back([&, user] {
            server.client("adduser user" + std::to_string(user) + " < '" + (server.root / "password").string() + "'");
        });
    at_once.clear();
    const std::string users = server.client("users");
    EXPECT_EQ(std::ranges::count(users, '\n'), 8) << users;
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Clients, haveChartsPrintedAndMeasured)
{
    INSTALLATION server;
    fs::create_directories(server.root / "lib/readers");
    fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/lib/readers/test_instrument.so",
                  server.root / "lib/readers/test_instrument.so");
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const DBASEFILEINFO setup =
        client.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})})
            .at(0);
    PAGESETUP pagesetup = client.askFor<TYPE_PAGESETUP>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = setup.id})});
    pagesetup.measuring_file_name = "test_instrument.so";
    const CALCHECKCHART chart{
        .name = "Two patches",
        .patches_per_row = 2,
        .patches = {{.name = "paper", .flags = COLOUR_LAB, .L = 95}, {.name = "grey", .flags = COLOUR_LAB, .L = 50}}};
    const auto print = [&] {
        return unsigned(client
                            .askFor<TYPE_INTVALUE>(KXLP_PRINT_CALCHECK_CHART,
                                                   {one<TYPE_PAGESETUP>(pagesetup), one<TYPE_KXJOB>({.name = "Strip"}),
                                                    one<TYPE_CALCHECKCHART>(chart)})
                            .value);
    };
    const unsigned id = print();
    const PACKETITEM wanted = one<TYPE_JOBREQUEST>({.job_id = id}), listed = one<TYPE_JOBIDLIST>({{id}});
    ASSERT_TRUE(waitUntil([&] {
        return fs::exists(server.root / "prints" / ("Strip_" + std::to_string(id) + ".ep2"));
    })) << server.log();
    EXPECT_TRUE(waitUntil([&] { return namesOf(client, TYPE_CALCHECKCHART).empty(); }))
        << "the chart was for this print alone";

    const auto chartPage = [&] {
        const KXJOB job = client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {wanted});
        return *std::ranges::find(job.output_pages, PAGE_CALCHECK, &RIPJOBPAGE::type);
    };
    RIPJOBPAGE page = chartPage();
    EXPECT_EQ(page.calcheck_chart->patches.size(), 2u);
    page.calcheck_results = {{.date = 1, .score = 98}};
    page.files = {{.path = "/etc/passwd"}};
    const int settings =
        client
            .askFor<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})})
            .id;
    client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = settings}),
                               one<TYPE_SYSTEMSETTINGS>({.options = SETTING_CALCHECK_HISTORY})});
    ASSERT_TRUE(waitUntil([&] { return client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {wanted}).queue == QUEUE_DONE; }));
    EXPECT_EQ(errorOf(client, KXLP_SET_JOB_CALCHECK_RESULTS, {listed, one<TYPE_RIPJOBPAGE>(page)}), 0);
    EXPECT_EQ(chartPage().calcheck_results.at(0).score, 98);
    EXPECT_TRUE(chartPage().files.empty()) << "a client's path in the server's record";

    const auto history = [&] {
        return client.askForAll<TYPE_JOBCALCHECKROW>(KXLP_GET_JOB_CALCHECK_HISTORY, {one<TYPE_DATERANGE>({1, 1})});
    };
    ASSERT_EQ(history().size(), 1u);
    EXPECT_EQ(history()[0].score, 98);
    const PACKETITEM row = one<TYPE_JOBIDLIST>({{static_cast<unsigned>(history()[0].id)}});
    EXPECT_EQ(client.askFor<TYPE_KXJOB>(KXLP_GET_CALCHECK_HISTORY_JOBS, {row}).id, id);
    client.ask(KXLP_DELETE_JOB_CALCHECK_HISTORY, {row});
    EXPECT_TRUE(history().empty());

    pagesetup.measuring_file_name = "none.so";
    const unsigned failed = print();
    EXPECT_TRUE(waitUntil([&] { return server.log().find("Job Strip failed to render") != std::string::npos; }));
    EXPECT_TRUE(waitUntil(
        [&] { return errorOf(client, KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = failed})}) == KXLP_ERR_FAILED; }));

    pagesetup.measuring_file_name = "test_instrument.so";
    const PACKETITEM interrupted = one<TYPE_JOBREQUEST>({.job_id = print()});
    server.end(SIGKILL);
    server.start();
    SERVERCONNECTION after("localhost", server.port);
    if (errorOf(after, KXLP_GET_JOB, {interrupted}) == 0) {  // it was rendered already
        const KXJOB job = after.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {interrupted});
        EXPECT_EQ(std::ranges::count(job.output_pages, PAGE_CALCHECK, &RIPJOBPAGE::type), 1) << "an empty page";
    } else {
        EXPECT_TRUE(waitUntil([&] { return namesOf(after, TYPE_CALCHECKCHART).empty(); }))
            << "it may be printed just now";
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}
