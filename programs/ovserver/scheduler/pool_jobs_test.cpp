/*
 * Checks how documents move between the two printers of a pool. The fixture makes a pool of two
 * page set-ups; add queues documents written as short strings of letters, shareOutPools moves
 * them, and at tells which ones a page set-up has afterwards. Job ids count up from 1 in `last`,
 * which add and at share, so a test that adds a job by hand has to raise it too. A printer is
 * switched off by passing it over, and the tests that do so undo it at their end.
 */
#include "programs/ovserver/scheduler/pool_jobs.h"

#include "kxlib/jobs/documents.h"
#include "programs/ovserver/output/render_again.h"
#include "shared/render/job/job_step.h"
#include "tests/support/render_fixture.h"

#include <algorithm>

class PoolJobs : public Installation {
protected:
    void SetUp() override
    {
        Installation::SetUp();
        left = pagesetups.at("contone");
        right = pagesetups.at("levels");
        pool = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("both", {.members = {{.key = left}, {.key = right}}})->key;
    }

    // Each letter is a document; a digit says that it has so many pages.
    void add(KXKEY_ELEMENT pagesetup, const std::string& documents)
    {
        // A digit holds for all letters up to the next digit, so "2s1w" needs its 1 to get back to
        // single pages.
        unsigned pages = 1;
        for (const char what : documents) {
            if (std::isdigit(what)) {
                pages = what - '0';
                continue;
            }
            // The first page has the document's number as its id and further pages take the next
            // ones: "3w2w" gives the ids 1 to 3 for document 1, and 4 and 5 for document 4.
            const unsigned document = ++last;
            for (unsigned page = 1; page <= pages; ++page) {
                // For 'i' and 't' only the last page differs and those before it wait in the image
                // queue, so the document is partly begun.
                const bool active = what == 'p' || (what == 'i' && page == pages);
                const bool drawn = what == 'a' || (what == 't' && page == pages);
                const bool held = (what == 'h' || what == 'b') && page == 1;
                KXJOB job{.name = std::string(1, what),
                          .id = page == 1 ? document : ++last,
                          .status = held     ? JOBSTATUS_HELD
                                    : active ? JOBSTATUS_ACTIVE
                                    : drawn  ? JOBSTATUS_AVAILABLE
                                             : JOBSTATUS_WAITING,
                          .queue = what == 'p' || what == 'w' ? QUEUE_PRINT
                                   : what == 's'              ? QUEUE_NEST
                                   : drawn                    ? QUEUE_ASSET
                                                              : QUEUE_IMAGE,
                          .pagesetup_key = pagesetup,
                          .document_page = page,
                          .document = document};
                // Without the pool key mayGo refuses the job, which is how a job that somebody
                // moved stays put.
                if (what != 'm') job.pool_key = pool;
                if (what == 'b') job.flags2 = JOB2_DUPLEX;
                if (what == 's' || what == 'w') job.output_pages = {{.type = PAGE_IMAGED, .files = {{.path = "page"}}}};
                // A failed ASSERT_ leaves only this function, and the calling test goes on with
                // fewer jobs.
                ASSERT_EQ(KXJobAddToQueue(job), 0);
            }
        }
    }
    std::string at(KXKEY_ELEMENT pagesetup) const
    {
        std::string jobs;
        // The jobs up to `last` must all still exist, since the pointer is used unchecked.
        for (unsigned id = 1; id <= last; ++id)
            if (const auto job = KXJobFindByJobIDReadonly(id); job->pagesetup_key == pagesetup) jobs += job->name;
        // Sorted by letter, so the result tells which jobs are there but not their order: p, m, w,
        // w reads "mpww".
        std::ranges::sort(jobs);
        return jobs;
    }

    KXKEY_ELEMENT left, right, pool;
    unsigned last = 0;
};

TEST_F(PoolJobs, goToAPrinterThatHasNothingToDo)
{
    // p: is being printed, w: waits to be printed, i: its last page is being imaged, h: its first page is held, b:
    // the same of a document for both sides, m: somebody moved it, s: waits for others to share a sheet with, t: its
    // last page is yet to be laid out on a template, a: an asset, which is kept
    const struct {
        const char *what, *left, *right;
        bool left_can_print;
        const char *left_afterwards, *right_afterwards;
    } cases[] = {
        {"the next one is made while the last is printed", "pwwww", "p", true, "pwww", "pw"},
        {"both have the same", "pw", "p", true, "pw", "p"},
        {"one is busy", "pwwww", "pw", true, "pwwww", "pw"},
        {"a single one", "w", "", true, "w", ""},
        {"a single one of a printer that can't print", "w", "", false, "", "w"},
        {"many of a printer that can't print", "pwww", "", false, "pww", "w"},
        {"others have more to do", "www", "www", false, "www", "www"},
        {"its own is still being imaged", "pwww", "i", true, "pww", "iw"},
        {"its own is still being imaged, and the other one can't print", "w", "i", false, "", "iw"},
        {"moved", "mm", "", false, "mm", ""},
        {"in work", "ii", "", false, "ii", ""},
        {"for one sheet", "sss", "", true, "sss", ""},
        {"for a sheet of a printer that can't print", "2s1w", "s", false, "w", "sss"},
        {"pages stay together", "3i3w", "", false, "iii", "www"},
        {"a held page stays", "3h", "", false, "h", "hh"},
        {"and others that share sheets with it", "3b", "", false, "bbb", ""},
        {"pages for a template stay together", "3t1w", "", false, "ttt", "w"},
        {"assets are no work", "pww", "aaa", true, "pw", "aaaw"},
    };
    // A job that has nothing but a page set-up is enough to ask for its printer.
    const int printer = KXJobPrinterId({.pagesetup_key = left});
    for (const auto& c : cases) {
        add(left, c.left);
        add(right, c.right);
        // Replaces the set of the case before, so an empty one switches the left printer on again.
        KXJobPassOverPrinters(c.left_can_print ? std::set<int>() : std::set{printer});
        // One look gives a free printer at most one document. Five would move all four w of
        // "pwwww" if nothing stopped it, and would also show a document that goes to and fro.
        for (int looks = 0; looks < 5; ++looks) shareOutPools();
        EXPECT_EQ(at(left), c.left_afterwards) << c.what;
        EXPECT_EQ(at(right), c.right_afterwards) << c.what;
        // Counts `last` back to 0, so that the next case starts with id 1 and at doesn't meet a
        // removed job.
        for (; last > 0; --last) KXJobRemove(last);
    }
    KXJobPassOverPrinters({});
}

TEST_F(PoolJobs, leaveAPrinterThatWasTakenOutOfTheirPool)
{
    // It has no output pages and waits to be printed, so renderAgain has nothing it could make
    // anew for the other printer.
    const unsigned ready = ++last;  // data that the other one doesn't read
    KXJOB job{.name = "r", .id = ready, .status = JOBSTATUS_WAITING, .queue = QUEUE_PRINT, .pagesetup_key = left};
    job.pool_key = pool;
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    add(left, "pww");
    add(right, "pm");
    // Stored under the same key, so the jobs still belong to the pool while the left printer is no
    // longer in it.
    KXPutDBFileUsingKey<TYPE_PAGESETUPPOOL>(pool, {.members = {{.key = right}}});
    shareOutPools();
    // The p is active and so may not go; the r may, but the other printer can't make it.
    EXPECT_EQ(at(left), "pr");
    EXPECT_EQ(at(right), "mpww") << "also while it is busy, or all that comes later would overtake them";
    EXPECT_FALSE(KXJobFindByJobIDReadonly(ready)->pool_key.isSet()) << "so it is printed there after all";
}

TEST_F(PoolJobs, waitForTheFirstMemberOfTheirPool)
{
    // A pool without members: its jobs have no printer yet.
    KXPutDBFileUsingKey<TYPE_PAGESETUPPOOL>(pool, {});
    const KXKEY_ELEMENT paper = KXPutNewDBFile<TYPE_MEDIASETUP>("paper", {})->key;
    // One job without a medium of its own and one with, as the choice has to survive the move.
    for (const KXKEY_ELEMENT chosen : {KXKEY_ELEMENT(), paper}) {
        KXJOB job{.name = "d", .id = ++last, .queue = QUEUE_SPOOL, .pagesetup_key = pool};
        job.media_key = chosen;
        ASSERT_EQ(KXJobAddToQueue(job), 0);
        // The job names the pool as its page set-up and leaves the spool queue like that, before
        // there is a printer for it.
        ASSERT_EQ(KXJobPushNextQueue(last), 0);
        KXJobSetStatus(last, JOBSTATUS_WAITING);
    }
    // Both are waiting, yet neither is given out as long as the pool is empty.
    EXPECT_FALSE(KXJobGetNextJob(QUEUE_AUTODETECT));
    KXPutDBFileUsingKey<TYPE_PAGESETUPPOOL>(pool, {.members = {{.key = right}}});
    // The only member is off, so this goes through handOver, which also gives documents to
    // printers that can't print.
    KXJobPassOverPrinters({KXJobPrinterId({.pagesetup_key = right})});
    shareOutPools();
    EXPECT_EQ(at(right), "dd") << "also while it is off, or all that comes later would overtake it";
    EXPECT_EQ(KXJobFindByJobIDReadonly(last)->media_key, paper);
    KXJobPassOverPrinters({});
    // With the printer on again, a job that was held back can be had.
    EXPECT_TRUE(KXJobGetNextJob(QUEUE_AUTODETECT));
}

TEST_F(PoolJobs, arentHandedToAndFroWhenAPrinterOfTheirPoolWasDeleted)
{
    // Stands for a set-up whose printer was deleted. membersOf has to skip it, or it would count
    // as one more member.
    const KXKEY_ELEMENT without_printer = KXPutNewDBFile<TYPE_PAGESETUP>("deleted", {})->key;
    KXPutDBFileUsingKey<TYPE_PAGESETUPPOOL>(pool,
                                            {.members = {{.key = left}, {.key = right}, {.key = without_printer}}});
    add(left, "pw");
    add(right, "p");
    shareOutPools();
    // Two documents against one is a difference of one, too little for a move.
    EXPECT_EQ(at(left), "pw");
}

TEST_F(PoolJobs, stayWithThePrinterThatHasBegunWithTheirDocument)
{
    add(left, "3w2w");
    // Called with page 1, it clears the pool key of pages 2 and 3 too, but not of the second
    // document.
    keepDocumentTogether(*KXJobFindByJobIDReadonly(1));
    KXJobPassOverPrinters({KXJobPrinterId({.pagesetup_key = left})});
    shareOutPools();
    EXPECT_EQ(KXJobFindByJobIDReadonly(2)->pagesetup_key, left);
    // Ids 4 and 5 are the second document, which leaves the switched-off printer as a whole.
    EXPECT_EQ(KXJobFindByJobIDReadonly(4)->pagesetup_key, right);
    EXPECT_EQ(KXJobFindByJobIDReadonly(5)->pagesetup_key, right);
    KXJobPassOverPrinters({});
}

TEST_F(PoolJobs, stayThereWithPagesThatAreStillDrawn)
{
    add(left, "2i");
    // Taken before the pool key is cleared, so this copy still holds the pool.
    const KXJOB drawn = *KXJobFindByJobIDReadonly(2);  // the copy that the drawing step works with
    keepDocumentTogether(*KXJobFindByJobIDReadonly(1));
    // Writing the old copy back must not bring the pool back into the stored job.
    EXPECT_EQ(writeJobBack(drawn), 0);
    // Page 3 is made from the old copy as well, and must not get the pool from it either.
    EXPECT_EQ(KXJobPushNextQueue(2, jobOfNextPage(drawn, 3)), 0);
    // With both earlier pages gone, page 3 has to stay by what its own job holds.
    for (const unsigned printed : {1, 2}) KXJobRemove(printed);
    KXJobSetStatus(3, JOBSTATUS_WAITING);
    KXJobPassOverPrinters({KXJobPrinterId({.pagesetup_key = left})});
    shareOutPools();
    EXPECT_EQ(KXJobFindByJobIDReadonly(3)->pagesetup_key, left);
    KXJobPassOverPrinters({});
}
