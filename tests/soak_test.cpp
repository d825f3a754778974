// A shop with ten printers in which everything goes wrong, for a minute or for as long as KX_SOAK_MINUTES says.
// Whatever the server has accepted must be printed, once, whatever happened meanwhile.
//
// Each page has a size of its own, by which a print file tells which page it is.
#include "tests/support/cluster.h"
#include "tests/support/ipp.h"
#include "tests/support/scripted_printer.h"

#include <algorithm>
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
constexpr std::size_t most_on_their_way = 40;  // pages; more would only wait
constexpr int dots_an_inch = 600;
constexpr unsigned first_width = 300, first_height = 400, widths = 400;  // dots

std::string nameOf(unsigned printer) { return "P" + std::to_string(printer); }

struct DOCUMENT {
    std::string printer;
    unsigned raw_port, first_page, pages;

    std::string name() const { return std::to_string(first_page) + ".ps"; }
    std::string postScript() const
    {
        const auto points = [](unsigned dots) { return std::to_string(dots * 72. / dots_an_inch); };
        std::string text = "%!PS\n";
        for (unsigned page = first_page; page < first_page + pages; ++page)
            text += "<</PageSize[" + points(first_width + page % widths) + ' ' + points(first_height + page / widths) +
                    "]>>setpagedevice 0.3 0.5 0.2 0.1 setcmykcolor 5 5 20 30 rectfill showpage\n";
        return text;
    }
};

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
        SHOPPRINTER(std::string name, NETWORK& network) : name(std::move(name)), device(network) {}
        const std::string name;
        SCRIPTEDPRINTER device;
        std::atomic<bool> breaks_off = false;  // in the middle of the next page
    };
    struct HANDEDIN {
        std::string way, printer;
        CLOCK::time_point time;
        bool accepted = false;
    };
    struct PRINTED {
        std::string printer;
        CLOCK::time_point begun, done;
    };

    // Ways in. Each answers whether the server has accepted the document.
    bool drop(const DOCUMENT& document);
    bool sendToPort(const DOCUMENT& document);
    bool sendByIpp(const DOCUMENT& document);
    bool sendByClient(const DOCUMENT& document);
    DOCUMENT next(const std::string& way);
    void keepHandingIn(const std::string& way, bool (SOAK::*hand_in)(const DOCUMENT&));

    void switchOn(SHOPPRINTER& printer);
    void receive(SHOPPRINTER& printer, PRINTERCONNECTION& peer);
    void interrupt(int signal);
    void startAgain();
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
    std::atomic<unsigned> starts_and_ends_ = 0;  // of the server; odd while it ends and starts
    std::mutex mutex_;                           // over all below
    unsigned documents_ = 0;
    std::map<unsigned, HANDEDIN> handed_in_;  // by page
    std::map<unsigned, std::vector<PRINTED>> printed_;
    std::set<unsigned> broken_off_;  // pages of which a printer got a part, or perhaps has a part only
    std::vector<std::pair<CLOCK::time_point, std::string>> happened_;
};

SOAK::SOAK()
{
    // The small disk ends with this process, whatever happens to that.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        skipTest("no right to mount a disk");
    fs::create_directories(disk_);
    if (::mount("tmpfs", disk_.c_str(), "tmpfs", 0, "size=300m") != 0) skipTest("no right to mount a disk");
    std::ofstream(server_.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = disk/spool\nprint_directory = disk/raster\n";

    ::switchOn(node_);
    server_.start();
    for (unsigned i = 0; i < printer_count; ++i) {
        const std::string name = nameOf(i);
        SHOPPRINTER& printer = printers_.emplace_back(name, network_);
        switchOn(printer);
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

bool SOAK::drop(const DOCUMENT& document)
{
    std::ofstream file(server_.root / "drop" / document.printer / document.name());
    file << document.postScript();
    file.close();
    return bool(file);
}

// A connection says nothing of what becomes of its document when the server ends before it has closed it.
bool SOAK::sendToPort(const DOCUMENT& document)
{
    const unsigned before = starts_and_ends_;
    TALK port(document.raw_port);
    if (!port.connected() || !port.send(document.postScript())) return false;
    port.finish();
    return port.endsInOrder() && before % 2 == 0 && starts_and_ends_ == before;
}

bool SOAK::sendByIpp(const DOCUMENT& document)
{
    TALK port(server_.port + 6);
    const std::string request =
        post("/printers/" + document.printer, printJob(document.printer) + document.postScript());
    return port.connected() && port.send(request) && ippStatus(port.answer()) == 0;
}

bool SOAK::sendByClient(const DOCUMENT& document)
{
    const fs::path file = server_.root / document.name();
    std::ofstream(file) << document.postScript();
    const std::string said =
        server_.client("print --no-wait --to " + document.printer + " '" + file.string() + "' && echo accepted");
    fs::remove(file);
    return said.ends_with("accepted\n");
}

DOCUMENT SOAK::next(const std::string& way)
{
    const std::lock_guard lock(mutex_);
    const unsigned number = documents_++, printer = number % printer_count,
                   first = static_cast<unsigned>(handed_in_.size());
    const DOCUMENT document{
        .printer = nameOf(printer), .raw_port = raw_ports + printer, .first_page = first, .pages = 1 + number % 3};
    for (unsigned i = 0; i < document.pages; ++i)
        handed_in_[first + i] = {.way = way, .printer = document.printer, .time = CLOCK::now()};
    return document;
}

void SOAK::keepHandingIn(const std::string& way, bool (SOAK::*hand_in)(const DOCUMENT&))
{
    while (!closing_) {
        if (missing() < most_on_their_way) {
            const DOCUMENT document = next(way);
            if ((this->*hand_in)(document)) {
                const std::lock_guard lock(mutex_);
                for (unsigned i = 0; i < document.pages; ++i) handed_in_[document.first_page + i].accepted = true;
            }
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
    if (first.size() < sizeof(PRINTHEADER)) return;
    const PRINTHEADER header(first);
    const bool whole =
        !printer.breaks_off.exchange(false) && peer.read(header.bytesBehind()).size() == header.bytesBehind();
    {
        const std::lock_guard lock(mutex_);
        if (whole) printed_[header.page()].push_back({printer.name, begun, CLOCK::now()});
        else broken_off_.insert(header.page());
    }
    if (!whole) return;
    peer.readToEnd();
}

void SOAK::interrupt(int signal)
{
    ++starts_and_ends_;
    server_.end(signal);
}

void SOAK::startAgain()
{
    server_.start();
    ++starts_and_ends_;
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
        bool (SOAK::*hand_in)(const DOCUMENT&);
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
        {"the server is killed", [&] { interrupt(SIGKILL); }, [&] { startAgain(); }},
        {"a printer breaks off", [&] { printer->breaks_off = true; }, [] {}},
        {"the disk is full", [&] { fillDisk(); }, [&] { fs::remove(disk_ / "other data"); }},
        {"a printer is off", [&] { printer->device.switchOff(); }, [&] { switchOn(*printer); }},
        {"the node is killed", [&] { node_.end(SIGKILL); }, [&] { ::switchOn(node_); }},
        {"the server is stopped", [&] { interrupt(SIGTERM); }, [&] { startAgain(); }},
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
    return static_cast<std::size_t>(std::ranges::count_if(handed_in_, [&](const auto& page) {
        return page.second.accepted && !printed_.contains(page.first) && !broken_off_.contains(page.first);
    }));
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
    waitUntil([&] { return missing() == 0 && std::ranges::all_of(unfinishedJobs(), failed); }, 300s);
    for (const std::string& job : unfinishedJobs()) ADD_FAILURE() << "Stuck: " << job;
}

std::string SOAK::at(CLOCK::time_point time) const
{
    return std::to_string(std::chrono::duration<double>(time - start_).count()).substr(0, 6) + " s";
}

void SOAK::compare()
{
    const std::lock_guard lock(mutex_);
    // A kill between the end of a page and the note of it can't but print it again. It comes a moment after its time
    // was taken.
    const auto killedDuring = [&](const PRINTED& copy) {
        return std::ranges::any_of(happened_, [&](const auto& one) {
            return one.second == "the server is killed" && one.first > copy.begun - 1s && one.first < copy.done + 1s;
        });
    };
    // A page that was wholly in the printer's buffer when that broke off isn't sent again, but its job says so.
    std::size_t may_be_incomplete = 0;
    const std::string log = server_.log();
    for (std::size_t at = 0; (at = log.find("its page may be incomplete", at)) != log.npos; ++at) ++may_be_incomplete;
    std::size_t accepted = 0, repeated = 0, incomplete = 0;
    for (const auto& [page, in] : handed_in_) {
        const std::vector<PRINTED>& copies = printed_[page];
        const std::string name =
            "Page " + std::to_string(page) + " for " + in.printer + ", handed in by " + in.way + " at " + at(in.time);
        accepted += in.accepted;
        if (in.accepted && copies.empty() && !(broken_off_.contains(page) && ++incomplete <= may_be_incomplete))
            ADD_FAILURE() << name << ", was lost";
        for (const PRINTED& copy : copies)
            if (copy.printer != in.printer) ADD_FAILURE() << name << ", came out of " << copy.printer;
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
    if (::getuid() != 0) GTEST_SKIP() << "only root may make a network and mount a disk";
    const char* const wanted = std::getenv("KX_SOAK_MINUTES");
    const int minutes = wanted ? std::clamp(std::atoi(wanted), 1, 600) : 1;
    ::alarm(static_cast<unsigned>(60 * (minutes + 30)));  // ends it should it hang
    SOAK shop;
    shop.run(std::chrono::minutes(minutes));
    shop.settle();
    shop.compare();
}
