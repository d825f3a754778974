#include "libs/hp_common/row_converter.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(HpRasterFormat, readsChannelsAndDepthFromTheLayouts)
{
    const struct {
        std::vector<std::string> layouts;
        const char* channels;  // null: refused
        unsigned bits;
        std::size_t row_of_1001;
    } cases[] = {
        {{"K", "C"}, "KC", 1, 2 * 126},
        {{"CCMMYYKK"}, "CMYK", 2, 4 * 252},
        {{hp::contoneLayout("RGB")}, "RGB", 8, 3003},
        {{hp::contoneLayout("KK")}, "K", 16, 2002},
        {{"CCCMMM"}, nullptr},
        {{"CCMMMM"}, nullptr},
        {{"C", ""}, nullptr},
        {{}, nullptr},
    };
    for (const auto& c : cases) {
        std::string xml = "<Format>";
        for (const auto& layout : c.layouts) xml += "<Plane layout='" + layout + "'/>";
        const auto format = hp::parseRasterFormat(KXXmlRead(xml + "</Format>"));
        ASSERT_EQ(format.has_value(), c.channels != nullptr) << xml;
        if (!format) continue;
        EXPECT_EQ(format->channels, c.channels);
        EXPECT_EQ(format->bits, c.bits) << xml;
        EXPECT_EQ(format->bytesPerRow(1001), c.row_of_1001) << xml;
    }
}

TEST(HpRasterFormat, convertsLinesToRows)
{
    const struct {
        const char* what;
        hp::RASTERFORMAT format;
        const char* colourspace;
        unsigned width;
        Bytes line, row;
    } cases[] = {
        {"1 bit, another order", {"KCM", 1}, "CK", 10, {0x81, 0x80, 0x0F, 0x40}, {0x0F, 0x40, 0x81, 0x80, 0, 0}},
        {"2 bits", {"CK", 2}, "K", 10, {0x50, 0xC0, 0x30, 0x80}, {0, 0, 0, 0, 0x1B, 0x00, 0xD0, 0x00}},
        {"8 bits as they come", {"RGB", 8}, "RGB", 2, {1, 2, 3, 4, 5, 6}, {1, 3, 5, 2, 4, 6}},
        {"black beside light", {"RGBK", 8}, "K", 2, {7, 8}, {255, 255, 255, 7, 255, 255, 255, 8}},
        {"16 bits", {"KC", 16}, "CK", 2, {1, 2, 3, 4, 5, 6, 7, 8}, {5, 6, 1, 2, 7, 8, 3, 4}},
    };
    for (const auto& c : cases) {
        auto converter = hp::ROWCONVERTER::create(c.format, c.colourspace, c.width, "RGB");
        ASSERT_TRUE(converter) << c.what;
        Bytes row(converter->bytesPerRow(), 0x55);
        converter->convert(c.line.data(), row.data());
        EXPECT_EQ(row, c.row) << c.what;
    }
    EXPECT_FALSE(hp::ROWCONVERTER::create({"CMY", 8}, "CMYK", 2));
}

}  // namespace
