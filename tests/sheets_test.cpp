// Nesting, duplexing and Draxel templates in the installed server, from PostScript to the printer's file.

#include "kxlib/files/unique_fd.h"
#include "tests/support/cluster.h"
#include "tests/support/peers.h"
#include "tests/support/requests.h"
#include "tests/support/sanitizer.h"
#include "tests/support/small_disk.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <numeric>
#include <poll.h>
#include <set>
#include <sys/socket.h>

namespace fs = std::filesystem;

namespace {

// "Raw" writes its CMYK lines as they come, "Sides" a line of text for each side. At 4 dpi a picture fits into a test.
const std::string printers = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test server", "product_key": "test", "product_line": "T"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 2, "render_slots": 2}},
  {"class": "USERGUI", "name": "Folder options", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
  {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder options"}},
  {"class": "PRINTER", "name": "Raw", "item": {"flags": 4, "destination_key": "Folder", "driver_file_name": "contone.so"}},
  {"class": "PRINTER", "name": "Spare", "item": {"flags": 4, "destination_key": "Folder", "driver_file_name": "contone.so"}},
  {"class": "PRINTER", "name": "Sides", "item": {"flags": 4, "destination_key": "Folder", "driver_file_name": "pages.so"}},
  {"class": "DESTINATION", "name": "Slow", "item": {"plugin_file_name": "rawsocket.so"}},
  {"class": "PRINTER", "name": "Slow", "item": {"flags": 4, "destination_key": "Slow", "driver_file_name": "contone.so"}},
  {"class": "MEDIASETUP", "name": "Proof", "item": {"driver_file_name": "contone.so", "x_resolution": 100, "colourspace": 2, "sheet_width": 1, "sheet_height": 1}},
  {"class": "PAGESETUP", "name": "Proofs", "item": {"printer_key": "Slow", "media_key": "Proof", "x_resolution": 100, "colourspace": 2, "options3": 512}},
  {"class": "MEDIASETUP", "name": "Roll", "item": {"driver_file_name": "contone.so", "x_resolution": 4, "colourspace": 2}},
  {"class": "MEDIASETUP", "name": "Sheet", "item": {"driver_file_name": "contone.so", "x_resolution": 4, "colourspace": 2, "sheet_width": 2, "sheet_height": 1.25}},
  {"class": "MEDIASETUP", "name": "Card", "item": {"driver_file_name": "pages.so", "x_resolution": 4, "colourspace": 2}},
  {"class": "MEDIASETUP", "name": "Photo card", "item": {"driver_file_name": "pages.so", "x_resolution": 100, "colourspace": 2}},
  {"class": "MEDIASETUP", "name": "Photo roll", "item": {"driver_file_name": "contone.so", "x_resolution": 100, "colourspace": 2}},
  {"class": "PAGESETUP", "name": "Nested photos", "item": {"printer_key": "Raw", "media_key": "Photo roll", "x_resolution": 100, "colourspace": 2, "options3": 512}},
  {"class": "PAGESETUP", "name": "Photos", "item": {"printer_key": "Sides", "media_key": "Photo card", "x_resolution": 100, "colourspace": 2, "job_flags2": 1}},
  {"class": "PAGESETUP", "name": "Plain", "item": {"printer_key": "Raw", "media_key": "Roll", "x_resolution": 4, "colourspace": 2}},
  {"class": "PAGESETUP", "name": "Spare", "item": {"printer_key": "Spare", "media_key": "Roll", "x_resolution": 4, "colourspace": 2}},
  {"class": "PAGESETUP", "name": "Spare sheets", "item": {"printer_key": "Spare", "media_key": "Sheet", "x_resolution": 4, "colourspace": 2, "options3": 512}},
  {"class": "PAGESETUP", "name": "Doubled", "item": {"printer_key": "Raw", "media_key": "Roll", "x_resolution": 4, "colourspace": 2, "x_scale": 2}},
  {"class": "PAGESETUP", "name": "Nested", "item": {"printer_key": "Raw", "media_key": "Sheet", "x_resolution": 4, "colourspace": 2, "options3": 512}},
  {"class": "PAGESETUP", "name": "Duplex", "item": {"printer_key": "Sides", "media_key": "Card", "x_resolution": 4, "colourspace": 2, "job_flags2": 1}},
  {"class": "DRAXELFRAME", "name": "Labels", "item": [
    {"x": 0,    "y": 0,    "width": 1,    "height": 0.5},
    {"x": 1.25, "y": 0,    "width": 1,    "height": 0.5, "rotation": 6, "angle": 180},
    {"x": 2.5,  "y": 0,    "width": 0.5,  "height": 1,   "rotation": 5},
    {"x": 0,    "y": 0.75, "width": 2,    "height": 0.5, "x_scale": 2},
    {"x": 0,    "y": 1.5,  "width": 0.5,  "height": 0.5},
    {"x": 0.75, "y": 1.5,  "width": 1.5,  "height": 0.5},
    {"x": 0.1,    "y": 2.05, "width": 1.0245, "height": 0.6},
    {"x": 1.1255, "y": 2.05, "width": 1.0745, "height": 0.6},
    {"x": 0.1,    "y": 2.65, "width": 1.0245, "height": 0.6},
    {"x": 1.1255, "y": 2.65, "width": 1.0745, "height": 0.6},
    {"x": 0,    "y": 3.5,  "width": 1.25, "height": 0.5},
    {"x": 5,    "y": 5,    "width": 1,    "height": 1,   "flags": 4}]},
  {"class": "DRAXELFRAME", "name": "Spoiled", "item": [{"width": 1, "height": 1}, {"width": 1, "height": 1, "content": [{"flags": 262144}]}]},
  {"class": "JOBTICKET", "name": "Labels", "item": {"flags": 512, "draxel_template_key": "Labels"}},
  {"class": "JOBTICKET", "name": "Spoiled", "item": {"flags": 512, "draxel_template_key": "Spoiled"}}
])";

// Each test gets an object of this class and with it a freshly installed server with the items
// above. A test hands documents over with print(), waits with listed() or allHaveLeft() until they
// have got as far as it needs, and collects the result with prints() or pictures(). These two take
// the files away, so every call counts from an empty folder.
class SheetServer : public testing::Test {
protected:
    void SetUp() override
    {
        // The items name these two drivers, so they have to lie in the installation before the
        // server starts.
        for (const char* driver : {"contone.so", "pages.so"})
            fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/drivers" / driver,
                          server.root / "lib/drivers" / driver);
        server.start();
    }

    // Pages of 1 x 0.5 inches, 4 x 2 pixels, with the left half in one ink and the right in another: "CM" is a page of
    // cyan and magenta.
    void write(const std::string& name, const std::vector<std::string>& pages) const
    {
        std::ofstream file(server.root / name);
        file << "%!PS\n<</PageSize [72 36]>> setpagedevice\n";
        for (const std::string& inks : pages) {
            for (const int half : {0, 1}) {
                // The comparison is written as 1 or 0, which gives the four numbers of the colour.
                // "CM" becomes "1 0 0 0 setcmykcolor 0 0 36 36 rectfill" and then "0 1 0 0
                // setcmykcolor 36 0 36 36 rectfill".
                for (const char ink : std::string("CMYK")) file << (ink == inks[half]) << ' ';
                file << "setcmykcolor " << 36 * half << " 0 36 36 rectfill\n";
            }
            file << "showpage\n";
        }
    }
    void print(const std::string& name, const std::vector<std::string>& pages, const std::string& options) const
    {
        write(name, pages);
        // Returns when the document is handed over, not when it is printed. The path is quoted for
        // the shell, but the options go in as they are: a page set-up with a blank in its name
        // needs quotes from the caller.
        server.client("print --no-wait " + options + " '" + (server.root / name).string() + "'");
    }

    // Pages of noise, which take room.
    void printPhotos(int pages, const std::string& options) const
    {
        // Each page is 4 x 4 inches with a picture of 400 x 400 pixels. The string holds one line
        // of it, 400 x 4 inks = 1600 bytes, and is filled with random numbers anew for each line.
        // So a page has 640,000 bytes of samples that hardly compress.
        std::ofstream(server.root / "photos.ps")
            << "%!PS\n<</PageSize [288 288]>> setpagedevice /line 1600 string def\n"
            << pages
            << " {gsave 288 288 scale 400 400 8 [400 0 0 400 0 0] {0 1 1599 {line exch rand 255 and put} for line}\n"
               "false 4 colorimage grestore showpage} repeat\n";
        server.client("print --no-wait " + options + " '" + (server.root / "photos.ps").string() + "'");
    }

    // The content of the print files, once there are so many. They are taken away.
    std::multiset<std::string> prints(std::size_t count) const
    {
        std::vector<fs::path> files;
        // The wait also ends when a job has failed, as no further file may come then. Its result
        // isn't looked at, because the count is checked below, which finds too many files as well
        // as too few. With a count of 0 it returns at once, and the call checks that the folder is
        // empty.
        waitUntil([&] {
            files.clear();
            std::error_code none;
            for (const auto& entry : fs::directory_iterator(server.root / "prints", none))
                // A client that waits for its pages saves pictures of them beside their print files.
                if (entry.path().extension() != ".part" && entry.path().extension() != ".png") files.push_back(entry);
            return files.size() >= count || server.client("jobs").find("failed") != std::string::npos;
        });
        std::multiset<std::string> contents;
        for (const fs::path& file : files) {
            contents.insert(contentOf(file));
            fs::remove(file);
        }
        EXPECT_EQ(contents.size(), count) << server.client("jobs") << server.log();
        return contents;
    }

    // A letter for each pixel's ink, a slash after each line.
    static std::string pictureOf(const std::string& planes, std::size_t width)
    {
        std::string picture;
        // The driver writes a line as four runs of width bytes, one for each ink. So byte i
        // belongs to pixel i % width and ink i / width: with a width of 4, byte 5 is magenta at
        // the second pixel. Where two inks lie on each other, the later one in "CMYK" is shown. An
        // incomplete last line is left out.
        for (std::size_t line = 0; line + 4 * width <= planes.size(); line += 4 * width) {
            std::string pixels(width, '.');
            for (std::size_t i = 0; i < 4 * width; ++i)
                if (static_cast<unsigned char>(planes[line + i]) > 127) pixels[i % width] = "CMYK"[i / width];
            picture += pixels + '/';
        }
        return picture;
    }
    // The width is that of the whole print in pixels: 8 for a nested sheet, 4 for a page by
    // itself. With a wrong one the inks are read from the wrong bytes.
    std::multiset<std::string> pictures(std::size_t count, std::size_t width) const
    {
        std::multiset<std::string> all;
        for (const std::string& planes : prints(count)) all.insert(pictureOf(planes, width));
        return all;
    }
    using TEXTS = std::multiset<std::string>;

    // The word may stand anywhere in the list, so it can be a job's name as well as its state. The
    // result is false if it hasn't turned up when the wait ends.
    bool listed(const std::string& queue, const std::string& word) const
    {
        return waitUntil([&] { return server.client("jobs " + queue).find(word) != std::string::npos; });
    }

    // Only held jobs are left in these queues. What waits for further pages is printed as it is.
    bool allHaveLeft(const std::vector<KXQUEUE>& queues) const
    {
        // This check changes something: each call flushes three printers, so pages that wait for
        // company on a sheet go on alone. Without that, a last half-filled sheet would keep its
        // queue from ever getting empty. An empty queue passes, a failed job doesn't.
        for (const char* const printer : {"Raw", "Spare", "Slow"}) server.client(std::string("flush ") + printer);
        return std::ranges::all_of(queues, [&](KXQUEUE queue) {
            return std::ranges::all_of(jobsIn(server, queue),
                                       [](const KXJOB& job) { return job.status == JOBSTATUS_HELD; });
        });
    }
    // The first list is for a printer that is off: all is drawn and laid out, and the finished
    // sheets wait in the print queue. The second one has that queue too, so it is done only when
    // everything has been printed or is held.
    const std::vector<KXQUEUE> before_printing{QUEUE_SPOOL,  QUEUE_AUTODETECT, QUEUE_IMAGE,
                                               QUEUE_RENDER, QUEUE_NEST,       QUEUE_DUPLEX},
        unfinished{QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT};

    // A page set-up that prints one for each ink.
    void addFilms() const
    {
        // Works on copies, so "Roll" and "Plain" stay as they are for other pages of the same
        // test. The medium has to exist before the page set-up can name it.
        server.client("copy media Roll Film");
        server.client("set media Film colourspace=0");
        server.client("copy pagesetup Plain Film");
        server.client("set pagesetup Film media_key=Film film=on");
    }

    INSTALLATION server{printers};
};

}  // namespace

TEST_F(SheetServer, pagesShareASheetAlsoAcrossARestart)
{
    print("one.ps", {"CM"}, "--to Nested");
    ASSERT_TRUE(listed("nest", "one"));
    EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
    server.start();
    print("two.ps", {"YK"}, "--to Nested --copies 2");
    // The sheet is 2 x 1.25 inches, at 4 dpi 8 x 5 pixels, and takes two pages of 4 x 2 above each
    // other. "one" had been waiting since before the crash and gets the first copy of "two" as its
    // neighbour. The second copy is left over until the flush.
    EXPECT_EQ(pictures(1, 8), TEXTS{"CCMM..../CCMM..../YYKK..../YYKK..../......../"});
    EXPECT_EQ(server.client("flush Raw"), "Pages that are printed now: 1\n");
    EXPECT_EQ(pictures(1, 8), TEXTS{"YYKK..../YYKK..../......../......../......../"});
    EXPECT_EQ(server.client("jobs nest"), "");

    // The first sheet has as much cyan as yellow, from two jobs; the second has that yellow alone.
    ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_DONE).size() == 2; }));
    std::vector<double> grams;
    for (const KXJOB& sheet : jobsIn(server, QUEUE_DONE)) {
        const auto ink = std::ranges::find(sheet.output_pages, PAGE_RENDERED_INK, &RIPJOBPAGE::type);
        ASSERT_NE(ink, sheet.output_pages.end());
        // Plates 0 and 2 are cyan and yellow. Two sheets give four numbers in the order cyan,
        // yellow, cyan, yellow, so the wanted result is g, g, 0, g.
        for (const unsigned plate : {0, 2}) grams.push_back(ink->colours.at(plate).ink_usage);
    }
    EXPECT_GT(grams[0], 0);
    EXPECT_EQ(grams, (std::vector{grams[0], grams[0], 0.0, grams[0]}));

    // Nothing waits between these two commands, so the flush can come before the pages are drawn,
    // and it must count them nonetheless.
    print("late.ps", {"CM", "YK"}, "--to Nested");
    EXPECT_EQ(server.client("flush Raw"), "Pages that are printed now: 2\n") << "once they are drawn";
}

// The printer is off, so the first two pages lie on a sheet that waits for it, and the third one waits for a sheet.
TEST_F(SheetServer, aCancelledPageLeavesTheSheetThatItWaitsOn)
{
    server.client("switch Raw off");
    const auto jobNamed = [&](KXQUEUE queue, const std::string& name) {
        for (const KXJOB& job : jobsIn(server, queue))
            if (job.name == name) return std::to_string(job.id);
        return std::string();
    };
    // The first round cancels the page by itself, the second one its whole document. Each has a
    // single page, so both must leave "two" alone. An empty string is the first way, which *how
    // tells apart below.
    for (const char* const how : {"", "--document "}) {
        print("one.ps", {"CM"}, "--to Nested");
        ASSERT_TRUE(listed("nest", "one"));
        write("two.ps", {"YK"});
        // This client has no --no-wait, so it runs until its page is printed and blocks its thread
        // that long. std::launch::async is needed: a deferred call would hand the document over
        // only at get().
        auto told = std::async(std::launch::async, [&] {
            return server.client("print --to Nested '" + (server.root / "two.ps").string() + "'");
        });
        ASSERT_TRUE(listed("nest", "two"));
        print("three.ps", {"MY"}, "--to Nested");
        ASSERT_TRUE(listed("print", "one and 1 more"));
        // The sheet of "one" and "two" is dissolved. "two" goes back to the nest queue, where
        // "three" is still waiting alone, and after the flush these two make a new sheet.
        EXPECT_EQ(server.client("cancel " + std::string(how) + jobNamed(QUEUE_NESTED, "one")), "");
        EXPECT_TRUE(listed("nest", "two"));
        server.client("flush Raw");
        ASSERT_TRUE(listed("print", "two and 1 more")) << server.client("jobs");

        // Who tidies up loses no page.
        EXPECT_NE(server.client("cancel nested").find("kxclient: 2 jobs aren't cancelled"), std::string::npos);
        // In the second round the new sheet is moved to a page set-up that doesn't nest, so its
        // two pages come out as two files of 4 pixels' width instead of one of 8.
        if (*how) server.client("move " + jobNamed(QUEUE_PRINT, "two and 1 more") + " Plain");
        server.client("switch Raw on");
        if (*how) EXPECT_EQ(pictures(2, 4), (TEXTS{"MMYY/MMYY/", "YYKK/YYKK/"}));
        else EXPECT_EQ(pictures(1, 8), TEXTS{"YYKK..../YYKK..../MMYY..../MMYY..../......../"});
        EXPECT_EQ(told.get().find("removed"), std::string::npos) << "who waits for a page hears nothing of the others";
        server.client("switch Raw off");
        // Nothing may be left on sheets when the next round begins, as it looks its pages up by
        // the same names.
        EXPECT_TRUE(waitUntil([&] { return server.client("cancel nested").empty(); }));
    }
}

// In secure mode. The sheet is the first one's.
TEST_F(SheetServer, nobodyCancelsOrHoldsPagesOfOthersWithTheirSheetButAllCanReleaseIt)
{
    SERVERCONNECTION root("localhost", server.port), anna("localhost", server.port), berta("localhost", server.port);
    add(root, "Users",
        one<TYPE_USERACCOUNT>(
            {{.name = "root"}, {.uid = 1, .gid = 1, .name = "anna"}, {.uid = 2, .gid = 2, .name = "berta"}}));
    server.client("switch Raw off");
    server.client("set media Sheet sheet_height=1");  // which two pages fill, while one waits for another
    server.client("set system options+=64");
    root.login("root", "");
    write("page.ps", {"CM"});
    const PACKETITEM nested =
        one<TYPE_JOBREQUEST>({.pagesetup_key = itemNamed(root, TYPE_PAGESETUP, "Nested").key, .name = "page.ps"});
    // Asks over root's connection, whoever the jobs belong to.
    const auto idsIn = [&](KXQUEUE queue) {
        return root.askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS, {one<TYPE_DBREQUEST>({.value = int(queue)})}).ids;
    };
    JOBIDLIST pages;
    // Anna's page comes first and waits in the nest queue; Berta's fills the sheet, which then
    // appears in the print queue. So pages.ids[0] is Anna's and pages.ids[1] Berta's.
    for (const auto& [user, client] : {std::pair{"anna", &anna}, std::pair{"berta", &berta}}) {
        client->login(user, "");
        const int id = client->askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {nested}, server.root / "page.ps").value;
        pages.ids.push_back(static_cast<unsigned>(id));
        ASSERT_TRUE(waitUntil([&] { return idsIn(client == &anna ? QUEUE_NEST : QUEUE_PRINT).size() == 1; }));
    }
    const JOBIDLIST sheet{idsIn(QUEUE_PRINT)};
    const auto setStatus = [](SERVERCONNECTION& client, const JOBIDLIST& jobs, int status) {
        return errorOf(client, KXLP_SET_JOB_STATUS, {one<TYPE_JOBIDLIST>(jobs), one<TYPE_INTVALUE>({status})});
    };
    // The answer lists the jobs that were not cancelled. Getting the whole list back means that
    // the sheet has stayed.
    EXPECT_EQ(anna.askFor<TYPE_JOBIDLIST>(KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>(sheet)}).ids, sheet.ids);
    EXPECT_EQ(setStatus(anna, sheet, JOBSTATUS_HELD), KXLP_ERR_PERMISSION);
    EXPECT_EQ(setStatus(root, sheet, JOBSTATUS_HELD), 0);
    EXPECT_EQ(setStatus(berta, sheet, JOBSTATUS_WAITING), 0);

    EXPECT_EQ(setStatus(root, sheet, JOBSTATUS_HELD), 0);
    // Holding her own page takes the sheet apart, and both pages are back in the nest queue.
    // Berta's is held there as well, as root had held the sheet, so Anna's release below reaches
    // her own page only.
    EXPECT_EQ(setStatus(anna, {{pages.ids[0]}}, JOBSTATUS_HELD), 0);
    EXPECT_EQ(idsIn(QUEUE_NEST).size(), 2u) << "on the sheet, Berta could release Anna's page";
    EXPECT_NE(server.client("--user anna release nest </dev/null").find("belongs to somebody else"), std::string::npos);
    EXPECT_NE(server.client("--user anna jobs nest </dev/null").find("waiting"), std::string::npos) << "her own page";
    EXPECT_EQ(setStatus(root, pages, JOBSTATUS_WAITING), 0);
    ASSERT_TRUE(waitUntil([&] { return idsIn(QUEUE_PRINT).size() == 1; }));
    // She asks for both pages, and the one that comes back as not cancelled is Berta's.
    EXPECT_EQ(anna.askFor<TYPE_JOBIDLIST>(KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>(pages)}).ids.size(), 1u);
    EXPECT_TRUE(waitUntil([&] { return idsIn(QUEUE_NEST).size() == 1; })) << "Berta's page waits for another sheet";

    write("two.ps", {"CM", "YK"});
    const PACKETITEM plain =
        one<TYPE_JOBREQUEST>({.pagesetup_key = itemNamed(root, TYPE_PAGESETUP, "Plain").key, .name = "two.ps"});
    const std::string first =
        std::to_string(berta.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {plain}, server.root / "two.ps").value);
    ASSERT_TRUE(waitUntil([&] { return idsIn(QUEUE_PRINT).size() == 2; }));
    EXPECT_EQ(server.client("--user anna cancel " + first + " </dev/null"),
              "kxclient: job " + first + " isn't cancelled: it belongs to somebody else\n")
        << "and nothing of its document's other pages";

    // Anna guesses numbers of jobs that are yet to come, and keeps the server busy with others until they are there.
    constexpr std::size_t many = has_sanitizer ? 50'000 : 1'000'000;
    // Only the first 10,000 entries are guesses, the numbers that follow Berta's page: if that is
    // job 2, then 3 to 10,002. All the others repeat Berta's page, which Anna may not cancel, so
    // they cost the server time and change nothing.
    JOBIDLIST guessed{std::vector<unsigned>(many, pages.ids[1])};
    std::iota(guessed.ids.begin(), guessed.ids.begin() + 10'000, pages.ids[1] + 1);
    auto guessing = std::async(std::launch::async, [&] { anna.ask(KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>(guessed)}); });
    std::vector<INTVALUE> hers;
    // Berta hands jobs over as long as Anna's request is running, so they get numbers that Anna
    // has guessed. The other thread uses anna's connection alone and this one berta's, so the two
    // never share one.
    while (guessing.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        hers.push_back(berta.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {nested}, server.root / "page.ps"));
    // A job that Anna's request had caught would no longer be known here, and the server would
    // answer with an error.
    for (const INTVALUE job : hers)
        EXPECT_EQ(errorOf(berta, KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = unsigned(job.value)})}), 0);
}

// A document of two pages, "CM" and "YK", with three copies each. For nesting they lie on three sheets, the second of
// which has one of both. Their printer is off, and the server is killed before it is on again.
TEST_F(SheetServer, pagesAreHeldMovedReleasedAndCancelledOnSheetsThatWait)
{
    // How often each of the two pages was printed. The sum is returned, so one expression below
    // can add the later prints and compare the total.
    struct COPIES {
        int first = 0, second = 0;
        COPIES& operator+=(const COPIES& more)
        {
            first += more.first;
            second += more.second;
            return *this;
        }
        bool operator==(const COPIES&) const = default;
    };
    // FIRST, SECOND and SHEETS stand for job numbers that are filled in below. "printed" is what
    // comes out while some jobs are still held, "after_release" the total once all are released.
    // Holding the first of the nested pages gives {0, 3}: also the second page's copy on the
    // shared sheet is printed. In "Duplex" both pages are sides of one sheet, so one held page
    // keeps back both.
    const struct {
        std::string pagesetup;
        std::vector<std::string> commands;
        COPIES printed, after_release;
    } cases[] = {
        {"Nested", {"hold FIRST"}, {0, 3}, {3, 3}},
        {"Nested", {"hold FIRST", "release FIRST"}, {3, 3}, {3, 3}},
        {"Nested", {"hold FIRST SHEETS"}, {0, 0}, {3, 3}},
        {"Nested", {"hold FIRST", "move SECOND 'Spare sheets'", "move FIRST Spare"}, {3, 3}, {3, 3}},
        {"Nested", {"hold SECOND", "move --from Raw Spare"}, {3, 0}, {3, 3}},
        {"Nested", {"hold SECOND", "cancel FIRST"}, {0, 0}, {0, 3}},
        {"Duplex", {"hold SECOND"}, {0, 0}, {3, 3}},
        {"Duplex", {"hold SECOND", "release FIRST"}, {3, 3}, {3, 3}},
        {"Duplex", {"move FIRST Spare"}, {3, 3}, {3, 3}},
        {"Duplex", {"cancel SECOND"}, {3, 0}, {3, 0}},
    };
    const auto takePrinted = [&] {
        COPIES copies;
        std::error_code none;
        for (const auto& entry : fs::directory_iterator(server.root / "prints", none)) {
            const std::string print = contentOf(entry);
            // Counts places that don't overlap. The part must not be empty, or the search would
            // stay where it is for ever.
            const auto times = [](const std::string& text, const std::string& part) {
                int found = 0;
                for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++found;
                return found;
            };
            // A page of 4 x 2 pixels in four inks has 32 bytes; a larger file is a sheet of 8
            // pixels' width. Each page has two lines, so its pattern is found twice and the count
            // is halved: a sheet with two copies of "CM" has four times "CCMM", which makes 2.
            const std::string picture = pictureOf(print, print.size() == 32 ? 4 : 8);  // bytes of a page by itself
            // The text driver writes the first cyan sample of each line, full for "CM" and zero
            // for "YK". The second pattern needs its length of 4, as a string that ends at the
            // first null would be ":" and match every side.
            if (print.starts_with("front")) copies += {times(print, ":\xFF\xFF\n"), times(print, {":\0\0\n", 4})};
            else copies += {times(picture, "CCMM") / 2, times(picture, "YYKK") / 2};
            fs::remove(entry);
        }
        return copies;
    };
    for (const auto& c : cases) {
        const std::string printer = c.pagesetup == "Nested" ? "Raw" : "Sides";
        server.client("switch " + printer + " off");
        print("book.ps", {"CM", "YK"}, "--to " + c.pagesetup + " --copies 3");
        ASSERT_TRUE(waitUntil([&] { return allHaveLeft(before_printing); }));
        std::string first, second, sheets;
        // The pages that lie on sheets are kept in a queue of their own, and the sheets are jobs
        // of the print queue. The loop takes whatever it finds there, which is why each case ends
        // with cancelling what is left.
        for (const KXJOB& job : jobsIn(server, c.pagesetup == "Nested" ? QUEUE_NESTED : QUEUE_DUPLEXED))
            (job.document_page == 1 ? first : second) = std::to_string(job.id);
        for (const KXJOB& job : jobsIn(server, QUEUE_PRINT)) sheets += std::to_string(job.id) + ' ';
        EXPECT_NE(server.client("job " + first).find("its sheet is job "), std::string::npos);
        std::string all_commands = c.pagesetup;
        for (std::string command : c.commands) {
            all_commands += ", " + command;
            // Puts the numbers in for the names, once for each name in a command. With pages 5 and
            // 6 on sheets 7, 8 and 9, "hold FIRST SHEETS" becomes "hold 5 7 8 9 ".
            for (const auto& [name, id] :
                 {std::pair(std::string("FIRST"), first), {"SECOND", second}, {"SHEETS", sheets}})
                if (const std::size_t at = command.find(name); at != command.npos) command.replace(at, name.size(), id);
            const std::string said = server.client(command);
            EXPECT_EQ(said.find("kxclient: "), std::string::npos) << all_commands << ": " << said;
        }
        SCOPED_TRACE(all_commands);
        // Killed right after the commands, the server has to know from its disk alone what was
        // held, moved or cancelled.
        EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
        server.start();
        server.client("switch " + printer + " on");
        ASSERT_TRUE(waitUntil([&] { return allHaveLeft(unfinished); })) << server.client("jobs");
        COPIES copies = takePrinted();
        EXPECT_EQ(copies, c.printed);
        // A held page may be waiting for a neighbour, for its other side or for the printer, so
        // all three queues are released.
        for (const char* const queue : {"nest", "duplex", "print"}) server.client(std::string("release ") + queue);
        ASSERT_TRUE(waitUntil([&] { return allHaveLeft(unfinished); })) << server.client("jobs");
        EXPECT_EQ(copies += takePrinted(), c.after_release) << server.client("jobs");
        server.client("cancel nested");
        server.client("cancel duplexed");
    }
}

// Of its five copies, the printer is getting a sheet with two, and takes its time.
TEST_F(SheetServer, aCommandReachesTheCopiesBehindASheetThatIsBeingPrinted)
{
    // The test plays the printer itself. It listens but takes no connection until takePages()
    // runs, and its buffer is tiny beside a sheet of 100 x 100 pixels in four inks, 40,000 bytes.
    // So the server gets stuck in the first sheet, which stays active while the commands are
    // given.
    const UniqueFd printer(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int little = 4096;  // bytes
    ::setsockopt(printer.get(), SOL_SOCKET, SO_RCVBUF, &little, sizeof little);
    // The port is left at 0, so the system chooses one, and getsockname() writes it back into this
    // address for the destination's setting.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ASSERT_EQ(::bind(printer.get(), reinterpret_cast<sockaddr*>(&address), size) | ::listen(printer.get(), 5), 0);
    ::getsockname(printer.get(), reinterpret_cast<sockaddr*>(&address), &size);
    server.client("set destination Slow address=127.0.0.1:" + std::to_string(ntohs(address.sin_port)));
    const auto takePages = [&] {
        // A page covers 100 x 50 pixels with one full ink on each, so it has 5,000 bytes of FF. A
        // sheet with two copies has 10,000, which counts as 2.
        constexpr int samples = 100 * 50;  // of full ink in a page
        std::ptrdiff_t inked = 0;
        pollfd waiting{printer.get(), POLLIN, 0};
        // With no time to wait, poll only tells whether a connection is there already. So a call
        // empties what has come and returns 0 if there is nothing, which lets the caller look at
        // the queues in between.
        while (::poll(&waiting, 1, 0) > 0) {
            const UniqueFd line(::accept(printer.get(), nullptr, nullptr));
            char data[4096];
            for (ssize_t got; (got = ::read(line.get(), data, sizeof data)) > 0;)
                inked += std::count(data, data + got, '\xFF');
        }
        return inked / samples;
    };

    // Two of the five copies are on the sheet that is being printed, and no command gets them
    // back. "cancel" therefore leaves 2 pages for this printer, and "move" sends the other 3
    // elsewhere. "hold" with "release" loses none.
    const struct {
        std::string command, then;
        int by_printer, elsewhere;
    } cases[] = {{"hold PAGE", "release PAGE", 5, 0}, {"cancel PAGE", "", 2, 0}, {"move PAGE Plain", "", 2, 3}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command);
        print("page.ps", {"CM"}, "--to Proofs --copies 5");
        // The sheets take two copies each, so five make three sheets, the last with a single copy.
        // It gets there because allHaveLeft() flushes the printer.
        ASSERT_TRUE(waitUntil([&] {
            const std::vector<KXJOB> sheets =
                allHaveLeft(before_printing) ? jobsIn(server, QUEUE_PRINT) : std::vector<KXJOB>();
            return sheets.size() == 3 && sheets[0].status == JOBSTATUS_ACTIVE;
        }));
        const std::string page = std::to_string(jobsIn(server, QUEUE_NESTED).at(0).id);
        // The command has to contain PAGE, as replacing at a place that wasn't found throws. So an
        // empty second command is tested for before it gets here.
        const auto run = [&](std::string command) {
            return server.client(command.replace(command.find("PAGE"), 4, page));
        };
        const std::string told = run(c.command);
        EXPECT_NE(told.find("so only the others are"), std::string::npos);
        EXPECT_EQ(told.find("cancel --document") != std::string::npos, c.command.starts_with("cancel")) << told;
        if (!c.then.empty()) {
            EXPECT_EQ(run(c.then), "");
        }
        std::ptrdiff_t pages = 0;
        // The server can go on only while somebody reads, so the pages are fetched inside the wait
        // and added up over its rounds.
        EXPECT_TRUE(waitUntil([&] {
            pages += takePages();
            return allHaveLeft(unfinished);
        })) << server.client("jobs");
        EXPECT_EQ(pages, c.by_printer);
        prints(static_cast<std::size_t>(c.elsewhere));
        server.client("cancel nested");
    }

    server.client("set pagesetup Proofs nesting=off");
    print("book.ps", {"CM", "MM", "YK"}, "--to Proofs");
    // Without nesting each page is a sheet of its own. All three have to be past the image queue,
    // with the first one being printed, before the document is moved.
    ASSERT_TRUE(waitUntil([&] {
        const std::vector<KXJOB> sides = jobsIn(server, QUEUE_PRINT);
        return sides.size() == 3 && sides[0].status == JOBSTATUS_ACTIVE && jobsIn(server, QUEUE_IMAGE).empty();
    }));
    // The number is that of the second page, but --document means all pages. The first one can't
    // be moved any more, and the other two have to come out on their own.
    server.client("move --document " + std::to_string(jobsIn(server, QUEUE_PRINT)[1].id) + " Duplex");
    EXPECT_NE(prints(1), TEXTS{}) << "the page that comes out doesn't keep the others";
}

// The printer is off, so the first sheets wait while the next ones are made.
TEST_F(SheetServer, aPageIsCancelledWithAllCopiesWhileItsSheetsAreMade)
{
    server.client("switch Raw off");
    print("page.ps", {"CM"}, "--to Nested --copies 999");
    // Of 999 copies, 500 sheets are to be made. With more than five done the page is still in the
    // nest queue, so the command meets it in the middle of that.
    ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_PRINT).size() > 5; }));
    EXPECT_EQ(server.client("cancel " + std::to_string(jobsIn(server, QUEUE_NEST).at(0).id)), "");
    // Checked once, without a wait: when the client returns, no sheet may be left and none may
    // follow.
    EXPECT_TRUE(allHaveLeft(unfinished)) << server.client("jobs");
}

// Its printer breaks down while it prints, and the server is killed when the rest has been moved.
TEST_F(SheetServer, aMovedJobIsPrintedAsOftenAsItWasAskedFor)
{
    // An odd number, so nesting two on a sheet leaves a last one with a single copy: 30 sheets and
    // one more.
    constexpr int copies = 61;
    const struct {
        std::string printer, from, to;
    } moves[] = {{"Raw", "Nested", "Spare"}, {"Raw", "Plain", "Duplex"}, {"Sides", "Duplex", "Spare sheets"}};
    for (const auto& [printer, from, to] : moves) {
        SCOPED_TRACE(from + " to " + to);
        server.client("switch " + printer + " off");
        print("page.ps", {"CM"}, "--to '" + from + "' --copies " + std::to_string(copies));
        ASSERT_TRUE(waitUntil([&] { return allHaveLeft(before_printing); }));
        server.client("switch " + printer + " on");
        // Waits for the first print, so that the printer is switched off when it has done a part
        // of the copies. Only the others may be printed at the new place.
        ASSERT_TRUE(
            waitUntil([&] { return fs::exists(server.root / "prints") && !fs::is_empty(server.root / "prints"); }));
        server.client("switch " + printer + " off");
        // What the printer is just getting stays until that has ended.
        ASSERT_TRUE(waitUntil([&] {
            return server.client("move --from " + printer + " '" + to + "'").find("No jobs wait") != std::string::npos;
        }));
        EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
        server.start();
        ASSERT_TRUE(waitUntil([&] { return allHaveLeft(unfinished); })) << server.client("jobs");

        std::ptrdiff_t printed = 0;
        for (const auto& entry : fs::directory_iterator(server.root / "prints")) {
            const std::string print = contentOf(entry);
            // The raw driver writes all 4 x 2 pixels of a page, each full in one ink, which makes
            // 8 samples. The text driver writes the first cyan sample of both lines only, which
            // makes 2. The copies at the old and the new printer together must be 61.
            const int samples = print.starts_with("front") ? 2 : 8;  // of full ink in a page, as that driver writes it
            printed += std::ranges::count(print, '\xFF') / samples;
            fs::remove(entry);
        }
        EXPECT_EQ(printed, copies);
        server.client("switch " + printer + " on");
    }
}

TEST_F(SheetServer, aSheetWaitsForRoomOnAFullDisk)
{
    // The server is ended first, so that it starts with the small disk already in the place of its
    // raster folder.
    EXPECT_EQ(server.end(SIGTERM), 0);
    const SMALLDISK disk(server.root / "raster", "40m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    server.start();
    print("one.ps", {"CM"}, "--to Nested");
    ASSERT_TRUE(listed("nest", "one"));
    // The page has been drawn by now. Only the sheet that the flush asks for finds no room, and it
    // has to wait, not fail. Once the other data is gone it goes on without a command.
    disk.fill();
    server.client("flush Raw");
    ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_NEST).at(0).waits_for == "no room on the disk"; }));
    EXPECT_EQ(jobsIn(server, QUEUE_NEST).at(0).status, JOBSTATUS_WAITING);
    fs::remove(disk.otherData());
    EXPECT_EQ(pictures(1, 8), TEXTS{"CCMM..../CCMM..../......../......../......../"});
}

// Its printer is off. What was drawn of its pages makes room for others, and is drawn again when they leave the sheet.
TEST_F(SheetServer, thePagesOfASheetCanBeMovedAfterTheDiskWasFull)
{
    EXPECT_EQ(server.end(SIGTERM), 0);
    const SMALLDISK disk(server.root / "raster", "32m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    server.start();
    server.client("switch Raw off");
    printPhotos(4, "--to 'Nested photos'");
    ASSERT_TRUE(waitUntil([&] { return allHaveLeft(before_printing); }));
    // The four pages are drawn and lie on sheets when the disk gets full. The small page that
    // follows can be printed only if something of them is given up.
    disk.fill();
    print("other.ps", {"CM"}, "--to Spare");
    prints(1);
    // The list is taken before room is made. A page without output pages is one whose drawing was
    // thrown away, and it has to be drawn again for the move below.
    const std::vector<KXJOB> pages = jobsIn(server, QUEUE_NESTED);
    EXPECT_EQ(pages.size(), 4u);
    EXPECT_TRUE(std::ranges::any_of(pages, [](const KXJOB& page) { return page.output_pages.empty(); }));
    fs::remove(disk.otherData());
    server.client("move --from Raw Spare");
    prints(4);
}

TEST_F(SheetServer, aSheetThatWaitsForPagesIsPrintedWhenTheyFindNoRoom)
{
    EXPECT_EQ(server.end(SIGTERM), 0);
    const SMALLDISK disk(server.root / "raster", "32m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    server.start();
    printPhotos(1, "--to 'Nested photos'");
    ASSERT_TRUE(listed("nest", "photos"));
    // The other data leaves just this many bytes: with 30,000,000 available it takes 26,100,000.
    // The new page can't be imaged then, so the sheet that waits for company has to be printed to
    // make room. Both files come out without a flush.
    const std::size_t too_little = 3'900'000;  // to image a page, but enough for the sheet
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - too_little, 'x');
    print("one.ps", {"CM"}, "--to Plain");
    prints(2);
}

TEST_F(SheetServer, aDocumentForBothSidesThatFillsTheDiskIsPrintedInParts)
{
    EXPECT_EQ(server.end(SIGTERM), 0);
    const SMALLDISK disk(server.root / "raster", "8m");  // for two or three of the pages
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    server.start();
    printPhotos(4, "--to Photos");
    // Four pages make two sheets. They would come in a single file if the disk had room for all;
    // here each file has one sheet.
    for (const std::string& part : prints(2)) {
        std::string sides;
        // Goes through the fronts first and then the backs, so the result tells how many there are
        // of each, not their order. "fb" is one sheet; both sheets in one file would give "ffbb".
        for (const char* const side : {"front 400x400 photos", "back 400x400 photos"})
            for (std::size_t at = 0; (at = part.find(side, at)) != part.npos; ++at) sides += side[0];
        EXPECT_EQ(sides, "fb");
    }
}

// The print file of all sheets at once doesn't fit beside their pages.
TEST_F(SheetServer, aSheetForBothSidesThatFindsNoRoomGetsThatOfLaterOnes)
{
    // The sizes are chosen so that two print files come out in both cases, but only with the
    // smaller disk does a page have to give up its room. The log tells the one from the other.
    const struct {
        int pages;
        const char* disk;
        bool gives_way;  // the last page
    } cases[] = {{4, "66m", false}, {3, "47300k", true}};
    for (const auto& c : cases) {
        EXPECT_EQ(server.end(SIGTERM), 0);
        const SMALLDISK disk(server.root / "raster", c.disk);
        if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
        server.start();
        const std::string name = "Sides" + std::to_string(c.pages);
        server.client("addprinter " + name + " WF-C869R");
        server.client("set pagesetup " + name + " duplex=on");
        printPhotos(c.pages, "--to " + name);
        prints(2);
        // It isn't enough that two files came out: no page may stay behind, waiting for room.
        ASSERT_TRUE(waitUntil([&] { return allHaveLeft(unfinished); })) << server.client("jobs");
        const std::string log = contentOf(server.root / "ovserver.log");
        EXPECT_EQ(log.find("gives way") != log.npos, c.gives_way) << log;
    }
}

TEST_F(SheetServer, aDocumentIsPrintedOnBothSides)
{
    server.client("set system job_figures=on");
    print("book.ps", {"CM", "MM", "MC", "CC"}, "--to Duplex");
    // the first sample of each line
    const std::string name = " 4x2 book and 3 more:", cyan = "\xFF\xFF\n", none("\0\0\n", 3);
    EXPECT_EQ(prints(1),
              TEXTS{"front" + name + cyan + "back" + name + none + "front" + name + none + "back" + name + cyan});

    // Of eight half pages, four are cyan and four magenta; the first page has one of each.
    ASSERT_TRUE(waitUntil([&] { return !jobsIn(server, QUEUE_DONE).empty(); }));
    EXPECT_FALSE(jobsIn(server, QUEUE_DONE)[0].rendered_preview.empty());
    print("page.ps", {"CM"}, "--to Plain");
    ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_DONE).size() == 2; }));
    std::vector<double> grams;
    // The first job is the document with both sides, the second the single page. With four cyan
    // halves to one, the document must have used four times as much ink.
    for (const KXJOB& job : jobsIn(server, QUEUE_DONE)) {
        const auto ink = std::ranges::find(job.output_pages, PAGE_RENDERED_INK, &RIPJOBPAGE::type);
        ASSERT_NE(ink, job.output_pages.end());
        grams.push_back(ink->colours.at(0).ink_usage);
    }
    EXPECT_GT(grams[1], 0);
    EXPECT_DOUBLE_EQ(grams[0], 4 * grams[1]);
    // The document has four pages and the other job one of the same size, so the heights in the
    // table must be as 4 to 1.
    EXPECT_EQ(shell("sqlite3 " + (server.root / "lib/databases/jobstats.db").string() +
                    " 'select max(height) / min(height) from jobstats'")
                  .output,
              "4.0\n")
        << "square metres for the bill";
}

// Print clients write them into their PostScript.
TEST_F(SheetServer, copiesThatADocumentAsksForAreWholeSheets)
{
    write("book.ps", {"CM", "MM"});
    // The content is read before the next line opens the same file, which empties it.
    const std::string path = (server.root / "book.ps").string(), book = contentOf(path);
    // Two copies from the document and two from the command make four. Each has to be a sheet of
    // its own with front and back, not a page that is repeated on the next side.
    std::ofstream(path) << "%!PS\n<</NumCopies 2>> setpagedevice\n" << book;
    server.client("print --no-wait --copies 2 --to Duplex '" + path + "'");
    const std::string name = " 4x2 book and 1 more:", none("\0\0\n", 3),
                      sheet = "front" + name + "\xFF\xFF\n" + "back" + name + none;
    EXPECT_EQ(prints(4), (TEXTS{sheet, sheet, sheet, sheet}));
}

TEST_F(SheetServer, whoPrintsADocumentIsToldWhenItsSheetsAreDelivered)
{
    print("plan 1:100.ps", {"CM", "MM"}, "--to Plain");
    prints(2);
    // Prints the file that the first call has written, but without --no-wait, so the client stays
    // until the sheet is delivered and says where it is.
    const std::string told = server.client("print --to Duplex '" + (server.root / "plan 1:100.ps").string() + "'");
    EXPECT_NE(told.find("is printed: " + (server.root / "prints").string()), std::string::npos) << told;
}

TEST_F(SheetServer, aPageIsDrawnAtTheScaleOfItsSetup)
{
    print("wide.ps", {"CM"}, "--to Doubled");
    // Only the width is doubled: 4 x 2 pixels become 8 x 2.
    EXPECT_EQ(pictures(1, 8), TEXTS{"CCCCMMMM/CCCCMMMM/"});
}

TEST_F(SheetServer, eachPageStandsInEveryFrameOfATemplate)
{
    // The frames reach to 2.5 + 0.5 = 3 inches across and 3.5 + 0.5 = 4 inches down, which is 12 x
    // 16 pixels at 4 dpi. The last frame, at 5 x 5 inches, shows nothing and doesn't make the
    // sheet larger. The second one begins at 1.25 inches, so its page stands from the sixth pixel
    // on.
    const std::string sheet = "CCMM.MMCC.CC/"  // as it is, upside down, turned to fit
                              "CCMM.MMCC.CC/"
                              "..........MM/"
                              "CCCCMMMM..MM/"  // twice as wide
                              "CCCCMMMM..../"
                              "............/"
                              "CM..CCMM..../"  // cut by its frame, in the middle of its frame
                              "CM..CCMM..../"
                              "CCMMMCCMM.../"  // frames that touch show no paper between them
                              "CCMMMCCMM.../"
                              "CCMMMCCMM.../"
                              "CCMMMCCMM.../"
                              "CCMMMCCMM.../"
                              "............/"
                              "CCMM......../"  // none begins beside its end
                              "CCMM......../";
    // The second page has yellow where the first has cyan, and magenta in the same place, so its
    // sheet differs in that letter alone.
    std::string second = sheet;
    std::ranges::replace(second, 'C', 'Y');
    print("labels.ps", {"CM", "YM"}, "--to Plain --ticket Labels --copies 2");
    EXPECT_EQ(pictures(4, 12), (TEXTS{sheet, sheet, second, second}));
    EXPECT_EQ(server.client("jobs asset"), "");

    for (const int signal : {SIGTERM, SIGKILL}) {
        print("interrupted.ps", {"CM", "YM"}, "--to Plain --ticket Labels");
        // Both queues are empty when the document has been taken apart, and from there on the
        // sheets are being made. Ended in that state, by request or by a crash, the server must
        // still print each sheet once.
        ASSERT_TRUE(
            waitUntil([&] { return server.client("jobs spool").empty() && server.client("jobs autodetect").empty(); }));
        server.end(signal);
        server.start();
        EXPECT_EQ(pictures(2, 12), (TEXTS{sheet, second})) << "signal " << signal;
    }

    write("told.ps", {"CM"});
    const std::string told =
        server.client("print --to Plain --ticket Labels '" + (server.root / "told.ps").string() + "'");
    EXPECT_NE(told.find("told is laid out on its template"), std::string::npos) << told;
    EXPECT_EQ(told.find("no longer known"), std::string::npos) << told;
    prints(1);

    // The magenta bar at the right edge is 18 points wide, one pixel at 4 dpi. The first of two
    // touching frames is 5 pixels wide and the page only 4. The pixel that is missing must come
    // from the cyan, so the row begins "CCCCM" and the bar keeps its width.
    std::ofstream(server.root / "border.ps") << "%!PS\n<</PageSize [72 36]>> setpagedevice\n"
                                                "1 0 0 0 setcmykcolor 0 0 72 36 rectfill\n"
                                                "0 1 0 0 setcmykcolor 54 0 18 36 rectfill showpage\n";
    server.client("print --no-wait --to Plain --ticket Labels '" + (server.root / "border.ps").string() + "'");
    EXPECT_NE(pictures(1, 12).begin()->find("/CCCCMCCCM.../"), std::string::npos) << "a line at the edge gets thicker";

    // This stands last because from here on every page for "Plain" is laid out on the template,
    // also without --ticket.
    server.client("set system options-=" + std::to_string(SETTING_FIXED_JOBTICKETS));
    server.client("set pagesetup Plain jobticket_key=Labels");
    print("own.ps", {"CM"}, "--to Plain");
    EXPECT_EQ(pictures(1, 12), TEXTS{sheet}) << "the page set-up's own ticket";
}

// Pages of 2 x 2 inches, with ink in the middle, in a bar from edge to edge, or everywhere.
TEST_F(SheetServer, aTemplateThatCutsInkOffSaysSoOnceForEachSheet)
{
    // The page is 50.8 mm wide and the frame for the bleed 1.607 inches, 40.8 mm. So 5 mm are lost
    // on each side, which counts as bleed and gives no warning.
    const std::string half = R"({"width": 2, "height": 1})", narrow = R"({"width": 1, "height": 2})",
                      small = R"({"width": 1, "height": 1})", bleed = R"({"width": 1.607, "height": 1.607})";
    // Left, bottom, width and height in points, on a page of 144. A frame shows the middle of the
    // page: one of an inch shows 36 to 108, just the square. "across" lies between 60 and 84, so a
    // frame of full width and half height loses nothing of it.
    const std::string square = "36 36 72 72", across = "0 60 144 24", down = "60 0 24 144", all = "0 0 144 144";
    const struct {
        const char* what;
        std::string ink, frames;
        const char* warning;  // a part of it; null: there is none
        // Is added to the command that sets the page set-up up, and the settings stay for later
        // cases. That is why the last case takes the width back that the one before it has set.
        const char* setup = "";
    } cases[] = {
        {"blank edges", square, small, nullptr},
        {"5 mm of bleed on each side", all, bleed, nullptr},
        {"nothing is cut off where the ink is", across, half, nullptr},
        {"left and right", across, narrow,
         R"(51 x 51 mm only the middle is printed, 25 x 51 mm. To print all of it, )"
         R"(give its frames "x_scale": 0.5, "y_scale": 0.5)"},
        {"above and below", down, half, R"("x_scale": 0.5, "y_scale": 0.5)"},
        {"only one of several frames", down, narrow + ',' + half + ',' + small, R"("x_scale": 0.5, "y_scale": 0.5)"},
        {"many frames", all, small + ',' + small + ',' + small, R"("x_scale": 0.5, "y_scale": 0.5)"},
        {"a scaled page", all, R"({"width": 1, "height": 1, "x_scale": 3, "y_scale": 3})",
         R"("x_scale": 0.5, "y_scale": 0.5)"},
        {"a size that no template uses", square, half, "without the size", " image_width=4"},
        {"a logo", square, half, "or logo", R"( image_width=0 print_logo=on 'logo={"path": "lib/logos/nr.png"}')"},
    };
    server.client("switch Raw off");
    for (const auto& c : cases) {
        // The index in the list, T0 to T9, gives each case a template, a ticket and a file of its
        // own.
        const std::string name = std::string("T") + std::to_string(&c - cases);
        server.client(std::string("set pagesetup 'Nested photos' nesting=off") + c.setup);
        std::ofstream(server.root / "frames") << '[' << c.frames << ']';
        std::ofstream(server.root / "ticket") << R"({"flags": 512, "draxel_template_key": ")" << name << "\"}";
        server.client("add draxel-template " + name + ' ' + (server.root / "frames").string());
        server.client("add ticket " + name + ' ' + (server.root / "ticket").string());
        server.client("set ticket " + name + " template_only=on");
        std::ofstream(server.root / (name + ".ps"))
            << "%!PS\n<</PageSize [144 144]>> setpagedevice " << c.ink << " rectfill showpage\n";
        server.client("print --no-wait --to 'Nested photos' --ticket " + name + ' ' +
                      (server.root / (name + ".ps")).string());
        ASSERT_TRUE(listed("print", name)) << c.what;
        // The sheet is drawn a second time for the same page set-up. Its log may still have one
        // warning, not two.
        server.client("move --from Raw 'Nested photos'");  // which renders it anew
        ASSERT_TRUE(listed("print", name)) << c.what;
        const std::vector<KXJOB> sheets = jobsIn(server, QUEUE_PRINT);
        ASSERT_EQ(sheets.size(), 1u);
        ASSERT_EQ(sheets[0].log.size(), c.warning ? 1u : 0u) << c.what;
        const bool is_far_too_large = c.frames.find("x_scale") != std::string::npos;
        EXPECT_EQ(sheets[0].status, is_far_too_large ? JOBSTATUS_WAITING_MEDIA : JOBSTATUS_WAITING) << c.what;
        const std::string said = c.warning ? sheets[0].log[0].text : "";
        // Where no warning is wanted, this looks for an empty text in an empty text and passes;
        // the size of the log was checked before.
        EXPECT_NE(said.find(c.warning ? c.warning : ""), std::string::npos) << c.what << ": " << said;
        // The printer is off, so the sheet would stay and the next case would find two.
        server.client("cancel print");
    }
}

// Between the frames a negative is clear, too. Yellow and black get no film, nor does the logo, which
// templates leave out.
TEST_F(SheetServer, filmsOfATemplateHaveTheDotCurveOfTheirPaper)
{
    std::ofstream(server.root / "half") << R"({"curves": [{"band_type": 4, "table": [0, 50]}]})";
    std::ofstream(server.root / "frames") << R"([{"width": 1, "height": 0.5}, {"x": 1.25, "width": 1, "height": 0.5}])";
    std::ofstream(server.root / "pair") << R"({"flags": 512, "draxel_template_key": "Pair"})";
    const std::string root = server.root;
    server.client("add separation-table Half " + root + "/half");
    server.client("add draxelframe Pair " + root + "/frames");
    server.client("add ticket Pair " + root + "/pair");
    server.client("set ticket Pair template_only=on");
    addFilms();
    std::filesystem::create_directories(server.root / "lib/logos");
    std::ofstream(server.root / "lib/logos/black.ppm") << "P3 1 1 255 0 0 0";
    server.client("set media Film second_separation_table_key=Half");
    server.client("set pagesetup Film negative=on print_logo=on"
                  R"( 'logo={"path": "lib/logos/black.ppm", "width": 0.1, "height": 0.1}')");
    print("shirt.ps", {"CM"}, "--to Film --ticket Pair");
    // In a negative the paper without ink is dark, and the curve takes full ink down to half, 7F.
    // So the cyan film is clear on the left, where the page has its cyan, and the magenta film on
    // the right.
    const std::string halves[] = {std::string("\0\0\x7F\x7F", 4), std::string("\x7F\x7F\0\0", 4)};
    TEXTS films;
    for (const std::string& half : halves) {
        // Two frames of 4 pixels with one between them make 9 pixels a line. The driver's three
        // other inks follow with 9 nulls each, 27 in all, and every film has two such lines.
        const std::string line = half + '\0' + half + std::string(27, '\0');  // the driver has three more inks
        films.insert(line + line);
    }
    EXPECT_EQ(prints(2), films);
}

TEST_F(SheetServer, aMovedPageIsPrintedAsIfItHadComeThere)
{
    const std::string page = " '" + (server.root / "page.ps").string() + "'";
    std::ofstream(server.root / "page.ps") << "%!PS\n<</PageSize [72 36]>> setpagedevice 0 0 9 18 rectfill showpage\n";
    server.client("switch Spare off");
    server.client("set pagesetup Spare profile_target=on");  // would leave out what the others have of their own
    // "Spare" is switched off, so the page is drawn for it and stays in its print queue, from
    // where it can be moved.
    const auto waitAtSpare = [&] {
        server.client("print --no-wait --to Spare" + page);
        ASSERT_TRUE(listed("print", "switched off"));
    };
    // Each setting is one that the page hasn't been drawn with at "Spare". What comes out after
    // the move has to equal what the same file gives when it is printed there directly.
    for (const std::string setting : {"trim=on", "x_scale=2", "jobticket_key=Labels"}) {
        server.client("copy pagesetup Plain Other");
        server.client("set pagesetup Other " + setting);
        server.client("print --no-wait --to Other" + page);
        const TEXTS wanted = prints(1);
        waitAtSpare();
        server.client("move --from Spare Other");
        EXPECT_EQ(prints(1), wanted) << setting;
        // The next round copies "Plain" under the same name, so this one has to go first.
        server.client("remove pagesetup Other");
    }
    print("book.ps", {"CM", "MM"}, "--to Duplex");
    const TEXTS both_sides = prints(1);
    for (const bool held : {true, false}) {
        print("book.ps", {"CM", "MM"}, "--to Spare");
        ASSERT_TRUE(  // while the end of the document is looked for, it can't be moved
            waitUntil([&] { return jobsIn(server, QUEUE_PRINT).size() == 2 && jobsIn(server, QUEUE_IMAGE).empty(); }));
        const std::vector<KXJOB> pages = jobsIn(server, QUEUE_PRINT);
        if (held) server.client("hold " + std::to_string(pages[0].id));
        // The second number is a job that doesn't exist. The client has to name it and still move
        // the document that the first one stands for.
        const std::string move =
            "move --document " + std::to_string(pages[1].id) + " 4000000" + (held ? " Plain" : " Duplex");
        EXPECT_NE(server.client(move).find("job 4000000 isn't moved: it is gone"), std::string::npos);
        if (held) {
            // The first page is held and stays behind, so only the second, all magenta, comes out.
            EXPECT_EQ(pictures(1, 4), (TEXTS{"MMMM/MMMM/"}));
            EXPECT_NE(server.client(move).find("pages are held"), std::string::npos) << "nothing else is left";
        } else {
            EXPECT_EQ(prints(1), both_sides) << "they go together";
        }
        server.client("cancel --document " + std::to_string(pages[0].id));
    }
    waitAtSpare();
    // The document itself is gone now, so a page can be printed only as it was drawn. The template
    // needs it anew, and the move has to be refused without losing the job.
    fs::remove_all(server.root / "spool");
    server.client("set pagesetup Plain jobticket_key=Labels");
    EXPECT_NE(server.client("move --from Spare Plain").find("can't be drawn anew"), std::string::npos);
    EXPECT_NE(server.client("jobs print"), "") << "it stays";
}

TEST_F(SheetServer, aPageOnATemplateAnswersToTheNumberThatItCameWith)
{
    server.client("switch Raw off");
    print("card.ps", {"CM"}, "--to Plain --ticket Labels");
    ASSERT_TRUE(listed("print", "card"));
    // There are three jobs now: the page that came in, which is in the done queue, its place on
    // the template in the nested queue, and the sheet in the print queue. A command to any of the
    // first two has to reach the sheet.
    const std::string id = std::to_string(jobsIn(server, QUEUE_DONE).at(0).id);
    EXPECT_EQ(server.client("hold " + id), "");
    EXPECT_EQ(jobsIn(server, QUEUE_PRINT).at(0).status, JOBSTATUS_HELD);
    const std::string frame = std::to_string(jobsIn(server, QUEUE_NESTED).at(0).id);
    EXPECT_EQ(server.client("release " + frame), "");
    EXPECT_EQ(jobsIn(server, QUEUE_PRINT).at(0).status, JOBSTATUS_WAITING);
    server.client("cancel " + id);
    EXPECT_EQ(server.client("jobs print"), "");
    EXPECT_EQ(server.client("jobs").find("100 %"), std::string::npos) << "nothing of it was printed";
}

TEST_F(SheetServer, filmsAnswerToTheNumberOfTheirPageAndBecomeNoPosters)
{
    addFilms();
    server.client("switch Raw off");
    print("shirt.ps", {"CM"}, "--to Film");
    // The page has cyan and magenta, so it gives two films. The number that the user knows is that
    // of the page, which is done already.
    ASSERT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_PRINT).size() == 2; }));
    const std::string id = std::to_string(jobsIn(server, QUEUE_DONE).at(0).id);
    EXPECT_EQ(server.client("hold " + id), "");
    for (const KXJOB& film : jobsIn(server, QUEUE_PRINT)) EXPECT_EQ(film.status, JOBSTATUS_HELD);
    EXPECT_NE(server.client("move " + id + " Plain").find("film of one colour; print its file once more"),
              std::string::npos);
    // The move was refused, so both films must still be there, and the cancelling below has to
    // take both with the one number.
    EXPECT_EQ(jobsIn(server, QUEUE_PRINT).size(), 2u);
    EXPECT_EQ(server.client("cancel " + id), "");
    EXPECT_EQ(server.client("jobs print"), "");
}

TEST_F(SheetServer, releaseTellsThatANewDriverCantPrintATemplatesSheet)
{
    server.client("switch Raw off");
    print("card.ps", {"CM"}, "--to Plain --ticket Labels");
    ASSERT_TRUE(listed("print", "card"));
    // The sheet was drawn for the old driver and waits for its printer. Medium and printer both
    // name the driver, so both are changed before the printer is on again.
    server.client("set media Roll driver_file_name=pages.so colourspace=1");
    server.client("set printer Raw driver_file_name=pages.so");
    server.client("switch Raw on");
    ASSERT_TRUE(listed("print", "failed"));
    const std::string told = server.client("release " + std::to_string(jobsIn(server, QUEUE_PRINT).at(0).id));
    EXPECT_NE(told.find("print its file once more"), std::string::npos) << told << server.client("jobs");
}

TEST_F(SheetServer, aReleasedPageIsPrintedOnAsManySidesAsItsPageSetupSaysNow)
{
    // The page is meant to fail over its logo in the render queue. There it waits while the set-up
    // is changed, and releasing it has to use the new setting for both sides, not that of the time
    // when it came.
    server.client("set pagesetup Duplex logo='{\"path\": \"lib/logos/none.png\"}'");
    for (const auto& [before, now] : {std::pair{"on", "off"}, {"off", "on"}}) {
        server.client(std::string("set pagesetup Duplex print_logo=on duplex=") + before);
        print("page.ps", {"CM"}, "--to Duplex");
        ASSERT_TRUE(listed("render", "failed"));
        server.client("hold render");  // with all others, for an urgent job
        server.client(std::string("set pagesetup Duplex print_logo=off duplex=") + now);
        server.client("release render");
        // The driver begins a file with "front" only if it is printed on both sides.
        for (const std::string& file : prints(1)) EXPECT_EQ(file.starts_with("front"), now == std::string("on"));
    }
}

TEST_F(SheetServer, aTemplateThatCantBeUsedFailsTheJob)
{
    print("spoiled.ps", {"CM"}, "--to Plain --ticket Spoiled");
    ASSERT_TRUE(listed("autodetect", "failed"));
    EXPECT_NE(server.client("job 1").find("Selected Draxel Template contains invalid frame types for job spoiled"),
              std::string::npos);
    // The ticket now names a template that can be used. The job, the first one of this server, has
    // to read it anew when it is released.
    server.client("set ticket Spoiled draxel_template_key=Labels");
    server.client("release 1");
    EXPECT_TRUE(listed("done", "spoiled")) << "a ticket that was mended counts";

    // The template needs 3 x 4 inches, 12 x 16 pixels, and the sheet has 2 x 1.25 inches, 8 x 5
    // pixels. That comes out only when the sheet is laid out, so the job fails in the nest queue.
    print("large.ps", {"CM"}, "--to Plain --media Sheet --ticket Labels");
    ASSERT_TRUE(listed("nest", "failed"));
    EXPECT_NE(server.log().find("take 12 x 16 pixels, the sheet has 8 x 5"), std::string::npos);
}
