// Which pages come, and in which size.

#include "filters/pdf/testing/pdf_filter.h"

TEST_F(PdfFilter, drawsThePagesAskedForInTheirOwnShape)
{
    const std::vector<PAGE> document{
        {"/CropBox[2 0 8 4]", "1 0 0 0 k 2 0 1 4 re f"},            // the left column of what is seen
        {"/CropBox[2 0 8 4]/Rotate 90", "1 0 0 0 k 2 0 1 4 re f"},  // turned clockwise: the top line
        {"/UserUnit 2", "1 0 0 0 k 0 0 8 4 re f"},
        {"", ""},
    };
    const struct {
        const char* what;
        unsigned flags2, range;
        std::vector<unsigned> numbers;
    } cases[] = {
        {"all", 0, 3, {1, 2, 3, 4}},
        {"one", JOB2_PAGE_RANGE, 2, {2}},
        {"some", JOB2_PAGE_RANGE, (2 << 16) + 3, {2, 3}},
        {"to the end", JOB2_PAGE_RANGE, (3 << 16) + 0xFFFF, {3, 4}},
        {"behind the end", JOB2_PAGE_RANGE, (7 << 16) + 0xFFFF, {}},
    };
    for (const auto& c : cases) {
        job.flags2 = c.flags2;
        job.input_pages = {RIPJOBPAGE{.page_number = c.range}};
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(pdf(document), pages), 1) << c.what;
        std::vector<unsigned> numbers;
        for (const DRAWN& one : pages) numbers.push_back(one.page.page_number);
        EXPECT_EQ(numbers, c.numbers) << c.what;
        if (numbers.size() == 4) {
            EXPECT_EQ(pages[0].page.width, 6u);
            EXPECT_EQ(pages[0].at(0, 2), (PIXEL{{255, 0, 0, 0}}));
            EXPECT_EQ(pages[0].at(1, 2), (PIXEL{{0, 0, 0, 0}}));
            EXPECT_EQ(pages[1].page.width, 4u);
            EXPECT_EQ(pages[1].page.height, 6u);
            EXPECT_EQ(pages[1].at(3, 0), (PIXEL{{255, 0, 0, 0}}));
            EXPECT_EQ(pages[1].at(3, 1), (PIXEL{{0, 0, 0, 0}}));
            EXPECT_EQ(pages[2].page.width, 16u);
        }
    }
}

TEST_F(PdfFilter, drawsAPageAsFineAsThePlaceThatItIsToFill)
{
    const struct {
        const char* what;
        double width, height, crop;  // points
        PAGEROTATION rotation;
        unsigned drawn_width, drawn_height;
    } cases[] = {
        {"its own size", 0, 0, 0, ROTATION_NONE, 8, 4},
        {"a width", 32, 0, 0, ROTATION_NONE, 32, 16},
        {"a height", 0, 8, 0, ROTATION_NONE, 16, 8},
        {"a smaller width", 4, 0, 0, ROTATION_NONE, 8, 4},
        {"both", 4, 40, 0, ROTATION_NONE, 8, 40},
        {"both, turned", 8, 32, 0, ROTATION_FIT, 32, 8},
        {"a width for a quarter of the page", 8, 0, 6, ROTATION_NONE, 32, 16},
        {"a width for so little that all of it would take too long", 8, 0, 7.6, ROTATION_NONE, 80, 40},
    };
    for (const auto& c : cases) {
        pagesetup.image_width = c.width / 72;
        pagesetup.image_height = c.height / 72;
        pagesetup.crop_left = c.crop / 72;
        pagesetup.options1 = c.rotation << 6;
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(pdf({{"/CropBox[0 0 99 99]", "1 0 0 0 k 0 0 1 4 re f"}}), pages), 1) << c.what;
        ASSERT_EQ(pages.size(), 1u) << c.what;
        const RIPJOBPAGE& page = pages[0].page;
        EXPECT_EQ(std::pair(page.width, page.height), std::pair(c.drawn_width, c.drawn_height)) << c.what;
        EXPECT_NEAR(page.width / page.x_resolution, 8 / 72., 1e-6) << c.what;
        EXPECT_NEAR(page.height / page.y_resolution, 4 / 72., 1e-6) << c.what;
    }
    job.draxel_frame.emplace();  // on a template, only its frame counts
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(pdf({{"", ""}}), pages), 1);
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].page.width, 8u);
}

TEST_F(PdfFilter, coversHalfPixelsAtTheEdgesOfAPageForATemplate)
{
    job.draxel_frame.emplace();
    const std::string picture = "15 7 scale 1 1 8 [1 0 0 1 0 0] {<FF000000>} false 4 colorimage showpage\n";
    const struct {
        const char* what;
        std::string document;
    } cases[] = {
        {"PDF", pdf({{"/MediaBox[0 0 15 7]", "15 0 0 7 0 0 cm BI/W 1/H 1/CS/CMYK/BPC 8/F/AHx ID FF000000> EI"}})},
        {"PostScript", "%!PS\n<</PageSize [15 7]>> setpagedevice " + picture},
        {"EPS", "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 25 17\n%%EndComments\n10 10 translate " + picture},
        {"EPS with a spot colour",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 25 17\n%%DocumentCustomColors: (Gold)\n%%EndComments\n"
         "10 10 translate " +
             picture},
    };
    for (const auto& c : cases) {
        job.type = JOBTYPE_UNKNOWN;
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.document, pages, 36, 36), 1) << c.what;
        ASSERT_EQ(pages.size(), 1u) << c.what;
        EXPECT_EQ(std::pair(pages[0].page.width, pages[0].page.height), std::pair(8u, 4u)) << c.what;
        for (const auto& [x, y] : {std::pair(0u, 0u), {7, 0}, {0, 3}, {7, 3}})
            EXPECT_EQ(pages[0].at(x, y).values[0], 255u) << c.what << ' ' << x << ' ' << y;
    }
}

TEST_F(PdfFilter, drawsPagesFineThoughHardlyAnythingIsLeftOfAnother)
{
    pagesetup.image_width = 32 / 72.;
    pagesetup.crop_top = 3.9 / 72;
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(pdf({{"/MediaBox[0 0 8 8]", ""}, {"", ""}}), pages), 1);
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[0].page.width, 32u);
}

TEST_F(PdfFilter, drawsATinyPageForAnySize)
{
    pagesetup.image_width = 100;
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(pdf({{"/CropBox[0 0 1 1]", ""}}), pages), 1);
    EXPECT_EQ(pages.size(), 1u);
}

// Each kind of page has a process of its own.
TEST_F(PdfFilter, deliversPagesInTheirOrderWhenKindsTakeTurns)
{
    constexpr unsigned count = 250;  // a list of them all is too long for Ghostscript
    std::vector<PAGE> document;
    for (unsigned number = 1; number <= count; ++number)
        document.push_back({"/Resources<</ExtGState<</H<</ca 0.5>>>>>>",
                            std::string(number % 2 ? "" : "/H gs ") + "0 0 " + std::to_string(number % 8) + " 4 re f"});
    job.flags2 = JOB2_PAGE_RANGE;
    job.input_pages = {RIPJOBPAGE{.page_number = (2 << 16) + 0xFFFF}};
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf(document), pages), 1);
    ASSERT_EQ(pages.size(), count - 1);
    for (unsigned number = 2; number <= count; ++number) {
        const DRAWN& page = pages[number - 2];
        ASSERT_EQ(page.page.page_number, number);
        for (unsigned x = 0; x < 8; ++x) {
            const PIXEL pixel = page.at(x, 0);
            const bool black = pixel == PIXEL{{0, 0, 0, 255}}, blank = pixel == PIXEL{{0, 0, 0, 0}};
            ASSERT_EQ(blank, x >= number % 8) << "page " << number;
            ASSERT_EQ(black, !blank && number % 2) << "page " << number;
        }
    }
}

TEST_F(PdfFilter, drawsPostScript)
{
    const std::string two =
        "<</PageSize[8 4]>>setpagedevice 0.2 0.4 0.6 0.1 setcmykcolor 0 0 8 4 rectfill showpage "
        "<</PageSize[6 4]>>setpagedevice [/Separation(Gold)/DeviceCMYK{0 exch dup 0}]setcolorspace 1 setcolor 0 0 8 4 rectfill showpage\n";
    const std::string size_at_end =
        "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: (atend)\n%%HiResBoundingBox: (atend)\n%%EndComments\n"
        "0.2 0.4 0.6 0.1 setcmykcolor 10 10 36 18 rectfill\n%%Trailer\n%%BoundingBox: 10 10 15 12\n%%EOF\n";
    ASSERT_LT(size_at_end.size(), 256u);
    const struct {
        const char* what;
        std::string file;
        unsigned type;
        std::size_t pages;
        unsigned width;
    } cases[] = {
        {"plain", "%!PS\n" + two, 51, 2, 8},
        {"from a printer port", "\x1B%-12345X@PJL JOB\n@PJL ENTER LANGUAGE=POSTSCRIPT\n%!PS\n" + two + "\x1B%-12345X",
         51, 2, 8},
        {"picture",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 15 12\n0.2 0.4 0.6 0.1 setcmykcolor 10 10 36 18 rectfill\n", 52,
         1, 5},
        {"picture with its size at the end", size_at_end, 52, 1, 5},
        {"picture with its size at the end, and a preview",
         std::string("\xC5\xD0\xD3\xC6\x0C\0\0\0", 8) + char(size_at_end.size()) + std::string(3, '\0') + size_at_end +
             "II*preview",
         52, 1, 5},
        {"picture behind blank lines",
         "\r\n\r\n%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 15 12\n0.2 0.4 0.6 0.1 setcmykcolor 10 10 36 18 "
         "rectfill\n",
         52, 1, 5},
        {"picture that names spots",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 15 12\n%%DocumentCustomColors: (Gold)\n%%EndComments\n"
         "/get {} def <<>> setpagedevice 0.2 0.4 0.6 0.1 setcmykcolor 10 10 1 2 rectfill\n",
         52, 1, 5},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(job.type, c.type) << c.what;
        ASSERT_EQ(pages.size(), c.pages) << c.what;
        EXPECT_EQ(pages[0].page.width, c.width) << c.what;
        PIXEL corner = pages[0].at(0, 0);
        corner.values.resize(4);
        EXPECT_EQ(corner, (PIXEL{{51, 102, 153, 25}})) << c.what;
        if (c.pages == 2) {
            EXPECT_EQ(pages[1].page.colours.at(4).name, "Gold") << c.what;
            EXPECT_EQ(pages[1].at(0, 0), (PIXEL{{0, 0, 0, 0, 255}})) << c.what;
        }
    }
}

// The document goes on at its second page, as after a stop. What gets no copy is no page.
TEST_F(PdfFilter, drawsAPageOnceHoweverManyCopiesPostScriptAsksFor)
{
    job.flags2 = JOB2_PAGE_RANGE | JOB2_COPIES_APART;
    job.document_page = 2;
    job.input_pages = {RIPJOBPAGE{.page_number = 2 << 16 | 0xFFFF}};
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw("%!PS\n/true false def /false 1 def "
                   "<</PageSize[8 4]>>setpagedevice /#copies 0 def showpage /#copies 2 def showpage "
                   "/#copies 0 def 0 0 8 4 rectfill showpage /#copies 2 def (a word) print flush showpage "
                   "grestoreall <</PageSize[8 4]/NumCopies 3>>setpagedevice showpage "
                   "<</EndPage {exch pop 2 ne}>>setpagedevice showpage\n",
                   pages),
              1);
    ASSERT_EQ(pages.size(), 3u);
    EXPECT_EQ(pages[0].at(1, 1), (PIXEL{{0, 0, 0, 0}}));
    EXPECT_EQ(pages[0].copies, 2u);
    EXPECT_EQ(pages[1].copies, 3u);
    EXPECT_EQ(pages[2].copies, 3u);
}

// Black bars, by whose width the pages are told apart.
static std::vector<unsigned> widthsOf(const std::vector<DRAWN>& pages)
{
    std::vector<unsigned> widths;
    for (const DRAWN& drawn : pages) {
        unsigned width = 0;
        while (drawn.at(width, 0) != PIXEL{{0, 0, 0, 0}}) ++width;
        widths.push_back(width);
    }
    return widths;
}

// Ghostscript's own PostScript is of this kind.
TEST_F(PdfFilter, goesOnInPostScriptThatSetsEachPageUpAnew)
{
    job.flags2 = JOB2_PAGE_RANGE | JOB2_COPIES_APART;
    job.document_page = 3;
    job.input_pages = {RIPJOBPAGE{.page_number = 3 << 16 | 0xFFFF}};
    std::vector<DRAWN> pages;
    EXPECT_EQ(
        draw("%!PS\n1 1 5 {save exch <</PageSize[8 4]>>setpagedevice 0 0 3 -1 roll 4 rectfill showpage restore} for\n",
             pages),
        1);
    EXPECT_EQ(widthsOf(pages), (std::vector<unsigned>{3, 4, 5}));
}

// Its first page stands alone, the other two share a sheet.
TEST_F(PdfFilter, goesOnInPostScriptThatRedefinesOperatorsAndSharesSheets)
{
    job.flags2 = JOB2_PAGE_RANGE | JOB2_COPIES_APART;
    job.document_page = 2;
    job.input_pages = {RIPJOBPAGE{.page_number = 2 << 16 | 0xFFFF}};
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw("%!PS\n/get {} def /null {} def /true false def <</PageSize[8 4]>>setpagedevice "
                   "0 0 1 4 rectfill showpage\n"
                   "<</EndPage {2 ne exch 2 eq and}>>setpagedevice "
                   "0 0 2 4 rectfill showpage 2 0 2 4 rectfill showpage\n",
                   pages),
              1);
    EXPECT_EQ(widthsOf(pages), std::vector<unsigned>{4});
}

// Memory isn't always as white as paper.
TEST_F(PdfFilter, goesOnWithAnErasedPage)
{
    job.flags2 = JOB2_PAGE_RANGE | JOB2_COPIES_APART;
    job.document_page = 4;
    job.input_pages = {RIPJOBPAGE{.page_number = 4 << 16 | 0xFFFF}};
    ::setenv("MALLOC_PERTURB_", "85", 1);
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw("%!PS\nsave <</PageSize[8 4]>>setpagedevice showpage restore showpage "
                   "<</PageSize[4 8]>>setpagedevice showpage showpage\n",
                   pages),
              1);
    ::unsetenv("MALLOC_PERTURB_");
    EXPECT_EQ(widthsOf(pages), std::vector<unsigned>{0});
}

// That version has drawn the first page twice, and the second one once.
TEST_F(PdfFilter, goesOnWhereAnEarlierVersionCountedCopiesAsPages)
{
    job.flags2 = JOB2_PAGE_RANGE;
    job.document_page = 4;
    job.input_pages = {RIPJOBPAGE{.page_number = 4 << 16 | 0xFFFF}};
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw("%!PS\n<</PageSize[8 4]/NumCopies 2>>setpagedevice 0 0 1 4 rectfill showpage "
                   "0 0 2 4 rectfill showpage 0 0 3 4 rectfill showpage\n",
                   pages),
              1);
    for (const DRAWN& drawn : pages) EXPECT_EQ(drawn.copies, 1u);
    EXPECT_EQ(widthsOf(pages), (std::vector<unsigned>{2, 3, 3}));
}
