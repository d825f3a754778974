/*
 * Checks how output drivers are found, bound and questioned, using the installation that the
 * fixture sets up. The tests start from a file name, a page set-up or a stored item and compare
 * what comes back: a driver object, a resolution, a paper profile or a path. The drivers differ in
 * what they promise, so the cases tell promised entry points and chosen resolutions from missing
 * or refused ones. A null driver carries no reason, which is why the log is read as well.
 */
#include "shared/render/hosts/printer_driver.h"

#include "kxlib/log/log.h"
#include "tests/support/render_fixture.h"

namespace {

class PrinterDriver : public Installation {
protected:
    static std::string lastError()
    {
        const auto messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, 0);
        return messages.empty() ? "" : messages.back().text;
    }
};

}  // namespace

TEST_F(PrinterDriver, isBoundByWhatItPromises)
{
    const struct {
        const char* file;
        bool usable;
        bool levels;
    } cases[] = {
        {"contone.so", true, false},
        {"dots.so", true, true},
        {"levels.so", true, false},  // screen levels count only for drivers that take dots
        {"half.so", false, false},
        {"unknown.so", false, false},
        {"../drivers/contone.so", false, false},
    };
    for (const auto& c : cases) {
        const auto driver = CreatePrinterDriverObjectUsingDll(nullptr, c.file);
        ASSERT_EQ(driver != nullptr, c.usable) << c.file;
        // An unusable driver is null, which makes the left side false before any pointer is read.
        // Such rows therefore need false for levels.
        EXPECT_EQ(driver && driver->OutputDriverGetScreenLevels, c.levels) << c.file;
    }
    // Loaded once more because the loop went on to other failures after half.so, and only the
    // newest message is compared.
    CreatePrinterDriverObjectUsingDll(nullptr, "half.so");
    EXPECT_EQ(lastError(), "Cannot get dll address for OutputDriverEndJob");
}

TEST_F(PrinterDriver, choosesTheResolution)
{
    PAGESETUP chosen = pagesetup("chooser"), stored = pagesetup("contone"), refused = pagesetup("chooser");
    // Same driver as the first set-up, so the 99 copies alone turn the result from 0 into -1.
    refused.copies = 99;
    EXPECT_EQ(GetResolutionFromOutputDriver(chosen), 0);
    EXPECT_EQ(chosen.x_resolution, 300);
    EXPECT_EQ(chosen.y_resolution, 300) << "taken from x";
    EXPECT_EQ(GetResolutionFromOutputDriver(stored), 0);
    EXPECT_EQ(stored.x_resolution, 100);
    EXPECT_EQ(stored.y_resolution, 100) << "a chart that is printed alone would have no height";
    EXPECT_EQ(GetResolutionFromOutputDriver(refused), -1);
    EXPECT_EQ(CreatePrinterDriverObjectUsingDll(nullptr, "chooser.so")->x_resolution, 0) << "nobody to ask for";

    MEDIASETUP media{.driver_file_name = "chooser.so"};
    GetResolutionFromOutputDriverUsingMediasetup(media);
    EXPECT_EQ(media.y_resolution, 300);
}

TEST_F(PrinterDriver, getsAPaperProfileMadeFromItsDescription)
{
    const struct {
        const char* pagesetup;
        unsigned bits;
        int band_bits, levels;
        BANDTYPE third;
    } cases[] = {
        {"contone", 8, 8, 2, BAND_YELLOW},
        {"contone", 16, 16, 2, BAND_YELLOW},
        {"dots", 8, 2, 4, BAND_UNKNOWN},
    };
    // Contone bands follow the lines: 8 bits stay 8 and 16 stay 16. The dots driver keeps its 2
    // bits though 8 are asked for, which makes 2 x 2 = 4 levels.
    for (const auto& c : cases) {
        PAGESETUP copy = pagesetup(c.pagesetup);
        const auto driver = CreatePrinterDriverObject(copy);
        const auto profile = GetPaperProfileFromOutputDriver(*driver, copy, c.bits, PROFILEBANDS::SEPARATED);
        ASSERT_TRUE(profile) << c.pagesetup;
        ASSERT_EQ(profile->bands.size(), 4u);
        EXPECT_EQ(profile->bands[2].bits, c.band_bits) << c.pagesetup;
        EXPECT_EQ(profile->bands[2].levels, c.levels) << c.pagesetup;
        EXPECT_EQ(profile->bands[2].band_type, c.third) << c.pagesetup;
        EXPECT_EQ(profile->ink_limits.size(), 4u);
        std::vector<unsigned> bits, levels;
        EXPECT_EQ(printerGetBPPandScreenlevels(*profile, 4, bits, levels), 0);
        EXPECT_EQ(printerGetBPPandScreenlevels(*profile, 5, bits, levels), -1);
    }
}

TEST_F(PrinterDriver, isFoundForAnyItemThatNamesIt)
{
    const int media = KXDBFindIdFromName(TYPE_MEDIASETUP, "contone"),
              printer = KXDBFindIdFromName(TYPE_PRINTER, "contone");
    const std::string path = kxdrivers.directory + "/contone.so";
    EXPECT_EQ(getOutputdriverDllnameFromItemid(media), path);
    EXPECT_EQ(getOutputdriverDllnameFromItemid(printer), path);
    EXPECT_EQ(getOutputdriverDllnameFromItemid(KXDBFindIdFromKey(pagesetups["contone"])), path);
    // This overwrites the stored printer, so it has to follow the look-ups that still expect a
    // path.
    KXPutDBFileUsingId<TYPE_PRINTER>(printer, {});
    EXPECT_EQ(getOutputdriverDllnameFromItemid(printer), "") << "a printer without a driver";
    EXPECT_FALSE(getOutputdriverDllnameFromItemid(0));
}
