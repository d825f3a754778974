// What the server does for its clients, on this machine's own network.
#include "benchmarks/bench.h"
#include "benchmarks/server.h"
#include "tests/support/client_load.h"
#include "tests/support/requests.h"

#include <atomic>
#include <sys/wait.h>

namespace {

// Starts servers and reports three kinds of figures about them: commands answered a second, the
// delay until a change has reached 200 clients, and the time a stop takes. The first two share one
// server in measureClients, while each call of stopUnderLoad starts its own, since it ends that
// one. Both use port 28100, so the scopes matter: one server object is gone before the next is
// made. A failed check is thrown as SERVERERROR, and main turns it into exit code 1.
constexpr const char* items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"broadcast_pacing": 0}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {"x_resolution": 360, "y_resolution": 360, "colourspace": 2}}
])";

// Commands a second of so many clients that each read a stored item again and again.
double commandsPerSecond(unsigned port, int media, unsigned clients)
{
    // The threads hold references to these two, so they are declared first and every thread is
    // joined before the function returns.
    std::atomic<bool> stop = false;
    std::atomic<long> commands = 0;
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < clients; ++i)
        threads.emplace_back([&] {
            SERVERCONNECTION client("127.0.0.1", port);
            long own = 0;
            // Counting in a local variable keeps the threads from contending for the shared
            // counter, which would slow the very loop that is measured.
            for (; !stop; ++own) storedItem<TYPE_MEDIASETUP>(client, media);
            commands += own;
        });
    constexpr double seconds = 2;
    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
    stop = true;
    // The total is complete only after the joins, as each thread adds its share when it leaves its
    // loop. With 50,000 commands in the two seconds the result is 25,000.
    for (std::thread& thread : threads) thread.join();
    return static_cast<double>(commands) / seconds;
}

// Milliseconds from a change until the last of the clients has heard of it.
double changeHeard(BENCHSERVER& server, std::vector<std::unique_ptr<SERVERCONNECTION>>& clients)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // the first change after a quiet time
    const auto start = std::chrono::steady_clock::now();
    add(*server.connection, "New", one<TYPE_MEDIASETUP>({}));
    // Waiting in turn ends with the slowest client, whatever the order of the list. One push is
    // taken from each client for each change, so that the next round starts level.
    for (const auto& client : clients)
        if (!client->nextPush(std::chrono::seconds(10))) throw SERVERERROR("A client wasn't told");
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// The connections last as long as the returned vector, so callers keep it while the clients are to
// count as connected.
std::vector<std::unique_ptr<SERVERCONNECTION>> connectClients(unsigned port)
{
    std::vector<std::unique_ptr<SERVERCONNECTION>> clients;
    for (int i = 0; i < 200; ++i) {
        clients.push_back(std::make_unique<SERVERCONNECTION>("127.0.0.1", port));
        clients.back()->ask(KXLP_GET_SESSION_ID);  // answered: it is on the server's list
    }
    return clients;
}

// Milliseconds from SIGTERM until the process has ended, while it images and renders large pages beside the small ones
// of the load.
double stopUnderLoad(int round)
{
    std::ifstream file(KX_SOURCE "/install/defaults/items.json");
    BENCHSERVER server(std::string(std::istreambuf_iterator<char>(file), {}).c_str(), 28100);
    const auto clients = connectClients(server.port);
    const std::string poster = server.root / "poster.ps";
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the job is submitted.
    std::ofstream(poster)
        << "%!PS\n<</PageSize[1684 2384]>>setpagedevice 3 {.2 .5 .7 0 setcmykcolor clippath fill showpage} repeat\n";
    const KXKEY_ELEMENT pagesetup = itemNamed(*server.connection, TYPE_PAGESETUP, "SC-P9000").key;
    server.connection->ask(KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({.pagesetup_key = pagesetup, .name = "poster.ps"})},
                           poster);
    const CLIENTLOAD load(server.port, server.root);
    // Rounds 0 to 4 wait 500, 1200, 1900, 2600 and 3300 ms, so the signal meets the work at
    // different stages.
    std::this_thread::sleep_for(std::chrono::milliseconds(500 + 700 * round));

    const auto start = std::chrono::steady_clock::now();
    ::kill(server.process, SIGTERM);
    // WNOWAIT leaves the ended process waitable, so a later wait for it still succeeds. If waitid
    // itself fails, the zeroed si_code isn't CLD_EXITED and the check below throws.
    siginfo_t end{};
    ::waitid(P_PID, static_cast<id_t>(server.process), &end, WEXITED | WNOWAIT);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    if (end.si_code != CLD_EXITED || end.si_status != 0 || std::filesystem::exists(server.root / "lock/ovserver.lock"))
        throw SERVERERROR("The server didn't stop cleanly");
    return time.count();
}

void measureClients(const BENCH& bench)
{
    BENCHSERVER server(items, 28100);
    const int media = itemNamed(*server.connection, TYPE_MEDIASETUP, "Paper").id;
    if (bench.wanted("client_commands")) {
        bench.figure("client_commands", commandsPerSecond(server.port, media, 8),
                     "a second (8 clients read a stored item)");
        bench.figure("client_commands_one", commandsPerSecond(server.port, media, 1), "a second (one client)");
        bench.figure("client_commands_many", commandsPerSecond(server.port, media, 200), "a second (200 clients)");
    }
    if (bench.wanted("client_change")) {
        auto clients = connectClients(server.port);
        std::vector<double> times;
        // Each round adds one more item, and the median keeps a single slow round out of the
        // figure.
        for (int i = 0; i < 9; ++i) times.push_back(changeHeard(server, clients));
        bench.figure("client_change", BENCH::median(times), "ms until the last of 200 clients has heard of a change");
    }
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    try {
        if (bench.wanted("client_commands") || bench.wanted("client_change")) measureClients(bench);
        if (bench.wanted("daemon_stop")) {
            // The worst round counts here, not the median: of 40, 50 and 300 ms it reports 300.
            double slowest = 0;
            for (int round = 0; round < 5; ++round) slowest = std::max(slowest, stopUnderLoad(round));
            bench.figure("daemon_stop", slowest, "ms, the slowest of five stops with 200 clients and jobs in work");
        }
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
