/*
 * Builds the chain of stages for a page and carries its lines through it. initPage makes the
 * stages from table rows, each from its producer; runPage then moves the lines, joins the sums and
 * lets the stages finish, so it needs an initPage that returned 0. Stages that wait for lines or
 * start early are pulled line by line by LINELOOP, with all before them; BLOCKDRIVER passes whole
 * blocks through the rest, in order where a stage depends on earlier lines. One abort flag serves
 * the chain; a cancelled page ends with 1, a failed one with -1.
 */
#include "shared/render/pipeline/stage.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/threads/parallel.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <iterator>
#include <thread>

// Takes over everything from the producer, so that size, offset, resolution and abort flag travel
// down the chain. The output format starts out as the producer's; a stage that gives other lines
// must change it after this call, which would overwrite an earlier change.
void CopyRenderPipelineParameters(RENDEROBJECT& stage, const RENDEROBJECT& producer)
{
    stage = producer;
    stage.input = producer.output;
    // These two describe the producer's own behaviour. If inherited, a stage after one that waits
    // would also be allowed to give no line and would be drawn into the line-by-line part.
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
    if (const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED))
        page.page_number = imaged->page_number;
    if (stage.flags & RENDER_PROFILE_USED && stage.input_page) {
        page.flags |= PAGEFLAG_ICC_USED;
        page.icc_profile_name = stage.input_page->icc_profile_name;
    }
}

// A stage that changes the depth of contone lines changes that of their inks too.
static void followDepth(RENDEROBJECT& stage)
{
    if (!stage.paper_profile || !stage.input.width || stage.input.bits == stage.output.bits) return;
    for (PAPERPROFILEBAND& band : stage.paper_profile->bands) {
        band.bits = static_cast<std::uint16_t>(stage.output.bits);
        band.levels = 2;
    }
}

RENDERPIPELINE::RENDERPIPELINE(std::span<const STAGEROW> table, const KXJOB& job, const PAGESETUP& pagesetup,
                               ABORTFLAG& abort)
    : abort_(abort)
{
    // Rows are kept by address, so the table must outlive the pipeline.
    for (const STAGEROW& row : table)
        if (row.required(job, pagesetup)) rows_.push_back(&row);
}

// Returns 0 when the page is ready, 1 when the first stage has no lines, and -1 when a stage could
// not be made or none is needed. A stage of the last page is offered to the init of its own row;
// those not offered are destroyed on return.
int RENDERPIPELINE::initPage(KXJOB& job, PAGESETUP& pagesetup)
{
    std::vector<std::unique_ptr<RENDEROBJECT>> earlier = std::exchange(stages, {});
    const std::vector<const STAGEROW*> earlier_rows = std::exchange(stage_rows_, {});

    // The producer of the first stage, which brings the abort flag into the chain. It is gone
    // after this call, so the first stage must copy what it needs.
    RENDEROBJECT source;
    source.abort_flag = &abort_;
    const RENDEROBJECT* producer = &source;
    for (const STAGEROW* row : rows_) {
        if (!row->required(job, pagesetup)) continue;  // an input filter may have taken an option over
        // Matched by row and not by place, since a row skipped on either page shifts those after
        // it.
        const auto same = std::find(earlier_rows.begin(), earlier_rows.end(), row);
        source.name = row->name;
        std::unique_ptr<RENDEROBJECT> stage =
            row->init(*producer, job, pagesetup,
                      same == earlier_rows.end() ? nullptr : std::move(earlier[same - earlier_rows.begin()]));
        if (!stage) return -1;
        stage->name = row->name;

        if (!pagesetup.screening_method) followDepth(*stage);
        producer = stage.get();
        stages.push_back(std::move(stage));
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
    // Exactly one of the three must be set: read() falls through to parts when the other two are
    // null.
    const PURESTAGE* pure = nullptr;
    ORDEREDSTAGE* ordered = nullptr;
    std::vector<std::unique_ptr<SUMSTAGE::PART>>* parts = nullptr;

    // 0, 1 (no line yet) or negative after logging.
    int read(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line, std::size_t block) const
    {
        const int result = pure      ? pure->ReadScanline(input, output, line)
                           : ordered ? ordered->ReadScanline(input, output, line)
                                     : (*parts)[block]->add(input, line);
        return checked(result, line);
    }
    int readBlock(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned first) const
    {
        // Set before the call, so that a block that fails at once is logged with its own first
        // line and not with a count left from the block before.
        ordered->lines_done = first;
        const int result = ordered->ReadBlock(input, output, first);
        return checked(result, ordered->lines_done);
    }
    int checked(int result, unsigned line) const
    {
        // A positive result is a failure unless the stage has declared that it may wait. With the
        // abort flag set the failure is not logged.
        if (result == 0 || (result > 0 && stage->may_wait)) return result;
        if (!*stage->abort_flag)
            KXLOG(LOG_LEVEL_ERROR, "failed to readscanline %d from %s", static_cast<int>(line), stage->name.c_str());
        return -1;
    }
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

    // The next line of the last stage. 0: it is in `to`, unless that has no pixels; 1: there is none; negative: a stage
    // failed.
    int next(const SCANLINEBUF& to)
    {
        // Each turn pulls one line through the chain. A turn that a waiting stage breaks off is no
        // full pass: the stages before it run again until it gives a line, and those after it keep
        // their place. When 700 source lines become 350, 700 turns make 350 passes, and the passes
        // left over give nothing.
        while (pass_ < passes_) {
            bool full = true, given = false;
            SCANLINEBUF input;
            for (std::size_t i = 0; i < links_.size(); ++i) {
                const RENDEROBJECT& stage = *links_[i].stage;
                PLACE& place = places_[i];
                SCANLINEBUF output =
                    !links_[i].writes()
                        ? input
                        : view(stage.output, i == last_writer_ && to.pixels ? to.pixels : place.memory->pixels);
                given = false;
                if (static_cast<int>(place.visits++) + least_offset_ < stage.y_offset || place.lines == stage.height) {
                    if (links_[i].writes()) scanlinebufClear(output);
                } else {
                    const int result = links_[i].read(input, output, place.lines, 0);
                    if (abort_) return -1;
                    if (result < 0) return result;
                    if (result > 0) {
                        // After the source's last line a stage may still want empty ones, for
                        // instance to complete a pair. Broken-off turns do not use up pass_, so
                        // this count is what ends the loop for a stage that gives nothing: one of
                        // 700 lines fails at the 701st request.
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
        unsigned asked = 0;  // for lines after the source's last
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
    // Stays the same while the block is filled again and again. It selects the part of a sum
    // stage, so two blocks at work at once never add into the same part.
    std::size_t number = 0;
    std::unique_ptr<SCANLINEBUF> memory[2];
    int current = 0;
    unsigned first = 0;
    SCANLINEBUF lines;

    SCANLINEBUF other(const SCANLINEBUF& format) { return view(format, memory[!current]->pixels, lines.lines); }
    void become(const SCANLINEBUF& output)
    {
        current = !current;
        lines = output;
    }
    // How many of its lines a stage of that height has: a block of 43 lines from 688 on holds 12
    // of 700, one from 731 on none.
    unsigned within(unsigned height) const { return first < height ? std::min(lines.lines, height - first) : 0; }
};

// Stages that need no order: line by line through all of them, so that a line stays in the core's cache.
int runLinks(std::span<const LINK> run, BLOCK& block, std::size_t widest)
{
    const auto last = std::find_if(run.rbegin(), run.rend(), [](const LINK& link) { return link.writes(); });
    const LINK* const writer = last == run.rend() ? nullptr : &*last;
    const SCANLINEBUF target = writer ? block.other(writer->stage->output) : block.lines;
    SCRATCH scratch;
    std::uint8_t* const between[2] = {scratch.bytes(widest), scratch.bytes(widest)};

    for (unsigned i = 0; i < block.lines.lines; ++i) {
        SCANLINEBUF input = block.lines.line(i);
        int side = 0;
        for (const LINK& link : run) {
            SCANLINEBUF output = input;
            // Writers before the last take turns between the two scratch lines, so none writes
            // over the line it reads.
            if (&link == writer) output = target.line(i);
            else if (link.writes()) output = view(link.stage->output, between[side ^= 1]);
            // All stages here share one offset, so block.first + i is the same line for each.
            // Below its end a stage is not called; a writer shows an empty line there, and one
            // that only looks passes its input on.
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

// Tells the job how far the page is, about once an inch.
class PROGRESS {
public:
    PROGRESS(KXJOB& job, double y_resolution, unsigned height)
        : job_(job), interval_(static_cast<unsigned>(std::clamp(y_resolution, 1.0, 1e6))), height_(height)
    {
    }
    void add(unsigned lines)
    {
        // Reports the first lines at once, then whenever the count passes a multiple of the
        // interval: with 100, going from 86 to 129 reports, from 129 to 172 does not.
        if (!done_ || done_ / interval_ != (done_ + lines) / interval_)
            KXUpdateJobProgress(job_, (done_ + lines) * 100.0 / height_);
        done_ += lines;
    }
    unsigned done() const { return done_; }

private:
    KXJOB& job_;
    const unsigned interval_, height_;
    unsigned done_ = 0;
};

int checkComplete(const RENDEROBJECT& stage, unsigned lines)
{
    if (*stage.abort_flag || lines >= stage.height) return 0;
    KXLOG(LOG_LEVEL_ERROR, "%s gave %u of %u lines", stage.name.c_str(), lines, stage.height);
    return -1;
}

// Both the number of parts of a sum stage and the bound on blocks, so that each block number finds
// its part. If hardware_concurrency() gives 0 the result is 4, which is just enough for the clamp
// in makeBlocks(), whose lower bound must not exceed the upper.
std::size_t mostBlocks() { return 2 * std::max(1u, std::thread::hardware_concurrency()) + 2; }

// Carries blocks of lines through the stages on all cores. `head`, at least the source, fills them; `rest` is all that
// follows.
class BLOCKDRIVER {
public:
    BLOCKDRIVER(std::span<const LINK> head, std::span<const LINK> rest, const ABORTFLAG& abort)
        : head_(head), rest_(rest), abort_(abort), loop_(head, abort), source_(*head.back().stage),
          height_(source_.height), carried_(source_.output.bytes_per_line())
    {
        unsigned together = 1;
        std::size_t written = 0;
        for (const LINK& link : rest) {
            height_ = std::max(height_, link.stage->height);  // a stage may add lines below those of its producer
            widest_ = std::max(widest_, link.stage->output.bytes_per_line());
            if (link.ordered) {  // it takes a block from the stages before and gives one
                together = std::max(together, link.ordered->block_lines);
                carried_ = std::max({carried_, written, link.stage->output.bytes_per_line()});
            }
            if (link.writes()) written = link.stage->output.bytes_per_line();
        }
        carried_ = std::max(carried_, written);
        // At most 64 lines, rounded down to a multiple of the largest block_lines. Lines of 6000
        // bytes give 43; with 16 wanted together that becomes 32, and with 64 wanted the rounding
        // gives 0 and the max below restores 64.
        const auto fitting =
            static_cast<unsigned>(std::min<std::size_t>(block_bytes / std::max<std::size_t>(1, carried_), 64));
        lines_ = std::max(together, fitting - fitting % together);
    }

    int run(KXJOB& job)
    {
        std::vector<BLOCK> blocks = makeBlocks();
        std::vector<KXSTEP<BLOCK>> steps = makeSteps();
        PROGRESS progress(job, head_.front().stage->y_resolution, height_);
        steps.push_back({.ordered = true, .run = [&progress](BLOCK& block) {
                             progress.add(block.lines.lines);
                             return 0;
                         }});
        const int result = KXPipeline<BLOCK>(
            blocks, [this](BLOCK& block) { return fill(block); }, steps);
        // fill() gives false both at the end of the page and on failure; fill_result_ tells them
        // apart.
        return result ? result : fill_result_;
    }

private:
    static constexpr std::size_t block_bytes = 256 << 10;  // stays in a core's cache
    static constexpr std::size_t fewest_blocks = 4;

    std::vector<BLOCK> makeBlocks() const
    {
        const std::size_t bytes = std::max<std::size_t>(1, lines_ * carried_);
        // Very wide lines get fewer blocks, which together take as much memory as the usual ones.
        const std::size_t affordable = std::clamp(mostBlocks() * block_bytes / bytes, fewest_blocks, mostBlocks());
        // With 8 cores there are at most 18 blocks; if one takes 1 MiB, 18 times 256 KiB pay for
        // 4. A page gets no more blocks than it can fill: 700 lines at 43 need 17.
        std::vector<BLOCK> blocks(std::min<std::size_t>(affordable, (height_ + lines_ - 1) / lines_));
        for (std::size_t i = 0; i < blocks.size(); ++i) {
            blocks[i].number = i;
            for (auto& memory : blocks[i].memory) memory = allocate(bytes);
        }
        return blocks;
    }

    // One for each ordered stage, and one for each run of stages between them.
    std::vector<KXSTEP<BLOCK>> makeSteps() const
    {
        std::vector<KXSTEP<BLOCK>> steps;
        for (auto first = rest_.begin(); first != rest_.end();) {
            const bool ordered = first->ordered;
            const auto end =
                ordered ? first + 1 : std::find_if(first, rest_.end(), [](const LINK& link) { return link.ordered; });
            steps.push_back({.ordered = ordered, .run = [this, ordered, run = std::span(first, end)](BLOCK& block) {
                                 if (abort_) return CANCELLED;
                                 return ordered ? runOrdered(run[0], block) : runLinks(run, block, widest_);
                             }});
            first = end;
        }
        return steps;
    }

    bool fill(BLOCK& block)
    {
        if (abort_ || filled_ == height_) return false;
        block.first = filled_;
        block.lines = view(source_.output, block.memory[block.current]->pixels, std::min(lines_, height_ - filled_));
        filled_ += block.lines.lines;
        // A later stage can make the page taller than the source. With 90 lines added below 700
        // and blocks of 43, the block from 688 on gets 12 lines from the source and 31 empty ones.
        SCANLINEBUF given = block.lines;
        given.lines = block.within(source_.height);
        if (given.lines) fill_result_ = read(given, block.first);
        clearFrom(block.lines, given.lines);
        return fill_result_ == 0 && !abort_;
    }

    int read(SCANLINEBUF& lines, unsigned first)
    {
        if (head_.size() == 1 && head_[0].ordered) return head_[0].readBlock({}, lines, first);
        for (unsigned i = 0; i < lines.lines; ++i)
            if (const int result = loop_.next(lines.line(i)))
                return result < 0 ? result : checkComplete(source_, first + i);
        return 0;
    }

    const std::span<const LINK> head_, rest_;
    const ABORTFLAG& abort_;
    LINELOOP loop_;
    const RENDEROBJECT& source_;  // the last stage of the head
    unsigned height_;
    std::size_t carried_;     // bytes of the widest line in a block
    std::size_t widest_ = 0;  // and of any: those between stages of one step stay in the worker's own memory
    unsigned lines_ = 1;      // of a block
    unsigned filled_ = 0;
    int fill_result_ = 0;
};

int runLineByLine(std::span<const LINK> links, KXJOB& job, const ABORTFLAG& abort)
{
    const RENDEROBJECT& last = *links.back().stage;
    LINELOOP loop(links, abort);
    PROGRESS progress(job, links.front().stage->y_resolution, last.height);
    int result = 0;
    while (!(result = loop.next({}))) progress.add(1);
    return result < 0 ? result : checkComplete(last, progress.done());
}

}  // namespace

int RENDERPIPELINE::runLines(KXJOB& job)
{
    std::vector<LINK> links;
    // Sized before the loop, because the links keep pointers to its elements. The parts stay after
    // the run for runPage() to join.
    parts_.clear();
    parts_.resize(stages.size());
    for (std::size_t i = 0; i < stages.size(); ++i) {
        RENDEROBJECT* const stage = stages[i].get();
        links.push_back(
            {.stage = stage, .pure = dynamic_cast<PURESTAGE*>(stage), .ordered = dynamic_cast<ORDEREDSTAGE*>(stage)});
        if (const auto* sum = dynamic_cast<SUMSTAGE*>(stage)) {
            std::generate_n(std::back_inserter(parts_[i]), mostBlocks(), [sum] { return sum->createPart(); });
            links.back().parts = &parts_[i];
        }
    }

    // Everything up to the last stage that waits for lines or begins before its producer goes line by line.
    std::size_t single = 1;
    // If the stage at index 2 waits, single becomes 3 and indexes 0 to 2 form the head. A chain
    // that is all head leaves nothing to run in blocks.
    for (std::size_t i = 1; i < stages.size(); ++i)
        if (line_by_line || stages[i]->may_wait || stages[i]->y_offset != stages[i - 1]->y_offset) single = i + 1;
    const std::span<const LINK> all(links);
    return single == all.size() ? runLineByLine(all, job, abort_)
                                : BLOCKDRIVER(all.first(single), all.subspan(single), abort_).run(job);
}

int RENDERPIPELINE::runPage(KXJOB& job)
{
    const int result = runLines(job);
    // Tested before the result, because a cancelled run can also come back as non-zero.
    if (abort_) return CANCELLED;
    if (result) return -1;
    for (std::size_t i = 0; i < stages.size(); ++i) {
        if (auto* sum = dynamic_cast<SUMSTAGE*>(stages[i].get()))
            if (sum->join(parts_[i]) < 0) return -1;
        if (stages[i]->PostPage() < 0) return -1;
        if (abort_) return CANCELLED;
    }
    return 0;
}
