/*
 * Runs the status monitor against a scripted printer that answers SNMP requests on port 161, then
 * checks what was reported, asked, saved and fetched. The monitor passes its statuses to report(),
 * which collects them under a mutex while the test sits in waitForReports(). The printer's
 * handlers count polls as they answer, so a test can change the replies at a chosen poll. The
 * monitor is destroyed before the collected results are compared. The last test does without a
 * monitor and drives the SNMP client directly.
 */
#include "libs/libkx_epson/status.h"

#include "libs/libkx_epson/snmp.h"
#include "libs/libkx_epson/testing/replies.h"
#include "tests/support/render_fixture.h"
#include "tests/support/scripted_printer.h"

#include <thread>

using namespace std::chrono_literals;
using namespace epson;

namespace {

// Guards `reported`, which report() fills while waitForReports() looks at its size from the test's
// thread.
std::mutex mutex;
std::vector<PRINTERSTATUS> reported;

int report(int, const PRINTERSTATUS& status)
{
    const std::lock_guard lock(mutex);
    reported.push_back(status);
    return 0;
}

// The last of so many further reports.
PRINTERSTATUS waitForReports(std::size_t count)
{
    std::unique_lock lock(mutex);
    reported.clear();
    // 12000 rounds of 5 ms give up after about a minute, and at() below then throws because the
    // report is lacking. The lock is let go during the sleep, or report() could not add anything.
    for (int i = 0; i < 12000 && reported.size() < count; ++i) {
        lock.unlock();
        std::this_thread::sleep_for(5ms);
        lock.lock();
    }
    return reported.at(count - 1);
}

bool asks(const std::string& request, const SNMPOBJECT& object)
{
    return request.find(object.object_id) != request.npos;
}

std::string hex(const std::string& bytes)
{
    std::string text;
    // The byte has to be unsigned, because a plain char above 0x7F may be negative and would index
    // before the digits. 0xA0 is 160, which gives digit 10, "A", and digit 0.
    for (const unsigned char byte : bytes) text += {"0123456789ABCDEF"[byte / 16], "0123456789ABCDEF"[byte % 16]};
    return text;
}

class EpsonStatus : public Installation {
protected:
    EpsonStatus() { drivers = "no_drivers"; }
    const SHORTPAUSES pauses{1};
    NETWORK network;
};

}  // namespace

TEST_F(EpsonStatus, asksForTheFirmwareUntilItHasItAndAlwaysForTheModel)
{
    int firmware_requests = 0;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(161, [&](const std::string& request) {
        if (asks(request, DEVICE_DESCRIPTION)) return snmpAnswer(request, "EPSON SC-P9500");
        // The request sent back unchanged carries no text, so the monitor still lacks the version
        // after the first poll and has to ask again.
        if (asks(request, FIRMWARE_VERSION)) return ++firmware_requests < 2 ? request : snmpAnswer(request, "LS05");
        return snmpAnswer(request, '\0' + statusReply(statusRecord(1, {4})));
    });
    const int id = storeNetworkPrinter(printer.address);
    auto monitor = epsonStatusMonitorCreate(id, report, status_of::sc_p9500);
    const PRINTERSTATUS status = waitForReports(3);
    monitor.reset();
    EXPECT_EQ(status, (PRINTERSTATUS{.printer_id = id,
                                     .state = PRINTERSTATE_READY,
                                     .infos = {{.text = "Model : EPSON SC-P9500"}, {.text = "Firmware version : LS05"}},
                                     .model = "EPSON SC-P9500"}));

    // Comparing the first three requests also fixes their order within a poll: model, firmware
    // version, status.
    const std::vector<std::string> requests = printer.received(161);
    EXPECT_EQ(hex(requests.at(0)), "302C02010004067075626C6963A01F02042E90C47A0201000201003011300F"
                                   "060B2B060102011903020103010500");
    EXPECT_EQ(hex(requests.at(1)), "303102010004067075626C6963A024020419659D4302010002010030163014"
                                   "06102B0601040189600102020201010201010500");
    EXPECT_EQ(hex(requests.at(2)), "302D02010004067075626C6963A02002010002010002010030153013"
                                   "060F2B06010401896001020201010104010500");
    // Three reports take at least three questions for the model, and more may follow before the
    // monitor stops. The version is not asked for again once the second question has brought it.
    EXPECT_GE(std::ranges::count(requests, requests[0]), 3);
    EXPECT_EQ(std::ranges::count(requests, requests[1]), 2);
}

TEST_F(EpsonStatus, showsNothingOfThePrinterThatHadTheAddressBefore)
{
    std::atomic<int> polls = 0;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(161, [&](const std::string& request) {
        // Read once for each request and before the count goes up, so polls one and two come
        // wholly from the first printer and later ones wholly from the second.
        const bool first = polls < 2;
        if (asks(request, DEVICE_DESCRIPTION)) return snmpAnswer(request, first ? "SC-P9000" : "SC-P7000");
        if (asks(request, FIRMWARE_VERSION)) return snmpAnswer(request, first ? "A" : "B");
        ++polls;
        // Four bytes for each ink follow the leading 4, so the first printer has two inks and the
        // second has one.
        const std::string inks =
            first ? statusRecord(15, {4, 1, 1, 50, 100, 2, 2, 50, 100}) : statusRecord(15, {4, 1, 1, 50, 100});
        return snmpAnswer(request, '\0' + statusReply(inks));
    });
    auto monitor = epsonStatusMonitorCreate(storeNetworkPrinter(printer.address), report, status_of::sc_p9000);
    const PRINTERSTATUS status = waitForReports(4);
    monitor.reset();
    EXPECT_EQ(status.inks.size(), 1u);
    EXPECT_EQ(status.infos.at(0).text, "Model : SC-P7000");
    // "A" was known already, so "B" shows that a changed model makes the monitor ask for the
    // version again.
    EXPECT_EQ(status.infos.at(1).text, "Firmware version : B");
}

TEST_F(EpsonStatus, savesAllMediaDataAndFetchesCalibrationDataWhenTheyAreDue)
{
    const SHORTPAUSES longer(2);  // an hour is some seven seconds
    std::atomic<int> polls = 0;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(161, [&](const std::string& request) {
        if (!asks(request, PRINTER_STATUS)) return request;
        // The record holds 1 at the first poll and 2 from then on, which shows below whether later
        // data replaced the earlier in the file.
        return snmpAnswer(request, statusReply(statusRecord(1, {4}) + statusRecord(32, {std::min(++polls, 2)})));
    });
    for (const STATUSMODEL* const model : {&status_of::sc_r5000, &status_of::sc_f6400}) {
        polls = 0;
        std::vector<std::string> fetches;
        const STATUSHOOKS hooks{.media_data_directory = "lib/media/test",
                                .fetch_calibration_data = [&](const auto& address, const ABORTFLAG&, const GOESON&) {
                                    fetches.push_back(address);
                                    // The first fetch fails and the second succeeds. Exactly two
                                    // fetches then mean that a failure is tried again and a
                                    // success is not repeated during the wait.
                                    return fetches.size() < 2 ? -1 : 0;
                                }};
        auto monitor = epsonStatusMonitorCreate(storeNetworkPrinter(printer.address), report, *model, hooks);
        waitForReports(14);  // more than ten minutes
        monitor.reset();
        std::ifstream file("lib/media/test/" + printer.address);
        EXPECT_EQ(std::string(std::istreambuf_iterator(file), {}), statusRecord(32, {2}));
        EXPECT_EQ(fetches, std::vector(2, printer.address));
    }
}

TEST_F(EpsonStatus, fetchesTheCalibrationDataOfThePrinterThatTakesAnothersPlace)
{
    std::atomic<int> polls = 0;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(161, [&](const std::string& request) {
        if (!asks(request, PRINTER_STATUS)) return snmpAnswer(request, "EPSON SC-P9500");
        const int poll = ++polls;
        if (poll == 3) return snmpAnswer(request, "away for a moment");
        // Polls 1, 2, 4 and 5 carry the first text and those from 6 on the second. The fetches
        // after polls 1 and 6 show that the gap at poll 3 alone causes none.
        return snmpAnswer(request, statusReply(statusRecord(64, {}, poll < 6 ? "X3AB000001" : "X3AB000002")));
    });
    std::vector<int> fetched_after;
    const STATUSHOOKS hooks{.fetch_calibration_data = [&](const auto&, const ABORTFLAG&, const GOESON&) {
        fetched_after.push_back(polls);
        return 0;
    }};
    auto monitor = epsonStatusMonitorCreate(storeNetworkPrinter(printer.address), report, status_of::sc_p9500, hooks);
    waitForReports(9);
    monitor.reset();
    EXPECT_EQ(fetched_after, (std::vector{1, 6}));
}

TEST_F(EpsonStatus, aLateAnswerIsNotTakenForTheNextOne)
{
    SCRIPTEDPRINTER printer(network);
    ABORTFLAG gives_up = 0;
    std::atomic<bool> first = true;
    printer.onDatagram(161, [&](const std::string& request) {
        if (!first.exchange(false)) return snmpAnswer(request, "in time");
        // The client is told to give up while it waits, and the pause holds the answer back until
        // it has. That answer can then reach the socket ahead of the one to the next question.
        KXAbort(gives_up);
        printer.pause(100ms);
        return snmpAnswer(request, "late");
    });
    SNMPCLIENT client;
    ASSERT_TRUE(client.open(printer.address, gives_up));
    EXPECT_EQ(client.text(DEVICE_DESCRIPTION, gives_up), "");
    EXPECT_EQ(client.text(FIRMWARE_VERSION, ABORTFLAG(0)), "in time");
}
