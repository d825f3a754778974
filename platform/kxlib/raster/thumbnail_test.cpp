/*
 * Writes a small preview with an alpha channel to the temporary directory and reads back what the
 * JPEG and bitmap functions make of it: size, density, colours and row order. A second,
 * independent test puts rows into an image buffer and turns it by 180 degrees.
 */
#include "kxlib/raster/thumbnail.h"

#include "kxlib/raster/imagebuf.h"
#include "kxlib/raster/ovimg.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <jpeglib.h>
#include <unistd.h>

TEST(Thumbnail, previewsFitTheirBox)
{
    // A red half above a half that is clear.
    const std::string path = std::filesystem::temp_directory_path() / ("thumbnail_test." + std::to_string(::getpid()));
    const OVIMGHEADER header{.width = 300,
                             .height = 150,
                             .image_type = OVIMG_TYPE_RGB,
                             .x_resolution = 96,
                             .y_resolution = 96,
                             .alpha_flags = 0x80};
    auto image = OVIMG_Create(path, header);
    for (unsigned y = 0; y < 150; ++y) {
        // Four planes of 300 bytes: red, green, blue, alpha. Red stays 200 in the clear half too,
        // so paper appears there only if alpha is applied.
        std::vector<std::uint8_t> line(1200);
        std::fill_n(line.begin(), 300, std::uint8_t{200});
        std::fill_n(line.begin() + 900, 300, static_cast<std::uint8_t>(y < 75 ? 255 : 0));
        ASSERT_EQ(OVIMG_WriteScanline(*image, line.data(), y), 0);
    }
    ASSERT_EQ(OVIMG_Close(std::move(image)), 0);

    // The scales are 0.18, 4 and 1/300. They turn 96 dpi into 17.28, 384 and 0.32, which round to
    // 17, 384 and 0.
    const struct {
        unsigned box_width, box_height, width, height, density;
    } cases[] = {{54, 54, 54, 27, 17}, {1200, 1800, 1200, 600, 384}, {1, 1, 1, 1, 0}};
    for (const auto& c : cases) {
        const auto jpeg = previewToJpeg(path, c.box_width, c.box_height);
        ASSERT_FALSE(jpeg.empty());
        jpeg_decompress_struct info;
        jpeg_error_mgr error;
        info.err = jpeg_std_error(&error);
        jpeg_create_decompress(&info);
        jpeg_mem_src(&info, jpeg.data(), jpeg.size());
        jpeg_read_header(&info, TRUE);
        EXPECT_EQ(info.image_width, c.width);
        EXPECT_EQ(info.image_height, c.height);
        EXPECT_EQ(info.X_density, c.density);
        jpeg_start_decompress(&info);
        std::vector<std::uint8_t> row(3 * c.width);
        JSAMPROW first = row.data();
        jpeg_read_scanlines(&info, &first, 1);
        // A single pixel blends the red half with the paper, so its colour is not tested. The
        // margin of 12 allows for lossy compression.
        if (c.width > 1) {
            EXPECT_NEAR(row[0], 200, 12);
            EXPECT_NEAR(row[1], 0, 12);
        }
        // One row was read, and jpeg_finish_decompress would treat the unread rest as an error.
        jpeg_abort_decompress(&info);
        jpeg_destroy_decompress(&info);
    }
    // The picture becomes 10 by 5 with rows of 32 bytes, so its top row is the last, at 54 + 4 *
    // 32.
    const auto bitmap = previewToBMP(path, 10, 10);
    ASSERT_EQ(bitmap.size(), 54U + 5 * 32);
    EXPECT_EQ(bitmap[54], 255) << "the lowest row comes first, and is paper";
    EXPECT_EQ(bitmap[54 + 4 * 32], 0) << "blue comes first";
    EXPECT_EQ(bitmap[54 + 4 * 32 + 2], 200);
    std::filesystem::remove(path);
    EXPECT_TRUE(previewToJpeg(path, 54, 54).empty());
}

TEST(ImageBuf, turnsASide)
{
    const auto side = KX_ImageBufInit({.width = 3, .channels = 2, .fill = 255}, 4);
    ASSERT_TRUE(side);
    // Each row is two planes of three samples: 1 2 3 and 4 5 6, then 11 12 13 and 14 15 16.
    const std::uint8_t rows[] = {1, 2, 3, 4, 5, 6, 11, 12, 13, 14, 15, 16};
    EXPECT_EQ(side->putRows(0, 2, rows), 0);
    // Rows 3 and 4 are asked for, but the last row is 3.
    EXPECT_LT(side->putRows(3, 2, rows), 0);
    side->rotate180();
    std::vector<std::uint8_t> back(12);
    EXPECT_EQ(side->getRows(1, 2, back.data()), 0);
    // Old row 2, never written, is now row 1 and still has the fill. Old row 1 follows, mirrored
    // within each plane; reversing its bytes as a whole would swap the channels.
    EXPECT_EQ(back, (std::vector<std::uint8_t>{255, 255, 255, 255, 255, 255, 13, 12, 11, 16, 15, 14}));
}
