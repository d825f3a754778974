#pragma once
// The stages of the pipeline and the driver of their chain. Each stage turns lines into lines; the first makes them
// from a source, the last hands them to a file or a driver. A stage stands in a file of its own, stage_<name>.cpp, and
// its Init in stages.h and in tables.cpp.
//
// What happens once a page happens in Init. ReadScanline reads `input`, writes `output`, allocates nothing and leaves
// the job alone: other stages work at the same time. What changes the job is done in PostPage (or join), on the chain's
// own thread.

#include "kxlib/draw/page_planes.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/render_effect.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/threads/abort.h"

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// the input page carries a profile, which imaging keeps; the conversion used it
enum : unsigned { RENDER_EMBEDDED_PROFILE = 0x1, RENDER_PROFILE_USED = 0x2 };

struct RENDEROBJECT : PAGECOLOURS {  // the fields of every stage; these are the colours of its output
    virtual ~RENDEROBJECT() = default;
    virtual int PostPage() { return 0; }  // after the last line, in chain order
    bool only_looks = false;              // set by Init: hands its input on as it is, so its output is its input
    bool may_wait = false;                // set by Init: ReadScanline may answer 1
    std::string name;
    SCANLINEBUF input, output;  // the FORMAT of the lines; the pixels belong to the driver of the chain
    unsigned width = 0, height = 0;
    double x_resolution = 0, y_resolution = 0;
    int x_offset = 0, y_offset = 0;  // where its lines begin relative to the page; 0 or negative
    int intent = -1;
    unsigned separation_type = SEP_NONE;
    unsigned channels = 0, colour_channels = 0;  // with and without alpha
    unsigned copies = 1, page_sequence = 0, page_number = 0;
    unsigned flags = 0;  // RENDER_
    ABORTFLAG* abort_flag = nullptr;
    PAGEPLACEMENT placement;
    std::optional<PAPERPROFILE> paper_profile;              // of the output channels
    std::optional<PAPERPROFILE> colourspace_paper_profile;  // of the destination colour space's channels
    RIPJOBPAGE* input_page = nullptr;                       // not owned
    unsigned input_flag = 0;
};

// line n of the output depends on line n of the input alone; many threads call at once
struct PURESTAGE : RENDEROBJECT {
    virtual int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const = 0;  // 0, or negative
};
struct ORDEREDSTAGE : RENDEROBJECT {  // sees the lines one after the other, on one thread at a time
    unsigned block_lines = 1;         // a block has a multiple of them, for stages that work on several at once
    virtual int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) = 0;  // 1: no line yet
    // overridden to work on planes side by side
    virtual int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned first)
    {
        for (unsigned i = 0; i < output.lines; ++i) {
            SCANLINEBUF to = output.line(i);
            lines_done = first + i;
            if (const int result = ReadScanline(input.line(i), to, lines_done)) return result;
        }
        return 0;
    }
    unsigned lines_done = 0;  // for the message about a line that failed
};
struct SUMSTAGE : RENDEROBJECT {  // adds something up and hands the lines on as they are: ink usage
    struct PART {                 // one a worker
        virtual ~PART() = default;
        virtual int add(const SCANLINEBUF& input, unsigned line) = 0;
    };
    virtual std::unique_ptr<PART> createPart() const = 0;
    // after the last line, just before its PostPage
    virtual int join(std::span<const std::unique_ptr<PART>> parts) = 0;
};

// Makes the stage for one page; null: it failed. A source without a further page gives a stage of height 0. `producer`
// is the stage before; the source gets one with name and abort flag alone. `earlier`, the same stage for the page
// before or null, gives up what lasts a document.
using STAGEINIT = std::unique_ptr<RENDEROBJECT> (*)(const RENDEROBJECT& producer, KXJOB& job, PAGESETUP& pagesetup,
                                                    std::unique_ptr<RENDEROBJECT> earlier);
struct STAGEROW {
    STAGEINIT init = nullptr;
    int (*required)(const KXJOB&, const PAGESETUP&) = nullptr;
    const char* name = "";
};

// Every stage but a source calls it first in its Init. Takes over everything that describes the page; both formats
// become the producer's output.
void CopyRenderPipelineParameters(RENDEROBJECT& stage, const RENDEROBJECT& producer);

// A page of the job with the size of the stage's output.
RIPJOBPAGE pageOfStage(const RENDEROBJECT& stage, RIPJOBPAGETYPE type);
// Its number in the document and the embedded profile that was used.
void describeRenderedPage(RIPJOBPAGE& page, const RENDEROBJECT& stage, const KXJOB& job);

// The chain of one job; imaging, rendering and asset jobs drive it alike. It belongs to one thread, which does the
// waiting. Blocks of lines go through the stages on all cores. Stages that run ahead of their producers or swallow
// lines, and those before them, get line after line instead. Both ways give the same bytes.
class RENDERPIPELINE {
public:
    // keeps the rows that the job needs
    RENDERPIPELINE(std::span<const STAGEROW> table, const KXJOB& job, const PAGESETUP& pagesetup, ABORTFLAG& abort);
    // makes the stages for the next page. 1: no further page; negative: one failed
    int initPage(KXJOB& job, PAGESETUP& pagesetup);
    int runPage(KXJOB& job);                            // all lines, then PostPage. 1: cancelled; negative: failed
    std::vector<std::unique_ptr<RENDEROBJECT>> stages;  // of the current page
    bool line_by_line = false;                          // the whole chain without blocks; for tests

private:
    int runLines(KXJOB& job);

    ABORTFLAG& abort_;
    std::vector<const STAGEROW*> rows_;
    std::vector<const STAGEROW*> stage_rows_;                          // of `stages`
    std::vector<std::vector<std::unique_ptr<SUMSTAGE::PART>>> parts_;  // for each stage, those of a sum stage
};
