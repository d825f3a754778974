// What the HTM2 drivers say of themselves: options, print modes, resolutions, paper profiles and separations.

#include "plugins/drivers/epson_modules/htm2/testing/fixture.h"

#include "kxlib/output/paperprofile.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr unsigned paper_type = 10, print_mode = 11;

USERGUI optionsWith(const DRIVER& driver, const VALUES& values)
{
    USERGUI options = ENTRY(driver, OutputDriverGetCustomData)(0).value();
    enter(values, options);
    EXPECT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, CS_CMYK), 0);
    return options;
}

const USERGUIGADGET& gadgetOf(const USERGUI& options, unsigned id) { return *KXUserGuiFindGadget(id, &options); }

std::vector<unsigned> bandTypes(const PAPERPROFILE& profile)
{
    std::vector<unsigned> types;
    for (const PAPERPROFILEBAND& band : profile.bands) types.push_back(band.band_type);
    return types;
}

TEST_F(Htm2, everyPaperAndPrintModeHasItsResolution)
{
    // clang-format off
    // driver, flags, gadgets in their order, the gadget of the inks and its choices, print modes in all, low dpi
    const struct { const char* driver; unsigned flags; std::vector<unsigned> gadgets; unsigned inks, ink_choices, modes, dpi; } cases[] = {
        {r5000,  0xEB0088, {10, 11, 12, 13, 15, 14},                      0, 1,  60, 300},
        {f10000, 0xEB0088, {10, 11, 12, 13, 14},                          0, 1,  22, 300},
        {f6300,  0xEB0088, {10, 11, 12, 17, 18, 15, 13, 14, 16},          0, 1,  13, 360},
        {f6400,  0xEB0088, {10, 11, 12, 17, 18, 15, 13, 14, 16},          0, 1,  24, 300},
        {f6400h, 0xEB1888, {19, 10, 11, 12, 17, 18, 15, 13, 14, 16},     19, 3, 110, 300},
        {f9300,  0xEB0088, {10, 11, 12, 15, 17, 13, 14, 16},              0, 1,  17, 360},
        {f9400,  0xEB1888, {10, 11, 12, 15, 17, 13, 18, 14, 16},         18, 2,  35, 360},
        {s40600, 0x6B0088, {10, 11, 15, 12, 13, 14, 16},                  0, 1,  55, 360},
        {s60600, 0x6B0088, {10, 11, 15, 12, 13, 14, 16},                  0, 1,  49, 360},
        {s80600, 0x6B1888, {10, 15, 11, 17, 18, 20, 19, 12, 13, 14, 16}, 17, 3,  78, 360},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const DRIVER driver(c.driver);
        EXPECT_EQ(ENTRY(driver, OutputDriverGetInfo)()->flags, c.flags);
        const USERGUI defaults = optionsWith(driver, {});
        std::vector<unsigned> ids;
        for (const USERGUIGADGET& gadget : defaults.gadgets) ids.push_back(gadget.id);
        EXPECT_EQ(ids, c.gadgets);
        if (c.flags & OUTPUTDRIVER_HARDWARE_MARGINS) {
            MEDIASETUP media;
            EXPECT_EQ(ENTRY(driver, OutputDriverGetHardwareMargins)(media), 0);
            EXPECT_EQ(media.hardware_margin_bottom, 0.197);
        }

        unsigned modes = 0;
        for (unsigned paper = 0; paper < gadgetOf(defaults, paper_type).choices.size(); ++paper)
            for (unsigned inks = 0; inks < c.ink_choices; ++inks) {
                VALUES values{{paper_type, paper}};
                if (c.inks) values[c.inks] = inks;
                const std::vector<std::string> labels = gadgetOf(optionsWith(driver, values), print_mode).choices;
                for (std::size_t mode = 0; mode < labels.size(); ++mode, ++modes) {
                    values[print_mode] = double(mode);
                    const bool coarse = labels[mode].find(std::to_string(c.dpi) + 'x') != std::string::npos ||
                                        labels[mode].find('x' + std::to_string(c.dpi)) != std::string::npos;
                    EXPECT_EQ(pagesetupOf(driver, values).y_resolution, coarse ? c.dpi : 2 * c.dpi) << labels[mode];
                }
            }
        EXPECT_EQ(modes, c.modes);
    }
}

TEST_F(Htm2, thePrintModeKeepsItsLabelOrElseItsPlace)
{
    // clang-format off
    const struct { const char* driver; VALUES first, then; const char* chosen; } cases[] = {
        {r5000,  {{11, 7}},           {{10, 2}},          "1200x1200dpi - 20 Pass BL"},
        {r5000,  {{11, -1}},          {{10, 6}},          "600x300dpi - 1 Pass"},
        {f10000, {{11, 10}},          {{10, 2}},          "1200x1200dpi - 9.0 Pass HD"},
        {f10000, {{11, 10}},          {{10, 1}},          "300x600dpi - 1.1 Pass"},
        {f6400,  {},                  {},                 "300x600dpi - 1.1 Pass - Draft"},
        {f6400h, {{10, 2}, {19, 2}},  {{11, 7}},          "CMYKFpFy - 600x1200dpi - 12.9 Pass - HD"},
        {f9400,  {{11, 1}},           {{18, 1}},          "CMYKFpFy - 720x720dpi - 4 Pass"},
        {s80600, {{11, 1}},           {{17, 1}},          "720x1440dpi - 32 Pass"},
        {s80600, {{11, 3}},           {{10, 1}, {17, 2}}, "720x720dpi - 8 Pass - High Quality"},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        USERGUI options = optionsWith(driver, c.first);
        enter(c.then, options);
        EXPECT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, CS_CMYK), 0);
        EXPECT_EQ(optionText(&options, print_mode), c.chosen) << c.driver;
    }

    const DRIVER driver(f9300);
    USERGUI options = optionsWith(driver, {});
    std::erase_if(options.gadgets, [](const USERGUIGADGET& gadget) { return gadget.id == paper_type; });
    EXPECT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, CS_CMYK), -1);
    EXPECT_THAT(takeLog(), HasSubstr("Could not determine insertion position for item"));
}

TEST_F(Htm2, whiteInkIsNotStoredWhereItCannotPrint)
{
    const DRIVER driver(s80600);
    const struct {
        SERVER_COLOURSPACE colourspace;
        double paper;
        const char *inks, *mode;
    } cases[] = {
        {CS_CMYK, 0, "Colour + White", "720x720dpi - 18 Pass"},
        {CS_RGB, 0, "Colour", "720x720dpi - 4 Pass"},
        {CS_CMYK, 1, "Colour", "720x720dpi - 4 Pass"},
    };
    for (const auto& c : cases) {
        MEDIASETUP media;
        media.colourspace = c.colourspace;
        const int id = KXPutNewDBFile<TYPE_MEDIASETUP>("media", media).value().id;
        USERGUI options = optionsWith(driver, {{paper_type, c.paper}, {17, 1}});
        ASSERT_EQ(ENTRY(driver, OutputDriverPutCustomData)(id, options), 0);
        const USERGUI stored = KXOutputDriverGetCustomData(id).value();
        EXPECT_EQ(optionText(&stored, 17), c.inks);
        EXPECT_EQ(optionText(&stored, print_mode), c.mode);

        media.colourspace = CS_RGB;
        media.driver_options_key = KXGetDBFileUsingId<TYPE_MEDIASETUP>(id)->driver_options_key;
        ASSERT_EQ(KXPutDBFileUsingId<TYPE_MEDIASETUP>(id, media), 0);
        const USERGUI offered = ENTRY(driver, OutputDriverGetCustomData)(id).value();
        EXPECT_THAT(gadgetOf(offered, 17).choices, ElementsAre("Colour"));
        EXPECT_EQ(optionText(&offered, 17), "Colour");
    }
}

TEST_F(Htm2, printModesAreAskedForAgainOnlyWhenTheModuleChanges)
{
    const DRIVER driver(f6400);
    kit.set("htm2");
    optionsWith(driver, {{paper_type, 1}});
    EXPECT_THAT(kit.callNames("htm2"), ElementsAre("EPHR_CreateInstance", "EPHR_EnumPmIndex", "EPHR_EnumPmIndex",
                                                   "EPHR_EnumPmInfoID", "EPHR_EnumPmInfoID", "EPHR_DeleteInstance"));
    const char* const settings = "lib/epson/plugins/scf6400/cmyk/EPHR_MODULE_MACUB.ini";
    std::filesystem::last_write_time(settings, std::filesystem::last_write_time(settings) + std::chrono::seconds(1));
    optionsWith(driver, {});
    EXPECT_EQ(kit.calls("htm2", "EPHR_CreateInstance").size(), 2u);
}

TEST_F(Htm2, aStoredPaperProfileMustFitTheInks)
{
    // clang-format off
    const struct { const char* driver; SERVER_COLOURSPACE colourspace; VALUES made_with; std::vector<unsigned> bands; VALUES other; const char* objection; } cases[] = {
        {s80600, CS_CMYK,  {{17, 1}},           {1, 2, 3, 4, 8},      {{17, 2}}, "(inktype)"},
        {s80600, CS_BLACK, {{17, 2}},           {4, 25},              {},        "(inktype)"},
        {s80600, CS_RGB,   {{17, 1}},           {7, 18, 17},          {{10, 1}}, "(resolution mismatch). Please change it in the pagesetup control panel"},
        {f6400h, CS_CMYK,  {{19, 1}},           {1, 2, 3, 4},         {},        "(Ink Type)"},
        {f6400h, CS_CMYK,  {{19, 2}, {11, 21}}, {1, 2, 3, 4, 29, 30}, {{19, 2}}, "(Fluorescent Inks)"},
        {f9400,  CS_BLACK, {{18, 1}},           {4, 29, 30},          {},        "(Fluorescent Inks)"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const DRIVER driver(c.driver);
        const auto getProfile = ENTRY(driver, OutputDriverGetPaperProfile);
        PAGESETUP same = pagesetupOf(driver, c.made_with, c.colourspace);
        PAGESETUP other = pagesetupOf(driver, c.other, c.colourspace);
        const PAPERPROFILE profile = getProfile(same).value();
        EXPECT_EQ(bandTypes(profile), c.bands);
        same.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", profile).value().key;
        other.paper_profile_key = same.paper_profile_key;
        EXPECT_EQ(getProfile(same), profile);
        EXPECT_FALSE(getProfile(other));
        EXPECT_THAT(takeLog(), HasSubstr(c.objection));
    }
}

TEST_F(Htm2, specialInksComeFromSpotsOrAreGenerated)
{
    using BYTES = std::vector<std::uint8_t>;
    // One pixel. The spots are white, pink, metallic, white and cyan.
    const BYTES cmyk = {10, 20, 30, 40}, spot_planes = {128, 77, 99, 128, 200};
    std::vector<CMYKCOLOUR> spots;
    for (const BANDTYPE type : {BAND_WHITE, BAND_FLUORESCENT_PINK, BAND_METALLIC, BAND_WHITE, BAND_CYAN})
        spots.push_back({.band_type = type});
    // clang-format off
    const struct { const char* driver; SERVER_COLOURSPACE colourspace; VALUES options; bool with_spots; BYTES planes; } cases[] = {
        {s80600, CS_CMYK,  {{17, 1}, {19, 0}}, false, {10, 20, 30, 40, 255}},
        {s80600, CS_CMYK,  {{17, 1}},          false, {10, 20, 30, 40, 0}},
        {s80600, CS_CMYK,  {{17, 1}, {19, 0}}, true,  {10, 20, 30, 40, 192}},
        {s80600, CS_CMYK,  {{17, 2}},          true,  {10, 20, 30, 40, 99}},
        {s80600, CS_BLACK, {{17, 1}, {19, 1}}, false, {10, 255}},
        {f9400,  CS_CMYK,  {},                 true,  {10, 20, 30, 40}},
        {f9400,  CS_CMYK,  {{18, 1}},          true,  {10, 20, 30, 40, 77, 0}},
        {f9400,  CS_BLACK, {{18, 1}},          true,  {10, 77, 0}},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        std::optional<PAPERPROFILE> profile;
        ColourSepsInfo* const seps = ENTRY(driver, OutputDriverColourSepsInit)(
            c.colourspace, pagesetupOf(driver, c.options, c.colourspace), 8, spots, profile);
        ASSERT_TRUE(seps) << takeLog();
        BYTES planes(profile->bands.size(), 1);
        EXPECT_EQ(ENTRY(driver, OutputDriverColourSepsConvert)(seps, cmyk.data(), planes.data(), 1,
                                                               c.with_spots ? spot_planes.data() : nullptr),
                  0);
        EXPECT_EQ(planes, c.planes) << c.driver;
        ENTRY(driver, OutputDriverColourSepsFree)(seps);
    }

    const DRIVER driver(s80600);
    PAGESETUP pagesetup = pagesetupOf(driver, {{17, 1}});
    std::optional<PAPERPROFILE> profile = ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup);
    profile->bands.pop_back();
    pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("no white", *profile).value().key;
    EXPECT_FALSE(ENTRY(driver, OutputDriverColourSepsInit)(CS_CMYK, pagesetup, 8, {}, profile));
    EXPECT_THAT(takeLog(), HasSubstr("4 process and 1 special inks"));
}

TEST_F(Htm2, solventPrintersCheckTheirNozzlesWithoutMetallicInk)
{
    const DRIVER solvent(s60600), sublimation(f6300);
    ASSERT_EQ(ENTRY(solvent, OutputDriverCreatePrinterFunctionJob)(0, "job", 1), 0);
    EXPECT_THAT(contentOf("job"), HasSubstr(std::string("NC\2\0\0\x10", 6)));
    ASSERT_EQ(ENTRY(sublimation, OutputDriverCreateNozzleCheckJob)(0, "job", MAINTENANCE_NOZZLE_AUTO), 0);
    EXPECT_THAT(contentOf("job"), HasSubstr(std::string("NC\2\0\0\1", 6)));
    EXPECT_EQ(ENTRY(sublimation, OutputDriverCreatePrinterFunctionJob)(0, "job", 2), -1);
}

}  // namespace
