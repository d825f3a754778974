// From the hot folder to the printer, with things going wrong on the way.
#include "tests/support/documents.h"
#include "tests/support/installation.h"
#include "tests/support/jpeg.h"
#include "tests/support/small_disk.h"

#include "kxlib/items/job.h"
#include "kxlib/net/socket.h"
#include "programs/kxclient/connection.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <map>
#include <random>
#include <set>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Files of no known kind go to the printer as they are. Nothing listens where the printer "Remote" is at first.
const std::string items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test server", "product_key": "test", "product_line": "T"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 2, "render_slots": 2, "options": 41248}},
  {"class": "USERGUI", "name": "Folder options", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
  {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder options"}},
  {"class": "DESTINATION", "name": "Socket", "item": {"plugin_file_name": "rawsocket.so", "address": "127.0.0.1:1"}},
  {"class": "PRINTER", "name": "Local", "item": {"flags": 4, "destination_key": "Folder", "driver_file_name": "vez-adevi-va-r9000.so"}},
  {"class": "PRINTER", "name": "Remote", "item": {"flags": 4, "destination_key": "Socket"}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "vez-adevi-va-r9000.so", "x_resolution": 360, "y_resolution": 360,
    "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}},
  {"class": "MEDIASETUP", "name": "Fine", "item": {"driver_file_name": "vez-adevi-va-r9000.so", "x_resolution": 720, "y_resolution": 720,
    "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}},
  {"class": "JOBTICKET", "name": "Paper white", "item": {"press_profile": "match/cmyk.icc", "rgb_profile": "monitors/sRGB.icc", "intent": 3, "intent_rgb": 3}},
  {"class": "PAGESETUP", "name": "Local", "item": {"printer_key": "Local", "media_key": "Paper", "x_resolution": 360, "y_resolution": 360,
    "colourspace": 2, "press_profile": "match/cmyk.icc", "rgb_profile": "monitors/sRGB.icc", "options2": 4098}},
  {"class": "PAGESETUP", "name": "Remote", "item": {"printer_key": "Remote", "media_key": "Paper"}}
])";

// Its page comes once its own file has more than 1000 bytes.
constexpr const char* waits_until_it_grows =
    "%!PS\n<</PageSize[72 72]>>setpagedevice {(document) status pop pop pop exch pop 1000 gt {exit} if} loop showpage\n";

// A document of small pages.
std::string pdf(int pages)
{
    std::vector<std::string> bars;
    for (int i = 0; i < pages; ++i) bars.push_back("0 1 0 0 k 10 10 " + std::to_string(10 + i) + " 50 re f");
    return document(bars, 100, 72);
}

// A gradient of 2000 lines, under so many of noise. Noise takes more room when it is imaged, a gradient when it is
// printed.
std::string noisyPage(int lines)
{
    std::string page =
        "<</PageSize[400 400]>>setpagedevice\n"
        "<</ShadingType 2/ColorSpace/DeviceCMYK/Coords[0 0 400 400]/Function<</FunctionType 2/Domain[0 1]"
        "/C0[0.1 0.6 0.2 0.1]/C1[0.7 0.2 0.6 0.3]/N 1>>>>shfill\n400 400 scale /s 2000 string def\n2000 " +
        std::to_string(lines) + " 8 [2000 0 0 2000 0 0] {currentfile s readstring pop} image\n";
    std::mt19937 random;
    for (int i = 0; i < 2000 * lines; ++i) page += static_cast<char>(random());
    return page + "\nshowpage\n";
}

class Road : public testing::Test {
protected:
    void start()
    {
        server.start();
        connection = std::make_unique<SERVERCONNECTION>("127.0.0.1", server.port);
        ASSERT_TRUE(waitUntil([&] { return fs::is_directory(hot); }));
    }
    void restart(int signal)
    {
        EXPECT_EQ(server.end(signal, 25s), signal == SIGKILL ? 128 + SIGKILL : 0);
        start();
    }

    // Past the nine seconds of the hot folder. The job's number.
    unsigned submit(const std::string& pagesetup, const std::string& name, const std::string& content,
                    unsigned copies = 0)
    {
        std::ofstream(server.root / "document", std::ios::binary) << content;
        const auto all = connection->askForAll<TYPE_DBASEFILEINFO>(
            KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})});
        const JOBREQUEST request{.pagesetup_key = std::ranges::find(all, pagesetup, &DBASEFILEINFO::name)->key,
                                 .name = name,
                                 .copies = copies};
        return static_cast<unsigned>(connection
                                         ->askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB,
                                                                 {PACKETITEM::make<TYPE_JOBREQUEST>(request)},
                                                                 server.root / "document")
                                         .value);
    }
    void command(const std::string& what, unsigned id) const
    {
        EXPECT_EQ(server.client(what + ' ' + std::to_string(id)), "");
    }

    std::vector<unsigned> ids(KXQUEUE queue)
    {
        return connection
            ->askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS,
                                     {PACKETITEM::make<TYPE_DBREQUEST>({.value = static_cast<int>(queue)})})
            .ids;
    }
    KXJOB job(unsigned id)
    {
        return connection->askFor<TYPE_KXJOB>(KXLP_GET_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.job_id = id})});
    }
    bool reaches(unsigned id, KXQUEUE queue, JOBSTATUS status)
    {
        return waitUntil([&] {
            const KXJOB now = job(id);
            return now.queue == queue && now.status == status;
        });
    }
    bool logs(const std::string& words) const
    {
        return waitUntil([&] { return server.log().find(words) != std::string::npos; });
    }

    // How often each job was printed, by its name.
    std::map<std::string, int> printed() const
    {
        std::map<std::string, int> names;
        std::error_code error;
        for (const auto& entry : fs::directory_iterator(prints, error)) {
            const std::string name = entry.path().stem().string();
            if (entry.path().extension() != ".part") ++names[name.substr(0, name.find('_'))];
        }
        return names;
    }
    void expectEachOnce(std::size_t count)
    {
        EXPECT_TRUE(waitUntil([&] { return ids(QUEUE_DONE).size() >= count; }, 300s));
        EXPECT_EQ(server.end(SIGTERM), 0);
        const auto names = printed();
        EXPECT_EQ(names.size(), count);
        for (const auto& [name, times] : names) EXPECT_EQ(times, 1) << name;
    }

    void letGrow(unsigned id)
    {
        std::ofstream(server.root / job(id).input_pages.at(0).received_files.at(0).path, std::ios::app)
            << std::string(1000, ' ');
    }

    // Those that work for this server, or did.
    std::vector<int> ghostscripts() const
    {
        std::vector<int> processes;
        std::error_code ended;
        for (const auto& process : fs::directory_iterator("/proc"))
            if (fs::read_symlink(process.path() / "exe", ended).filename() == "gs" &&
                fs::read_symlink(process.path() / "cwd", ended)
                    .string()
                    .starts_with(fs::canonical(server.root).string() + '/'))
                processes.push_back(std::stoi(process.path().filename()));
        return processes;
    }

    INSTALLATION server{items};
    const fs::path hot = server.root / "drop/Local", prints = server.root / "prints";
    std::unique_ptr<SERVERCONNECTION> connection;
};

std::size_t filesIn(const fs::path& folder)
{
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
}

// All that comes over the next connection.
std::string receive(KXLISTENER& printer)
{
    const ABORTFLAG abort = 0;
    auto peer = printer.accept(2min, abort);
    if (!peer) return "nothing";
    std::string received;
    char data[1 << 16];
    for (int size; (size = KX_recv(peer->socket, data, sizeof data, 1min)) > 0;)
        received.append(data, static_cast<std::size_t>(size));
    KX_closesocket(peer->socket);
    return received;
}

void moveRemotePrinter(const INSTALLATION& server, const KXLISTENER& to)
{
    std::ofstream(server.root / "moved.json")
        << R"({"plugin_file_name": "rawsocket.so", "address": "127.0.0.1:)" << to.port() << "\"}";
    EXPECT_EQ(server.client("change destination Socket '" + (server.root / "moved.json").string() + "'"), "");
}

}  // namespace

// Every twentieth is drawn and rendered.
TEST_F(Road, printsAThousandDroppedFilesOnceThroughKillsAndStops)
{
    constexpr std::size_t count = 1000;
    start();
    for (std::size_t i = 0; i < count; ++i)
        server.drop("Local", "file" + std::to_string(i) + ".dat", i % 20 ? "content " + std::to_string(i) : pdf(1));
    ASSERT_TRUE(waitUntil([&] { return filesIn(hot) < count; }));
    restart(SIGKILL);
    ASSERT_TRUE(waitUntil([&] { return filesIn(hot) == 0; }));
    for (const int signal : {SIGKILL, SIGTERM, SIGKILL}) {
        const std::size_t enough = std::min(count, ids(QUEUE_DONE).size() + 10);
        ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_DONE).size() >= enough; }));
        restart(signal);
    }
    expectEachOnce(count);
    for (const auto& entry : fs::directory_iterator(prints)) {
        const std::string name = entry.path().stem().string(), number = name.substr(4, name.find('_') - 4);
        EXPECT_TRUE(std::stoi(number) % 20 ? contentOf(entry) == "content " + number
                                           : entry.path().extension() == ".ep2")
            << name;
    }
}

TEST_F(Road, takesOptionsFromFileNames)
{
    start();
    server.drop("Local", "all#copies=1000.pdf", pdf(1));
    server.drop("Local", "copies#copies=3.pdf", pdf(1));
    server.drop("Local", "turned#rotate.pdf", pdf(1));
    server.drop("Local", "some#pages=2-3.pdf", pdf(4));
    server.drop("Local", "fine#media=Fine.pdf", pdf(1));
    const std::string green =
        "%!PS\n<</PageSize[100 72]>>setpagedevice 0.4 0.7 0.5 setrgbcolor 0 0 50 50 rectfill showpage\n";
    server.drop("Local", "green.ps", green);
    server.drop("Local", "ticket#jobticket=Paper white.ps", green);
    ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_DONE).size() == 7; }));
    std::map<std::string, std::pair<unsigned, unsigned>> sizes;
    std::map<std::string, std::vector<CMYKCOLOUR>> inks;
    for (const unsigned id : ids(QUEUE_DONE)) {
        const KXJOB done = job(id);
        for (const RIPJOBPAGE& page : done.output_pages)
            if (page.type == PAGE_PRINT) sizes[done.name] = {page.width, page.height};
            else if (page.type == PAGE_IMAGED_INK) inks[done.name] = page.colours;
    }
    const decltype(sizes) expected{{"copies", {500, 360}},      {"turned", {360, 500}}, {"some page 2", {500, 360}},
                                   {"some page 3", {500, 360}}, {"fine", {1000, 720}},  {"green", {500, 360}},
                                   {"ticket", {500, 360}}};
    EXPECT_EQ(sizes, expected);
    EXPECT_EQ(printed().at("copies"), 3);
    EXPECT_EQ(inks.at("copies"), inks.at("turned"));
    EXPECT_NE(inks.at("green"), inks.at("ticket")) << "the ticket has another rendering intent";

    ASSERT_EQ(ids(QUEUE_SPOOL).size(), 1u) << "nobody can have so many copies, and the hot folder has it no more";
    EXPECT_EQ(server.client("move spool Local"), "");
    EXPECT_TRUE(waitUntil([&] { return ids(QUEUE_DONE).size() == 8; })) << server.client("jobs");
}

TEST_F(Road, goesOnInTheMiddleOfADocument)
{
    constexpr std::size_t pages = 150;
    start();
    submit("Local", "book", pdf(pages));
    for (const int signal : {SIGTERM, SIGKILL, SIGINT, SIGKILL}) {
        const std::size_t enough = ids(QUEUE_DONE).size() + 2;
        ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_DONE).size() >= std::min(enough, pages); }));
        restart(signal);
    }
    expectEachOnce(pages);
}

TEST_F(Road, fillsItsSlotsHoldsCancelsAndTriesAgain)
{
    const std::string endless = "%!PS\n{} loop\n";
    start();
    const unsigned first = submit("Local", "first", endless), second = submit("Local", "second", endless);
    const unsigned held = submit("Local", "held", pdf(1)), broken = submit("Local", "broken", "%!PS\nhello\n");
    ASSERT_TRUE(waitUntil([&] { return ghostscripts().size() == 2; }));
    ASSERT_TRUE(reaches(broken, QUEUE_IMAGE, JOBSTATUS_WAITING)) << "both slots are taken";
    command("hold", held);
    command("cancel", first);
    ASSERT_TRUE(reaches(broken, QUEUE_IMAGE, JOBSTATUS_FAILED));
    EXPECT_THAT(server.client("job " + std::to_string(broken)), HasSubstr("/undefined in hello"));
    EXPECT_EQ(ids(QUEUE_IMAGE), (std::vector{second, held, broken}));
    EXPECT_EQ(ghostscripts().size(), 1u);

    server.end(SIGKILL);
    EXPECT_TRUE(waitUntil([&] { return ghostscripts().size() == 0; })) << "it ends with the server";
    start();
    EXPECT_TRUE(reaches(second, QUEUE_IMAGE, JOBSTATUS_ACTIVE));
    EXPECT_EQ(job(held).status, JOBSTATUS_HELD);
    std::ofstream(server.root / job(broken).input_pages.at(0).received_files.at(0).path)
        << "%!PS\n<</PageSize[72 72]>>setpagedevice showpage\n";
    command("release", held);
    command("release", broken);
    expectEachOnce(2);
    EXPECT_EQ(ghostscripts().size(), 0u);
}

TEST_F(Road, whatIsReleasedTogetherIsPrintedInTheOrderInWhichItCame)
{
    constexpr std::size_t posters = 100;
    start();
    server.client("switch Local off");
    const unsigned book = submit("Local", "book", std::string(waits_until_it_grows) + "showpage\n");
    for (std::size_t i = 0; i < posters; ++i) submit("Local", "poster", "a plot");
    ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_PRINT).size() == posters; })) << server.client("jobs");
    letGrow(book);  // its second page gets a higher number than the posters have
    ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_PRINT).size() == posters + 2; })) << server.client("jobs");
    std::vector<unsigned> ready = ids(QUEUE_PRINT);
    EXPECT_EQ(ready[0], book);
    server.client("hold print");
    server.client("switch Local on");
    ready.erase(ready.begin());
    std::string numbers;
    for (const unsigned id : ready) numbers = ' ' + std::to_string(id) + numbers;
    EXPECT_EQ(server.client("release" + numbers), "");
    ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_DONE).size() == ready.size(); })) << server.client("jobs");
    EXPECT_EQ(ids(QUEUE_DONE), ready);
}

TEST_F(Road, cancelsAJobInTheMomentThatItLeavesItsSlot)
{
    start();
    EXPECT_EQ(server.client("switch Local off"), "");
    submit("Local", "book", pdf(40));
    const auto giving_up = std::chrono::steady_clock::now() + 2min;
    std::set<unsigned> cancelled;
    while (cancelled.size() < 40 && std::chrono::steady_clock::now() < giving_up)
        for (const unsigned id : ids(QUEUE_PRINT)) {
            ASSERT_TRUE(cancelled.insert(id).second) << "job " << id << " is still there";
            connection->ask(KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>({{id}})});
        }
    EXPECT_EQ(cancelled.size(), 40u);
}

TEST_F(Road, waitsForAPrinterThatIsOffAndFindsItAtItsNewAddress)
{
    start();
    const unsigned cancelled = submit("Remote", "cancelled", "never printed"),
                   held = submit("Remote", "held", "not yet");
    ASSERT_TRUE(logs("job cancelled waits"));
    command("cancel", cancelled);
    EXPECT_EQ(ids(QUEUE_PRINT), std::vector{held});
    ASSERT_TRUE(logs("job held waits")) << "the next one is tried at once";
    ASSERT_TRUE(reaches(held, QUEUE_PRINT, JOBSTATUS_WAITING));
    command("hold", held);
    restart(SIGTERM);
    EXPECT_EQ(job(held).status, JOBSTATUS_HELD);

    submit("Remote", "first", "one", 2);
    submit("Remote", "second", "two");
    ASSERT_TRUE(logs("job first waits"));
    KXLISTENER printer;
    ASSERT_EQ(printer.open(0, 5), 0);
    moveRemotePrinter(server, printer);
    for (const char* expected : {"one", "one", "two"}) EXPECT_EQ(receive(printer), expected);
    EXPECT_TRUE(waitUntil([&] { return ids(QUEUE_PRINT) == std::vector{held}; }));
}

TEST_F(Road, isHeldUpByNoSlowPrinterAndSendsNothingTwiceAfterAStop)
{
    start();
    KXLISTENER printer;
    ASSERT_EQ(printer.open(0, 5), 0);
    moveRemotePrinter(server, printer);
    const std::string large(64 << 20, 'x');
    const unsigned slow = submit("Remote", "slow", large);
    ASSERT_TRUE(reaches(slow, QUEUE_PRINT, JOBSTATUS_ACTIVE));
    EXPECT_TRUE(reaches(submit("Local", "other", pdf(1)), QUEUE_DONE, JOBSTATUS_WAITING));
    EXPECT_EQ(job(slow).queue, QUEUE_PRINT);
    EXPECT_TRUE(receive(printer) == large);

    // Its job is cancelled while the second of two copies is on its way.
    std::ofstream(server.root / "twice") << large;
    auto said = std::async(std::launch::async, [&] {
        return server.client("print --to Remote --copies 2 '" + (server.root / "twice").string() + "'");
    });
    EXPECT_TRUE(receive(printer) == large);
    auto second = printer.accept(2min, ABORTFLAG(0));
    ASSERT_TRUE(second);
    EXPECT_EQ(server.client("cancel print"), "");
    EXPECT_THAT(said.get(), HasSubstr("twice was cancelled after 1 of 2 copies"));
    KX_closesocket(second->socket);

    // This printer takes everything and keeps the connection, so the server is still with it when it ends.
    for (const int signal : {SIGTERM, SIGKILL}) {
        const unsigned taken = submit("Remote", "taken", "all of it");
        auto peer = printer.accept(2min, ABORTFLAG(0));
        ASSERT_TRUE(peer);
        for (char data[100]; KX_recv(peer->socket, data, sizeof data, 1min) > 0;) {}
        ASSERT_TRUE(waitUntil([&] { return job(taken).copies_printed == 1; }));
        restart(signal);
        KX_closesocket(peer->socket);
        EXPECT_TRUE(reaches(taken, QUEUE_DONE, JOBSTATUS_WAITING));
    }
}

// Needs a disk of its own, so only a test run by root sees it.
TEST_F(Road, waitsForRoomOnAFullDisk)
{
    const SMALLDISK disk(server.root / "raster", "200m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    start();
    // The disk fills up while the first is imaged: its page comes once its own file has grown.
    const unsigned caught = submit("Local", "caught", waits_until_it_grows);
    ASSERT_TRUE(waitUntil([&] { return ghostscripts().size() == 1; }));
    disk.fill();
    letGrow(caught);
    ASSERT_TRUE(logs("Job caught waits for room"));
    EXPECT_THAT(server.log(), HasSubstr("No space left"));
    const unsigned later = submit("Local", "later", pdf(1));
    EXPECT_TRUE(logs("jobs wait for room"));
    for (const unsigned id : {caught, later}) EXPECT_TRUE(reaches(id, QUEUE_IMAGE, JOBSTATUS_WAITING));
    fs::remove(disk.otherData());
    expectEachOnce(2);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST_F(Road, manyPagesGetThroughAFullDisk)
{
    const SMALLDISK disk(server.root / "raster", "64m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    start();
    std::ofstream(disk.otherData()) << std::string(42 << 20, 'x');
    // Together the pages take three times what is left. None leaves until the disk is full.
    EXPECT_EQ(server.client("switch Local off"), "");
    for (int number = 1; number <= 10; ++number)
        submit("Local", "noise" + std::to_string(number), "%!PS\n" + noisyPage(2000));
    ASSERT_TRUE(logs("jobs wait for room"));
    EXPECT_EQ(server.client("switch Local on"), "");
    EXPECT_TRUE(waitUntil([&] { return printed().size() == 10; }));
    for (const char* const step : {"failed to image", "failed to render"})
        EXPECT_THAT(server.log(), Not(HasSubstr(step)));
}

// Needs a disk of its own, so only a test run by root sees it.
TEST_F(Road, imagedPagesGiveWayToOneThatIsRendered)
{
    const SMALLDISK disk(server.root / "raster", "24m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    const auto render = [&](int slots) {
        std::ofstream(server.root / "slots.json")
            << R"({"image_slots": 2, "options": 41248, "render_slots": )" << slots << '}';
        EXPECT_EQ(
            server.client("change systemsettings 'System settings' '" + (server.root / "slots.json").string() + "'"),
            "");
        restart(SIGTERM);
    };
    start();
    render(0);
    // Imaged, each takes 3 MB, and printed 5 MB more.
    const std::string page = noisyPage(500);
    submit("Local", "page", "%!PS\n" + page);
    submit("Local", "book", "%!PS\n" + page + page + page);
    ASSERT_TRUE(waitUntil([&] { return ids(QUEUE_RENDER).size() == 4 && ids(QUEUE_IMAGE).empty(); }));
    const std::size_t too_little = 4'000'000;
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - too_little, 'x');
    render(2);
    const std::map<std::string, int> all{{"page", 1}, {"book", 1}, {"book page 2", 1}, {"book page 3", 1}};
    EXPECT_TRUE(waitUntil([&] { return printed() == all; })) << server.log();
    EXPECT_THAT(server.log(), AllOf(HasSubstr("gives way"), Not(HasSubstr("failed to render"))));
}

// Needs a disk of its own, so only a test run by root sees it.
TEST_F(Road, aPageTooLargeForTheDiskCostsOthersNothing)
{
    const SMALLDISK disk(server.root / "raster", "6m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    start();
    const unsigned bad = submit("Local", "bad", "%!PS\nnonsense"),
                   large = submit("Local", "large", "%!PS\n" + noisyPage(500));
    EXPECT_TRUE(reaches(bad, QUEUE_IMAGE, JOBSTATUS_FAILED));
    EXPECT_TRUE(reaches(large, QUEUE_RENDER, JOBSTATUS_FAILED));
    EXPECT_THAT(server.client("job " + std::to_string(large)), HasSubstr("needs more room than the disk"));
    for (const char* const name : {"one", "two", "three"}) {
        const unsigned id = submit("Local", name, pdf(1));
        EXPECT_TRUE(reaches(id, QUEUE_DONE, JOBSTATUS_WAITING));
    }
    EXPECT_EQ(ids(QUEUE_DONE).size(), 3u) << server.log();
}

TEST_F(Road, tellsWhatHasBecomeOfJobsThatAreGone)
{
    std::ofstream(server.root / "etc/kx.conf", std::ios::app)
        << "free_space_reserve = 1e9\n";  // each makes room at once
    start();
    for (const char* const name : {"slow", "unwanted"}) std::ofstream(server.root / name) << waits_until_it_grows;
    std::ofstream(server.root / "book") << pdf(3);
    const std::string folder = server.root.string() + '/';
    auto told = std::async(std::launch::async, [&] {
        return server.client("print --to Local '" + folder + "slow' '" + folder + "unwanted' '" + folder +
                             "book'; echo $?");
    });
    ASSERT_TRUE(waitUntil([&] { return ghostscripts().size() == 2; }));
    const std::vector<unsigned> first = ids(QUEUE_IMAGE);
    command("cancel", first.at(1));
    EXPECT_TRUE(waitUntil([&] { return printed().size() == 3; }));
    letGrow(first.at(0));
    const std::string text = told.get();
    for (const char* const line :
         {"slow: slow is printed: ", "unwanted: unwanted was removed from the image queue",
          "book: book is printed: ", "book: book page 2 is printed: ", "book: book page 3 is printed: ", "\n1\n"})
        EXPECT_THAT(text, HasSubstr(line));
    EXPECT_THAT(text, Not(HasSubstr("page 4")));
}

TEST_F(Road, aPageIsDrawnAgainWhenGhostscriptWasKilled)
{
    start();
    const unsigned page = submit("Local", "page", waits_until_it_grows);
    ASSERT_TRUE(waitUntil([&] { return ghostscripts().size() == 1; }));
    ::kill(ghostscripts().at(0), SIGKILL);
    ASSERT_TRUE(logs("Job page is tried once more"));
    letGrow(page);
    expectEachOnce(1);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST_F(Road, aDocumentThatFillsTheDiskStopsNobody)
{
    const SMALLDISK disk(server.root / "disk", "320m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    std::ofstream(server.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = disk/spool\nprint_directory = disk/raster\nproduction_temp_directory = disk/tmp\n"
           "item_database = disk/kx\n";
    start();
    const unsigned endless = submit("Local", "endless",
                                    "%!PS\n<</PageSize[2000 2000]>>setpagedevice /s 3000 string def\n"
                                    "0 1 2999 {s exch rand 255 and put} for\n"
                                    "{gsave 2000 2000 scale 100 10 8 [100 0 0 10 0 0] {s 0 rand 255 and put s} false 3 "
                                    "colorimage grestore} loop\n");
    ASSERT_TRUE(logs("Job endless waits for room"));
    EXPECT_NE(job(endless).status, JOBSTATUS_FAILED) << "it is tried again";
    EXPECT_GT(fs::space(disk.path).available, 10u << 20);
    submit("Local", "other", pdf(1));
    EXPECT_TRUE(reaches(endless, QUEUE_IMAGE, JOBSTATUS_FAILED)) << "it had the disk to itself";
    EXPECT_TRUE(waitUntil([&] { return printed() == std::map<std::string, int>{{"other", 1}}; }));

    disk.fill();
    EXPECT_THAT(server.client("print --no-wait --to Local --test welcome.pdf"), HasSubstr("No room on the disk"));
    for (int starts = 0; starts < 4; ++starts) {
        disk.fill();
        server.client("release " + std::to_string(endless));
        EXPECT_EQ(server.end(SIGTERM), 0);
        disk.fill();
        start();
    }
    command("cancel", endless);
    fs::remove(disk.otherData());
    submit("Local", "last", pdf(1));
    EXPECT_TRUE(waitUntil([&] { return printed().contains("last"); }));
}

// The pages have a disk of their own. /tmp is full, and a document fills the disk of the scratch files.
TEST_F(Road, aFullDiskBesideThePagesCostsNoFinishedJobs)
{
    const SMALLDISK pages(server.root / "pages", "64m"), scratch(server.root / "tmp", "20m"),
        system(server.root / "system", "1m");
    if (!pages.mounted) GTEST_SKIP() << "no right to mount a disk";
    std::ofstream(server.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = pages/spool\nprint_directory = pages/raster\n";
    system.fill();
    const char* const usual = std::getenv("TMPDIR");
    const std::string before = usual ? usual : "/tmp";
    ::setenv("TMPDIR", system.path.c_str(), 1);
    start();
    ::setenv("TMPDIR", before.c_str(), 1);
    const unsigned finished = submit("Local", "finished", std::string(30 << 20, 'x'));
    ASSERT_TRUE(reaches(finished, QUEUE_DONE, JOBSTATUS_WAITING));

    std::string photo = makeJpeg({.components = 3, .space = JCS_RGB}, [](unsigned x, unsigned y) { return x ^ y; });
    const std::string profile =
        std::string("ICC_PROFILE\0\1\1", 14) + contentOf(server.root / "lib/icc/monitors/sRGB.icc");
    const std::size_t size = profile.size() + 2;
    photo.insert(20, std::string{'\xFF', '\xE2', char(size >> 8), char(size)} + profile);
    EXPECT_TRUE(reaches(submit("Local", "photo", photo), QUEUE_DONE, JOBSTATUS_WAITING));

    const unsigned greedy = submit("Local", "greedy",
                                   "%!PS\nnull (w) .tempfile /file exch def /data 65000 string def\n"
                                   "{{file data writestring} stopped clear} loop\n");
    EXPECT_TRUE(reaches(greedy, QUEUE_IMAGE, JOBSTATUS_FAILED));
    EXPECT_THAT(server.client("job " + std::to_string(greedy)), HasSubstr("than there is in tmp"));
    EXPECT_EQ(job(finished).queue, QUEUE_DONE);
}

// As a USB disk does that is mounted when somebody logs in.
TEST_F(Road, pagesWaitForADriveThatComesLaterThanTheServer)
{
    std::ofstream(server.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = drive/spool\nprint_directory = drive/raster\n";
    start();
    EXPECT_EQ(server.client("switch Local off"), "");
    const unsigned page = submit("Local", "page", pdf(1));
    ASSERT_TRUE(reaches(page, QUEUE_PRINT, JOBSTATUS_WAITING));
    EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);

    const fs::path drive = server.root / "drive", away = server.root / "away", mounted = server.root / "mounted";
    fs::rename(drive, away);
    fs::create_symlink(mounted, drive);  // else root could make the folders there
    std::future<void> started = std::async(std::launch::async, [&] { start(); });
    EXPECT_TRUE(logs("The start goes on when it is there"));
    fs::rename(away, mounted);
    started.get();
    EXPECT_EQ(job(page).queue, QUEUE_PRINT);
    EXPECT_EQ(server.client("switch Local on"), "");
    expectEachOnce(1);
}

TEST_F(Road, hotFoldersFollowTheirPagesetup)
{
    start();
    EXPECT_EQ(server.client("rename pagesetup Local Posters"), "");
    EXPECT_TRUE(waitUntil([&] { return fs::exists(server.root / "drop/Posters") && !fs::exists(hot); }));
    std::ofstream(server.root / "off.json") << R"({"printer_key": "Local", "media_key": "Paper"})";
    EXPECT_EQ(server.client("change pagesetup Posters '" + (server.root / "off.json").string() + "'"), "");
    EXPECT_TRUE(waitUntil([&] { return fs::status(server.root / "drop/Posters").permissions() == fs::perms(01555); }))
        << "nobody can copy files there that wouldn't be printed";
}
