/*
 * Runs the notifications against a mail server of the test's own and reads what arrives there.
 * SetUp stores that server's address and four users who differ in what they asked for, what they
 * may do and whether they have an address, then starts the sending thread. Each test triggers an
 * event and takes the number of mails it expects. Since mails keep their order, one that shouldn't
 * have been sent shows up among those taken or in the place of a later one.
 */
#include "programs/ovserver/notifications/notify.h"

#include "kxlib/files/files.h"
#include "kxlib/items/client.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/store/settings.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/inputs/drop_folder.h"
#include "programs/ovserver/queues/failed_job.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/web/sqldb_jobstats.h"
#include "shared/render/job/process.h"
#include "tests/support/render_fixture.h"
#include "tests/support/peers.h"

using namespace std::chrono_literals;

class Notifications : public Installation {
protected:
    void SetUp() override
    {
        Installation::SetUp();
        // Comes before the settings, which need its address.
        server.emplace(root / "mail");
        KXPutNewDBFile<TYPE_OEMINFO>("Product",
                                     {.maker = "M", .product = "Test server", .product_key = "t", .product_line = "T"});
        SYSTEMSETTINGS settings = *KXGetSystemSettings();
        settings.options |= SETTING_SECURE_MODE;
        settings.mail_server = server->address;
        KXPutSystemSettings(settings);
        // All events there are, so that what keeps a mail from these users is their rights or a
        // missing address.
        std::vector<int> all;
        for (const NOTIFYEVENT& event : notificationEvents()) all.push_back(event.code);
        const auto user = [](int uid, const std::string& name, std::vector<int> events) {
            return USERACCOUNT{
                .uid = uid, .gid = uid, .name = name, .email = name + "@example.com", .events = std::move(events)};
        };
        std::vector<USERACCOUNT> users{user(1, "owner", all), user(2, "stranger", all),
                                       user(3, "chief", {NOTIFY_JOB_PRINTED, NOTIFY_JOB_SPOOL_FAILED}),
                                       user(4, "nowhere", all)};
        // Group 0 is what makes the chief different: the tests expect mails to him on jobs of
        // others, which the stranger doesn't get.
        users[2].gid = 0;
        users[3].email.clear();
        KXPutNewDBFile<TYPE_USERACCOUNT>("Users", users);
        // The settings were stored directly, so the process has to be told of the change before it
        // acts on them.
        performServerSideBroadcastProcessing(KXLP_CHANGE_SYSTEMSETTINGS);
        ASSERT_EQ(KXInitialiseNotification(), 0);
    }
    void TearDown() override
    {
        // The flag has to be set before the thread is woken, or it would go back to waiting and
        // the wait below would run out. The mail server goes after that wait, since the thread may
        // still be talking to it.
        KXAbort(server_shutting_down);
        KXStopNotification();
        EXPECT_TRUE(threadpoolWait(1min));
        server_shutting_down = 0;
        server.reset();
        Installation::TearDown();
        performServerSideBroadcastProcessing(KXLP_CHANGE_SYSTEMSETTINGS);
        // These are globals of the process and would otherwise reach into the next test.
        secure_mode_enabled = notification_mode_enabled = false;
    }

    // Mails go out in their order, so one too many would be among these or the next.
    std::string mails(std::size_t wanted) const { return server->take(wanted); }
    std::optional<MAILSERVER> server;
};

TEST_F(Notifications, reachThoseWhoAskedAndMay)
{
    // The line break in the name must not reach the subject, where the rest would become a header
    // of its own. The %s in the message must arrive as it is and not be taken for a format. Mode
    // 0744 lets others read the job but not change it, which is the right that job mails ask for.
    KXJOB job{.ownership = OWNERSHIP{1, 1, 0744},
              .name = "Plakat\nTo: x@example.com größer",
              .id = 7,
              .queue = QUEUE_RENDER,
              .pagesetup_key = pagesetups.begin()->second,
              .log = {{.module = "stage", .routine = "run", .text = "Tinte fehlt für %s"}}};
    notifyJobFailed(job);
    const std::string failed = mails(1);
    EXPECT_EQ(countOf(failed, "owner@example.com: PlakatTo: x@example.com größer has failed rendering\n"), 1u)
        << failed;
    EXPECT_EQ(countOf(failed, "@example.com: "), 1u) << "nobody else may change it\n" << failed;
    for (const std::string& line :
         {std::string(" has failed while rendering.\n"), "\nMedia: " + pagesetups.begin()->first + "\nPagesetup: ",
          std::string("stage [run] Tinte fehlt für %s\n"), std::string("Regards,\n\nTest server 9.1")})
        EXPECT_EQ(countOf(failed, line), 1u) << line << failed;

    job.queue = QUEUE_NEST;
    notifyJobFailed(job);
    const std::string not_joined = mails(1);
    EXPECT_EQ(countOf(not_joined, "owner@example.com: PlakatTo: x@example.com größer has failed joining pages\n"), 1u)
        << not_joined;
    // A finished job has no failure to tell of. Had the next call sent a mail all the same, it
    // would be one of the two taken below and spoil their counts.
    job.queue = QUEUE_DONE;
    notifyJobFailed(job);  // tells nobody
    notifyJobDone(job);
    const std::string done = mails(2);
    EXPECT_EQ(countOf(done, "has finished printing.\n"), 2u) << done;
    EXPECT_EQ(countOf(done, "stage [run] Tinte fehlt für %s\n"), 2u) << "hot folders tell no warnings\n" << done;
    EXPECT_EQ(countOf(done, "chief@example.com: "), 1u) << done;
}

TEST_F(Notifications, areSentAgainWhereTheServerRefusesThemForTheMoment)
{
    // With a device second of one millisecond, the first pause of ten minutes takes 600 ms and the
    // thread's look once a minute comes every 60 ms.
    setDeviceSecond(1ms);
    notifyJobFailed({.ownership = OWNERSHIP{1, 1, 0744}, .name = "greylisted", .queue = QUEUE_RENDER});
    const std::string text = mails(1);
    EXPECT_EQ(countOf(text, "owner@example.com: greylisted has failed rendering\n"), 1u) << text;
    // Put back, because it holds for the whole process.
    setDeviceSecond(1s);
}

// Three pages of one document wait for paper, and the user should hear of it once.
TEST_F(Notifications, tellOnceOfADocumentThatDoesNotFitOnItsPaper)
{
    const unsigned first = AllocateJobNo(), second = AllocateJobNo(), third = AllocateJobNo();
    KXJOB page{.ownership = OWNERSHIP{1, 1, 0744},
               .name = "Plan",
               .status = JOBSTATUS_WAITING_MEDIA,
               .queue = QUEUE_PRINT,
               .waits_for = "only 914 mm fit",
               .document = first};
    // The first page isn't the first to come, so the single mail can't depend on the order.
    for (const unsigned id : {second, first, third}) {  // as they are rendered, side by side
        page.id = id;
        ASSERT_EQ(KXJobAddToQueue(page), 0);
        tellIfItWaitsForMedia(id);
    }
    // Serves as a marker: exactly two mails are taken, so a second one about the plan would push
    // this one out and the last check would fail.
    notifyJobFailed({.ownership = OWNERSHIP{1, 1, 0744}, .name = "Next", .queue = QUEUE_RENDER});
    const std::string text = mails(2);
    EXPECT_EQ(countOf(text, "Plan waits: only 914 mm fit.\n"), 1u) << text;
    EXPECT_EQ(countOf(text, "Next has failed rendering\n"), 1u) << text;
}

TEST_F(Notifications, reachAllWhosePagesShareASheet)
{
    // The card belongs to the stranger and the sheet to the owner. Mode 0744 gives neither the
    // right on the other's job, so the stranger's mail shows that the owners of pages are asked
    // too.
    const KXJOB page{.ownership = OWNERSHIP{2, 2, 0744},
                     .name = "Card",
                     .id = AllocateJobNo(),
                     .queue = QUEUE_NESTED,
                     .log = {{.text = "Another font"}}};
    // The page has to be in a queue, since the sheet knows it by its id alone.
    ASSERT_EQ(KXJobAddToQueue(page), 0);
    notifyJobDone({.ownership = OWNERSHIP{1, 1, 0744},
                   .name = "Poster and 1 more",
                   .queue = QUEUE_DONE,
                   .pagesetup_key = pagesetups.begin()->second,
                   .output_pages = {{.type = PAGE_NEST, .page_number = page.id}}});
    const std::string text = mails(3);
    for (const char* const name : {"owner", "stranger", "chief"})
        EXPECT_EQ(countOf(text, name + std::string("@example.com: Poster and 1 more has finished printing\n")), 1u)
            << text;
    EXPECT_EQ(countOf(text, "\nPages: Card\n"), 3u) << text;
    EXPECT_EQ(countOf(text, "Another font\n"), 3u) << text;

    // The second side is a copy with the same warning. Both sides and the letter are the
    // stranger's, so the two mails go to him and the chief, and each has the warning once.
    KXJOB back = page;
    back.id = AllocateJobNo();
    ASSERT_EQ(KXJobAddToQueue(back), 0);
    notifyJobDone({.ownership = OWNERSHIP{2, 2, 0744},
                   .name = "Letter",
                   .queue = QUEUE_DONE,
                   .output_pages = {{.type = PAGE_DUPLEX, .page_number = page.id},
                                    {.type = PAGE_DUPLEX, .page_number = back.id}}});
    const std::string two_sided = mails(2);
    EXPECT_EQ(countOf(two_sided, "Another font\n"), 2u) << "once a mail\n" << two_sided;
}

TEST_F(Notifications, tellOfMediaThatRunsLowOnce)
{
    // Mode 0740 shuts the stranger out, and the chief didn't ask for media events, so the owner
    // alone is told.
    const auto media =
        KXPutNewDBFile<TYPE_MEDIASETUP>("Canvas", {.supply_length = 100, .supply_since = 1000}, {1, 1, 0740});
    // 20 inches
    KXJOB job{
        .id = 7, .output_pages = {{.height = 720, .y_resolution = 36, .type = PAGE_PRINT}}, .media_key = media->key};
    const auto print = [&](int copies) {
        for (int i = 0; i < copies; ++i) {
            const std::optional<MEDIAUSE> use = insertMediaUse(job);
            ASSERT_TRUE(use);
            notifyMediaUse(media->key, use->before, use->after);
        }
    };
    // 720 lines at 36 to the inch are 20 inches, so a copy uses 20 of the 100. The first two reach
    // 40 percent and tell nothing. The third goes to 60 and passes 50, the fourth to 80 and passes
    // 75, the fifth reaches 100, and the sixth starts there and passes nothing.
    const struct {
        int copies;
        const char* subject;
    } cases[] = {{2, ""},
                 {1, "Supplies for media Canvas are at 40 percent\n"},
                 {1, "Supplies for media Canvas are at 20 percent\n"},
                 {1, "Out of media Canvas\n"},
                 {1, ""}};
    for (const auto& c : cases) {
        print(c.copies);
        const std::string text = mails(*c.subject ? 1 : 0);
        EXPECT_EQ(countOf(text, "@example.com: "), *c.subject ? 1u : 0u) << text;
        // An empty subject is found in any text, so for those cases the count above is the real
        // check.
        EXPECT_EQ(text.find(c.subject) != text.npos, true) << c.subject << text;
    }
    // The printed page stays first and three entries for sides follow. Two sheets of 20 percent
    // each make the 40.
    job.output_pages.resize(4, {.type = PAGE_DUPLEX});
    const std::optional<MEDIAUSE> sheets = insertMediaUse(job);
    ASSERT_TRUE(sheets);
    EXPECT_DOUBLE_EQ(sheets->after - sheets->before, 40) << "a document's three sides lie on two sheets";
    MEDIASETUP full = *KXGetDBFileUsingId<TYPE_MEDIASETUP>(media->id);
    // Ten seconds ahead, so that the copies just recorded are surely older than the new roll.
    full.supply_since = std::time(nullptr) + 10;
    KXPutDBFileUsingId<TYPE_MEDIASETUP>(media->id, full);
    EXPECT_EQ(insertMediaUse(job)->after, 0) << "a new roll; what was printed before doesn't count";
    // A job that names no media has no supply to count against.
    job.media_key = {};
    EXPECT_FALSE(insertMediaUse(job));
}

TEST_F(Notifications, tellOfAPrinterThatFailedItsCheck)
{
    const auto& [name, key] = *pagesetups.begin();
    // The score is printed with two decimals, so 61.257 becomes 61.26. Media, output and page
    // set-up bear the same name in this installation, which is why one name serves for all three
    // lines.
    notifyCalcheckFailed({.ownership = OWNERSHIP{1, 1, 0744},
                          .pagesetup_key = key,
                          .output_pages = {{.type = PAGE_CALCHECK, .calcheck_results = {{.score = 61.257}}}}});
    const std::string text = mails(1);
    EXPECT_TRUE(text.starts_with("owner@example.com: Automatic Calcheck failed on printer " + name + '\n')) << text;
    EXPECT_EQ(countOf(text, "\nScore: 61.26\nMedia: " + name + "\nOutput: " + name + "\nPagesetup: " + name + '\n'), 1u)
        << text;
}

TEST_F(Notifications, tellOfADroppedFileThatFailsOnItsOptions)
{
    // With this option set, what follows the # in a file's name is read as options. No media
    // called Canvas exists in this test, so the job fails before it is spooled.
    PAGESETUP setup = pagesetup("contone");
    setup.options2 = OPTION2_FILENAME_OPTIONS;
    const auto stored = KXPutNewDBFile<TYPE_PAGESETUP>("Posters", setup);
    std::filesystem::create_directory("hot");
    std::ofstream("hot/Banner#media=Canvas.pdf") << "content";
    const ABORTFLAG abort = 0;
    DROPFOLDER files(std::make_shared<KXINPUT>(KXINPUT{.name = "Posters", .item_id = stored->id, .key = stored->key}),
                     "hot", abort);
    // The time is passed in, so ten seconds go by between the two looks without a wait.
    files.pass(DROPFOLDER::CLOCK::time_point(0s));
    files.pass(DROPFOLDER::CLOCK::time_point(10s));
    const std::string mail = mails(1);
    EXPECT_EQ(countOf(mail, "Banner#media=Canvas has failed spooling\n"), 1u) << mail;
    EXPECT_EQ(countOf(mail, "Cannot find media Canvas\n"), 1u) << mail;
}
