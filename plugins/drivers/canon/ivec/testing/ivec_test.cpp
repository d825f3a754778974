// The IVEC drivers as their host calls them.

#include "libs/libkx_canon/ivec/medialib.h"
#include "libs/libkx_canon/testing/media_fixture.h"
#include "plugins/drivers/canon/ivec/testing/print_file_reader.h"
#include "plugins/drivers/common/testing/driver_fixture.h"

#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"

#include <QString>
#include <gmock/gmock.h>
#include <random>

using namespace std::string_literals;
using testing::HasSubstr;

namespace {

using CHOICES = std::vector<std::pair<std::string, std::string>>;  // label and choice, or number
using BYTES = std::vector<std::uint8_t>;

const CHOICES high = {{"Print Quality", "high"}};
const CHOICES highest = {{"Print Quality", "highest"}};
const std::pair<std::string, std::string> with_optimizer = {"Use Chroma Optimizer", "1"};

// Sets one option the way a user would. The value is looked up among the choices first and is
// otherwise read as a number, so "7" can set an index for which there is no choice. A misspelt
// choice makes std::stoi throw.
void choose(USERGUI& options, const std::string& label, const std::string& value)
{
    // A UG_MULTINONEX gadget can also be found by its first choice, which serves as its title.
    const auto gadget = std::ranges::find_if(options.gadgets, [&](const USERGUIGADGET& one) {
        return one.label == label || (one.kind == UG_MULTINONEX && one.choices.at(0) == label);
    });
    // A failed ASSERT leaves only this function; the caller goes on with the option unchanged.
    ASSERT_NE(gadget, options.gadgets.end()) << label;
    const auto choice = std::ranges::find(gadget->choices, value);
    if (gadget->kind == UG_FLOAT) gadget->float_value = std::stod(value);
    else gadget->value = choice == gadget->choices.end() ? std::stoi(value) : int(choice - gadget->choices.begin());
}

// A driver with a page set-up.
struct SETUP {
    SETUP(const std::string& name, SERVER_COLOURSPACE colourspace, const CHOICES& choices = {})
        : driver("drv-canon-" + name + ".so")
    {
        const auto change = [&](USERGUI& options) {
            for (const auto& [label, value] : choices) {
                choose(options, label, value);
                // The driver updates the options after each choice, because one choice can bring
                // up the options that the next one names: "Tone" is there only once "Colour Mode"
                // is monochrome. The order of the choices therefore matters.
                EXPECT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, colourspace), 0);
            }
        };
        pagesetup = pagesetupWith(driver, change, colourspace);
    }

    std::optional<PAPERPROFILE> profile() const { return ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup); }

    // The page set-up then names its own profile after that change.
    void storeProfile(const std::function<void(PAPERPROFILE&)>& change)
    {
        // The change starts from the profile that the driver itself gives, so a test spoils just
        // the part it is about. Without a profile, value() throws and the test fails.
        PAPERPROFILE stored = profile().value();
        change(stored);
        pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", stored).value().key;
    }

    // The result has one line, of these bytes and then zeros.
    std::string print(unsigned width, const BYTES& line, unsigned bits = 8) const
    {
        // The flag for 16 bits goes into a copy, so a later print from the same set-up is not
        // affected. The line is copied without a check of its length and must fit into the buffer
        // for this width, depth and number of bands.
        PAGESETUP of_page = pagesetup;
        if (bits == 16) of_page.options3 |= OPTION3_16BIT;
        return printPage(driver, of_page, {}, width, 1,
                         [&](BYTES& to, unsigned) { std::ranges::copy(line, to.begin()); });
    }

    const DRIVER driver;
    PAGESETUP pagesetup;
};

// Collects what the drivers log during a test, so that a refusal can be recognised by its message.
class Ivec : public DriverTest {
protected:
    void SetUp() override
    {
        listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) { log_ += message.text + '\n'; });
    }
    // The listener holds a pointer to this object, so it has to go before the object does.
    void TearDown() override { LogErrorRemoveClient(listener_); }
    // Taking the log also empties it, so each case of a table sees only its own messages.
    std::string takeLog() { return std::exchange(log_, {}); }

private:
    std::string log_;
    int listener_ = 0;
};

// Each label is followed by a comma and a space, the last one too. UG_DATA gadgets are left out,
// and a gadget without a label goes by its first choice, as in choose.
std::string labelsOf(const USERGUI& options)
{
    std::string text;
    for (const USERGUIGADGET& gadget : options.gadgets)
        if (gadget.kind != UG_DATA) text += (gadget.label.empty() ? gadget.choices.at(0) : gadget.label) + ", ";
    return text;
}

// The bytes come in the order of the machine: where the low byte is first, 32768 becomes 0x00,
// 0x80.
BYTES wordsOf(std::vector<std::uint16_t> samples)
{
    const auto* const first = reinterpret_cast<const std::uint8_t*>(samples.data());
    return {first, first + 2 * samples.size()};
}

}  // namespace

// Compares a whole print file byte for byte, from the first job document to the last, so a change
// in the order or wording of any part shows up here.
TEST_F(Ivec, smallPageHasKnownBytes)
{
    // The argument more takes further namespace declarations, which only StartJob needs for its
    // additional element.
    const auto document = [](const std::string& operation, const std::string& parameters, const char* more = "") {
        return "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n"
               "<cmd xmlns:ivec=\"http://www.canon.com/ns/cmd/2008/07/common/\""s +
               more + "><ivec:contents><ivec:operation>" + operation +
               "</ivec:operation><ivec:param_set servicetype=\"print\"><ivec:jobID>00000002</ivec:jobID>" + parameters +
               "</ivec:param_set></ivec:contents></cmd>";
    };
    const auto elements = [](const CHOICES& all) {
        std::string text;
        for (const auto& [name, value] : all) text += "<ivec:" + name + '>' + value + "</ivec:" + name + '>';
        return text;
    };
    // The suffix s keeps the zero bytes, where a plain literal would end at the first one. Of the
    // input bytes 0x80, 0, 1 and 0x0F, the black one goes out before the colours, and the zero of
    // magenta leaves an empty plane.
    const std::string raster = "\x1B%-12345X\x1B%0A\033E\x1B$v12W\4\5\x09\1\x0A\1\6\1\7\1\x08\1\x1B*t300R"
                               "\x1B*p0X\x1B*p0Y\x1B*r1A\x1B*b2M"
                               "\x1B*b0V\x1B*b2V\0\x0F\x1B*b2V\0\x80\x1B*b0V\x1B*b2W\0\1"
                               "\x1B*rC\x1B$E\x1B%-12345X"s;
    // Lengths are in hundredths of a millimetre. The page is just 8 pixels wide, yet the paper is
    // 20320 wide, which is 8 inches, and margins of 300 on both sides leave 20320 - 2 * 300 =
    // 19720 for the print area.
    const std::string expected =
        document("StartJob",
                 elements({{"bidi", "0"},
                           {"jobname", "<![CDATA[]]>"},
                           {"username", "<![CDATA[Kelvaro Orvane]]>"},
                           {"computername", "<![CDATA[Mac OS X]]>"},
                           {"job_description", "<![CDATA[Kelvaro Orvane version 9.1]]>"}}) +
                     "<vcn:jkey1>7D31C5B0</vcn:jkey1>",
                 " xmlns:vcn=\"http://www.canon.com/ns/cmd/2008/07/canon/\"") +
        document("SetJobConfiguration", elements({{"mismatch_mode", "auto"}})) +
        document("SetConfiguration", elements({{"inputbin", "roll_auto"},
                                               {"papertype", "custom-media-type-canon-custom"},
                                               {"custom_papertype", canon::fixture::plain_paper.id()},
                                               {"printquality", "1"},
                                               {"print_purpose", "photo"},
                                               {"printcolormode_intent", "none"},
                                               {"papersize", "UserDefinitionSize"},
                                               {"papersize_custom_width", "20320"},
                                               {"papersize_custom_height", "20320"},
                                               {"printarea_left", "300"},
                                               {"printarea_top", "300"},
                                               {"printarea_width", "19720"},
                                               {"printarea_height", "19720"},
                                               {"borderlessprint", "OFF"},
                                               {"printhead_way", "auto"},
                                               {"dryingtime_between_pages", "auto"},
                                               {"dryingtime_between_scans", "auto"},
                                               {"paper_save", "ON"}})) +
        document("SendData",
                 elements({{"format", "SGRaster"}, {"datasize", std::to_string(raster.size())}, {"continue", "OFF"}})) +
        raster + document("EndJob", elements({{"impression_num", "1"}}));
    EXPECT_EQ(SETUP("tx4000", CS_CMYK).print(8, {0x80, 0, 1, 0x0F}), expected);
}

TEST_F(Ivec, optionsAndPageSizeReachTheConfiguration)
{
    // The blank before each name keeps it from matching the tail of a longer one.
    const auto area = [](int left, int top, int width, int height) {
        return " printarea_left=" + std::to_string(left) + " printarea_top=" + std::to_string(top) +
               " printarea_width=" + std::to_string(width) + " printarea_height=" + std::to_string(height) + ' ';
    };
    const auto paper = [](int width, int height) {
        return " papersize=UserDefinitionSize papersize_custom_width=" + std::to_string(width) +
               " papersize_custom_height=" + std::to_string(height);
    };
    const CHOICES::value_type borderless = {"Borderless printing", "On"},
                              by_hand = {"Paper Source", "Manual Feed Tray"};
    // At 600 dpi, 7016 pixels are 7016 * 2540 / 600 = 29701 units. Margins of 300 on both sides
    // make the paper 30301 wide; borderless printing lets the area hang over by 300 instead, so
    // the paper shrinks to 29101. The manual feed tray turns borderless off and has a bottom
    // margin of 2000: 41999 + 300 + 2000 = 44299. Pages below 20320 units are put on paper of that
    // size.
    const struct {
        const char* driver;
        CHOICES choices;
        unsigned width, height;  // at 600 dpi
        std::string expected;
    } cases[] = {
        {"pro4000", {}, 7016, 9921, paper(30301, 42599) + area(300, 300, 29701, 41999)},
        {"pro4000",
         {borderless},
         7016,
         9921,
         paper(29101, 41399) + area(-300, -300, 29701, 41999) + "borderlessprint=ON"},
        {"pro4000", {borderless}, 1200, 1200, paper(20320, 20320) + area(-300, -300, 20920, 20920)},
        {"pro4000",
         {borderless, by_hand},
         7016,
         9921,
         paper(30301, 44299) + area(300, 300, 29701, 41999) + "borderlessprint=OFF"},
        {"tm5300", {borderless, by_hand}, 1200, 1200, area(300, 300, 19720, 18020) + "borderlessprint=OFF"},
        {"tm5300", {}, 8, 8, " inputbin=inputbin_p2 papertype"},
        {"gp300", {{"Paper Source", "Roll 2"}}, 8, 8, " inputbin=inputbin_p3 "},
        {"gp300", {{"Paper Source", "7"}}, 8, 8, " inputbin=roll_auto "},
        {"tz30000", {{"Output Tray", "Front"}}, 8, 8, " inputbin=roll_auto outputbin=outputbin_p2 "},
        {"tz30000-htm",
         {{"Bidirectional printing", "Off"}, {"Cut Method", "Print cut line"}, {"Paper Save", "Off"}},
         8,
         8,
         " printhead_way=oneway dryingtime_between_pages=auto dryingtime_between_scans=auto cutting_type=cutline paper_save=OFF print_keep_black=OFF "},
        {"pro4600-htm", {}, 8, 8, " paper_save=ON clearcoat=auto print_keep_black=OFF "},
        {"gp300-htm", {}, 8, 8, " paper_save=ON print_keep_black=OFF "},
        {"pro4000-htm",
         {{"Colour Mode", "Monochrome (Photo)"}, {"Tone", "Cool"}, {"Contrast", "12"}},
         8,
         8,
         " printcolormode=monochrome printcolormode_intent=mono color_adjustment=brightness:0,contrast:12,tone_x:-30,tone_y:0, papersize"},
        {"pro1000-htm",
         {{"Sheet size", "A4"}},
         4800,
         6600,
         " printquality=4 printcolormode_intent=none papersize=iso_a4_210x297mm" + area(340, 300, 20320, 27940) +
             "borderlessprint=OFF printhead_way=auto dryingtime_between_pages=auto papergap=auto clearcoat=auto print_keep_black=OFF paper_vacuum=auto "},
        {"pro1000-htm", {{"Sheet size", "Letter"}}, 4940, 8, area(340, 300, 20910, 19520)},
        {"pro1000-htm",
         {{"Sheet size", "Letter"}},
         4941,
         8,
         "Job j (21597 units) is too wide for selected sheet (21590 units)"},
        {"pro1000-htm",
         {{"Sheet size", "A4"}},
         8,
         7000,
         "Job j (30433 units) is too tall for selected sheet (29700 units)"},
        {"pro1000-htm", {{"Sheet size", "A5"}}, 3000, 8, "papersize=iso_a5_148x210mm" + area(340, 300, 14120, 19520)},
        {"pro1000-htm", {{"Sheet size", "A4"}, borderless}, 7016, 8, area(-180, -130, 29701, 20784)},
        {"pro1000-htm",
         {{"Sheet size", "User defined"},
          {"Units for user defined page sizes", "inches"},
          {"Sheet width for user defined page sizes", "8.5"}},
         8,
         6600,
         paper(21590, 28740) + area(340, 300, 19640, 27940)},
    };
    // On the PRO-1000 the side margins are 340 each, so a Letter sheet of 21590 leaves 20910. A
    // job of 4940 pixels is 20913 units and still passes, cut to 20910, while 4941 pixels are
    // 20917 units, and 20917 + 680 = 21597 is refused. Heights work alike with margins of 300 and
    // 500: 7000 pixels need 29633 + 800 = 30433.
    for (const auto& c : cases) {
        CHOICES choices = c.choices;
        choices.push_back(high[0]);
        // The case with the monochrome mode needs an RGB page, since the driver takes that mode
        // back for CMYK.
        const SETUP setup(c.driver, std::string_view(c.driver).ends_with("htm") ? CS_RGB : CS_CMYK, choices);
        const std::string file =
            printWith(setup.driver, setup.pagesetup, {.name = "j"}, c.width, c.height, [&](auto& object) {
                // No line is written, because the configuration goes out without any; a refusal
                // shows as a failing OutputDriverInit or OutputDriverClose.
                return ENTRY(setup.driver, OutputDriverInit)(object) == 0 &&
                       ENTRY(setup.driver, OutputDriverClose)(object) == 0;
            });
        // An empty file means that the driver refused the job, and then the expected text has to
        // be in the log.
        EXPECT_THAT(file.empty() ? takeLog() : IVECFILE(file).configuration(), HasSubstr(c.expected)) << c.driver;
    }
}

TEST_F(Ivec, onlyRgbPagesAreMonochrome)
{
    SETUP setup("pro4000-htm", CS_RGB, {{"Colour Mode", "Monochrome (Photo)"}});
    // The options were stored for an RGB page and still say monochrome. Only the page changes, so
    // the driver has to look at its colour space when it writes the job.
    setup.pagesetup.colourspace = CS_CMYK;
    EXPECT_THAT(IVECFILE(setup.print(8, {})).configuration(), HasSubstr(" printcolormode_intent=none papersize"));
}

TEST_F(Ivec, jobNameStaysAName)
{
    const SETUP setup("tx4000", CS_CMYK);
    const std::string letters(254, 'x');
    // The control character is dropped, while "]]>" has to survive although it would end a CDATA
    // section. Names are cut to 255 UTF-16 units: 254 letters and "ä" just fit and "ö" falls away.
    // The last character needs two units, which would make 256, so it is dropped whole instead of
    // being halved.
    const CHOICES names = {{"a]]><b\1", "a]]><b"}, {letters + "äö", letters + "ä"}, {letters + "\U0001F5A8", letters}};
    for (const auto& [name, sent] : names) {
        const IVECFILE file(printPage(setup.driver, setup.pagesetup, {.name = name}, 8, 1));
        EXPECT_EQ(file.parameters(0).child("ivec:jobname").text, sent);
    }
    // These single bytes are not valid UTF-8, so the driver has to convert them. The name has 304
    // characters and must come out at 255, counted after the conversion.
    const IVECFILE latin(
        printPage(setup.driver, setup.pagesetup, {.name = "Gr\xFCn" + std::string(300, '\xB0')}, 8, 1));
    EXPECT_EQ(latin.documents.at(0).find('\xFC'), std::string::npos) << "the document says that it is UTF-8";
    EXPECT_EQ(QString::fromStdString(latin.parameters(0).child("ivec:jobname").text).size(), 255);
}

TEST_F(Ivec, eachBandReachesItsInk)
{
    const CHOICES::value_type glossy = {"Paper type", "Glossy Photo"};
    // In "10:7" the plane with code 10 got band 7, and a code alone is a plane that stayed empty.
    // On glossy paper the black band of the PRO-4000, number 7, goes to the plane with code 9,
    // otherwise to the one with code 10.
    const struct {
        const char* driver;
        SERVER_COLOURSPACE colourspace;
        CHOICES choices;
        const char* inks;  // the code of each printer plane, and the plane of the line that it got
    } cases[] = {
        {"pro4000", CS_CMYK, {glossy}, "9:7 10 6:1 7:3 8:4 11:0 12:2 13:6 14:5 2 4 16 "},
        {"pro4000", CS_CMYK, {with_optimizer}, "9 10:7 6:1 7:3 8:4 11:0 12:2 13:6 14:5 2 4 16:8 "},
        {"pro4600", CS_CMYKNCOLOUR, {with_optimizer}, "9 10:7 6:1 7:3 8:4 11:0 12:2 13:6 14:5 2:8 4:9 16:10 "},
        {"pro4000", CS_BLACK, {with_optimizer}, "9 10:2 6 7 8 11 12 13:1 14:0 2 4 16:3 "},
        {"pro4000s", CS_CMYK, {}, "9 10:6 6:1 7:3 8:4 11:0 12:2 13:5 "},
        {"gp4000", CS_CMYKNCOLOUR, {}, "9 10:4 6:0 7:1 8:2 17:9 13:3 2:5 3:6 19:8 18:7 "},
        {"gp4600s", CS_NCOLOUR, {}, "9 10:4 6:0 7:1 8:2 13:3 18:5 "},
        {"gp300", CS_CMYKNCOLOUR, {glossy}, "9:3 10 6:0 7:1 8:2 17:4 "},
        {"tm5350", CS_BLACK, {}, "9 10:0 6 7 8 "},
    };
    for (const auto& c : cases) {
        const SETUP setup(c.driver, c.colourspace, c.choices);
        // Band n is filled with n + 1, because a line of zeros would leave its plane empty and
        // look like a band that never arrived. The one is taken off again when the text is put
        // together.
        BYTES line;
        while (line.size() < setup.profile().value().bands.size()) line.push_back(std::uint8_t(line.size() + 1));
        const IVECFILE file(setup.print(8, line));
        const std::vector<std::string> row = file.rows.at(0);
        std::string inks;
        for (std::size_t plane = 0; plane < row.size(); ++plane)
            inks += std::to_string(file.planes.at(plane).code) +
                    (row[plane].empty() ? "" : ':' + std::to_string(row[plane][0] - 1)) + ' ';
        EXPECT_EQ(inks, c.inks) << c.driver;
    }
}

TEST_F(Ivec, pixelsHaveTheDepthOfThePrintQuality)
{
    const std::string cmyk = "\3\4\5\x08\6\x08\7\x08\x08\x08", rgb8 = "\2\3\2\x08\3\x08\4\x08";
    const std::string rgb10 = "\2\3\2\x0A\3\x0A\4\x0A", rgb12 = "\2\3\2\x0C\3\x0C\4\x0C";
    // In the first case the host gives each band as two bit planes with the low bits first: 0x50
    // and 0x30 together hold the pixels 0, 1, 2, 3, 0, 0, 0, 0, which leave side by side as 0x1B
    // and 0. Going from 8 to 10 bits repeats the top bits at the bottom, so 128 becomes 128 * 4 +
    // 2 = 514 and 255 becomes 1023. The 8-bit lines are filled up with ones, which is white in
    // RGB.
    const struct {
        const char *what, *driver;
        SERVER_COLOURSPACE colourspace;
        CHOICES choices;
        unsigned width, bits;
        BYTES line;
        std::string table;
        std::vector<std::string> planes;  // the first of the row
    } cases[] = {
        {"two bit planes",
         "tx4000",
         CS_CMYK,
         high,
         16,
         2,
         {0x50, 0xC0, 0x30, 0x80, 0, 0, 0, 1},
         "\4\5\x09\2\x0A\2\6\2\7\2\x08\2",
         {"", "", "\x1B\0\xD0\0"s, "\0\0\0\2"s, ""}},
        {"black RGB is data", "pro4000-htm", CS_RGB, {}, 2, 8, {1, 2}, rgb8, {"\1\2", "\0\0"s, "\0\0"s}},
        {"10 bits", "pro4000-htm", CS_RGB, high, 4, 8, {0, 128, 255, 64}, rgb10, {"\0\x20\x2F\xFD\1"s}},
        {"10 bits, padded", "pro1000-htm", CS_RGB, high, 1, 8, {0}, rgb10, {"\0\x3F\xFF\xFF\xFF"s}},
        {"12 bits, padded", "gp4000-htm", CS_RGB, highest, 3, 8, {0, 255, 128}, rgb12, {"\0\x0F\xFF\x80\x8F\xFF"s}},
        {"16 to 10", "pro4000-htm", CS_RGB, high, 3, 16, wordsOf({32767, 32768, 65535}), rgb10, {"\x7F\xE0\x0F\xFC\4"}},
        {"16 to 12",
         "pro4000-htm",
         CS_RGB,
         highest,
         1,
         16,
         wordsOf({32768, 65535}),
         rgb12,
         {"\x80\0\x10"s, "\xFF\xF0\x10"}},
        {"always 8", "tx4000-htm", CS_RGB, highest, 2, 8, {1, 2}, rgb8, {"\1\2"}},
        {"black first", "pro4000-htm", CS_CMYK, highest, 1, 8, {1, 0, 3, 4}, cmyk, {"\4", "\1", "", "\3"}},
        {"16 to 8", "pro4000-htm", CS_CMYK, {}, 1, 16, wordsOf({257, 9, 65535, 0}), cmyk, {"", "\1", "", "\xFF"}},
    };
    for (const auto& c : cases) {
        const IVECFILE file(SETUP(c.driver, c.colourspace, c.choices).print(c.width, c.line, c.bits));
        // The start of the next command is part of the expected text, so a table with additional
        // entries does not match.
        EXPECT_THAT(file.raster, HasSubstr('W' + c.table + "\033*t")) << c.what;
        std::vector<std::string> row = file.rows.at(0);
        // The cases name only the planes they are about, so the rest of the row is cut off before
        // comparing.
        row.resize(c.planes.size());
        EXPECT_EQ(row, c.planes) << c.what;
    }
}

TEST_F(Ivec, longPageLeavesInChunksOfWholeRows)
{
    // An odd width makes rows that do not end on a multiple of 2, 4 or 8 pixels.
    constexpr unsigned width = 3001, height = 333;
    SETUP setup("tx4000-htm", CS_RGB);
    // Only the horizontal resolution changes, so the file must give the two directions separately,
    // as 1200 and 300 dpi.
    setup.pagesetup.x_resolution = 1200;
    std::vector<std::vector<std::string>> given;
    std::minstd_rand noise;
    const IVECFILE file(printPage(setup.driver, setup.pagesetup, {}, width, height, [&](BYTES& line, unsigned) {
        // Noise hardly compresses, so the page of 333 * 9003 bytes, about 3 million, stays large
        // enough for many chunks.
        for (std::uint8_t& sample : line) sample = std::uint8_t(noise() >> 8);
        const std::string all(line.begin(), line.end());
        // A line holds its three planes one after the other, each with one byte for a pixel.
        given.push_back({all.substr(0, width), all.substr(width, width), all.substr(2 * width)});
    }));
    // EXPECT_TRUE does not print its operands, which here would be two whole pages.
    EXPECT_TRUE(file.rows == given);
    EXPECT_EQ(std::pair(file.x_dpi, file.y_dpi), std::pair(1200u, 300u));

    ASSERT_GT(file.chunks.size(), 20u);
    // A chunk may pass the limit only by the row that fills it, as rows are not split: 3 * 3001
    // bytes, with 200 more for commands and packing.
    for (const std::size_t chunk : file.chunks) EXPECT_LT(chunk, IVECFILE::shortest_chunk + 3 * width + 200);
}

// Runs over all installed drivers of the IVEC family, so a new one is covered without a change
// here.
TEST_F(Ivec, fullDiskFailsThePage)
{
    for (const OUTPUTDRIVERINFO& info : kxdrivers.infos) {
        if (info.family != "IVEC") continue;
        const DRIVER driver(info.file_name);
        // The last choice of "Sheet size" is the user defined one, which the tall page needs.
        // Drivers without that option keep their set-up as it is.
        const auto userDefinedSheet = [](USERGUI& options) {
            for (USERGUIGADGET& option : options.gadgets)
                if (option.label == "Sheet size") option.value = int(option.choices.size()) - 1;
        };
        // The small page fails when it is closed, the large one on its way.
        for (const unsigned height : {1u, 4000u}) {
            std::minstd_rand noise;
            printWith(driver, pagesetupWith(driver, userDefinedSheet), {}, 4000, height,
                      [&](OutputDriverObject& object) {
                          // The output file has to be replaced before OutputDriverInit opens it.
                          // On Linux, writing to /dev/full fails as on a disk without space, while
                          // opening it succeeds.
                          std::filesystem::remove(object.file_names.at(0));
                          std::filesystem::create_symlink("/dev/full", object.file_names.at(0));
                          EXPECT_EQ(ENTRY(driver, OutputDriverInit)(object), 0);
                          const bool lines_taken = writeLines(driver, object, [&](BYTES& line, unsigned y) {
                              if (y == 0) std::ranges::generate(line, [&] { return std::uint8_t(noise() >> 8); });
                          });
                          // The single line is still accepted, so its failure can only be reported
                          // by OutputDriverClose; with 4000 lines, one of the writes has to fail
                          // already.
                          EXPECT_EQ(lines_taken, height == 1) << info.file_name;
                          EXPECT_TRUE(!lines_taken || ENTRY(driver, OutputDriverClose)(object) == -1) << info.file_name;
                          return false;
                      });
            EXPECT_THAT(takeLog(), HasSubstr("Disk full?"));
        }
    }
}

TEST_F(Ivec, refusesAProfileThatDoesNotFit)
{
    // Each change spoils one thing in a profile that the driver has just given, and the message is
    // the part of the log that tells this refusal from the others.
    const struct {
        const char* driver;
        void (*change)(PAPERPROFILE&);
        const char* message;
    } cases[] = {
        {"pro4600", [](PAPERPROFILE& p) { p.driver_file_name = "drv-canon-pro4000.so"; },
         "is for a different printer driver. Please change it in the pagesetup control panel"},
        {"pro4000", [](PAPERPROFILE& p) { choose(*p.driver_options, "Use Chroma Optimizer", "1"); },
         "(use chroma optimiser)"},
        {"gp300-htm", [](PAPERPROFILE& p) { p.colourspace = CS_RGB; },
         "colourspace. Please change it in the media editor"},
        {"gp300", [](PAPERPROFILE& p) { p.bands.back().bits = 2; }, "expected 1 bits per pixel, got 2 instead."},
        {"tx4000", [](PAPERPROFILE& p) { p.bands.pop_back(); }, "has no band for bandtype 4"},
        {"tx4000-htm", [](PAPERPROFILE& p) { p.bands.pop_back(); }, "must have 4 bands"},
    };
    for (const auto& c : cases) {
        SETUP setup(c.driver, CS_CMYK);
        setup.storeProfile(c.change);
        // A refused profile must leave no output at all, not even the opening of a job.
        EXPECT_EQ(setup.print(8, {}), "") << c.message;
        EXPECT_THAT(takeLog(), HasSubstr(c.message));
    }
}

TEST_F(Ivec, builtInProfileLimitsTheInk)
{
    // The high quality has 2 bits and so 4 levels. The black page uses three inks, and the clear
    // band is the fourth, which gives the last limit as 250 + (4 - 3) = 251.
    const PAPERPROFILE profile = SETUP("pro4000", CS_BLACK, {with_optimizer, high[0]}).profile().value();
    EXPECT_EQ(profile.ink_limits, (std::vector<double>{100, 200, 250, 251}));
    std::string bands;
    for (const PAPERPROFILEBAND& band : profile.bands)
        bands += std::to_string(band.band_type) + ':' + std::to_string(band.levels) + ':' +
                 std::to_string(int(band.maximum_coverage)) + ':' + std::to_string(band.flags) + band.name + ' ';
    // Each entry holds type, levels, maximum coverage, flags and name. Black may reach 100 and the
    // other inks 90, while the clear band keeps the default of 100 and has both of its flags,
    // together 6.
    EXPECT_EQ(bands, "16:4:90:0 12:4:90:0 4:4:100:0 19:4:100:6Chroma Optimizer ");
}

TEST_F(Ivec, separatesIntoItsInks)
{
    const CHOICES filled = {with_optimizer, {"Chroma Optimizer generation", "Fill"}};
    // In the PRO-4000 case with N-colour, a black of 51 leaves the black band 7 empty and comes
    // out as 255 in band 5, and the values 5 and 6 pass unchanged to the bands at the end. With
    // "Fill" the clear plate is 255; in the black case, which leaves the generation alone, it is
    // 128.
    const struct {
        const char* driver;
        SERVER_COLOURSPACE page, source;
        CHOICES choices;
        BYTES pixel, inks;
        const char* refusal = "";
    } cases[] = {
        {"pro4000", CS_CMYK, CS_CMYK, filled, {255, 0, 77, 255}, {0, 255, 0, 0, 77, 0, 0, 255, 255}},
        {"pro4000", CS_CMYKNCOLOUR, CS_CMYKNCOLOUR, {}, {0, 0, 0, 51, 5, 6}, {0, 0, 0, 0, 0, 255, 0, 0, 5, 6}},
        {"pro4000", CS_BLACK, CS_BLACK, {with_optimizer}, {255}, {0, 0, 255, 128}},
        {"gp4000", CS_CMYKNCOLOUR, CS_CMYKNCOLOUR, {}, {1, 2, 3, 255, 5, 6, 7, 8, 9}, {1, 2, 3, 0, 255, 5, 6, 7, 8, 9}},
        {"gp300", CS_CMYKNCOLOUR, CS_CMYKNCOLOUR, {}, {1, 2, 3, 4, 5}, {1, 2, 3, 4, 5}},
        {"gp4600s", CS_NCOLOUR, CS_NCOLOUR, {}, {1, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
        {"pro4000s", CS_NCOLOUR, CS_NCOLOUR, {}, {}, {}, "Ncolour not supported"},
        {"tx4000", CS_CMYK, CS_CMYKNCOLOUR, {}, {}, {}, "Src colourspace must be CMYK not "},
        {"gp300", CS_CMYK, CS_BLACK, {}, {}, {}, "Gray not supported"},
    };
    for (const auto& c : cases) {
        const SETUP setup(c.driver, c.page, c.choices);
        // The profile starts out filled, so a refusal has to empty it to pass the comparison with
        // seps below.
        std::optional<PAPERPROFILE> profile = PAPERPROFILE{};
        ColourSepsInfo* const seps =
            ENTRY(setup.driver, OutputDriverColourSepsInit)(c.source, setup.pagesetup, 8, {}, profile);
        EXPECT_EQ(profile.has_value(), seps != nullptr);
        // The inks start at 0x77, so a band that the conversion leaves out does not pass for a
        // zero.
        BYTES inks(profile ? profile->bands.size() : 0, 0x77);
        // After a refusal seps is null and there are no inks; the driver has to accept this in
        // both calls.
        ENTRY(setup.driver, OutputDriverColourSepsConvert)(seps, c.pixel.data(), inks.data(), 1, nullptr);
        ENTRY(setup.driver, OutputDriverColourSepsFree)(seps);
        EXPECT_EQ(inks, c.inks) << c.driver << ", colour space " << c.page;
        // An empty refusal is found in any log, so the cases that succeed do not check the log.
        EXPECT_THAT(takeLog(), HasSubstr(c.refusal));
    }
}

TEST_F(Ivec, marginsFollowThePaperSource)
{
    const CHOICES::value_type borderless = {"Borderless printing", "On"};
    // Borderless printing gives negative margins, as the image goes past the edge. From the manual
    // feed tray it has no effect, and the bottom margin is 20 mm, the same 2000 units as in the
    // job configuration.
    const struct {
        const char* driver;
        CHOICES choices;
        double left, top, bottom;  // mm
    } cases[] = {
        {"pro4000", {}, 3, 3, 3},
        {"tz30000", {borderless}, -3, -3, -3},
        {"tm5350-htm", {borderless, {"Paper Source", "Manual Feed Tray"}}, 3, 3, 20},
        {"pro1000-htm", {}, 3.4, 3, 5},
        {"pro1000-htm", {borderless}, -1.8, -1.3, -3.34},
    };
    for (const auto& c : cases) {
        const SETUP setup(c.driver, CS_CMYK, c.choices);
        MEDIASETUP media{.driver_options_key = setup.pagesetup.driver_options_key};
        ASSERT_EQ(ENTRY(setup.driver, OutputDriverGetHardwareMargins)(media), 0);
        // The driver answers in inches, hence the division by 25.4, and the right margin is
        // expected to equal the left one.
        EXPECT_THAT((std::vector{media.hardware_margin_left, media.hardware_margin_top, media.hardware_margin_right,
                                 media.hardware_margin_bottom}),
                    testing::Pointwise(testing::DoubleNear(1e-9),
                                       {c.left / 25.4, c.top / 25.4, c.left / 25.4, c.bottom / 25.4}))
            << c.driver;
    }
}

TEST_F(Ivec, optionsFollowTheMediaSetup)
{
    const DRIVER driver("drv-canon-pro4000-htm.so");
    const auto get = ENTRY(driver, OutputDriverGetCustomData);
    const auto put = ENTRY(driver, OutputDriverPutCustomData);
    const int media = KXPutNewDBFile<TYPE_MEDIASETUP>("paper", MEDIASETUP{.colourspace = CS_RGB}).value().id;
    USERGUI options = get(media).value();
    EXPECT_THAT(labelsOf(options), testing::StartsWith("Printer model, Colour Mode, Serial Number, Paper type, "));

    choose(options, "Colour Mode", "Monochrome (Photo)");
    ASSERT_EQ(put(media, options), 0);
    // The options for tone come up only after the monochrome mode has been stored and the options
    // are fetched again.
    EXPECT_THAT(labelsOf(get(media).value()), HasSubstr("Tone, Tone X, Tone Y, Brightness, Contrast, "));
    ASSERT_EQ(KXPutDBFileUsingId<TYPE_MEDIASETUP>(media, MEDIASETUP{.colourspace = CS_CMYK}), 0);
    // The media set-up is CMYK by now, so storing changes the options of the caller: the colour
    // mode goes back to "Colour" and the tone options disappear.
    ASSERT_EQ(put(media, options), 0);
    EXPECT_EQ(optionText(&options, 8), "Colour");
    EXPECT_THAT(labelsOf(options), testing::Not(HasSubstr("Tone")));

    // The ICC file has to be there before the option is switched on, because storing then enters
    // it as the output profile. It lies under PRO-2000, the default printer of the series.
    ASSERT_EQ(canon::IVECMedialib::saveICC("plain.icc", "PRO-2000", "a profile"), 0);
    choose(options, "Use printer colour management", "1");
    ASSERT_EQ(put(media, options), 0);
    EXPECT_EQ(KXGetDBFileUsingId<TYPE_MEDIASETUP>(media).value().output_profile, ICCFILE{"Canon-PRO-2000/plain.icc"});

    // A profile that somebody has chosen, even one of the printer's, stays when it is off.
    for (const ICCFILE own : {"Canon-Our Canvas.icc", "Canon-PRO-2000/glossy.icc"}) {
        // The set-up is read again each time, so only its output profile differs from what the
        // driver has stored.
        MEDIASETUP setup = KXGetDBFileUsingId<TYPE_MEDIASETUP>(media).value();
        setup.output_profile = own;
        ASSERT_EQ(KXPutDBFileUsingId<TYPE_MEDIASETUP>(media, setup), 0);
        choose(options, "Use printer colour management", "0");
        ASSERT_EQ(put(media, options), 0);
        EXPECT_EQ(KXGetDBFileUsingId<TYPE_MEDIASETUP>(media).value().output_profile, own);
    }

    // This id belongs to an entry of another type, so it must be treated like one that does not
    // exist.
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("printer", PRINTER{}).value().id;
    EXPECT_FALSE(get(printer));
    EXPECT_EQ(put(printer, options), -1);
    EXPECT_THAT(takeLog(), HasSubstr("Cannot find mediasetup id = " + std::to_string(printer)));
}

TEST_F(Ivec, tellsWhatIsMissingBeforeTheFirstContact)
{
    // The fixture has provided a media library, which has to go to get the state before the first
    // contact.
    std::filesystem::remove_all("lib/media/canon/TX-4000");
    const DRIVER driver("drv-canon-tx4000.so");
    const USERGUI options = ENTRY(driver, OutputDriverGetCustomData)(0).value();
    // Print quality and paper type are absent, because their choices come from the media library.
    EXPECT_EQ(labelsOf(options),
              "Printer model, Paper Source, Bidirectional printing, Borderless printing, Cut Method, Paper Save, ");
    PAGESETUP pagesetup{.driver_options_key = KXPutNewDBFile<TYPE_USERGUI>("options", options).value().key};
    EXPECT_EQ(ENTRY(driver, OutputDriverGetResolution)(pagesetup), -1);
    EXPECT_THAT(takeLog(), HasSubstr("The media of the TX-4000 are not known yet"));

    canon::fixture::writeMediaLibrary(folder(), "TX-4000");
    // The library is there now, but the stored options date from before it and name no paper type,
    // so the driver must give this other reason.
    EXPECT_EQ(ENTRY(driver, OutputDriverGetResolution)(pagesetup), -1);
    EXPECT_THAT(takeLog(), HasSubstr("No paper type is chosen"));

    // A first contact that broke off before a medium had arrived is as good as none.
    std::filesystem::remove_all("lib/media/canon/TX-4000");
    // The saved list has no paper type in it, so a file alone must not count as known media. The
    // options can still be opened.
    ASSERT_EQ(canon::IVECMedialib::save(XMLELEMENT{"papertype_info_list"}, "TX-4000", "SN1"), 0);
    EXPECT_TRUE(ENTRY(driver, OutputDriverGetCustomData)(0));
    EXPECT_EQ(ENTRY(driver, OutputDriverGetResolution)(pagesetup), -1);
    EXPECT_THAT(takeLog(), HasSubstr("The media of the TX-4000 are not known yet"));
}
