// How fast the title of a PDF of 10,000 pages is found, against pdfinfo. The time that pdfinfo needs to start is
// taken off its own, since we are a library.

#include "benchmarks/bench.h"
#include "kxapp/files.h"
#include "libs/libkx_pdf/queries.h"
#include "libs/libkx_pdf/testing/pdf_text.h"
#include "tests/support/peers.h"

namespace {

constexpr int pages = 10000;

std::string longDocument()
{
    // An object's number is its index plus one. The page tree is number 3 and gets its real text
    // at the end, when all kids are known.
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 3 0 R>>", "<</Title(Long)>>", "the page tree"};
    std::string kids;
    for (int page = 0; page < pages; ++page) {
        objects.push_back(pdf::fixture::streamOf("0 0 9 9 re f"));
        // The size is now the number of the stream just added, and after this line it is the
        // number of the page. The first page is object 5 with its contents in object 4.
        objects.push_back("<</Type/Page/Parent 3 0 R/Contents " + std::to_string(objects.size()) + " 0 R>>");
        kids += std::to_string(objects.size()) + " 0 R\n";
    }
    objects[2] = "<</Type/Pages/MediaBox[0 0 612 792]/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>";
    return pdf::fixture::pdfOf(objects, "/Root 1 0 R/Info 2 0 R");
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("pdf_title")) return 0;
    const std::string path = KXFileInfo::scratchfile();
    std::ofstream(path, std::ios::binary) << longDocument();

    constexpr int runs = 21;
    KXJOB job;
    // KX_pdfGetJobInfo looks at the received files of the first page.
    job.input_pages.emplace_back().received_files.emplace_back().path = path;
    SHELLRESULT report;
    const double ours = BENCH::seconds([&] { KX_pdfGetJobInfo(&job); }, runs);
    const double theirs = BENCH::seconds([&] { report = shell("pdfinfo " + KXShellWord(path)); }, runs);
    const double their_start = BENCH::seconds([] { shell("pdfinfo -v"); }, runs);
    // The file goes before the check, so a failed run leaves none behind.
    std::filesystem::remove(path);
    // The times mean something only if both sides found the title.
    if (job.name != "Long" || report.status != 0 || countOf(report.output, " Long\n") != 1) {
        std::fprintf(stderr, "The title was not found: ours is \"%s\", and pdfinfo says\n%s", job.name.c_str(),
                     report.output.c_str());
        return 1;
    }
    bench.figure("pdf_title", ours * 1000, "ms");
    // If pdfinfo takes 30 ms, 10 of them to start, and we take 2, the figure is 10.
    bench.figure("pdf_title_vs_pdfinfo", (theirs - their_start) / ours, "times");
}
