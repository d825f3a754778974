// The GARO drivers as their host calls them.

#include "libs/libkx_canon/testing/cpca_printer.h"
#include "plugins/drivers/canon/garo/testing/print_file_reader.h"
#include "plugins/drivers/common/testing/driver_fixture.h"
#include "tests/support/standins.h"

#include "kxlib/log/log.h"

#include <future>
#include <gmock/gmock.h>
#include <random>

using namespace std::string_literals;
using canon::fixture::hex;
using testing::AllOf;
using testing::HasSubstr;

namespace {

using TEXTS = std::vector<std::string>;
using LINE = std::vector<std::uint8_t>;

// A choice is named by its text, a box by its caption, and "LABEL=N" sets a number.
void select(USERGUI& options, const TEXTS& texts)
{
    // A text goes to the first gadget that takes it, so a choice that two gadgets share reaches
    // the earlier one. With the choices A, B and C the text "C" stores 2, while a box gets 1. The
    // form "LABEL=N" is tried first and stores its number unchecked, which lets a test set values
    // outside the choices, such as "Print Quality=-1". A text that no gadget takes fails the test,
    // but the rest are still applied.
    for (const std::string& text : texts) {
        const auto takes = [&](USERGUIGADGET& gadget) {
            const auto choice = std::ranges::find(gadget.choices, text);
            if (text.starts_with(gadget.label + '=')) gadget.value = std::stoi(text.substr(gadget.label.size() + 1));
            else if (choice == gadget.choices.end()) return false;
            else gadget.value = gadget.kind == UG_CHOICE ? int(choice - gadget.choices.begin()) : 1;
            return true;
        };
        EXPECT_TRUE(std::ranges::any_of(options.gadgets, takes)) << text;
    }
}

// A loaded driver with a page setup made from its own options, ready to print small pages. The
// name completes the file name: "780-htm" loads drv-canon-ipf780-htm.so.
struct MEMBER {
    MEMBER(const std::string& name, const TEXTS& choices = {}, SERVER_COLOURSPACE colourspace = CS_CMYK)
        : driver("drv-canon-ipf" + name + ".so"),
          pagesetup(pagesetupWith(
              driver, [&](USERGUI& options) { select(options, choices); }, colourspace))
    {
    }

    // The page has one line, of these bytes and then zeros.
    GAROFILE print(unsigned width, const std::string& line = "", const KXJOB& job = {}) const
    {
        // The line is copied without a check of its length, so it has to fit the buffer for
        // `width` pixels in the colourspace of the page setup.
        return GAROFILE(printPage(driver, pagesetup, job, width, 1,
                                  [&](LINE& to, unsigned) { std::ranges::copy(line, to.begin()); }));
    }

    bool refusesThePage() const
    {
        // An empty print file counts as a refusal. The log, which the Garo fixture collects, tells
        // the reason.
        return printPage(driver, pagesetup, {}, 8, 1, [](LINE&, unsigned) {}).empty();
    }

    // Has to stay above `pagesetup`: members are initialised in the order of their declaration,
    // and the page setup is made by calling the driver.
    const DRIVER driver;
    PAGESETUP pagesetup;
};

// Collects what is logged during a test. `log` is declared before `listener`, so the string exists
// once messages can arrive, and the destructor removes the listener before the string goes.
struct Garo : DriverTest {
    ~Garo() override { LogErrorRemoveClient(listener); }

    std::string log;
    const int listener = LogErrorAddClient([this](const LOGMESSAGE& message) { log += message.text + '\n'; });
};

// The stand-in's data with three media, of which the last, the default, has these fields besides the usual ones.
std::string withMedium(const std::string& fields, const std::string& name = "C")
{
    // A comma already stands before `fields`, so these must be at least one JSON member and must
    // not end in a comma themselves.
    return R"({"media": [{"name": "A"}, {"name": "B", "colour_mode": 1}, {"id": [3, 68], "name": ")" + name + "\", " +
           fields + "}]}";
}

// Makes the nth call of one library function fail. The result 65534 is -2 when read as a signed
// 16-bit number, which is why the messages expected below end in "err = -2".
std::string refusing(const std::string& call, int nth = 1)
{
    return R"({"play": [{"call": "IPFML_)" + call + R"(", "times": 0, "result": 65534, "nth": )" + std::to_string(nth) +
           "}]}";
}

const std::string borderless = "Borderless printing=1", photographs = "High Precision Photographs",
                  fine_lines = "High Precision Text and Fine Lines";

}  // namespace

TEST_F(Garo, aSmallPageHasKnownBytes)
{
    KXJOB job;
    job.name = "Hi";
    // Eight pixels of one bit are one byte a plane, so these are the four planes of the line. The
    // fourth is sent first: F0, then C0, an empty plane for 00, and 0F, whose command ends in W
    // because it closes the row. In front of a byte stands a 0, which announces a single literal
    // byte.
    const GAROFILE file = MEMBER("780", {"Canon Coated Paper"}).print(8, hex("C0 00 0F F0"), job);
    EXPECT_THAT(file.packets, testing::MatchesRegex(
                                  "107: 00 03 00 F0 00 01 01 01 30 00 0D 03 00 01( 00){11} 04 00 05 00 03 02 48 69\n"
                                  "18: 00 06 00 03 06 6F 72 76 61 6E 65\n18: 00 09( ..){8}\n18: 00 0D 04\n"
                                  "18: 07 D7 00 01\n29: 00 00 00 00 40 11 7D 31 C5 B0\n"
                                  "20: 00 00 00 00\n21: 07 D7 00 01\n23: 00 00 00 00\n24: 08 5C 00 03 02 48 69\n"
                                  "24: 00 2E 7B 00 00\n24: 07 D7 00 01\n24: 07 FA 02\n24: 08 6E 01 C9 00 00\n"
                                  "24: 07 ED 24 FE 00 13 00 00 07 F0 00 00 07 F0 03\n24: 08 A6 01 00 1E\n"
                                  "24: 09 27 02\n24: 09 33 01\n24: 09 69 03\n"
                                  "data\n25:\n22:\n18: 01 13 00 00 00 01\n19: 00\n"));
    // The suffix s keeps the zero bytes inside the literal; as a plain C string it would end at
    // the first of them. The packets above are matched by a pattern instead, since the time in
    // them changes from run to run.
    EXPECT_EQ(file.stream, "\033%-12345X@PJL\n@PJL RESET\n@PJL SET HRESOLUTION=2400\n@PJL SET VRESOLUTION=1200\n"
                           "@PJL SET PAPER=CUSTOM\n@PJL SET PAPERWIDTH=2032\n@PJL SET PAPERLENGTH=2032\n"
                           "@PJL SET SAVE_PAPER=ON\n@PJL SET TOPMARGIN=30\n@PJL SET BOTTOMMARGIN=30\n"
                           "@PJL SET LEFTMARGIN=30\n@PJL SET RIGHTMARGIN=30\n"
                           "\033%0A\033E\033&a1N\033*p0X\033*p0Y\033*v10W\5\4\0\0\0\0\1\1\1\1"
                           "\033$r2400X\033$r1200Y\033*r0A\033*b2M"
                           "\033*b2V\0\xF0\033*b2V\0\xC0\033*b0V\033*b2W\0\x0F"
                           "\033*rC\033$E\033%-12345X"s);
}

TEST_F(Garo, aLongJobNameIsCut)
{
    KXJOB job;
    job.name = std::string(32, 'a') + "too long";
    // Of 40 bytes 32 remain. A longer name in the packets would also make GAROFILE throw, because
    // it expects a length of at most 32 there.
    EXPECT_EQ(MEMBER("830-htm").print(8, "", job).job_name, std::string(32, 'a'));
}

TEST_F(Garo, optionsReachThePrintFile)
{
    // What begins with "!" must not be there. Each page is 4800 pixels wide and RGB, where the driver takes that.
    // clang-format off
    const struct { const char* driver; TEXTS choices, expected; } cases[] = {
        {"780-htm", {}, {"107: 00 04", "00 03 00 00 0D 00 01 04\n", "!18: 00 0D", "07 ED 24 FE 00 13 00 00 08 2C 00 00 07 F0 01",
                         "09 27 02\n29: 00 00 00 00 40 0B 03\n24: 09 33 02", "HRESOLUTION=2400", "*t600R", "!DMASK",
                         "$b256WInputGamma 0", "CSC 1 1 0x83 36 2 4", "OutputGamma 1 1 36", "IndexData 1 1 36"}},
        {"780-htm", {borderless, "Paper Save=0"}, {"09 69 02\n24: 09 6A 00 01", "WIDTH=2032", "!MARGIN", "PAPER=OFF"}},
        {"780-htm", {borderless, "Cassette 1"}, {"08 6E 01 65", "09 69 03", "!09 6A", "BOTTOMMARGIN=230"}},
        {"780-htm", {borderless, "Plain Paper"}, {"WIDTH=4004", "09 6A FF FF", "*t300R"}},
        {"780-htm", {"Print and Store"}, {"F0 00 01 01"}},
        {"780-htm", {"Print and Store", "iPF785", "Print cut line"}, {"F0 00 01 02", "08 A9 03"}},
        {"780-htm", {photographs, fine_lines, "Saturation"}, {"09 27 03", "40 14 10", "CSC 5 1 0x81", "ED 1 5"}},
        {"780-htm", {fine_lines, "Office Document", "Disable overlay print mode"},
                    {"09 27 01", "40 14 08", "ED 1 1", "DMASK=OFF\n\033%0A"}},
        {"780-htm", {"Glossy Photo Paper", fine_lines, "Line Drawing / Text", "Colourimetric"},
                    {"08 A6 01 01 49", "09 27 03", "!40 14", "0x82", "*v6W\2\3\0\n\n\n"s}},
        {"780-htm", {"CAD Tracing Paper", "High"}, {"07 FA 03", "ResConv 1 1 44 4 8"}},
        {"780-htm", {"Media Type=4", "Print Quality=-1", "Paper Source=9", "Printer Model=11", "Cut Method=7"},
                    {"07 ED 24", "07 FA 02", "08 6E 01 C9", "!08 A9"}},
        {"8400se-htm", {}, {"WIDTH=2132", "TOPMARGIN=50", "BOTTOMMARGIN=50"}},
        {"8400se-htm", {"iPF6410SE"}, {"WIDTH=2092"}},
        {"830-htm", {"Economy", "Automatic roll selection"}, {"07 FA 01", "40 14 02", "ED 1 2 36 1 2", "6E 01 C9"}},
        {"830-htm", {"High", "Highest Quality", "Office Document", "iPF840", "Automatic roll selection"},
                    {"40 14 20", "09 27 02", "ED 1 4", "6E 01 CB"}},
        {"830-htm", {"Highest Quality"}, {"!40 14", "ED 1 1"}},
        {"815-htm", {"Print and Store"}, {"F0 00 01 02", "07 ED 24 FE FF FE 00 00 00 00 00 00 00 00 03", "!40 0B",
                     "TOPMARGIN=200", "BOTTOMMARGIN=50", "HRESOLUTION=2400",
                     "$b8Wigam08b\n\033$b12Wcsc_1E_10_k\n\033$b11Wogam_1E_10\n\033$b7Wres2x2\n"
                     "\033$b9Wed00B0c4\n\033$b9Windex2x1\n\033E"}},
        {"830", {"Highest", "CAD Tracing Paper", "Roll 2"}, {"07 FA 03", "40 14 20", "09 27 03", "6E 01 D3", "*t1200R", "!18: 00 0D"}},
        {"830", {"Media Type=60", "No Cut"}, {"08 A6 01 01 0E", "08 A9 01", "40 0B 03", "!40 14"}},
        {"8400se", {"High", "CAD Clear Film", "Manual Feed Tray 2"}, {"18: 00 0D 04", "09 27 03", "6E 01 13", "$r2400X", "!40 0B"}},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver + testing::PrintToString(c.choices));
        const bool contone = std::string_view(c.driver).ends_with("htm");
        // At 600 dpi 4800 pixels are 8 inches, or 2032 in units of 0.1 mm; two side margins of 50
        // make the expected WIDTH=2132, two of 30 make 2092. Borderless paper is smaller than the
        // image instead: plain paper at 300 dpi gives 4064 - 2 * 30 = 4004.
        const GAROFILE file = MEMBER(c.driver, c.choices, contone ? CS_RGB : CS_CMYK).print(4800);
        // The comparison is a bool: 1 for a leading "!", which substr then drops, and 0 otherwise.
        // Packets and stream are searched as one text, so an expected text with a line break in it
        // also fixes which packet follows which.
        for (const std::string& text : c.expected)
            EXPECT_EQ((file.packets + file.stream).find(text.substr(text[0] == '!')) == text.npos, text[0] == '!')
                << text;
    }
}

TEST_F(Garo, rowsHaveTheirPlanesAndDepths)
{
    // Ten bits a sample: 00, FF, 80, 00 and FF become 0, 1023, 514, 0 and 1023, where 514 is 128 *
    // 4 with the top two bits of 80 repeated at the bottom. These take 50 bits; the 30 bits after
    // them are ones and fill the row up to eight pixels.
    const std::string samples = hex("00 FF 80 00 FF"), widened = hex("00 3F F8 08 00 FF FF FF FF FF");
    // The same layout for five zero samples: 50 zero bits, which end two bits into the 3F, and
    // then ones.
    const std::string zeros(5, 0), widened_zeros = hex("00 00 00 00 00 00 3F FF FF FF");
    // clang-format off
    const struct { const char *driver, *medium; SERVER_COLOURSPACE colourspace; std::string format; TEXTS row; } cases[] = {
        {"780-htm", "Glossy Photo Paper", CS_GREY,  "02 01 00 00 00 00 0A 00 00 00", {widened}},
        {"780-htm", "Glossy Photo Paper", CS_RGB,   "02 03 00 0A 0A 0A",             {widened, widened_zeros, widened_zeros}},
        {"780-htm", "Glossy Photo Paper", CS_CMYK,  "03 04 00 00 00 00 08 08 08 08", {"", samples, "", ""}},
        {"815-htm", "Coated Paper",       CS_RGB,   "02 03 00 08 08 08",             {samples, zeros, zeros}},
        {"830",     "Plain Paper",        CS_BLACK, "05 04 00 00 00 00 01 01 01 01", {samples, "", "", ""}},
    };
    // clang-format on
    for (const auto& c : cases) {
        // The sample bytes are five pixels of eight bits, or 40 pixels in CS_BLACK, where a pixel
        // is one bit.
        const GAROFILE file =
            MEMBER(c.driver, {c.medium}, c.colourspace).print(c.colourspace == CS_BLACK ? 40 : 5, samples);
        EXPECT_THAT(file.stream, HasSubstr('W' + hex(c.format) + "\033*t"));
        EXPECT_EQ(file.rows, std::vector<TEXTS>{c.row}) << c.format;
        // Colour tables for the printer go along with the rows of ten bits and with no others
        // here.
        EXPECT_EQ(file.stream.find("CSC") != file.stream.npos, c.row[0] == widened) << c.format;
    }

    // A null pointer in place of a line prints a blank row. Its planes are empty, whereas the
    // zeros in the RGB cases above are sent as samples.
    const MEMBER rgb("830-htm", {}, CS_RGB);
    const GAROFILE blank(printWith(rgb.driver, rgb.pagesetup, {}, 8, 1, [&](OutputDriverObject& object) {
        return ENTRY(rgb.driver, OutputDriverInit)(object) == 0 &&
               ENTRY(rgb.driver, OutputDriverWriteScanline)(object, nullptr) == 0 &&
               ENTRY(rgb.driver, OutputDriverClose)(object) == 0;
    }));
    EXPECT_EQ(blank.rows, std::vector<TEXTS>{TEXTS(3)});
}

TEST_F(Garo, aLongStreamIsCutIntoFullPackets)
{
    const MEMBER member("8400se-htm");
    std::minstd_rand noise;
    std::vector<TEXTS> given;
    const GAROFILE file(printPage(member.driver, member.pagesetup, {}, 20000, 21, [&](LINE& line, unsigned) {
        // Random bytes hardly compress, so the 21 lines of 80000 bytes fill many packets. The
        // generator has its default seed and gives the same page in each run.
        std::ranges::generate(line, [&] { return std::uint8_t(noise() >> 8); });
        TEXTS& row = given.emplace_back();
        // The rows in the file begin with the fourth plane of the line, followed by the first
        // three in their order.
        for (const int plane : {3, 0, 1, 2}) row.emplace_back(&line[plane * 20000], &line[plane * 20000] + 20000);
    }));
    EXPECT_TRUE(file.rows == given);
    // A full packet has 65534 bytes of data and the flag 2, as more follows; the last takes the
    // remainder with the flag 0. A stream of 140000 bytes would give 65534, 65534 and 8932. With
    // no remainder an empty last packet is expected.
    std::vector<std::pair<unsigned, int>> expected(file.stream.size() / 65534, {65534, 2});
    expected.emplace_back(file.stream.size() % 65534, 0);
    EXPECT_EQ(file.data_packets, expected);
}

TEST_F(Garo, fullDiskFailsThePage)
{
    // The small page fails when it is closed, the large one on its way.
    for (const char* name : {"780", "830", "8400se", "780-htm", "830-htm", "8400se-htm", "815-htm"})
        for (const unsigned height : {1u, 4000u}) {
            const MEMBER member(name);
            log.clear();
            printWith(member.driver, member.pagesetup, {}, 16000, height, [&](OutputDriverObject& object) {
                // The output file is swapped for a link before OutputDriverInit runs. Linux
                // refuses any write to /dev/full for lack of space, so the driver meets a full
                // disk as soon as it writes data out.
                std::filesystem::remove(object.file_names.at(0));
                std::filesystem::create_symlink("/dev/full", object.file_names.at(0));
                // The chain stops at the first call that fails, so OutputDriverClose isn't reached
                // if a line couldn't be written. It doesn't matter which call reports the error,
                // as long as one does.
                const bool printed = ENTRY(member.driver, OutputDriverInit)(object) == 0 &&
                                     writeLines(member.driver, object,
                                                [](LINE& line, unsigned y) {
                                                    // Just the first line gets a pattern, the bytes 0 to
                                                    // 255 over and over.
                                                    for (std::size_t x = 0; y == 0 && x < line.size(); ++x) line[x] = x;
                                                }) &&
                                     ENTRY(member.driver, OutputDriverClose)(object) == 0;
                EXPECT_FALSE(printed) << name;
                return false;
            });
            EXPECT_THAT(log, HasSubstr("Disk full?")) << name;
        }
}

TEST_F(Garo, storedOptionsAreThoseThatThePrinterOffers)
{
    // clang-format off
    const struct { const char* driver; TEXTS edited, stored; } cases[] = {
        {"830",     {"Highest", "Canon Proofing Paper"},              {"High", "Canon Proofing Paper"}},
        {"830",     {"Highest", "Canon Coated Paper"},                {"Highest", "Canon Coated Paper"}},
        {"830",     {"Economy", "CAD Tracing Paper"},                 {"Economy", "CAD Tracing Paper"}},
        {"830",     {"Economy", "Media Type=57"},                     {"Draft"}},
        {"780-htm", {photographs, fine_lines, "Draft"},               {photographs, fine_lines, "High"}},
        {"780-htm", {fine_lines, "Glossy Photo Paper"},               {"Glossy Photo Paper"}},
        {"830-htm", {"Highest Quality", "Office Document", "Draft"},  {"Highest Quality", "High"}},
    };
    // clang-format on
    for (const auto& c : cases) {
        const MEMBER member(c.driver);
        // Both copies start from the options for no particular media setup. What a case doesn't
        // name must therefore come back unchanged, besides the named options having the values in
        // `stored`.
        USERGUI edited = ENTRY(member.driver, OutputDriverGetCustomData)(0).value(), expected = edited;
        select(edited, c.edited);
        select(expected, c.stored);
        // Each case stores into a media setup of its own, so nothing carries over from the one
        // before. Reading it back shows what the driver put in place of an unsuitable choice:
        // "Highest" on Canon Proofing Paper returns as "High".
        const int media = KXPutNewDBFile<TYPE_MEDIASETUP>("media", {}).value().id;
        EXPECT_EQ(ENTRY(member.driver, OutputDriverPutCustomData)(media, edited), 0);
        EXPECT_TRUE(ENTRY(member.driver, OutputDriverGetCustomData)(media) == expected) << c.edited[1];
    }
}

TEST_F(Garo, theMediaListFollowsTheLibrary)
{
    KITDATA data;
    const DRIVER driver("drv-canon-ipf780-htm.so");
    const auto get = ENTRY(driver, OutputDriverGetCustomData);
    data.set("ipfm", withMedium(R"("name_length": 2)"));
    USERGUI options = get(0).value();
    // An assertion, because the lines after it reach for gadget 3 by its index.
    ASSERT_EQ(options.gadgets.size(), 14u);
    EXPECT_EQ(options.gadgets[3].choices, (TEXTS{"A", "B", "C"}));

    const int media = KXPutNewDBFile<TYPE_MEDIASETUP>("media", MEDIASETUP{.colourspace = CS_CMYK}).value().id;
    EXPECT_EQ(ENTRY(driver, OutputDriverPutCustomData)(media, options), 0);
    // B, the medium with a colour mode of its own, isn't offered for a CMYK media setup.
    EXPECT_EQ(get(media).value().gadgets[3].choices, (TEXTS{"A", "C"}));
    // The medium is kept and not its position: C was number 2 among three and is number 1 among
    // two.
    EXPECT_EQ(get(media).value().gadgets[3].value, 1);

    for (const auto& [json, message] : {std::pair{withMedium(R"("name_length": 0)"), "Cannot fetch media name"},
                                        {withMedium(R"("name_length": 1025)"), "Cannot fetch media name"},
                                        {refusing("MediaCount"), "Cannot fetch media count"},
                                        {refusing("MediaID", 2), "Cannot fetch media information"}}) {
        data.set("ipfm", json);
        log.clear();
        // A library that fails while the media are listed gives no options at all rather than a
        // shortened list.
        EXPECT_FALSE(get(0)) << message;
        EXPECT_THAT(log, HasSubstr(message));
        // The library is shut down after a failure too; otherwise the last call would be the one
        // that was refused.
        EXPECT_EQ(data.callNames("ipfm").back(), "IPFML_Terminate");
    }

    data.set("ipfm");
    const DRIVER other("drv-canon-ipf830-htm.so");
    // Takes a pointer because std::async copies its arguments for the new thread.
    const auto listsAll = [](const DRIVER* one) {
        for (int round = 0; round < 20; ++round) EXPECT_TRUE(ENTRY(*one, OutputDriverGetCustomData)(0));
    };
    // Two drivers list their media at the same time, one on another thread. The future waits in
    // its destructor for that thread, and as it is declared after both drivers, they are still
    // there until the thread is done.
    const auto meanwhile = std::async(std::launch::async, listsAll, &other);
    listsAll(&driver);
}

TEST_F(Garo, cutsTheNameOfAJobBetweenTwoCharacters)
{
    // The character has three bytes in UTF-8, so eleven of them make 33. A cut at 32 would split
    // the last one, hence the 30 bytes of ten whole characters.
    std::string name;
    while (name.size() < 33) name += "海";
    EXPECT_EQ(MEMBER("780").print(8, "", {.name = name}).job_name, name.substr(0, 30));
}

TEST_F(Garo, whatTheLibraryRefusesFailsThePage)
{
    const std::string paper = "Coated Paper";  // that of the options
    // With these fields a medium passes the checks of priority, quality and resolution, so the
    // cases that add "parameters" get as far as the check of those. It ends in a comma because
    // another field has to follow.
    const std::string usable = R"("optimize": 4, "quality": 2, "resolution": {"2": 1}, )";
    const std::pair<std::string, const char*> cases[] = {
        {R"({"models": []})", "Could not create Canon media library"},
        {refusing("Create", 2), "Could not create Canon media library"},
        {refusing("Init"), "Could not initialise Canon media library"},
        {refusing("MediaID"), "Cannot fetch media information"},
        {withMedium(R"("optimize": 1)", paper), "Image print priority is not avialable for selected media."},
        {refusing("OptimizeModeOption"), "Cannot get media options for required print mode, err = -2"},
        {refusing("SupportedPrintQuality"), "Cannot fetch supported print quality, err = -2"},
        {withMedium(R"("optimize": 2, "quality": 5)", paper), "Configured print quality is not supported"},
        {refusing("SupportedResolution"), "Cannot fetch supported resolution, err = -2"},
        {withMedium(R"("optimize": 4, "quality": 2)", paper), "Unsupported media and print quality combination"},
        {refusing("ResolutionOption"), "Cannot fetch resolution information, err = -2"},
        {refusing("SupportedResoParam"), "Cannot fetch resolution information, err = -2"},
        {withMedium(usable + R"("parameters": [3, 0, 0])", paper), "Unsupported resolution 3 encountered"},
        {withMedium(usable + R"("parameters": [0, 0, 3])", paper), "Unsupported printer resolution 3 encountered"},
        {R"({"table_bytes": 0})", "Cannot extract RGB LUTS from media library"},
        {refusing("TableCSC", 2), "Cannot extract RGB LUTS from media library"},
        {refusing("TableIndexData", 2), "Cannot extract LUTS from media library"},
    };
    // Made before a case changes the library's data, so that the options are complete and what
    // fails is the printing of the page.
    const MEMBER member("780-htm", {}, CS_RGB);
    KITDATA data;
    for (const auto& [json, message] : cases) {
        data.set("ipfm", json);
        // Cleared for each case, or a message left by an earlier one could satisfy the check.
        log.clear();
        EXPECT_TRUE(member.refusesThePage()) << message;
        // Two messages are wanted: the particular cause, and the general one about the print mode
        // that all these failures share.
        EXPECT_THAT(log, AllOf(HasSubstr(message), HasSubstr("Cannot fetch printmode information")));
    }
}

TEST_F(Garo, theIpf815ReadsTheTablesOfItsPriority)
{
    namespace fs = std::filesystem;
    const fs::path tables = "lib/canon/iPF815";
    // The tables of the build are moved aside, so the driver finds none but the five written
    // below.
    fs::rename("lib/canon", "canon of the build");
    for (const std::string name :
         {"OGAMM/60_ogam_1E_11", "OGAMM/60_ogam_21_0", "RESCO/60_res1x1", "ERDIF/60_ed0080c4", "INDEX/60_index2x2-1"}) {
        fs::create_directories((tables / name).parent_path());
        // Each table begins with its own name and is filled up with zeros to 10000 bytes. A print
        // file thus shows which table was read, right behind the command with its length. The
        // stream is a temporary and is closed at the end of the statement, before a driver reads
        // the file.
        std::ofstream(tables / (name + ".tbl")) << name << std::string(10000 - name.size(), '\0');
    }
    const GAROFILE office = MEMBER("815-htm", {"Office Document"}).print(8);
    EXPECT_THAT(office.packets + office.stream,
                AllOf(HasSubstr("09 27 01"), HasSubstr("%0A\033$b10000WOGAMM/60_ogam_1E_11")));
    // This medium has no tables for lines.
    const GAROFILE film = MEMBER("815-htm", {"Line Drawing / Text", "Backlit Film", "Draft"}).print(8);
    EXPECT_THAT(film.packets + film.stream, AllOf(HasSubstr("09 27 02"), HasSubstr("60_ogam_21_0")));

    // The default options ask for 60_ogam_1E_10, which isn't among the five tables.
    EXPECT_TRUE(MEMBER("815-htm").refusesThePage());
    EXPECT_THAT(log, HasSubstr("file lib/canon/iPF815/OGAMM/60_ogam_1E_10.tbl does not exist"));
    // The directory made here has to go first, as a directory can't be renamed onto one that has
    // contents.
    fs::remove_all("lib/canon");
    fs::rename("canon of the build", "lib/canon");
}

TEST_F(Garo, paperProfilesLimitTheInkAndMustFit)
{
    MEMBER fine("830", {"Canon Coated Paper"}), contone("830-htm");
    PAPERPROFILE profile = paperProfileOf(fine.driver, fine.pagesetup).value();
    EXPECT_THAT(profile.ink_limits, testing::ElementsAre(100, 200, 230, 245));
    EXPECT_EQ(profile.bands.at(3).maximum_coverage, 60);

    // One band fewer than the driver itself gave, so the profile no longer fits even the driver it
    // came from.
    profile.bands.pop_back();
    fine.pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", profile).value().key;
    contone.pagesetup.paper_profile_key = fine.pagesetup.paper_profile_key;
    // The same stored profile fails for two reasons: the 830 misses a band, and the 830-htm finds
    // that it belongs to another driver.
    EXPECT_TRUE(fine.refusesThePage() && contone.refusesThePage());
    EXPECT_THAT(log, AllOf(HasSubstr("must have 4 bands"), HasSubstr("is for a different printer driver")));
    EXPECT_TRUE(MEMBER("815-htm", {}, CS_GREY).refusesThePage());
    EXPECT_THAT(log, HasSubstr("Unsupported colourspace"));
}
