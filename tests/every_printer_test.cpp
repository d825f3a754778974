// Every driver of the installation is set up with one command and prints.
#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"

#include <gmock/gmock.h>

namespace {

std::vector<std::string> driversOf(const INSTALLATION& server)
{
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(server.root / "lib/drivers"))
        names.push_back(file.path().filename());
    // With no names the loops of both tests would check nothing and pass.
    EXPECT_FALSE(names.empty());
    return names;
}

PRINTOUT printSmallPdf(const INSTALLATION& server, const std::string& driver)
{
    return ADDEDPRINTER(server, driver).printDocument(document({"0.9 0.3 0.1 rg 9 9 54 54 re f"}, 72));
}

TEST(EveryPrinter, printsWithTheStandIns)
{
    INSTALLATION server;
    server.addStandIns();
    server.start();
    for (const std::string& driver : driversOf(server)) {
        const PRINTOUT out = printSmallPdf(server, driver);
        EXPECT_TRUE(out.printed && !out.files.empty()) << driver << '\n' << out.messages;
        // A nearly empty file would pass the check above, so its length counts too.
        for (const std::string& file : out.files) EXPECT_GT(file.size(), 1000u) << driver;
    }
    // Read after the loop, so that one search covers the prints of all drivers.
    const std::string log = contentOf(server.root / "ovserver.log");
    EXPECT_EQ(log.find("its paper has changed"), std::string::npos) << "it would be rendered anew for ever";
}

TEST(EveryPrinter, printsAsItIsOrNamesWhatIsMissing)
{
    const char* const missing = "lib/(epson/plugins|canon)/.* does not exist|The printer lists its papers itself|"
                                "Frameworks/lib[a-z]+\\.so";
    INSTALLATION server;
    server.start();
    for (const std::string& driver : driversOf(server)) {
        const PRINTOUT out = printSmallPdf(server, driver);
        // Success without a file is an error here too; a failure counts as expected if its
        // messages match.
        if (out.printed) EXPECT_FALSE(out.files.empty()) << driver;
        else EXPECT_THAT(out.messages, testing::ContainsRegex(missing)) << driver;
    }
}

}  // namespace
