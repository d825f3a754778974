/*
 * Four tables say which stages a page can pass, and small tests say whether a row applies. A row
 * joins a stage's Init, its test and a name; the test sees only the job and the page setup, not
 * the page or the other rows. Rows that replace each other therefore rely on tests that can't both
 * hold, and a change to one needs a look at its partner. A few tests also depend on marker files,
 * imaging settings or the output driver's flags.
 */
#include "shared/render/stages/tables.h"

#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/imaging_settings.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"

#include <filesystem>

static int PipelineAlwaysRequired(const KXJOB&, const PAGESETUP&) { return 1; }

// The exact opposite of the next test, so a table with both rows converts to one depth. The
// imaging table has this row alone and makes no conversion when the option is on.
static int PipelineCheck16BitDisabled(const KXJOB&, const PAGESETUP& pagesetup)
{
    return !(pagesetup.options3 & OPTION3_16BIT);
}
static int PipelineCheck16BitEnabled(const KXJOB&, const PAGESETUP& pagesetup)
{
    return (pagesetup.options3 & OPTION3_16BIT) != 0;
}
static int PipelineCheckForMirror(const KXJOB&, const PAGESETUP& pagesetup)
{
    return (pagesetup.options1 & OPTION1_MIRROR) != 0;
}
static int PipelineCheckForNegative(const KXJOB&, const PAGESETUP& pagesetup)
{
    return (pagesetup.options1 & OPTION1_NEGATIVE) != 0;
}

// The path is relative to the working directory and looked up at each call, so a new marker counts
// from the next call on. With the error code a failed lookup gives false instead of an exception,
// and the preview stays on.
static bool exists(const char* marker)
{
    std::error_code ignored;
    return std::filesystem::exists(marker, ignored);
}
static int PipelineCheckImagedPreview(const KXJOB&, const PAGESETUP&) { return !exists("etc/disable_imaged_preview"); }
// A chart gets a preview only if haveDevicecolourCalcheckChart holds, which is asked for charts
// alone.
static int PipelineCheckRenderedPreview(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !exists("etc/disable_rendered_preview") &&
           (!isCalcheckChart(job) || haveDevicecolourCalcheckChart(pagesetup));
}

// The option without a list of effects isn't enough, so the stage can count on at least one entry.
static int PipelineCheckForRenderEffect(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !isCalcheckChart(job) && pagesetup.options2 & OPTION2_RENDER_EFFECTS && !pagesetup.render_effects.empty();
}

// Screen printing takes single plates; a nested Draxel sheet for it is finished already.
static int PipelineCheckForScreenPrintingMode(const KXJOB&, const PAGESETUP& pagesetup)
{
    return (pagesetup.options2 & OPTION2_SCREENPRINT) != 0;
}
static int PipelineCheckForScreenPrintingModeNotDraxel(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return pagesetup.options2 & OPTION2_SCREENPRINT && !isDraxelScreenprintSJOB(job);
}
// Together with the test above this gives three outcomes: screen printing on, off, or a Draxel
// sheet for screen printing, for which both are 0 and neither colour stage runs.
static int PipelineCheckForScreenPrintingModeOffNotDraxel(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !(pagesetup.options2 & OPTION2_SCREENPRINT) && !isDraxelScreenprintSJOB(job);
}

static int PipelineCheckForScreening(const KXJOB&, const PAGESETUP& pagesetup)
{
    return pagesetupWillScreen(pagesetup);
}
// A stored paper profile, or one of the driver's own, may limit the inks that a maker's module screens.
static bool hasPaperProfile(const PAGESETUP& pagesetup)
{
    if (pagesetup.paper_profile_key.isSet()) return true;
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByPagesetup(pagesetup);
    return info && info->flags & OUTPUTDRIVER_PAPER_PROFILE;
}
// Shuts out PipelineCheckForScreening, so a page is either screened here or limited in its inks,
// and without a paper profile perhaps neither.
static int PipelineCheckForMaxCoverage(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !pagesetupWillScreen(pagesetup) && !isDraxelScreenprintSJOB(job) && hasPaperProfile(pagesetup);
}
static int PipelineCheckForMaxCoverageNotDraxel(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !isDraxelKXJOB(job) && PipelineCheckForMaxCoverage(job, pagesetup);
}

static int PipelineCheckForNColourInput(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !(pagesetup.options2 & OPTION2_SCREENPRINT) && !(job.flags & JOB_ICC_TARGET) &&
           hasMulticolourProfile(pagesetup) && (!isCalcheckChart(job) || haveDevicecolourCalcheckChart(pagesetup));
}
static int PipelineCheckForNColour(const KXJOB&, const PAGESETUP& pagesetup)
{
    return pagesetup.colourspace == CS_NCOLOUR;
}
static int PipelineCheckForNColourNotDraxel(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !isDraxelKXJOB(job) && pagesetup.colourspace == CS_NCOLOUR;
}

// In the main table this row stands between colourspace and its screen printing counterpart, so
// for screen printing the file shows the plate before its tone curve.
static int PipelineCheckForEtcDump_After_Colourspace_PipelineFile(const KXJOB&, const PAGESETUP&)
{
    return imagingSettings().dump_colours;
}
static int PipelineCheckForEtcDump_After_Screening_PipelineFile(const KXJOB&, const PAGESETUP& pagesetup)
{
    return imagingSettings().dump_screening && pagesetupWillScreen(pagesetup);
}

// An unknown driver gets 8 bits. One that takes dots or 16 bits gets the lines at the depth they
// have by then.
static int PipelinePrinter8BitOnly(const KXJOB&, const PAGESETUP& pagesetup)
{
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByPagesetup(pagesetup);
    return !info || !(info->flags & (OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_16BIT));
}

// Exactly one of these three holds for any job.
static int PipelineCheckNestingOn(const KXJOB& job, const PAGESETUP&) { return (job.flags & JOB_NEST) != 0; }
// Nesting wins over duplex: a job with both flags goes to the nesting file. OPTION3_NESTING or a
// Draxel job turns duplex off as well, and without JOB_NEST the page then goes to the printer.
static int PipelineCheckDuplexingOn(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !isDraxelKXJOB(job) && !(job.flags & JOB_NEST) && !(pagesetup.options3 & OPTION3_NESTING) &&
           job.flags2 & JOB2_DUPLEX;
}
// Defined as neither of the others, so that a new condition in one of them can't leave a page
// without an ending.
static int PipelineCheckNestingAndDuplexingOff(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !PipelineCheckNestingOn(job, pagesetup) && !PipelineCheckDuplexingOn(job, pagesetup);
}

// clang-format off
static constexpr STAGEROW imaging_rows[] = {
    {ifilterInit,               PipelineAlwaysRequired,                                          "ifilter"},
    {convertTo8BitInit,         PipelineCheck16BitDisabled,                                      "convertTo8Bit"},
    {mirrorInit,                PipelineCheckForMirror,                                          "mirror"},
    {negativeInit,              PipelineCheckForNegative,                                        "negative"},
    {previewInit,               PipelineCheckImagedPreview,                                      "image thumbnail"},
    {calculateInkUsageInit,     PipelineAlwaysRequired,                                          "inkUsage"},
    {ovsepsOutputInit,          PipelineAlwaysRequired,                                          "ovsepsOutput"},
};

// Converts to 8 bits whatever the setup says and passes by mirror, negative and ink count.
static constexpr STAGEROW asset_rows[] = {
    {ifilterInit,               PipelineAlwaysRequired,                                          "ifilter"},
    {convertTo8BitInit,         PipelineAlwaysRequired,                                          "convertTo8Bit"},
    {previewInit,               PipelineCheckImagedPreview,                                      "image thumbnail"},
    {ovsepsOutputInit,          PipelineAlwaysRequired,                                          "ovsepsOutput"},
};

// The order matters. Effects come before the preview so that it shows them. For screen printing
// the tone curve goes on first, then the dots are made, then screenprint spreads the film over the
// inks. convertTo8Bit stands here twice: early for the working depth, late for a driver that can't
// take 16 bits. The three endings must stay last, as tables_test looks for them in the last three
// rows.
static constexpr STAGEROW rendering_rows[] = {
    {ovsepsInputInit,           PipelineAlwaysRequired,                                          "ovsepsInput"},
    {convertTo8BitInit,         PipelineCheck16BitDisabled,                                      "convertTo8Bit"},
    {convertTo16BitInit,        PipelineCheck16BitEnabled,                                       "convertTo16Bit"},
    {renderEffectInit,          PipelineCheckForRenderEffect,                                    "renderEffect"},
    {printPreviewInit,          PipelineCheckRenderedPreview,                                    "printPreview"},
    {NColourShufflePlatesInit,  PipelineCheckForNColourInput,                                    "NColourShufflePlatesInit"},
    {colourspaceInit,           PipelineCheckForScreenPrintingModeOffNotDraxel,                  "colourspace"},
    {ovsepsDumpPipelineInit,    PipelineCheckForEtcDump_After_Colourspace_PipelineFile,          "ovsepsDumpPipelineInit"},
    {colourspaceScreenprintInit, PipelineCheckForScreenPrintingModeNotDraxel,                    "colourspaceScreenprinting"},
    {screeningInit,             PipelineCheckForScreening,                                       "screening"},
    {screenprintInit,           PipelineCheckForScreenPrintingModeNotDraxel,                     "screenprinting"},
    {maxCoverageInit,           PipelineCheckForMaxCoverageNotDraxel,                            "maxCoverage"},
    {calculateInkUsageInit,     PipelineAlwaysRequired,                                          "inkUsage"},
    {NColourShuffleInit,        PipelineCheckForNColourNotDraxel,                                "NColourShuffleInit"},
    {ovsepsDumpPipelineInit,    PipelineCheckForEtcDump_After_Screening_PipelineFile,            "ovsepsDumpPipelineInit"},
    {convertTo8BitInit,         PipelinePrinter8BitOnly,                                         "convertTo8Bit"},
    {printerInit,               PipelineCheckNestingAndDuplexingOff,                             "printer"},
    {nestingInit,               PipelineCheckNestingOn,                                          "nesting"},
    {duplexingInit,             PipelineCheckDuplexingOn,                                        "duplexing"},
};

// No colourspace, depth or effect rows, and the printer is the only ending. The screen printing
// rows use the test without the Draxel exception, which would be 0 for a Draxel sheet in screen
// printing.
static constexpr STAGEROW draxel_rendering_rows[] = {
    {ovsepsInputInit,           PipelineAlwaysRequired,                                          "ovsepsInput"},
    {printPreviewInit,          PipelineCheckRenderedPreview,                                    "printPreview"},
    {ovsepsDumpPipelineInit,    PipelineCheckForEtcDump_After_Colourspace_PipelineFile,          "ovsepsDumpPipelineInit"},
    {colourspaceScreenprintInit, PipelineCheckForScreenPrintingMode,                             "colourspaceScreenprinting"},
    {screeningInit,             PipelineCheckForScreening,                                       "screening"},
    {screenprintInit,           PipelineCheckForScreenPrintingMode,                              "screenprinting"},
    {maxCoverageInit,           PipelineCheckForMaxCoverage,                                     "maxCoverage"},
    {calculateInkUsageInit,     PipelineAlwaysRequired,                                          "inkUsage"},
    {NColourShuffleInit,        PipelineCheckForNColour,                                         "NColourShuffleInit"},
    {ovsepsDumpPipelineInit,    PipelineCheckForEtcDump_After_Screening_PipelineFile,            "ovsepsDumpPipelineInit"},
    {printerInit,               PipelineAlwaysRequired,                                          "printer"},
};
// clang-format on

const std::span<const STAGEROW> imaging_pipeline = imaging_rows;
// Constants at namespace scope are private to their source by default; the extern declarations in
// tables.h make these visible, so that include has to stay. The spans take their length from the
// arrays.
const std::span<const STAGEROW> asset_pipeline = asset_rows;
const std::span<const STAGEROW> rendering_pipeline = rendering_rows;
const std::span<const STAGEROW> draxel_rendering_pipeline = draxel_rendering_rows;
