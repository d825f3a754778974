/*
 * Runs the parser on job names and checks what it leaves in the job, what it returns and how much
 * it logs. The first table holds names that must give 0, even where a piece is only warned about;
 * the second list holds values that must give -1. Neither uses "media=" or "jobticket=", which
 * look up items in the store.
 */
#include "programs/ovserver/inputs/filename_options.h"

#include "kxlib/items/job.h"
#include "kxlib/log/step.h"

#include <gtest/gtest.h>

TEST(FilenameOptions, areReadFromTheName)
{
    // clang-format off
    const struct { const char *file, *name; unsigned copies; bool rotated; unsigned pages; std::size_t warnings; } cases[] = {
        {"poster",                       "poster",              1, false, 0,            0},
        {"poster#copies=3#rotate",       "poster",              3, true,  0,            0},
        {"poster#copies=many",           "poster",              1, false, 0,            1},
        {"poster#pages=2-5",             "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=2–5",             "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=2-5 (2)",         "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=2-5_v2",          "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=3",               "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=3 (2)",           "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=3_v2",            "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=3 - Copy (2)",    "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=3 Kopie 2",       "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=3 2026-12-01",    "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=3_2026-12-01",    "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#pages=2-5[1]",          "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=2-5-1",           "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=2-5-final",       "poster",              1, false, 2 << 16 | 5,  0},
        {"poster#pages=3 ",              "poster",              1, false, 3 << 16 | 3,  0},
        {"poster#colour=red",            "poster#colour=red",   1, false, 0,            1},
        {"poster#colour=red#rotated",    "poster",              1, true,  0,            1},
        {"poster #12",                   "poster #12",          1, false, 0,            0},
        {"poster#copy=2#12#rotate",      "poster",              1, true,  0,            2},
        {"#copies=2",                    "#copies=2",           2, false, 0,            0},
    };
    // clang-format on
    unsigned id = 0;
    for (const auto& c : cases) {
        // The page range is written into the first input page, so the job needs one. Copies start
        // at 1, the value expected where no valid number is given.
        KXJOB job{.name = c.file, .id = ++id, .input_pages = {{}}, .copies = 1};
        // Made anew for each case and before the parser runs, so that the count below covers the
        // messages of this name alone.
        const KXSTEPLOG log(id);
        EXPECT_EQ(parseFilenameMetadata(job), 0) << c.file;
        EXPECT_EQ(job.name, c.name) << c.file;
        EXPECT_EQ(job.copies, c.copies) << c.file;
        EXPECT_EQ((job.flags & JOB_ROTATE_90) != 0, c.rotated) << c.file;
        EXPECT_EQ(job.input_pages[0].page_number, c.pages) << c.file;
        // A valid range starts at page 1 or later, so its packed number is never 0, and 0 can
        // stand for "no range" in the table.
        EXPECT_EQ((job.flags2 & JOB2_PAGE_RANGE) != 0, c.pages != 0) << c.file;
        EXPECT_EQ(log.messages().size(), c.warnings) << c.file;
    }
    // Some of these fail by their form: "3 - 5" does because " - " must be followed by a letter,
    // as in " - Copy", and "2,5" because no comma may follow a number. Others have the right form
    // but wrong numbers: 5-2 runs backwards, 0 is no page and 70000 exceeds 65535. The longest
    // number of copies doesn't even fit into an unsigned.
    for (const char* const refused : {"copies=1000", "copies=99999", "copies=99999999999", "pages=2-5,7", "pages=5-2",
                                      "pages=3 - 5", "pages=3-", "pages=2,5", "pages=0", "pages=1-70000"}) {
        KXJOB job{.name = std::string("poster#") + refused, .input_pages = {{}}, .copies = 1};
        EXPECT_EQ(parseFilenameMetadata(job), -1) << refused;
    }
}
