// The status record that is made of a printer's replies, also of broken ones.

#include "libs/libkx_canon/cpca2/admin.h"
#include "plugins/drivers/canon/garo/common/status.h"
#include "plugins/drivers/canon/garo/testing/garo_printer.h"
#include "tests/support/scripted_printer.h"

#include <gtest/gtest.h>

using namespace canon::fixture;
using LINES = std::vector<std::string>;

namespace {

// The order counts: a status that lost lines is compared with the start of this list. The %s in
// the serial number would not come through unchanged if a line were used as a format string.
const LINES all_lines = {"Media Loaded : 50000.00 x 914.40 mm", "Media Width Loaded : 609.60 mm",
                         "Media Loaded : Unknown media", "Printer Model : Canon iPF785", "Serial Number : A%s"};

// The tests hand a set of answers to poll, which has a scripted printer give them to the real
// status request and makes a record of the replies.
class GaroStatus : public testing::Test {
protected:
    GaroStatus()
    {
        // The handler reads answers_ under the lock, because poll replaces them between requests.
        printer_.onDatagram(administration_port, [this](const std::string& request) {
            const std::lock_guard lock(mutex_);
            return answerTo(request, answers_);
        });
    }

    // The record passed in is the one of an earlier poll, or an empty one. It is a copy, so the
    // caller's own stays as it was and can be used for several polls.
    PRINTERSTATUS poll(const ANSWERS& answers, PRINTERSTATUS status = {})
    {
        {
            // The lock must be released before the request goes out, since the handler needs it to
            // answer.
            const std::lock_guard lock(mutex_);
            answers_ = answers;
        }
        const auto connection = canon::canonCPCA2Init(printer_.address);
        EXPECT_EQ(canon::canonGetPrinterStatus(*connection), 0);
        connection->statusCode1 = connection->statusCode2 = 0xFF000000;  // adds no line
        serial_number_ = garo::processCanonStatusReply(*connection, status);
        // This holds for every set of answers in these tests, also for the broken ones.
        EXPECT_EQ(status.state, PRINTERSTATE_SLEEPING);
        return status;
    }

    std::string serial_number_;  // which the last poll has told

private:
    std::mutex mutex_;
    ANSWERS answers_;
    NETWORK network_;
    // It is the last member and so is destroyed first, while the mutex and the answers that its
    // handler uses still exist.
    SCRIPTEDPRINTER printer_{network_};
};

LINES linesOf(const PRINTERSTATUS& status)
{
    LINES lines;
    for (const PRINTERSTATUSLINE& line : status.infos) lines.push_back(line.text);
    return lines;
}

}  // namespace

TEST_F(GaroStatus, holdsWhatThePrinterAnswers)
{
    ANSWERS answers = usualAnswers();
    const PRINTERSTATUS status = poll(answers);
    EXPECT_EQ(linesOf(status), all_lines);
    EXPECT_EQ(status.inks, (std::vector<PRINTERINKINFO>{{"Cyan", "C", BAND_CYAN, INK_OK, 40, 300},
                                                        {"Matte Black", "MBK", BAND_BLACK, INK_EMPTY, 0, 0}}));
    EXPECT_EQ(status.tanks.at(0).level, 60);

    answers.erase(CARTRIDGES);
    EXPECT_EQ(linesOf(poll(answers)), all_lines);
    // The list claims 65535 rolls but holds one. That one counts, in tenths of a millimetre: 9144
    // becomes 914.40 mm and 500000 becomes 50000.00 mm. The lines that would follow it are lost,
    // even the serial number.
    answers[ROLLS] = listOf(ROLLS, 65535, roll(true, 9144, 500000));
    EXPECT_EQ(linesOf(poll(answers)), LINES{all_lines[0]});
    // This reply to the question about rolls is marked as one about tanks, and leaves no line at
    // all.
    answers[ROLLS] = listOf(TANKS, 1, roll(true, 9144, 0));
    EXPECT_EQ(linesOf(poll(answers)), LINES{});
}

TEST_F(GaroStatus, tellsAnotherPrinterFromACartridgeThatWasTakenOut)
{
    const PRINTERSTATUS before = poll(usualAnswers());
    // The next poll overwrites the member, so the first value is copied.
    const std::string serial_number = serial_number_;
    ANSWERS answers = usualAnswers();
    // With a single short entry in the reply, the record must still have both inks, and the
    // printer must count as the same one.
    answers[CARTRIDGES] = listOf(CARTRIDGES, 1, hex("09 0A 00"));
    EXPECT_EQ(poll(answers, before).inks.size(), 2u);
    EXPECT_EQ(serial_number_, serial_number);
    answers[IDENTITY].back() = '2';
    poll(answers, before);
    EXPECT_NE(serial_number_, serial_number);
    // An empty string would differ from the first serial number too, so it is ruled out
    // separately.
    EXPECT_NE(serial_number_, "");
}

TEST_F(GaroStatus, keepsWhatCameBeforeTheCutOfAReply)
{
    // The lines that are left: at least and at most.
    const std::map<unsigned, std::pair<std::size_t, std::size_t>> lines_left = {
        {CARTRIDGES, {5, 5}}, {CAPACITIES, {5, 5}},  {TANKS, {5, 5}},
        {ROLLS, {0, 1}},      {MEDIA_TYPES, {2, 2}}, {IDENTITY, {3, 4}}};
    // Every reply is cut at each length from nothing to one byte less than the whole, while the
    // others stay complete.
    for (const auto& [question, whole] : usualAnswers())
        for (std::size_t length = 0; length < whole.size(); ++length) {
            SCOPED_TRACE(std::to_string(question) + " cut to " + std::to_string(length));
            ANSWERS answers = usualAnswers();
            answers[question].resize(length);
            const PRINTERSTATUS status = poll(answers);
            const LINES lines = linesOf(status);
            ASSERT_GE(lines.size(), lines_left.at(question).first);
            ASSERT_LE(lines.size(), lines_left.at(question).second);
            // What is left must be the start of the full list. std::equal reads as many entries of
            // all_lines as there are lines, which the upper bound above keeps to five.
            EXPECT_TRUE(std::equal(lines.begin(), lines.end(), all_lines.begin()));
            // Only a cut in the cartridges' own reply costs the inks; one in the capacities leaves
            // both.
            EXPECT_EQ(status.inks.size(), question == CARTRIDGES ? 0u : 2u);
            EXPECT_EQ(status.tanks.size(), question == TANKS ? 0u : 1u);
        }
}
