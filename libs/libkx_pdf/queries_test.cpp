/*
 * Checks the queries against other tools, against small hand-made documents and against hostile
 * sizes and damage. The documents are mostly lists of object texts given to pdfOf, where the first
 * text is object 1, so the references in them depend on the order of the list. Tests write their
 * files under short names in the current directory and often reuse one name for several documents.
 * Some need gs, qpdf, pdfinfo and exiftool, whose failures outputOf reports.
 */
#include "libs/libkx_pdf/queries.h"

#include "libs/libkx_pdf/testing/pdf_text.h"
#include "tests/support/colour_files.h"
#include "tests/support/peers.h"

using namespace pdf::fixture;

namespace {

using Queries = ColourFileTest;

// The name given is the one that the job has before the call. A result of "failed" stands for an
// answer other than 0.
std::string jobNameOf(const char* path, const std::string& name = {})
{
    KXJOB job;
    job.name = name;
    job.input_pages.emplace_back().received_files.emplace_back().path = path;
    return KX_pdfGetJobInfo(&job) == 0 ? job.name : "failed";
}

std::string outputOf(const std::string& command)
{
    // A tool that hangs is ended after two minutes, and its status then fails the expectation.
    const SHELLRESULT result = shell("timeout 120 " + command);
    EXPECT_EQ(result.status, 0) << command << ": " << result.output;
    return result.output;
}

// The result is the rest of the line that begins with the label.
std::string fieldOf(const std::string& report, const std::string& label)
{
    const std::size_t start = report.find_first_not_of(' ', report.find(label) + label.size());
    return report.substr(start, report.find('\n', start) - start);
}

// On Linux the first line of this file is "rchar:" and the number of bytes that the process has
// read by system calls so far, cached or not.
std::uint64_t bytesReadSoFar()
{
    std::string label;
    std::uint64_t bytes = 0;
    std::ifstream("/proc/self/io") >> label >> bytes;
    return bytes;
}

// B stands before A although its object number is higher, so the order of the colours shows which
// of the two orders is followed. Object 5 serves as metadata and as profile.
const std::string spectral_catalogue =
    "<</Pages 4 0 R/Metadata 5 0 R/OutputIntents[<</DestOutputProfile 5 0 R/SpectralData<</B 3 0 R/A 2 0 R>>>>]>>";

// The objects are the catalogue (1), the colours A (2) and B (3), the page tree (4), the metadata
// (5), the page (6) and the information (7). The metadata's subtype isn't XML, so KX_pdfXMPObject
// must refuse what KX_pdfMetadataObject gives.
std::string spectralPdf()
{
    return pdfOf({spectral_catalogue, streamOf(cxfOf(cxfObject("A", cxfLab(10)))),
                  streamOf(cxfOf(cxfObject("B", cxfLab(20)))), "<</Type/Pages/Count 1/Kids[6 0 R]>>",
                  streamOf("<x/>", "/Type/Metadata/Subtype/Other"), "<</Type/Page/Parent 4 0 R/MediaBox[0 0 9 9]>>",
                  "<</Title(Fine \\(1\\))>>"},
                 "/Root 1 0 R/Info 7 0 R");
}

}  // namespace

TEST_F(Queries, agreeWithPdfinfoAndExiftool)
{
    // PostScript reads \351 as the byte of "é", and the title also has parentheses and a backslash
    // that must be escaped. The second showpage makes a page that isn't asked about.
    write(
        "page.ps",
        "[/Title (Caf\\351 \\(1\\) \\\\ 50%) /DOCINFO pdfmark [/CropBox [10 20.5 300 400] /PAGE pdfmark showpage showpage");
    outputOf("gs -q -sDEVICE=pdfwrite -o gs.pdf page.ps");
    // The copies hold the same document with and without object streams, and linearized in both
    // ways, so objects must be found by each kind of cross-reference.
    outputOf("qpdf --object-streams=disable gs.pdf plain.pdf");
    outputOf("qpdf --object-streams=generate gs.pdf streams.pdf");
    outputOf("qpdf --linearize gs.pdf linear.pdf");
    outputOf("qpdf --linearize --object-streams=generate gs.pdf linear_streams.pdf");
    const std::vector<std::string> files = {"gs.pdf", "plain.pdf", "streams.pdf", "linear.pdf", "linear_streams.pdf"};
    for (const std::string& file : files) std::filesystem::copy(file, "updated_" + file);
    // exiftool appends its changes to the file, so the newest title and metadata must win over
    // those that are still there. In UTF-16, "č" is 01 0D and "ਊ" is 0A 0A, bytes that would be
    // line ends by themselves, and the parentheses don't balance.
    outputOf("exiftool -overwrite_original '-Title=Grüße ((€ č ਊ' -XMP:Label=changed updated_*.pdf");
    // This puts each file's metadata beside it, as page.xmp for page.pdf, to be compared below.
    outputOf("exiftool -b -XMP -w xmp *.pdf");

    for (const std::string& original : files) {
        for (const std::string& file : {original, "updated_" + original}) {
            SCOPED_TRACE(file);
            const std::string report = outputOf("pdfinfo -box -enc UTF-8 " + file);
            EXPECT_EQ(fieldOf(report, "Title:"), file == original ? "Café (1) \\ 50%" : "Grüße ((€ č ਊ");
            EXPECT_EQ(jobNameOf(file.c_str()), fieldOf(report, "Title:"));
            PDFRECT box;
            std::istringstream(fieldOf(report, "CropBox:")) >> box.x1 >> box.y1 >> box.x2 >> box.y2;
            EXPECT_EQ(KX_pdfCropBox(file.c_str()), box);
            EXPECT_EQ(textOf(KX_pdfXMPObject(file.c_str())), contentOf(replaced(file, ".pdf", ".xmp").c_str()));
        }
    }
    EXPECT_EQ(log, "");
}

TEST_F(Queries, findWhatTheCatalogueNames)
{
    const char* const path = write("a.pdf", spectralPdf());
    // The line end behind the object's text is read as a space (appendPiece).
    EXPECT_EQ(textOf(KX_pdfRootObject(path)), spectral_catalogue + ' ');
    EXPECT_EQ(textOf(KX_pdfInfoObject(path)), "<</Title(Fine \\(1\\))>> ");
    EXPECT_EQ(textOf(KX_pdfMetadataObject(path)), "<x/>");
    EXPECT_FALSE(KX_pdfXMPObject(path));
    EXPECT_EQ(KX_pdfHasValidOutputIntents(path), 1);
    const auto colours = KX_pdfSpectralData(path);
    ASSERT_EQ(colours.size(), 2u);
    EXPECT_EQ(colours[0].name + colours[1].name, "BA");

    // Here the array and the intent are objects, so the search through the catalogue's text finds
    // nothing and the intents must be fetched. Object 5 doesn't exist, but the reference to a
    // profile is enough.
    write(path, pdfOf({"<</OutputIntents 2 0 R>>", "[3 0 R]", "<</DestOutputProfile 5 0 R/SpectralData<</A 4 0 R>>>>",
                       streamOf(cxfOf(cxfObject("A", cxfLab(10))))}));
    EXPECT_EQ(KX_pdfHasValidOutputIntents(path), 1) << "in objects of their own";
    EXPECT_EQ(KX_pdfSpectralData(path).size(), 1u);

    // The intents are no array here, and a /SpectralData that is a reference isn't followed.
    write(path, pdfOf({"<</OutputIntents 2 0 R/SpectralData 2 0 R>>", "<</A 3 0 R>>",
                       streamOf(cxfOf(cxfObject("A", cxfLab(10))))}));
    EXPECT_EQ(KX_pdfHasValidOutputIntents(path), 0);
    EXPECT_TRUE(KX_pdfSpectralData(path).empty());
    write(path, pdfOf({"<</OutputIntents[<</DestOutputProfile null>>]>>"}));
    EXPECT_EQ(KX_pdfHasValidOutputIntents(path), 0);
}

TEST_F(Queries, walkThePageTreeForABox)
{
    const struct {
        const char *what, *root, *page;
        std::optional<PDFRECT> box;
    } cases[] = {
        {"the page's crop box", "/MediaBox[0 0 612 792]", "/CropBox[1 2 3 4]", PDFRECT{1, 2, 3, 4}},
        {"the page's media box", "/MediaBox[0 0 612 792]", "/MediaBox[1 2 3 4.25]", PDFRECT{1, 2, 3, 4.25}},
        {"inherited boxes", "/MediaBox[0 0 612 792]/CropBox[1 2 3 4]", "/MediaBox[0 0 9 9]", PDFRECT{1, 2, 3, 4}},
        {"a crop box beyond the medium", "/MediaBox[0 0 612 792]", "/CropBox[-9 0 700 60.5]", PDFRECT{0, 0, 612, 60.5}},
        {"a larger second page", "/MediaBox[0 0 612 792]", "/Kids[5 0 R 6 0 R]", PDFRECT{0, 0, 612, 792}},
        {"a box of its own", "", "/MediaBox 4 0 R", PDFRECT{5, 6, 7, 8}},
        {"numbers of their own", "", "/MediaBox[0 0 7 0 R 8.5]", PDFRECT{0, 0, 300.5, 8.5}},
        {"a deleted page", "", "/Kids[8 0 R 9 0 R 5 0 R 6 0 R]/MediaBox[0 0 6 7]", PDFRECT{0, 0, 6, 7}},
        {"a loop", "", "/Kids[2 0 R 3 0 R]", std::nullopt},
        {"a missing page", "/MediaBox[0 0 612 792]", "/Kids[9 0 R]", std::nullopt},
    };
    for (const auto& c : cases) {
        // Object 2 is the root and object 3 its only kid. Object 5 is a page without boxes, 6 a
        // page with a large crop box, 8 is null and 9 doesn't exist. In "a deleted page", 8 and 9
        // are passed over and 5 inherits 0 0 6 7 from object 3.
        const std::string file =
            pdfOf({"<</Pages 2 0 R>>", std::string("<</Kids[3 0 R]") + c.root + ">>", std::string("<<") + c.page + ">>",
                   "[5 6 7 8]", "<</Type/Page>>", "<</CropBox[0 0 2000 2000]>>", "300.5", "null"});
        EXPECT_EQ(KX_pdfCropBox(write("a.pdf", file)), c.box) << c.what;
    }

    // The root lists object 3 twelve times. The walk must go down to the page, its third object,
    // before it turns to the other kids.
    std::string chapters;
    for (int i = 0; i < 12; ++i) chapters += "3 0 R ";
    const std::string book =
        pdfOf({"<</Pages 2 0 R>>", "<</Kids[" + chapters + "]>>", "<</Kids[4 0 R]>>", "<</MediaBox[1 2 3 4]>>"});
    EXPECT_EQ(KX_pdfCropBox(write("a.pdf", book)), (PDFRECT{1, 2, 3, 4})) << "more inner nodes than are read";
}

TEST_F(Queries, nameAJobAfterTheTitle)
{
    // A title that is refused leaves the old name, and an empty old name becomes "Untitled". The
    // extension comes off in either case, as "proof.pdf" shows.
    const struct {
        std::string title, name, result;
    } cases[] = {
        {"(Poster.indd)", "old", "Poster"},       {"2 0 R", "old", "Indirect"}, {"(UNTITLED-3)", "old", "old"},
        {"(Two\\r\\nlines\\n)", "", "Two lines"}, {"(Print)", "", "Untitled"},  {"null", "proof.pdf", "proof"},
    };
    for (const auto& c : cases) {
        const std::string file = pdfOf({"<</Author 2 0 R/Title " + c.title + ">>", "(Indirect)"}, "/Info 1 0 R");
        EXPECT_EQ(jobNameOf(write("a.pdf", file), c.name), c.result) << c.title;
    }
    EXPECT_EQ(jobNameOf("missing.pdf"), "failed");
    // The title of an encrypted document is left alone, so the job keeps its name.
    EXPECT_EQ(jobNameOf(write("a.pdf", pdfOf({"<</Title<9A03F1>>>"}, "/Info 1 0 R/Encrypt 2 0 R")), "locked"),
              "locked");

    KXJOB job;
    job.name = "kept.pdf";
    job.inputfilter_key = KXKEY_ELEMENT{1, 1};
    // Without pages the answer is -1 even though a filter is set.
    EXPECT_EQ(KX_pdfGetJobInfo(&job), -1);
    job.input_pages.emplace_back().files.emplace_back().path = "missing.pdf";
    // The missing file does no harm, since the filter ends the call before anything is opened. The
    // name keeps its extension for the same reason.
    EXPECT_EQ(KX_pdfGetJobInfo(&job), 0);
    EXPECT_EQ(job.name, "kept.pdf");
}

TEST_F(Queries, theTitleOfAGigabyteCostsAFewKilobytes)
{
    constexpr std::size_t gigabyte = 1000000000;
    const std::string start = "%PDF-1.4\n1 0 obj\n<</Title(Huge)>>\nendobj\n2 0 obj\n<</Length 1000000000>>\nstream\n";
    const std::string stream_end = "\nendstream\nendobj\n";
    // Growing the file leaves a hole where the stream's data should be, so the test needs hardly
    // any disk space where the file system allows holes.
    std::filesystem::resize_file(write("a.pdf", start), start.size() + gigabyte);
    std::ofstream("a.pdf", std::ios::app)
        << stream_end << "xref\n1 2\n"
        << entryAt(9) << entryAt(start.find("2 0 obj")) << "trailer<</Info 1 0 R>>\nstartxref\n"
        << start.size() + gigabyte + stream_end.size() << "\n%%EOF\n";
    const std::uint64_t before = bytesReadSoFar();
    EXPECT_EQ(jobNameOf("a.pdf"), "Huge");
    const std::uint64_t read = bytesReadSoFar() - before;
    // A count of 0 would mean that the counter doesn't work, and the next check would prove
    // nothing.
    EXPECT_GT(read, 0u);
    EXPECT_LT(read, 20000u);
}

TEST_F(Queries, oneStreamIsNotReadWithoutEnd)
{
    std::string names;
    // The same stream of 1 MiB is named 100,000 times, which would be some 100 GB of work. The
    // allowance (allowedGrowth) ends it, and the log must say so just once.
    for (int i = 0; i < 100000; ++i) names += "/A 2 0 R";
    const std::string file = pdfOf({"<</SpectralData<<" + names + ">>>>", streamOf(std::string(1 << 20, '\0'))});
    EXPECT_TRUE(KX_pdfSpectralData(write("a.pdf", file)).empty());
    EXPECT_EQ(log, "a.pdf unfolds to far more data than its size explains\n");
}

TEST_F(Queries, surviveDamagedFiles)
{
    write("plain.pdf", spectralPdf());
    // The fixed ID keeps the files alike from run to run. Uncompressed object streams let the
    // damage hit the objects in them directly, not only the compressed data.
    outputOf("qpdf --warning-exit-0 --static-id --object-streams=generate plain.pdf packed.pdf");
    outputOf("qpdf --warning-exit-0 --static-id --object-streams=generate --compress-streams=n plain.pdf open.pdf");
    for (const char* const file : {"plain.pdf", "packed.pdf", "open.pdf"}) {
        int titles = 0;
        forDamagedCopies(contentOf(file), 600, [&](const std::string& copy) {
            const PDFOWNER pdf(KX_pdfOpen(write("a.pdf", copy)));
            // These results don't matter; the calls only have to return.
            KX_pdfMetadataObjectf(pdf.get());
            KX_pdfSpectralDataf(pdf.get());
            KX_pdfCropBoxf(pdf.get());
            titles += jobNameOf("a.pdf") == "Fine (1)";
        });
        EXPECT_TRUE(titles > 0 && titles < 600) << file << ": both harmless and harmful changes must have been met";
    }
}
