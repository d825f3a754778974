// The whole road, as its user goes it: from a job's entry into the queue of the installed server to its closed print
// file. All files lie in memory, so no disk is in any figure. Ghostscript's bitcmyk device draws the same page with
// eight threads.
#include "benchmarks/bench.h"
#include "benchmarks/printing_server.h"

namespace fs = std::filesystem;

namespace {

constexpr unsigned first_port = 25500;
constexpr double page_pixels = 8640.0 * 12960 / 1e6;  // 24 x 36 inch at 360 dpi, in millions

// A real printer: 360 dpi, two bits a dot. It is offline, so its print files stay in the print queue.
constexpr const char* items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 2, "render_slots": 2}},
  {"class": "PRINTER", "name": "Printer", "item": {"driver_file_name": "vez-adevi-va-r9000.so"}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "vez-adevi-va-r9000.so", "x_resolution": 360, "y_resolution": 360,
    "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}},
  {"class": "PAGESETUP", "name": "Page", "item": {"printer_key": "Printer", "media_key": "Paper", "x_resolution": 360, "y_resolution": 360,
    "colourspace": 2, "press_profile": "match/cmyk.icc", "rgb_profile": "monitors/sRGB.icc", "intent": 1, "options2": 3}}
])";

class SERVER : public PRINTINGSERVER {
public:
    SERVER() : PRINTINGSERVER(items, first_port) {}

    // The peak of the Ghostscript that runs now.
    double ghostscriptMegabytes() const
    {
        double sum = 0;
        std::error_code ended;
        for (const fs::directory_entry& thread :
             fs::directory_iterator("/proc/" + std::to_string(process) + "/task", ended)) {
            std::ifstream started(thread.path() / "children");
            for (std::string child; started >> child;)
                if (fs::read_symlink("/proc/" + child + "/exe", ended).filename() == "gs") sum += peakMegabytes(child);
        }
        return sum;
    }
};

struct ROAD {
    std::string name;
    const char *input, *arguments;
    std::size_t pages;
    const char* picture = nullptr;  // the options with which Ghostscript makes one picture of the page first
    bool tiff = false;              // it can't read that itself, so it draws the page
};

// Each road has a server of its own, whose memory no other has used.
void measure(const BENCH& bench, const ROAD& road)
{
    SERVER server;
    const std::string pdf = server.root / "page.pdf", bits = server.root / "o.bit";
    const std::string ghostscript = "TMPDIR=" + server.root.string() + " gs -q -dNOPAUSE -dBATCH -r360 ";
    SERVER::run(fs::path(KX_TREE).parent_path().string() + "/bench/make_page " + pdf + ' ' + road.arguments);
    const std::string file = road.picture ? (server.root / "picture").string() : pdf;
    if (road.picture) SERVER::run(ghostscript + road.picture + " -o " + file + ' ' + pdf);
    std::vector<double> ours, theirs;
    for (int i = 0; i < (road.pages > 1 ? 3 : 5); ++i) {
        theirs.push_back(BENCH::seconds(
            [&] {
                SERVER::run(ghostscript + "-sDEVICE=bitcmyk -dBandHeight=256 -dNumRenderingThreads=8 -o " + bits + ' ' +
                            (road.tiff ? pdf : file));
            },
            1));
        ours.push_back(server.print(file, road.pages));
    }
    const std::string of = std::string(" (") + road.input + ", 360 dpi)";
    bench.figure(road.name, static_cast<double>(road.pages) * page_pixels / BENCH::median(ours), "megapixels/s" + of);
    bench.figure(road.name + "_vs_ghostscript", BENCH::median(theirs) / BENCH::median(ours), "times" + of);

    // The server's peak over all runs and Ghostscript's in one more, added up although they need not meet.
    double drawing = 0;
    server.print(file, road.pages, [&] { drawing = std::max(drawing, server.ghostscriptMegabytes()); });
    bench.figure(road.name + "_memory", peakMegabytes(std::to_string(server.process)) + drawing,
                 "MB at the peak, " + std::to_string(int(drawing)) + " of them Ghostscript's");
}

// Pages of 2 x 2 inch, each with a text and a colour of its own.
void makeBook(const std::string& pdf, unsigned pages)
{
    SERVER::run("gs -q -sDEVICE=pdfwrite -g1440x1440 -o " + pdf + " -c '/Times-Roman 40 selectfont 1 1 " +
                std::to_string(pages) +
                " {dup 500 div 0.4 0.7 setrgbcolor 9 9 126 60 rectfill 9 90 moveto 9 string cvs show showpage} for'");
}

void measureLongDocument(const BENCH& bench)
{
    SERVER server;
    const std::string pdf = server.root / "book.pdf";
    makeBook(pdf, 500);
    double ghostscript = 0, early = 0;
    const auto peak = [&] { return peakMegabytes(std::to_string(server.process)) + ghostscript; };
    const double seconds = server.print(pdf, 500, [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ghostscript = std::max(ghostscript, server.ghostscriptMegabytes());
        if (early == 0 && server.jobs(QUEUE_PRINT).size() >= 100) early = peak();
    });
    bench.figure("road_pdf500", 500 / seconds, "pages/s (2 x 2 inch, 360 dpi)");
    bench.figure("road_pdf500_memory", peak(), "MB, the server's peak and Ghostscript's");
    bench.figure("road_pdf500_growth", peak() - early, "MB of that from page 100 to page 500");
}

// From the first file that leaves the hot folder to the last print file.
void measureManyFiles(const BENCH& bench)
{
    constexpr std::size_t count = 1000;
    SERVER server;
    const fs::path pdf = server.root / "page.pdf", folder = server.root / "drop/Page";
    makeBook(pdf, 1);
    for (std::size_t i = 0; i < count; ++i) fs::copy_file(pdf, folder / (std::to_string(i) + ".pdf"));
    const auto giving_up = std::chrono::steady_clock::now() + std::chrono::minutes(15);
    const auto waitFor = [&](const auto& done) {
        for (; !done(); std::this_thread::sleep_for(std::chrono::milliseconds(20)))
            if (std::chrono::steady_clock::now() > giving_up) throw SERVERERROR("The files aren't printed");
    };
    waitFor([&] { return !fs::exists(folder / "0.pdf"); });
    const double seconds =
        BENCH::seconds([&] { waitFor([&] { return server.jobs(QUEUE_PRINT).size() == count; }); }, 1);
    bench.figure("road_thousand", count / seconds, "jobs/s (1,000 PDF files of 2 x 2 inch dropped at once)");
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    const ROAD roads[] = {
        {"road_pdf", "page.pdf, 43 % white", "1", 1},
        {"road_pdf_full", "page.pdf without white", "1 full", 1},
        {"road_pdf4", "page.pdf, four pages", "4", 4},
        {"road_tiff", "page.tif, 43 % white", "1", 1, "-sDEVICE=tiff24nc", true},
        {"road_poster", "a PDF of one picture with 300 dpi, packed without loss", "1 full", 1,
         "-r300 -sDEVICE=pdfimage24 -sCompression=Flate"},
        {"road_poster_jpeg", "a PDF of one picture with 300 dpi, as JPEG", "1 full", 1,
         "-r300 -sDEVICE=pdfimage24 -sCompression=JPEG -dJPEGQ=92"},
    };
    try {
        for (const ROAD& road : roads)
            if (bench.wanted(road.name + "_vs_ghostscript") || bench.wanted(road.name + "_memory"))
                measure(bench, road);
        if (bench.wanted("road_pdf500_memory") || bench.wanted("road_pdf500_growth")) measureLongDocument(bench);
        if (bench.wanted("road_thousand")) measureManyFiles(bench);
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
