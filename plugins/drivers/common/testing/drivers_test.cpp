// What holds for every printer driver of the installation. KX_TEST_DRIVERS=WORD: for those whose file name holds it.

#include "plugins/drivers/common/testing/driver_fixture.h"

#include "kxlib/plugins/model_names.h"
#include "kxlib/usergui/papers.h"

#include <set>

using EveryDriver = DriverTest;

// A word that fits no file name fails the test, instead of letting it pass with no driver tried.
static std::vector<OUTPUTDRIVERINFO> drivers()
{
    const char* const word = std::getenv("KX_TEST_DRIVERS");
    std::vector<OUTPUTDRIVERINFO> chosen = kxdrivers.infos;
    if (word) std::erase_if(chosen, [&](const auto& info) { return info.file_name.find(word) == std::string::npos; });
    EXPECT_FALSE(chosen.empty());
    return chosen;
}

TEST_F(EveryDriver, describesItself)
{
    const std::filesystem::directory_iterator files(kxdrivers.directory);
    // A file in the directory that yields no description makes the counts differ. This looks at
    // the whole directory, whatever KX_TEST_DRIVERS says.
    EXPECT_EQ(std::distance(begin(files), end(files)), std::ssize(kxdrivers.infos));
}

TEST_F(EveryDriver, hasOptionsThatStayAsTheyAre)
{
    for (const OUTPUTDRIVERINFO& info : drivers()) {
        SCOPED_TRACE(info.file_name);
        const DRIVER driver(info.file_name);
        // A new media set-up has no options stored for it yet, so the driver has to answer with
        // its defaults.
        const auto media = KXPutNewDBFile<TYPE_MEDIASETUP>(
            "media", MEDIASETUP{.driver_file_name = info.file_name, .colourspace = info.colourspaces.at(0)});
        ASSERT_TRUE(media);
        std::optional<USERGUI> options = ENTRY(driver, OutputDriverGetCustomData)(media->id);
        ASSERT_TRUE(options);
        EXPECT_FALSE(options->title.empty());
        std::set<unsigned> ids;
        for (const USERGUIGADGET& gadget : options->gadgets) {
            // Gadgets are looked up by id, so two with the same one couldn't be told apart.
            EXPECT_TRUE(ids.insert(gadget.id).second) << "two gadgets " << gadget.id;
            if (gadget.kind == UG_CHOICE) {
                // The cast makes a negative value huge, so that one comparison checks both ends.
                EXPECT_LT(std::size_t(gadget.value), gadget.choices.size()) << gadget.label;
            }
        }
        for (const int id : {info.model_option, info.paper_option}) {
            // A negative id means that the driver names no such option; otherwise it must be among
            // the gadgets.
            EXPECT_TRUE(id < 0 || ids.contains(unsigned(id))) << "no option " << id;
        }
        EXPECT_FALSE(info.models.empty());
        const USERGUIGADGET* const model =
            info.model_option < 0 ? nullptr : KXUserGuiFindGadget(unsigned(info.model_option), &*options);
        for (const DRIVERMODEL& printer : info.models) {
            // Where there is a model option, each printer needs a choice within it, so the default
            // of -1 fails here too.
            EXPECT_TRUE(!model || std::size_t(printer.choice) < model->choices.size()) << printer.name;
        }
        if (const auto update = ENTRY(driver, OutputDriverUpdateCustomData)) {
            // The defaults have to be settled already for the first colour space: neither the
            // first update nor a repeated one may alter them.
            const USERGUI before = *options;
            EXPECT_EQ(update(0, *options, info.colourspaces.at(0)), 0);
            EXPECT_EQ(update(0, *options, info.colourspaces.at(0)), 0);
            EXPECT_EQ(*options, before);
        }
        EXPECT_EQ(ENTRY(driver, OutputDriverPutCustomData)(media->id, *options), 0);
        for (USERGUIGADGET& gadget : options->gadgets)
            gadget.flags &= ~GADGET_PRESET;  // what is stored counts as chosen
        EXPECT_EQ(ENTRY(driver, OutputDriverGetCustomData)(media->id), options);
    }
}

// Pages that are too wide for the roll are turned.
TEST_F(EveryDriver, knowsTheWidestRollOfItsModelsOrNone)
{
    // 0 stands for a width that isn't known: PRO-1000 fits no row of the table, while PRO-521 gets
    // 24 from the row with "*-52*".
    const struct {
        const char* model;
        int inches;
    } cases[] = {
        {"SC-P600", 13},    {"SC-P6000", 24},  {"SC-P6500D", 24},      {"SC-P900", 17},        {"SC-P9070", 44},
        {"SC-P8500DL", 44}, {"SC-P10000", 44}, {"SC-P20570", 64},      {"SC-T5400M", 36},      {"SC-F6400H", 44},
        {"SC-F10000", 0},   {"iPF686", 24},    {"iPF8400SE", 44},      {"PRO-521", 24},        {"PRO-4600", 44},
        {"PRO-566", 60},    {"PRO-1000", 0},   {"TM-5350", 36},        {"TZ-30000", 36},       {"Z6 24in", 24},
        {"Z9 Pro", 64},     {"Z2600", 24},     {"Z6200", 60},          {"DesignJet T830", 36}, {"Latex 335", 64},
        {"WF-C869R", 0},    {"OKI C941", 0},   {"Teckwin TS2513L", 0},
    };
    // Searches all the drivers, not just the chosen ones. A model may be found more than once, and
    // each find has to give the same width.
    for (const auto& c : cases) {
        const std::vector<DRIVEROFMODEL> found = modelsNamed(kxdrivers.infos, c.model);
        EXPECT_FALSE(found.empty()) << c.model;
        for (const DRIVEROFMODEL& each : found) EXPECT_EQ(each.model->widest_roll, c.inches) << each.model->name;
    }
}

// A printer that may be loaded with four inks or six prints hexachrome only with six.
static void chooseSixInks(USERGUI& options)
{
    // Sets each option that offers "6 Colour" to its index in the list; options without it stay as
    // they are.
    for (USERGUIGADGET& gadget : options.gadgets)
        if (const auto six = std::ranges::find(gadget.choices, "6 Colour"); six != gadget.choices.end())
            gadget.value = int(six - gadget.choices.begin());
}

TEST_F(EveryDriver, printsInEachColourSpaceWithItsOwnProfile)
{
    for (const OUTPUTDRIVERINFO& info : drivers()) {
        const DRIVER driver(info.file_name);
        for (const SERVER_COLOURSPACE colourspace : info.colourspaces) {
            SCOPED_TRACE(info.file_name + ", colour space " + std::to_string(colourspace));
            PAGESETUP pagesetup =
                pagesetupWith(driver, colourspace == CS_HEXACHROME ? chooseSixInks : nullptr, colourspace);
            EXPECT_GT(pagesetup.x_resolution, 0);
            if (info.flags & OUTPUTDRIVER_PAPER_PROFILE) {
                const auto profile = paperProfileOf(driver, pagesetup);
                ASSERT_TRUE(profile);
                EXPECT_EQ(profile->driver_file_name, info.file_name);
                // Gives the driver its own profile back as a stored one, which must pass the
                // driver's checks and return unchanged. The key stays set, so the prints below use
                // the stored profile too.
                pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", *profile).value().key;
                EXPECT_EQ(paperProfileOf(driver, pagesetup), profile) << "refuses what it made";
            }
            // Blank lines will do, since an empty text is what a refusal gives.
            EXPECT_FALSE(printPage(driver, pagesetup, {}, 100, 20).empty());
            if (info.flags & OUTPUTDRIVER_PAGE_API) {
                // Four sides must take more bytes than two, which shows up a driver that drops the
                // later pages.
                EXPECT_GT(printSides(driver, pagesetup, {}, 100, 20, 4).size(),
                          printSides(driver, pagesetup, {}, 100, 20, 2).size());
            }
        }
    }
}
