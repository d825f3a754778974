/*
 * Runs monitors against pollers that each test scripts, and checks when they poll, what they
 * report and what they log. start() wraps the test's lambdas in a POLLER and collects the reports
 * in `reported`; the lambdas use variables of the test and wake it with a KXEVENT. They run on the
 * monitor's task, so `reported` and plain variables are checked only after monitor.reset().
 * SHORTPAUSES(1) shrinks the periods, so that 60 seconds become 60 ms.
 */
#include "libs/libovserver/status_monitor.h"

#include "kxlib/net/socket.h"
#include "kxlib/output/status_text.h"
#include "tests/support/render_fixture.h"
#include "tests/support/scripted_printer.h"

#include <ctime>
#include <future>
#include <sys/socket.h>
#include <thread>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Texts = std::vector<std::string>;

namespace {

using POLL = std::function<POLLRESULT(PRINTERSTATUS&, const ABORTFLAG&)>;

// Each new poller gets copies of the lambdas. A test's counters survive a change of poller only
// because they are captured by reference.
struct POLLER : PRINTERPOLLER {
    POLLER(POLL body, std::function<UPKEEP()> chores) : body(std::move(body)), chores(std::move(chores)) {}
    POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override { return body(status, stop); }
    UPKEEP upkeep(const ABORTFLAG&) override { return chores ? chores() : UPKEEP::NOTHING_DUE; }
    const POLL body;
    const std::function<UPKEEP()> chores;
};

// Filled on the monitor's task without a lock, so a test may read it once its monitor is gone.
std::vector<PRINTERSTATUS> reported;

class StatusMonitor : public Installation {
protected:
    StatusMonitor() { drivers = "no_drivers"; }
    // What the lambdas capture by reference must be declared before the monitor, so that it
    // outlives a poll that is still running when the test returns.
    static auto start(int printer_id, POLL body, std::function<UPKEEP()> chores = {})
    {
        reported.clear();
        const auto keep = [](int, const PRINTERSTATUS& status) {
            reported.push_back(status);
            return 0;
        };
        return STATUSMONITOR::start(printer_id, keep,
                                    [=](const std::string&) { return std::make_unique<POLLER>(body, chores); });
    }
    static Texts loggedAbout(const std::string& printer)
    {
        Texts texts;
        for (const LOGMESSAGE& message : GetErrorMessagesWithBacklog(600))
            if (message.text.find(printer) != std::string::npos) texts.push_back(message.text);
        return texts;
    }
};

}  // namespace

// The shortest gap between two polls must lie between the period and half as much again, so 60 to
// 90 ms for 60. A job shortens the pause after an answer to 30, but not the one after REFUSED or
// UNREACHABLE.
TEST_F(StatusMonitor, thePeriodFollowsThePrinterAndTheJob)
{
    const SHORTPAUSES pauses(1);
    const struct {
        POLLRESULT result;
        unsigned job;
        std::chrono::milliseconds period;
    } cases[] = {{POLLRESULT::ANSWERED, 0, 60ms},
                 {POLLRESULT::ANSWERED, 7, 30ms},
                 {POLLRESULT::REFUSED, 7, 60ms},
                 {POLLRESULT::UNREACHABLE, 7, 120ms}};
    for (const auto& c : cases) {
        // A busy machine lengthens pauses, so the shortest one counts.
        Clock::duration shortest = 1h;
        Clock::time_point last;
        KXEVENT seen;
        auto monitor = start(storeNetworkPrinter("192.0.2.1"), [&](PRINTERSTATUS&, const ABORTFLAG&) {
            const auto now = Clock::now();
            // `last` starts at the clock's epoch, so the first gap is normally far longer than a
            // period and doesn't count.
            shortest = std::min(shortest, now - std::exchange(last, now));
            if (shortest < c.period * 3 / 2) seen.post();
            return c.result;
        });
        // The job begins before the printer's address is known.
        for (int wait = 0; wait < 6000 && !seen.wait(10ms); ++wait) monitor->jobStart(c.job);
        monitor.reset();
        EXPECT_GE(shortest, c.period - 1ms);
        EXPECT_LT(shortest, c.period * 3 / 2);
    }
    EXPECT_FALSE(STATUSMONITOR::start(0, nullptr, {}));
}

// Pauses have their full length here. The next regular poll is 60 seconds off, so one that comes
// within 10 is due to askNow().
TEST_F(StatusMonitor, asksAtOnceWhenItIsWoken)
{
    KXEVENT polled;
    const auto monitor = start(storeNetworkPrinter("192.0.2.1"), [&](PRINTERSTATUS&, const ABORTFLAG&) {
        polled.post();
        return POLLRESULT::ANSWERED;
    });
    ASSERT_TRUE(polled.wait(10s));
    STATUSMONITOR::askNow("192.0.2.2");
    EXPECT_FALSE(polled.wait(300ms)) << "that is another printer";
    STATUSMONITOR::askNow("192.0.2.1");
    EXPECT_TRUE(polled.wait(10s));
}

// Jobs may wait to hear that it has paper again.
TEST_F(StatusMonitor, asksAtOnceWhenAPrinterWithAnErrorHasPrinted)
{
    KXEVENT polled;
    const auto monitor = start(storeNetworkPrinter("192.0.2.1"), [&](PRINTERSTATUS& status, const ABORTFLAG&) {
        status.errors = {{.text = "Paper out"}};
        polled.post();
        return POLLRESULT::ANSWERED;
    });
    ASSERT_TRUE(polled.wait(10s));
    bool is_asked = false;
    // With an error the regular pause is 30 seconds, and this loop lasts about 100 * 100 ms = 10
    // seconds. A second poll within it must come from jobEnd().
    for (int wait = 0; wait < 100 && !is_asked; ++wait) {  // the first status may still be on its way
        monitor->jobEnd(1);
        is_asked = polled.wait(100ms);
    }
    EXPECT_TRUE(is_asked);
}

// With full pauses, the two unreachable polls alone would cost 2 * 120 seconds. The loop allows
// about 10 for the whole visit, so hurry() must cut the pauses. Poll 3 is the first answer, and
// the third try brings the papers.
TEST_F(StatusMonitor, asksANewPrinterWithoutPausesWhileSomebodyWaitsForItsPapers)
{
    std::atomic<int> polls = 0, tries = 0;
    const int id = storeNetworkPrinter("192.0.2.1");
    EXPECT_FALSE(STATUSMONITOR::hurry(id));
    const auto monitor = start(
        id,
        [&](PRINTERSTATUS&, const ABORTFLAG&) { return ++polls < 3 ? POLLRESULT::UNREACHABLE : POLLRESULT::ANSWERED; },
        [&] { return ++tries < 3 ? UPKEEP::FAILED : UPKEEP::DONE; });
    for (int wait = 0; wait < 1000 && STATUSMONITOR::hurry(id)->state != FIRSTVISIT::COMPLETE; ++wait)
        std::this_thread::sleep_for(10ms);
    ASSERT_EQ(STATUSMONITOR::hurry(id)->state, FIRSTVISIT::COMPLETE);
    const int last = polls + 1;  // the pause may have been ended once more
    // Once the visit is complete, hurry() must leave the pauses alone, or a caller that keeps
    // asking would have the printer polled without rest.
    for (int calls = 0; calls < 10; ++calls) {
        STATUSMONITOR::hurry(id);
        std::this_thread::sleep_for(10ms);
    }
    EXPECT_LE(polls, last);
}

// A further set-up for a printer that has been off for long, and is switched on now.
TEST_F(StatusMonitor, hasPatienceAnewForWhoeverBeginsToWait)
{
    const int id = storeNetworkPrinter("192.0.2.1");
    std::atomic<bool> is_on = false;
    const auto monitor = start(
        id, [&](PRINTERSTATUS&, const ABORTFLAG&) { return is_on ? POLLRESULT::ANSWERED : POLLRESULT::UNREACHABLE; },
        [] { return UPKEEP::FAILED; });
    // Calls in quick succession belong to one wait and keep its start. After a gap of more than 5
    // seconds the next call begins a new wait, although the printer is still unreachable.
    const auto first = STATUSMONITOR::hurry(id)->since;
    EXPECT_EQ(STATUSMONITOR::hurry(id)->since, first);
    std::this_thread::sleep_for(5100ms);
    const auto second = STATUSMONITOR::hurry(id)->since;
    EXPECT_GT(second, first + 5s);
    // The upkeep fails each time, so the visit can't become complete, and hurry() still ends the
    // pause of 120 seconds in which the monitor may be.
    is_on = true;
    for (int wait = 0; wait < 1000 && STATUSMONITOR::hurry(id)->since == second; ++wait)
        std::this_thread::sleep_for(10ms);
    EXPECT_GT(STATUSMONITOR::hurry(id)->since, second) << "an answer is a step on the way";
}

// The first poll throws, and a second must follow all the same. There "ping" comes back as
// "ping!", which makes the 5 bytes of the HTTP body. The HTTP answer is held back for an hour, so
// KX_recv() can end soon only through `stop`, when the monitor is destroyed.
TEST_F(StatusMonitor, outlivesAFailedPollAndStopsWhileThePrinterIsSilent)
{
    const SHORTPAUSES pauses(1);
    NETWORK network;
    KXEVENT asked;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(161, [](const std::string& request) { return request + '!'; });
    printer.onHttp(80, [&](const HTTPREQUEST& request) {
        EXPECT_EQ(request.path + request.body, "/statusping!");
        asked.post();
        printer.pause(1h);
        return httpAnswer("late");
    });
    int polls = 0, outcome = 0;
    auto monitor = start(storeNetworkPrinter(printer.address), [&](PRINTERSTATUS&, const ABORTFLAG& stop) {
        if (++polls == 1) throw std::runtime_error("a poll has failed");
        char echo[6] = {};
        const UniqueFd udp(KX_connect(printer.address, 161, SOCK_DGRAM, 1min));
        KX_send(udp.get(), "ping", 4, 1min);
        KX_recv(udp.get(), echo, 5, 1min);
        const std::string request = std::string("POST /status HTTP/1.1\r\nContent-Length: 5\r\n\r\n") + echo;
        const UniqueFd tcp(KX_connect(printer.address, 80, SOCK_STREAM, 1min));
        KX_send(tcp.get(), request.data(), request.size(), 1min);
        outcome = KX_recv(tcp.get(), echo, 5, 1h, &stop);
        return POLLRESULT::ANSWERED;
    });
    ASSERT_TRUE(asked.wait(1min));
    monitor.reset();
    EXPECT_EQ(outcome, KX_ABORTED);
    // The poll that threw had sent nothing, and none followed the one that was stopped.
    EXPECT_EQ(printer.received(161), std::vector<std::string>{"ping"});
}

// The eight polls lead to four reports: an answer, an answer after the lost one, the silence, and
// an answer. The four misses in a row are told once, with the reason that the poller logged; the
// single one is neither reported nor logged.
TEST_F(StatusMonitor, aSilentPrinterIsToldOnceAndLearntAnew)
{
    const SHORTPAUSES pauses(1);
    const std::string answers = "a-a----a";  // the first pause is one lost answer
    std::size_t polls = 0;
    KXEVENT done;
    const std::int64_t begun = std::time(nullptr);
    auto monitor = start(storeNetworkPrinter("192.0.2.2"), [&](PRINTERSTATUS& status, const ABORTFLAG& stop) {
        if (polls == answers.size()) {
            done.post();
            KX_sleepCancelAllowed(1min, &stop);
            return POLLRESULT::SILENT;
        }
        if (answers[polls++] == '-') {
            KXLOG(LOG_LEVEL_ERROR, "Connection refused");
            return POLLRESULT::REFUSED;
        }
        status.state = PRINTERSTATE_READY;
        // This adds to what the status already holds. Exactly one ink in each answered report
        // shows that the status begins empty again after an unanswered poll. The line break in the
        // name is reported as a space.
        status.inks.push_back({.name = "Cy\nan"});
        KXLOG(LOG_LEVEL_ERROR, "Strange ink");
        return POLLRESULT::ANSWERED;
    });
    ASSERT_TRUE(done.wait(1min));
    monitor.reset();
    EXPECT_EQ(loggedAbout("192.0.2.2"),
              (Texts{"192.0.2.2: Strange ink", "The printer 192.0.2.2 doesn't answer: Connection refused",
                     "The printer 192.0.2.2 answers again"}));
    ASSERT_EQ(reported.size(), 4u);
    for (const PRINTERSTATUS& status : reported) {
        const bool silent = &status == &reported[2];
        EXPECT_EQ(status.silent_since >= begun, silent);
        EXPECT_EQ(status.state, silent ? PRINTERSTATE_UNKNOWN : PRINTERSTATE_READY);
        EXPECT_EQ(status.inks, silent ? std::vector<PRINTERINKINFO>() : std::vector<PRINTERINKINFO>{{.name = "Cy an"}});
    }
}

// Its status questions may be switched off.
TEST_F(StatusMonitor, aPrinterThatTakesPrintDataIsNotCalledSilent)
{
    const SHORTPAUSES pauses(1);
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    std::atomic<int> connections = 0, polls = 0;
    const auto accept = [&] {
        printer.onConnection(9100, [&](PRINTERCONNECTION& peer) {
            ++connections;
            peer.readToEnd();
        });
    };
    accept();
    const std::string subject = "The printer " + printer.address;
    auto monitor = start(storeNetworkPrinter(printer.address), [&](PRINTERSTATUS&, const ABORTFLAG&) {
        ++polls;
        return POLLRESULT::SILENT;
    });
    const auto logs = [&](std::size_t lines) {
        for (int wait = 0; wait < 3000 && loggedAbout(subject).size() < lines; ++wait)
            std::this_thread::sleep_for(10ms);
        return loggedAbout(subject).size() >= lines;
    };
    ASSERT_TRUE(logs(1));
    // Five further polls without a status must not open another connection; the result of the
    // first look holds meanwhile.
    for (const int last = polls + 5; polls < last;) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(connections, 1) << "it may sleep";
    printer.switchOff();
    // The end of a job makes the monitor look again whether print data are taken. The port is
    // closed now, so the printer counts as silent. When accept() opens it again, the third message
    // comes without a further job.
    monitor->jobEnd(1);
    ASSERT_TRUE(logs(2));
    accept();
    ASSERT_TRUE(logs(3));
    monitor.reset();
    EXPECT_EQ(loggedAbout(subject),
              (Texts{subject + " gives no status", subject + " doesn't answer", subject + " gives no status"}));
    ASSERT_EQ(reported.size(), 3u);
    EXPECT_EQ(printerStateText(reported[0]), "gives no status");
    EXPECT_NE(reported[1].silent_since, 0);
    EXPECT_EQ(reported[2].silent_since, 0);
}

// Six polls go through all four states, and the error outweighs each of them. Polls 1, 3 and 5 log
// the same text, the others none: a gap of one poll doesn't make it news again.
TEST_F(StatusMonitor, whatIsWrongIsToldOnceAndNotCalledReady)
{
    const SHORTPAUSES pauses(1);
    int polls = 0;
    KXEVENT done;
    auto monitor = start(storeNetworkPrinter("192.0.2.9"), [&](PRINTERSTATUS& status, const ABORTFLAG&) {
        if (++polls % 2) KXLOG(LOG_LEVEL_ERROR, "Strange ink");
        if (polls == 6) done.post();
        constexpr PRINTERSTATE states[] = {PRINTERSTATE_READY, PRINTERSTATE_SLEEPING, PRINTERSTATE_PRINTING,
                                           PRINTERSTATE_STOPPED};
        status.state = states[polls % std::size(states)];
        status.errors = {{.text = "Paper out"}};
        return POLLRESULT::ANSWERED;
    });
    ASSERT_TRUE(done.wait(1min));
    monitor.reset();
    EXPECT_EQ(loggedAbout("192.0.2.9"), Texts{"192.0.2.9: Strange ink"});
    for (const PRINTERSTATUS& status : reported) EXPECT_EQ(status.state, PRINTERSTATE_ERROR);
}

TEST_F(StatusMonitor, papersThatCannotBeFetchedAreToldOnce)
{
    const SHORTPAUSES pauses(1);
    // One character for each upkeep: x fails, a space has nothing due, + succeeds. The space is no
    // success, so the failures after it aren't told anew.
    const std::string outcomes = "xx xx+";
    std::size_t calls = 0;
    KXEVENT done;
    auto monitor = start(
        storeNetworkPrinter("192.0.2.3"), [](PRINTERSTATUS&, const ABORTFLAG&) { return POLLRESULT::ANSWERED; },
        [&] {
            if (calls == outcomes.size()) {
                done.post();
                return UPKEEP::NOTHING_DUE;
            }
            const char outcome = outcomes[calls++];
            if (outcome == ' ') return UPKEEP::NOTHING_DUE;
            if (outcome == '+') return UPKEEP::DONE;
            KXLOG(LOG_LEVEL_ERROR, "X.plugin does not exist");
            return UPKEEP::FAILED;
        });
    ASSERT_TRUE(done.wait(1min));
    monitor.reset();
    EXPECT_EQ(
        loggedAbout("192.0.2.3"),
        (Texts{"The papers and calibration data of the printer 192.0.2.3 can't be fetched: X.plugin does not exist",
               "The papers and calibration data of the printer 192.0.2.3 have been fetched"}));
}

// During an upkeep the polls come through poll_meanwhile(), and this upkeep lasts until that gives
// false. Its FAILED is not logged as missing papers, because it was the printer that ended it.
TEST_F(StatusMonitor, upkeepThatLastsEndsWithThePrinterAndHidesNothing)
{
    const SHORTPAUSES pauses(1);
    // Each letter is an answer, which the status keeps. A digit is the answer of the printer with that number.
    struct LASTING : PRINTERPOLLER {
        LASTING(std::string& answers, KXEVENT& done) : answers(answers), done(done) {}
        POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override
        {
            if (answers.empty()) {
                done.post();
                KX_sleepCancelAllowed(1min, &stop);
                return POLLRESULT::SILENT;
            }
            const char answer = answers.front();
            answers.erase(0, 1);
            if (answer == '-') return POLLRESULT::SILENT;
            if (std::isdigit(answer)) identity = answer;
            status.jobname += answer;
            return POLLRESULT::ANSWERED;
        }
        UPKEEP upkeep(const ABORTFLAG&) override
        {
            while (poll_meanwhile()) std::this_thread::sleep_for(1ms);
            return UPKEEP::FAILED;
        }
        // Shared by all pollers of a case, so that a new one goes on where the last one stopped.
        std::string& answers;
        KXEVENT& done;
    };
    // In "ab-c--d" the one lost answer isn't told, but it empties the status, so c follows ab, not
    // abc. In "1a2b2" the first 2 is another printer: that answer isn't passed on, and a new
    // poller starts with b. The second 2 is the same identity again, so the status is kept and
    // becomes b2.
    const struct {
        std::string address, answers, told;
        Texts logged;
    } cases[] = {
        {"192.0.2.4",
         "ab-c--d",
         " a ab c - d",
         {"The printer 192.0.2.4 doesn't answer", "The printer 192.0.2.4 answers again"}},
        {"192.0.2.5", "1a2b2", " 1 1a b b2", {}},
    };
    for (const auto& c : cases) {
        std::string answers = c.answers;
        KXEVENT done;
        reported.clear();
        const auto keep = [](int, const PRINTERSTATUS& status) {
            reported.push_back(status);
            return 0;
        };
        auto monitor = STATUSMONITOR::start(storeNetworkPrinter(c.address), keep, [&](const std::string&) {
            return std::make_unique<LASTING>(answers, done);
        });
        ASSERT_TRUE(done.wait(1min));
        monitor.reset();
        std::string told;
        for (const PRINTERSTATUS& status : reported) told += ' ' + (status.silent_since ? "-" : status.jobname);
        EXPECT_EQ(told, c.told);
        EXPECT_EQ(loggedAbout(c.address), c.logged);
    }
}

// NO_STATUS lets the upkeep run, and the papers alone complete the visit. Its two failures are
// told once, without a reason, since the lambda logs none.
TEST_F(StatusMonitor, aPrinterThatGivesNoStatusGivesItsPapersAtItsPresentAddress)
{
    const SHORTPAUSES pauses(1);
    std::promise<void> moved;
    int tries = 0;
    const int id = storeNetworkPrinter("127.0.0.1");
    const auto monitor = STATUSMONITOR::start(id, nullptr, [&](const std::string& address) {
        // A call with the new address shows that the monitor has noticed the changed item and made
        // a new poller for it.
        if (address == "127.0.0.2") moved.set_value();
        return std::make_unique<POLLER>([](PRINTERSTATUS&, const ABORTFLAG&) { return POLLRESULT::NO_STATUS; },
                                        [&] { return ++tries < 3 ? UPKEEP::FAILED : UPKEEP::DONE; });
    });
    for (int wait = 0; wait < 3000 && STATUSMONITOR::hurry(id)->state != FIRSTVISIT::COMPLETE; ++wait)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(STATUSMONITOR::hurry(id)->state, FIRSTVISIT::COMPLETE);
    const std::string papers = "The papers and calibration data of the printer 127.0.0.1 ";
    EXPECT_EQ(loggedAbout(papers), (Texts{papers + "can't be fetched", papers + "have been fetched"}));

    const KXKEYTO<TYPE_DESTINATION> key = KXGetDBFileUsingId<TYPE_PRINTER>(id)->destination_key;
    DESTINATION destination = KXGetDBFileUsingKey(key).value();
    destination.address = "127.0.0.2";  // as if its host name meant another one now
    ASSERT_EQ(KXPutDBFileUsingKey<TYPE_DESTINATION>(key, destination), 0);
    EXPECT_EQ(moved.get_future().wait_for(30s), std::future_status::ready);
}
