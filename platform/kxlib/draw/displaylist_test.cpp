#include "kxlib/draw/displaylist.h"

#include "kxlib/raster/ovimg.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

struct PAGEFOLDER {                      // one an open test
    std::string path = "displaylist." + std::to_string(getpid());
    PAGEFOLDER() { std::filesystem::create_directory(path); }
    ~PAGEFOLDER() { std::filesystem::remove_all(path); }
};

// Every sample of plane p at (x, y) is 40 p + 10 y + x.
std::string imagedPage(const PAGEFOLDER& folder, OVIMGHEADER header)
{
    const std::string path = folder.path + "/page.ovg";
    auto file = OVIMG_Create(path, header);
    std::vector<std::uint8_t> line(header.width * header.colour_count);
    for (unsigned y = 0; y < header.height; ++y) {
        for (unsigned p = 0; p < header.colour_count; ++p)
            for (unsigned x = 0; x < header.width; ++x)
                line[p * header.width + x] = std::uint8_t(40 * p + 10 * y + x);
        OVIMG_WriteScanline(*file, line.data(), y);
    }
    EXPECT_EQ(OVIMG_Close(std::move(file)), 0);
    return path;
}

DISPLAYITEM pageItem(const std::string& path)
{
    DISPLAYITEM item;
    item.job.output_pages = {RIPJOBPAGE{.type = PAGE_IMAGED, .files = {PAGEFILE{.path = path}}}};
    item.open = ovsepsInput_InputFilterOpen;
    item.getNextPageInfo = ovsepsInput_InputFilterGetNextPageInfo;
    item.readScanline = ovsepsInput_InputFilterReadScanline;
    item.close = ovsepsInput_InputFilterClose;
    return item;
}

} // namespace

TEST(DisplayList, readsAnImagedPageAtItsOwnSize)
{
    PAGEFOLDER folder;
    const std::string path = imagedPage(folder, {.width = 5, .height = 4, .image_type = OVIMG_TYPE_CMYK,
                                                 .x_resolution = 360, .y_resolution = 180, .colour_count = 4});
    DISPLAYLIST list{.x_resolution = 360, .y_resolution = 180};
    list.items.push_back(pageItem(path));
    ASSERT_EQ(KXDisplayListInit(list, nullptr), 0);
    EXPECT_EQ(list.format.colourspace, CS_CMYK);
    EXPECT_EQ(list.format.channels, 4u);
    EXPECT_EQ(list.format.width, 5u);
    EXPECT_EQ(list.height, 4u);
    EXPECT_EQ(list.y_resolution, 180);
    list.format.lines = 3;
    auto block = scanlinebufAlloc(list.format);
    ASSERT_EQ(KXDisplayListReadScanline(list, *block, 1), 0);
    EXPECT_EQ(block->line(2).plane(3)[4], 40 * 3 + 10 * 3 + 4);
}
