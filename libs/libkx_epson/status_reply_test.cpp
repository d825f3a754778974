/*
 * Checks the status reader against replies built by hand, from the marker to the finished status.
 * The first test feeds one reply to a new reader for each case and compares the status, written
 * out as one line of text. The others check what stays from one reply to the next, which replies
 * are refused, and that cut or altered bytes do no harm.
 */
#include "libs/libkx_epson/status_reply.h"

#include "libs/libkx_epson/status_models.h"
#include "libs/libkx_epson/testing/replies.h"

#include "kxlib/log/log.h"

#include <gtest/gtest.h>
#include <random>
#include <sstream>

using namespace epson;
using namespace epson::status_of;

namespace {

// The numbers come first and the text follows them, as a job name needs: five bytes that the
// reader skips, then the name.
constexpr auto record = [](int type, std::initializer_list<int> data, const std::string& text = {}) {
    return statusRecord(type, data, text);
};

// The whole status on one line; "!" marks what is low or almost full, and "?" an unknown level.
std::string shown(const PRINTERSTATUS& status)
{
    std::ostringstream text;
    // The order here is fixed and not that of the records, so an expected text lists warnings
    // before the model line and inks before tanks. Empty lists leave nothing, so the text also
    // shows that nothing else was told.
    text << status.state;
    for (const auto& line : status.errors) text << "; error " << line.text;
    for (const auto& line : status.warnings) text << "; warning " << line.text;
    for (const auto& line : status.infos) text << "; " << line.text;
    // The state is the index, so the marks have to stay in the order of the ink states.
    constexpr const char* marks[] = {"", "!", "empty", "?"};
    for (const auto& ink : status.inks)
        text << "; " << ink.name << marks[ink.state] << " #" << ink.colour << ' ' << ink.level << "% of "
             << ink.capacity;
    for (const auto& tank : status.tanks) text << "; " << tank.name << marks[tank.state] << ' ' << tank.level << '%';
    for (const auto& heater : status.heaters)
        text << "; " << heater.short_name << ' ' << heater.state << ' ' << heater.temperature << '/' << heater.target;
    if (!status.jobname.empty()) text << "; job " << status.jobname;
    return text.str();
}

// The 4 is the size of an entry; each entry is name, colour, level and size. Both inks have colour
// code 0, so only the name tells which one a warning means. At a capacity of 700 they hold 350 and
// 700.
const std::string black_inks = record(15, {4, 1, 0, 80, 50, 11, 0, 5, 100});
// These two differ only in the ink, to show that the same warning code 25 gets its text from the
// ink that is present.
const std::string violet = record(15, {4, 13, 10, 9, 100}), light_light_black = record(15, {4, 15, 12, 9, 100});
// The three entries give the states 2, 1 and 0: flag set, flag clear, and a target below 2. A
// model with one heater takes only the last three bytes and the first.
const std::string heaters = record(46, {1, 40, 38, 1, 45, 45, 0, 1, 22, 1});

}  // namespace

// Many cases put the warnings before the inks or tanks that they mark. As each case has a new
// reader with empty lists, these pass only if the reply is walked a second time.
TEST(EpsonStatusReply, eachModelReadsItsOwnRecords)
{
    const struct {
        const STATUSMODEL& model;
        const char* model_text;
        std::string records, expected;
    } cases[] = {
        // clang-format off
        {sc_p9500, "", record(1, {0}) + record(2, {4}), "2; error Paper Jam"},
        {sc_p9500, "", record(1, {200}) + record(99, {1, 2}), "0"},
        {sc_p9500, "", record(2, {250}), "0; error Code 250"},
        {sc_p5000, "", record(2, {7}), "0; warning Wait"},
        {sc_p5000, "", record(4, {25}) + violet, "0; warning Light Light Black / Violet Ink Low; Violet! #26 9% of 200"},
        {sc_p5000, "", record(2, {80}), "0; error Hard disk error"},
        {sc_s80600, "", record(1, {14}), "15"},
        {sc_f6400, "", record(1, {14}), "0"},
        {sc_p9500, "", record(1, {4}) + record(25, {0, 0, 0, 0, 0}, "Poster"), "14; job Poster"},
        {sc_p9500, "", record(1, {4}) + record(25, {0, 0, 0, 0, 0}, "unknown"), "1"},

        {sc_p9500, "", record(4, {25}) + black_inks, "0; warning Matte Black Ink Low; Photo Black #4 80% of 350; Matte Black! #4 5% of 700"},
        {sc_p5000, "", record(4, {18, 99, 20}) + record(1, {4}), "1; warning Yellow Ink Low; warning Code 99; warning Matte Black Ink Low"},
        {sc_f6400, "", record(15, {4, 1, 0, 255, 100, 77, 77, 1, 100}), "0; Black? #4 0% of 0; Unknown #0 1% of 1600"},
        {sc_p700, "", record(15, {3, 4, 2, 60}) + violet, "0; Vivid Magenta #2 60% of 50"},
        {sc_p20500, "", record(4, {21}) + record(15, {4, 10, 8, 3, 100}), "0; warning Gray Ink Low; Gray! #12 3% of 1600"},
        {sc_r5000, "", record(4, {114}) + record(15, {4, 5, 3, 50, 100}), "0; warning Ink Low; Yellow! #3 50% of 1500"},
        {sc_s80600, "S80600L", record(15, {4, 18, 15, 50, 100}), "0; Model : S80600L; White #8 50% of 1500"},
        {sc_s80600_module, "S80600", record(15, {4, 18, 15, 50, 100}), "0; White #8 50% of 700"},
        {sc_p9000, "", record(4, {25}) + violet, "0; warning Violet Ink Low; Violet! #26 9% of 700"},
        {sc_p9000, "", record(4, {25}) + light_light_black, "0; warning Light Light Black; Light Light Black! #16 9% of 700"},
        {sc_p9000, "SC-P8000", record(4, {17}), "0; warning Yellow Ink Low; Model : SC-P8000"},
        {sc_p9000, "SC-P9000", record(4, {17}), "0; warning Orange Ink Low; Model : SC-P9000"},

        {sc_p9500, "", record(4, {32, 34}) + record(13, {9}), "0; warning Left Maintenance Tank Almost Full; warning Right Maintenance Tank Almost Full; Right Maintenance Tank! 9%"},
        {sc_p20000, "", record(4, {36}) + record(13, {1, 2, 101}), "0; warning Middle Maintenance Tank Almost Full; Left Maintenance Tank 1%; Middle Maintenance Tank! 2%; Right Maintenance Tank? 0%"},
        {sc_p20000_module, "", record(4, {36}) + record(13, {1, 2}), "0; warning Middle Maintenance Tank Almost Full; Left Maintenance Tank 1%; Right Maintenance Tank 2%"},
        {sc_f7200, "", record(13, {1, 2}) + record(13, {3}), "0; Waste Ink Bottle 3%"},

        {sc_p9500, "", record(33, {0, 0xe2, 4}) + record(33, {1, 10, 0}) + record(33, {2, 3, 0}), "0; Remaing paper : 12.50 metres; Remaing paper : 3.05 metres; Sheets left 3"},
        {sc_r5000, "", record(33, {0, 0, 0, 1, 0}) + record(33, {2, 3, 0, 0, 0}) + record(33, {0, 1, 1}), "0; Remaing paper : 655.36 metres"},
        {sc_p9500, "", record(40, {0x18, 0, 0, 0}) + record(31, {}, "0123456789") + record(64, {}, "X3AB001234"), "0; SpectroProofer connected; Media width detection enabled; Serial Number : X3AB001234"},
        {sc_p9500, "", record(63, {0, 0, 0, 166, 99, 1, 0x60, 9, 0, 0, 0, 0, 0, 0, 0, 0}), "0; Media Loaded : Proof Paper-2; Media Width Loaded : 609.60 mm"},
        {sc_f10000, "", record(63, {0, 0, 0, 166, 99, 0, 0x10, 0x27, 0, 0, 0, 0}) + record(87, {35, 0, 50, 0}), "0; Media Width Loaded : 1000.00 mm; Margins : Left 3.50 mm, Right 5.00 mm"},
        {zorblx_42, "", record(39, {'Q'}) + record(40, {0xff, 0, 0, 0}) + record(44, {0xe8, 0x17}) + record(45, {1, 7}) + record(45, {1, 8}), "0; Using Matte Black Ink; Media Width Loaded : 431.80 mm; Media Loaded : Seven"},
        {sc_t5100, "", record(45, {1, 7}) + record(45, {1, 1}), "0; Media Loaded : Plain Paper"},
        {sc_s40600, "", record(12, {90}) + heaters, "0; Cleaning : 90 seconds left; PRH 2 38/40; PLH 1 45/45; POH 0 22/1"},
        {sc_f10000, "", heaters, "0; H 0 22/0"},
        // clang-format on
    };
    for (const auto& c : cases) {
        // Only id 7 has a name, so the case with ids 7 and 8 expects a single line for the media.
        STATUSREADER reader(c.model, [](unsigned id) { return id == 7 ? "Seven" : nullptr; });
        reader.model_text = c.model_text;
        // The noise in front shows that the marker is searched for and needn't be at the start.
        EXPECT_EQ(reader.read("noise" + statusReply(c.records)), REPLY::NEWS) << c.expected;
        EXPECT_EQ(shown(reader.status), c.expected);
    }
}

TEST(EpsonStatusReply, laterRepliesUpdateTheLists)
{
    STATUSREADER reader(sc_p9500);
    reader.read(statusReply(record(4, {26, 34}) + record(13, {9}) + violet));
    // This reply has no warnings, so the marks from the first one have to be gone.
    reader.read(statusReply(record(13, {100}) + record(15, {4, 13, 10, 100, 100})));
    const std::string replaced = "0; Violet #26 100% of 700; Right Maintenance Tank 100%";
    EXPECT_EQ(shown(reader.status), replaced);
    // Two tanks and two inks meet lists of one each, so both records are refused. No model text is
    // set that could count as news in their place.
    EXPECT_EQ(reader.read(statusReply(record(13, {1, 2}) + black_inks)), REPLY::NO_NEWS) << "more than there were";
    EXPECT_EQ(shown(reader.status), replaced);
}

TEST(EpsonStatusReply, brokenRepliesAreNotPassedOn)
{
    const std::string state = record(1, {4});
    STATUSREADER reader(sc_p9500);
    // In turn: only one of the two length bytes, another marker, a record of length 0, and a
    // record that promises two bytes and has one.
    for (const std::string& reply :
         {std::string("@BDC ST2\r\n\3"), "@BDC ST1\r\n\3" + bytesOf({0}) + state,
          statusReply(state + bytesOf({2, 0}) + state), statusReply(state + bytesOf({4, 2, 0}))})
        EXPECT_EQ(reader.read(reply), REPLY::BROKEN);
    // The length says 65535, but the three bytes that are there make a whole record, and that is
    // enough.
    EXPECT_EQ(reader.read("@BDC ST2\r\n\xff\xff" + state), REPLY::NEWS) << "a length beyond what has arrived";
}

// Each reply has a heap block of its exact size, so that the address sanitizer sees any step beyond it.
TEST(EpsonStatusReply, survivesRepliesThatAreCutOrChanged)
{
    std::string records = record(1, {4}) + record(4, {16, 32, 34, 36}) + record(13, {1, 2}) + black_inks + heaters;
    // With the leading 1 these have ten bytes of data, or sixteen for type 63, since the serial
    // numbers and the media info are taken only at an exact length.
    for (const int type : {2, 12, 25, 31, 32, 33, 39, 40, 44, 45, 63, 64, 87})
        records += record(type, {1}, std::string(type == 63 ? 15 : 9, '\0'));
    const std::string whole = statusReply(records);
    // A fixed seed makes a failure come back with the same bytes.
    std::mt19937 random(1);
    // Refused tank and cartridge counts log an error each time, and the loops below make many of
    // them.
    LogErrorSetLoglevel(0);
    for (const STATUSMODEL* model :
         {&sc_p9500, &sc_p9000, &sc_p20000, &sc_p700, &sc_p8500d, &sc_t5100, &sc_r5000, &sc_f10000, &sc_s80600}) {
        const auto read = [&](const std::string& reply) {
            STATUSREADER reader(*model);
            // A sound reply comes first, so that the damaged one also meets lists that already
            // have entries, with counts that may not match its own.
            reader.read(statusReply(record(13, {1}) + violet));
            const std::vector<char> exact(reply.begin(), reply.end());
            const REPLY result = reader.read({exact.data(), exact.size()});
            // Whatever byte arrives, a level above 100 has to end up as 0.
            for (const auto& ink : reader.status.inks) EXPECT_LE(ink.level, 100);
            return result;
        };
        // The undamaged reply has to be read to its end, or the changes below would test little.
        ASSERT_EQ(read(whole), REPLY::NEWS);
        for (std::size_t at = 0; at < whole.size(); ++at) {
            read(whole.substr(0, at));
            for (int round = 0; round < 8; ++round) {
                std::string changed = whole;
                // Half of the rounds stay below 17, where small lengths, types and codes lie; the
                // others use the whole range of a byte.
                changed[at] = static_cast<char>(random() % (round < 4 ? 17 : 256));
                read(changed);
            }
        }
        // The types go past 87, the highest that has a reader, and the lengths past 16, the
        // longest exact one. Type 15 begins with 4 so that it passes the check of the entry size
        // on models with four bytes.
        for (int type = 0; type < 90; ++type)  // as the last record, at every short length
            for (std::size_t length = 1; length < 18; ++length)
                read(statusReply(record(type, {type == 15 ? 4 : 1}, std::string(length - 1, '\0'))));
    }
    LogErrorSetLoglevel(LOG_LEVEL_JOB);
}
