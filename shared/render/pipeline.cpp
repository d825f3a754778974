/*
 * Pulls a page through a chain of stages. The constructor picks rows of the table, initPage builds
 * a stage from each row that is still required, and runPage, which needs those stages, moves the
 * lines, joins the parts of sum stages and calls PostPage. LINELOOP takes the stages up to the
 * last that waits or is offset from its producer, one line at a time; the stages behind them work
 * on blocks, which KXPipeline hands from step to step.
 */
#include "shared/render/stage.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/threads/parallel.h"
#include "shared/render/render_job.h"

#include <algorithm>
#include <thread>

// Size, resolution and flags pass on with the copy, and the producer's output format is what this
// stage reads. only_looks and may_wait describe a stage itself and mustn't be inherited.
void CopyRenderPipelineParameters(RENDEROBJECT& stage, const RENDEROBJECT& producer)
{
    stage = producer;
    stage.input = producer.output;
    stage.only_looks = stage.may_wait = false;
}

RIPJOBPAGE pageOfStage(const RENDEROBJECT& stage, RIPJOBPAGETYPE type)
{
    RIPJOBPAGE page;
    page.type = type;
    page.width = stage.width;
    page.height = stage.height;
    page.x_resolution = stage.x_resolution;
    page.y_resolution = stage.y_resolution;
    return page;
}

void describeRenderedPage(RIPJOBPAGE& page, const RENDEROBJECT& stage, const KXJOB& job)
{
    if (const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED)) page.page_number = imaged->page_number;
    if (stage.flags & RENDER_PROFILE_USED && stage.input_page) {
        page.flags |= PAGEFLAG_ICC_USED;
        page.icc_profile_name = stage.input_page->icc_profile_name;
    }
}

// Rows that aren't required here are out for all later pages; initPage can leave out more but
// brings none back. rows_ points into `table`, which has to outlive the pipeline.
RENDERPIPELINE::RENDERPIPELINE(std::span<const STAGEROW> table, const KXJOB& job, const PAGESETUP& pagesetup, ABORTFLAG& abort)
    : abort_(abort)
{
    for (const STAGEROW& row : table)
        if (row.init && row.required(job, pagesetup)) rows_.push_back(&row);
}

// 0: the stages are ready; 1: the first stage has no height, so there is no page to run; -1: a
// stage failed or none was required. The stage that the same row made for the page before is
// handed to its init.
int RENDERPIPELINE::initPage(KXJOB& job, PAGESETUP& pagesetup)
{
    std::vector<std::unique_ptr<RENDEROBJECT>> earlier = std::exchange(stages, {});
    const std::vector<const STAGEROW*> earlier_rows = std::exchange(stage_rows_, {});

    RENDEROBJECT source;
    source.abort_flag = &abort_;
    const RENDEROBJECT* producer = &source;
    for (const STAGEROW* row : rows_) {
        if (!row->required(job, pagesetup)) continue;    // an input filter may have taken an option over
        const auto same = std::find(earlier_rows.begin(), earlier_rows.end(), row);
        source.name = row->name;
        std::unique_ptr<RENDEROBJECT> stage = row->init(*producer, job, pagesetup,
            same == earlier_rows.end() ? nullptr : std::move(earlier[same - earlier_rows.begin()]));
        if (!stage) return -1;

        // Without a screening method, a stage that changes the depth sets the bands of the paper
        // profile to its own output: from 8 bits to 1 they get 1 bit and 2 levels.
        if (stage->paper_profile && !pagesetup.screening_method && stage->input.width && stage->input.bits != stage->output.bits)
            for (PAPERPROFILEBAND& band : stage->paper_profile->bands) {
                band.bits = static_cast<std::uint16_t>(stage->output.bits);
                band.levels = 2;
            }
        producer = stage.get();
        stages.push_back(std::move(stage));
        // In step with `stages`: the index found here for a row picks its stage when the next page
        // begins.
        stage_rows_.push_back(row);
        if (!stages.front()->height) return 1;
    }
    return stages.empty() ? -1 : 0;
}

namespace {

constexpr int CANCELLED = 1;

// A stage as the driver calls it. Parts are those of a sum stage, one for each block.
struct LINK {
    RENDEROBJECT* stage;
    // read() tries pure, then ordered, and else takes `parts`, so a stage has to be of one of
    // these three kinds.
    const PURESTAGE* pure = nullptr;
    ORDEREDSTAGE* ordered = nullptr;
    std::vector<std::unique_ptr<SUMSTAGE::PART>>* parts = nullptr;

    // 0, 1 (no line yet) or negative after logging.
    int read(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line, std::size_t block) const
    {
        const int result = pure ? pure->ReadScanline(input, output, line)
                         : ordered ? ordered->ReadScanline(input, output, line)
                                   : (*parts)[block]->add(input, line);
        return checked(result, line);
    }
    int readBlock(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned first) const
    {
        ordered->lines_done = first;
        const int result = ordered->ReadBlock(input, output, first);
        return checked(result, ordered->lines_done);
    }
    // A positive result is passed on from a stage that may wait, and is a failure from others.
    // After an abort the failure isn't logged, as the stop accounts for it.
    int checked(int result, unsigned line) const
    {
        if (result == 0 || (result > 0 && stage->may_wait)) return result;
        if (!*stage->abort_flag) KXLOG(LOG_LEVEL_ERROR, "failed to readscanline %d from %s", static_cast<int>(line), stage->name.c_str());
        return -1;
    }
    // A sum stage or one that only looks has no line of its own; the next stage reads what this
    // one has read.
    bool writes() const { return !parts && !stage->only_looks; }
};

SCANLINEBUF view(SCANLINEBUF format, std::uint8_t* pixels, unsigned lines = 1)
{
    format.pixels = pixels;
    format.lines = lines;
    return format;
}

void clearFrom(const SCANLINEBUF& block, unsigned first)
{
    for (unsigned i = first; i < block.lines; ++i) {
        SCANLINEBUF line = block.line(i);
        scanlinebufClear(line);
    }
}

std::unique_ptr<SCANLINEBUF> allocate(std::size_t bytes)
{
    SCANLINEBUF format;
    format.width = static_cast<unsigned>(bytes);
    return scanlinebufAlloc(format);
}

// Lines one after the other, through stages that may start before their producers or want several lines for one.
// A stage that has given all its lines, or does not yet start, shows empty ones.
class LINELOOP {
public:
    LINELOOP(std::span<const LINK> links, const ABORTFLAG& abort) : links_(links), abort_(abort), places_(links.size())
    {
        for (std::size_t i = 0; i < links.size(); ++i) {
            const RENDEROBJECT& stage = *links[i].stage;
            passes_ = std::max(passes_, stage.height);
            least_offset_ = std::min(least_offset_, stage.y_offset);
            if (!links[i].writes()) continue;
            last_writer_ = i;
            places_[i].memory = allocate(stage.output.bytes_per_line());
        }
    }

    // The next line of the last stage. 0: it is in `to`, unless that has no pixels; 1: there is none; negative: a stage failed.
    int next(const SCANLINEBUF& to)
    {
        // A pass that ends at a waiting stage isn't counted and begins again at the source with a
        // further line. The caller hears nothing of passes in which the last stage gave no line:
        // the loop goes on until it has one.
        while (pass_ < passes_) {
            bool full = true, given = false;
            SCANLINEBUF input;
            for (std::size_t i = 0; i < links_.size(); ++i) {
                const RENDEROBJECT& stage = *links_[i].stage;
                PLACE& place = places_[i];
                SCANLINEBUF output = !links_[i].writes() ? input
                                   : view(stage.output, i == last_writer_ && to.pixels ? to.pixels : place.memory->pixels);
                given = false;
                // visits counts the passes that reach the stage. With offsets -3 and 0,
                // least_offset_ is -3: the first stage begins at once (-3 < -3 is false), the
                // other shows three empty lines and begins at visit 3. The cast keeps the sum
                // signed.
                if (static_cast<int>(place.visits++) + least_offset_ < stage.y_offset || place.lines == stage.height) {
                    if (links_[i].writes()) scanlinebufClear(output);
                } else {
                    const int result = links_[i].read(input, output, place.lines, 0);
                    if (abort_) return -1;
                    if (result < 0) return result;
                    if (result > 0) {
                        // Once the source is through, a waiting stage may still draw its last
                        // lines from empty input. After more refusals than it has lines it is
                        // taken to give none, which keeps the loop from running forever.
                        if (places_[0].lines == links_[0].stage->height && ++place.asked > stage.height) {
                            KXLOG(LOG_LEVEL_ERROR, "%s gives no line after the end of the page", stage.name.c_str());
                            return -1;
                        }
                        full = false;
                        break;
                    }
                    ++place.lines;
                    given = true;
                }
                input = output;
            }
            pass_ += full;
            if (given) return 0;
        }
        return 1;
    }

private:
    struct PLACE {
        std::unique_ptr<SCANLINEBUF> memory;
        unsigned visits = 0, lines = 0;
        unsigned asked = 0;              // for lines after the source's last
    };
    std::span<const LINK> links_;
    const ABORTFLAG& abort_;
    std::vector<PLACE> places_;
    std::size_t last_writer_ = 0;
    unsigned pass_ = 0, passes_ = 0;
    int least_offset_ = 0;
};

// Some lines on their way. A step reads `lines` and leaves its own in the other memory.
struct BLOCK {
    // Picks the block's own part in a sum stage, so blocks in work together never add to the same
    // one.
    std::size_t number = 0;
    std::unique_ptr<SCANLINEBUF> memory[2];
    int current = 0;
    unsigned first = 0;
    SCANLINEBUF lines;

    SCANLINEBUF other(const SCANLINEBUF& format) { return view(format, memory[!current]->pixels, lines.lines); }
    void become(const SCANLINEBUF& output) { current = !current, lines = output; }
    unsigned within(unsigned height) const { return first < height ? std::min(lines.lines, height - first) : 0; }
};

// Stages that need no order: line by line through all of them, so that a line stays in the core's cache.
int runLinks(std::span<const LINK> run, BLOCK& block, std::size_t widest)
{
    // The last writer puts its lines straight into the block's other memory. Those before it take
    // turns with two scratch lines, so that none writes over the line it reads. `widest` has to
    // hold a line of each.
    const auto last = std::find_if(run.rbegin(), run.rend(), [](const LINK& link) { return link.writes(); });
    const LINK* const writer = last == run.rend() ? nullptr : &*last;
    const SCANLINEBUF target = writer ? block.other(writer->stage->output) : block.lines;
    SCRATCH scratch;
    std::uint8_t* const between[2] = {scratch.bytes(widest), scratch.bytes(widest)};

    for (unsigned i = 0; i < block.lines.lines; ++i) {
        SCANLINEBUF input = block.lines.line(i);
        int side = 0;
        for (const LINK& link : run) {
            SCANLINEBUF output = !link.writes() ? input : &link == writer ? target.line(i) : view(link.stage->output, between[side = !side]);
            if (block.first + i < link.stage->height) {
                if (const int result = link.read(input, output, block.first + i, block.number)) return result;
            } else if (link.writes()) {
                scanlinebufClear(output);
            }
            input = output;
        }
    }
    if (writer) block.become(target);
    return 0;
}

// The stage sees just the lines within its height; the rest of its block is cleared, so that later
// stages still get the same number of lines.
int runOrdered(const LINK& link, BLOCK& block)
{
    const SCANLINEBUF target = link.writes() ? block.other(link.stage->output) : block.lines;
    const unsigned lines = block.within(link.stage->height);
    if (lines) {
        SCANLINEBUF input = block.lines, output = target;
        input.lines = output.lines = lines;
        if (const int result = link.readBlock(input, output, block.first)) return result;
    }
    if (link.writes()) {
        clearFrom(target, lines);
        block.become(target);
    }
    return 0;
}

}   // namespace

int RENDERPIPELINE::runLines(KXJOB& job)
{
    std::vector<LINK> links;
    parts_.clear();
    parts_.resize(stages.size());
    // The most blocks that can be in work, and so the parts that a sum stage needs: 8 processors
    // make 18.
    const std::size_t blocks = 2 * std::max(1u, std::thread::hardware_concurrency()) + 2;
    for (std::size_t i = 0; i < stages.size(); ++i) {
        LINK link{.stage = stages[i].get()};
        if (const auto* sum = dynamic_cast<SUMSTAGE*>(link.stage)) {
            for (std::size_t block = 0; block < blocks; ++block) parts_[i].push_back(sum->createPart());
            link.parts = &parts_[i];
        }
        link.pure = dynamic_cast<PURESTAGE*>(link.stage);
        link.ordered = dynamic_cast<ORDEREDSTAGE*>(link.stage);
        links.push_back(link);
    }

    // Everything up to the last stage that waits for lines or begins before its producer goes line by line.
    std::size_t single = 1;
    // The last stage that matches decides: if the third of five may wait, `single` is 3 and the
    // last two run in blocks.
    for (std::size_t i = 1; i < links.size(); ++i)
        if (line_by_line || stages[i]->may_wait || stages[i]->y_offset != stages[i - 1]->y_offset) single = i + 1;
    LINELOOP loop(std::span<const LINK>(links).first(single), abort_);
    unsigned height = 0;                 // a stage may add lines below those of its producer, which then shows empty ones
    for (std::size_t i = single - 1; i < stages.size(); ++i) height = std::max(height, stages[i]->height);

    const unsigned interval = std::max(1u, static_cast<unsigned>(std::max(0.0, stages.front()->y_resolution)));
    unsigned done = 0;
    const auto progress = [&](unsigned lines) {
        if (!done || done / interval != (done + lines) / interval) KXUpdateJobProgress(job, (done + lines) * 100.0 / height);
        done += lines;
    };
    const auto complete = [&](std::size_t stage, unsigned lines) {
        if (abort_ || lines >= stages[stage]->height) return 0;
        KXLOG(LOG_LEVEL_ERROR, "%s gave %u of %u lines", stages[stage]->name.c_str(), lines, stages[stage]->height);
        return -1;
    };
    if (single == links.size()) {
        int result = 0;
        while (!(result = loop.next({}))) progress(1);
        return result < 0 ? result : complete(single - 1, done);
    }

    std::size_t widest = 0;
    for (std::size_t i = single - 1; i < stages.size(); ++i) widest = std::max(widest, stages[i]->output.bytes_per_line());
    std::size_t together = 1;
    for (const LINK& link : links) together = std::max<std::size_t>(together, link.ordered ? link.ordered->block_lines : 1);
    // About 256 KB of the widest line, at most 64 lines, cut to a multiple of the largest
    // block_lines: 20,000 bytes a line give 13, with a block_lines of 4 then 12. std::clamp needs
    // `together` to be no more than 64.
    const std::size_t wanted = std::clamp<std::size_t>(256 * 1024 / std::max<std::size_t>(1, widest), together, 64);
    const unsigned lines = static_cast<unsigned>(wanted - wanted % together);
    std::vector<BLOCK> in_work(std::min<std::size_t>(blocks, (height + lines - 1) / lines));
    for (std::size_t i = 0; i < in_work.size(); ++i) {
        in_work[i].number = i;
        for (auto& memory : in_work[i].memory) memory = allocate(lines * widest);
    }

    const RENDEROBJECT& first = *stages[single - 1];
    unsigned filled = 0;
    int fill_result = 0;
    // Gives blocks in page order, as `filled` is where the next one begins. False ends the supply:
    // at the page's end, after an abort or after a failure, which fill_result keeps.
    const auto fill = [&](BLOCK& block) {
        if (abort_ || filled == height) return false;
        block.first = filled;
        block.lines = view(first.output, block.memory[block.current]->pixels, std::min(lines, height - filled));
        const unsigned wanted = block.within(first.height);
        unsigned count = 0;
        if (single == 1 && links[0].ordered && wanted) {
            SCANLINEBUF source = block.lines;
            source.lines = count = wanted;
            fill_result = links[0].readBlock({}, source, filled);
        } else {
            while (count < wanted && !(fill_result = loop.next(block.lines.line(count)))) ++count;
            if (count < wanted && fill_result > 0) fill_result = complete(single - 1, filled + count);
        }
        clearFrom(block.lines, count);
        filled += block.lines.lines;
        return fill_result == 0 && !abort_;
    };

    std::vector<KXSTEP<BLOCK>> steps;
    // An ordered stage gets a step to itself; neighbours without order share one, so that runLinks
    // can take a line through all of them at once.
    for (std::size_t i = single; i < links.size();) {
        std::size_t end = i + 1;
        if (!links[i].ordered)
            while (end < links.size() && !links[end].ordered) ++end;
        const std::span<const LINK> run = std::span<const LINK>(links).subspan(i, end - i);
        steps.push_back({.ordered = links[i].ordered != nullptr, .run = [this, run, widest](BLOCK& block) {
            if (abort_) return CANCELLED;
            return run[0].ordered ? runOrdered(run[0], block) : runLinks(run, block, widest);
        }});
        i = end;
    }
    // Ordered, as `done` is a plain counter that threads mustn't change together.
    steps.push_back({.ordered = true, .run = [&](BLOCK& block) {
        progress(block.lines.lines);
        return 0;
    }});
    const int result = KXPipeline<BLOCK>(in_work, fill, steps);
    // When the steps themselves went well, a failure of `fill` still has to show.
    return result ? result : fill_result;
}

int RENDERPIPELINE::runPage(KXJOB& job)
{
    const int result = runLines(job);
    // Asked before `result`, since a stage that was stopped may report a failure too.
    if (abort_) return CANCELLED;
    if (result) return -1;
    for (std::size_t i = 0; i < stages.size(); ++i) {
        // The parts are joined before the stage's own PostPage and those of later stages, so that
        // these find the whole sum.
        if (auto* sum = dynamic_cast<SUMSTAGE*>(stages[i].get()))
            if (sum->join(parts_[i]) < 0) return -1;
        if (stages[i]->PostPage() < 0) return -1;
        if (abort_) return CANCELLED;
    }
    return 0;
}
