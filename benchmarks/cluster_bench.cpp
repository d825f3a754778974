// A server that leaves all work to render nodes on this machine, each bound to one core, so that on eight cores four
// nodes leave the server some of its own, as it has elsewhere. All files lie in memory.
#include "benchmarks/bench.h"
#include "benchmarks/server.h"
#include "kxlib/items/job.h"
#include "kxlib/system/process.h"

#include <iostream>
#include <list>
#include <sched.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

// Measures a server together with its render nodes: pages a minute with one and with four nodes,
// the speed at which a document reaches a node, and the time until a node switched on late
// delivers a print. NODE installs and starts a node in a folder of its own, MASTER runs the server
// that lists these nodes, and both must agree on the ports from portOfNode. Jobs go in through
// submit, and waitForPrints polls the print queue and empties it. The waits go through waitUntil,
// which throws SERVERERROR after five minutes, and main turns that into exit code 1.
constexpr unsigned first_port = 25800;

// Node 0 gets 25810 and node 3 gets 25840. The step of ten leaves room for the port three above,
// which the server's list names and NODE asks.
unsigned portOfNode(unsigned index) { return first_port + 10 * (index + 1); }

// Reads the cores this process may use, not all that the machine has, so taskset is given only
// cores from that set.
std::vector<unsigned> usableCores()
{
    cpu_set_t set;
    ::sched_getaffinity(0, sizeof set, &set);
    std::vector<unsigned> cores;
    for (unsigned core = 0; core < CPU_SETSIZE; ++core)
        if (CPU_ISSET(core, &set)) cores.push_back(core);
    return cores;
}

// The printer of the road's figures.
std::string items(unsigned nodes)
{
    // The first entry has no comma before it and each node brings its own, so the list is valid
    // JSON for any number of nodes, even none.
    std::string list = R"({"host": "localhost", "node_flags": 31})";
    for (unsigned i = 0; i < nodes; ++i)
        list +=
            R"(, {"product": "Kelvaro Orvane Cluster Node", "host": "127.0.0.1", "cpus": 1, "image_limit": 2, "render_limit": 2, "node_flags": 7, "port": )" +
            std::to_string(portOfNode(i) + 3) + "}";
    return R"([
      {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Kelvaro Orvane", "product_key": "orvane", "product_line": "Orvane"}},
      {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 0, "render_slots": 0}},
      {"class": "PRINTER", "name": "Printer", "item": {"driver_file_name": "vez-adevi-va-r9000.so"}},
      {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "vez-adevi-va-r9000.so", "x_resolution": 360, "y_resolution": 360,
        "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}},
      {"class": "PAGESETUP", "name": "Page", "item": {"printer_key": "Printer", "media_key": "Paper", "x_resolution": 360, "y_resolution": 360,
        "colourspace": 2, "press_profile": "match/cmyk.icc", "rgb_profile": "monitors/sRGB.icc", "intent": 1, "options2": 1}},
      {"class": "PRODUCTINFO", "name": "SlaveConfig", "item": [)" +
           list + "]}]";
}

// The condition is tested before the clock, so one that is met at the last moment still counts. It
// may have side effects, as in waitForPrints, and isn't called again once it was true. The pause
// adds up to about 2 ms to a time measured around it.
template <class Done> void waitUntil(const char* what, Done done)
{
    const CLOCK::time_point end = CLOCK::now() + 5min;
    while (!done()) {
        if (CLOCK::now() > end) throw SERVERERROR(std::string("In vain: waiting for ") + what);
        std::this_thread::sleep_for(2ms);
    }
}

class NODE {
public:
    // Returns only when the node answers, so whoever holds a NODE can count on it. The process
    // number in the folder's name keeps two runs at the same time apart.
    explicit NODE(unsigned index)
        : root("/dev/shm/orvane-bench-" + std::to_string(::getpid()) + "-node" + std::to_string(index))
    {
        BENCHSERVER::run("cmake --install '" + fs::path(KX_TREE).parent_path().string() + "' --prefix '" +
                         root.string() + "' >/dev/null");
        fs::create_directories(root / "etc");
        std::ofstream(root / "etc/kx.conf") << "port = " << portOfNode(index) << '\n';
        const std::vector<unsigned> cores = usableCores();
        // With fewer cores than nodes they are shared: on two cores, nodes 0 and 2 get the same
        // one.
        const std::string core = std::to_string(cores[index % cores.size()]);
        // The shell sees the core as $0 and the program as $1. Through exec and the two tools,
        // which also replace themselves, the started process becomes the node itself. The death
        // signal ends the node if the benchmark dies without running its destructors.
        const char* const command = R"(exec setpriv --pdeathsig TERM taskset -c $0 "$1" 2>/dev/null)";
        process_ = KXCHILD::start({.path = "sh", .arguments = {"-c", command, core, root / "bin/ovslave"}});
        waitUntil("a node", [&] { return KX_getProductInfo("127.0.0.1", portOfNode(index) + 3, 1s).has_value(); });
    }
    ~NODE()
    {
        // Members are destroyed only after this body, so without the explicit reset the folder
        // would be removed before the process is let go.
        process_.reset();
        fs::remove_all(root);
    }
    const fs::path root;

private:
    std::unique_ptr<KXCHILD> process_;
};

class MASTER : public BENCHSERVER {
public:
    explicit MASTER(unsigned nodes) : BENCHSERVER(items(nodes).c_str(), first_port) {}
    ~MASTER()
    {
        // The log is shown only while an exception unwinds the stack. This body runs before the
        // base class's destructor, so the server's folder is still at hand.
        if (std::uncaught_exceptions()) std::cerr << std::ifstream(root / "ovserver.log").rdbuf();
    }

    std::string makePage() const
    {
        run(fs::path(KX_TREE).parent_path().string() + "/bench/make_page " + (root / "page.pdf").string() + " 1");
        return root / "page.pdf";
    }
    void submit(const std::string& file)
    {
        // items() defines a single page set-up, so its key can be taken from the list without
        // looking for a name.
        const auto setup = connection->askFor<TYPE_DBASEFILEINFO>(
            KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})});
        connection->ask(KXLP_SUBMIT_JOB,
                        {PACKETITEM::make<TYPE_JOBREQUEST>({.pagesetup_key = setup.key, .name = "page.pdf"})}, file);
    }
    // Print files are thrown away as they come.
    void waitForPrints(std::size_t count)
    {
        // Each poll cancels what is ready and lowers count by that, except for the jobs that the
        // reply to the cancelling names. With 8 awaited, 3 ready and 1 in the reply, 6 remain. The
        // end is a count of exactly 0, so callers pass the number of prints that are still to
        // come.
        waitUntil("prints", [&] {
            const auto ready = connection->askFor<TYPE_JOBIDLIST>(
                KXLP_LIST_JOBS, {PACKETITEM::make<TYPE_DBREQUEST>({.value = QUEUE_PRINT})});
            if (ready.ids.empty()) std::this_thread::sleep_for(20ms);
            else
                count -= ready.ids.size() -
                         connection->askFor<TYPE_JOBIDLIST>(KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>(ready)})
                             .ids.size();
            return count == 0;
        });
    }
};

// Eight jobs a node, handed in at once; the first ones fetch the profiles and make the colour tables.
double pagesAMinute(unsigned node_count)
{
    // A NODE can be neither copied nor moved, and a list builds each in place and leaves it there.
    // Declared before the master, the nodes answer before it starts and outlive it.
    std::list<NODE> nodes;
    for (unsigned i = 0; i < node_count; ++i) nodes.emplace_back(i);
    MASTER master(node_count);
    const std::string page = master.makePage();
    const unsigned jobs = 8 * node_count;
    const auto print = [&] {
        for (unsigned i = 0; i < jobs; ++i) master.submit(page);
        master.waitForPrints(jobs);
    };
    // Each job has one page, so 32 jobs in 48 seconds make 40 pages a minute.
    return 60 * jobs / BENCH::seconds(print, 1);
}

// A blank page, and so many bytes that nothing refers to.
void writeLargeDocument(const std::string& path, std::streamoff bytes)
{
    std::ofstream file(path);
    std::string table = "xref\n0 5\n0000000000 65535 f \n";
    const std::string objects[] = {"<</Type/Catalog/Pages 2 0 R>>endobj", "<</Type/Pages/Count 1/Kids[3 0 R]>>endobj",
                                   "<</Type/Page/Parent 2 0 R/MediaBox[0 0 720 720]>>endobj",
                                   "<</Length " + std::to_string(bytes) + ">>stream"};
    file << "%PDF-1.4\n";
    for (int number = 1; const std::string& object : objects) {
        // Adding ten thousand million and dropping the leading 1 pads the offset to the ten digits
        // of a cross-reference entry: 9 becomes 10000000009 and then 0000000009. The offset must
        // be taken before the object is written.
        table += std::to_string(10'000'000'000 + file.tellp()).substr(1) + " 00000 n \n";
        file << number++ << " 0 obj" << object << '\n';
    }
    // Seeking past the end leaves a hole that reads as zeros, so the file has its full size
    // without a gigabyte being written. The distance equals the stream's Length, and 0 moves
    // nothing.
    file.seekp(bytes, std::ios::cur) << "\nendstream endobj\n";
    const std::streamoff start = file.tellp();
    file << table << "trailer<</Size 5/Root 1 0 R>>\nstartxref\n" << start << "\n%%EOF\n";
}

// From the moment at which the node begins to receive a job's document until the file has its name there.
double megabytesASecond()
{
    const NODE node(0);
    MASTER master(1);
    const std::string file = master.root / "large.pdf";
    writeLargeDocument(file, 1'000'000'000);
    const std::uintmax_t size = fs::file_size(file);
    // With false it looks for a file ending in .part, the sign that a transfer has begun; with
    // true, for a regular file without that ending and of the full size.
    const auto nodeHas = [&](bool whole) {
        std::error_code gone;
        // The node changes this folder during the walk. With an error code, an entry that vanishes
        // ends the walk instead of throwing, and the next poll starts afresh.
        for (fs::recursive_directory_iterator entry(node.root / "spool", gone), end; !gone && entry != end;
             entry.increment(gone))
            if (entry->path().extension() == ".part"
                    ? !whole
                    : whole && entry->is_regular_file(gone) && entry->file_size(gone) == size)
                return true;
        return false;
    };
    std::vector<double> times;
    for (int i = 0; i < 3; ++i) {
        master.submit(file);
        waitUntil("the transfer", [&] { return nodeHas(false); });
        times.push_back(BENCH::seconds([&] { waitUntil("its end", [&] { return nodeHas(true); }); }, 1));
        // Taking this print off the queue keeps it from being counted as the next round's.
        master.waitForPrints(1);
    }
    // 1,000,000,000 bytes in 2 seconds give 500 MB/s.
    return size / 1e6 / BENCH::median(times);
}

// The worst case: it is switched on just after the server has asked for it.
double secondsToJoin()
{
    MASTER master(1);
    writeLargeDocument(master.root / "blank.pdf", 0);
    // The job is handed in before any node exists, so it is already waiting when the node starts.
    master.submit(master.root / "blank.pdf");
    const auto switchOn = [&] {
        const NODE node(0);
        master.waitForPrints(1);
    };
    return BENCH::seconds(switchOn, 1);
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    try {
        if (bench.wanted("cluster_nodes_four_vs_one") || bench.wanted("cluster_nodes_one")) {
            const std::string of = " (page.pdf, 43 % white, 360 dpi; nodes of one core on a machine of " +
                                   std::to_string(usableCores().size()) + ")";
            // One after the other, as both masters use the same port. Each figure of this group
            // needs both runs or shares their cost, so asking for one prints all three.
            const double one = pagesAMinute(1), four = pagesAMinute(4);
            bench.figure("cluster_nodes_one", one, "pages/min" + of);
            bench.figure("cluster_nodes_four", four, "pages/min" + of);
            bench.figure("cluster_nodes_four_vs_one", four / one, "times");
        }
        if (bench.wanted("cluster_transfer"))
            bench.figure("cluster_transfer", megabytesASecond(), "MB/s (a job of 1 GB to its node, over loopback)");
        if (bench.wanted("cluster_join"))
            bench.figure("cluster_join", secondsToJoin(),
                         "s (at most, from switching a listed node on to its first print)");
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
