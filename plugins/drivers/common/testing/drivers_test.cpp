// What holds for every printer driver of the installation.

#include "plugins/drivers/common/testing/driver_fixture.h"

#include <set>

using EveryDriver = DriverTest;

TEST_F(EveryDriver, hasOptionsThatStayAsTheyAre)
{
    ASSERT_FALSE(kxdrivers.infos.empty());
    for (const OUTPUTDRIVERINFO& info : kxdrivers.infos) {
        SCOPED_TRACE(info.file_name);
        const DRIVER driver(info.file_name);
        std::optional<USERGUI> options = ENTRY(driver, OutputDriverGetCustomData)(0);
        ASSERT_TRUE(options);
        EXPECT_FALSE(options->title.empty());
        std::set<unsigned> ids;
        for (const USERGUIGADGET& gadget : options->gadgets) {
            EXPECT_TRUE(ids.insert(gadget.id).second) << "two gadgets " << gadget.id;
            if (gadget.kind == UG_CHOICE) {
                EXPECT_LT(std::size_t(gadget.value), gadget.choices.size()) << gadget.label;
            }
        }
        if (const auto update = ENTRY(driver, OutputDriverUpdateCustomData)) {
            const USERGUI before = *options;
            EXPECT_EQ(update(0, *options, CS_CMYK), 0);
            EXPECT_EQ(update(0, *options, CS_CMYK), 0);
            EXPECT_EQ(*options, before);
        }
        const auto printer = KXPutNewDBFile<TYPE_PRINTER>("printer", PRINTER{.driver_file_name = info.file_name});
        ASSERT_TRUE(printer);
        EXPECT_EQ(ENTRY(driver, OutputDriverPutCustomData)(printer->id, *options), 0);
        EXPECT_EQ(ENTRY(driver, OutputDriverGetCustomData)(printer->id), options);
    }
}

TEST_F(EveryDriver, printsInEachColourSpaceWithItsOwnProfile)
{
    for (const OUTPUTDRIVERINFO& info : kxdrivers.infos) {
        const DRIVER driver(info.file_name);
        for (const SERVER_COLOURSPACE colourspace : info.colourspaces) {
            SCOPED_TRACE(info.file_name + ", colour space " + std::to_string(colourspace));
            PAGESETUP pagesetup = pagesetupWith(driver, {}, colourspace);
            auto profile = ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup);
            ASSERT_TRUE(profile);
            EXPECT_EQ(profile->driver_file_name, info.file_name);
            const auto stored = KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", *profile);
            ASSERT_TRUE(stored);
            pagesetup.paper_profile_key = stored->key;
            EXPECT_EQ(ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup), profile) << "refuses what it made";
            EXPECT_FALSE(printPage(driver, pagesetup, {}, 100, 20).empty());
        }
    }
}
