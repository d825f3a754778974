/*
 * Checks which name a document gets from its own first lines, and how the mask of its page set-up
 * limits that of the job.
 */
#include "programs/ovserver/inputs/incoming_job.h"

#include "tests/support/render_fixture.h"

class IncomingJob : public Installation {};

TEST_F(IncomingJob, isNamedAfterItsDocument)
{
    // The second document has lone CRs and Latin-1 bytes. Its string is split after \xdf, since
    // the "e" would otherwise count as another hex digit of the escape.
    const struct {
        std::string document, name;
    } cases[] = {
        {"%!PS-Adobe-3.0\n%%Title: (Spring sale.pdf)\n%%EndComments\n", "Spring sale"},
        {"%!PS-Adobe-3.0\r%%Title: Gr\xf6\xdf"
         "e\r%%Pages: 1\r",
         "Größe"},
        {"\x1B%-12345X@PJL JOB NAME = \"Größe\" DISPLAY = \"x\"\r\n%!PS\n%%Title: Other\n", "Größe"},
        {"%!PS-Adobe-3.0\n%%Title: (atend)\n", "Document from desk"},
        {std::string("\x89PNG\0\r\n\xff", 8), "Document from desk"},
        {"", "Document from desk"},
    };
    for (const auto& c : cases) {
        std::ofstream("document", std::ios::binary) << c.document;
        EXPECT_EQ(nameOfDocument("document", "desk"), c.name) << c.document;
    }
}

TEST_F(IncomingJob, isClosedToThoseToWhomItsPagesetupIs)
{
    // The second set-up is readable by everybody, so the sender's 0740 stays. The third lacks the
    // owner's write bit, yet the job's owner keeps all of 0700.
    const struct {
        unsigned pagesetup, sender, job;
    } masks[] = {{0740, 0774, 0770}, {0774, 0740, 0740}, {0440, 0774, 0770}};
    for (const auto& mask : masks) {
        const auto teachers = KXPutNewDBFile<TYPE_PAGESETUP>("Teachers", {}, {10, 1, mask.pagesetup});
        const KXJOB job = makeIncomingJob("exam", {}, "document", 0, teachers->key, {11, 1, mask.sender});
        EXPECT_EQ(job.ownership, (OWNERSHIP{11, 1, mask.job}));
    }
}
