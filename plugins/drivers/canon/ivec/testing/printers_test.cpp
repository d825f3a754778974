// The IVEC drivers in the installed server, from a new printer to its print file.

#include "libs/libkx_canon/testing/media_fixture.h"
#include "plugins/drivers/canon/common/testing/pipeline_dump.h"
#include "plugins/drivers/canon/ivec/testing/print_file_reader.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"
#include "tests/support/requests.h"

#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"

#include <fstream>
#include <gmock/gmock.h>
#include <regex>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// From the bottom, the page has a ramp of each of cyan, magenta, yellow and black. Its rows end within a byte.
constexpr const char* ramps = "%!PS\n<</PageSize[37 17]>>setpagedevice 0 1 3 { /ink exch def 1 1 36 { /x exch def\n"
                              "0 1 3 { ink eq { x 36 div } { 0 } ifelse } for setcmykcolor x ink 4 mul 1 4 rectfill\n"
                              "} for } for showpage\n";

// Each test gets a fixture object of its own, and with it its own installation, so printers, media
// and profiles added by one test don't reach the next. The core is expectPrintsWhatItIsGiven: it
// prints the page, reads the print file back and compares its rows with the dump of the lines that
// the pipeline gave the driver. The reference comes from the same job, so no finished pictures
// have to be stored with the tests.
class IvecPrinters : public testing::Test {
protected:
    void SetUp() override
    {
        server.start();
        // The options have to be on before a test prints, because the dump of that very job is
        // what the print file is compared with.
        server.client("set system options+=" + std::to_string(SETTING_DUMP_SCREENING | SETTING_DUMP_COLOURSPACE));
        std::ofstream(page) << ramps;
    }

    // Saves the documents as files in the server's root and has a single xmllint run parse them
    // all; its exit status is 0 only if each is well-formed. The root stands in single quotes so
    // that a space in it doesn't split the command.
    void expectWellFormed(const IVECFILE& file) const
    {
        std::string command = "cd '" + server.root.string() + "' && xmllint --noout";
        for (std::size_t i = 0; i < file.documents.size(); ++i) {
            const std::string name = "document" + std::to_string(i) + ".xml";
            std::ofstream(server.root / name) << file.documents[i];
            command += ' ' + name;
        }
        EXPECT_EQ(std::system(command.c_str()), 0);
    }

    // See expectTheSamePicture for `sources`.
    void expectPrintsWhatItIsGiven(const ADDEDPRINTER& printer, unsigned line_bits, unsigned bits, unsigned dpi,
                                   const std::string& sources) const
    {
        // The dump is taken straight after the print, so that it belongs to this job and not to a
        // later one.
        const PRINTOUT out = printer.print(page);
        const auto dump = takeDump(server);
        // A failed ASSERT leaves only this function, so a loop over a table of cases goes on with
        // its next row.
        ASSERT_TRUE(out.printed && out.files.size() == 1 && dump) << out.messages;
        const IVECFILE file(out.files[0]);
        expectWellFormed(file);
        EXPECT_THAT(file.parameters(0).child("ivec:jobname").text, HasSubstr(page.filename()));
        EXPECT_EQ(std::pair(file.x_dpi, file.y_dpi), std::pair(dpi, dpi));
        for (const IVECFILE::PLANE& plane : file.planes) ASSERT_EQ(plane.bits, bits);
        // The lines given to the driver and the planes in its file can differ in depth: for
        // pro1000-htm at high quality, 8-bit lines become 10-bit planes, and for a screened driver
        // 1-bit lines become 2-bit planes.
        ASSERT_EQ(OVIMG_Header(*dump).bits, line_bits);
        expectTheSamePicture(file.rows, bits, sources, *dump);
    }

    INSTALLATION server;
    // As the job name this text ends up in the XML of the print file. Its "]]>" would end a CDATA
    // section and its "<" would open a tag, so a name written without escaping fails in
    // expectWellFormed. It has no single quote, which keeps it harmless inside a quoted argument.
    // It is built from server.root, so server has to be declared first.
    const fs::path page = server.root / "a]]><b";
};

}  // namespace

// Covers both sides of adding a printer: without a media library it is refused with a hint, and
// after addStandIns each row of the table is added, printed and compared. In the rows screened by
// the RIP, draft means 1 bit at 300 dpi and high means 2 bits at 600 dpi.
TEST_F(IvecPrinters, eachPrintsWhatThePipelineGaveItOnceItsMediaAreKnown)
{
    // Has to come before addStandIns, since the refusal depends on the media being absent.
    const ADDEDPRINTER unknown(server, "drv-canon-pro4000");
    EXPECT_FALSE(unknown.added());
    EXPECT_THAT(unknown.said, HasSubstr("The printer lists its papers itself"));
    server.addStandIns();

    // clang-format off
    const struct { std::string driver, colours, quality; unsigned bits, dpi; const char* sources; const char* option = nullptr; } cases[] = {
        {"pro4000",      "cmyk",  "high",     2, 600, "-71340265--8", "Use Chroma Optimizer=on"},
        {"pro4600",      "cmyk",  "draft",    1, 300, "7-1340265---", "Black ink type=Photo Black"},
        {"pro4600",      "black", "draft",    1, 300, "-2-----10--3", "Use Chroma Optimizer=on"},
        {"pro4000s",     "cmyk",  "draft",    1, 300, "-6134025"},
        {"pro4000s",     "black", "high",     2, 600, "-1-----0"},
        {"gp4000",       "cmyk",  "draft",    1, 300, "-4012-3----"},
        {"gp4600s",      "cmyk",  "high",     2, 600, "-40123-"},
        {"gp300",        "cmyk",  "draft",    1, 300, "-3012-"},
        {"tx4000",       "cmyk",  "high",     2, 600, "-3012"},
        {"tz30000",      "black", "high",     2, 600, "-0---"},
        {"tm5350",       "cmyk",  "draft",    1, 300, "3-012",        "Paper type=Glossy Photo"},
        {"tm5300",       "cmyk",  "draft",    1, 300, "-3012",        "Borderless printing=On"},
        {"pro1000-htm",  "rgb",   "high",    10, 600, "012",          "Sheet size=A5"},
        {"pro4000-htm",  "rgb",   "highest", 12, 600, "012"},
        {"pro4600-htm",  "cmyk",  "high",     8, 600, "3012"},
        {"pro4000s-htm", "rgb",   "draft",    8, 300, "012",          "Colour Mode=Monochrome (Photo)"},
        {"gp4000-htm",   "rgb",   "highest", 12, 600, "012"},
        {"gp4600s-htm",  "cmyk",  "draft",    8, 300, "3012"},
        {"gp300-htm",    "rgb",   "high",    10, 600, "012"},
        {"tx4000-htm",   "rgb",   "high",     8, 600, "012"},
        {"tz30000-htm",  "cmyk",  "draft",    8, 300, "3012"},
        {"tm5350-htm",   "rgb",   "draft",    8, 300, "012"},
        {"tm5300-htm",   "cmyk",  "draft",    8, 300, "3012"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver + ", " + c.colours);
        PRINTERCHOICES choices{c.colours, {"Print Quality=" + c.quality}};
        // Rows that leave the last member out have a null pointer here, which must not become a
        // string.
        if (c.option) choices.options.push_back(c.option);
        const ADDEDPRINTER printer(server, "drv-canon-" + c.driver, choices);
        // Depths below 8 mark the drivers screened by the RIP, whose dump has 1-bit samples. So 2
        // in the table asks for 1-bit lines, while 10 and 12 ask for 8-bit lines that the driver
        // widens.
        expectPrintsWhatItIsGiven(printer, c.bits < 8 ? 1 : 8, c.bits, c.dpi, c.sources);
    }
}

// Gives each driver an output profile with more channels than CMYK or a colour space beyond it,
// and checks that the added colours land in the right planes. For gp300 the profile has five
// channels and is saved as printers/gp300.icc under lib/icc.
TEST_F(IvecPrinters, furtherColoursReachTheirInks)
{
    server.addStandIns();
    // clang-format off
    const struct { std::string driver; SERVER_COLOURSPACE colourspace; cmsColorSpaceSignature space; const char* sources; } cases[] = {
        {"gp300",   CS_NCOLOUR,     cmsSig5colorData, "-30124"},
        {"gp4600s", CS_NCOLOUR,     cmsSig6colorData, "-401235"},
        {"gp4000",  CS_CMYKNCOLOUR, cmsSig9colorData, "-4012935687"},
        {"pro4000", CS_CMYKNCOLOUR, cmsSig6colorData, "-7134026589-"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const std::string profile = "printers/" + c.driver + ".icc";
        TESTPROFILE::save(server.root / "lib/icc" / profile, c.space, cmsChannelsOf(c.space));
        const ADDEDPRINTER printer(server, "drv-canon-" + c.driver, {.options = {"Print Quality=high"}});
        // The profile and the colour space change in one command, after the profile's file has
        // been written.
        server.client("set media " + printer.name + " output_profile=" + profile +
                      " colourspace=" + std::to_string(c.colourspace));
        // All rows print at high quality, so the depth of 2 bits and the 600 dpi are the same for
        // each.
        expectPrintsWhatItIsGiven(printer, 1, 2, 600, c.sources);
    }
}

// With 16-bit processing the unscreened drivers get 16-bit lines, and the print quality alone
// decides how many bits remain: 12, 10 or 8. The pro4000s row shows that a screened driver still
// gets 1-bit lines.
TEST_F(IvecPrinters, sixteenBitsBecomeTheDepthOfThePrintQuality)
{
    server.addStandIns();
    // clang-format off
    const struct { std::string driver, colours, quality; unsigned bits; const char* sources; } cases[] = {
        {"pro4000-htm", "rgb",  "highest", 12, "012"},
        {"pro1000-htm", "rgb",  "high",    10, "012"},
        {"pro4600-htm", "cmyk", "high",     8, "3012"},
        {"tx4000-htm",  "rgb",  "high",     8, "012"},  // the pipeline reduces its lines
        {"pro4000s",    "cmyk", "high",     2, "-6134025"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const ADDEDPRINTER printer(server, "drv-canon-" + c.driver, {c.colours, {"Print Quality=" + c.quality}});
        server.client("set pagesetup " + printer.name + " options3+=" + std::to_string(OPTION3_16BIT));
        expectPrintsWhatItIsGiven(printer, c.bits < 8 ? 1 : 16, c.bits, 600, c.sources);
    }
}

TEST_F(IvecPrinters, storedOptionsOutliveAnUpdateOfTheDriverAndAMissingProfile)
{
    // Only this model gets a library, so the printer has to name it in "Printer model". As
    // addStandIns isn't called, no profile is there either, which the end of the test relies on.
    canon::fixture::writeMediaLibrary(server.root, "PRO-6000S");  // the driver's first model has none
    const ADDEDPRINTER printer(
        server, "drv-canon-pro4000s-htm",
        {"rgb",
         {"Printer model=imagePROGRAF PRO-6000S", "Colour Mode=Monochrome (Photo)", "Paper type=Glossy Photo",
          "Print Purpose=photo", "Print Quality=highest", "Tone=Custom", "Tone X=17", "Brightness=-5"}});
    ASSERT_TRUE(printer.added()) << printer.said;
    // Without an option behind it the command lists the settings; with 'Name=value' added it
    // changes them. The same string serves for both below.
    const std::string media = "settings media " + printer.name, before = server.client(media);
    // Makes sure that a value chosen above was really stored. Otherwise the comparison after the
    // update could pass with nothing but defaults.
    EXPECT_THAT(before, HasSubstr("Tone X                       17"));

    // An option that was added or removed raises the number of the layout.
    SERVERCONNECTION client("127.0.0.1", server.port);
    const int id = itemNamed(client, TYPE_MEDIASETUP, printer.name).id;
    // The media setup's id leads to the entry of its driver options, which is then fetched and put
    // back under the same key.
    const PACKETITEM stored = one<TYPE_DBREQUEST>(
        {.id = client.askFor<TYPE_DBASEFILEINFO>(KXLP_GET_CUSTOM_DATA_INFO, {one<TYPE_DBREQUEST>({.id = id})}).id});
    USERGUI options = client.askFor<TYPE_USERGUI>(KXLP_GET_ITEM, {stored});
    // One number lower, the stored options look as if a driver with the preceding layout had saved
    // them.
    --options.version;
    client.ask(KXLP_PUT_ITEM, {stored, one<TYPE_USERGUI>(options)});
    // The whole listing is compared, so a single option that fell back to its default would show.
    EXPECT_EQ(server.client(media), before);

    // The printer's profile has never come.
    server.client(media + " 'Colour Mode=Colour'");
    // One command carries a change that is refused and one that is possible. The refusal must not
    // hold back the new paper type.
    EXPECT_THAT(server.client(media + " 'Paper type=Plain Paper' 'Use printer colour management=on'"),
                testing::AllOf(HasSubstr("\"Use printer colour management\" can't be \"on\""),
                               HasSubstr("Paper type is now Plain Paper")));
}

TEST_F(IvecPrinters, whatANewColourSpaceRulesOutIsNotPrinted)
{
    server.addStandIns();
    const ADDEDPRINTER printer(server, "drv-canon-pro4000-htm", {"rgb", {"Colour Mode=Monochrome (Photo)"}});
    // The first print shows that the mode reaches the file at all; without it, the check for its
    // absence at the end would prove nothing.
    EXPECT_THAT(IVECFILE(printer.print(page).files.at(0)).configuration(), HasSubstr("monochrome"));
    EXPECT_THAT(server.client("set media " + printer.name + " colourspace=" + std::to_string(CS_CMYK)),
                HasSubstr("Colour Mode is now Colour"));
    // Prints again with the same printer, so that the file shows the stored change and not just
    // the client's message.
    const PRINTOUT out = printer.print(page);
    ASSERT_EQ(out.files.size(), 1u) << out.messages;
    EXPECT_THAT(IVECFILE(out.files[0]).configuration(), testing::Not(HasSubstr("mono")));
}

// Such a medium has an option without choices.
TEST_F(IvecPrinters, aMediumWithoutPurposesKeepsItsOptions)
{
    server.addStandIns();
    const fs::path library = server.root / "lib/media/canon/PRO-1000/medialib.xml";
    // The text is read completely before the file is removed.
    const std::string without = std::regex_replace(contentOf(library), std::regex("poster,photo"), "");
    // Removing the name first makes the stream create a new file. Opened in place, the file would
    // be written through the name if that were a link.
    fs::remove(library);
    std::ofstream(library) << without;

    const ADDEDPRINTER printer(server, "drv-canon-pro1000-htm",
                               {"rgb", {"Colour Mode=Monochrome (Photo)", "Tone=Warm"}});
    server.client("settings media " + printer.name + " 'Bidirectional printing=Off'");
    const PRINTOUT out = printer.print(page);
    ASSERT_EQ(out.files.size(), 1u) << out.messages;
    // "Tone=Warm" was set while adding the printer and the direction by a later command; both have
    // to arrive, as tone_x:30 and oneway.
    EXPECT_THAT(IVECFILE(out.files[0]).configuration(), testing::AllOf(HasSubstr("tone_x:30,"), HasSubstr("oneway")));
}

// Prints the page with and without the printer's own profile and expects different rows, then
// switches the option off and on to see the output profile follow it.
TEST_F(IvecPrinters, thePrintersOwnProfileConvertsThePage)
{
    server.addStandIns();
    const fs::path downloads = server.root / "lib/media/canon/TX-4000/icc";
    fs::create_directories(downloads);
    // The profile has to be in place before the printer is added with the option on. Its four
    // channels match the "cmyk" that the printer is added with.
    TESTPROFILE::save(downloads / "plain.icc", cmsSigCmykData, 4);

    const ADDEDPRINTER printer(server, "drv-canon-tx4000-htm", {"cmyk", {"Use printer colour management=on"}});
    const PRINTOUT own = printer.print(page),
                   usual = ADDEDPRINTER(server, "drv-canon-tx4000-htm", {"cmyk"}).print(page);
    ASSERT_TRUE(own.printed && usual.printed) << own.messages << usual.messages;
    EXPECT_FALSE(IVECFILE(own.files.at(0)).rows == IVECFILE(usual.files.at(0)).rows);

    // The quote stays open here; each call below closes it behind its "on" or "off".
    const std::string management = "settings media " + printer.name + " 'Use printer colour management=";
    EXPECT_THAT(server.client(management + "off'"), HasSubstr("output_profile is now empty"));
    EXPECT_THAT(server.client(management + "on'"), HasSubstr("output_profile is now Canon-TX-4000/plain.icc"));
}
