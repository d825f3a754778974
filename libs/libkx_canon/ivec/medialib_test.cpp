/*
 * Tests how the media library is saved, read back and turned into the gadgets of a USERGUI, and
 * how a job later finds its settings in those options. The fixture works in a scratch
 * installation, where the library file and the options are the only state that passes from one
 * step to the next. A typical test writes a library, calls refresh to fill the gadgets, changes a
 * choice and refreshes again, because the choices of one gadget can depend on the value of
 * another. Further tests cover broken files, a writer killed halfway, and colour profiles.
 */
#include "libs/libkx_canon/ivec/medialib.h"

#include "kxlib/items/setup.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_canon/testing/media_fixture.h"
#include "libs/libkx_canon/testing/scratch.h"

#include <csignal>
#include <sys/wait.h>
#include <thread>

using namespace canon;
using namespace canon::fixture;
namespace fs = std::filesystem;
using Texts = std::vector<std::string>;

namespace {

const std::string model = "PRO-2000";
const std::string library_file = "lib/media/canon/PRO-2000/medialib.xml";

XMLELEMENT listOf(const std::vector<MEDIUM>& media)
{
    XMLELEMENT list{"papertype_info_list"};
    for (const MEDIUM& medium : media) list.append(KXXmlRead(mediaRecord(medium)));
    return list;
}

class MediaLibrary : public InScratchInstallation {
protected:
    int refresh(IVEC_MEDIALIB_PRINTMODETYPE type = IVEC_MEDIALIB_PRINTMODE_HALFTONE)
    {
        // A new library object each time ensures that nothing but the file and the options carries
        // over between two calls.
        IVECMedialib library;
        library.setPrintmodeType(type);
        // The result of open is ignored because updateUSERGUI is expected to report a missing
        // library itself.
        library.open(model);
        int position = 0;
        return library.updateUSERGUI(options, position);
    }
    // The gadget must exist, so refresh has to succeed before this is used.
    USERGUIGADGET& gadget(unsigned id) { return *KXUserGuiFindGadget(id, &options); }
    void choose(unsigned id, const std::string& text)
    {
        // The value of a choice gadget is its index. A text that isn't offered would give the
        // index after the last choice, so tests must pass one that is.
        gadget(id).value = std::ranges::find(gadget(id).choices, text) - gadget(id).choices.begin();
    }
    std::vector<unsigned> ids() const
    {
        std::vector<unsigned> all;
        for (const USERGUIGADGET& one : options.gadgets) all.push_back(one.id);
        return all;
    }

    USERGUI options;
};

}  // namespace

TEST_F(MediaLibrary, keepsOneListForEachPrinter)
{
    ASSERT_EQ(IVECMedialib::save(listOf({plain_paper}), model, "A"), 0);
    ASSERT_EQ(IVECMedialib::save(listOf({glossy_photo}), model, "B"), 0);
    // A second save for the same printer replaces its list and moves it to the end, hence the
    // order B, A below.
    ASSERT_EQ(IVECMedialib::save(listOf({plain_paper, glossy_photo}), model, "A"), 0);
    // Refused are an empty serial number, a model that would lead out of the directory, and an
    // empty list for a printer that already has media.
    EXPECT_EQ(IVECMedialib::save(listOf({}), model, ""), -1);
    EXPECT_EQ(IVECMedialib::save(listOf({}), "../x", "A"), -1);
    EXPECT_EQ(IVECMedialib::save(listOf({}), model, "A"), -1) << "an empty list would lose the media";

    IVECMedialib library;
    ASSERT_EQ(library.open(model), 0);
    EXPECT_EQ(library.serialNumbers(), (Texts{"Any", "B", "A"}));
    // The lists hold three records in all, but "Any" gives 2 because plain paper or glossy photo
    // isn't offered twice. An unknown printer gives none.
    for (const auto& [serial_number, media] : {std::pair{"Any", 2u}, {"A", 2u}, {"B", 1u}, {"C", 0u}}) {
        library.setSerialNumber(serial_number);
        EXPECT_EQ(library.supportedMedia().size(), media) << serial_number;
    }
}

TEST_F(MediaLibrary, knowsWhichPrinterWasMetLastAtAnAddress)
{
    const auto meet = [](const char* serial_number, const char* address, const std::vector<MEDIUM>& media) {
        EXPECT_EQ(IVECMedialib::save(listOf(media), model, serial_number, 0, address), 0);
    };
    meet("A", "192.0.2.1", {plain_paper});
    meet("A", "plotter", {plain_paper});
    // B now answers where A was met first, so that address belongs to B, while A is still known
    // under its other one.
    meet("B", "192.0.2.1", {glossy_photo});
    // An empty list is accepted here, as C has no media to lose, but its address then gives no
    // serial number.
    meet("C", "192.0.2.3", {});
    IVECMedialib library;
    ASSERT_EQ(library.open(model), 0);
    for (const auto& [address, serial_number] :
         {std::pair{"192.0.2.1", "B"}, {"plotter", "A"}, {"192.0.2.3", ""}, {"192.0.2.4", ""}, {"", ""}})
        EXPECT_EQ(library.serialNumberAt(address), serial_number) << address;
}

TEST_F(MediaLibrary, replacesABrokenFileButNotOneThatItCannotRead)
{
    fs::create_directories(fs::path(library_file).parent_path());
    // The link points to itself, so the file exists but can't be opened. A save must fail and
    // leave the link, since it can't know what it would overwrite.
    fs::create_symlink("medialib.xml", library_file);
    EXPECT_EQ(IVECMedialib::save(listOf({plain_paper}), model, "A"), -1);
    EXPECT_TRUE(fs::is_symlink(library_file));

    fs::remove(library_file);
    // XML that ends in the middle of a tag can be read but not parsed. Such a file holds nothing
    // to keep, so the next save may replace it.
    std::ofstream(library_file) << "<device_list><pap";
    EXPECT_EQ(IVECMedialib().open(model), -1);
    EXPECT_TRUE(logged("Error while parsing XML data from " + library_file));
    EXPECT_EQ(IVECMedialib::save(listOf({plain_paper}), model, "A"), 0);
    // open takes the path of a library file as well as the name of a model.
    EXPECT_EQ(IVECMedialib().open(library_file), 0);
}

TEST_F(MediaLibrary, staysWholeWhenItsWriterIsKilled)
{
    // Forty records make the file long enough to be caught half written, and their number shows
    // afterwards whether it is whole.
    const XMLELEMENT list = listOf(std::vector(40, plain_paper));
    ASSERT_EQ(IVECMedialib::save(list, model, "A"), 0);
    for (int round = 0; round < 8; ++round) {
        // A killed writer may leave its partial file behind. If it stayed, the wait below would
        // end before the new writer had begun.
        fs::remove(library_file + ".part");
        const auto written = fs::last_write_time(library_file);
        const pid_t writer = fork();
        if (writer == 0) {
            // The alarm ends the child should the parent fail before killing it.
            alarm(60);
            while (IVECMedialib::save(list, model, "B") == 0) {}
            // Reached only if a save fails. _exit keeps the child from running the test program's
            // own cleanup.
            _exit(1);
        }
        // The kill comes as soon as anything on the disk shows that a save is under way.
        while (!fs::exists(library_file + ".part") && fs::last_write_time(library_file) == written)
            ASSERT_EQ(waitpid(writer, nullptr, WNOHANG), 0);
        // The wait above also checks that the writer still runs, so a child that gave up fails the
        // test instead of leaving it in an endless loop.
        kill(writer, SIGKILL);
        // Waiting makes sure that the writer is gone before the file is read, and leaves no
        // zombie.
        waitpid(writer, nullptr, 0);
        IVECMedialib library;
        ASSERT_EQ(library.open(model), 0);
        EXPECT_EQ(library.supportedMedia().size(), 40u);
    }
}

TEST_F(MediaLibrary, gadgetsFollowThePrintModeType)
{
    EXPECT_EQ(refresh(), -1);
    writeMediaLibrary(root, model);
    ASSERT_EQ(refresh(), 0);
    EXPECT_EQ(ids(), (std::vector<unsigned>{8201, 8192, 8204, 8194, 8193, 8195}));
    EXPECT_EQ(gadget(IVEC_GADGET_PAPERTYPE).choices, (Texts{"Plain Paper", "Glossy Photo"}));
    EXPECT_EQ(gadget(IVEC_GADGET_BLACKINK).choices, (Texts{"Matte Black", "Photo Black"}));
    EXPECT_EQ(gadget(IVEC_GADGET_PRINTPURPOSE).choices, (Texts{"photo", "poster"}));

    ASSERT_EQ(refresh(IVEC_MEDIALIB_PRINTMODE_MONOCHROME), 0);
    EXPECT_EQ(ids(), (std::vector<unsigned>{8201, 8192, 8194, 8193, 8195, 8200, 8196, 8197, 8198, 8199}));
    // Cool and Warm overwrite the 7 with their own values, while Custom keeps what the user
    // entered.
    for (const auto& [tone, x] : {std::pair{"Cool", -30}, {"Warm", 30}, {"Custom", 7}}) {
        choose(IVEC_GADGET_TONE, tone);
        gadget(IVEC_GADGET_TONE_X).value = 7;
        refresh(IVEC_MEDIALIB_PRINTMODE_MONOCHROME);
        EXPECT_EQ(gadget(IVEC_GADGET_TONE_X).value, x) << tone;
    }

    ASSERT_EQ(refresh(IVEC_MEDIALIB_PRINTMODE_RGB), 0);
    EXPECT_EQ(ids(), (std::vector<unsigned>{8201, 8192, 8202, 8194, 8193, 8195, 8203}));
    EXPECT_EQ(gadget(IVEC_GADGET_PRINTQUALITY).choices, (Texts{"draft", "high", "highest"}));
    choose(IVEC_GADGET_PRINTPURPOSE, "poster");
    // The qualities follow the purpose only after a refresh: "highest" exists for photo but not
    // for poster.
    refresh(IVEC_MEDIALIB_PRINTMODE_RGB);
    EXPECT_EQ(gadget(IVEC_GADGET_PRINTQUALITY).choices, (Texts{"draft", "high"}));
}

TEST_F(MediaLibrary, aJobNeedsOnlyItsOptions)
{
    writeMediaLibrary(root, model);
    refresh();
    choose(IVEC_GADGET_PRINTQUALITY, "high");
    choose(IVEC_GADGET_BLACKINK, "Photo Black");
    // The selection survives a new medium in front of it.
    IVECMedialib::save(listOf({glossy_photo, plain_paper}), model, "SN1");
    refresh();
    // Without the file, whatever the job finds must come from the options.
    fs::remove(library_file);

    const KXKEY_ELEMENT key = KXDBFindKeyFromId(KXPutNewDBFile<TYPE_USERGUI>("options", options)->id);
    IVECMedialib library;
    ASSERT_EQ(library.open(key, model), 0);
    ASSERT_EQ(library.setPrintquality(key), 0);
    EXPECT_EQ(library.mediaid(), plain_paper.id());
    EXPECT_EQ(std::tuple(library.bitsPerPixel, library.yResolution, library.printqualityType, library.printPurpose),
              std::tuple(2u, 600.0, "4", "photo"));
    EXPECT_FALSE(library.useMatteBlack());
    choose(IVEC_GADGET_BLACKINK, "Matte Black");
    // The library doesn't watch the options, so a changed ink counts only after another
    // setPrintquality.
    library.setPrintquality(&options);
    EXPECT_TRUE(library.useMatteBlack());

    choose(IVEC_GADGET_PAPERTYPE, "Glossy Photo");
    // The options were last refreshed for plain paper, and a library opened from them can't serve
    // another one.
    EXPECT_EQ(library.setPrintquality(&options), -1);
    writeMediaLibrary(root, model);
    gadget(IVEC_GADGET_PRINTMODE).text_value = "bm8gWE1M";
    // The library file is back, yet open must fail on this record and not fall back on the file.
    EXPECT_EQ(library.open(&options, model), -1);
    EXPECT_EQ(library.open(KXKEY_ELEMENT{}, model), -1);
}

TEST_F(MediaLibrary, optionsKeepTheirPaperWhateverThePrinterLists)
{
    writeMediaLibrary(root, model);
    refresh();
    choose(IVEC_GADGET_PAPERTYPE, "Glossy Photo");
    choose(IVEC_GADGET_PRINTQUALITY, "high");
    refresh();
    const std::string record = optionText(&options, IVEC_GADGET_PRINTMODE);

    MEDIUM renamed = glossy_photo;
    renamed.name = "Shop Gloss";
    // Each case starts from this copy, so that one case doesn't influence the next.
    const USERGUI chosen = options;
    const struct {
        const char* what;
        std::vector<MEDIUM> listed;
        const char* paper;
        // Whether the print mode record in the options stays as it was. It does only for the
        // removed paper, whose options must go on working without a listing; a paper found again
        // by its id or its name gets a new record.
        bool same_record;
    } cases[] = {
        {"renamed", {plain_paper, renamed}, "Shop Gloss", false},
        {"removed", {plain_paper}, "", true},
        {"listed under another id", {plain_paper, {"other", "Glossy Photo", "PBK"}}, "Glossy Photo", false},
    };
    for (const auto& c : cases) {
        options = chosen;
        IVECMedialib::save(listOf(c.listed), model, "SN1");
        ASSERT_EQ(refresh(), 0) << c.what;
        EXPECT_EQ(optionText(&options, IVEC_GADGET_PAPERTYPE), c.paper) << c.what;
        EXPECT_EQ(optionText(&options, IVEC_GADGET_PRINTQUALITY), "high") << c.what;
        EXPECT_EQ(optionText(&options, IVEC_GADGET_PRINTMODE) == record, c.same_record) << c.what;
    }
}

TEST_F(MediaLibrary, onlyMonochromeModesWithTheFlagAreBlackAndWhite)
{
    XMLELEMENT colour = KXXmlRead(printModes(plain_paper, "contone"));
    EXPECT_FALSE(IVECMedialib::extractABWPMode(colour));

    XMLELEMENT mono = KXXmlRead(printModes(plain_paper, "abwp"));
    // The first purpose loses its flag, as "0010" doesn't end in 1, so only the photo purpose may
    // remain.
    mono.find("printcolormode")->find("borderlessprint")->find("print_purpose")->find("operationflag")->text = "0010";
    EXPECT_TRUE(IVECMedialib::extractABWPMode(mono));
    ASSERT_EQ(mono.descendants("print_purpose").size(), 1u);
    EXPECT_EQ(mono.descendants("print_purpose")[0]->attribute("type"), "photo");
}

TEST_F(MediaLibrary, printerColourManagementInstallsTheProfile)
{
    writeMediaLibrary(root, model);
    refresh(IVEC_MEDIALIB_PRINTMODE_CMYK);
    const int setup = KXPutNewDBFile<TYPE_MEDIASETUP>("roll", {})->id;
    EXPECT_EQ(IVECMedialib::setupICC(setup, &options, model), 0) << "not asked for";
    gadget(IVEC_GADGET_COLOURMANAGEMENT).value = 1;
    EXPECT_EQ(IVECMedialib::setupICC(setup, &options, model), -1);
    EXPECT_TRUE(logged("lib/media/canon/PRO-2000/icc/plain.icc does not exist"));
    // checkICC changes the options it is given, so it gets a copy and the next steps still have
    // colour management switched on.
    USERGUI without = options;
    IVECMedialib::checkICC(without, model);
    EXPECT_EQ(optionValue(&without, IVEC_GADGET_COLOURMANAGEMENT, 1), 0);

    // An empty profile can be saved, but setting it up must fail.
    ASSERT_EQ(IVECMedialib::saveICC("plain.icc", model, ""), 0);
    EXPECT_EQ(IVECMedialib::setupICC(setup, &options, model), -1);
    EXPECT_TRUE(logged("plain.icc is empty"));

    ASSERT_EQ(IVECMedialib::saveICC("plain.icc", model, "first"), 0);
    EXPECT_EQ(IVECMedialib::setupICC(setup, &options, model), 0);
    IVECMedialib::saveICC("plain.icc", model, "second");
    EXPECT_EQ(IVECMedialib::setupICC(setup, &options, model), 0);
    // The installed profile still reads "first" after "second" was saved under the same name, so a
    // setup doesn't overwrite what is installed.
    EXPECT_EQ(fileContent("lib/icc/" + KXGetDBFileUsingId<TYPE_MEDIASETUP>(setup)->output_profile), "first");
    EXPECT_TRUE(fs::exists("lib/icc/Canon-PRO-2000/plain.icc"));

    // This file exists and isn't empty, so only a check of the name itself can refuse it.
    gadget(IVEC_GADGET_CURRENTICC).text_value = "Li4vbWVkaWFsaWIueG1s";  // "../medialib.xml"
    EXPECT_EQ(IVECMedialib::setupICC(setup, &options, model), -1);
}
