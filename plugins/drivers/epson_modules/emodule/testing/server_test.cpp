// A page through the installed server and each E-module driver, to the picture of the module's stand-in.

#include "plugins/drivers/epson_modules/emodule/testing/fixture.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"
#include "tests/support/standins.h"

#include "kxlib/items/server.h"
#include "kxlib/raster/ovimg.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// A small page with ramps of all inks, so that every sample has its own place.
constexpr const char* ramps = R"(%!PS
<< /PageSize [20 17] >> setpagedevice
0 1 19 { /x exch def 0 1 16 { /y exch def
    x 19 div y 16 div x y add 4 mod 4 div y 3 mod 4 div setcmykcolor x y 1 1 rectfill } for } for
showpage
)";

// The lines that the pipeline has dumped last, on their way to the driver.
std::unique_ptr<OVIMG> takeDump(const fs::path& root)
{
    // The first match in directory order is taken, so this counts on finding no more than one dump
    // under raster. Removing it keeps the next case from being compared with the lines of this
    // one.
    for (const auto& entry : fs::recursive_directory_iterator(root / "raster"))
        if (entry.path().filename().string().starts_with("aaa_ovsepsDump_colourspace")) {
            auto dump = OVIMG_Open(entry.path());
            fs::remove(entry.path());
            return dump;
        }
    // Null tells the caller that the last job left no dump.
    return nullptr;
}

// Black arrives as grey in red, green and blue.
void expectTheDumpedLines(const PAMIMAGE& picture, OVIMG& dump)
{
    // A failed ASSERT in this helper ends only the helper, so the loop of the calling test still
    // goes on to its next driver.
    const OVIMGHEADER& header = OVIMG_Header(dump);
    const auto line = scanlinebufAlloc(OVIMG_Format(header));
    ASSERT_EQ(picture.width, header.width);
    // The picture may be longer than the dump; rows past the dump's height are not compared.
    ASSERT_GE(picture.height, header.height);
    for (unsigned y = 0; y < header.height; ++y) {
        ASSERT_EQ(OVIMG_ReadScanlineSB(dump, *line, y), 0);
        for (unsigned channel = 0; channel < picture.depth; ++channel) {
            // A dump with one channel holds only black, so its single plane is compared with each
            // channel of the picture in turn.
            const std::uint8_t* const plane = line->plane(line->channels == 1 ? 0 : channel);
            for (unsigned x = 0; x < picture.width; ++x) {
                // Lines with more than eight bits hold two bytes for each sample, so the plane is
                // read as 16-bit numbers in the machine's own byte order.
                const unsigned sample =
                    picture.maxval > 255 ? reinterpret_cast<const std::uint16_t*>(plane)[x] : plane[x];
                // Black ink and grey light run in opposite directions: with a maxval of 255, a
                // sample of 255 must arrive as 0 and one of 55 as 200. Other dumps must match
                // unchanged.
                ASSERT_EQ(picture.at(x, y, channel), line->channels == 1 ? picture.maxval - sample : sample)
                    << x << ", " << y;
            }
        }
    }
    // An empty page could pass every comparison above. The first ink of the ramps runs from 0 at
    // the left edge to 1 at the right, so opposite corners must differ.
    EXPECT_NE(picture.at(0, 0, 0), picture.at(picture.width - 1, header.height - 1, 0));
}

}  // namespace

TEST(EmodulePrinters, printWhatThePipelineRendered)
{
    // clang-format off
    const struct { const char *driver, *colours; bool deep; const char* channels; } cases[] = {
        {P9500,  "rgb",   false, "RGB"},  {P9500,  "cmyk",  true,  "CMYK"}, {P5000, "black", true,  "RGB"},
        {P5300,  "cmyk",  false, "CMYK"}, {P9000,  "rgb",   true,  "RGB"},  {ZORBLX, "cmyk", false, "CMYK"},
        {P20000, "cmyk",  false, "CMYK"}, {P20500, "black", false, "RGB"},  {T5100, "rgb",   false, "RGB"},
        {T5400,  "black", false, "RGB"},  {P8500,  "cmyk",  true,  "CMYK"}, {T7700, "rgb",   false, "RGB"},
        {P700,   "rgb",   false, "RGB"},  {P600,   "rgb",   false, "RGB"},  {P800,  "cmyk",  false, "CMYK"},
    };
    // clang-format on
    INSTALLATION server;
    server.addStandIns();
    server.start();
    // Without this setting the pipeline leaves no file for takeDump, and each case would stop at
    // the check of the dump.
    server.client("set system options+=" + std::to_string(SETTING_DUMP_COLOURSPACE));
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.driver) + ", " + c.colours);
        const ADDEDPRINTER printer(server, c.driver, {.colours = c.colours});
        // The deeper samples are switched on for this printer alone, and the expected maxval below
        // changes from 255 to 65535 with them.
        if (c.deep) server.client("set pagesetup " + printer.name + " options3+=" + std::to_string(OPTION3_16BIT));
        const PRINTOUT out = printer.printDocument(ramps);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        // The temporary stream is closed at the end of this statement, so the whole picture is on
        // disk before pamvalidate reads it.
        std::ofstream(server.root / "picture", std::ios::binary) << out.files[0];
        // A status other than 0 also results when pamvalidate is not installed.
        EXPECT_EQ(std::system(("pamvalidate <'" + server.root.string() + "/picture' >/dev/null").c_str()), 0);
        const PAMIMAGE picture = readPam(out.files[0]).at(0);
        EXPECT_EQ(picture.channels, c.channels);
        EXPECT_EQ(picture.maxval, c.deep ? 65535u : 255u);
        const auto dump = takeDump(server.root);
        ASSERT_TRUE(dump);
        expectTheDumpedLines(picture, *dump);
    }
}

TEST(EmodulePrinters, convertTheColoursThatNoProfileHasConverted)
{
    INSTALLATION server;
    server.addStandIns();
    TESTPROFILE::save(server.root / "lib/icc/printers/own.icc", cmsSigRgbData, 3);
    server.start();
    const ADDEDPRINTER printer(server, P700);
    constexpr const char *managed = "6", *unmanaged = "4";
    const auto colour = [&](const std::string& change = "") {
        if (!change.empty()) server.client(change);
        const PRINTOUT out = printer.printDocument(ramps);
        // When a job fails, its messages take the place of the value, so that the failed
        // comparison shows why.
        return out.printed ? readPam(out.files.at(0)).at(0).comments["page.colour"] : out.messages;
    };
    const std::string chart_for_a_profile = std::to_string(JOB_ICC_TARGET);
    EXPECT_EQ(colour(), managed);
    // All changes go to the same printer and last from job to job. Each one is therefore undone,
    // and the managed value checked again, before the next cause is tried.
    EXPECT_EQ(colour("set pagesetup " + printer.name + " job_flags+=" + chart_for_a_profile), unmanaged);
    EXPECT_EQ(colour("set pagesetup " + printer.name + " job_flags-=" + chart_for_a_profile), managed);
    EXPECT_EQ(colour("set media " + printer.name + " output_profile=printers/own.icc"), unmanaged);
    EXPECT_EQ(colour("set media " + printer.name + " output_profile="), managed);
    EXPECT_EQ(colour("settings media " + printer.name + " 'Use printer colour management=off'"), unmanaged);
}

TEST(EmodulePrinters, withoutModulesTheJobFailsUntilTheyAreInstalled)
{
    INSTALLATION server;
    server.start();
    const ADDEDPRINTER printer(server, P5000);
    const PRINTOUT refused = printer.printDocument(ramps);
    EXPECT_FALSE(refused.printed);
    EXPECT_THAT(refused.messages, HasSubstr("vav-erize-ro-r5000/rgb/E_JHM3AD_LAE_RGB.plugin does not exist"));
    EXPECT_THAT(refused.files, testing::IsEmpty());

    // The modules arrive while the server is running and the printer stays as it was, so an
    // earlier refusal must not be remembered.
    server.addStandIns();
    EXPECT_TRUE(printer.printDocument(ramps).printed);
}
