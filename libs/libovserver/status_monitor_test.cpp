#include "libs/libovserver/status_monitor.h"

#include "kxlib/net/socket.h"
#include "tests/support/render_fixture.h"
#include "tests/support/scripted_printer.h"

#include <sys/socket.h>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

struct POLLER : PRINTERPOLLER {
    explicit POLLER(std::function<POLLRESULT(const ABORTFLAG&)> body) : body(std::move(body)) {}
    POLLRESULT poll(const ABORTFLAG& stop) override { return body(stop); }
    std::function<POLLRESULT(const ABORTFLAG&)> body;
};

class StatusMonitor : public Installation {
protected:
    StatusMonitor() { drivers = "no_drivers"; }
    static auto start(int printer_id, std::function<POLLRESULT(const ABORTFLAG&)> body)
    {
        return STATUSMONITOR::start(printer_id, std::make_unique<POLLER>(std::move(body)));
    }
};

}  // namespace

TEST_F(StatusMonitor, thePeriodFollowsThePrinterAndTheJob)
{
    const SHORTPAUSES pauses(1);
    const struct {
        POLLRESULT result;
        unsigned job;
        std::chrono::milliseconds period;
    } cases[] = {{POLLRESULT::ASKED, 0, 60ms},
                 {POLLRESULT::ASKED, 7, 30ms},
                 {POLLRESULT::REFUSED, 7, 60ms},
                 {POLLRESULT::UNREACHABLE, 7, 120ms}};
    for (const auto& c : cases) {
        // A busy machine lengthens pauses, so the shortest one counts.
        Clock::duration shortest = 1h;
        Clock::time_point last;
        KXEVENT seen;
        auto monitor = start(storeNetworkPrinter("192.0.2.1"), [&](const ABORTFLAG&) {
            const auto now = Clock::now();
            shortest = std::min(shortest, now - std::exchange(last, now));
            if (shortest < c.period * 3 / 2) seen.post();
            return c.result;
        });
        monitor->jobStart(c.job);
        EXPECT_TRUE(seen.wait(1min));
        monitor.reset();
        EXPECT_GE(shortest, c.period - 1ms);
    }
    EXPECT_FALSE(start(0, nullptr));
}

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
    auto monitor = start(storeNetworkPrinter(printer.address), [&](const ABORTFLAG& stop) {
        if (++polls == 1) throw std::runtime_error("a poll has failed");
        char echo[6] = {};
        const UniqueFd udp(KX_connect(printer.address, 161, SOCK_DGRAM, 1min));
        KX_send(udp.get(), "ping", 4, 1min);
        KX_recv(udp.get(), echo, 5, 1min);
        const std::string request = std::string("POST /status HTTP/1.1\r\nContent-Length: 5\r\n\r\n") + echo;
        const UniqueFd tcp(KX_connect(printer.address, 80, SOCK_STREAM, 1min));
        KX_send(tcp.get(), request.data(), request.size(), 1min);
        outcome = KX_recv(tcp.get(), echo, 5, 1h, &stop);
        return POLLRESULT::ASKED;
    });
    ASSERT_TRUE(asked.wait(1min));
    monitor.reset();
    EXPECT_EQ(outcome, KX_ABORTED);
    EXPECT_EQ(printer.received(161), std::vector<std::string>{"ping"});
}
