// What a document can't do to the server.

#include "filters/pdf/testing/pdf_filter.h"
#include "kxlib/log/step.h"
#include "tests/support/small_disk.h"

#include <QByteArray>
#include <fstream>
#include <sys/stat.h>
#include <thread>

// A layered picture of four planes and 1000 lines, as PostScript's text: what Ghostscript itself begins a page with.
static std::string headOfPage(const std::string& width)
{
    return "<38425053 0001 000000000000 0004 000003E8 " + width + " 0008 0004 00000000 00000000 00000000 0000>";
}

TEST_F(PdfFilter, endsWhatTakesTooMuch)
{
    const struct {
        const char* what;
        unsigned megabytes, seconds;
        std::string program;
        int result;
        const char* message;
    } cases[] = {
        {"time", 0, 1, "{} loop", -1, "ghostscript_time_limit"},
        {"each page has its own time", 0, 4,
         "5 { showpage usertime 1000 add { dup usertime lt { exit } if } loop } repeat", 1, ""},
        {"a page that the document itself writes, a byte now and then", 0, 1,
         "/F (%pipe%page1) (w) file def F " + headOfPage("00000008") +
             " writestring { F 0 write F flushfile usertime 300 add { dup usertime lt { exit } if } loop pop } loop",
         -1, "ghostscript_time_limit"},
        {"a huge page that the document itself announces", 0, 0,
         "(%pipe%page1) (w) file dup " + headOfPage("30000000") + " writestring flushfile", -1, "is too large"},
        {"memory", 200, 0, "[ 20 { 16000000 string } repeat ]", -1, "ghostscript_memory_limit"},
        {"memory, and goes on without it", 200, 0, "{ [ 20 { 16000000 string } repeat ] } stopped showpage", -1,
         "ghostscript_memory_limit"},
    };
    unsigned number = 2000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        limitGhostscript(c.megabytes, c.seconds);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw("%!PS\n<</PageSize[8 4]>>setpagedevice " + c.program + "\n", pages), c.result) << c.what;
        EXPECT_NE(errorsOfJob(number).find(c.message), std::string::npos) << c.what;
    }
}

// A job without its profiles, the copy of its document or a scratch file would be drawn in other colours, in another
// size or not at all.
TEST_F(PdfFilter, waitsForRoomOnADiskThatTakesNoFurtherFiles)
{
    const SMALLDISK disk(fs::absolute("few_files"), "10m,nr_inodes=40");
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    fs::create_directories("lib/icc");
    for (const char* const name : {"default_cmyk.icc", "a98.icc"})
        fs::copy_file(fs::path("/usr/share/color/icc/ghostscript") / name, fs::path("lib/icc") / name,
                      fs::copy_options::overwrite_existing);
    pagesetup.press_profile = "default_cmyk.icc";
    pagesetup.rgb_profile = "a98.icc";
    const struct {
        const char* what;
        std::string document;
    } cases[] = {
        {"CMYK and RGB in a group",
         pdf({{"/Group<</S/Transparency/CS/DeviceRGB>>/Resources<</ExtGState<</H<</ca 0.5>>>>>>",
               "0.2 0.4 0.6 0.1 k 0 0 4 4 re f /H gs 0 0.8 0.2 rg 4 0 4 4 re f"}})},
        {"size at the end",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: (atend)\n%%EndComments\n0 0.8 0.2 setrgbcolor 10 10 36 18 rectfill\n"
         "%%Trailer\n%%BoundingBox: 10 10 18 14\n%%EOF\n"},
    };
    unsigned number = 3000;
    for (const auto& c : cases) {
        std::vector<DRAWN> wanted;
        ASSERT_EQ(draw(c.document, wanted), 1) << c.what;
        variables().temp_dir = disk.path;
        unsigned free = 0;
        for (bool drawn = false; !drawn && free < 30; ++free) {
            unsigned others = 0;
            while (std::ofstream(disk.path / std::to_string(others))) ++others;
            for (unsigned i = 0; i < free; ++i) fs::remove(disk.path / std::to_string(i));
            const KXSTEPLOG log(++number);
            std::vector<DRAWN> pages;
            drawn = draw(c.document, pages) == 1;
            if (!drawn) EXPECT_EQ(log.cause(), FAILURE_NO_ROOM) << c.what << ", room for " << free << " files";
            else
                for (const unsigned x : {1, 6}) EXPECT_EQ(pages.at(0).at(x, 1), wanted.at(0).at(x, 1)) << c.what;
        }
        EXPECT_GT(free, 3u) << c.what;
        EXPECT_LT(free, 30u) << c.what << ": it is drawn when there is room";
        variables().temp_dir = usual.temp_dir;
    }
}

// Its comments may promise small pages.
TEST_F(PdfFilter, takesLittleMemoryForWidePostScript)
{
    limitGhostscript(400, 0);
    std::vector<DRAWN> pages;
    EXPECT_EQ(
        draw("%!PS\n%%BoundingBox: 0 0 8 4\n<</PageSize[30000 200]>>setpagedevice 9 9 9 9 rectfill showpage\n", pages),
        1);
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].page.width, 30000u);
    EXPECT_EQ(pages[0].at(10, 185).values[3], 255u);
}

// A drawing of packed blanks, which takes long to read.
static std::string longForm(const std::string& attributes, int bytes)
{
    const QByteArray packed = qCompress(QByteArray(bytes, ' ')).mid(4);  // behind their number
    return stream("/Subtype/Form/BBox[0 0 1 1]/Filter/FlateDecode" + attributes, packed.toStdString());
}

// Ghostscript passes over drawings that a page only has at hand. Here they have 16 GB to look through for thick
// letters.
TEST_F(PdfFilter, drawsWithoutAnInspectionThatTakesTooLong)
{
    constexpr int first = 3, count = 1000;
    std::string drawings;
    for (int i = 0; i < count; ++i) drawings += "/F" + std::to_string(i) + ' ' + std::to_string(first + i) + " 0 R";
    const PAGE page{"/Resources<</Font<<>>/XObject<<" + drawings + ">>>>", ""};
    limitGhostscript(0, 2);
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(pdf({page}, std::vector<std::string>(count, longForm("", 16'000'000))), pages), 1);
    EXPECT_EQ(pages.size(), 1u);
}

// A large set of plans takes longer than a page may, also where it is looked through once more at the end.
TEST_F(PdfFilter, givesEachPageItsOwnTimeForTheInspection)
{
    constexpr int first = 3, count = 12;
    const std::string group = "/Group<</S/Transparency/CS/DeviceRGB>>";
    for (const std::string state : {"/ExtGState<</H<</ca 0.5>>>>", ""}) {
        std::vector<PAGE> plans;
        for (int i = 0; i < count; ++i)
            plans.push_back(
                {group + "/Resources<<" + state + "/XObject<</F " + std::to_string(first + i) + " 0 R>>>>", "/F Do"});
        std::ofstream(file) << pdf(plans, std::vector<std::string>(count, longForm(group, 30'000'000)));
        const std::string inspection =
            "KX_TIME_LIMIT=1 " KX_TREE "/lib/inputfilters/pdf.inspect " + file + " '' 1 0 inks spots";
        EXPECT_EQ(std::system((inspection + " | grep -q ready").c_str()), 0) << state;
    }
}

// As after a kill of the server, which can stop nobody any more.
TEST_F(PdfFilter, anInspectionEndsWhenNobodyReadsItsAnswer)
{
    const std::string endless = std::filesystem::temp_directory_path() / ("endless_" + std::to_string(::getpid()));
    ASSERT_EQ(::mkfifo(endless.c_str(), 0600), 0);
    const std::string inspection =
        "timeout 60 " KX_TREE "/lib/inputfilters/pdf.inspect " + endless + " '' 1 0 inks spots";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(std::system((inspection + " | true").c_str()), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
    std::filesystem::remove(endless);
}

// The document is linked into the job's directory, as the preloaded library and the profiles are.
TEST_F(PdfFilter, letsNoDocumentWriteThroughALink)
{
    // A temporary file's name, whose last 9 letters are its own, tells the document its directory.
    const std::string program = "/Own null (w) .tempfile closefile def /Folder Own length 9 sub def\n"
                                "/Path Folder Name length add string def\n"
                                "Path 0 Own 0 Folder getinterval putinterval Path Folder Name putinterval\n"
                                "{ Path (a) file dup (%) writestring closefile } stopped showpage\n";
    for (const std::string name : {"document", "../document"}) {
        const std::string document = "%!PS\n<</PageSize[8 4]>>setpagedevice /Name (" + name + ") def\n" + program;
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(document, pages), 1);
        EXPECT_EQ(fs::file_size(file), document.size()) << name;
    }
}

// A page tree so deep that libqpdf runs out of stack.
TEST_F(PdfFilter, outlivesAHostileDocument)
{
    std::vector<std::string> chain;
    for (unsigned number = 3; number < 60000; ++number)
        chain.push_back("<</Type/Pages/Count 1/Kids[" + std::to_string(number + 1) + " 0 R]>>");
    std::string document = pdf({{"", ""}}, chain);
    document.replace(document.find("Kids[60000"), 10, "Kids[    3");
    std::jthread stopper([&](const std::stop_token& ended) {  // Ghostscript may take its time over it
        for (int i = 0; i < 200 && !ended.stop_requested(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        KXAbort(abort);
    });
    // The address sanitizer would report that the process which reads the document ran out of stack.
    const char* const options = std::getenv("ASAN_OPTIONS");
    ::setenv("ASAN_OPTIONS", ((options ? options : "") + std::string(":handle_segv=0")).c_str(), 1);
    std::vector<DRAWN> pages;
    EXPECT_NE(draw(document, pages), -2);
    if (options) ::setenv("ASAN_OPTIONS", options, 1);
    else ::unsetenv("ASAN_OPTIONS");
}

TEST_F(PdfFilter, stopsAtOnceAndLeavesNothingBehind)
{
    const std::string own = variables().temp_dir = "drawn";  // other tests draw at the same time
    const auto directories = [&] { return std::distance(fs::directory_iterator(own), fs::directory_iterator()); };
    fs::create_directories(own + "/drawing_1.job");  // a crash left it
    std::ofstream(own + "/drawing_1.job/document") << "old";
    KXDllClose(filter.module);
    filter.module = KXDllOpenFile(KX_TREE "/lib/inputfilters/pdf.so");
    EXPECT_EQ(directories(), 0);

    std::ofstream(file) << "%!PS\n{} loop\n";
    job.input_pages = {RIPJOBPAGE{.received_files = {PAGEFILE{.path = file}}}};
    job.type = 51;
    InputFilterObject object;
    object.abort = &abort;
    RIPJOBPAGE page;
    void* const handle =
        filter.bind<decltype(InputFilterOpen)>("InputFilterOpen")(job, pagesetup, nullptr, object, 72, 72);
    ASSERT_TRUE(handle);
    EXPECT_EQ(directories(), 1);
    std::thread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        KXAbort(abort);
    });
    EXPECT_EQ(filter.bind<decltype(InputFilterGetNextPageInfo)>("InputFilterGetNextPageInfo")(handle, job, pagesetup,
                                                                                              object, page),
              -1);
    stopper.join();
    filter.bind<decltype(InputFilterClose)>("InputFilterClose")(handle);
    EXPECT_EQ(directories(), 0);
}
