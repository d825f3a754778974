// A shop with ten printers in which everything goes wrong, for a minute or for as long as KX_SOAK_MINUTES says.
// Whatever the server has accepted must be printed, once, whatever happened meanwhile.
//
// Each page has a size of its own, by which a print file tells which page it is.
#include "tests/support/cluster.h"
#include "tests/support/ipp.h"
#include "tests/support/scripted_printer.h"

#include <array>
#include <csignal>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <iomanip>
#include <regex>
#include <sched.h>
#include <set>
#include <sys/mount.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

using CLOCK = std::chrono::steady_clock;

constexpr unsigned printer_count = 10, raw_ports = 9200;
constexpr std::size_t most_on_their_way = 40;                                           // pages; more would only wait
constexpr int dots_an_inch = 600, first_width = 300, first_height = 400, widths = 400;  // dots

std::string postScript(unsigned page)
{
    const auto points = [](unsigned dots) { return std::to_string(dots * 72. / dots_an_inch); };
    return "%!PS\n<</PageSize[" + points(first_width + page % widths) + ' ' + points(first_height + page / widths) +
           "]>>setpagedevice 0.3 0.5 0.2 0.1 setcmykcolor 5 5 20 30 rectfill showpage\n";
}

// What a print file begins with says how long it is.
struct PRINTHEADER {
    std::array<std::uint32_t, 31> words{};
    explicit PRINTHEADER(const std::string& bytes) { std::memcpy(words.data(), bytes.data(), bytes.size()); }
    unsigned page() const { return (words[4] - first_height) * widths + words[5] - first_width; }
    std::size_t bytesBehind() const { return std::size_t(words[3]) * words[4] * words[9]; }
};

class SOAK {
public:
    SOAK();
    ~SOAK();
    void run(std::chrono::minutes time);
    void settle();
    void compare();

private:
    struct SHOPPRINTER {
        SCRIPTEDPRINTER device;
        std::atomic<bool> breaks_off = false;  // in the middle of the next page
        explicit SHOPPRINTER(NETWORK& network) : device(network) {}
    };
    struct HANDEDIN {
        std::string how;
        CLOCK::time_point time;
        bool accepted = false;
    };
    struct PRINTED {
        std::string where;
        CLOCK::time_point begun, done;
    };

    // Ways in. Each answers whether the server has accepted the document.
    bool drop(unsigned printer, unsigned page);
    bool sendToPort(unsigned printer, unsigned page);
    bool sendByIpp(unsigned printer, unsigned page);
    bool sendByClient(unsigned printer, unsigned page);
    void keepHandingIn(const std::string& way, bool (SOAK::*hand_in)(unsigned, unsigned));

    void switchOn(SHOPPRINTER& printer);
    void receive(SHOPPRINTER& printer, PRINTERCONNECTION& peer);
    void interrupt(int signal);
    void fillDisk() const;
    std::size_t missing();
    std::vector<std::string> unfinishedJobs() const;
    std::string at(CLOCK::time_point time) const;

    NETWORK network_;
    std::list<SHOPPRINTER> printers_;
    INSTALLATION node_{{}, "ovslave"}, server_{itemsWith({{node_.port}}, 2)};
    const fs::path disk_ = server_.root / "disk";
    const CLOCK::time_point start_ = CLOCK::now();

    std::atomic<bool> closing_ = false;
    std::atomic<unsigned> interruptions_ = 0;  // of the server
    std::mutex mutex_;                         // over all below
    std::map<unsigned, HANDEDIN> handed_in_;   // by page
    std::map<unsigned, std::vector<PRINTED>> printed_;
    std::vector<std::pair<CLOCK::time_point, std::string>> happened_;
};

SOAK::SOAK()
{
    // The small disk ends with this process, whatever happens to that.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        throw std::runtime_error("no right to mount a disk");
    fs::create_directories(disk_);
    if (::mount("tmpfs", disk_.c_str(), "tmpfs", 0, "size=300m") != 0)
        throw std::runtime_error("no right to mount a disk");
    std::ofstream(server_.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = disk/spool\nprint_directory = disk/raster\n";

    ::switchOn(node_);
    server_.start();
    for (unsigned i = 0; i < printer_count; ++i) {
        SHOPPRINTER& printer = printers_.emplace_back(network_);
        switchOn(printer);
        const std::string name = "P" + std::to_string(i);
        const std::string added = server_.client("addprinter " + name + " drv-cet-q5.so " + printer.device.address);
        EXPECT_NE(added.find("Added " + name), added.npos) << added;
        server_.client("set pagesetup " + name + " raw_port=on tcp_port=" + std::to_string(raw_ports + i));
    }
}

SOAK::~SOAK()
{
    server_.end(SIGKILL);
    ::umount2(disk_.c_str(), MNT_DETACH);
}

bool SOAK::drop(unsigned printer, unsigned page)
{
    const fs::path folder = server_.root / "drop" / ("P" + std::to_string(printer));
    std::ofstream file(folder / (std::to_string(page) + ".ps"));
    file << postScript(page);
    file.close();
    return bool(file);
}

// A connection says nothing of what becomes of its document when the server ends before it has closed it.
bool SOAK::sendToPort(unsigned printer, unsigned page)
{
    const unsigned before = interruptions_;
    TALK port(raw_ports + printer);
    if (!port.connected() || !port.send(postScript(page))) return false;
    port.finish();
    return port.dropped() && interruptions_ == before;
}

bool SOAK::sendByIpp(unsigned printer, unsigned page)
{
    TALK port(server_.port + 6);
    const std::string queue = "P" + std::to_string(printer);
    return port.connected() && port.send(post("/printers/" + queue, printJob(queue) + postScript(page))) &&
           ippStatus(port.answer()) == 0;
}

bool SOAK::sendByClient(unsigned printer, unsigned page)
{
    const fs::path file = server_.root / (std::to_string(page) + ".ps");
    std::ofstream(file) << postScript(page);
    const std::string said = server_.client("print --no-wait --to P" + std::to_string(printer) + " '" + file.string() +
                                            "' && echo accepted");
    fs::remove(file);
    return said.ends_with("accepted\n");
}

void SOAK::keepHandingIn(const std::string& way, bool (SOAK::*hand_in)(unsigned, unsigned))
{
    while (!closing_) {
        if (missing() < most_on_their_way) {
            unsigned page;
            {
                const std::lock_guard lock(mutex_);
                page = static_cast<unsigned>(handed_in_.size());
                handed_in_[page] = {.how = "by " + way + " for printer " + std::to_string(page % printer_count),
                                    .time = CLOCK::now()};
            }
            const bool accepted = (this->*hand_in)(page % printer_count, page);
            const std::lock_guard lock(mutex_);
            handed_in_[page].accepted = accepted;
        }
        std::this_thread::sleep_for(300ms);
    }
}

void SOAK::switchOn(SHOPPRINTER& printer)
{
    printer.device.onConnection(9100, [&](PRINTERCONNECTION& peer) { receive(printer, peer); });
}

void SOAK::receive(SHOPPRINTER& printer, PRINTERCONNECTION& peer)
{
    const auto begun = CLOCK::now();
    const std::string first = peer.read(sizeof(PRINTHEADER));
    if (first.size() < sizeof(PRINTHEADER) || printer.breaks_off.exchange(false)) return;
    const PRINTHEADER header(first);
    if (peer.read(header.bytesBehind()).size() < header.bytesBehind()) return;
    {
        const std::lock_guard lock(mutex_);
        printed_[header.page()].push_back({printer.device.address, begun, CLOCK::now()});
    }
    peer.readToEnd();
}

void SOAK::interrupt(int signal)
{
    ++interruptions_;
    server_.end(signal);
}

void SOAK::fillDisk() const
{
    const std::string block(1 << 16, 'x');
    for (std::ofstream other(disk_ / "other data"); other << block;) {}
}

void SOAK::run(std::chrono::minutes time)
{
    const struct {
        const char* name;
        bool (SOAK::*hand_in)(unsigned printer, unsigned page);
    } ways[] = {{"hot folder", &SOAK::drop},
                {"raw port", &SOAK::sendToPort},
                {"IPP", &SOAK::sendByIpp},
                {"kxclient", &SOAK::sendByClient}};
    std::vector<std::thread> people;
    for (const auto& way : ways) people.emplace_back([&] { keepHandingIn(way.name, way.hand_in); });

    auto printer = printers_.begin();
    const struct {
        const char* what;
        std::function<void()> begin, end;
    } happenings[] = {
        {"the server is killed", [&] { interrupt(SIGKILL); }, [&] { server_.start(); }},
        {"a printer breaks off", [&] { printer->breaks_off = true; }, [] {}},
        {"the disk is full", [&] { fillDisk(); }, [&] { fs::remove(disk_ / "other data"); }},
        {"a printer is off", [&] { printer->device.switchOff(); }, [&] { switchOn(*printer); }},
        {"the node is killed", [&] { node_.end(SIGKILL); }, [&] { ::switchOn(node_); }},
        {"the server is stopped", [&] { interrupt(SIGTERM); }, [&] { server_.start(); }},
        {"a printer is out of reach", [&] { printer->device.host.pullPlug(); }, [&] { printer->device.host.plugIn(); }},
    };
    for (unsigned turn = 0; CLOCK::now() < start_ + time; ++turn) {
        const auto& happening = happenings[turn % std::size(happenings)];
        {
            const std::lock_guard lock(mutex_);
            happened_.emplace_back(CLOCK::now(), happening.what);
        }
        happening.begin();
        std::this_thread::sleep_for(3s);
        happening.end();
        std::this_thread::sleep_for(2s);
        if (++printer == printers_.end()) printer = printers_.begin();
        for (SHOPPRINTER& each : printers_) each.device.forgetReceived();
    }
    closing_ = true;
    for (std::thread& person : people) person.join();
}

std::size_t SOAK::missing()
{
    const std::lock_guard lock(mutex_);
    return static_cast<std::size_t>(std::ranges::count_if(
        handed_in_, [&](const auto& page) { return page.second.accepted && !printed_.contains(page.first); }));
}

std::vector<std::string> SOAK::unfinishedJobs() const
{
    std::vector<std::string> jobs;
    for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_PRINT})
        for (const KXJOB& job : jobsIn(server_, queue))
            // A document whose sender was told that it didn't arrive.
            if (queue != QUEUE_SPOOL || job.status != JOBSTATUS_FAILED)
                jobs.push_back(server_.client("job " + std::to_string(job.id)));
    return jobs;
}

void SOAK::settle()
{
    const auto failed = [](const std::string& job) { return job.find("failed") != job.npos; };
    waitUntil([&] { return std::ranges::all_of(unfinishedJobs(), failed); }, 300s);
    for (const std::string& job : unfinishedJobs()) ADD_FAILURE() << "Stuck: " << job;
}

std::string SOAK::at(CLOCK::time_point time) const
{
    return std::to_string(std::chrono::duration<double>(time - start_).count()).substr(0, 6) + " s";
}

void SOAK::compare()
{
    const std::lock_guard lock(mutex_);
    // A kill between the end of a page and the note of it can't but print it again.
    const auto killedDuring = [&](const PRINTED& copy) {
        return std::ranges::any_of(happened_, [&](const auto& one) {
            return one.second == "the server is killed" && one.first > copy.begun && one.first < copy.done + 1s;
        });
    };
    std::size_t accepted = 0, repeated = 0;
    for (const auto& [page, in] : handed_in_) {
        const std::vector<PRINTED>& copies = printed_[page];
        const std::string name = "Page " + std::to_string(page) + ", handed in " + in.how + " at " + at(in.time);
        accepted += in.accepted;
        if (in.accepted && copies.empty()) ADD_FAILURE() << name << ", was lost";
        for (std::size_t i = 1; i < copies.size(); ++i) {
            ++repeated;
            if (!killedDuring(copies[i - 1]))
                ADD_FAILURE() << name << ", was printed at " << at(copies[i - 1].done) << " and at "
                              << at(copies[i].done);
        }
    }
    for (const auto& [page, copies] : printed_)
        if (!handed_in_.contains(page)) ADD_FAILURE() << "Nobody has handed in page " << page;
    std::cout << accepted << " pages accepted, " << handed_in_.size() - accepted << " refused, " << repeated
              << " printed again after a kill\n";
    if (testing::Test::HasFailure())
        for (const auto& [time, what] : happened_) std::cout << at(time) << ": " << what << '\n';
}

}  // namespace

TEST(Soak, losesDoublesAndKeepsNothing)
{
    const char* const minutes = std::getenv("KX_SOAK_MINUTES");
    SOAK shop;
    shop.run(std::chrono::minutes(minutes ? std::clamp(std::atoi(minutes), 1, 600) : 1));
    shop.settle();
    shop.compare();
}
