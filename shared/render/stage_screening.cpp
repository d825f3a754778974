/*
 * Turns the tones of each plate into bit planes of printable dots, with one screening object for
 * each colour channel. If all these objects are pure, the lines may be computed independently;
 * otherwise a second kind of stage takes blocks of lines in order and spreads the plates over
 * threads. Both use a table of first planes, since a plate can need several bits for a dot.
 */
#include "kxlib/log/log.h"
#include "kxlib/raster/screening.h"
#include "kxlib/threads/parallel.h"
#include "shared/render/stages.h"

#include <algorithm>

namespace {

using PLATES = std::vector<std::unique_ptr<SCREENINGOBJECT>>;

// Where the bit planes of each plate begin.
std::vector<unsigned> firstPlanes(const PLATES& plates)
{
    // Holds one entry more than there are plates, the last being the total: plates of 1, 2 and 1
    // planes give 0, 1, 3, 4.
    std::vector<unsigned> first{0};
    for (const auto& plate : plates) first.push_back(first.back() + plate->outputPlanes());
    return first;
}

// Screens whose lines don't depend on each other.
class Screening final : public PURESTAGE {
public:
    // The table is made from plates_, not from the emptied parameter, so plates_ has to be
    // declared before first_.
    explicit Screening(PLATES plates) : plates_(std::move(plates)), first_(firstPlanes(plates_)) {}
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        for (unsigned i = 0; i < plates_.size(); ++i) plates_[i]->screen(input.plane(i), output.plane(first_[i]), line);
        return 0;
    }

private:
    PLATES plates_;
    std::vector<unsigned> first_;
};

// Screens that carry something on from line to line; their plates go side by side.
class OrderedScreening final : public ORDEREDSTAGE {
public:
    explicit OrderedScreening(PLATES plates) : plates_(std::move(plates)), first_(firstPlanes(plates_)) { block_lines = 16; }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override { return ReadBlock(input, output, line); }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned first) override
    {
        // A plate's state belongs to its own object, so plates can run at the same time while the
        // lines of one plate keep their order.
        KXParallelFor(plates_.size(), 1, [&](std::size_t begin, std::size_t end) {
            for (std::size_t plate = begin; plate < end; ++plate)
                plates_[plate]->screenBlock(input.plane(static_cast<unsigned>(plate)), input.bytes_per_line(),
                                            output.plane(first_[plate]), output.bytes_per_line(), first, output.lines);
        });
        return 0;
    }

private:
    PLATES plates_;
    std::vector<unsigned> first_;
};

}   // namespace

STAGE_INIT(screeningInit)
{
    // Makes bands[i] below valid for each plate; spare bands do no harm.
    if (!producer.paper_profile || producer.paper_profile->bands.size() < producer.colour_channels) {
        KXLOG(LOG_LEVEL_ERROR, "Number of plates in paper profile is less than number of plates in pipeline");
        return nullptr;
    }
    PLATES plates;
    for (unsigned i = 0; i < producer.colour_channels; ++i) {
        plates.push_back(CreateScreeningObject({.method = pagesetup.screening_method, .width = producer.width, .bits = producer.output.bits,
                                                .dot_shape = pagesetup.dot_shape, .band = producer.paper_profile->bands[i],
                                                .x_resolution = producer.x_resolution, .y_resolution = producer.y_resolution,
                                                .ruling = pagesetup.default_ruling, .angle = pagesetup.default_angle,
                                                .parameter = producer.paper_profile->screening_parameter}));
        if (!plates.back()) return nullptr;
    }
    // Counted here because the plates are moved into the stage below.
    const unsigned planes = firstPlanes(plates).back();
    // One plate that carries something on is enough to put the whole page in order.
    const bool pure = std::all_of(plates.begin(), plates.end(), [](const auto& plate) { return plate->pure(); });
    std::unique_ptr<RENDEROBJECT> stage;
    if (pure) stage = std::make_unique<Screening>(std::move(plates));
    else stage = std::make_unique<OrderedScreening>(std::move(plates));
    CopyRenderPipelineParameters(*stage, producer);
    // Set after the copy, which brings the producer's format. Alpha got no plate above, so its
    // flag is cleared too.
    stage->output.bits = 1;
    stage->output.channels = planes;
    stage->output.flags = 0;
    return stage;
}
