/*
 * Checks printing from the queue to the device, with real threads. A test stores printers and
 * jobs, calls KXInitialiseOutputs, and polls the stored job until its status, queue or counts show
 * the result. Two things play the printer: a scripted driver that leaves files in the working
 * directory about what it delivered, and a listener on this machine to which the socket
 * destination connects, so that the test decides when data is read and when the connection ends.
 * What is set up before KXInitialiseOutputs holds for the first try, since no printer thread runs
 * until then.
 */
#include "programs/ovserver/output/output.h"

#include "kxlib/jobs/pools.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/web/sqldb_calcheck.h"
#include "programs/ovserver/web/sqldb_jobstats.h"
#include "shared/render/job/process.h"
#include "tests/support/render_fixture.h"
#include "tests/support/scripted_printer.h"

#include <sstream>
#include <sys/mount.h>
#include <thread>

// Stores three enabled printers with the scripted driver: printers[0] and printers[1] have the
// same destination, printers[2] has another. The tests about monitors rest on this arrangement.
// The two addresses belong to a range reserved for documentation, so no real device answers there.
class Output : public Installation {
protected:
    Output() { drivers = "monitored_drivers"; }
    void SetUp() override
    {
        Installation::SetUp();
        kxdestinations = {KX_TREE "/lib/destinations", {{.file_name = "rawsocket.so"}}};
        const auto destination = [](const char* address) {
            return KXPutNewDBFile<TYPE_DESTINATION>(address, {.plugin_file_name = "rawsocket.so", .address = address})
                ->key;
        };
        const KXKEY_ELEMENT first = destination("192.0.2.1"), second = destination("192.0.2.2");
        for (const KXKEY_ELEMENT& key : {first, first, second}) {
            const PRINTER printer{.flags = PRINTER_ENABLED | PRINTER_STATUS_MONITOR,
                                  .destination_key = key,
                                  .driver_file_name = "monitored.so"};
            printers.push_back(KXPutNewDBFile<TYPE_PRINTER>("printer", printer)->id);
        }
    }
    void TearDown() override
    {
        // The order matters: an output thread calls its printer's monitor at the start and end of
        // a copy, so the server stops before the monitors are destroyed, and the installation that
        // both use goes last.
        stopServer();
        KXDestroyStatusMonitors();
        Installation::TearDown();
    }
    static bool until(const std::function<bool()>& done)
    {
        // Waits at least 30 seconds (3000 pauses of 10 ms) before it gives up, and returns at once
        // when the condition holds. The condition is asked once more for the result, so it must
        // stay true once it is; one that holds for a moment only could still give false.
        for (int i = 0; i < 3000 && !done(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return done();
    }
    static std::string content(const char* file)
    {
        std::ostringstream text;
        // A file that doesn't exist gives the same empty string as an empty one, so comparing with
        // "" also means that nothing has been written yet.
        text << std::ifstream(file).rdbuf();
        return text.str();
    }
    static std::string listedCopies()
    {
        JobStatsDB history;
        if (!history.open()) return "";
        // Joins the counts of all rows with commas. A row tells the copies added since the job was
        // last listed, not its total.
        SQLSTATEMENT copies = history.select("group_concat(copies_printed)");
        return copies.row() ? copies.text(0) : "";
    }
    // The listener must be open already, as its port becomes part of the stored destination. A
    // listener that is closed and opened again must take the same port, or this printer won't find
    // it.
    static int printerAt(const KXLISTENER& listener)
    {
        const DESTINATION port{.plugin_file_name = "rawsocket.so",
                               .address = "127.0.0.1:" + std::to_string(listener.port())};
        const PRINTER printer{.flags = PRINTER_ENABLED,
                              .destination_key = KXPutNewDBFile<TYPE_DESTINATION>("port", port)->key};
        return KXPutNewDBFile<TYPE_PRINTER>("plotter", printer)->id;
    }
    std::vector<int> printers;
};

TEST_F(Output, printersWithOneDestinationShareAMonitor)
{
    KXUpdateStatusMonitors();
    ASSERT_TRUE(until([&] { return findStatusMonitor(printers[2]) != nullptr; }));
    // Only the address is kept, for comparison. A shared_ptr held here would keep the monitor
    // alive through the changes below.
    const OUTPUTMONITOR* const shared = findStatusMonitor(printers[0]).get();
    EXPECT_EQ(findStatusMonitor(printers[1]).get(), shared);
    EXPECT_NE(findStatusMonitor(printers[2]).get(), shared);
    ASSERT_TRUE(getPrinterStatus(printers[1])) << "told before the monitor was returned";
    EXPECT_EQ(getPrinterStatus(printers[1])->printer_id, printers[1]);

    // With flags 0 the printer is neither enabled nor monitored, so the wait is for its monitor to
    // be gone; with other flags it is for a monitor to be there.
    const auto change = [](int id, unsigned flags) {
        PRINTER printer = *KXGetDBFileUsingId<TYPE_PRINTER>(id);
        printer.flags = flags;
        KXPutDBFileUsingId<TYPE_PRINTER>(id, printer);
        KXUpdateStatusMonitors();
        return until([&] { return (findStatusMonitor(id) != nullptr) == (flags != 0); });
    };
    EXPECT_TRUE(change(printers[1], 0));
    EXPECT_EQ(content("destroyed"), "") << "another printer still uses it";
    EXPECT_TRUE(change(printers[1], PRINTER_ENABLED | PRINTER_STATUS_MONITOR));
    // The shared monitor was made under the id of printers[0], as the line in "destroyed" shows.
    // So it ends with that printer, though printers[1] still has the destination, and printers[1]
    // must get a new one that reports under its own id.
    EXPECT_TRUE(change(printers[0], 0));
    EXPECT_TRUE(until([&] { return content("destroyed") == std::to_string(printers[0]) + '\n'; }));
    EXPECT_TRUE(until([&] { return getPrinterStatus(printers[1]).has_value(); }))
        << "from a monitor that reports under its own id";
    EXPECT_TRUE(findStatusMonitor(printers[2]));
}

TEST_F(Output, aMonitorThatHangsAtItsEndHoldsUpNoOther)
{
    KXUpdateStatusMonitors();
    ASSERT_TRUE(until([&] { return findStatusMonitor(printers[0]) && findStatusMonitor(printers[2]); }));
    // As long as this file exists, a monitor doesn't get to the end of its destruction. It is made
    // only when both monitors are running, and removed below to let the old one finish.
    std::ofstream("hangs").close();
    const auto change = [](int id, unsigned flags) {
        PRINTER printer = *KXGetDBFileUsingId<TYPE_PRINTER>(id);
        printer.flags = flags;
        KXPutDBFileUsingId<TYPE_PRINTER>(id, printer);
        KXUpdateStatusMonitors();
    };
    change(printers[2], 0);
    ASSERT_TRUE(until([&] { return !findStatusMonitor(printers[2]); }));
    change(printers[2], PRINTER_ENABLED | PRINTER_STATUS_MONITOR);
    EXPECT_TRUE(until([&] { return findStatusMonitor(printers[2]) != nullptr; }));
    // The old monitor is still ending while the same printer already has its new one. Were
    // "destroyed" written by now, the test would not show that the two overlap.
    EXPECT_EQ(content("destroyed"), "");
    std::filesystem::remove("hangs");
    EXPECT_TRUE(until([&] { return content("destroyed") == std::to_string(printers[2]) + '\n'; }));
}

TEST_F(Output, aPrinterThatIsSwitchedOffEndsTheCopyInWork)
{
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    const DESTINATION destination{.plugin_file_name = "rawsocket.so",
                                  .address = "127.0.0.1:" + std::to_string(listener.port())};
    PRINTER printer{.flags = PRINTER_ENABLED,
                    .destination_key = KXPutNewDBFile<TYPE_DESTINATION>("port", destination)->key};
    const int printer_id = KXPutNewDBFile<TYPE_PRINTER>("plain", printer)->id;
    std::ofstream("page") << "page";
    KXJOB job{.id = 6, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT, .copies = 3, .printer_id = printer_id};
    job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = "page", .size = 4}}}};
    // listPrintedCopies writes to the history only while this is set, so it must be on before the
    // printer's thread runs.
    job_stats_on_static = true;
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    ABORTFLAG never = 0;
    auto peer = listener.accept(std::chrono::seconds(30), never);
    ASSERT_TRUE(peer);
    // The destination notes the copy while the connection is still open, so deliver is still
    // inside the first copy when the printer is switched off below.
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(6)->copies_printed == 1; }));
    printer.flags = 0;
    KXPutDBFileUsingId<TYPE_PRINTER>(printer_id, printer);
    // Closed only after the printer is stored as switched off: this lets the delivery return, and
    // the loop in deliver would begin the second of the three copies if it still found the printer
    // enabled.
    KX_closesocket(peer->socket);
    // printJob lists the copies before it sets the job back to waiting, so the row in the history
    // exists once this holds, and the switch can be turned off again.
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(6)->status == JOBSTATUS_WAITING; }));
    job_stats_on_static = false;
    EXPECT_EQ(KXJobFindByJobIDReadonly(6)->copies_printed, 1u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(6)->queue, QUEUE_PRINT);
    EXPECT_EQ(listedCopies(), "1") << "whatever becomes of the others";
}

// It may be out of paper and go on in an hour, or have broken down: whoever switches it off knows.
TEST_F(Output, aCopyThatStandsStillIsGivenUpWhenItsPrinterIsSwitchedOff)
{
    const SHORTPAUSES pauses(100);
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    const DESTINATION destination{.plugin_file_name = "rawsocket.so",
                                  .address = "127.0.0.1:" + std::to_string(listener.port())};
    PRINTER printer{.flags = PRINTER_ENABLED,
                    .destination_key = KXPutNewDBFile<TYPE_DESTINATION>("port", destination)->key};
    // 64 << 20 is 67,108,864 bytes. The sockets can't buffer that much, so the delivery stands
    // still as soon as the test stops reading.
    constexpr std::uint64_t more_than_buffers_hold = 64 << 20;
    std::ofstream("page") << "page";
    std::filesystem::resize_file("page", more_than_buffers_hold);
    KXJOB job{.name = "page", .id = 14, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT};
    job.printer_id = KXPutNewDBFile<TYPE_PRINTER>("plotter", printer)->id;
    job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = "page", .size = more_than_buffers_hold}}}};
    // The job begins with an old reason for waiting and a printer noted as out of reach. Both must
    // be gone once the copy is under way, for this job and for another one that waits for the same
    // printer.
    job.waits_for = "Cannot connect to 127.0.0.1";
    KXNotePrinterInReach(job.printer_id, false);
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    ABORTFLAG never = 0;
    auto peer = listener.accept(std::chrono::seconds(30), never);
    ASSERT_TRUE(peer);
    const KXJOB next{.status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT, .printer_id = job.printer_id};
    for (const KXJOB& each : {*KXJobFindByJobIDReadonly(14), next})
        EXPECT_TRUE(until([&] { return whyJobStands(each).empty(); })) << "it prints again: " << whyJobStands(each);

    const auto switchTo = [&](unsigned flags) {
        printer.flags = flags;
        KXPutDBFileUsingId<TYPE_PRINTER>(job.printer_id, printer);
    };
    const auto status = [] { return KXJobFindByJobIDReadonly(14)->status; };
    switchTo(0);
    std::string block(256 << 10, '\0');
    // At most 75 times 256 KiB, or 18.75 MiB of the 64, is read here, over at least 1.5 seconds.
    // So the copy can't be complete at the end, and an active job means that it goes on although
    // the printer is switched off.
    for (int reads = 0; reads < 75; ++reads) {
        KX_recv(peer->socket, block.data(), block.size(), std::chrono::seconds(30));
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_EQ(status(), JOBSTATUS_ACTIVE) << "a slow copy is finished";
    switchTo(PRINTER_ENABLED);
    std::this_thread::sleep_for(std::chrono::milliseconds(2500));
    EXPECT_EQ(status(), JOBSTATUS_ACTIVE) << "nobody knows yet";
    KXLISTENER another;
    ASSERT_EQ(another.open(0, 1), 0);
    KXPutDBFileUsingKey<TYPE_DESTINATION>(
        printer.destination_key,
        {.plugin_file_name = "rawsocket.so", .address = "127.0.0.1:" + std::to_string(another.port())});
    EXPECT_TRUE(another.accept(std::chrono::seconds(30), never)) << "it has got another address";
    switchTo(0);
    std::this_thread::sleep_for(std::chrono::milliseconds(2500));
    EXPECT_EQ(status(), JOBSTATUS_ACTIVE) << "its memory may be full until the page before is out";
    // The patience with a silent printer is counted in device time. The 2.5 seconds before were
    // too short to use it up; with a device second of 5 ms it runs out soon.
    setDeviceSecond(std::chrono::milliseconds(5));
    EXPECT_TRUE(until([&] { return status() == JOBSTATUS_WAITING; }));
    // The connection stays open until the job waits again, so it was the switched-off printer that
    // ended the copy, not a closed socket.
    KX_closesocket(peer->socket);
}

TEST_F(Output, printsNothingWhileItsQueueCannotBeWritten)
{
    const SHORTPAUSES pauses(100);
    const KXJOB job{
        .name = "poster", .id = 15, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT, .printer_id = printers[0]};
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    // The empty read-only disk hides the directory that holds the queue. deliver looks whether it
    // can be written before each copy and returns LATER, so the driver isn't called at all. The
    // job is added first, while the directory can still be written. Without the right to mount,
    // the test is skipped.
    if (::mount("none", "lib", "tmpfs", MS_RDONLY, nullptr) != 0) GTEST_SKIP() << "no right to mount a disk";
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(15)->waits_for.ends_with("Read-only file system"); }));
    EXPECT_EQ(content("delivered"), "") << "the next start would print it again";
    ::umount2("lib", MNT_DETACH);
    // With the disk gone the old directory shows again, and a later try of the same thread prints
    // the job without a new start.
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(15)->queue == QUEUE_DONE; }));
}

TEST_F(Output, waitsForTheDiskOfThePages)
{
    const SHORTPAUSES pauses(100);
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    const std::filesystem::path pages = KXGetVariables()->print_dir;
    std::ofstream(pages / "page") << "page";
    KXJOB job{.name = "page", .id = 17, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT};
    job.printer_id = printerAt(listener);
    job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = pages / "page", .size = 4}}}};
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    // The directory goes after the job is queued and before the first try. The delivery then fails
    // with -1, which deliver turns into UNREADABLE because the directory of the pages is away;
    // otherwise the job would fail for good.
    std::filesystem::rename(pages, "away");
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    // Further tries skip the delivery while the directory is missing and log no reason, so letWait
    // leaves this one with the job.
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(17)->waits_for.starts_with("Cannot read print file"); }));
    std::filesystem::rename("away", pages);
    ABORTFLAG never = 0;
    auto peer = listener.accept(std::chrono::seconds(30), never);
    ASSERT_TRUE(peer) << "it has failed";
    KX_closesocket(peer->socket);
}

TEST_F(Output, deliversCopiesOnceAlsoAfterARestart)
{
    KXJOB job{.name = "poster",
              .id = 7,
              .status = JOBSTATUS_WAITING,
              .queue = QUEUE_PRINT,
              .copies = 3,
              .printer_id = printers[0]};
    // copies_listed is still 0, so noteCopiesBeforeKill enters this copy in the history before any
    // thread prints. The loop in deliver then starts from 1 and makes only copies 2 and 3.
    job.copies_printed = 1;  // delivered just before the server was killed
    job_stats_on_static = true;
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(7)->queue == QUEUE_DONE; }));
    job_stats_on_static = false;
    EXPECT_EQ(content("delivered"), "poster 2\nposter 3\n");
    EXPECT_EQ(KXJobFindByJobIDReadonly(7)->copies_printed, 3u);
    // The first row comes from the start of the outputs, the second from this run: 3 printed less
    // 1 listed gives 2.
    EXPECT_EQ(listedCopies(), "1,2") << "the first one whatever becomes of the others";
}

TEST_F(Output, eachCopysChartIsJudged)
{
    calcheck_history_on_static = true;
    KXJOB job{.name = "proof", .id = 16, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT, .copies = 3};
    job.printer_id = printers[0];
    // The flag says that the printer measures the chart itself. deliver then clears the results
    // before each copy, so that a copy can't be judged by the measurement of the one before.
    job.output_pages = {
        {.type = PAGE_CALCHECK, .flags = PAGEFLAG_MEASURED_BY_PRINTER, .calcheck_chart = CALCHECKCHART()}};
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(16)->queue == QUEUE_DONE; }));
    calcheck_history_on_static = false;

    std::string warnings, checks;
    const auto done = KXJobFindByJobIDReadonly(16);
    for (const LOGMESSAGE& message : done->log) warnings += message.text + '\n';
    // The three copies go differently: the first passes, the second fails with score 0, and the
    // third isn't measured. Had the second's results stayed, the third would be judged as failed
    // too, with a third row in the history and no warning about a missing measurement.
    EXPECT_EQ(warnings, "The chart below the page of job proof has failed its tolerances, with a score of 0\n"
                        "The printer has not measured the chart below the page of job proof\n");
    JobCalcheckHistoryDB history;
    ASSERT_TRUE(history.open());
    for (const JOBCALCHECKROW& row : history.selectJobCalcheckHistory({})) checks += row.pass ? "good " : "bad ";
    EXPECT_EQ(checks, "good bad ");
}

// It is tried every 30 seconds, perhaps for days.
TEST_F(Output, theLogTellsOnceWhyAJobWaitsForItsPrinter)
{
    const unsigned fresh = 1011, tried = 1012;  // other tests leave messages of smaller numbers
    // Nothing is expected to listen on this port, so each connection is refused at once and the
    // delivery hasn't begun.
    const DESTINATION nobody{.plugin_file_name = "rawsocket.so", .address = "127.0.0.1:1"};
    std::ofstream("page") << "page";
    for (const unsigned id : {fresh, tried}) {
        const bool tried_before = id == tried;
        const std::string name = std::to_string(id),
                          reason = "127.0.0.1 is busy or refuses data on port 1, job " + name + " waits";
        const PRINTER printer{.flags = PRINTER_ENABLED,
                              .destination_key = KXPutNewDBFile<TYPE_DESTINATION>("port" + name, nobody)->key};
        KXJOB job{.name = name, .id = id, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT};
        job.printer_id = KXPutNewDBFile<TYPE_PRINTER>("off" + name, printer)->id;
        job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = "page", .size = 4}}}};
        // The text must equal the message of the delivery exactly, as deliverWithNews drops only a
        // message that is the same as the job's known reason. So the job tried before logs nothing
        // new, and the fresh one logs a single warning.
        if (tried_before) job.waits_for = reason;
        job.pool_key = KXKEY_ELEMENT{1, 1};
        ASSERT_EQ(KXJobAddToQueue(job), 0);
    }
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    for (const unsigned id : {fresh, tried}) {
        EXPECT_TRUE(until([&] {
            const auto job = KXJobFindByJobIDReadonly(id);
            // The job is waiting from the beginning, so the status alone would prove nothing.
            // printJob sets submit_time when it starts, and the status returns to waiting only
            // after the try.
            return job->submit_time != 0 && job->status == JOBSTATUS_WAITING;
        }));
        EXPECT_TRUE(KXJobFindByJobIDReadonly(id)->waits_for.starts_with("127.0.0.1 is busy"));
        // printJob takes the pool key off the queued job during a try. It puts it back here
        // because the refused connection means that no printer has got a part of the copy.
        EXPECT_TRUE(KXJobFindByJobIDReadonly(id)->pool_key.isSet()) << "another printer may print it";
        EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, id).size(), id == fresh ? 1u : 0u);
        const KXJOB next{.status = JOBSTATUS_WAITING,
                         .queue = QUEUE_PRINT,
                         .printer_id = KXJobPrinterId(*KXJobFindByJobIDReadonly(id))};
        EXPECT_EQ(whyJobStands(next), "printer off" + std::to_string(id) + " can't be reached");
    }
}

// Somebody cancels it at the printer's panel, and each further try costs paper.
TEST_F(Output, aJobThatItsPrinterKeepsBreakingOffIsHeldUntilItIsReleased)
{
    const SHORTPAUSES pauses(1);
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    constexpr std::uint64_t size = 2 << 20;  // our buffers hold it, a printer's don't
    std::ofstream("page") << "page";
    std::filesystem::resize_file("page", size);
    KXJOB job{.name = "page", .id = 13, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT};
    job.pool_key = KXKEY_ELEMENT{1, 1};
    job.flags2 = JOB2_CUT_OFF;
    job.printer_id = printerAt(listener);
    job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = "page", .size = size}}}};
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    ABORTFLAG never = 0;
    const auto breakOff = [&] {
        auto peer = listener.accept(std::chrono::seconds(30), never);
        if (peer) KX_closesocket(peer->socket);
        return peer.has_value();
    };
    // First break: the connection is taken and closed at once. The printer's thread now counts 1
    // for this job and its number of printed copies.
    ASSERT_TRUE(breakOff());
    // Asked for before closing, because the stored destination names this port and the listener
    // has to open on it again.
    const unsigned port = listener.port();
    listener.close();  // it starts anew
    // A try that is refused in between must not reset the count of breaks, so the test waits until
    // one has happened.
    ASSERT_TRUE(until([&] { return !KXPrinterIsInReach(job.printer_id); }));
    ASSERT_EQ(listener.open(port, 1), 0);
    auto second_try = listener.accept(std::chrono::seconds(30), never);
    ASSERT_TRUE(second_try);
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(13)->percent > 0; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_LT(KXJobFindByJobIDReadonly(13)->percent, 50u) << "the printer hasn't taken what our buffers have";
    std::ofstream("small") << "page";
    // The lower id puts this job before job 13, though it is added later. It is queued while the
    // second try still runs, so that it is the next one when that breaks off.
    job.id = 12;  // came earlier, and is ready only now
    job.output_pages[0].files = {{.path = "small", .size = 4}};
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    KX_closesocket(second_try->socket);
    auto between = listener.accept(std::chrono::seconds(30), never);
    ASSERT_TRUE(between);
    // A successful job between two tries leaves the count of job 13 alone, so the next break is
    // its third and the job is held.
    ASSERT_TRUE(until([] { return KXJobFindByJobIDReadonly(12)->copies_printed == 1; }));
    KX_closesocket(between->socket);
    ASSERT_TRUE(breakOff());
    ASSERT_TRUE(until([] { return KXJobFindByJobIDReadonly(13)->status == JOBSTATUS_HELD; }));
    EXPECT_EQ(KXJobFindByJobIDReadonly(13)->waits_for, "Job page is held: plotter has broken it off 3 times");
    EXPECT_EQ(KXJobFindByJobIDReadonly(13)->percent, 0u);
    EXPECT_FALSE(KXJobFindByJobIDReadonly(13)->pool_key.isSet()) << "another printer would print it twice";
    EXPECT_FALSE(KXJobFindByJobIDReadonly(13)->flags2 & JOB2_CUT_OFF) << "release print would leave it";
    // The count was cleared when the job was held. After the release the job is therefore tried
    // again, and the new connection shows it.
    KXJobSetStatus(13, JOBSTATUS_WAITING);
    EXPECT_TRUE(breakOff());
}

// Many printers keep the connection for a while: a kill in that time must not print the copy again.
TEST_F(Output, aCopyCountsAsSoonAsThePrinterHasAllOfIt)
{
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    const std::string path = KXGetVariables()->print_dir + "/page";
    std::ofstream(path) << "page";
    KXJOB job{.name = "page", .id = 9, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT};
    job.printer_id = printerAt(listener);
    job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = path, .size = 4}}}};
    // This chart lacks the flag for a measurement by the printer, so its results belong to a
    // client and deliver must not touch them.
    job.output_pages.push_back({.type = PAGE_CALCHECK});
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    ABORTFLAG never = 0;
    auto peer = listener.accept(std::chrono::seconds(30), never);
    ASSERT_TRUE(peer);
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(9)->copies_printed == 1; }));
    EXPECT_EQ(KXJobFindByJobIDReadonly(9)->status, JOBSTATUS_ACTIVE) << "the printer hasn't closed its side yet";
    // a client measures a copy that the printer had before
    KXJobUpdate(9, [](KXJOB& printing) { printing.output_pages[1].calcheck_results = {{.score = 97}}; });
    KX_closesocket(peer->socket);  // without having read the page
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(9)->queue == QUEUE_DONE; }));
    const auto done = KXJobFindByJobIDReadonly(9);
    EXPECT_EQ(done->copies_printed, 1u);
    ASSERT_EQ(done->output_pages[1].calcheck_results.size(), 1u);
    EXPECT_EQ(done->output_pages[1].calcheck_results[0].score, 97);
    ASSERT_EQ(done->log.size(), 1u);
    EXPECT_NE(done->log[0].text.find("may be incomplete"), std::string::npos) << "a warning outlasts the success";
}

TEST_F(Output, finishesADocumentOnCutSheetsBeforeItBeginsTheNext)
{
    constexpr unsigned on_sheets = 20, on_a_roll = 30, nested = 40;
    // For 20 the jobs are 20 and 21, pages 1 and 2 of document 20, and 22, page 1 of its own
    // document. The groups from 30 and 40 are alike. The first id also chooses the printer: 20 /
    // 10 - 2 is 0, 30 gives 1 and 40 gives 2. A cut sheet size of 0 stands for a roll.
    const auto add = [&](unsigned id, unsigned document, KXQUEUE queue, unsigned first) {
        KXJOB job{.name = std::to_string(id), .id = id, .status = JOBSTATUS_WAITING, .queue = queue};
        const bool cut = first != on_a_roll;
        job.printer_id = printers[first / 10 - 2];
        job.flags = first == nested ? JOB_NEST : 0u;
        job.document = document;
        job.document_page = id - document + 1;
        job.media = MEDIASETUP{.cut_sheet_width = cut ? 8.0 : 0.0, .cut_sheet_height = cut ? 12.0 : 0.0};
        job.output_pages = {{.type = PAGE_PRINT}};
        ASSERT_EQ(KXJobAddToQueue(job), 0);
    };
    for (const unsigned first : {on_sheets, on_a_roll, nested}) {
        add(first, first, QUEUE_PRINT, first);
        // The second page is still being rendered, so job 22 has to wait for it, while 32 and 42
        // may go ahead.
        add(first + 1, first, QUEUE_RENDER, first);
        add(first + 2, first + 2, QUEUE_PRINT, first);
    }
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    const auto isPrinted = [](unsigned id) { return KXJobFindByJobIDReadonly(id)->queue == QUEUE_DONE; };
    EXPECT_TRUE(until([&] { return isPrinted(20) && isPrinted(32); })) << "on a roll nothing waits";
    EXPECT_TRUE(until([&] { return isPrinted(42); })) << "behind nested pages neither";
    // Page 2 is moved on to printing now, which frees job 22 behind it.
    KXJobPushNextQueue(21);
    EXPECT_TRUE(until([&] { return isPrinted(22); }));
    // The driver writes name and copy, as in "21 1". If page 2 were missing, find would give npos,
    // which is less than nothing, and the check would fail.
    EXPECT_LT(content("delivered").find("21 1"), content("delivered").find("22 1"));
}

TEST_F(Output, aDriverThatDeliversGetsTheSetupThatThePageWasRenderedWith)
{
    const PAGESETUP stored{.printer_key = KXDBFindKeyFromId(printers[0])};
    KXJOB job{.id = 8, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT, .printer_id = printers[0]};
    job.pagesetup_key = KXPutNewDBFile<TYPE_PAGESETUP>("bare", stored)->key;
    // The flag marks the setup as complete from rendering, so printJob keeps it and doesn't attach
    // the stored one, which has no resolution of 720. The options likewise exist in two versions,
    // and the driver must get the one in the job.
    job.pagesetup = PAGESETUP{.x_resolution = 720, .options3 = OPTION3_MEDIA_MERGED};
    job.media = MEDIASETUP{.driver_options_key = KXPutNewDBFile<TYPE_USERGUI>("options", {.title = "stored now"})->key,
                           .driver_custom_data = USERGUI{.title = "as rendered"}};
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    EXPECT_TRUE(until([] { return KXJobFindByJobIDReadonly(8)->queue == QUEUE_DONE; }));
    EXPECT_EQ(content("resolution"), "720");
    EXPECT_EQ(content("options"), "as rendered");
}
