// Sources that the server visits by itself, on a real FTP server.
#include "tests/support/peers.h"
#include "tests/support/shop.h"

#include "kxlib/items/input.h"

#include <csignal>
#include <gtest/gtest.h>
#include <map>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

class Remote : public testing::Test {
protected:
    Remote() { fs::create_directories(ftp.files / "out"); }
    ~Remote() override
    {
        ftp.stop();
        fs::remove_all(ftp.directory);
    }
    static void installPlugin(SHOP& fresh)
    {
        for (const char* const folder : {"lib/inputfilters", "lib/bookfilters"}) {
            fs::create_directories(fresh.root / folder);
            fs::copy(fs::path(KX_TREE).parent_path() / "tests/ftp_source.so", fresh.root / folder);
        }
    }
    void offer(const std::string& name, const std::string& content) const
    {
        std::ofstream(ftp.files / "new") << content;
        fs::permissions(ftp.files / "new", fs::perms(0644));
        fs::rename(ftp.files / "new", ftp.files / "out" / name);
    }
    std::size_t commands(const std::string& command) const { return countOf(contentOf(ftp.log), '"' + command); }

    // Jobs that have come to rest, by name: documents of no known kind fail to be detected and keep their file.
    std::map<std::string, KXJOB> settled(std::size_t awaited)
    {
        std::map<std::string, KXJOB> jobs;
        waitUntil(
            [&] {
                try {
                    for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_ASSET})
                        for (const KXJOB& job : shop.jobs(queue))
                            if (job.status == JOBSTATUS_AVAILABLE ||
                                (job.status == JOBSTATUS_FAILED && !job.log.empty()))
                                jobs[job.name] = job;
                } catch (const SERVERERROR&) {
                }  // it has moved on meanwhile
                return jobs.size() >= awaited;
            },
            60s);
        return jobs;
    }
    void addSource(const std::string& address)
    {
        shop.add<TYPE_INPUTFILTER>(
            "Source",
            {.address = address, .flags = INPUTFILTER_POLLED, .plugin_file_name = "ftp_source.so", .poll_interval = 1});
    }

    FTPSERVER ftp{fs::temp_directory_path() / ("remote_test_" + std::to_string(::getpid())), 200000};
    SHOP shop{SETTING_NO_ASSET_DROP, installPlugin};
};

TEST_F(Remote, fetchesEachFileOnceAndNoneFromAHostilePath)
{
    offer("page one.ps", SHOP::small_page);
    offer("what?*.plt", "plot");
    offer("hostile.list", "out/../../../../escaped/page.ps");
    addSource(ftp.address);
    std::map<std::string, KXJOB> jobs = settled(3);
    ASSERT_EQ(jobs.size(), 3u) << shop.log();
    EXPECT_EQ(jobs["page one.ps"].status, JOBSTATUS_AVAILABLE) << shop.log();
    EXPECT_EQ(shop.client("release asset"), "");
    EXPECT_EQ(shop.jobs(QUEUE_ASSET).at(0).status, JOBSTATUS_AVAILABLE) << "it isn't drawn once more";
    EXPECT_EQ(shop.documentOf(jobs["what?*.plt"]), "plot");
    EXPECT_EQ(jobs["hostile.list"].queue, QUEUE_SPOOL);
    EXPECT_EQ(shell("find " + KXShellWord(shop.root.parent_path()) + " -maxdepth 4 -name escaped 2>/dev/null").output,
              "");
    EXPECT_EQ(commands("CWD .."), 0u);

    EXPECT_EQ(shop.end(SIGTERM), 0);  // what was fetched is remembered
    offer("later.plt", "later");
    shop.start();
    shop.connection = std::make_unique<SERVERCONNECTION>("127.0.0.1", shop.port);
    EXPECT_EQ(settled(4).size(), 4u) << shop.log();
    const std::size_t polls = commands("LIST");
    EXPECT_TRUE(waitUntil([&] { return commands("LIST") >= polls + 2; })) << "polls go on at their interval";
    shop.client("set inputfilter Source poll_interval=2");
    const std::size_t polls_before = commands("LIST");
    EXPECT_TRUE(waitUntil([&] { return commands("LIST") >= polls_before + 2; }));
    std::size_t queued = 0;
    for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_ASSET}) queued += shop.jobs(queue).size();
    EXPECT_EQ(queued, 4u) << "another interval makes nothing new";
    for (const char* const file : {"page one.ps", "what?*.plt", "hostile.list", "later.plt"})
        EXPECT_EQ(commands(std::string("RETR ") + file), 1u) << file;
}

TEST_F(Remote, aConnectionThatDropsIsTriedAgain)
{
    offer("large.plt", std::string(20'000'000, 'x'));  // takes a hundred seconds
    addSource(ftp.address);
    ASSERT_TRUE(waitUntil([&] { return commands("RETR large.plt") == 1; })) << shop.log();
    const std::string log = contentOf(ftp.log);
    const std::size_t process = log.rfind("[pid ", log.find("\"RETR large.plt")) + 5;
    offer("large.plt", "small now");  // the next try would take as long
    ASSERT_EQ(::kill(std::stoi(log.substr(process)), SIGKILL), 0) << "the process of that session";

    std::map<std::string, KXJOB> jobs = settled(1);
    ASSERT_EQ(jobs["large.plt"].queue, QUEUE_AUTODETECT) << shop.log();
    EXPECT_EQ(shop.documentOf(jobs["large.plt"]), "small now");
    EXPECT_EQ(commands("RETR large.plt"), 2u);
}

TEST_F(Remote, aSourceThatHangsHoldsUpNoStop)
{
    KXLISTENER mute;
    mute.open(0, 5);
    addSource("127.0.0.1:" + std::to_string(mute.port()));
    std::optional<KXPEER> poll = mute.accept(60s, ABORTFLAG());
    ASSERT_TRUE(poll);
    EXPECT_EQ(shop.end(SIGTERM, 15s), 0);
    KX_closesocket(poll->socket);
}

TEST_F(Remote, bookListsFollowTheirSource)
{
    const auto books = [&] { return shop.get<TYPE_BOOK>("Shelf").size(); };
    offer("first", "");
    const int id = shop.add<TYPE_BOOKFILTER>("Shelf", {.address = ftp.address,
                                                       .flags = BOOKFILTER_ENABLED | BOOKFILTER_LOG_POLLS,
                                                       .plugin_file_name = "ftp_source.so",
                                                       .poll_interval = 3600})
                       .id;
    ASSERT_TRUE(waitUntil([&] { return shop.get<TYPE_BOOKFILTER>("Shelf").last_poll != 0; })) << shop.log();
    EXPECT_EQ(books(), 1u);

    offer("second", "");
    shop.connection->ask(KXLP_POLL_BOOKFILTER, {SHOP::request({.id = id})});
    EXPECT_TRUE(waitUntil([&] { return books() == 2 && countOf(shop.log(), "Finished poll of Book Shelf") == 2; }))
        << "a client needn't wait for the interval";

    offer("third", "");
    shop.change<TYPE_BOOKFILTER>("Shelf", [](BOOKFILTER& filter) { filter.nice = 1; });
    EXPECT_TRUE(waitUntil([&] { return books() == 3 && countOf(shop.log(), "Finished poll of Book Shelf") == 3; }))
        << "a change makes it due";
    shop.connection->ask(KXLP_DELETE_ITEM, {SHOP::request({.id = id})});
    EXPECT_THROW(books(), SERVERERROR);
}
