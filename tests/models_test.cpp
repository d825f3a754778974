// A printer of every kind is set up by its model's name alone, and prints with what its driver proposes.
#include "kxlib/items/output.h"
#include "libs/libkx_canon/testing/ivec_printer.h"
#include "libs/libkx_epson/testing/replies.h"
#include "programs/kxclient/commands.h"
#include "tests/support/added_printer.h"
#include "tests/support/standins.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <thread>

using canon::fixture::IVECPRINTER;
using testing::HasSubstr;
using testing::Not;

namespace {

// The scripted printers take jobs on this port. The text "refuses data on port 9100" expected
// further down spells the number out, so the two must change together.
constexpr unsigned print_port = 9100;

// Reduces a name to its letters and digits in lower case, so that spelling differences drop out:
// "SC-P9000" and "sc p9000" both become "scp9000".
std::string plainText(std::string text)
{
    // The parameter is an unsigned char because isalnum and tolower are undefined for negative
    // values, which a plain char can hold for bytes outside ASCII.
    std::erase_if(text, [](unsigned char c) { return !std::isalnum(c); });
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return text;
}

// The drivers of each model, as the list of printers tells them.
std::map<std::string, std::set<std::string>> listedModels()
{
    // Maps a model name to a set, since a name that stands in several rows collects the driver of
    // each of them.
    std::map<std::string, std::set<std::string>> models;
    std::ifstream list(KX_SOURCE "/docs/printers.md");
    // Reading ends at the heading of the instruments, whose rows are no printers. A list that
    // can't be opened gives an empty map, which the caller has to notice.
    for (std::string line; std::getline(list, line) && line != "## Instruments";) {
        std::smatch row;
        // A row counts when its second cell is a driver name in backquotes, which passes over
        // headings and separator rows.
        if (!std::regex_search(line, row, std::regex(R"(^\| (.+?) \| `([-a-z0-9]+)` \|)"))) continue;
        std::istringstream names(row[1]);
        // One cell may hold several names parted by commas. Skipping white space before each read
        // makes "A, B" yield "A" and "B" rather than " B".
        for (std::string name; std::getline(names >> std::ws, name, ',');) models[name].insert(row[2].str() + ".so");
    }
    return models;
}

// The choice of an option for the model may stand for several: "A/B", or "SC-F63xx" for a series.
bool isChoiceFor(const std::string& choice, const std::string& name)
{
    // Drops a closing width or "MFP" before comparing, so "HP DesignJet Z6 44in" becomes
    // "hpdesignjetz6". The expression needs the space before the ending, so it has to run before
    // plainText removes spaces.
    const auto shortened = [](const std::string& text) {
        return plainText(std::regex_replace(text, std::regex(" ([0-9]+in|MFP)$"), ""));
    };
    const std::string wanted = shortened(name);
    std::istringstream parts(choice);
    for (std::string part; std::getline(parts, part, '/');) {
        part = shortened(part);
        // Either side may be the longer one: the choice may carry the make where the name doesn't,
        // or the other way round.
        if (part.ends_with(wanted) || wanted.ends_with(part)) return true;
        // For a series the last two characters of the name are replaced: "SC-F6370" becomes
        // "scf6370", then "scf63xx", which the choice "SC-F63xx" ends with. The length check makes
        // sure that something besides "xx" is left to compare.
        if (part.ends_with("xx") && wanted.size() > 2 && part.ends_with(wanted.substr(0, wanted.size() - 2) + "xx"))
            return true;
    }
    return false;
}

// What became of one attempt to add a printer. When adding fails, said holds the error's text, and
// driver and model stay empty.
struct STOREDPRINTER {
    std::string said, driver, model;  // the model is empty where the driver has no option for it
};

// Adds a printer as the command line does, reads back what was stored, and removes it.
STOREDPRINTER addOnce(SERVERCONNECTION& server, const std::string& typed)
{
    STOREDPRINTER stored;
    // GoogleTest allows one capture of standard output at a time, so each path below has to end
    // this one before another starts.
    testing::internal::CaptureStdout();
    try {
        addPrinter(server, {"Roll", typed});
    } catch (const std::exception& error) {
        // Ends the capture and drops what was printed so far; the error's message is what the
        // caller compares.
        testing::internal::GetCapturedStdout();
        stored.said = error.what();
        return stored;
    }
    stored.said = testing::internal::GetCapturedStdout();
    stored.driver = itemOf<TYPE_PRINTER>(server, findItem(server, TYPE_PRINTER, "Roll").id).driver_file_name;
    // A negative model_option means that the driver has no option for the model. It is tested
    // before the conversion to unsigned below, which would turn it into a large id.
    const int option = describeDriver(server, stored.driver).model_option;
    // The media setup is found under the same name as the printer, and the driver's options are
    // asked for by the setup's id.
    const int media = findItem(server, TYPE_MEDIASETUP, "Roll").id;
    // The value of the gadget is an index into its choices. Reading it with at() makes an index
    // out of range throw instead of giving a wrong model.
    for (const USERGUIGADGET& gadget :
         server.askFor<TYPE_USERGUI>(KXLP_GET_DRIVER_CUSTOM_DATA, one<TYPE_DBREQUEST>({.id = media})).gadgets)
        if (option >= 0 && gadget.id == unsigned(option)) stored.model = gadget.choices.at(std::size_t(gadget.value));
    // The name "Roll" is used again by the next call, so the printer has to go before returning.
    // The capture keeps the removal's message out of the test's output.
    testing::internal::CaptureStdout();
    removePrinter(server, {"Roll"});
    testing::internal::GetCapturedStdout();
    return stored;
}

// The stand-ins have the papers of one Canon model in each series.
void copyCanonPapers(const INSTALLATION& server)
{
    // Fills the gaps from the list of printers: the models in one row share their papers, so the
    // folder of the one that is there is copied for the others.
    const std::filesystem::path media = server.root / "lib/media/canon";
    std::ifstream list(KX_SOURCE "/docs/printers.md");
    for (std::string line; std::getline(list, line);) {
        std::smatch row;
        // The expression takes "imagePROGRAF" off the front of the cell, as the folders are named
        // without it.
        if (!std::regex_search(line, row, std::regex(R"(^\| imagePROGRAF (.+?) \|)"))) continue;
        std::vector<std::string> names;
        std::istringstream text(row[1]);
        for (std::string name; std::getline(text >> std::ws, name, ',');) names.push_back(name);
        const auto known = std::ranges::find_if(names, [&](const auto& name) { return exists(media / name); });
        // A row without a single known folder fails here, with the row in the message. The
        // assertion leaves this function but not the calling test, and it requires the function to
        // return void.
        ASSERT_NE(known, names.end()) << line;
        for (const std::string& name : names)
            if (!exists(media / name)) copy(media / *known, media / name, std::filesystem::copy_options::recursive);
    }
}

TEST(Models, areKnownByEachNameOfTheListAndAsItStandsOnTheMachine)
{
    INSTALLATION installation;
    installation.addStandIns();
    copyCanonPapers(installation);
    installation.start();
    SERVERCONNECTION server("localhost", installation.port);
    server.login("", "");

    const auto models = listedModels();
    // Without a lower bound, a list that is missing or no longer matches the expression would
    // leave the loop below with nothing to check, and the test would pass.
    EXPECT_GT(models.size(), 300u);
    for (const auto& [name, drivers] : models) {
        const STOREDPRINTER stored = addOnce(server, name);
        // The driver is empty when adding failed, so this also fails for unknown names, and the
        // message then shows the error's text.
        EXPECT_TRUE(drivers.contains(stored.driver)) << name << ": " << stored.driver << ' ' << stored.said;
        const std::string choice = name == "iPF686" ? "iPF685" : name;  // the driver's option lacks it
        EXPECT_TRUE(stored.model.empty() || isChoiceFor(stored.model, choice)) << name << ": " << stored.model;
    }

    // Typed names vary in case, punctuation, make and the way a width is written. The expected
    // text is a part of the answer, so it may stop early; the comma after "XL 5000" pins the end
    // of the name.
    const struct {
        const char *typed, *added;
    } cases[] = {
        {"Epson SureColor SC-P9000", "Epson SureColor SC-P9000, cmyk, 720 x 720 dpi"},
        {"SureColor P7000", "Epson SureColor SC-P7000"},
        {"epson sc f9270", "Epson SureColor SC-F9270"},
        {"EPSON WorkForce Pro WF-C869R", "Epson WorkForce Pro WF-C869R"},
        {"Canon imagePROGRAF iPF785", "Canon imagePROGRAF iPF785"},
        {"iPF686", "Canon imagePROGRAF iPF686"},
        {"imagePROGRAF PRO-4100S", "Canon imagePROGRAF PRO-4100S"},
        {"Canon TM-300", "Canon imagePROGRAF TM-300"},
        {"HP DesignJet Z6 44in", "HP DesignJet Z6 44in"},
        {"HP DesignJet Z9 24-in", "HP DesignJet Z9 24in"},
        {"Z6", "HP DesignJet Z6 24in"},
        {"Z6 Pro", "HP DesignJet Z6 Pro 64in"},
        {"HP DesignJet T650 36-in", "HP DesignJet T650"},
        {"XL3600", "HP DesignJet XL 3600 MFP"},
        {"PageWide XL 5000", "HP PageWide XL 5000,"},
        {"HP DesignJet Z6 44\" Printer", "HP DesignJet Z6 44in"},
        {"HP DesignJet T1700dr 44-inch PostScript Printer", "HP DesignJet T1700dr"},
        {"HP Latex 335", "HP Latex 335"},
        {"HP Stitch S300", "HP Stitch S300"},
        {"Mimaki JV400-160LX", "Mimaki JV400-160LX"},
        {"OKI Pro9542", "OKI Pro9542"},
        {"Nanoo XP6090", "Nanoo XP6090"},
        {"CET Color K2", "CET Color K2 Series"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(addOnce(server, c.typed).said, HasSubstr(std::string("Added Roll: ") + c.added)) << c.typed;
    // "Z6" fits more than one width. The 24in model is taken, as the case above expects, and the
    // answer gives the command that changes it to 44in.
    EXPECT_THAT(addOnce(server, "Z6").said,
                HasSubstr("kxclient settings media 'Roll' 'Printer model=HP DesignJet Z6 44in'"));
    // Names that match no model exactly bring suggestions, each indented on a line of its own, and
    // a name like none of them brings a pointer to the full list.
    EXPECT_THAT(addOnce(server, "SC-P9100").said, HasSubstr("\n    Epson SureColor SC-P9000"));
    EXPECT_THAT(addOnce(server, "SureColor SC-P9000 Spectro").said,
                HasSubstr("but may be other printers:\n    Epson SureColor SC-P9000"));
    EXPECT_THAT(addOnce(server, "Heidelberg").said, HasSubstr("`bin/kxclient plugins drivers` lists them all"));
}

// Goes through the client and on to a finished print, where the test before stops at what was
// stored. An empty other_driver means that no alternative is expected in the answer.
TEST(Models, areSetUpByTheirNamesAndPrint)
{
    // clang-format off
    const struct { const char *model, *driver, *other_driver; } cases[] = {
        {"SC-P7560",       "drv-epson-sc-p9500.so",         "drv-epson-sc-p9500-htm.so"},
        {"SC-S80680L",     "drv-epson-sc-s80600.so",        "drv-epson-sc-s80600-htm.so"},
        {"WF-C869R",       "drv-epson-wf-c869r.so",         ""},
        {"SC-F6440",       "zud-ovoze-da-d6400-iza.so",     ""},
        {"SC-T5450",       "drv-epson-sc-t5400-htm.so",     ""},
        {"iPF785",         "drv-canon-ipf780.so",           "drv-canon-ipf780-htm.so"},
        {"iPF830",         "drv-canon-ipf830.so",           "drv-canon-ipf830-htm.so"},
        {"Designjet Z2600", "drv-hp-z5600.so",              "drv-hp-z5600-contone.so"},
        {"Latex 335",      "drv-hp-latex360.so",            ""},
        {"T1700dr",        "drv-hp-dj1700-contone.so",      ""},
        {"C941",           "drv-oki-pro-9000.so",           ""},
        {"JV400-130LX",      "drv-mimaki-jv400.so",           ""},
        {"TS2513L",        "drv-teckwin-ts2513l.so",        ""},
        {"XP6090",         "drv-xp6090.so",                 ""},
    };
    // clang-format on
    INSTALLATION server;
    server.addStandIns();
    server.start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.model);
        const ADDEDPRINTER printer(server, c.model);
        // The ending ".so" belongs to the comparison: "drv-hp-z5600.so" is not found in
        // "drv-hp-z5600-contone.so", so the wrong one of two drivers can't pass.
        EXPECT_THAT(server.client("show printer " + printer.name), HasSubstr(c.driver));
        if (*c.other_driver) {
            EXPECT_THAT(printer.said, HasSubstr(c.other_driver));
        }
        const PRINTOUT out = printer.printDocument();
        EXPECT_TRUE(out.printed && out.files.size() == 1) << out.messages;
    }
}

// Each printer gets its own papers, also while those of its model or of another one are known already.
TEST(Models, getTheirPapersFromTheirPrinters)
{
    using namespace canon::fixture;
    NETWORK network;
    IVECPRINTER first(network), second(network), twin(network);
    // The twin keeps the default model, the same as the first printer's, but has its own serial
    // number and a single paper. Papers taken over from the first by model would show at once.
    twin.serial_number = "SN3";
    twin.media = {{.key = "own", .name = "Owner Canvas", .black_inks = "MBK"}};
    second.model = "PRO-4100 series";
    second.serial_number = "SN2";
    second.media.clear();
    // Gives the second printer the papers "Paper 100" to "Paper 174", names that share nothing
    // with those of the other two.
    for (int paper = 0; paper < 75; ++paper) {
        const std::string number = std::to_string(100 + paper);
        second.media.push_back({.key = "paper" + number, .name = "Paper " + number, .black_inks = "PBK"});
    }
    for (IVECPRINTER* const printer : {&first, &second, &twin})
        printer->scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.start();
    // This printer stays a named object to the end of the test, so that its papers are known while
    // the others are added.
    const ADDEDPRINTER old(server, "PRO-2000", {.address = first.scripted.address});
    EXPECT_THAT(old.said, HasSubstr("It has 2 papers"));

    const ADDEDPRINTER added(server, "PRO-4100", {.address = second.scripted.address});
    EXPECT_THAT(added.said, HasSubstr("It has 75 papers"));
    // The second printer has no such paper, so finding it here would mean that the papers of
    // another printer were mixed in.
    EXPECT_THAT(server.client("settings media " + added.name), Not(HasSubstr("Glossy Photo")));
    EXPECT_TRUE(added.printDocument().printed);
    // The job may reach the scripted printer after the print is reported as done, so the test
    // waits for the data instead of looking once.
    EXPECT_TRUE(waitUntil([&] { return !second.scripted.received(print_port).empty(); }));

    // The option names a paper that the twin alone has. One paper instead of two, and the serial
    // number SN3, show that the answers come from the twin though its model is known already.
    const ADDEDPRINTER like_the_first(server, "PRO-2000",
                                      {.options = {"Paper type=Owner Canvas"}, .address = twin.scripted.address});
    EXPECT_THAT(like_the_first.said, HasSubstr("It has 1 paper"));
    EXPECT_THAT(server.client("settings media " + like_the_first.name), HasSubstr("Serial Number                SN3 "));
    EXPECT_THAT(ADDEDPRINTER(server, "PRO-4100", {.address = twin.scripted.address}).said,
                HasSubstr("is no Canon imagePROGRAF PRO-4100; it calls itself PRO-2000"));
}

// The papers of an HP printer's model may be known from others.
TEST(Models, areRecognisedThoughTheirPapersAreKnown)
{
    INSTALLATION server;
    KITDATA kit;
    constexpr unsigned port = 8085;
    // Has the kit ask on the port where the scripted printers below answer.
    kit.set("hplfpsdk", R"({"port": )" + std::to_string(port) + "}");
    NETWORK network;
    SCRIPTEDPRINTER printer(network), wide(network);
    // Gives a printer two ports: one swallows jobs, the other answers questions about the
    // configuration and the papers.
    const auto answerAs = [&](SCRIPTEDPRINTER& answering, const std::string& name) {
        answering.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
        // The name is captured by copy because the handler runs after answerAs has returned. The
        // server is captured by reference; it is declared before the printers and so outlives
        // them.
        answering.onConnection(port, [&server, name](PRINTERCONNECTION& peer) {
            const std::string question = peer.readThrough("\n");
            if (question == "samplePrinterConfiguration.xml\n")
                peer.write("<Current_Printer_Configuration><Product_Name>" + name +
                           "</Product_Name></Current_Printer_Configuration>");
            if (question == "sampleMediaInformation.xml\n")
                peer.write(contentOf(server.root / "lib/media/hp/HP DesignJet Z9 24in/sampleMediaInformation.xml"));
        });
    };
    answerAs(printer, "HP DesignJet Z9 24-in PostScript");
    answerAs(wide, "HP DesignJet Z9 44in");
    server.addStandIns();
    server.start();
    EXPECT_THAT(ADDEDPRINTER(server, "Z6", {.address = printer.address}).said,
                HasSubstr("is no HP DesignJet Z6 24in; it calls itself HP DesignJet Z9 24-in PostScript"));
    // The same typed "Z9" leads to different models, depending on what the printer calls itself.
    // The widths are rounded: 24 x 25.4 = 609.6 gives 610 mm, and 44 x 25.4 = 1117.6 gives 1118
    // mm.
    EXPECT_THAT(ADDEDPRINTER(server, "Z9", {.address = printer.address}).said,
                testing::AllOf(HasSubstr(": HP DesignJet Z9 24in, "), HasSubstr("roll is taken to be 610 mm wide")));
    EXPECT_THAT(ADDEDPRINTER(server, "Z9", {.address = wide.address}).said,
                testing::AllOf(HasSubstr(": HP DesignJet Z9 44in, "), HasSubstr("roll is taken to be 1118 mm wide")));
    // Without an address, the option settles the width, so the answer has no reason to mention
    // another one.
    EXPECT_THAT(ADDEDPRINTER(server, "Z9", {.options = {"Printer model=HP DesignJet Z9 24in"}}).said,
                testing::AllOf(HasSubstr("roll is taken to be 610 mm wide"), Not(HasSubstr("another width"))));
}

// Whoever adds a printer that lists its papers itself hears why they don't come.
TEST(Models, waitForABusyPrinterAndTellWhatIsWrongWithAnAddress)
{
    const SHORTPAUSES pauses(50);
    NETWORK network;
    IVECPRINTER busy(network), other(network);
    SCRIPTEDPRINTER off(network), epson(network);
    epson.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    // A request with these bytes is answered with the model's name, any other with a status. The
    // leading '\0' is a char, which adds a real zero byte; the literal "\0" would add nothing.
    epson.onDatagram(161, [](const std::string& request) {
        const bool asks_for_model = request.find("\x19\x03\x02\x01\x03") != std::string::npos;
        return snmpAnswer(request, asks_for_model ? "EPSON SC-P9500" : '\0' + statusReply(statusRecord(1, {4})));
    });
    other.model = "PRO-4100 series";
    for (IVECPRINTER* const printer : {&busy, &other})
        printer->scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.useTestClock();
    server.start();
    // The arguments are a std::string because the addresses are known only at run time. The
    // printer "off" has no handler on the print port, which brings about the refusal.
    const struct {
        std::string arguments;
        const char* said;
    } cases[] = {
        {"PRO-2000", "add it with its address"},
        {"PRO-2000 ipp://" + busy.scripted.address, "Printers aren't reached by ipp"},
        {"PRO-2000 " + other.scripted.address, "is no Canon imagePROGRAF PRO-2000; it calls itself PRO-4100"},
        {"PRO-2000 " + off.address, "refuses data on port 9100, as many printers do while they print"},
        {"SC-P9000 " + epson.address, "is no Epson SureColor SC-P9000; it calls itself EPSON SC-P9500"},
    };
    for (const auto& c : cases) {
        EXPECT_THAT(server.client("addprinter Roll " + c.arguments), HasSubstr(c.said)) << c.arguments;
        // A failed attempt must leave no printer behind; the next case uses the same name again.
        EXPECT_THAT(server.client("items printer"), Not(HasSubstr("Roll")));
    }

    busy.scripted.switchOff();
    // The client's call below blocks while the printer is off, so another thread has to switch it
    // on. The thread is declared after the printer it uses, and a jthread joins when destroyed, so
    // it ends before the printer goes.
    std::jthread wakes([&] {
        std::this_thread::sleep_for(std::chrono::seconds(5));
        busy.switchOn();
        busy.scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    });
    // The printer is off when this starts, so success shows that the client kept trying until it
    // answered.
    EXPECT_THAT(server.client("addprinter Roll PRO-2000 socket://" + busy.scripted.address),
                testing::AllOf(HasSubstr("Added Roll: Canon imagePROGRAF PRO-2000"), HasSubstr("which answers")));
}

}  // namespace
