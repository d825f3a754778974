// What all instruments that read charts have in common.

#include "kxapp/usergui_store.h"
#include "kxlib/draw/painter.h"
#include "plugins/meters/testing/host.h"

#include <cstring>
#include <future>

using namespace std::chrono_literals;

namespace {

// Most tests below run over this table. The bands and first wavelength are what a measurement must
// have; the texts are data for HOST, under which the instrument stays silent or isn't found. For
// two of the Barbieri modules, "not found" means that another model answers.
const struct READER {
    const char* module;
    unsigned bands;
    double first_wavelength;
    const char* silent;  // the stand-in's data for a user who measures nothing
    const char* missing;
    const char* missing_message;
} readers[] = {
    {"meter-techkon", 31, 400, R"("event_ms": 600000)", R"("connected": false)",
     "There is no Techkon Spectrodens connected"},
    {"meter-minolta-myiro1", 36, 380, R"("event_ms": 600000)", R"("ports": [])",
     "There is no Konica Minolta MYIRO-1 connected"},
    {"meter-minolta-myiro9", 36, 380, R"("chart_ms": 600000)", R"("devices": [])",
     "There is no Konica Minolta MYIRO-9 connected"},
    {"meter-barbieri-qb", 41, 380, R"("line_ms": 600000, "spot_ms": 600000)", R"("model": "Spectro LFP")",
     "No Barbieri Spectro LFP connected qb"},
    {"meter-barbieri-spectro", 41, 380, R"("line_ms": 600000)", R"("play": [{"call": "Spectro_Init", "result": 0}])",
     "Cannot find Barbieri Spectro LFP"},
    {"meter-barbieri-pad", 41, 380, R"("line_ms": 600000, "spot_ms": 600000)", R"("model": "Spectro LFP qb")",
     "No Barbieri Spectropad connected"},
};

// A chart at ten pixels a millimetre, on which patch i has the cyan value i + 1.
struct PICTURE {
    PICTURE(HOST& host, const NUMBERS& lightness, unsigned per_row)
    {
        std::vector<KXCOMBOCOLOUR> colours;
        // Cyan is the top byte of the device colour. Counting from 1 leaves 0 for places without a
        // patch, and the single byte limits a picture to 255 patches.
        for (const double L : lightness) colours.push_back({.device = (colours.size() + 1) << 24, .L = L});
        const auto painter =
            ENTRY(host, SpectrophotometerGetComboColourChart)(&host.settings(), colours, per_row, {}, false);
        // 254 pixels per inch are ten per millimetre, so a pixel is a tenth of a millimetre in the
        // tests below.
        const PAINTERRASTER raster(*painter, 254, 254, std::vector<std::uint8_t>(4));
        width = raster.width();
        pixels.resize(4 * width * raster.height());
        // A line holds four planes of width bytes one after the other, cyan first and black last.
        // The other methods rely on this layout.
        for (unsigned y = 0; y < raster.height(); ++y) raster.readLine(&pixels[4 * width * y], y);
    }

    // The top left pixel of a patch.
    std::pair<int, int> corner(unsigned patch) const
    {
        // Lines are searched from the top and only in their first width bytes, the cyan plane. The
        // first hit is therefore the top left pixel, and other inks can't be mistaken for a patch
        // number.
        for (std::size_t line = 0; line < pixels.size(); line += 4 * width)
            if (const void* const found = std::memchr(&pixels[line], int(patch + 1), width))
                return {int(static_cast<const std::uint8_t*>(found) - &pixels[line]), int(line / (4 * width))};
        // The patch isn't on the picture.
        return {-1, -1};
    }

    // A letter for every half millimetre from 1 mm before a patch on: # is black, a is patch 0.
    std::string across(unsigned patch, unsigned letters) const
    {
        const auto [left, top] = corner(patch);
        // Two millimetres below the patch's upper edge, so that the line runs through the patch
        // and the bars beside it.
        const std::uint8_t* const line = &pixels[4 * width * (top + 20)];
        std::string text;
        // Starting 8 pixels before the patch and not 10 puts the samples inside the
        // half-millimetre cells, away from their edges. The samples at -8 and -3 give two letters
        // before the patch, and +2 is the first within it. Black is tested first and hides cyan.
        // The patch must lie at least 8 pixels from the left edge, since x is unsigned.
        for (unsigned x = left - 8; text.size() < letters; x += 5)
            text += line[3 * width + x] ? '#' : line[x] ? char('a' + line[x] - 1) : '.';
        return text;
    }

    std::size_t width;
    std::vector<std::uint8_t> pixels;
};

}  // namespace

TEST(Meters, exportWhatTheirFlagsAnnounce)
{
    const std::pair<const char*, unsigned> modules[] = {
        {"meter-techkon", 0x80639},           {"meter-minolta-myiro1", 0x180F79},
        {"meter-minolta-myiro9", 0x80609},    {"meter-barbieri-qb", 0x88629},
        {"meter-barbieri-pad", 0x80629},      {"meter-barbieri-spectro", 0x88609},
        {"meter-datacolor-spyder-x", 0x940},  {"meter-minolta-cs-200-auto", 0x140},
        {"meter-minolta-cs-200-slow", 0x140}, {"meter-minolta-cs-200-s-slow", 0x140}};
    const std::pair<const char*, unsigned> entries[] = {{"SpectrophotometerOpen", INSTRUMENT_CHARTS},
                                                        {"SpectrophotometerReadSpotLab", INSTRUMENT_SPOT_LAB},
                                                        {"SpectrophotometerReadSpotDensities", INSTRUMENT_SPOT_DENSITY},
                                                        {"SpectrophotometerSetSpectroReadMode", INSTRUMENT_READ_MODE},
                                                        {"MonitorCal_ReadXYZ", INSTRUMENT_DISPLAY},
                                                        {"MonitorCal_GetCustomData", INSTRUMENT_DISPLAY_SETTINGS}};
    for (const auto& [module, flags] : modules) {
        HOST host(module);
        EXPECT_EQ(ENTRY(host, SpectrophotometerGetInfo)()->flags, flags) << module;
        // This works both ways: a flag without its function fails, and so does a function without
        // its flag.
        for (const auto& [name, flag] : entries)
            EXPECT_EQ(host.entry<void()>(name) != nullptr, (flags & flag) != 0) << module << ' ' << name;
    }
}

TEST(Charts, havePatchesAndBarsWhereTheInstrumentLooks)
{
    const struct {
        const char* module;
        // A letter is half a millimetre, so the twelve a's of meter-barbieri-qb are a patch 6 mm
        // wide. The first two letters show what lies before the patch.
        std::string first_row;
        unsigned longest_row;
        int row_pitch;  // tenths of a millimetre
    } cases[] = {
        {"meter-techkon", ".#aaaaaaaaaaaa#.bbbbbbbbbbbb.#cccccccccccc.#dddddddddddd...", 70, 160},
        {"meter-minolta-myiro1", "#.aaaaaaaaaaaaaa#.bbbbbbbbbbbbbbbbcccccccccccccc.#dddddddddddddddd..", 30, 100},
        {"meter-minolta-myiro9", ".#aaaaaaaaaaaaaaaa#bbbbbbbbbbbbbbbb.cccccccccccccccc.dddddddddddddddd..", 35, 80},
        {"meter-barbieri-qb", "..aaaaaaaaaaaabbbbbbbbbbbbccccccccccccdddddddddddd..", 42, 60},
        {"meter-barbieri-spectro", "..aaaaaaaaaaaabbbbbbbbbbbbccccccccccccdddddddddddd..", 37, 60},
        {"meter-barbieri-pad", "##aaaaaaaaaaaaaaaaaaaaaa##bbbbbbbbbbbbbbbbbbbbbb..cccc", 22, 130},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.module);
        HOST host(c.module);
        // A row length of 0 leaves the choice to the module.
        EXPECT_EQ(PICTURE(host, {95, 85, 60, 55}, 0).across(0, c.first_row.size()), c.first_row);

        // The chart has two patches more than fit and asks for 100 per row, so the module has to
        // shorten the row. For meter-techkon that is 72 patches: patch 69 must still be on the
        // first line, and patch 70 must start the second at the same left edge, 160 pixels lower.
        const PICTURE wide(host, NUMBERS(c.longest_row + 2, 50), 100);
        const auto [left, top] = wide.corner(0);
        EXPECT_EQ(wide.corner(c.longest_row - 1).second, top);
        EXPECT_EQ(wide.corner(c.longest_row), std::pair(left, top + c.row_pitch));
        // Without colours there is no painter, even if the settings are null.
        EXPECT_FALSE(ENTRY(host, SpectrophotometerGetComboColourChart)(nullptr, {}, 0, {}, false));
    }
}

TEST(Charts, areReadPatchByPatchFromTheSkipOn)
{
    const struct {
        unsigned skip;
        const char* scanned;
    } cases[] = {{0, ""}, {3, ""}, {12, R"("strips": [10, 5], "first_patch": 10)"}};
    // With 25 patches at 10 per row, strip A holds patches 0 to 9, B 10 to 19 and C 20 to 24. A
    // skip of 12 falls inside B, so a strip reader has to scan B as a whole, which is why the data
    // begin at patch 10 with strips of 10 and 5.
    for (const READER& reader : readers)
        for (const auto& c : cases) {
            SCOPED_TRACE(reader.module + (" from " + std::to_string(c.skip)));
            HOST host(reader.module, c.scanned);
            ASSERT_TRUE(host.open());
            EXPECT_EQ(host.readChart(25, 10, c.skip), 0);
            EXPECT_EQ(host.errors, TEXTS{});
            // Although the scan begins at patch 10, the host must get results only from the skip
            // on.
            host.expectPatches(c.skip, 25, reader.bands, reader.first_wavelength);
            if (c.skip == 12 && (host.kit == "techkon" || host.kit == "fdx")) {
                // Strip A lies wholly before the skip, so the user must not be asked for it.
                EXPECT_FALSE(host.heard("Ready for strip A"));
                EXPECT_EQ(host.messages.back(), "Ready for strip C");
            }
        }
}

TEST(Charts, thatCannotBeReadAreRefused)
{
    for (const char* const module : {"meter-techkon", "meter-minolta-myiro1", "meter-minolta-myiro9"}) {
        HOST host(module);
        // Reading before opening is refused too.
        EXPECT_EQ(host.readChart(4, 4), -1);
        ASSERT_TRUE(host.open());
        // An instrument that is already open can't be opened again through the same module.
        EXPECT_FALSE(ENTRY(host, SpectrophotometerOpen)(nullptr, HOST::onMessage, &host)) << "open twice";
        // A refusal is -1, so the sum of -4 stands for four of them: no patches, a single patch, a
        // skip that leaves nothing, and rows of one patch.
        EXPECT_EQ(host.readChart(0, 4) + host.readChart(1, 4) + host.readChart(4, 4, 4) + host.readChart(4, 1), -4);
        EXPECT_EQ(host.messages,
                  (TEXTS{"Strip reader mode cannot be used for charts with less than 2 patches",
                         "No patches given to measure", "Could not achieve the minimum of 2 patches per line"}));
    }
}

TEST(Readers, sayThatTheyAreMissing)
{
    for (const READER& reader : readers) {
        HOST host(reader.module, reader.missing);
        EXPECT_FALSE(host.open());
        EXPECT_EQ(host.errors, TEXTS{reader.missing_message});
    }
}

TEST(Readers, reportSpotsUntilTheCancel)
{
    const SHORTSECONDS seconds(5);
    for (const READER& reader : readers) {
        SCOPED_TRACE(reader.module);
        HOST host(reader.module);
        // Not all modules export the spot functions, and those without are passed over.
        if (!ENTRY(host, SpectrophotometerReadSpotLab)) continue;
        ASSERT_TRUE(host.open());
        // A cancel is the regular end of reading spots, so the result is 0 and not an error.
        EXPECT_EQ(host.readSpots(3), 0);
        host.expectPatches(0, 3, reader.bands, reader.first_wavelength);
        EXPECT_EQ(host.messages.back(), "Reading cancelled by user");
    }
}

TEST(Readers, endASilentReadWithinASecondOfTheCancel)
{
    for (const READER& reader : readers)
        for (const bool spots : {false, true}) {
            SCOPED_TRACE(reader.module);
            HOST host(reader.module, reader.silent);
            if (spots && !ENTRY(host, SpectrophotometerReadSpotLab)) continue;
            ASSERT_TRUE(host.open());
            // host is declared before read and so outlives it. If an assertion leaves the loop
            // early, the future from std::async waits for its thread before the host goes.
            auto read =
                std::async(std::launch::async, [&] { return spots ? host.readSpots(1) : host.readChart(25, 10); });
            // The read must still be waiting after 50 ms. Otherwise the cancel would arrive after
            // its end and prove nothing.
            ASSERT_EQ(read.wait_for(50ms), std::future_status::timeout);
            host.abort();
            EXPECT_EQ(read.wait_for(1s), std::future_status::ready);
            EXPECT_EQ(read.get(), 0);
            EXPECT_EQ(host.messages.back(), "Reading cancelled by user");
            // A cancelled read leaves neither a measurement nor an error behind, just the message.
            EXPECT_TRUE(host.measurements.empty() && host.errors.empty());
        }
}

TEST(Readers, closeWhileEventsArrive)
{
    // Events come without delay while the closing calls take 10 ms, so that some may arrive during
    // the close.
    const std::pair<const char*, const char*> cases[] = {
        {"meter-techkon", R"("event_ms": 0, "play": [{"call": "densClose", "times": 0, "delay_ms": 10}])"},
        {"meter-minolta-myiro1",
         R"("event_ms": 0, "play": [{"call": "FDX_StopMeasurement", "times": 0, "delay_ms": 10}])"},
        {"meter-minolta-myiro9", R"("play": [{"call": "FD9_Disconnect", "times": 0, "delay_ms": 10}])"}};
    for (const auto& [module, data] : cases) {
        HOST host(module, data);
        // The abort comes from inside the message callback, in the middle of a reading. The
        // modules word their progress differently, hence two texts.
        host.on_message = [&](const std::string& text) {
            if (text == "Ready for strip B" || text.starts_with("Measuring")) host.abort();
        };
        // The same host is opened again after a close, so anything a round leaves behind shows in
        // the next.
        for (int round = 0; round < 3; ++round) {
            // The abort of the previous round left this set, and it would cancel the next read as
            // well.
            host.cancel = 0;
            ASSERT_TRUE(host.open()) << module;
            EXPECT_EQ(host.readChart(25, 10), 0);
            EXPECT_EQ(host.messages.back(), "Reading cancelled by user");
            host.close();
        }
    }
}

TEST(Settings, surviveARestartOfTheHost)
{
    // Declared outside the loop because all modules write to the same file in its directory, which
    // must last until the second host has read it. The settings of one module must not disturb
    // another's.
    const KITDATA scratch;
    const std::string file = scratch.directory / "host.conf";
    for (const READER& reader : readers) {
        SCOPED_TRACE(reader.module);
        USERGUI stored;
        {
            HOST host(reader.module);
            host.store.open(file);
            for (USERGUIGADGET& gadget : host.settings().gadgets)
                if (gadget.kind == UG_TEXT) gadget.text_value = "meter, left";
                else gadget.value = gadget.kind == UG_CHOICE ? 1 : 1234;
            // Copied out of the block, since the first host is gone before the second is made.
            stored = host.settings();
            EXPECT_EQ(ENTRY(host, SpectrophotometerPutCustomData)(host.store, stored), 0);
        }
        HOST host(reader.module);
        // Before the file is opened the new host must differ. Otherwise the equality below could
        // come from the defaults and not from the stored values.
        EXPECT_NE(host.settings(), stored);
        host.store.open(file);
        EXPECT_EQ(ENTRY(host, SpectrophotometerGetCustomData)(nullptr, host.store), stored);
    }
}

TEST(Settings, keepAChoiceByItsTextAndNumbersInTheirRange)
{
    const auto choice = [](unsigned id, TEXTS choices, int value) {
        return USERGUIGADGET{.id = id, .choices = choices, .value = value};
    };
    KXRegistry store;
    // The first choice is saved while "b" has index 1, and the second while "gone" has.
    USERGUI_CC::saveToRegistry(store, "Heron",
                               {.gadgets = {choice(0, {"a", "b"}, 1),
                                            choice(1, {"a", "gone"}, 1),
                                            {.kind = UG_INTEGER, .id = 2, .value = 500},
                                            {.kind = UG_FLOAT, .id = 3, .float_value = 1.25}}});
    // The name of the settings and the gadget's id form the key, so a gadget must keep its id for
    // its value to be found again.
    EXPECT_EQ(store.gettext("Heron", "3"), "1.25");

    // The same gadgets with changed lists and limits: "b" has moved to index 2, "gone" is no
    // longer offered, and the integer now ends at 99.
    USERGUI later{.gadgets = {choice(0, {"a", "new", "b"}, 0),
                              choice(1, {"a", "other"}, 0),
                              {.kind = UG_INTEGER, .id = 2, .minimum = 1, .maximum = 99},
                              {.kind = UG_FLOAT, .id = 3}}};
    USERGUI_CC::loadFromRegistry(store, "Heron", later);
    // The index follows the text from 1 to 2.
    EXPECT_EQ(later.gadgets[0].value, 2);
    // A text that is no longer in the list leaves the value the gadget had before loading, here 0.
    EXPECT_EQ(later.gadgets[1].value, 0);
    // The stored 500 is brought down to the maximum and not discarded.
    EXPECT_EQ(later.gadgets[2].value, 99);
    EXPECT_EQ(later.gadgets[3].float_value, 1.25);
}
