/*
 * Checks the pages that the web server makes from template files, through the same
 * answerHttpRequest call that serves a browser. The helper page() writes a template below
 * lib/htdocs/own, asks for "/own" and returns the body. One test covers how template text is split
 * into lines, the other what the job table says about jobs put into the queues first.
 */
#include "programs/ovserver/web/httpd.h"
#include "tests/support/render_fixture.h"

class StatusPages : public Installation {
protected:
    static std::string page(const std::string& text)
    {
        std::filesystem::create_directories("lib/htdocs/own");
        std::ofstream("lib/htdocs/own/index") << text;
        return answerHttpRequest({.path = "/own"}).body;
    }
};

TEST_F(StatusPages, areMadeOfTheLinesOfTheirTemplates)
{
    // An empty line is dropped and a lone carriage return ends a line like any other line end.
    // With a space before it the marker is expected to come out as plain text.
    EXPECT_EQ(page("one\r\n\r\n <!--OVWEB_QIMG-->\rthree"), "one\n <!--OVWEB_QIMG-->\nthree\n");
    // A line longer than 1023 characters goes on in the next one: 1030 give 1023 and 7.
    EXPECT_EQ(page(std::string(1030, 'x')), std::string(1023, 'x') + "\nxxxxxxx\n");
    std::ofstream("lib/htdocs/own/OVWEB_footer") << "foot";
    const std::string list = page("<!--OVWEB_LPRT-->\n<!--queue-->\n");
    EXPECT_TRUE(list.starts_with("<h2>Available printers:</h2>\n<ul>\n<li><a href=\"queue?") &&
                list.ends_with("</ul>\nfoot\n"))
        << list;
}

TEST_F(StatusPages, tellWhatEachJobDoes)
{
    // Sizes count in thousands, not 1024, with two decimals from 1000 on: 1536000 is shown as
    // 1.54MB, 999 as plain bytes.
    const struct {
        KXQUEUE queue;
        JOBSTATUS status;
        unsigned flags;
        std::uint64_t size;
        const char* cells;
    } cases[] = {
        {QUEUE_SPOOL, JOBSTATUS_FAILED, 0, 999,
         "999B</td> <td>anna</td> <td>37</td> <td>Failed (Spooling): No room &lt;here&gt;<"},
        {QUEUE_IMAGE, JOBSTATUS(4), 0, 1000, "1.00KB</td> <td>anna</td> <td>37</td> <td>Waiting to image<"},
        {QUEUE_RENDER, JOBSTATUS_ACTIVE, JOB_SECOND_PHASE, 1536000,
         "1.54MB</td> <td>anna</td> <td>37</td> <td>Rotating<"},
        {QUEUE_ASSET, JOBSTATUS_AVAILABLE, 0, 5000000000,
         "5.00GB</td> <td>anna</td> <td>37</td> <td>Available (Asset)<"},
        {QUEUE_NEST, JOBSTATUS_WAITING, 0, 7, "7B</td> <td>anna</td> <td>37</td> <td>Waiting to nest<"},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        // Ids count from 1 in the order of the cases, so the image job is number 2, which the
        // check of its whole row relies on.
        KXJOB job{.name = std::string(2000, '&'), .id = ++id, .status = c.status, .queue = c.queue};
        job.flags = c.flags;
        job.size = c.size;
        job.source = "anna";
        job.percent = 37;
        job.pagesetup_key = pagesetups.at("contone");
        if (c.status == JOBSTATUS_FAILED)
            job.log = {{.text = "Fonts are missing", .level = LOG_LEVEL_WARNING}, {.text = "No room <here>"}};
        ASSERT_EQ(KXJobAddToQueue(job), 0);
    }
    const std::string all = page("<!--OVWEB_QALL-->");
    for (const auto& c : cases) EXPECT_NE(all.find(std::string("&amp;</td> <td>") + c.cells), all.npos) << c.cells;
    EXPECT_NE(all.find("<td>Waiting to image</td> <td>contone</td> <td>2</td> </tr>"), all.npos) << all;
    EXPECT_NE(all.find("Autodetect: Idle"), all.npos);
    // Uncut, the five names alone would take 5 * 2000 * 5 = 50,000 characters, as each & becomes
    // &amp;.
    EXPECT_LT(all.size(), 20000u) << "long names are cut";
}
