// Every command of the client protocol: asked properly, and damaged. `./test --asan protocol` runs this with a daemon
// that tells of every wrong access.
#include "tests/support/installation.h"
#include "tests/support/requests.h"

#include "kxlib/net/socket.h"
#include "kxlib/system/crypto.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <sys/socket.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr const char* small_page =
    "%!PS\n<</PageSize[36 36]>>setpagedevice 0 0 1 0 setcmykcolor 9 9 18 18 rectfill showpage\n";

// The installation that the system comes with, and a plug-in for the kinds that it lacks.
struct SERVERWITHPLUGINS : INSTALLATION {
    SERVERWITHPLUGINS()
    {
        for (const char* folder : {"lib/bookfilters", "lib/effects"}) {
            fs::create_directories(root / folder);
            fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/settings_plugin.so", root / folder / "pages.so");
        }
        std::ofstream(page) << small_page;
    }
    const std::string page = root / "page.ps";
};

struct EXAMPLE {
    unsigned command;
    std::vector<PACKETITEM> items;
    unsigned answer = 0;  // type of the reply's items; 0: it has none
    int error = 0;
};

// A request of each command, about items that are stored for them and a job that has been printed.
std::vector<EXAMPLE> examples(SERVERCONNECTION& client, const std::string& page)
{
    const DBASEFILEINFO setup = itemNamed(client, TYPE_PAGESETUP, "SC-P9000"),
                        media = itemNamed(client, TYPE_MEDIASETUP, "Glossy paper, 720 dpi"),
                        printer = itemNamed(client, TYPE_PRINTER, "SC-P9000"),
                        folder = itemNamed(client, TYPE_DESTINATION, "Folder prints");
    const PACKETITEM wish = one<TYPE_JOBREQUEST>({.pagesetup_key = setup.key, .name = "page.ps"});
    const auto job = static_cast<unsigned>(client.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {wish}, page).value);
    const PACKETITEM of_job = one<TYPE_JOBREQUEST>({.job_id = job, .value = 1}), jobs = one<TYPE_JOBIDLIST>({{job}});
    EXPECT_TRUE(waitUntil([&] { return client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {of_job}).queue == QUEUE_DONE; }));

    const DBASEFILEINFO source = add(client, "Source", one<TYPE_INPUTFILTER>({.plugin_file_name = "pdf.so"})),
                        books = add(client, "Books", one<TYPE_BOOKFILTER>({.plugin_file_name = "pages.so"})),
                        effects = add(client, "Effects", one<TYPE_PAGESETUP>({.render_effects = {{"pages.so"}}})),
                        colours = add(client, "Colours", one<TYPE_KXCOMBOCOLOUR>({{.name = "Red"}})),
                        frames = add(client, "Frames", one<TYPE_DRAXELFRAME>({{.width = 1}})),
                        hosts = add(client, "Hosts", one<TYPE_HOSTTOUSER>({{.host = "desk"}})),
                        spare = add(client, "Spare", one<TYPE_JOBTICKET>({}));
    const auto about = [](const DBASEFILEINFO& item, int value = 0) {
        return one<TYPE_DBREQUEST>({.id = item.id, .value = value});
    };
    const auto plugin = [](unsigned kind, const char* name) {
        return one<TYPE_PLUGINREQUEST>({.kind = kind, .plugin_file_name = name});
    };
    const auto value = [](int value) { return one<TYPE_DBREQUEST>({.value = value}); };
    const auto stored = [&](const DBASEFILEINFO& item) { return client.ask(KXLP_GET_ITEM, {about(item)}).at(0); };
    const PACKETITEM nothing = value(0), driver = plugin(TYPE_OUTPUTDRIVERINFO, "drv-epson-sc-p9500.so"),
                     all_times = one<TYPE_DATERANGE>({});
    const PACKETITEM driver_settings = client.ask(KXLP_GET_DRIVER_CUSTOM_DATA, {about(media)}).at(0);
    const PACKETITEM folder_settings = client.ask(KXLP_GET_DESTINATION_CUSTOM_DATA, {about(folder)}).at(0);
    const PACKETITEM pages = one<TYPE_USERGUI>({.version = 2, .gadgets = {{.kind = UG_INTEGER, .id = 1, .value = 8}}});
    const PACKETITEM effect = one<TYPE_EFFECTREQUEST>({"pages.so", effects.id});
    return {
        {KXLP_LOGIN, {one<TYPE_DBREQUEST>({.id = -1}), one<TYPE_PATHENTRY>({"Desk"})}},
        {KXLP_GET_SESSION_ID, {nothing}, TYPE_INTVALUE},
        {KXLP_GET_SERVER_ID, {nothing}, TYPE_PATHENTRY},
        {KXLP_LIST_ACCESS_TYPES, {nothing}, TYPE_ACCESSTYPE},
        {KXLP_LIST_NOTIFY_EVENTS, {nothing}, TYPE_NOTIFYEVENT},
        {KXLP_GET_DISK_SPACE, {nothing}, TYPE_DISKSPACEINFO},
        {KXLP_GET_PRODUCT_INFO, {nothing}, TYPE_PRODUCTINFO},

        {KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PRINTER})}, TYPE_DBASEFILEINFO},
        {KXLP_GET_ITEM, {about(setup)}, TYPE_PAGESETUP},
        {KXLP_GET_ITEM_INFO, {about(setup)}, TYPE_DBASEFILEINFO},
        {KXLP_PUT_ITEM, {about(setup), stored(setup)}},
        {KXLP_PUT_ITEM_QUIET, {about(media), stored(media)}},
        {KXLP_ADD_ITEM,
         {one<TYPE_DBREQUEST>({.storage_class = TYPE_MEDIASETUP, .name = "Copy"}), stored(media)},
         TYPE_DBASEFILEINFO},
        {KXLP_RENAME_ITEM, {one<TYPE_DBREQUEST>({.id = spare.id, .name = "Ticket"})}},
        {KXLP_CHMOD_ITEM, {about(spare, 0700)}},
        {KXLP_PUT_ITEM, {about(spare), one<TYPE_JOBTICKET>({.intent = 1})}},
        {KXLP_LIST_ITEM_BACKUPS, {about(spare)}, TYPE_DBASEFILEINFO},
        {KXLP_DELETE_ITEM, {about(spare)}},
        {KXLP_UNDELETE_ITEMS,
         {one<TYPE_DBASEFILEINFO>({.storage_class = TYPE_JOBTICKET, .key = spare.key})},
         TYPE_DBASEFILEINFO},
        {KXLP_LIST_SUBLIST_NAMES, {about(colours)}, TYPE_PATHENTRY},
        {KXLP_LIST_SUBLIST_NAMES, {about(frames)}, TYPE_PATHENTRY},
        {KXLP_LIST_SUBLIST_NAMES, {about(hosts)}, TYPE_PATHENTRY},
        {KXLP_GET_CUSTOM_DATA_INFO, {about(media)}, TYPE_DBASEFILEINFO},
        {KXLP_GET_INPUT_STATE, {about(setup)}, TYPE_INTVALUE},
        {KXLP_CHECK_DATABASE, {nothing}},
        {KXLP_CHECK_BACKUPS, {nothing}},
        {KXLP_REPAIR_ITEMS, {one<TYPE_DBASEFILEINFO>(setup)}},
        {KXLP_LIST_BROKEN_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PRINTER})}},
        {KXLP_LIST_ICC_PROFILES, {one<TYPE_DBREQUEST>({.name = "monitors"})}, TYPE_ICCPROFILEINFO},
        {KXLP_GET_ICC_PROFILE, {one<TYPE_DBREQUEST>({.name = "monitors/sRGB.icc"})}, TYPE_ICCPROFILEDATA},

        {KXLP_LIST_JOBS, {value(QUEUE_DONE)}, TYPE_JOBIDLIST},
        {KXLP_GET_JOB, {of_job}, TYPE_KXJOB},
        {KXLP_GET_GONE_JOBS, {of_job}},
        {KXLP_GET_JOB_THUMBNAIL, {of_job}, TYPE_THUMBNAIL},
        {KXLP_SUBMIT_JOB, {wish}, TYPE_INTVALUE},
        {KXLP_LIST_TEST_PRINTS, {nothing}, TYPE_PATHENTRY},
        {KXLP_SUBMIT_TEST_PRINT, {wish}, 0, KXLP_ERR_FAILED},
        {KXLP_SET_JOB_STATUS, {jobs, one<TYPE_INTVALUE>({JOBSTATUS_WAITING})}, TYPE_LOGMESSAGE},  // it has ended
        {KXLP_SET_JOB_CALCHECK_RESULTS, {jobs, one<TYPE_RIPJOBPAGE>({.type = PAGE_CALCHECK})}, 0, KXLP_ERR_FAILED},
        {KXLP_MOVE_JOBS, {about(setup), jobs}, TYPE_JOBIDLIST},
        {KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>({{job + 1}})}, TYPE_JOBIDLIST},
        {KXLP_RUN_ITEM, {about(printer)}},
        {KXLP_GET_PRINTER_STATUS, {about(printer)}},
        {KXLP_GET_PRINTER_STATUS, {about(printer, 1)}, TYPE_INTVALUE},
        {KXLP_RUN_PRINTER_FUNCTION, {about(printer)}},
        {KXLP_RUN_NOZZLE_CHECK, {about(printer, 1)}},
        {KXLP_PRINT_CALCHECK_CHART,
         {one<TYPE_PAGESETUP>({.key = setup.key}), one<TYPE_KXJOB>({}), one<TYPE_CALCHECKCHART>({})},
         TYPE_INTVALUE},

        {KXLP_LIST_PLUGINS, {plugin(TYPE_BOOKFILTERINFO, "")}, TYPE_PLUGINENTRY},
        {KXLP_GET_PLUGIN_INFO, {driver}, TYPE_OUTPUTDRIVERINFO},
        {KXLP_GET_DRIVER_CUSTOM_DATA, {about(media)}, TYPE_USERGUI},
        {KXLP_GET_NEW_DRIVER_CUSTOM_DATA, {driver}, TYPE_USERGUI},
        {KXLP_PUT_DRIVER_CUSTOM_DATA, {about(media), driver_settings}, TYPE_USERGUI},
        {KXLP_UPDATE_DRIVER_CUSTOM_DATA, {about(media, CS_CMYK), driver_settings}, TYPE_USERGUI},
        {KXLP_GET_NEW_DENSITY_LUT, {about(media)}, TYPE_PAPERPROFILE},
        {KXLP_GET_INPUTFILTER_CUSTOM_DATA, {about(source)}, TYPE_USERGUI},
        {KXLP_GET_NEW_INPUTFILTER_CUSTOM_DATA, {plugin(0, "pdf.so")}, TYPE_USERGUI},
        {KXLP_PUT_INPUTFILTER_CUSTOM_DATA, {about(source), pages}},
        {KXLP_GET_DESTINATION_CUSTOM_DATA, {about(folder)}, TYPE_USERGUI},
        {KXLP_GET_NEW_DESTINATION_CUSTOM_DATA, {plugin(0, "folder.so")}, TYPE_USERGUI},
        {KXLP_PUT_DESTINATION_CUSTOM_DATA, {about(folder), folder_settings}, TYPE_USERGUI},
        {KXLP_TEST_DESTINATION, {about(folder)}, TYPE_PATHENTRY},
        {KXLP_GET_EFFECT_SETTINGS, {effect}, TYPE_USERGUI},
        {KXLP_PUT_EFFECT_SETTINGS, {effect, pages}, TYPE_USERGUI},
        {KXLP_GET_BOOKFILTER_CUSTOM_DATA, {about(books)}, TYPE_USERGUI},
        {KXLP_GET_NEW_BOOKFILTER_CUSTOM_DATA, {plugin(0, "pages.so")}, TYPE_USERGUI},
        {KXLP_PUT_BOOKFILTER_CUSTOM_DATA, {about(books), pages}, TYPE_USERGUI},
        {KXLP_TEST_BOOKFILTER, {about(books)}, TYPE_PATHENTRY},

        {KXLP_BEGIN_TRIAL, {nothing}},
        {KXLP_END_TRIAL, {value(1)}},

        {KXLP_POLL_INPUT, {about(source)}},
        {KXLP_POLL_BOOKFILTER, {about(books)}},
        {KXLP_LOCK_POLLING, {value(1)}},
        {KXLP_LOCK_BOOKFILTER_POLLING, {value(1)}},
        {KXLP_START_LOG_SESSION, {value(7)}},
        {KXLP_END_LOG_SESSION, {value(7)}},

        {KXLP_GET_JOB_CALCHECK_HISTORY, {all_times}},
        {KXLP_GET_MEDIA_CALCHECK_HISTORY, {all_times}},
        {KXLP_GET_CALCHECK_HISTORY_JOBS, {jobs}},
        {KXLP_GET_CALCHECK_HISTORY_MEDIAS, {jobs}},
        {KXLP_DELETE_JOB_CALCHECK_HISTORY, {jobs}, TYPE_JOBIDLIST},
        {KXLP_DELETE_MEDIA_CALCHECK_HISTORY, {jobs}, TYPE_JOBIDLIST},
    };
}

// Sends the bytes and nothing more; the replies that come until the server closes the connection.
std::vector<KXPACKET> repliesTo(unsigned port, const std::vector<unsigned char>& bytes)
{
    int socket = KX_connect("127.0.0.1", port, SOCK_STREAM, 60s);
    if (socket < 0) throw SERVERERROR("The server is gone");
    KX_send(socket, bytes.data(), bytes.size(), 60s);
    ::shutdown(socket, SHUT_WR);
    std::vector<KXPACKET> replies;
    const ABORTFLAG never = 0;
    for (KXPACKET packet;;) {
        pollfd ready{socket, POLLIN, 0};
        if (KXPoll({&ready, 1}, 60s, nullptr) <= 0)
            throw SERVERERROR("The server neither answers nor closes the connection");
        if (KXReadPacket(socket, packet, ~std::uint64_t{0}, never) != 0) break;
        if (packet.command != KXLP_PUSH_CHANGES && packet.command != KXLP_PUSH_MESSAGES)
            replies.push_back(std::move(packet));
    }
    KX_closesocket(socket);
    return replies;
}

std::vector<unsigned char> bytesOf(unsigned command, std::vector<PACKETITEM> items, unsigned request_id = 2)
{
    const std::string document = command == KXLP_SUBMIT_JOB ? "no known kind" : "";
    std::vector<unsigned char> bytes =
        KXPacketBytes({.request_id = request_id,
                       .header_word = 9,
                       .command = command,
                       .items = std::move(items),
                       .file_size = document.empty() ? std::nullopt : std::optional(document.size())});
    bytes.insert(bytes.end(), document.begin(), document.end());
    return bytes;
}

// Makes wrong requests of right ones.
class DAMAGE {
public:
    DAMAGE(std::vector<EXAMPLE> examples, unsigned seed) : examples_(std::move(examples)), random_(seed) {}

    std::vector<unsigned char> next()
    {
        EXAMPLE request = example();
        if (below(8) == 0) request.items = example().items;
        if (below(8) == 0) request.items.erase(request.items.begin() + static_cast<long>(below(request.items.size())));
        if (below(8) == 0) request.items.push_back(example().items.back());
        std::vector<unsigned char> bytes = bytesOf(request.command, std::move(request.items));
        // damage behind it mostly leaves a packet, whose values reach the handler
        constexpr std::size_t framing = 24 + 12 + 4;
        constexpr unsigned char edges[] = {0, 1, 0x7f, 0x80, 0xff};
        const std::size_t first = bytes.size() > framing && below(4) != 0 ? framing : 0;
        for (std::size_t n = below(4); n > 0; --n) {
            const std::size_t at = first + below(bytes.size() - first);
            // it stays that command
            if (at < 12 || at > 15) bytes[at] = below(2) ? edges[below(5)] : static_cast<unsigned char>(random_());
        }
        if (below(16) == 0) bytes.resize(below(bytes.size()));
        return bytes;
    }

private:
    std::size_t below(std::size_t limit) { return random_() % limit; }
    const EXAMPLE& example() { return examples_[below(examples_.size())]; }
    const std::vector<EXAMPLE> examples_;
    std::mt19937 random_;
};

}  // namespace

TEST(Protocol, answersEveryCommand)
{
    SERVERWITHPLUGINS server;
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    std::set<unsigned> asked;
    for (const EXAMPLE& example : examples(client, server.page)) {
        asked.insert(example.command);
        try {
            const std::vector<PACKETITEM> reply =
                client.ask(example.command, example.items, example.command == KXLP_SUBMIT_JOB ? server.page : "");
            EXPECT_EQ(reply.empty() ? 0 : reply[0].type(), example.answer) << "command " << example.command;
            EXPECT_EQ(example.error, 0) << "command " << example.command;
        } catch (const SERVERERROR& error) {
            EXPECT_EQ(error.code, example.error) << "command " << example.command << ": " << error.what();
        }
    }
    for (unsigned command = 0; command < 200; ++command)
        if (!asked.contains(command)) {
            EXPECT_EQ(errorOf(client, command, {}), KXLP_ERR_UNKNOWN_COMMAND) << "no example of command " << command;
        }

    const std::optional<PRODUCTINFO> discovered = KX_getProductInfo("localhost", server.port, 30s);
    ASSERT_TRUE(discovered);
    EXPECT_TRUE(*discovered == client.askFor<TYPE_PRODUCTINFO>(KXLP_GET_PRODUCT_INFO).at(0));
    EXPECT_EQ(discovered->port, server.port);
    EXPECT_EQ(client.askFor<TYPE_PATHENTRY>(KXLP_GET_SERVER_ID).path, contentOf(server.root / "etc/serverid"));
    for (const auto& [storage_class, name] :
         {std::pair{TYPE_OEMINFO, "Product"}, {TYPE_SYSTEMSETTINGS, "System settings"}}) {
        const PACKETITEM needed =
            one<TYPE_DBREQUEST>({.id = itemNamed(client, storage_class, name).id, .name = "Second"});
        EXPECT_EQ(errorOf(client, KXLP_DELETE_ITEM, {needed}), KXLP_ERR_FAILED) << name;
        EXPECT_EQ(errorOf(client, KXLP_ADD_ITEM, {needed, client.ask(KXLP_GET_ITEM, {needed}).at(0)}), KXLP_ERR_FAILED)
            << name;
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Protocol, keepsTheSettingsOfPluginsWithTheirItems)
{
    SERVERWITHPLUGINS server;
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const auto pages = [](int value, int version = 2) {
        return one<TYPE_USERGUI>(
            {.version = version, .gadgets = {{.kind = UG_INTEGER, .id = 1, .label = "Pages", .value = value}}});
    };
    const auto settingsStored = [&] { return std::ranges::count(namesOf(client, TYPE_USERGUI), "Books"); };
    const int id = add(client, "Books", one<TYPE_BOOKFILTER>({.plugin_file_name = "pages.so"})).id;
    const PACKETITEM books = one<TYPE_DBREQUEST>({.id = id});
    const auto current = [&] { return client.askFor<TYPE_USERGUI>(KXLP_GET_BOOKFILTER_CUSTOM_DATA, {books}); };

    EXPECT_EQ(current().gadgets.at(0).value, 4) << "the plug-in's own";
    EXPECT_TRUE(client.ask(KXLP_GET_CUSTOM_DATA_INFO, {books}).empty());
    EXPECT_EQ(errorOf(client, KXLP_PUT_BOOKFILTER_CUSTOM_DATA, {books, pages(-1)}), KXLP_ERR_SETTINGS_REFUSED);
    client.ask(KXLP_PUT_BOOKFILTER_CUSTOM_DATA, {books, pages(16, 1)});
    EXPECT_EQ(current().version, 2) << "values of an older layout come in the present one";
    EXPECT_EQ(current().gadgets.at(0).value, 16);
    EXPECT_EQ(client.askFor<TYPE_DBASEFILEINFO>(KXLP_GET_CUSTOM_DATA_INFO, {books}).name, "Books");

    SERVERCONNECTION j4("localhost", server.port);
    j4.login("", "", true);
    const DBASEFILEINFO j4_books = add(j4, "J4 books", one<TYPE_BOOKFILTER>({.plugin_file_name = "pages.so"}));
    j4.ask(KXLP_PUT_BOOKFILTER_CUSTOM_DATA, {one<TYPE_DBREQUEST>({.id = j4_books.id}), pages(8)});
    EXPECT_EQ(namesOf(j4, TYPE_USERGUI), std::vector<std::string>{"J4 books"}) << "seen by those who see the item";

    BOOKFILTER filter = storedItem<TYPE_BOOKFILTER>(client, id);
    filter.plugin_file_name = "other.so";
    client.ask(KXLP_PUT_ITEM, {books, one<TYPE_BOOKFILTER>(filter)});
    EXPECT_EQ(settingsStored(), 0) << "they say nothing to another plug-in";
    EXPECT_FALSE(storedItem<TYPE_BOOKFILTER>(client, id).settings_key.isSet());

    // A source that lets everybody in.
    KXLISTENER source;
    ASSERT_EQ(source.open(0, 1), 0);
    ABORTFLAG done = 0;
    std::jthread serving([&] {
        std::optional<KXPEER> peer = source.accept(60s, done);
        if (!peer) return;
        std::string answer = "220 Books\r\n";
        for (char line[256]; KX_send(peer->socket, answer.data(), answer.size(), 60s) == 0 &&
                             KX_recv(peer->socket, line, sizeof line, 60s, &done) > 0;)
            answer = line[0] == 'U' ? "230 Welcome\r\n" : line[0] == 'P' ? "257 \"/\"\r\n" : "221 Bye\r\n";
        KX_closesocket(peer->socket);
    });
    filter = {
        .address = "127.0.0.1:" + std::to_string(source.port()), .user_name = "anna", .plugin_file_name = "pages.so"};
    client.ask(KXLP_PUT_ITEM, {books, one<TYPE_BOOKFILTER>(filter)});
    EXPECT_EQ(client.askFor<TYPE_PATHENTRY>(KXLP_TEST_BOOKFILTER, {books}).path, "No books for anna");
    KXAbort(done);

    client.ask(KXLP_PUT_BOOKFILTER_CUSTOM_DATA, {books, pages(16)});
    EXPECT_EQ(settingsStored(), 1);
    client.ask(KXLP_DELETE_ITEM, {books});
    EXPECT_EQ(settingsStored(), 0);
    EXPECT_EQ(errorOf(client, KXLP_GET_CUSTOM_DATA_INFO, {books}), KXLP_ERR_FAILED);

    const PACKETITEM effect = one<TYPE_EFFECTREQUEST>(
        {"pages.so", add(client, "Effects", one<TYPE_PAGESETUP>({.render_effects = {{"pages.so"}}})).id});
    EXPECT_EQ(errorOf(client, KXLP_PUT_EFFECT_SETTINGS, {effect, pages(-1)}), KXLP_ERR_SETTINGS_REFUSED);
    EXPECT_EQ(std::ranges::count(namesOf(client, TYPE_USERGUI), "Effects"), 0) << "a refusal stores nothing";
    client.ask(KXLP_PUT_EFFECT_SETTINGS, {effect, pages(32)});
    EXPECT_EQ(errorOf(client, KXLP_PUT_EFFECT_SETTINGS, {effect, pages(-1)}), KXLP_ERR_SETTINGS_REFUSED);
    EXPECT_EQ(client.askFor<TYPE_USERGUI>(KXLP_GET_EFFECT_SETTINGS, {effect}).gadgets.at(0).value, 32);
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Protocol, tellsWhatIsWrongWithAPacket)
{
    INSTALLATION server;
    server.start();
    const PACKETITEM nothing = one<TYPE_DBREQUEST>({});
    const std::vector<unsigned char> good = bytesOf(KXLP_GET_SESSION_ID, {nothing}, 4);
    const auto changed = [&](std::size_t at, unsigned char byte) {
        std::vector<unsigned char> bytes = good;
        bytes[at] = byte;
        return bytes;
    };
    const struct {
        const char* what;
        std::vector<unsigned char> bytes;
        int error;
        bool goes_on;
    } cases[] = {
        {"no request id", bytesOf(KXLP_GET_SESSION_ID, {nothing}, 0), KXLP_ERR_BAD_PACKET, true},
        {"no body", bytesOf(KXLP_GET_SESSION_ID, {}), KXLP_ERR_BAD_PACKET, true},
        {"the number of a push", bytesOf(KXLP_PUSH_CHANGES, {nothing}), KXLP_ERR_UNKNOWN_COMMAND, true},
        {"a document that nobody takes", bytesOf(KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({})}), KXLP_ERR_FAILED, true},
        {"another protocol", changed(0, 'G'), KXLP_ERR_BAD_PACKET, false},
        {"an unknown type", changed(26, 9), KXLP_ERR_BAD_PACKET, false},
        {"an item longer than the body", changed(28, 0x7f), KXLP_ERR_BAD_PACKET, false},
    };
    for (const auto& c : cases) {
        std::vector<unsigned char> bytes = c.bytes;
        if (c.goes_on) bytes.insert(bytes.end(), good.begin(), good.end());
        const std::vector<KXPACKET> replies = repliesTo(server.port, bytes);
        ASSERT_EQ(replies.size(), c.goes_on ? 2u : 1u) << c.what;
        EXPECT_EQ(replies[0].command, KXLP_REPLY_ERROR) << c.what;
        EXPECT_EQ(replies[0].items.at(0).get<TYPE_INTVALUE>()->value, c.error) << c.what;
        if (!c.goes_on) continue;
        EXPECT_EQ(replies[1].request_id, 4u) << c.what;
        EXPECT_EQ(replies[1].header_word, 9u) << c.what;
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Damaged items are stored in safe mode only: a server that works would take their folders and page sizes at their
// word.
TEST(Protocol, survivesDamagedPackets)
{
    const unsigned packets = 1500 * testRounds(1), seed = testRounds(1);
    SERVERWITHPLUGINS server;
    server.start();
    std::vector<EXAMPLE> all;
    {
        SERVERCONNECTION client("localhost", server.port);
        all = examples(client, server.page);
        for (unsigned type : {TYPE_PRINTER, TYPE_DESTINATION, TYPE_INPUTFILTER, TYPE_BOOKFILTER, TYPE_JOBTICKET,
                              TYPE_KXCOMBOCOLOUR, TYPE_USERGUI}) {
            const PACKETITEM item =
                one<TYPE_DBREQUEST>({.id = itemNamed(client, type, namesOf(client, type).at(0)).id});
            if (type != TYPE_BOOKFILTER)
                all.push_back({KXLP_PUT_ITEM, {item, client.ask(KXLP_GET_ITEM, {item}).at(0)}});
        }
    }
    std::vector<EXAMPLE> harmless = all;
    std::erase_if(harmless, [](const EXAMPLE& e) {
        constexpr unsigned storing[] = {KXLP_PUT_ITEM, KXLP_PUT_ITEM_QUIET, KXLP_ADD_ITEM, KXLP_PUT_DRIVER_CUSTOM_DATA,
                                        KXLP_PUT_DESTINATION_CUSTOM_DATA};
        return std::ranges::count(storing, e.command) > 0;
    });
    const auto run = [&](const char* mode, const std::vector<EXAMPLE>& examples, unsigned count) {
        DAMAGE damage(examples, seed);
        unsigned done = 0, refused = 0;
        for (unsigned i = 0; i < count; ++i) {
            const std::vector<KXPACKET> replies = repliesTo(server.port, damage.next());
            if (!replies.empty()) ++(replies[0].command == KXLP_REPLY_ERROR ? refused : done);
        }
        std::printf("%s: %u packets, %u done, %u refused, the rest ended their connections\n", mode, count, done,
                    refused);
        EXPECT_GT(refused, count / 10) << mode;
        EXPECT_GT(done, count / 50) << mode;

        int datagrams = KX_connect("127.0.0.1", server.port, SOCK_DGRAM, 10s);
        for (int i = 0; i < 100; ++i) {
            const std::vector<unsigned char> bytes = damage.next();
            KX_send(datagrams, bytes.data(), bytes.size(), 10s);
        }
        KX_closesocket(datagrams);
        EXPECT_TRUE(waitUntil([&] { return KX_getProductInfo("127.0.0.1", server.port, 1s).has_value(); })) << mode;
    };
    run("working", harmless, packets);
    ASSERT_EQ(server.end(SIGTERM), 0);

    server.start({"-safe", "etc/kx.conf"});
    run("safe mode", all, packets);

    SERVERCONNECTION client("localhost", server.port);
    add(client, "Users",
        one<TYPE_USERACCOUNT>({{.uid = 77, .gid = 0, .name = "root", .password_digest = sha256Hex("root's")}}));
    const int settings = itemNamed(client, TYPE_SYSTEMSETTINGS, namesOf(client, TYPE_SYSTEMSETTINGS).at(0)).id;
    client.ask(KXLP_PUT_ITEM,
               {one<TYPE_DBREQUEST>({.id = settings}), one<TYPE_SYSTEMSETTINGS>({.options = SETTING_SECURE_MODE})});
    run("secure mode", all, packets / 4);
    EXPECT_EQ(server.end(SIGTERM), 0);
}
