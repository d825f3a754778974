// Each engine of printer drivers: a TIFF of 24 x 36 inch through the installed server to the closed print file, on a
// printer that `kxclient addprinter` has set up, at the mode nearest to 600 dpi. The stand-ins of makers' kits throw
// their pictures away.
#include "benchmarks/bench.h"
#include "benchmarks/printing_server.h"

#include <cmath>

namespace fs = std::filesystem;

namespace {

// Compares the speed of printer drivers with that of one reference driver and notes the server's
// peak memory for each. WORKSHOP prepares one TIFF that all engines print, and its measure starts
// a fresh server for every engine, adds the printer and takes the median of three prints. main
// measures the reference first, because its speed is the divisor of every comparison.
constexpr unsigned first_port = 25700;
constexpr const char* items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 2, "render_slots": 2}}
])";

// The choices are pasted into a shell command as they stand, so they carry their own quotes. An
// engine that needs none leaves them empty.
struct ENGINE {
    std::string name;
    const char *driver, *choices = "";
};
// In millimetres, 24 x 36 inch is 609.6 x 914.4, rounded up here so that the page fits. The
// adjacent literals join into one string, in the middle of an option's name too.
constexpr const char* sheet_of_the_page =
    "--set 'Sheet size=User defined' --set 'Sheet width for user defined page sizes=610' --set 'Sheet height for user "
    "defined page sizes=915'";
// clang-format off
const ENGINE reference{"driver_escp2", "drv-epson-sc-p9500"};
const ENGINE engines[] = {
    {"driver_escp2_white",  "drv-epson-sc-s80600", "--set 'Inks to use=Colour + White' --set 'White / Metallic generation=Automatic (clear media)'"},
    {"driver_escpr",        "drv-epson-wf-r8590", sheet_of_the_page},
    {"driver_htm2",         "drv-epson-sc-r5000-htm"},
    {"driver_emodule",      "drv-epson-sc-p9500-htm"},
    {"driver_ivec",         "drv-canon-pro4000"},
    {"driver_ivec_contone", "drv-canon-pro4000-htm"},
    {"driver_garo",         "drv-canon-ipf780"},
    {"driver_hp",           "drv-hp-z5600"},
    {"driver_hp_contone",   "drv-hp-z6800-contone"},
    {"driver_hplfp",        "drv-hp-z9-contone"},
    {"driver_oki",          "drv-oki-pro-9000", sheet_of_the_page},
    {"driver_mimaki",       "drv-mimaki-jv400"},
    {"driver_flatbed",      "drv-cet-q5"},
};
// clang-format on

class WORKSHOP {  // what all engines are measured with
public:
    WORKSHOP()
    {
        fs::create_directories(folder_);
        const std::string pdf = folder_ / "page.pdf";
        BENCHSERVER::run(build_ + "/bench/make_page " + pdf + " 1");
        // At 360 dpi the page becomes 8640 x 12960 pixels.
        BENCHSERVER::run("gs -q -r360 -sDEVICE=tiff24nc -o " + tiff_ + ' ' + pdf);
        for (const std::string kit : {"htm2", "emodule", "hpldrlgl", "hplfpsdk"})
            std::ofstream(folder_ / (kit + ".json")) << R"({"discard": true})";
        ::setenv("KX_KIT_DATA", folder_.c_str(), 1);
    }
    ~WORKSHOP() { fs::remove_all(folder_); }

    // Megapixels a second.
    double measure(const BENCH& bench, const ENGINE& engine) const
    {
        PRINTINGSERVER server(items, first_port);
        const std::string root = server.root, client = root + "/bin/kxclient ";
        server.run("cmake --install '" + build_ + "' --component standins --prefix " + root + " >/dev/null");
        // The client's output goes to stderr, which leaves stdout to the figures.
        server.run(client + "addprinter Printer " + engine.driver + ".so " + engine.choices + " >&2");
        // Switched off, the printer leaves its print files in the print queue, where print() looks
        // for them.
        server.run(client + "switch Printer off >&2");
        std::vector<double> seconds(3);
        for (double& run : seconds) run = server.print(tiff_, 1);

        const double speed = server.page_megapixels / BENCH::median(seconds);
        // The resolution follows from the pixel count: 311.04 megapixels on 864 square inches are
        // 360,000 a square inch, so 600 dpi. If the two directions differ, this is their geometric
        // mean.
        const long dpi = std::lround(std::sqrt(server.page_megapixels * 1e6 / (24 * 36)));
        bench.figure(engine.name, speed,
                     "megapixels/s (page.tif, " + std::string(engine.driver) + ", about " + std::to_string(dpi) +
                         " dpi)");
        // Read while the server still runs, since its entry in /proc goes with it. The peak covers
        // this engine alone, as no other has used the process.
        bench.figure(engine.name + "_memory", peakMegabytes(std::to_string(server.process)), "MB at the peak");
        return speed;
    }

private:
    // The members are initialised in this order and before the constructor's body: tiff_ needs
    // folder_.
    const std::string build_ = fs::path(KX_TREE).parent_path();
    const fs::path folder_ = "/dev/shm/orvane-bench-drivers-" + std::to_string(::getpid());
    const std::string tiff_ = folder_ / "page.tif";
};

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    // A word can choose several engines: driver_hp is also part of the names of driver_hp_contone
    // and driver_hplfp.
    const auto wanted = [&](const ENGINE& engine) {
        return bench.wanted(engine.name + "_vs_escp2") || bench.wanted(engine.name + "_memory");
    };
    // Leaves before the workshop is built, as drawing the page takes time that is wasted if no
    // engine is wanted.
    if (!wanted(reference) && std::ranges::none_of(engines, wanted)) return 0;
    try {
        const WORKSHOP workshop;
        const double escp2 = workshop.measure(bench, reference);
        for (const ENGINE& engine : engines)
            if (wanted(engine))
                bench.figure(engine.name + "_vs_escp2", workshop.measure(bench, engine) / escp2, "times");
    } catch (const SERVERERROR& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
