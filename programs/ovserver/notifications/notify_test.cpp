#include "programs/ovserver/notifications/notify.h"

#include "kxlib/items/client.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/process.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/web/sqldb_jobstats.h"
#include "shared/render/process.h"
#include "shared/render/testing/installation.h"

#include <algorithm>
#include <sys/socket.h>

using namespace std::chrono_literals;

class Notifications : public Installation {
protected:
    void SetUp() override
    {
        Installation::SetUp();
        KXLISTENER free;
        free.open(0, 1);
        const std::string address = "127.0.0.1:" + std::to_string(free.port());
        const unsigned port = free.port();
        free.close();
        server = KXCHILD::start({.path = "/usr/bin/python3", .arguments = {"-m", "aiosmtpd", "-n", "-l", address, "-c", "aiosmtpd.handlers.Mailbox", root / "box"}});
        bool answers = false;
        for (int i = 0; server && i < 400 && !answers && !server->wait(50ms, nullptr); ++i) {
            int socket = KX_connect("127.0.0.1", port, SOCK_STREAM, 5s);
            answers = socket >= 0;
            KX_closesocket(socket);
        }
        if (!answers) GTEST_SKIP() << "no mail server: python3-aiosmtpd";
        KXPutNewDBFile<TYPE_OEMINFO>("Product", {.maker = "M", .product = "Test server", .product_key = "t", .product_line = "T"});
        SYSTEMSETTINGS settings = *KXGetSystemSettings();
        settings.options |= SETTING_SECURE_MODE;
        settings.mail_server = address;
        KXPutSystemSettings(settings);
        std::vector<int> all;
        for (const NOTIFYEVENT& event : notificationEvents()) all.push_back(event.code);
        const auto user = [](int uid, const std::string& name, std::vector<int> events) {
            return USERACCOUNT{.uid = uid, .gid = uid, .name = name, .email = name + "@example.com", .events = std::move(events)};
        };
        std::vector<USERACCOUNT> users{user(1, "owner", all), user(2, "stranger", all), user(3, "chief", {NOTIFY_JOB_PRINTED}), user(4, "nowhere", all)};
        users[2].gid = 0;
        users[3].email.clear();
        KXPutNewDBFile<TYPE_USERACCOUNT>("Users", users);
        performServerSideBroadcastProcessing(KXLP_CHANGE_SYSTEMSETTINGS);
        ASSERT_EQ(KXInitialiseNotification(), 0);
    }
    void TearDown() override
    {
        KXAbort(server_shutting_down);
        KXStopNotification();
        EXPECT_TRUE(threadpoolWait(1min));
        server_shutting_down = 0;
        server.reset();
        Installation::TearDown();
        performServerSideBroadcastProcessing(KXLP_CHANGE_SYSTEMSETTINGS);
        secure_mode_enabled = notification_mode_enabled = false;
    }

    // "recipient: subject" and the text of each mail that has arrived, as a mail program reads them.
    std::string mails(std::size_t wanted) const
    {
        const auto arrived = [&] { return std::distance(std::filesystem::directory_iterator(root / "box/new"), {}); };
        for (int i = 0; i < 1000 && static_cast<std::size_t>(arrived()) < wanted; ++i) std::this_thread::sleep_for(20ms);
        std::this_thread::sleep_for(100ms);                // for one too many
        const std::string program = "/usr/bin/python3 -c 'import email, email.policy, glob\n"
            "for path in sorted(glob.glob(\"" + (root / "box/new/*").string() + "\")):\n"
            "  mail = email.message_from_binary_file(open(path, \"rb\"), policy=email.policy.default)\n"
            "  print(mail[\"To\"] + \": \" + mail[\"Subject\"] + \"\\n\" + mail.get_content())'";
        FILE* const output = ::popen(("PYTHONIOENCODING=utf8 " + program).c_str(), "r");
        std::string text;
        for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
        ::pclose(output);
        std::filesystem::remove_all(root / "box/new");
        std::filesystem::create_directory(root / "box/new");
        return text;
    }
    static std::size_t count(const std::string& text, const std::string& part)
    {
        std::size_t found = 0;
        for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
        return found;
    }
    std::unique_ptr<KXCHILD> server;
};

TEST_F(Notifications, reachThoseWhoAskedAndMay)
{
    KXJOB job{.ownership = OWNERSHIP{1, 1, 0744}, .name = "Plakat\nTo: x@example.com größer", .id = 7, .queue = QUEUE_RENDER, .pagesetup_key = pagesetups.begin()->second,
              .log = {{.module = "stage", .routine = "run", .text = "Tinte fehlt für %s"}}};
    notifyJobFailed(job);
    const std::string failed = mails(1);
    EXPECT_EQ(count(failed, "owner@example.com: PlakatTo: x@example.com größer has failed rendering\n"), 1u) << failed;
    EXPECT_EQ(count(failed, "@example.com: "), 1u) << "nobody else may change it\n" << failed;
    for (const std::string& line : {std::string(" has failed while rendering.\n"), "\nMedia: " + pagesetups.begin()->first + "\nPagesetup: ", std::string("stage [run] Tinte fehlt für %s\n"), std::string("Regards,\n\nTest server 9.1")})
        EXPECT_EQ(count(failed, line), 1u) << line << failed;

    job.queue = QUEUE_NEST;
    notifyJobFailed(job);                                  // tells nobody
    job.queue = QUEUE_DONE;
    notifyJobDone(job);
    const std::string done = mails(2);
    EXPECT_EQ(count(done, "has finished printing.\n"), 2u) << done;
    EXPECT_EQ(count(done, "chief@example.com: "), 1u) << done;
}

TEST_F(Notifications, tellOfMediaThatRunsLowOnce)
{
    const auto media = KXPutNewDBFile<TYPE_MEDIASETUP>("Canvas", {.supply_length = 100, .supply_since = 1000}, {1, 1, 0740});
    KXJOB job{.id = 7, .output_pages = {{.height = 720, .y_resolution = 36, .type = PAGE_PRINT}}, .media_key = media->key};       // 20 inches
    const auto print = [&](int copies) {
        for (int i = 0; i < copies; ++i) {
            const std::optional<MEDIAUSE> use = insertMediaUse(job);
            ASSERT_TRUE(use);
            notifyMediaUse(media->key, use->before, use->after);
        }
    };
    const struct { int copies; const char* subject; } cases[] = {{2, ""}, {1, "Supplies for media Canvas are at 40 percent\n"}, {1, "Supplies for media Canvas are at 20 percent\n"},
                                                                 {1, "Out of media Canvas\n"}, {1, ""}};
    for (const auto& c : cases) {
        print(c.copies);
        const std::string text = mails(*c.subject ? 1 : 0);
        EXPECT_EQ(count(text, "@example.com: "), *c.subject ? 1u : 0u) << text;
        EXPECT_EQ(text.find(c.subject) != text.npos, true) << c.subject << text;
    }
    MEDIASETUP full = *KXGetDBFileUsingId<TYPE_MEDIASETUP>(media->id);
    full.supply_since = std::time(nullptr) + 10;
    KXPutDBFileUsingId<TYPE_MEDIASETUP>(media->id, full);
    EXPECT_EQ(insertMediaUse(job)->after, 0) << "a new roll; what was printed before doesn't count";
    job.media_key = {};
    EXPECT_FALSE(insertMediaUse(job));
}
