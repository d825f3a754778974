// Chains of small stages. Each gives the same bytes in blocks on all cores as line by line.

#include "shared/render/pipeline/stage.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>

namespace {

// A source line takes 6000 bytes and 256 KiB hold 43 of them, so the page spans many blocks.
constexpr unsigned WIDTH = 3000, HEIGHT = 700;

int always(const KXJOB&, const PAGESETUP&) { return 1; }

struct OUTCOME {
    int result = 0;
    std::vector<std::uint8_t> bytes;  // every line that the last stage saw
    std::uint64_t sum = 0;
    bool operator==(const OUTCOME&) const = default;
};
// Filled by Sink and by Total::join() and reset by run(), so only one chain may run at a time.
OUTCOME outcome;  // of the chain that runs

// Two planes with a line's own pattern.
struct Source final : ORDEREDSTAGE {
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF& output, unsigned line) override
    {
        EXPECT_EQ(line, next_++);
        // The factor 7 is odd, so lines less than 256 apart differ and a swapped line shows. The
        // planes climb by 3 and 4 a pixel, which tells them apart.
        for (unsigned channel = 0; channel < 2; ++channel)
            for (unsigned x = 0; x < output.width; ++x)
                output.plane(channel)[x] = static_cast<std::uint8_t>(1 + x * (channel + 3) + line * 7);
        return 0;
    }
    unsigned next_ = 0;
};
template <unsigned Height>
STAGEINIT source = [](const RENDEROBJECT& producer, KXJOB&, PAGESETUP&, std::unique_ptr<RENDEROBJECT> earlier) {
    auto stage = std::make_unique<Source>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->width = stage->output.width = WIDTH;
    stage->output.channels = 2;
    // The first page gets no earlier stage and has lines; the second gets the stage from before
    // and so has height 0, on which initPage() returns 1.
    stage->height = earlier ? 0 : Height;
    stage->y_resolution = 100;
    return std::unique_ptr<RENDEROBJECT>(std::move(stage));
};

template <class Stage>
STAGEINIT plain = [](const RENDEROBJECT& producer, KXJOB&, PAGESETUP&, std::unique_ptr<RENDEROBJECT>) {
    auto stage = std::make_unique<Stage>();
    CopyRenderPipelineParameters(*stage, producer);
    // Must follow the copy, which would otherwise undo what change() sets.
    stage->change();
    return std::unique_ptr<RENDEROBJECT>(std::move(stage));
};

struct Tint final : PURESTAGE {
    void change() {}
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        for (std::size_t i = 0; i < input.bytes_per_line(); ++i) output.pixels[i] = input.pixels[i] ^ 0x55;
        return 0;
    }
};
struct Chart final : PURESTAGE {  // adds lines below the page
    void change() { height += 90; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        // On the page the input is inverted. Below it the input should be empty and is added in,
        // so that a leftover line would show in the bytes.
        for (std::size_t i = 0; i < input.bytes_per_line(); ++i)
            output.pixels[i] =
                static_cast<std::uint8_t>(line < HEIGHT ? 255 - input.pixels[i] : line + i + input.pixels[i]);
        return 0;
    }
};
struct SixteenBits final : PURESTAGE {
    // Lines grow from 6000 to 12000 bytes, so only 21 of them fit into the 256 KiB of a block.
    void change() { output.bits = 16; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        return scanlinebufCopy(output, input);
    }
};
struct ThirdPlane final : PURESTAGE {
    void change() { output.channels = 3; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        // The planes stand one after the other, so copying the input fills planes 0 and 1.
        std::copy_n(input.pixels, input.bytes_per_line(), output.pixels);
        std::fill_n(output.plane(2), output.width, static_cast<std::uint8_t>(line));
        return 0;
    }
};
struct Carry final : ORDEREDSTAGE {  // like error diffusion: a line depends on all before it
    void change() {}
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) override
    {
        // The carry goes from pixel to pixel and from one line into the next, so a line skipped or
        // taken out of order changes what follows.
        for (std::size_t i = 0; i < input.bytes_per_line(); ++i)
            carried_ = output.pixels[i] = static_cast<std::uint8_t>(input.pixels[i] + carried_ / 2);
        return 0;
    }
    unsigned carried_ = 0;
};
struct Total final : SUMSTAGE {
    struct Part final : PART {
        int add(const SCANLINEBUF& input, unsigned line) override
        {
            // The order of adding does not matter, so however the lines are split among parts, the
            // sum is the same. The line number goes in too, to make a wrong one show.
            total += line + std::accumulate(input.pixels, input.pixels + input.bytes_per_line(), std::uint64_t(0));
            return 0;
        }
        std::uint64_t total = 0;
    };
    void change() {}
    std::unique_ptr<PART> createPart() const override { return std::make_unique<Part>(); }
    int join(std::span<const std::unique_ptr<PART>> parts) override
    {
        for (const auto& part : parts) outcome.sum += static_cast<Part&>(*part).total;
        return 0;
    }
};
struct Margin final : ORDEREDSTAGE {  // two lines above the page, two below
    void change() { height += 4, y_offset = -2; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override
    {
        std::copy_n(input.pixels, input.bytes_per_line(), output.pixels);
        output.pixels[0] = static_cast<std::uint8_t>(line);
        return 0;
    }
};
struct Halve final : ORDEREDSTAGE {  // two lines become one
    void change() { height = (height + 1) / 2, may_wait = true; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) override
    {
        if ((odd_ = !odd_)) return 1;
        std::copy_n(input.pixels, input.bytes_per_line(), output.pixels);
        return 0;
    }
    bool odd_ = false;
};
struct NeverReady final : ORDEREDSTAGE {
    void change() { may_wait = true; }
    // With may_wait set no single answer counts as an error; the run ends only when the line loop
    // has asked more often than the stage has lines after the source's last one.
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF&, unsigned) override { return 1; }
};
struct FailsOnLine500 final : PURESTAGE {
    void change() { only_looks = true; }
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF&, unsigned line) const override { return line == 500 ? -1 : 0; }
};
struct CancelledOnLine300 final : ORDEREDSTAGE {
    void change() { only_looks = true; }
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF&, unsigned line) override
    {
        if (line == 300) *abort_flag = 1;
        return 0;
    }
};
struct Sink final : ORDEREDSTAGE {
    void change() { only_looks = true; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned line) override
    {
        EXPECT_EQ(line, next_++);
        outcome.bytes.insert(outcome.bytes.end(), input.pixels, input.pixels + input.bytes_per_line());
        return 0;
    }
    unsigned next_ = 0;
};

OUTCOME run(const std::vector<STAGEINIT>& stages, bool line_by_line)
{
    // Declared before the pipeline, which keeps pointers to the rows and so must be destroyed
    // first.
    std::vector<STAGEROW> table;
    for (const STAGEINIT init : stages) table.push_back({init, always, "test"});
    KXJOB job;
    PAGESETUP pagesetup;
    ABORTFLAG abort = 0;
    outcome = {};
    RENDERPIPELINE pipeline(table, job, pagesetup, abort);
    pipeline.line_by_line = line_by_line;
    EXPECT_EQ(pipeline.initPage(job, pagesetup), 0);
    outcome.result = pipeline.runPage(job);
    // This second call offers the stages of the first page to their rows, even after a failed or
    // cancelled run.
    EXPECT_EQ(pipeline.initPage(job, pagesetup), 1) << "the source has one page";
    return outcome;
}

}  // namespace

TEST(Pipeline, blocksGiveTheSameBytesAsSingleLines)
{
    // clang-format off
    const struct { const char* what; std::vector<STAGEINIT> stages; int result; std::size_t bytes; } cases[] = {
        {"no stage between",       {source<HEIGHT>, plain<Sink>}, 0, HEIGHT * WIDTH * 2},
        {"pure",                   {source<HEIGHT>, plain<Tint>, plain<ThirdPlane>, plain<Total>, plain<Sink>}, 0, HEIGHT * WIDTH * 3},
        {"a chart below the page", {source<HEIGHT>, plain<Tint>, plain<Carry>, plain<Chart>, plain<Total>, plain<Carry>, plain<Sink>}, 0, (HEIGHT + 90) * WIDTH * 2},
        {"pure and ordered",       {source<HEIGHT>, plain<Tint>, plain<Carry>, plain<Total>, plain<SixteenBits>, plain<Carry>, plain<Sink>}, 0, HEIGHT * WIDTH * 4},
        {"runs ahead",             {source<HEIGHT>, plain<Tint>, plain<Margin>, plain<ThirdPlane>, plain<Carry>, plain<Sink>}, 0, (HEIGHT + 4) * WIDTH * 3},
        {"swallows lines",         {source<HEIGHT>, plain<Halve>, plain<Tint>, plain<Total>, plain<Sink>}, 0, HEIGHT / 2 * WIDTH * 2},
        {"the last one swallows",  {source<HEIGHT>, plain<Tint>, plain<Halve>}, 0, 0},
        {"one line",               {source<1>, plain<Tint>, plain<Carry>, plain<Sink>}, 0, WIDTH * 2},
        {"never a line",           {source<HEIGHT>, plain<NeverReady>, plain<Sink>}, -1, 0},
    };
    // clang-format on
    for (const auto& c : cases) {
        // A chain that ends in the waiting stage runs line by line both times; the others use
        // blocks for what follows their head.
        const OUTCOME blocks = run(c.stages, false), lines = run(c.stages, true);
        EXPECT_EQ(blocks.result, c.result) << c.what;
        EXPECT_EQ(blocks.bytes.size(), c.bytes) << c.what;
        // Compares the sums too, for which the table gives no number.
        EXPECT_TRUE(blocks == lines) << c.what;
    }
}

TEST(Pipeline, endsOnFailureAndCancel)
{
    for (const bool line_by_line : {false, true}) {
        EXPECT_EQ(run({source<HEIGHT>, plain<Tint>, plain<FailsOnLine500>, plain<Sink>}, line_by_line).result, -1);
        EXPECT_LE(outcome.bytes.size(), 500 * WIDTH * 2);
        EXPECT_EQ(run({source<HEIGHT>, plain<CancelledOnLine300>, plain<Tint>, plain<Sink>}, line_by_line).result, 1);
        EXPECT_LE(outcome.bytes.size(), 364 * WIDTH * 2);
    }
}

// An effect with two lines more on both sides: the page's lines stand in the middle, empty ones around them.
TEST(Pipeline, producersWaitForAStageThatRunsAhead)
{
    const OUTCOME page = run({source<10>, plain<Sink>}, false),
                  framed = run({source<10>, plain<Margin>, plain<Sink>}, false);
    const std::size_t line = WIDTH * 2;
    ASSERT_EQ(framed.bytes.size(), 14 * line);
    for (unsigned i = 0; i < 14; ++i) {
        const std::uint8_t* const got = framed.bytes.data() + i * line;
        // Margin writes its line number into the first byte, so the comparisons below start at
        // byte 1.
        EXPECT_EQ(got[0], i);
        if (i >= 2 && i < 12) EXPECT_TRUE(std::equal(got + 1, got + line, page.bytes.data() + (i - 2) * line + 1)) << i;
        else EXPECT_TRUE(std::all_of(got + 1, got + line, [](std::uint8_t byte) { return byte == 0; })) << i;
    }
}
