/*
 * Checks which rows of the rendering table apply, by calling their tests and collecting the names,
 * without building a stage. One test changes a plain job or setup in one respect at a time and
 * compares the names that go and come with the plain list. The other runs through the combinations
 * of nesting, duplex and Draxel and wants one ending each time.
 */
#include "shared/render/stages/tables.h"

#include "tests/support/render_fixture.h"

#include <fstream>
#include <functional>

namespace {

class Tables : public Installation {
protected:
    std::vector<std::string> stages(std::span<const STAGEROW> table, const KXJOB& job, const PAGESETUP& pagesetup)
    {
        std::vector<std::string> names;
        for (const STAGEROW& row : table)
            if (row.required(job, pagesetup)) names.push_back(row.name);
        return names;
    }
};

using NAMES = std::vector<std::string>;

// A name goes as often as the others hold it.
NAMES without(NAMES names, const NAMES& others)
{
    // Removes one occurrence for each entry: from convertTo8Bit, printer, convertTo8Bit a single
    // convertTo8Bit takes the first and leaves the second. The 16-bit case needs this, since only
    // one of its two conversions goes.
    for (const std::string& other : others)
        if (const auto found = std::ranges::find(names, other); found != names.end()) names.erase(found);
    return names;
}

}  // namespace

TEST_F(Tables, stagesFollowTheSetup)
{
    const struct {
        const char* what;
        std::function<void(KXJOB&, PAGESETUP&)> change;
        NAMES gone, come;
    } cases[] = {
        {"16 bits", [](KXJOB&, PAGESETUP& p) { p.options3 |= OPTION3_16BIT; }, {"convertTo8Bit"}, {"convertTo16Bit"}},
        {"screening", [](KXJOB&, PAGESETUP& p) { p.screening_method = 3; }, {}, {"screening"}},
        {"half a profile key", [](KXJOB&, PAGESETUP& p) { p.paper_profile_key.low = 1; }, {}, {}},
        {"a profile key",
         [](KXJOB&, PAGESETUP& p) {
             p.paper_profile_key = KXKEY_ELEMENT{1, 1};
         },
         {},
         {"maxCoverage"}},
        {"screen printing",
         [](KXJOB&, PAGESETUP& p) { p.options2 |= OPTION2_SCREENPRINT; },
         {"colourspace"},
         {"colourspaceScreenprinting", "screenprinting"}},
        {"N-colour", [](KXJOB&, PAGESETUP& p) { p.colourspace = CS_NCOLOUR; }, {}, {"NColourShuffleInit"}},
        {"effects without a list", [](KXJOB&, PAGESETUP& p) { p.options2 |= OPTION2_RENDER_EFFECTS; }, {}, {}},
        {"effects",
         [](KXJOB&, PAGESETUP& p) {
             p.options2 |= OPTION2_RENDER_EFFECTS;
             p.render_effects.resize(1);
         },
         {},
         {"renderEffect"}},
        {"nesting", [](KXJOB& j, PAGESETUP&) { j.flags |= JOB_NEST; }, {"printer"}, {"nesting"}},
        {"duplex", [](KXJOB& j, PAGESETUP&) { j.flags2 |= JOB2_DUPLEX; }, {"printer"}, {"duplexing"}},
        {"duplex, nesting refused",
         [](KXJOB& j, PAGESETUP& p) {
             // The setup's nesting option switches duplexing off, so the printer stays and nothing
             // changes.
             j.flags2 |= JOB2_DUPLEX;
             p.options3 |= OPTION3_NESTING;
         },
         {},
         {}},
        {"a chart of L*a*b* colours",
         [](KXJOB& j, PAGESETUP&) { j.flags2 |= JOB2_CALCHECK_CHART; },
         {"printPreview"},
         {}},
    };
    const KXJOB plain_job;
    const PAGESETUP plain = pagesetup("contone");
    const NAMES usual = stages(rendering_pipeline, plain_job, plain);
    // The only place that checks the order of the stages, as without compares names regardless of
    // position. The second convertTo8Bit is there because the contone driver takes neither dots
    // nor 16 bits.
    EXPECT_EQ(usual, (NAMES{"ovsepsInput", "convertTo8Bit", "printPreview", "colourspace", "inkUsage", "convertTo8Bit",
                            "printer"}));
    for (const auto& c : cases) {
        KXJOB job = plain_job;
        PAGESETUP copy = plain;
        c.change(job, copy);
        const NAMES names = stages(rendering_pipeline, job, copy);
        EXPECT_EQ(without(usual, names), c.gone) << c.what;
        EXPECT_EQ(without(names, usual), c.come) << c.what;
    }
    // The unnamed stream closes at the end of its statement, so the marker exists for the next
    // line. It comes last because the cases above expect the preview.
    std::ofstream("etc/disable_rendered_preview");
    EXPECT_EQ(without(usual, stages(rendering_pipeline, plain_job, plain)), NAMES{"printPreview"});
}

TEST_F(Tables, aPageEndsInExactlyOnePlace)
{
    PAGESETUP copy = pagesetup("contone");
    KXJOB job;
    for (unsigned bits = 0; bits < 16; ++bits) {
        job.flags = bits & 1 ? unsigned(JOB_NEST) : 0u;
        job.flags2 = bits & 2 ? unsigned(JOB2_DUPLEX) : 0u;
        copy.options3 = bits & 4 ? unsigned(OPTION3_NESTING) : 0u;
        // The frame isn't removed again, which fits because bit 3 stays set from 8 to 15.
        if (bits & 8) job.draxel_frame.emplace();
        // Takes the endings by position, so a row added below them has to change this number.
        const auto last = rendering_pipeline.last(3);
        EXPECT_EQ(stages(last, job, copy).size(), 1u) << bits;
    }
}
