// The picture of a printed page, as the client saves it beside the print file.

#include "tests/support/installation.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>

// Its left half is red and its right half clear: paper shows through.
TEST(Previews, showATransparentPageOnPaper)
{
    INSTALLATION server;
    server.start();
    const auto run = [&](const std::string& command) {
        return std::system(("cd '" + server.root.string() + "' && " + command).c_str());
    };
    ASSERT_EQ(
        run("convert -size 100x50 xc:red -background none -extent 200x50 -units PixelsPerInch -density 100 PNG32:clear.png"),
        0);
    const std::string said = server.client("print '" + (server.root / "clear.png").string() + "'");
    ASSERT_EQ(run("convert prints/clear*.png -sample '2x1!' -depth 8 rgb:halves"), 0) << said;
    EXPECT_EQ(contentOf(server.root / "halves"), std::string("\xFF\0\0\xFF\xFF\xFF", 6));
    EXPECT_EQ(server.end(SIGTERM), 0);
}
