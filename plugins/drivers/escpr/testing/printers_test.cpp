// Documents through the installed server, to the print files of the office printers.

#include "tests/support/added_printer.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

// The first packed pixel of each side's first row.
std::vector<std::string> corners(const std::string& stream, std::size_t pixel_bytes)
{
    std::vector<std::string> found;
    for (std::size_t side = stream.find("sttp"); side != stream.npos; side = stream.find("sttp", side + 1))
        found.push_back(stream.substr(stream.find("dsnd", side) + 4 + 7 + 1, pixel_bytes));
    return found;
}

bool isDark(const std::string& pixel)
{
    return std::ranges::all_of(pixel, [](char sample) { return std::uint8_t(sample) < 64; });
}

// The top half of the page is black.
const std::string page = "0 setgray 0 36 72 36 rectfill showpage\n";
const std::string document = "%!PS\n<</PageSize[72 72]>>setpagedevice\n";

}  // namespace

TEST(EscprPrinters, printOneSideAndBoth)
{
    INSTALLATION server;
    server.start();

    const PRINTOUT grey =
        ADDEDPRINTER(server, "drv-epson-wf-c869r", {.colours = "grey"}).printDocument(document + page);
    ASSERT_TRUE(grey.printed) << grey.messages;
    ASSERT_EQ(corners(grey.files.at(0), 1).size(), 1u);
    EXPECT_TRUE(isDark(corners(grey.files[0], 1)[0]));

    const ADDEDPRINTER printer(server, "drv-epson-wf-r8590", {.colours = "rgb"});
    server.client("set pagesetup " + printer.name + " job_flags2+=1");
    const PRINTOUT duplex = printer.printDocument(document + page + page);
    ASSERT_EQ(duplex.files.size(), 1u) << duplex.messages;
    const std::vector<std::string> sides = corners(duplex.files[0], 3);
    ASSERT_EQ(sides.size(), 2u);
    EXPECT_TRUE(isDark(sides[0]));
    EXPECT_EQ(sides[1], "\xFF\xFF\xFF") << "the back is turned";
}
