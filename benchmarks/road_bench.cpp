// The whole road, as its user goes it: from a job's entry into the queue of the installed server to its closed print file.
// All files lie in memory, so no disk is in any figure. Ghostscript's bitcmyk device draws the same file with eight threads.
#include "benchmarks/bench.h"
#include "benchmarks/server.h"
#include "kxlib/items/job.h"

namespace fs = std::filesystem;

namespace {

constexpr unsigned first_port = 25500;
constexpr double page_pixels = 8640.0 * 12960 / 1e6;       // 24 x 36 inch at 360 dpi, in millions

// The ready-made printer of the figures: 360 dpi, eleven inks, two bits a dot.
constexpr const char* items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 2, "render_slots": 2}},
  {"class": "PRINTER", "name": "Printer", "item": {"driver_file_name": "vez-adevi-va-r9000.so"}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "vez-adevi-va-r9000.so", "x_resolution": 360, "y_resolution": 360,
    "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}},
  {"class": "PAGESETUP", "name": "Page", "item": {"printer_key": "Printer", "media_key": "Paper", "x_resolution": 360, "y_resolution": 360,
    "colourspace": 2, "press_profile": "match/cmyk.icc", "rgb_profile": "monitors/sRGB.icc", "intent": 1, "options2": 1}}
])";

class SERVER : public BENCHSERVER {
public:
    SERVER() : BENCHSERVER(items, first_port) {}

    // Seconds from handing in until each page has its print file.
    double print(const std::string& file, std::size_t pages)
    {
        const DBASEFILEINFO page_setup = connection->askFor<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})});
        const auto start = std::chrono::steady_clock::now();
        connection->ask(KXLP_SUBMIT_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.pagesetup_key = page_setup.key, .name = "page.pdf"})}, file);
        std::vector<unsigned> printed;
        while (printed.size() < pages) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            printed = jobs(QUEUE_PRINT);
            if (std::chrono::steady_clock::now() - start > std::chrono::minutes(5)) throw SERVERERROR("The pages aren't printed");
        }
        const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        while (!(printed = jobs(QUEUE_PRINT)).empty()) connection->ask(KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>({printed})});
        return seconds;
    }
    std::vector<unsigned> jobs(KXQUEUE queue)
    {
        return connection->askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS, {PACKETITEM::make<TYPE_DBREQUEST>({.value = static_cast<int>(queue)})}).ids;
    }
    double peakMegabytes() const
    {
        std::ifstream status("/proc/" + std::to_string(process) + "/status");
        for (std::string word; status >> word;)
            if (double kilobytes; word == "VmHWM:" && status >> kilobytes) return kilobytes / 1024;
        return 0;
    }
};

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    const struct { const char *name, *input, *arguments; std::size_t pages; bool tiff; } roads[] = {
        {"road_pdf", "page.pdf, 43 % white", "1", 1, false},
        {"road_pdf_full", "page.pdf without white", "1 full", 1, false},
        {"road_pdf4", "page.pdf, four pages", "4", 4, false},
        {"road_tiff", "page.tif, 43 % white", "1", 1, true},
    };
    std::unique_ptr<SERVER> server;
    try {
        for (const auto& road : roads) {
            if (!bench.wanted(road.name)) continue;
            if (!server) server = std::make_unique<SERVER>();
            const std::string pdf = server->root / "page.pdf", tiff = server->root / "page.tif", bits = server->root / "o.bit";
            SERVER::run(fs::path(KX_TREE).parent_path().string() + "/bench/make_page " + pdf + ' ' + road.arguments);
            if (road.tiff) SERVER::run("gs -q -dNOPAUSE -dBATCH -r360 -sDEVICE=tiff24nc -o " + tiff + ' ' + pdf);
            std::vector<double> ours, theirs;
            for (int i = 0; i < 5; ++i) {
                theirs.push_back(BENCH::seconds([&] {
                    SERVER::run("gs -q -dNOPAUSE -dBATCH -r360 -sDEVICE=bitcmyk -dBandHeight=256 -dNumRenderingThreads=8 -o " + bits + ' ' + pdf);
                }, 1));
                ours.push_back(server->print(road.tiff ? tiff : pdf, road.pages));
            }
            const std::string name = road.name, of = std::string(" (") + road.input + ", 360 dpi)";
            bench.figure(name, static_cast<double>(road.pages) * page_pixels / BENCH::median(ours), "megapixels/s" + of);
            bench.figure(name + "_vs_ghostscript", BENCH::median(theirs) / BENCH::median(ours), "times" + of);
            fs::remove(bits);
        }
        if (server) bench.figure("road_memory", server->peakMegabytes(), "MB (the server's peak, without Ghostscript)");
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
