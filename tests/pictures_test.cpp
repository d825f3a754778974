// Pictures that are printed, and those that the client saves of printed pages.

#include "tests/support/bombs.h"
#include "tests/support/jpeg.h"
#include "tests/support/peers.h"
#include "tests/support/sanitizer.h"
#include "tests/support/shop.h"

#include "kxlib/items/output.h"
#include "kxlib/raster/ovimg_format.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <zstd.h>

namespace {

// VmHWM is the highest resident memory of the process since it began, in kB, so the value never
// falls from case to case. Only the server itself is measured, not the processes it starts.
long peakMegabytes(const INSTALLATION& server)
{
    const std::string status = contentOf("/proc/" + std::to_string(server.process()) + "/status"), field = "VmHWM:";
    return std::stol(status.substr(status.find(field) + field.size())) / 1024;
}

// A small page whose tiles are 1,048,576 pixels wide.
std::string pageOfWideTiles(unsigned tile_height, unsigned planes)
{
    const std::string path = "wide." + std::to_string(getpid()) + ".ovg";
    // The page is 100 pixels wide but its tiles are 1 << 20. At a byte per pixel and plane, a row
    // of tiles 64 high with 4 planes takes 256 MiB, and one 16 high with 60 planes 960 MiB.
    OVIMGLEVEL level{.width = 100, .height = 1024, .tile_width = 1 << 20, .tile_height = tile_height, .lines = 1024};
    std::vector<std::uint8_t> tile(level.tileBytes(8), 7), packed(ZSTD_compressBound(tile.size()));
    packed.resize(ZSTD_compress(packed.data(), packed.size(), tile.data(), tile.size(), 1));
    OVIMGFILE file(path, OVIMGFILE::CREATE);
    const std::span<const std::uint8_t> parts[] = {packed};
    // One packed tile of equal bytes is stored once, and every entry of the directory points at
    // it. That keeps the file small however much it unpacks to.
    level.tiles.assign(std::size_t{level.rows()} * planes,
                       {file.append(parts), std::uint32_t(packed.size()), OVIMGTILE::PACKED});
    const OVIMGHEADER header{.width = level.width,
                             .height = level.height,
                             .image_type = planes == 4 ? OVIMG_TYPE_CMYK : OVIMG_TYPE_SEPARATIONS,
                             .x_resolution = 300,
                             .y_resolution = 300,
                             .colour_count = planes};
    file.writeDirectory({header, {}, {level}}, true);
    // Closed before it is read back, so that all that was written is in the file.
    file.close();
    const std::string content = contentOf(path);
    std::filesystem::remove(path);
    return content;
}

}  // namespace

// The processes that decode them end at a limit, and the server takes no part in it.
TEST(Pictures, thatTakeAllMemoryEndTheirJobsAlone)
{
    if (has_sanitizer) GTEST_SKIP() << "there is no limit of memory";
    SHOP shop(SETTING_NO_ASSET_DROP, [](SHOP& made) {
        std::ofstream(made.root / "etc/kx.conf", std::ios::app) << "ghostscript_memory_limit = 1000\n";
    });
    shop.change<TYPE_PRINTER>("Printer", [](PRINTER& printer) { printer.flags |= PRINTER_ENABLED; });
    // The 1000 in this text is the limit written to kx.conf above, so the two must change
    // together.
    const std::string page = shop.root / "page.ps", too_much = "needs more than 1000 MB of memory";
    std::ofstream(page) << SHOP::small_page;
    const struct {
        const char* what;
        std::string content, message;
        bool logo = false;
    } cases[] = {
        {"a thousand texts in a PNG", pngWithTexts(1000, 2 << 20), too_much},
        {"hundreds of larger ones", pngWithTexts(300, 7 << 20), too_much},
        {"a progressive JPEG", emptyProgressiveJpeg(30'000, 300), too_much},
        {"a longer one", emptyProgressiveJpeg(60'000, 1200), too_much},
        {"a TIFF packed by LZMA", tiffWithLargeDictionary(), too_much},
        {"a TIFF packed by Zstandard", tiffOfTiles(65'536, 4096, COMPRESSION_ZSTD), too_much},
        {"an imaged page with wide tiles", pageOfWideTiles(64, 4), "outside its limits"},
        {"one with wide strips", pageOfWideTiles(16, 60), "a row of tiles is too large"},
        {"a PNG as a logo", blackPng(25'000), too_much, true},
        {"a JPEG as a logo", emptyProgressiveJpeg(30'000, 300), too_much, true},
    };
    std::filesystem::create_directories(shop.root / "lib/logos");
    unsigned number = 0;
    for (const auto& c : cases) {
        const std::string name = "bomb" + std::to_string(++number), file = shop.root / "lib/logos" / name;
        std::ofstream(file, std::ios::binary) << c.content;
        // Several cases share a message and the log keeps growing, so only a rise in the count
        // shows that this case has caused it.
        const std::size_t printed = shop.ids(QUEUE_DONE).size(), said = countOf(shop.log(), c.message);
        if (c.logo) {
            // A logo case copies the set-up "Model" and lets it point at the huge picture, while
            // the page that is submitted is the small plain one.
            PAGESETUP with_logo = shop.get<TYPE_PAGESETUP>("Model");
            with_logo.options2 |= OPTION2_LOGO;
            with_logo.logo = LOGO{.path = file, .width = 1, .height = 1};
            shop.add<TYPE_PAGESETUP>(name, with_logo);
        }
        const auto start = std::chrono::steady_clock::now();
        shop.submit(c.logo ? name : "Model", name, c.logo ? page : file);
        shop.submit("Model", "of somebody else", page);
        // Two jobs go in and one more finished job is expected: that of somebody else. A picture
        // that got through would make it two.
        EXPECT_TRUE(waitUntil([&] { return shop.ids(QUEUE_DONE).size() == printed + 1; })) << c.what;
        std::printf("%s: %.1f s, %ld MB\n", c.what,
                    std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
                    peakMegabytes(shop));
        EXPECT_TRUE(waitUntil([&] { return countOf(shop.log(), c.message) > said; })) << c.what;
        // The peak includes all earlier cases, so this bound has to hold for the whole run.
        EXPECT_LT(peakMegabytes(shop), 400) << c.what;
    }
    EXPECT_EQ(shop.end(SIGTERM), 0);
}

// Its left half is red and its right half clear: paper shows through.
TEST(Previews, showATransparentPageOnPaper)
{
    INSTALLATION server;
    server.start();
    const auto run = [&](const std::string& command) {
        return std::system(("cd '" + server.root.string() + "' && " + command).c_str());
    };
    // The extent adds 100 clear pixels to the right of the red ones, and PNG32 makes sure that the
    // file keeps its alpha channel.
    ASSERT_EQ(
        run("convert -size 100x50 xc:red -background none -extent 200x50 -units PixelsPerInch -density 100 PNG32:clear.png"),
        0);
    const std::string said = server.client("print '" + (server.root / "clear.png").string() + "'");
    // Sampling to 2 x 1 takes one pixel from each half and writes each as three bare bytes.
    ASSERT_EQ(run("convert prints/clear*.png -sample '2x1!' -depth 8 rgb:halves"), 0) << said;
    // The length is given since the text has zero bytes, at the first of which it would otherwise
    // end.
    EXPECT_EQ(contentOf(server.root / "halves"), std::string("\xFF\0\0\xFF\xFF\xFF", 6));
    EXPECT_EQ(server.end(SIGTERM), 0);
}
