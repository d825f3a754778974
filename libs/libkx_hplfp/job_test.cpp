/*
 * Prints small pages through PRINTJOB into a string and compares what comes out with what went in.
 * `print` runs a job from start to end, while the fixture's `answer` and `play` set how the SDK
 * behaves and its `calls` tells what was asked of it. The tests cover the order of the samples,
 * the settings made from the options, and failures along the way, after which a running job must
 * have been cancelled and nothing may stay open.
 */
#include "libs/libkx_hplfp/job.h"

#include "libs/libkx_hplfp/testing/sdk_fixture.h"

using namespace hplfp;
using testing::HasSubstr;

namespace {

// 20 lines aren't a multiple of the 8 in a band, so the last band is a short one: 8, 8 and 4.
constexpr unsigned width = 30, height = 20;
std::uint8_t sampleAt(unsigned x, unsigned y, unsigned plane) { return std::uint8_t(x + 7 * y + 80 * plane); }

class Job : public Sdk {
protected:
    // Nothing comes back when a step has failed. The file has room for `room` bytes.
    static std::optional<std::vector<PAMIMAGE>> print(const JOBSETUP& setup, unsigned pages = 1,
                                                      std::size_t room = SIZE_MAX)
    {
        // Declared before the job, whose writer refers to it. On an early return the job is
        // destroyed first, so the string is there for as long as something can write to it.
        std::string file;
        const auto job = PRINTJOB::startJob(setup, [&](std::string_view bytes) {
            file += bytes;
            // Bytes beyond the room are still appended; it is the -1 that tells the sink of the
            // failure.
            return file.size() > room ? -1 : 0;
        });
        if (!job) return std::nullopt;
        for (unsigned page = 0; page < pages; ++page) {
            if (job->startPage(width, height) != 0) return std::nullopt;
            for (unsigned y = 0; y < height; ++y) {
                std::vector<std::uint8_t> line;
                // A line holds its planes one after the other: of the 90 samples in an RGB line,
                // number 35 is column 5 of plane 1.
                for (unsigned i = 0; i < width * setup.colourspace.size(); ++i)
                    line.push_back(sampleAt(i % width, y, i / width));
                if (job->writeScanline(line.data()) != 0) return std::nullopt;
            }
            if (job->endPage() != 0) return std::nullopt;
        }
        if (job->endJob() != 0) return std::nullopt;
        return readPam(file);
    }
};

// The printer is played with three channels and with four. A K job on four channels must fill the
// last one and leave the colours white.
TEST_F(Job, handsOverItsLinesInThePrintersOrder)
{
    // The planes are those of the line for each channel of the printer; -1 is white and -2 is no ink.
    const struct {
        const char *layout_end, *colourspace;
        std::vector<int> planes;
    } cases[] = {
        {"BBBB\"", "RGB", {0, 1, 2}},
        {"BBBBKKKKKKKK\"", "RGB", {0, 1, 2, -2}},
        {"BBBBKKKKKKKK\"", "K", {-1, -1, -1, 0}},
    };
    for (const auto& c : cases) {
        // In the first case the replacement equals the text that it replaces, so the document
        // keeps its three channels. The other cases add K.
        answer("sampleCapabilities.xml", sample("sampleCapabilities.xml", "BBBB\"", c.layout_end));
        play("");
        const auto pages = print({.model = model, .options = optionsWith(), .colourspace = c.colourspace}, 2);
        ASSERT_TRUE(pages) << logged;
        ASSERT_EQ(pages->size(), 2u);
        std::vector<std::uint16_t> expected;
        for (unsigned i = 0; i < width * height; ++i)
            for (const int plane : c.planes)
                expected.push_back(plane >= 0 ? sampleAt(i % width, i / width, plane) : plane == -1 ? 255 : 0);
        for (const PAMIMAGE& page : *pages) EXPECT_EQ(page.samples, expected) << c.colourspace;
        EXPECT_EQ(calls("IJobPacker::endRaster").at(0)["bands"].toInt(), 3);
        // A job that ended well mustn't be cancelled when it is destroyed, for which `endJob` has
        // to clear `running_`.
        EXPECT_TRUE(calls("IJobPacker::jobCancel").empty());
        expectNothingOpen();
    }
}

// Only the settings that a case lists are compared; the first case shows what comes of no choices.
// Width and Length include the margins: 30 pixels at 300 to the inch are 960 units of 1/9600 inch,
// which with 1600 and 1760 at the sides make 4320. The 20 lines are 640 units, and with 1920 and
// 2080 make 4640.
TEST_F(Job, tellsTheSdkWhatTheOptionsSay)
{
    // An empty value is a setting that isn't made. The page is 960 x 640 units large.
    const struct {
        CHOICES choices;
        // Borderless margins are negative here, because `getMargins` turns the sign of the
        // overspray round.
        std::map<std::string, std::string> settings;
    } cases[] = {
        {{},
         {{"JobName", "Poster"},
          {"PartnerId", "PIDQVM6205k"},
          {"JobCopies", "1"},
          {"AccountId", ""},
          {"Cutter", "1"},
          {"RenderingResolution", "300"},
          {"selector PrintQuality", "Fast"},
          {"MediaId", "2000"},
          {"MarginType", "0"},
          {"MarginLayout", "0"},
          {"LeftMargin", "1600/9600"},
          {"RightMargin", "1760/9600"},
          {"TopMargin", "1920/9600"},
          {"BottomMargin", "2080/9600"},
          {"Width", "4320/9600"},
          {"Length", "4640/9600"},
          {"BorderlessMethod", ""},
          {"PrintArea", "0"},
          {"OutputRenderIntent", "1"},
          {"ColorSpace", "0"},
          {"DryTimeMode", "1"},
          {"DualSide", ""},
          {"MediaDestination", "1"},
          {"MediaSource", "1"},
          {"AutomaticRollSwitchPolicy", ""},
          {"YCutter", "1"}}},
        {{{PAPER_TYPE, "Proofing Matte Paper"},
          {PAPER_SOURCE, "Roll2"},
          {MARGIN_TYPE, "Small"},
          {CUTTER, "Off"},
          {V_TRIMMER, "On"},
          {DOUBLE_SIDED, "Side B"},
          {ROLL_SWITCHING, "Maximise Productivity"},
          {CLIP_CONTENT, "On"},
          {DESTINATION_TRAY, "High Capacity Stacker"},
          {RGB_COLOURSPACE, "Device Calibrated"},
          {RENDERING_INTENT, "Saturation"},
          {DRYING_TIME, "Off"}},
         {{"MediaId", "2120"},
          {"RenderingResolution", "600"},
          {"MediaSource", "2"},
          {"MarginType", "2"},
          {"Width", "2720/9600"},
          {"Cutter", "0"},
          {"YCutter", "0"},
          {"DualSide", "2"},
          {"AutomaticRollSwitchPolicy", "0"},
          {"MarginLayout", "2"},
          {"MediaDestination", "5"},
          {"ColorSpace", "1"},
          {"OutputRenderIntent", "2"},
          {"DryTimeMode", "3"}}},
        {{{MARGIN_TYPE, "Borderless"}, {CUTTER, "Printer's default"}, {V_TRIMMER, "Printer's default"}},
         {{"MarginType", "3"},
          {"BorderlessMethod", "1"},
          {"LeftMargin", "-640/9600"},
          {"TopMargin", "-480/9600"},
          {"Cutter", ""},
          {"YCutter", ""}}},
        {{{MARGIN_TYPE, "Extended"}}, {{"MarginType", "1"}, {"Length", "19840/9600"}}},
    };
    for (const auto& c : cases) {
        auto pages = print({.model = model, .options = optionsWith(c.choices), .name = "Poster"});
        ASSERT_TRUE(pages) << logged;
        auto& made = pages->at(0).comments;
        for (const auto& [name, value] : c.settings) EXPECT_EQ(made[name], value) << name;
        // The time and the UUID differ from run to run, so just their form is checked: 14 digits
        // that begin with 20, and the 36 characters of a UUID's usual text, which are 32 digits
        // and 4 hyphens.
        EXPECT_THAT(made["TimeStamp"], testing::MatchesRegex("20[0-9]{12}"));
        EXPECT_EQ(made["JobUuid"].size(), 36u);
    }
}

// Each case lets one call fail, roughly in the order in which a job comes to them. The scanline in
// a message counts the rows of all bands begun so far: a failure in the second band gives 16, and
// one in the short third band gives 20.
TEST_F(Job, failsWithAMessageAndLeavesNothingOpen)
{
    const JOBSETUP setup{.model = model, .options = optionsWith()};
    // clang-format off
    const struct { std::string rows, message; bool cancelled; } cases[] = {
        {failing("IDevice::createJobPackerUsingRasterConfiguration", 0), "Failed to create jobpacker object",                   false},
        {failing("IJobPacker::getJobSettingsContainer", 0),              "Failed to create job settings object",                false},
        {failing("IJobPacker::newJob", 60),                              "not set while trying to start a new job",             false},
        {failing("IJobPacker::getPageSettingsContainer", 0),             "Failed to create job settings object",                true},
        {failing("IPageSettings::setRenderingResolution", 57),           "Not supported while configuring render resolution",   true},
        {failing("IPageSettings::setSelector", 1),                       "parameter while trying to set PrintQuality to Fast",  true},
        {failing("IJobPacker::addPage", 61),                             "Error in margin settings while adding new page",      true},
        {failing("IJobPacker::startRasterKey", 2),                       "Unsupported raster format while starting raster",     true},
        {failing("IJobPacker::addRasterData", 4, R"("nth": 2)"),         "Compressor error while writing scanline 16",          true},
        {failing("acquireBuffer", 0, R"("nth": 20)"),                    "Memory allocation failed while writing scanline 20",  true},
        {failing("IJobPacker::endRaster", 6),                            "Internal error while ending raster",                  true},
        {failing("IJobPacker::endPage", 6),                              "Internal error while ending page",                    true},
        {failing("IJobPacker::endJob", 6),                               "Internal error while ending job",                     false},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rows);
        play(c.rows);
        EXPECT_FALSE(print(setup));
        EXPECT_THAT(logged, HasSubstr(c.message));
        // The flag compares as 0 or 1, so a running job must be cancelled exactly once. Until
        // `newJob` has succeeded there is nothing to cancel, and after `endJob` the job no longer
        // counts as running, even if that call failed.
        EXPECT_EQ(calls("IJobPacker::jobCancel").size(), c.cancelled);
        expectNothingOpen();
    }

    // Takes back the failure of the last case, which would otherwise spoil the jobs below.
    play("");
    // One page needs more than 2000 bytes, so the writer returns -1 on the way, which `checkSink`
    // turns into the message.
    EXPECT_FALSE(print(setup, 1, 2000));
    EXPECT_THAT(logged, HasSubstr("Disk full?"));
    // The print mode has 8 bits a sample, so `select` refuses this job before there is a packer.
    EXPECT_FALSE(print({.model = model, .options = setup.options, .bits = 16}));
    EXPECT_THAT(logged, HasSubstr("bpp mismatch 16 is not equal to 8"));
    EXPECT_TRUE(print({.model = model})) << "options that were stored before the papers came";
    // This comes last, as it removes a file that the jobs above rely on. The setup is the one that
    // has just printed, so the missing file alone makes it fail.
    std::filesystem::remove(papersOf(model, "").of_model);
    EXPECT_FALSE(print({.model = model}));
    EXPECT_THAT(logged, HasSubstr("No PrinterInfo available"));
    expectNothingOpen();
}

}  // namespace
