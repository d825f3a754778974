// Opens the filter as the host does, and draws small files whose values are known.

#include "kxlib/plugins/input_filter.h"
#include "kxlib/colour/lists.h"
#include "kxlib/log/log.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

struct PIXEL {
    std::vector<unsigned> values;
    bool operator==(const PIXEL&) const = default;
};
std::ostream& operator<<(std::ostream& out, const PIXEL& pixel)
{
    for (const unsigned value : pixel.values)
        out << value << ' ';
    return out;
}

struct DRAWN {
    RIPJOBPAGE page;
    std::vector<std::unique_ptr<SCANLINEBUF>> lines;
    PIXEL at(unsigned x, unsigned y) const
    {
        PIXEL pixel;
        for (unsigned p = 0; p < lines.at(y)->channels; ++p)
            pixel.values.push_back(lines[y]->bits == 16 ? reinterpret_cast<std::uint16_t*>(lines[y]->plane(p))[x] : lines[y]->plane(p)[x]);
        return pixel;
    }
};

struct FILTER {
    void* const module = KXDllOpen(KX_TREE "/lib/inputfilters/pdf.so");
    ~FILTER() { KXDllClose(module); }
    template <class F> F* bind(const char* name) const { return KXDllSymbol<F>(module, name); }
};

class PdfFilter : public testing::Test {
protected:
    void SetUp() override
    {
        fs::create_directories("tmp");
        ASSERT_TRUE(filter.module);
    }
    void TearDown() override { fs::remove(file); }

    // The result of the last call for a page: 1 when all pages came.
    int draw(std::string_view content, std::vector<DRAWN>& pages, double x_resolution = 72, double y_resolution = 72)
    {
        std::ofstream(file, std::ios::binary) << content;
        job.name = "test";
        if (job.input_pages.empty())
            job.input_pages.emplace_back();
        job.input_pages[0].received_files = {PAGEFILE{.path = file}};
        if (!filter.bind<decltype(InputFilterAutodetectJobtype)>("InputFilterAutodetectJobtype")(job))
            return -2;
        InputFilterObject object;
        object.abort = &abort;
        void* const handle = filter.bind<decltype(InputFilterOpen)>("InputFilterOpen")(job, pagesetup, nullptr, object, x_resolution, y_resolution);
        if (!handle)
            return -3;
        int result = 0;
        for (;;) {
            DRAWN drawn;
            result = filter.bind<decltype(InputFilterGetNextPageInfo)>("InputFilterGetNextPageInfo")(handle, job, pagesetup, object, drawn.page);
            if (result != 0)
                break;
            SCANLINEBUF format{.width = drawn.page.width, .bits = drawn.page.bits[0], .channels = unsigned(drawn.page.bits.size())};
            for (unsigned y = 0; y < drawn.page.height && result == 0; ++y) {
                drawn.lines.push_back(scanlinebufAlloc(format));
                result = filter.bind<decltype(InputFilterReadScanline)>("InputFilterReadScanline")(handle, *drawn.lines.back(), y);
            }
            if (result != 0)
                break;
            pages.push_back(std::move(drawn));
        }
        filter.bind<decltype(InputFilterClose)>("InputFilterClose")(handle);
        return result;
    }

    FILTER filter;
    KXJOB job;
    PAGESETUP pagesetup;
    ABORTFLAG abort{0};
    const std::string file = "pdffilter." + std::to_string(getpid());
};

// Objects 1 and 2 are catalogue and page tree; `extra` begins with object 3, then come the pages and their contents.
struct PAGE { std::string attributes, content; };
std::string pdf(const std::vector<PAGE>& pages, const std::vector<std::string>& extra = {})
{
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", ""};
    objects.insert(objects.end(), extra.begin(), extra.end());
    std::string kids;
    for (const PAGE& page : pages) {
        const std::string number = std::to_string(objects.size() + 1), content = std::to_string(objects.size() + 2);
        kids += number + " 0 R ";
        objects.push_back("<</Type/Page/Parent 2 0 R" + page.attributes + "/Contents " + content + " 0 R>>");
        objects.push_back("<</Length " + std::to_string(page.content.size()) + ">>\nstream\n" + page.content + "\nendstream");
    }
    objects[1] = "<</Type/Pages/Count " + std::to_string(pages.size()) + "/MediaBox[0 0 8 4]/Kids[" + kids + "]>>";
    std::string file = "%PDF-1.6\n", table;
    for (std::size_t i = 0; i < objects.size(); ++i) {
        char entry[32];
        std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", file.size());
        table += entry;
        file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::string count = std::to_string(objects.size() + 1), place = std::to_string(file.size());
    return file + "xref\n0 " + count + "\n0000000000 65535 f \n" + table + "trailer\n<</Size " + count + "/Root 1 0 R>>\nstartxref\n" + place + "\n%%EOF\n";
}

} // namespace

TEST_F(PdfFilter, keepsCmykValues)
{
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{"", "0.2 0.4 0.6 0.1 k 0 0 4 4 re f 0 0 0 1 k 4 0 4 2 re f"}}), pages, 144, 72), 1);
    ASSERT_EQ(pages.size(), 1u);
    const RIPJOBPAGE& page = pages[0].page;
    EXPECT_EQ(page.width, 16u);
    EXPECT_EQ(page.height, 4u);
    EXPECT_EQ(page.x_resolution, 144);
    EXPECT_EQ(canonicalServerColourspace(page.files[0]), CS_CMYK);
    EXPECT_EQ(pages[0].at(0, 3), (PIXEL{{51, 102, 153, 25}}));
    EXPECT_EQ(pages[0].at(15, 0), (PIXEL{{0, 0, 0, 0}}));
    EXPECT_EQ(pages[0].at(8, 3), (PIXEL{{0, 0, 0, 255}}));
}
