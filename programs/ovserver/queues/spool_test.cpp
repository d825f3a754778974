/*
 * Checks what spoolNextJob makes of jobs in the spool queue, by adding them and reading them back
 * by id. One test has files on this machine that may be taken in place, the other fetches from an
 * FTP server that it starts itself. Both look at the queue a job ends in and at what is left on
 * the disk.
 */
#include "programs/ovserver/queues/spool.h"

#include "kxlib/items/input.h"
#include "kxlib/jobs/disk_room.h"
#include "tests/support/render_fixture.h"
#include "tests/support/peers.h"

class Spool : public Installation {};

TEST_F(Spool, takesFilesInPlaceOnlyWhereThatIsAllowed)
{
    // Source and job ask for taking in place in all three rounds, so the path alone decides.
    constexpr unsigned in_place = INPUTFILTER_DELETE_SOURCE | INPUTFILTER_IN_PLACE;
    const KXKEYTO<TYPE_INPUTFILTER> source =
        KXPutNewDBFile<TYPE_INPUTFILTER>("here", {.address = "localhost", .flags = in_place})->key;
    // Has to exist before the second path is opened: drop/../etc/own goes through drop, and then
    // names the same file as etc/own.
    std::filesystem::create_directories("drop/source");
    unsigned id = 100;
    for (const auto& [path, allowed] :
         {std::pair{"etc/own", false}, {"drop/../etc/own", false}, {"drop/source/a", true}}) {
        std::ofstream(path) << "text";
        KXJOB job{.id = ++id, .status = JOBSTATUS_WAITING, .queue = QUEUE_SPOOL, .inputfilter_key = source};
        job.flags = JOB_FILES_IN_PLACE;
        job.input_pages.emplace_back().received_files.push_back({.path = path, .size = 4});
        ASSERT_EQ(KXJobAddToQueue(job), 0);
        // 1 also for a refused job: it was taken, and the refusal shows in the queue it stays in.
        EXPECT_EQ(spoolNextJob(QUEUE_SPOOL), 1);
        EXPECT_EQ(KXJobFindByJobIDReadonly(id)->queue, allowed ? QUEUE_AUTODETECT : QUEUE_SPOOL) << path;
        // With this flag the removal below deletes a file that was taken in place. A refused one
        // has to outlive its job.
        KXJobUpdate(id, [](KXJOB& taken) { taken.flags |= JOB_DELETE_INPUT_FILES; });
        KXJobRemove(id);
        EXPECT_EQ(std::filesystem::exists(path), !allowed) << path;
    }
}

TEST_F(Spool, fetchesWholeJobsOrNothing)
{
    const FTPSERVER server(root / "ftp");
    std::filesystem::create_directories(server.files / "my jobs");
    std::ofstream(server.files / "my jobs/poster.tif") << "poster";
    const KXKEYTO<TYPE_INPUTFILTER> source =
        KXPutNewDBFile<TYPE_INPUTFILTER>("source", {.address = server.address})->key;
    const auto jobOf = [&](const char* name, unsigned id) {
        return KXJOB{.name = name,
                     .id = id,
                     .status = JOBSTATUS_WAITING,
                     .queue = QUEUE_SPOOL,
                     .pagesetup_key = pagesetups.at("contone"),
                     .inputfilter_key = source};
    };
    KXJOB too_large = jobOf("larger than the disk", 99);
    // 2^60 bytes, more than the disk has. It is queued before the others, so the later calls have
    // to get past it.
    too_large.size = std::uint64_t{1} << 60;
    ASSERT_EQ(KXJobAddToQueue(too_large), 0);
    const struct {
        const char *what, *further;
        JOBSTATUS status;
        KXQUEUE queue;
    } cases[] = {
        {"whole", "", JOBSTATUS_WAITING, QUEUE_AUTODETECT},
        {"a file is missing", "/my jobs/missing.tif", JOBSTATUS_FAILED, QUEUE_SPOOL},
        {"a path leaves the directory", "/my jobs/../../../etc/passwd", JOBSTATUS_FAILED, QUEUE_SPOOL},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB job = jobOf(c.what, ++id);
        RIPJOBPAGE& page = job.input_pages.emplace_back();
        page.received_files.push_back({.path = "/my jobs/poster.tif", .size = 6});
        // The first file is there in all three cases, so a failure is due to this one.
        if (*c.further) page.further_files.push_back({.path = c.further, .size = 6});
        ASSERT_EQ(KXJobAddToQueue(job), 0);
        EXPECT_EQ(spoolNextJob(QUEUE_SPOOL), 1);
        const auto after = KXJobFindByJobIDReadonly(id);
        EXPECT_EQ(after->status, c.status) << c.what;
        EXPECT_EQ(after->queue, c.queue) << c.what;
        // A fetched file's path names the local copy, with an underscore for the blank in "my
        // jobs". A failed job must not point into the spool directory.
        const std::string path = after->input_pages[0].received_files[0].path;
        EXPECT_EQ(path.starts_with("spool/ripjob"), c.queue == QUEUE_AUTODETECT) << path;
        EXPECT_EQ(path.ends_with("my_jobs/poster.tif"), c.queue == QUEUE_AUTODETECT) << path;
        EXPECT_EQ(after->log.empty(), c.status == JOBSTATUS_WAITING);
    }
    EXPECT_EQ(spoolNextJob(QUEUE_SPOOL), 0);
    EXPECT_EQ(KXJobFindByJobIDReadonly(99)->waits_for, room_on_the_disk) << "and it has held up no other";
    std::size_t directories = 0;
    // A directory adds 1, a file 0; the one that is left belongs to the whole job.
    for (const auto& entry : std::filesystem::directory_iterator("spool")) directories += entry.is_directory();
    EXPECT_EQ(directories, 1u) << "what a failed job had fetched is gone";
}
