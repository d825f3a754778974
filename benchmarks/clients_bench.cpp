// What the server does for its clients, on this machine's own network.
#include "benchmarks/bench.h"
#include "benchmarks/server.h"
#include "kxlib/items/records.h"

#include <atomic>

namespace {

constexpr const char* items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"broadcast_pacing": 0}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {"x_resolution": 360, "y_resolution": 360, "colourspace": 2}}
])";

template <unsigned Type> std::vector<PACKETITEM> one(ItemOf<Type> item) { return {PACKETITEM::make<Type>(std::move(item))}; }

// Commands a second of so many clients that each read a stored item again and again.
double commandsPerSecond(unsigned port, int media, unsigned clients)
{
    std::atomic<bool> stop = false;
    std::atomic<long> commands = 0;
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < clients; ++i)
        threads.emplace_back([&] {
            SERVERCONNECTION client("127.0.0.1", port);
            long own = 0;
            for (; !stop; ++own) client.askFor<TYPE_MEDIASETUP>(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.id = media}));
            commands += own;
        });
    constexpr double seconds = 2;
    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
    stop = true;
    for (std::thread& thread : threads) thread.join();
    return static_cast<double>(commands) / seconds;
}

// Milliseconds from a change until the last of the clients has heard of it.
double changeHeard(BENCHSERVER& server, std::vector<std::unique_ptr<SERVERCONNECTION>>& clients)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(300));     // the first change after a quiet time
    const auto start = std::chrono::steady_clock::now();
    server.connection->askFor<TYPE_DBASEFILEINFO>(KXLP_ADD_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_MEDIASETUP, .name = "New"}),
                                                                  PACKETITEM::make<TYPE_MEDIASETUP>({})});
    for (const auto& client : clients)
        if (!client->nextPush(std::chrono::seconds(10))) throw SERVERERROR("A client wasn't told");
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("client_commands") && !bench.wanted("client_change")) return 0;
    try {
        BENCHSERVER server(items, 28100);
        const int media = server.connection->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, one<TYPE_DBREQUEST>({.storage_class = TYPE_MEDIASETUP})).at(0).id;
        if (bench.wanted("client_commands")) {
            bench.figure("client_commands", commandsPerSecond(server.port, media, 8), "a second (8 clients read a stored item)");
            bench.figure("client_commands_one", commandsPerSecond(server.port, media, 1), "a second (one client)");
        }
        if (bench.wanted("client_change")) {
            std::vector<std::unique_ptr<SERVERCONNECTION>> clients;
            for (int i = 0; i < 200; ++i) {
                clients.push_back(std::make_unique<SERVERCONNECTION>("127.0.0.1", server.port));
                clients.back()->ask(KXLP_GET_SESSION_ID);      // answered: it is on the server's list
            }
            std::vector<double> times;
            for (int i = 0; i < 9; ++i) times.push_back(changeHeard(server, clients));
            std::sort(times.begin(), times.end());
            bench.figure("client_change", times[times.size() / 2], "ms until the last of 200 clients has heard of a change");
        }
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
