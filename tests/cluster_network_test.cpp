// A server and a render node on hosts of their own, with a switch between them.
#include "tests/support/cluster.h"
#include "tests/support/hosts.h"

#include "shared/daemon/rpc_service.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// Puts a render node on a simulated host of its own and the server on the test's side, so that
// what passes between them crosses a link that a test can cut, throttle or measure. SetUp first
// waits until the server has logged the node as offline, then switches the node on from within its
// host and has the server ask again; a test begins once the node is online. The tests then print,
// disturb the link or the node, and judge by the server's log, the finished prints and the bytes
// that the host received.
class ClusterNetwork : public testing::Test {
protected:
    void SetUp() override
    {
        if (!network.works()) GTEST_SKIP() << NETWORK::missing;
        host = &network.addHost();
        node.emplace("", "ovslave");
        master.emplace(itemsWith({{node->port, host->address, 1}}));
        master->start();
        ASSERT_TRUE(logs(*master, "Cluster Node node has gone offline"));
        host->on([&] { switchOn(*node); });
        askNodes(*master);
        ASSERT_TRUE(logs(*master, "Cluster Node node is now online"));
    }

    // The time from then until the server has noticed.
    std::chrono::steady_clock::duration pullPlug(const std::function<void()>& meanwhile = [] {}) const
    {
        // The clock starts once the plug is out, so the pulling itself isn't counted. What runs
        // meanwhile is: if it outlasts the server's notice, the result is its duration and not
        // that of the notice.
        host->pullPlug();
        const auto start = std::chrono::steady_clock::now();
        meanwhile();
        EXPECT_TRUE(logs(*master, lost_text));
        return std::chrono::steady_clock::now() - start;
    }

    static bool receivesAFile(const fs::path& directory)
    {
        // Files come and go during the walk, so errors go into a code instead of being thrown; one
        // ends this pass, and waitUntil makes another. More than 100,000 bytes in a .part file
        // show that data is flowing, not merely that a transfer was opened.
        return waitUntil([&] {
            std::error_code gone;
            for (fs::recursive_directory_iterator entry(directory, gone), end; !gone && entry != end;
                 entry.increment(gone))
                if (entry->path().extension() == ".part" && entry->file_size(gone) > 100'000 && !gone) return true;
            return false;
        });
    }

    static constexpr auto soon = 30s;  // six seconds on a quiet machine; left to itself, TCP takes 90 or 900
    // Declared first and so destroyed last: the server and then the node are gone before the
    // network that they use.
    NETWORK network;
    const NETWORK::HOST* host = nullptr;
    // Optional because SetUp may skip before either exists, and because the server's items need
    // the node's port and the host's address.
    std::optional<INSTALLATION> node, master;
};

}  // namespace

TEST_F(ClusterNetwork, aPulledPlugIsNoticedSoonAndHoldsNothingUp)
{
    const std::string book = longDocument(3), poster = document({cyan_bar});
    print(*master, book);
    ASSERT_TRUE(waitUntil([&] { return !fs::is_empty(workDirectory(*node, "raster")); }));
    const auto noticed = pullPlug([&] {
        change<TYPE_SYSTEMSETTINGS>(*master,
                                    [](SYSTEMSETTINGS& settings) { settings.image_slots = settings.render_slots = 1; });
        const unsigned job = print(*master, poster);
        EXPECT_TRUE(waitUntil([&] {
            // True when the poster is active or has left the image queue. With one slot for
            // imaging, that can't happen while the book's job still occupies the slot.
            return std::ranges::none_of(jobsIn(*master, QUEUE_IMAGE), [job](const KXJOB& waiting) {
                return waiting.id == job && waiting.status != JOBSTATUS_ACTIVE;
            });
        }));
        EXPECT_FALSE(hasLogged(*master, lost_text)) << "the server images the poster meanwhile";
    });
    EXPECT_LT(noticed, soon);
    RecordProperty("noticed_ms", static_cast<int>(noticed / 1ms));

    const PRINTS printed = takePrints(*master);
    // Three pages of the book and one poster: nothing is missing and nothing came out twice.
    EXPECT_EQ(printed.size(), 4u);
    EXPECT_TRUE(waitUntil([&] { return holdsNoFiles(*node); }, soon)) << "the node gives the job up, too";
    // The plug is still out, so the server makes these alone; they are the measure for the prints
    // that the loss interrupted.
    for (const std::string& content : {book, poster}) print(*master, content);
    EXPECT_TRUE(takePrints(*master) == printed);
}

TEST_F(ClusterNetwork, aBrokenTransferIsDoneAgain)
{
    // The PDF comment of 4 MiB paints nothing but makes the file big: 33.5 million bits take about
    // two seconds at 16 Mbit/s, long enough to pull the plug in the middle.
    const std::string poster = document({"0 1 1 0 k 0 0 600 600 re f\n%" + std::string(4 << 20, 'x')}, 600);
    print(*master, poster);
    const PRINTS expected = takePrints(*master);
    ASSERT_EQ(expected.size(), 1u);

    const struct {
        const char* what;
        fs::path to;
    } transfers[] = {{"of the document", node->root / "spool"}, {"of the print file", master->root / "raster"}};
    for (const auto& [what, to] : transfers) {
        // Otherwise the second round would find the first round's message about the lost node and
        // take it for its own.
        fs::resize_file(master->root / "ovserver.log", 0);
        host->limitTo("16mbit");
        print(*master, poster);
        ASSERT_TRUE(receivesAFile(to)) << what;
        EXPECT_LT(pullPlug(), soon) << what;
        // Nothing may be printed yet, or the plug came out too late to break anything.
        EXPECT_TRUE(fs::is_empty(master->root / "prints")) << what;
        host->limitTo("10gbit");
        host->plugIn();
        EXPECT_TRUE(waitUntil([&] {
            askNodes(*master);  // in case it was asked before the plug was in
            return !fs::is_empty(master->root / "prints");
        })) << what;
        EXPECT_TRUE(takePrints(*master) == expected) << what;
        EXPECT_TRUE(holdsNoFiles(*node)) << what;
    }
}

TEST_F(ClusterNetwork, whatANodeHasIsNotSentAgain)
{
    constexpr std::size_t large = 2 << 20;  // beside all else that a job sends
    const auto bytesOfAJob = [&] {
        const std::uint64_t before = host->bytesReceived();
        print(*master, document({magenta_bar}, 72));
        EXPECT_EQ(takePrints(*master).size(), 1u);
        return host->bytesReceived() - before;
    };
    EXPECT_GT(bytesOfAJob(), fs::file_size(master->root / "lib/icc/printers/printer.icc"));
    const std::uint64_t without_profiles = bytesOfAJob();
    EXPECT_LT(without_profiles, large / 10);
    RecordProperty("bytes_of_a_second_job", static_cast<int>(without_profiles));

    // The division drops the remainder: between 2 and 4 MiB give 1, while sending the profile
    // twice would give at least 2.
    std::ofstream(master->root / "lib/icc/printers/printer.icc", std::ios::app) << std::string(large, '\0');
    EXPECT_EQ(bytesOfAJob() / large, 1u) << "a changed profile, once for imaging and rendering";
    change<TYPE_PAGESETUP>(*master, [&](PAGESETUP& setup) {
        setup.special_colours_key = add<TYPE_KXCOMBOCOLOUR>(*master, "Large", {{.name = std::string(large, 'x')}});
    });
    EXPECT_EQ(bytesOfAJob() / large, 1u) << "a new item";
    EXPECT_LT(bytesOfAJob(), large / 10);
}

TEST_F(ClusterNetwork, aNodeWithCableAndWLANAnswersFromTheAddressThatWasAsked)
{
    // The node is already running when its host gets the second address, so a list of addresses
    // made at its start wouldn't contain this one.
    host->on([] { ASSERT_EQ(std::system("PATH=$PATH:/sbin; ip address add 10.77.0.200/24 dev eth0"), 0); });
    EXPECT_TRUE(KX_getProductInfo("10.77.0.200", node->port + 3, soon));
}

TEST_F(ClusterNetwork, aNodeServesOnlyThePeersOfItsList)
{
    const NETWORK::HOST& stranger = network.addHost();
    EXPECT_EQ(node->end(SIGTERM), 0);
    std::ofstream(node->root / "etc/kx.conf", std::ios::app) << "rpc_peers = 10.77.0.1\n";
    host->on([&] { switchOn(*node); });
    const auto answers = [&] {
        const auto rpc = KXRPC::connect(host->address, node->port + 3, soon);
        unsigned word = 0;
        return rpc && rpc->WriteCall(SLAVEPROC_PING) == 0 && rpc->WriteFlush() == 0 && rpc->ReadULong(word) == 0;
    };
    // This comes first to show that the node is up; without it, the stranger's failure could just
    // as well mean a node that isn't running.
    EXPECT_TRUE(answers());
    stranger.on([&] { EXPECT_FALSE(answers()); });
}
