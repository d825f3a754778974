// The server's ports: how fast documents come in, what a change of a page set-up and a silent crowd cost, and what
// browsers take from a page that is being rendered.
#include "benchmarks/bench.h"
#include "benchmarks/server.h"
#include "kxlib/items/job.h"
#include "tests/support/talk.h"

#include <atomic>
#include <list>

using namespace std::chrono_literals;
using namespace std::string_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

// The server takes 25700 to 25706, so the raw ports begin right after, at 25707. There are two of
// them so that restart can switch from one to the other.
constexpr unsigned first_port = 25700, http_port = first_port + 5, ipp_port = first_port + 6,
                   raw_ports[] = {first_port + 7, first_port + 8};

// A hundred page set-ups with a drop folder, a raw port and a share each; "Page" has the first of the raw ports.
std::string items()
{
    // Each entry begins with a comma, as it is always appended after another one; the closing
    // bracket comes at the very end.
    const auto pagesetup = [](const std::string& name, unsigned port) {
        return R"(, {"class": "PAGESETUP", "name": ")" + name +
               R"(", "item": {"printer_key": "Printer", "media_key": "Paper", "x_resolution": 360,
          "y_resolution": 360, "colourspace": 2, "press_profile": "match/cmyk.icc", "rgb_profile": "monitors/sRGB.icc", "intent": 1, "options2": 99,
          "tcp_port": )" +
               std::to_string(port) + "}}";
    };
    std::string text = R"([
      {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
      {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"options": 32800}},
      {"class": "PRINTER", "name": "Printer", "item": {"driver_file_name": "vez-adevi-va-r9000.so"}},
      {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "vez-adevi-va-r9000.so", "x_resolution": 360, "y_resolution": 360,
        "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}})" +
                       pagesetup("Page", raw_ports[0]);
    for (int i = 1; i < 100; ++i) text += pagesetup("Other " + std::to_string(i), 0);
    return text + ']';
}

// Checks first and sleeps 1 ms only after a failure, so a condition that already holds costs no
// pause. After two minutes it throws, which ends the whole program by way of main.
template <class Condition> void await(const char* what, Condition done)
{
    for (const auto end = CLOCK::now() + 2min; !done(); std::this_thread::sleep_for(1ms))
        if (CLOCK::now() > end) throw SERVERERROR("Waited in vain for "s + what);
}

class SERVER : public BENCHSERVER {
public:
    SERVER() : BENCHSERVER(items().c_str(), first_port) {}

    // The reply gives the id and key by which restart and browsersBesideAPage address a page
    // set-up.
    DBASEFILEINFO page()
    {
        return connection->askFor<TYPE_DBASEFILEINFO>(
            KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})});
    }
    std::vector<unsigned> jobs(KXQUEUE queue)
    {
        return connection
            ->askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS,
                                     {PACKETITEM::make<TYPE_DBREQUEST>({.value = static_cast<int>(queue)})})
            .ids;
    }
    // The median time from `send` until its job waits for the printer.
    template <class Send> double secondsUntilQueued(Send send, int runs)
    {
        std::vector<double> times;
        for (int i = 0; i < runs; ++i) {
            times.push_back(BENCH::seconds(
                [&] {
                    send();
                    await("a job", [&] { return !jobs(QUEUE_PRINT).empty(); });
                },
                1));
            // Lists and cancels anew at each check until nothing is left, so jobs that arrive in
            // between go too.
            await("an empty queue", [&] {
                connection->ask(KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>({jobs(QUEUE_PRINT)})});
                return jobs(QUEUE_PRINT).empty();
            });
        }
        return BENCH::median(times);
    }
    // Processor time of the whole server process, all its threads together. A difference of two
    // readings can therefore exceed the time that has passed.
    double processorSeconds() const
    {
        clockid_t clock;
        timespec time{};
        if (::clock_getcpuclockid(process, &clock) != 0 || ::clock_gettime(clock, &time) != 0)
            throw SERVERERROR("The server is gone");
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
    }
    // Cores that it keeps busy during the next three seconds.
    double load() const
    {
        // 1.5 seconds of processor time in the three seconds give 0.5, half a core.
        const double before = processorSeconds();
        std::this_thread::sleep_for(3s);
        return (processorSeconds() - before) / 3;
    }
};

// Asks for the page of all queues a thousand times a second while it lives, ten at a time, as ten browsers would.
class BROWSERS {
public:
    ~BROWSERS() { stop(); }
    // Requests answered in a second.
    double stop()
    {
        // answered_ is an ordinary number, written by the thread and read here only after the
        // join. A second call, as from the destructor, finds no thread left to join.
        done_ = true;
        if (thread_.joinable()) thread_.join();
        return answered_ / std::chrono::duration<double>(CLOCK::now() - start_).count();
    }

private:
    void ask()
    {
        std::list<TALK> browsers;
        for (int i = 0; i < 10; ++i) browsers.emplace_back(http_port);
        // The next round is set by the schedule and not by the end of the last one. After a slow
        // round the following ones run without a pause until they have caught up.
        for (auto next = start_; !done_; std::this_thread::sleep_until(next += 10ms)) {
            // All ten send before the first answer is read, so the server has ten requests at a
            // time.
            for (TALK& browser : browsers) browser.send("GET / HTTP/1.1\r\nHost: server\r\n\r\n");
            // Only an answer with this word in it counts, so an error page does not raise the
            // rate.
            for (TALK& browser : browsers) answered_ += browser.answer().find("Autodetect") != std::string::npos;
        }
    }
    const CLOCK::time_point start_ = CLOCK::now();
    std::atomic<bool> done_ = false;
    double answered_ = 0;
    // Must stay the last member: the thread starts during construction and uses the three above
    // it, which have to be initialised by then.
    std::thread thread_{[this] { ask(); }};
};

// Sends the same 256 MB once bare to a raw port and once as an IPP request over HTTP, so the two
// figures differ only by the way in.
void documents(const BENCH& bench, SERVER& server)
{
    constexpr std::size_t megabytes = 256;
    // The suffix s keeps the zero bytes; made from a plain literal, the string would end at the
    // first of them.
    const std::string block(1 << 20, 'x'), request = "\1\1\0\2\0\0\0\1\1\x45\0\x0bprinter-uri\0\x09ipp://a/b\3"s;
    const auto send = [&](unsigned port, const std::string& head) {
        TALK client(port);
        client.send(head);
        for (std::size_t i = 0; i < megabytes; ++i) client.send(block);
        // A raw port gets no head and gives no answer to wait for. With HTTP the answer is read
        // before the client goes.
        if (!head.empty()) client.answer();
    };
    // The length covers the IPP head and the blocks after it: 256 << 20 is 268435456 bytes, plus
    // the size of the request.
    const std::string post = "POST /Page HTTP/1.1\r\nContent-Type: application/ipp\r\nContent-Length: " +
                             std::to_string(request.size() + (megabytes << 20)) + "\r\n\r\n";
    bench.figure("input_receive_raw", megabytes / server.secondsUntilQueued([&] { send(raw_ports[0], ""); }, 5),
                 "MB/s (256 MB)");
    bench.figure("input_receive_ipp", megabytes / server.secondsUntilQueued([&] { send(ipp_port, post + request); }, 5),
                 "MB/s (256 MB)");
}

void restart(const BENCH& bench, SERVER& server)
{
    const PACKETITEM which = PACKETITEM::make<TYPE_DBREQUEST>({.id = server.page().id});
    PAGESETUP pagesetup = server.connection->askFor<TYPE_PAGESETUP>(KXLP_GET_ITEM, {which});
    const double seconds = BENCH::seconds(
        [&] {
            // The comparison serves as index: from the first port it gives 1, the second port, and
            // from the second it gives 0, the first.
            pagesetup.tcp_port = raw_ports[pagesetup.tcp_port == raw_ports[0]];
            server.connection->ask(KXLP_PUT_ITEM, {which, PACKETITEM::make<TYPE_PAGESETUP>(pagesetup)});
            // Each check makes a new connection, so the time ends when the new port accepts one.
            await("the new port", [&] { return TALK(pagesetup.tcp_port).connected(); });
        },
        20);  // an even number: the port is the first again
    bench.figure("input_restart", seconds * 1e3,
                 "ms (from the change to the new port; 100 page set-ups with 300 inputs)");
}

void crowd(const BENCH& bench, SERVER& server)
{
    await("an idle server", [&] { return server.jobs(QUEUE_SPOOL).empty(); });
    // Measured before the clients come, to be subtracted from the load with them.
    const double idle = server.load();
    std::list<TALK> clients;
    const double seconds = BENCH::seconds(
        [&] {
            // The clients send nothing and stay in the list, so their connections remain open
            // while the load is measured.
            for (int i = 0; i < 500; ++i) clients.emplace_back(raw_ports[0]);
            // The count must be exactly 500, hence the wait for an empty spool queue at the start.
            await("500 jobs", [&] { return server.jobs(QUEUE_SPOOL).size() == 500; });
        },
        1);
    bench.figure("input_500_connect", seconds * 1e3, "ms (until each has its job)");
    bench.figure("input_500_silent", (server.load() - idle) * 100, "% of a core");
    // Closes all connections. The wait after it keeps their jobs from weighing on the next part.
    clients.clear();
    await("an idle server", [&] { return server.jobs(QUEUE_SPOOL).empty(); });
}

void browsersBesideAPage(const BENCH& bench, SERVER& server)
{
    const double idle = server.load();
    BROWSERS alone;
    const double busy = server.load();
    // Additional cores divided by requests a second is processor time for one request: 0.5 cores
    // at 1000 requests are 500 µs. stop() also ends these browsers before the printing below.
    bench.figure("web_request", (busy - idle) / alone.stop() * 1e6, "µs of processor time (the page of all queues)");

    const std::string pdf = server.root / "page.pdf", tiff = server.root / "page.tif";
    SERVER::run(std::filesystem::path(KX_TREE).parent_path().string() + "/bench/make_page " + pdf + " 1");
    SERVER::run("gs -q -dNOPAUSE -dBATCH -r360 -sDEVICE=tiff24nc -o " + tiff + ' ' + pdf);
    const JOBREQUEST job{.pagesetup_key = server.page().key, .name = "page.tif"};
    const auto print = [&] {
        return server.secondsUntilQueued(
            [&] { server.connection->ask(KXLP_SUBMIT_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>(job)}, tiff); }, 1);
    };
    // A first print whose time is dropped, so that work done only once does not fall into the
    // first pair.
    print();
    std::vector<double> longer, rates;
    // in pairs, since a machine's speed drifts
    for (const auto end = CLOCK::now() + 55s; longer.size() < 41 && CLOCK::now() < end;) {
        const double quiet = print();
        BROWSERS browsers;
        // Beside its own quiet run: 2.3 s after 2.0 s gives 15 percent. The browsers are stopped
        // before the next quiet run begins.
        longer.push_back((print() / quiet - 1) * 100);
        rates.push_back(browsers.stop());
    }
    bench.figure("web_requests_beside_a_page", BENCH::median(rates), "a second");
    bench.figure("web_page_takes_longer", BENCH::median(longer),
                 "% (page.tif, 360 dpi; median of " + std::to_string(longer.size()) + " pairs)");
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    // Each part names the figures it yields, and it runs if the bench wants them. The order
    // matters as all parts share one server and each has to leave its queues empty.
    const struct {
        const char* figures;
        void (*measure)(const BENCH&, SERVER&);
    } parts[] = {
        {"input_receive_raw input_receive_ipp", documents},
        {"input_restart", restart},
        {"input_500_connect input_500_silent", crowd},
        {"web_request web_requests_beside_a_page web_page_takes_longer", browsersBesideAPage},
    };
    try {
        // Lives inside the try block, so on an error the server is stopped and its directory
        // removed before the message is printed.
        std::unique_ptr<SERVER> server;
        for (const auto& part : parts) {
            if (!bench.wanted(part.figures)) continue;
            // Installing and starting takes seconds, so it waits for the first wanted part; if
            // none is wanted, no server starts.
            if (!server) server = std::make_unique<SERVER>();
            part.measure(bench, *server);
        }
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
