/*
 * Measures how fast the store writes, reads, lists and opens with 10000 page set-ups, and counts
 * what is lost when a writing process is killed. It works in a temporary directory that it removes
 * at the end. The timed parts build on each other: the writes make the keys that the reads use.
 * The exit status is 1 when a kill lost something or the reads didn't add up.
 */
#include "benchmarks/bench.h"
#include "kxlib/items/setup.h"
#include "kxlib/store/backup.h"
#include "tests/support/killed_writers.h"

#include <filesystem>
#include <fstream>
#include <thread>

namespace fs = std::filesystem;

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    const fs::path root = fs::temp_directory_path() / ("store_bench_" + std::to_string(::getpid()));
    fs::create_directories(root / "lib/defaults");
    fs::current_path(root);
    // Without default items the list holds exactly the 10000 page set-ups made here, which the sum
    // at the end relies on.
    std::ofstream("lib/defaults/items.json") << "[]";
    backupfs_setEnabled(true);  // as in the server
    int status = 0;

    if (bench.wanted("store_kills_lost")) {
        int lost = 0;
        for (int store = 0; store < 10; ++store) {
            KILLEDITEMWRITER writer;
            for (int kill = 0; kill < 20; ++kill) lost += !writer.run().empty();
            fs::remove_all("lib/defaultkx.dbd");
        }
        bench.figure("store_kills_lost", lost, "of 200 kills");
        status = lost != 0;
    }
    if (bench.wanted("store_cached_read") || bench.wanted("store_list_10000") || bench.wanted("store_write") ||
        bench.wanted("store_first_read") || bench.wanted("store_open_10000")) {
        KXInitDB("lib/kx", KXDB_OWNER, {});
        constexpr int amount = 10000;
        std::vector<KXKEYTO<TYPE_PAGESETUP>> keys;
        const double written = BENCH::seconds(
            [&] {
                // Runs once, since another pass would add 10000 more items and keys.
                for (int i = 0; i < amount; ++i)
                    keys.push_back(
                        KXPutNewDBFile<TYPE_PAGESETUP>("Page set-up " + std::to_string(i), {.copies = 2})->key);
            },
            1);
        bench.figure("store_write", written / amount * 1e6, "us");

        unsigned found = 0;
        const auto readAll = [&] {
            for (const auto& key : keys)
                found += KXPeekDBItemUsingKey(key, TYPE_PAGESETUP)->get<TYPE_PAGESETUP>()->copies;
        };
        // A single pass, because a second one would find the items read already.
        bench.figure("store_first_read", BENCH::seconds(readAll, 1) / amount * 1e6, "us");
        bench.figure("store_cached_read", BENCH::seconds(readAll) / amount * 1e6, "us");
        // The threads are joined inside the measured time. Each reads every key, so dividing by
        // `amount` gives the time per read of one thread; it equals the figure above if they don't
        // hinder each other. They leave `found` alone, which isn't atomic.
        const double together = BENCH::seconds([&] {
            std::vector<std::jthread> threads;
            for (int i = 0; i < 4; ++i)
                threads.emplace_back([&] {
                    for (const auto& key : keys) KXPeekDBItemUsingKey(key, TYPE_PAGESETUP);
                });
        });
        bench.figure("store_cached_read_4_threads", together / amount * 1e6, "us");
        bench.figure(
            "store_list_10000",
            BENCH::seconds([&] { found += static_cast<unsigned>(KXGetDBListNonPacket(TYPE_PAGESETUP).size()); }) * 1e3,
            "ms");
        KXCloseDB();
        bench.figure("store_open_10000", BENCH::seconds([] { KXInitDB("lib/kx", KXDB_OWNER, {}); }) * 1e3, "ms");
        KXCloseDB();
        // readAll ran 1 + 7 times and added 2 copies per item, the list ran 7 times: 160000 +
        // 70000 = 230000. A wrong or missing item changes the sum.
        if (found != 8 * 2 * amount + 7 * amount) status = 1;
    }
    fs::current_path("/");
    fs::remove_all(root);
    return status;
}
