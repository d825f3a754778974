/*
 * Puts jobs through disks that are full, low, broken or slow to show freed space, and checks which
 * jobs may go on, give way, fail or are removed. Where a real disk is needed, a small file system
 * is mounted and filled until a known number of bytes is free; where mounting fails, the test is
 * skipped. In many tests the queue is shut down before the mount and started again on it. The
 * expected counts follow from sizes: what is free plus what the leaving jobs occupy has to reach
 * the reserve plus what is asked for.
 */
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/finished_jobs.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/testing/jobs_fixture.h"
#include "kxlib/log/step.h"
#include "kxlib/net/budget.h"
#include "tests/support/file_system.h"
#include "tests/support/small_disk.h"

#include <atomic>
#include <fcntl.h>
#include <memory>
#include <sys/ioctl.h>
#include <thread>

// The names in the current directory become links to directories on the disk, so the relative
// paths of the tests end up there and both kinds of file compete for the same space. A link can't
// be made where a directory stands, so the old one is removed first. This belongs between the
// shutdown of the queue and its new start.
static void putFilesOn(const SMALLDISK& disk)  // documents and pages
{
    for (const char* const directory : {"spool", "raster"}) {
        fs::create_directory(disk.path / directory);
        fs::remove_all(directory);
        fs::create_directory_symlink(disk.path / directory, directory);
    }
}

TEST_F(Jobs, aPageThatFindsNoRoomIsTriedAloneBeforeItFails)
{
    const KXJOB first = jobIn(QUEUE_IMAGE, 1), second = jobIn(QUEUE_IMAGE, 2);
    for (const KXJOB& job : {first, second}) KXJobAddToQueue(job);
    {
        // Both writers live until the end of the block, so neither had the disk to itself. Lack of
        // room then proves nothing about the size of a page, and both may try again. While the
        // second writer lives, the first can't have its try alone.
        KXPAGEWRITER one(first), other(second);
        EXPECT_TRUE(one.mayTryAgain(first) && other.mayTryAgain(second)) << "they shared the disk";
        EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(first)) << "it gets the disk to itself";
    }
    EXPECT_TRUE(KXRoomForSteps(QUEUE_IMAGE)(first));
    EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(second)) << "the first one is about to begin";
    {
        KXPAGEWRITER one(first), other(second);
        EXPECT_TRUE(one.mayTryAgain(first)) << "another began beside it all the same";
    }

    // The temporary writer lives just as long as the loop's condition, so a try begins and ends
    // with no other writer beside it. Ten tries are the limit, and reaching it means that the page
    // wasn't given up.
    const auto triesUntilItFails = [&] {
        int tries = 1;
        while (tries < 10 && KXPAGEWRITER(first).mayTryAgain(first)) ++tries;
        return tries;
    };
    // What counts is whether anything can still leave the disk. A job waiting for its printer
    // will, so the page keeps waiting; once the same job is held, nothing is on its way out and
    // the page has to fail within three tries.
    KXJobAddToQueue(jobIn(QUEUE_PRINT, 3));
    EXPECT_EQ(triesUntilItFails(), 10) << "a job that is still to be printed will leave room";
    KXJobSetStatus(3, JOBSTATUS_HELD);
    EXPECT_LT(triesUntilItFails(), 4) << "nobody will";
}

TEST_F(Jobs, pagesGiveWayOnALowDisk)
{
    // The queue is stopped before the disk is mounted over its directory and started again
    // afterwards, so that it begins with the directory as it is now.
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "raster", "40m");  // of which 5 MB are the reserve
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    const auto page = [&](unsigned id, int printer, JOBSTATUS status = JOBSTATUS_WAITING) {
        KXJOB job = withFile(jobIn(QUEUE_PRINT, id, status), file("spool/" + std::to_string(id)), 7);
        job.printer_id = printer;
        job.document = id;
        job.document_page = 1;
        job.size = 1 << 20;
        job.waits_for = "the printer";
        job.output_pages = {{.type = PAGE_PRINT,
                             .files = {{.path = file("raster/" + std::to_string(id), std::string(job.size, 'x'))}}}};
        KXJobAddToQueue(job);
    };
    // Printer 1 gets a held page, one that is being printed and four that wait; printer 2 has a
    // single page, which is therefore its next one. These roles decide who gives way: the held
    // page first, then waiting pages from the back, but neither the active one nor a printer's
    // next.
    page(1, 1, JOBSTATUS_HELD);
    page(2, 1, JOBSTATUS_ACTIVE);
    for (const unsigned id : {3, 4, 5, 6}) page(id, 1);
    page(7, 2);
    KXJOB next = jobIn(QUEUE_IMAGE, 8), last = jobIn(QUEUE_IMAGE, 9);
    next.printer_id = next.document = 3;
    last.printer_id = 1;
    last.document = 9;
    for (const KXJOB& job : {next, last}) KXJobAddToQueue(job);
    // Leaves 2.5 MiB free, well below the reserve. A page frees 1 MiB: two would bring 4.5 MiB,
    // which is still less than 5 MB, and three bring 5.5 MiB. So exactly three pages have to give
    // way. The temporary stream closes at the end of the statement, so all its bytes are written
    // before the disk is looked at.
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - (5 << 19), 'x');

    const auto room = KXRoomForSteps(QUEUE_IMAGE);
    EXPECT_TRUE(room(next)) << "its printer has nothing else";
    std::vector<unsigned> gave_way;
    // The two new jobs wait in this queue as well; their ids are 8 and 9, so the comparison leaves
    // the pages that were sent back to it.
    for (const auto& job : KXJobGetGenericQueue(QUEUE_IMAGE))
        if (job->id < next.id) gave_way.push_back(job->id);
    EXPECT_EQ(gave_way, (std::vector{1u, 5u, 6u})) << "the held one, and then the last ones";
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, JOBSTATUS_HELD);
    EXPECT_EQ(KXJobFindByJobIDReadonly(5)->waits_for, "") << "it has nothing to do with a printer for now";
    // Another 1 MiB takes the 5.5 MiB down to 4.5 MiB, so the disk is low again. This time the
    // asking page is itself the last of printer 1, and nothing behind it could give way.
    std::ofstream(disk.otherData(), std::ios::app) << std::string(1 << 20, 'x');
    EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(last)) << "all others are before it";

    fs::remove(disk.otherData());
    // Asks for a new function each time, since one that was obtained earlier goes by the look at
    // the disk that it had then.
    const auto mayBegin = [](const KXJOB& job) { return KXRoomForSteps(QUEUE_IMAGE)(job); };
    EXPECT_TRUE(mayBegin(*KXJobFindByJobIDReadonly(5)));
    {
        const KXPAGEWRITER one(next);
        // The writer of the other page is still alive, so this try wasn't alone and the page is to
        // wait for one that is. Its temporary writer lasts until the whole expression is
        // evaluated, and the second half is asked while both are writing.
        EXPECT_TRUE(KXPAGEWRITER(last).mayTryAgain(last) && !mayBegin(last));
        EXPECT_FALSE(mayBegin(*KXJobFindByJobIDReadonly(5))) << "somebody waits for the disk to himself";
    }
    EXPECT_TRUE(mayBegin(last));
    // Begins and ends a step at once, which uses up the try alone. The braces matter: with
    // parentheses the statement would declare a variable of that name instead of making a
    // temporary.
    KXPAGEWRITER{last};  // he has had it, and the others go on

    // A page whose printer waits for other media gives way too, but it ends up held and keeps its
    // reason, unlike page 5 above, whose reason was cleared. The flag records that its printing
    // was cut off.
    KXJobSetStatus(4, JOBSTATUS_WAITING_MEDIA);
    ASSERT_EQ(KXJobGiveWay(4), 0);
    const auto too_wide = KXJobFindByJobIDReadonly(4);
    EXPECT_EQ(std::pair(too_wide->status, too_wide->waits_for), std::pair(JOBSTATUS_HELD, std::string("the printer")));
    EXPECT_TRUE(too_wide->flags2 & JOB2_CUT_OFF) << "whoever releases it isn't asked again";
}

TEST_F(Jobs, aLowDiskKeepsTheRoomThatItHas)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "raster", "40m");  // of which 5 MB are the reserve
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    // 4 MiB are free, less than the reserve, so the answer has to be that room is lacking. The
    // question is how it is found out: asking mustn't occupy space itself, not even for a moment.
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - (4 << 20), 'x');
    const std::uintmax_t left = fs::space(disk.path).available;
    std::uintmax_t least = left;
    std::atomic<bool> is_over = false;
    // Looks at the free space without a pause while the main thread asks a hundred times, so that
    // a short dip is likely to be caught. The minimum is a plain variable: this thread alone
    // touches it until the join, and it is read after that.
    std::thread others([&] {
        while (!is_over) least = std::min(least, fs::space(disk.path).available);
    });
    for (int look = 0; look < 100; ++look) EXPECT_TRUE(KXPagesLackRoom());
    is_over = true;
    others.join();
    EXPECT_EQ(least, left) << "a page that is written meanwhile would find no room";
}

// A printer is off, and the pages of a long document fill the disk.
TEST_F(Jobs, pagesGiveWayToDocumentsThatArrive)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "disk", "40m");  // documents leave 10 MB free
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    putFilesOn(disk);
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    constexpr std::size_t megabyte = 1 << 20;
    for (unsigned id = 1; id <= 10; ++id) {
        KXJOB job = withFile(jobIn(QUEUE_PRINT, id), file("spool/" + std::to_string(id)), 7);
        job.printer_id = job.document = 1;
        job.document_page = id;
        // Half a MiB for the page and as much for its preview, so a job that gives way brings 1
        // MiB, provided that both files go.
        job.size = megabyte / 2;
        const std::string path = "raster/" + std::to_string(id), half(job.size, 'x');
        job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = file(path, half)}}}};
        job.rendered_preview = file(path + ".preview", half);
        KXJobAddToQueue(job);
    }
    // The old filling is removed before the free space is measured; otherwise its own size would
    // be missing from the calculation and more than intended would stay free.
    const auto leave = [&](std::size_t free) {
        fs::remove(disk.otherData());
        std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - free, 'x');
    };
    EXPECT_TRUE(KXARRIVAL("10.0.0.1").take(0, 15 * megabyte)) << "half of the disk is free, since pages go";
    // 13.5 MiB are free and the pages could bring at most 10 more, together 23.5. Half of that is
    // 11.75 MiB, so a sender who wants 12 is refused although 12 would fit at this moment.
    leave(13 * megabyte + megabyte / 2);
    EXPECT_FALSE(KXARRIVAL("10.0.0.1").take(0, 12 * megabyte)) << "half of what other files leave is for others";
    // With 5 MiB free, 10 more for a document and 10 to be left over can't be reached even if all
    // ten pages went, so none is touched. For 1 MiB the goal is about 11: six pages have to go,
    // and four stay.
    leave(5 * megabyte);
    EXPECT_FALSE(KXHasRoomToReceive("spool", 10 * megabyte));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT).size(), 10u) << "none goes for what all of them couldn't make room for";
    EXPECT_TRUE(KXHasRoomToReceive("spool", megabyte));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT).size(), 4u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->queue, QUEUE_PRINT) << "the printer's next one stays";
    const auto room = KXRoomForSteps(QUEUE_IMAGE);
    for (const auto& page : KXJobGetGenericQueue(QUEUE_IMAGE)) EXPECT_TRUE(room(*page)) << page->name;
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT).size(), 4u) << "they need no more than is free again";
}

TEST_F(Jobs, pagesDontAllGiveWayWhileZfsHidesTheirRoom)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "disk", "40m");
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    putFilesOn(disk);
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    std::vector<std::ifstream> open;  // their room shows when nobody has them open any more
    for (unsigned id = 1; id <= 10; ++id) {
        KXJOB job = withFile(jobIn(QUEUE_PRINT, id), file("spool/" + std::to_string(id)), 7);
        job.printer_id = 1;
        job.document = id;
        job.document_page = 1;
        job.size = 1 << 20;
        const std::string path = file("raster/" + std::to_string(id), std::string(job.size, 'x'));
        // A file that is deleted while it is open keeps its blocks until it is closed. These
        // streams thus delay the moment at which the free space grows.
        open.emplace_back(path);
        job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = path}}}};
        KXJobAddToQueue(job);
    }
    // 10 MiB are free, and 3 MiB are to arrive while 10 MB stay free. Three pages of 1 MiB are
    // enough, hence seven remain. Whoever went by the free space alone would see no gain after the
    // third and send away the rest.
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - (10 << 20), 'x');
    file_system = 0x2fc12fc1;
    // Closes the files while the call below is still waiting for their room. The thread is
    // declared after the vector, so it is joined before the vector is destroyed. The main thread
    // doesn't touch the streams meanwhile.
    const std::jthread shows([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        open.clear();
    });
    EXPECT_TRUE(KXHasRoomToReceive("spool", 3 << 20)) << "documents leave 10 MB free";
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT).size(), 7u);
    file_system = 0;
}

TEST_F(Jobs, aPageGetsItsLastTryOnADiskThatJobsMakeLow)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "raster", "40m");  // of which 5 MB are the reserve
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    const struct {
        const char* what;
        // Both rows add up to 36 of the 40 MiB and leave equally little. The difference is who
        // occupies it. Jobs that can't leave won't make room by waiting, so the page gets its last
        // try and then fails; other data may go away, so the page waits and isn't given up.
        unsigned page_size, others;  // megabytes
        bool is_tried;
    } cases[] = {{"by themselves", 36, 0, true}, {"with other data", 10, 26, false}};
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB page = jobIn(QUEUE_RENDER, ++id);
        page.size = c.page_size << 20;
        page.output_pages = {
            {.type = PAGE_IMAGED, .files = {{.path = file("raster/page", std::string(page.size, 'x'))}}}};
        KXJobAddToQueue(page);
        std::ofstream(disk.otherData()) << std::string(c.others << 20, 'x');
        EXPECT_TRUE(KXPAGEWRITER(page).mayTryAgain(page)) << c.what;
        EXPECT_EQ(KXRoomForSteps(QUEUE_RENDER)(page), c.is_tried) << c.what;
        EXPECT_EQ(KXPAGEWRITER(page).mayTryAgain(page), !c.is_tried) << c.what;
        KXJobRemove(id);
        fs::remove("raster/page");
    }
}

// The second side of the second sheet is still to come.
TEST_F(Jobs, aSheetOfBothSidesGetsTheRoomOfLaterOnes)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "raster", "40m");  // of which 5 MB are the reserve
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    for (const unsigned id : {1, 2, 3}) {
        KXJOB page = withFile(jobIn(QUEUE_DUPLEX, id), file("spool/document"), 7);
        page.printer_id = page.document = 1;
        page.document_page = id;
        // Three pages of 12 MiB take 36 MiB and make the disk low. Pages 1 and 2 are the two sides
        // of one sheet, so page 2 has to stay for page 1 to be of use. Page 3 begins a later
        // sheet, and its 12 MiB are enough.
        page.size = 12 << 20;
        page.output_pages = {{.type = PAGE_DUPLEX,
                              .files = {{.path = file("raster/" + std::to_string(id), std::string(page.size, 'x'))}}}};
        KXJobAddToQueue(page);
    }
    const auto first = KXJobFindByJobIDReadonly(1);
    EXPECT_TRUE(KXPAGEWRITER(*first).mayTryAgain(*first));
    EXPECT_TRUE(KXRoomForSteps(QUEUE_DUPLEX)(*first));
    EXPECT_EQ(KXJobFindByJobIDReadonly(2)->queue, QUEUE_DUPLEX);
    EXPECT_EQ(KXJobFindByJobIDReadonly(3)->queue, QUEUE_IMAGE);
}

TEST_F(Jobs, aDocumentOfADeletedPrinterHoldsUpNoOtherOfItsSender)
{
    const std::string sender = "10.0.0.1";
    const auto add = [&](KXJOB job, KXKEY_ELEMENT printed_with) {
        job.sender = sender;
        job.pagesetup_key = printed_with;
        EXPECT_EQ(KXJobAddToQueue(job), 0);
    };
    unsigned id = 0;
    while (id < 50) add(jobIn(QUEUE_AUTODETECT, ++id, JOBSTATUS_FAILED), pagesetup);
    // This key differs from the fixture's and stands for the printer that is gone. The job waits
    // before the one that is asked about and has the same sender, so it would block it if it
    // counted. The fifty failed ones before it mustn't count either.
    add(jobIn(QUEUE_AUTODETECT, ++id), {1, 1});
    add(withFile(jobIn(QUEUE_SPOOL, ++id, JOBSTATUS_ACTIVE), file("spool/next"), 7), pagesetup);
    EXPECT_TRUE(KXARRIVAL(sender).moveOn(id));
}

TEST_F(Jobs, assetsThatAreKeptCountForFurtherOnes)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "disk", "40m");
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    putFilesOn(disk);
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    constexpr std::size_t megabyte = 1 << 20;
    // A few bytes that were sent became a large picture.
    KXJOB asset = withFile(jobIn(QUEUE_ASSET, 1, JOBSTATUS_AVAILABLE), file("spool/asset"), 7);
    asset.sender = "10.0.0.1";
    asset.sent_size = 7;
    asset.document_page = 1;
    // What the asset occupies is what counts, not the 7 bytes that were sent. 18 MiB and the 8
    // that are asked for make 26, more than half of the disk; by the bytes sent, the same request
    // would have passed. The other two rows show that this limit is for assets of this sender, not
    // for documents.
    asset.size = 18 * megabyte;
    asset.output_pages = {
        {.type = PAGE_IMAGED, .files = {{.path = file("raster/asset", std::string(asset.size, 'x'))}}}};
    KXJobAddToQueue(asset);

    const struct {
        const char *what, *sender;
        KXARRIVAL::KIND kind;
        bool is_taken;
    } cases[] = {
        {"another one", "10.0.0.1", KXARRIVAL::ASSET, false},
        {"a document", "10.0.0.1", KXARRIVAL::DOCUMENT, true},
        {"an asset of somebody who has logged in", "", KXARRIVAL::ASSET, true},
    };
    for (const auto& c : cases) EXPECT_EQ(KXARRIVAL(c.sender, c.kind).take(0, 8 * megabyte), c.is_taken) << c.what;
}

TEST_F(Jobs, documentsOnSheetsCountForTheirSender)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "disk", "40m");
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    putFilesOn(disk);
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    constexpr std::size_t megabyte = 1 << 20;
    KXJOB sheet = jobIn(QUEUE_PRINT, 9);
    // Both pages name the same file and its full size, and the sheet refers to them by their ids
    // in page_number. They have left their own queue, yet their document still counts for its
    // sender while the sheet waits to be printed.
    for (const unsigned id : {1, 2}) {  // pages of one document
        KXJOB page = withFile(jobIn(QUEUE_DUPLEXED, id), "spool/document", 18 * megabyte);
        page.sender = "10.0.0.1";
        page.sent_size = 18 * megabyte;
        page.document = 1;
        KXJobAddToQueue(page);
        sheet.output_pages.push_back({.type = PAGE_DUPLEX, .page_number = id});
    }
    KXJobAddToQueue(sheet);
    file("spool/document", std::string(18 * megabyte, 'x'));
    EXPECT_FALSE(KXARRIVAL("10.0.0.1").take(0, 8 * megabyte));
    // The file occupies 18 MiB once. Counted for both pages it would come to 36 of the 40 MiB, and
    // even this small document of another sender would be refused.
    EXPECT_TRUE(KXARRIVAL("10.0.0.2").take(0, megabyte)) << "one document, not two";
}

TEST_F(Jobs, waitWhileADiskRefusesAllWrites)
{
    const KXJOB page = jobIn(QUEUE_IMAGE, 1);
    KXJobAddToQueue(page);
    fs::create_directory("raster");
    // What a failing disk does to its file system. Much is free there, and no flag says that nobody can use it.
    const auto abort = [] { return std::system("mount -o remount,abort raster"); };
    const auto shutDown = [] {
        const std::uint32_t at_once = 2;
        const UniqueFd disk(::open("raster", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        return ::ioctl(disk.get(), _IOR('X', 125, std::uint32_t), &at_once);  // EXT4_IOC_SHUTDOWN
    };
    const struct {
        std::function<int()> fail;
        const char* why;
    } cases[] = {{abort, "Read-only file system"}, {shutDown, "Input/output error"}};
    for (const auto& c : cases) {
        // A new file system is made for each case, because the one before has been put out of use
        // for good.
        if (std::system("truncate -s 40M disk && /sbin/mkfs.ext4 -qF disk && mount -o loop disk raster") != 0)
            GTEST_SKIP() << "no file system can be mounted here";
        EXPECT_EQ(c.fail(), 0) << c.why;
        EXPECT_FALSE(KXRoomForSteps(QUEUE_RENDER)(jobIn(QUEUE_RENDER, 2))) << "its imaged page can't be read";
        // On a disk that is merely full, a page without hope fails within three tries, as the
        // first test shows. Five tries in a row that end with waiting show that a disk that
        // refuses writes isn't mistaken for one that is too small.
        for (int tries = 0; tries < 5; ++tries) EXPECT_TRUE(KXPAGEWRITER(page).mayTryAgain(page));
        EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(page));
        EXPECT_EQ(KXWhyNotWritable("raster"), std::string("Cannot write to raster: ") + c.why);
        ::umount2("raster", MNT_DETACH);
        // With the broken file system detached, the plain directory beneath it is visible again
        // and can be written to. No restart is needed for the queue to notice.
        EXPECT_TRUE(KXRoomForSteps(QUEUE_IMAGE)(page)) << "it goes on at once";
    }
}

TEST_F(Jobs, aFailedWriteTellsWhetherTheDiskWasFull)
{
    for (const bool full : {true, false}) {
        const KXSTEPLOG log(1);
        // The device takes the text into the stream's buffer without complaint and reports that it
        // is full when the buffer is flushed. So the lack of room first shows on closing, and the
        // log, which has to exist by then, must learn the cause there.
        KXFILE written = KX_fopen(full ? "/dev/full" : file("spool/page"), "wb");
        std::fputs("page", written.get());
        EXPECT_EQ(KX_fclose(written) != 0, full);
        EXPECT_EQ(log.cause(), full ? FAILURE_NO_ROOM : FAILURE_OF_ITS_OWN);
    }
}

TEST_F(Jobs, finishedOnesGoByAgeAndForRoom)
{
    const std::int64_t now = std::time(nullptr), day = 86400;
    const struct {
        const char* what;
        KXQUEUE queue;
        int age;
        const char* received;
        bool stays_by_age, stays_for_room;
    } cases[] = {
        {"old", QUEUE_DONE, 4, "spool/old", false, false},
        {"old, but still to be printed", QUEUE_PRINT, 4, "spool/waiting", true, true},
        {"without files", QUEUE_DONE, 2, nullptr, true, true},
        {"a page of a document", QUEUE_NESTED, 2, "spool/document", true, false},
        {"its other page", QUEUE_DUPLEXED, 2, "spool/document", true, false},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB job = jobIn(c.queue, ++id);
        job.done_time = now - c.age * day;
        KXJobAddToQueue(c.received ? withFile(job, file(c.received), 7) : job);
    }
    const auto configure = [](const char* text) { KXReadConfiguration(file("etc/kx.conf", text)); };
    // With no reserve to fill, age alone decides: four days are more than three, so the finished
    // job goes, while the one still to be printed stays however old it is.
    configure("keep_finished_days = 3\nfree_space_reserve = 0");
    KXJobMakeRoom();
    // Zero days switch the rule of age off rather than making everything too old: job 4, finished
    // two days ago, is still there after the next pass.
    configure("keep_finished_days = 0");
    id = 0;
    for (const auto& c : cases) EXPECT_EQ(KXJobFindByJobIDReadonly(++id) != nullptr, c.stays_by_age) << c.what;
    EXPECT_FALSE(KXRoomToReceive("spool", 0, std::uint64_t{1} << 62));
    KXJobMakeRoom(std::uint64_t{1} << 60);
    EXPECT_TRUE(KXJobFindByJobIDReadonly(4)) << "none goes for what all of them couldn't make room for";
    // More than any disk has, so all that may go does go. The job without files stays, since its
    // removal would bring no room, and so does the one that waits for its printer.
    configure("free_space_reserve = 1e9");
    KXJobMakeRoom();
    id = 0;
    for (const auto& c : cases) {
        EXPECT_EQ(KXJobFindByJobIDReadonly(++id) != nullptr, c.stays_for_room) << c.what;
        EXPECT_TRUE(!c.received || fs::exists(c.received) == c.stays_for_room) << c.what;
    }
}

class FinishedJobs : public Jobs {
protected:
    static std::vector<std::string> add(unsigned count)  // gives their documents, of 2 MB each
    {
        std::vector<std::string> documents;
        for (unsigned id = 1; id <= count; ++id) {
            documents.push_back(file("spool/" + std::to_string(id), std::string(2'000'000, 'x')));
            KXJobAddToQueue(withFile(jobIn(QUEUE_DONE, id), documents.back(), 2'000'000));
        }
        return documents;
    }
};

TEST_F(FinishedJobs, dontAllGoWhileBtrfsHidesTheirRoom)
{
    // A shared_ptr calls its deleter even for a null pointer, so the disk is unmounted on every
    // way out of the test, including the skip.
    const std::shared_ptr<void> at_the_end(nullptr, [](void*) { ::umount2("spool", MNT_DETACH); });
    fs::create_directory("spool");
    if (std::system("exec 2>/dev/null; truncate -s 200M disk && mkfs.btrfs -q disk && mount -o loop disk spool") != 0)
        GTEST_SKIP() << "no such disk can be made here";
    add(10);
    ::sync();
    const double free = static_cast<double>(GetFreeDiskSpace("spool"));
    // The reserve is set 3 MB above what is free now. One document of 2 MB is too little and two
    // are enough, so eight of ten stay. The files are synced before measuring, so that pending
    // writes don't falsify the number.
    KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = " + std::to_string((free + 3e6) / 1e9)));
    EXPECT_TRUE(makeRoomIn("spool", 0));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_DONE).size(), 8u);
    EXPECT_LT(GetFreeDiskSpace("spool"), free + 1e6) << "jobs that have room needn't wait for the disk";

    KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 0"));
    // Asks once more for 3 MB above the first measurement. The two jobs that went have already
    // given up 4 MB, which has to be counted even if the disk doesn't show it yet; so nobody else
    // goes.
    EXPECT_TRUE(makeRoomIn("spool", static_cast<std::uint64_t>(free + 3e6)));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_DONE).size(), 8u);
}

// As a file does that somebody has open.
TEST_F(FinishedJobs, dontAllGoWhileZfsHidesTheirRoom)
{
    const SMALLDISK disk(root / "spool", "40m");
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    std::vector<std::ifstream> open;
    for (const std::string& document : add(10)) open.emplace_back(document);
    // 1.5 MB are free and the reserve is 3 MB, so one document of 2 MB has to go. The second round
    // finds the same free space, since the deleted file is still open, and has to remember those 2
    // MB instead of removing another job.
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - 1'500'000, 'x');
    file_system = 0x2fc12fc1;
    for (int i = 0; i < 2; ++i) {
        makeRoomIn("spool", 0);
        EXPECT_EQ(KXJobGetGenericQueue(QUEUE_DONE).size(), 9u) << "3 MB are the reserve";
    }
    const std::jthread shows([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        open.clear();
    });
    // Reserve and request come to 7 MB. The 1.5 MB that are free and the 2 MB on their way make
    // 3.5, so two more documents are needed and seven stay. The call succeeds once the thread has
    // closed the files.
    EXPECT_TRUE(makeRoomIn("spool", 4'000'000));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_DONE).size(), 7u);
    file_system = 0;
}

TEST_F(Jobs, finishedOnesGoForRoomOnADiskOfLayersToo)
{
    const SMALLDISK upper(root / "upper", "1m");
    // An overlay needs its upper and its work directory on the same file system, so both lie on
    // the small disk, and they are made after it is mounted.
    for (const char* const folder : {"lower", "upper/files", "upper/work"}) fs::create_directory(folder);
    fs::create_directory("spool");
    const char* const layers = "lowerdir=lower,upperdir=upper/files,workdir=upper/work";
    if (::mount("overlay", "spool", "overlay", 0, layers) != 0) GTEST_SKIP() << "no file system can be mounted here";
    KXJobAddToQueue(withFile(jobIn(QUEUE_DONE, 1), file("spool/old"), 7));
    KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 1e9"));
    KXJobMakeRoom();
    EXPECT_FALSE(KXJobFindByJobIDReadonly(1));
    ::umount2("spool", MNT_DETACH);
}

TEST_F(Jobs, ofASheetStayUntilItIsPrinted)
{
    constexpr unsigned page = 1, film = 2, first_sheet = 3, last_sheet = 4;
    for (const unsigned id : {page, film}) {
        const std::string name = std::to_string(id);
        KXJOB job = withFile(jobIn(QUEUE_NEST, id), file("spool/" + name), 7);
        job.document_page = 1;
        if (id == film) job.flags = JOB_SEPARATED;  // it can't be made again
        // One second after the epoch is far beyond three days. If the age of the pages themselves
        // counted, the first pass would remove them; instead they stay as long as a sheet needs
        // them.
        job.done_time = 1;                          // it was rendered long ago
        job.output_pages = {{.type = PAGE_NEST, .files = {{.path = file("raster/" + name)}}}};
        KXJobAddToQueue(job);
    }
    std::vector<KXJOB> sheets;
    for (const unsigned id : {first_sheet, last_sheet})
        sheets.emplace_back(jobIn(QUEUE_PRINT, id)).output_pages = {{.type = PAGE_NEST, .page_number = page},
                                                                    {.type = PAGE_NEST, .page_number = film}};
    // The pages move on and the sheets that show them are added in one call, so the pages don't
    // stand there as finished without a sheet that refers to them.
    KXJobsChange({{.id = page, .to = along_its_route}, {.id = film, .to = along_its_route}}, sheets);

    const auto left = [] { return KXJobGetGenericQueue(QUEUE_NESTED).size(); };
    const auto leftOnAFullDisk = [&] {
        KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 1e9"));
        KXJobMakeRoom();
        return left();
    };
    const auto leftAfterThreeDays = [&] {
        KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 0\nkeep_finished_days = 3"));
        KXJobMakeRoom();
        return left();
    };
    // A snapshot from before the disk runs full. The page then loses its raster file but stays in
    // its queue, so a change that rests on this snapshot is refused.
    const auto drawn = KXJobFindByJobIDReadonly(page);
    EXPECT_EQ(leftAfterThreeDays(), 2u);
    EXPECT_EQ(leftOnAFullDisk(), 2u);
    EXPECT_FALSE(fs::exists("raster/1")) << "it can be made again";
    EXPECT_EQ(KXJobsChange({{.id = page, .to = QUEUE_RENDER, .seen = drawn}}), -1) << "it must be";
    EXPECT_TRUE(fs::exists("raster/2") && fs::exists("spool/1"));
    take(last_sheet);
    restartAfterCrash();
    EXPECT_EQ(leftAfterThreeDays(), 2u);
    EXPECT_EQ(leftOnAFullDisk(), 2u);
    KXJobPushNextQueue(first_sheet);
    EXPECT_EQ(leftAfterThreeDays(), 2u) << "the other sheet is still to be printed";
    EXPECT_EQ(leftOnAFullDisk(), 2u);
    KXJobPushNextQueue(last_sheet);
    EXPECT_EQ(leftAfterThreeDays(), 2u) << "the days begin with its end";
    EXPECT_EQ(leftOnAFullDisk(), 0u);
}

// Pages of the documents 1 and 2 share sheet 3.
TEST_F(Jobs, areRememberedByTheirDocumentWhenTheyAreGone)
{
    const auto add = [](KXQUEUE queue, unsigned id, unsigned document) {
        KXJOB job = jobIn(queue, id);
        job.document = document;
        if (id == 3) job.output_pages = {{.type = PAGE_NEST, .page_number = 1}, {.type = PAGE_NEST, .page_number = 2}};
        KXJobAddToQueue(job);
    };
    add(QUEUE_NESTED, 1, 1);
    add(QUEUE_NESTED, 2, 2);
    add(QUEUE_DONE, 3, 3);
    add(QUEUE_RENDER, 4, 2);
    add(QUEUE_IMAGE, 5, 2);
    KXJobRemove(5);  // the document has no such page
    // The sheet goes first, while both its pages are there, and is remembered for the documents of
    // both. What is kept is the queue in which a job ended. Job 5, which was removed rather than
    // cancelled, leaves no trace.
    for (const unsigned id : {3, 2, 4}) KXJobCancel(id);

    using ENDS = std::map<unsigned, KXQUEUE>;
    const auto endsOf = [](unsigned document) {
        ENDS ends;
        for (const auto& job : goneJobsOf(document)) ends[job->id] = job->queue;
        return ends;
    };
    EXPECT_EQ(endsOf(1), (ENDS{{3, QUEUE_DONE}})) << "its page is still there";
    EXPECT_EQ(endsOf(2), (ENDS{{2, QUEUE_NESTED}, {3, QUEUE_DONE}, {4, QUEUE_RENDER}}));
}

TEST_F(Jobs, keepTheirFilesWhileACopyWaitsForAnotherSheet)
{
    KXJOB page = withFile(jobIn(QUEUE_NEST, 1), file("spool/1"), 7), sheet = jobIn(QUEUE_PRINT, 2);
    page.document_page = 1;
    page.output_pages = {{.type = PAGE_NEST, .files = {{.path = file("raster/1")}}}};
    sheet.output_pages = {{.type = PAGE_NEST, .page_number = 1}};
    KXJobAddToQueue(page);
    KXJobsChange({{.id = 1, .to = along_its_route}}, {sheet});
    KXJobMakeRoom(std::uint64_t{1} << 60);  // it is found, but that is too much to ask
    // Another copy sends the page back to be nested, after the pass above had found that its file
    // could go. The next pass mustn't rely on that finding: the file is needed for a further
    // sheet.
    KXJobsChange({{.id = 1, .to = QUEUE_NEST}});
    KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 1e9"));
    KXJobMakeRoom();
    EXPECT_TRUE(fs::exists("raster/1"));
}

TEST_F(Jobs, goOnWithAFullDisk)
{
    KXShutdownJobQueue();
    if (::mount("tmpfs", root.c_str(), "tmpfs", 0, "size=60m") != 0)
        GTEST_SKIP() << "no file system can be mounted here";
    // The process still stands in the directory beneath the mount, so it has to enter the path
    // again for relative names to reach the new file system.
    fs::current_path(root);
    for (const char* const directory : {"spool", "raster", "lib"}) fs::create_directory(directory);
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);

    unsigned id = 0;
    const std::string megabyte(1 << 20, 'x');
    while (GetFreeDiskSpace("spool") > (1 << 20)) {
        KXJOB job = jobIn(QUEUE_DONE, ++id);
        job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = file("raster/" + std::to_string(id), megabyte)}}}};
        if (KXJobAddToQueue(job) != 0) break;
    }
    ASSERT_GT(id, 20u);
    file("spool/fill", std::string(static_cast<std::size_t>(GetFreeDiskSpace("spool")), 'x'));
    const unsigned finished = id;

    // Each update writes more than there is room for; the reserve is used up, and then memory holds.
    for (int i = 0; i < 40; ++i) {
        const auto grow = [i](KXJOB& job) {
            // A profile of 1 MiB with other bytes each time makes every update large and different
            // from the last. The filling below then takes what may have become free, so that the
            // next update meets a full disk again.
            job.input_pages = {{.icc_profile = std::vector<unsigned char>(1 << 20, static_cast<unsigned char>(i))}};
            job.copies = static_cast<unsigned>(i);
        };
        ASSERT_EQ(KXJobUpdate(1, grow), 0);
        std::ofstream("spool/fill", std::ios::app) << megabyte;
    }
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->copies, 39u);
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, 1000)), -1) << "a new job finds no room";

    KXJobMakeRoom(20 << 20);
    EXPECT_GE(GetFreeDiskSpace("spool"), 20 << 20);
    EXPECT_FALSE(KXJobFindByJobIDReadonly(2)) << "the oldest went";
    EXPECT_TRUE(KXJobFindByJobIDReadonly(finished)) << "the newest stay";
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, 1000)), 0);
    // Shows that the accepted job and the newest finished one were really written to the disk, and
    // weren't just held in memory.
    restart();
    EXPECT_TRUE(KXJobFindByJobIDReadonly(1000));
    EXPECT_TRUE(KXJobFindByJobIDReadonly(finished));

    KXJOB imaged = jobIn(QUEUE_IMAGE, 1001);
    // One page of this size fits, but two need 4 MiB more than is free: with 20 MiB free the size
    // is 12. So finished jobs have to make room as soon as the imaged page moves on to be
    // rendered.
    imaged.size = static_cast<std::uint64_t>(GetFreeDiskSpace("raster") + (4 << 20)) / 2;
    KXJobAddToQueue(imaged);
    const std::size_t before = KXJobGetGenericQueue(QUEUE_DONE).size();
    KXJobPushNextQueue(1001);
    EXPECT_LT(KXJobGetGenericQueue(QUEUE_DONE).size(), before) << "some made room for a job that is to be rendered";
    KXShutdownJobQueue();
    // A plain unmount fails while the file system is in use, and the current directory counts as
    // use. So the queue is shut down and the process leaves before it.
    fs::current_path("/");
    ::umount(root.c_str());
}
