/*
 * Makes the stages that change a page one line at a time: depth conversion, negative and
 * mirroring. Each is the same class around a function pointer, and nothing is kept from one line
 * to the next.
 */
#include "shared/render/stages/stages.h"

namespace {

// Changes a page line by line.
class LineEffect final : public PURESTAGE {
public:
    using EFFECT = int (*)(SCANLINEBUF& to, const SCANLINEBUF& from, unsigned line);
    LineEffect(EFFECT effect, const RENDEROBJECT& producer) : effect_(effect)
    {
        CopyRenderPipelineParameters(*this, producer);
    }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        return only_looks ? 0 : effect_(output, input, line);
    }

private:
    EFFECT effect_;
};

// The stage is made even if there is nothing to convert. It then only looks, and its output keeps
// the producer's depth.
std::unique_ptr<RENDEROBJECT> convertDepth(const RENDEROBJECT& producer, unsigned bits, bool needed)
{
    auto stage = std::make_unique<LineEffect>(scanlinebufCopy, producer);
    stage->only_looks = !needed;
    if (needed) stage->output.bits = bits;
    return stage;
}

// Gives an effect without a result the signature that LineEffect calls, with 0 for success.
template <void Effect(SCANLINEBUF& to, const SCANLINEBUF& from)>
int neverFails(SCANLINEBUF& to, const SCANLINEBUF& from, unsigned)
{
    Effect(to, from);
    return 0;
}

}  // namespace

STAGE_INIT(convertTo16BitInit) { return convertDepth(producer, 16, producer.output.bits != 16); }
// Only deeper lines are reduced: 16 bits become 8, while 1 bit passes as it is.
STAGE_INIT(convertTo8BitInit) { return convertDepth(producer, 8, producer.output.bits > 8); }
STAGE_INIT(negativeInit) { return std::make_unique<LineEffect>(neverFails<scanlinebufNegativeTo_KeepAlpha>, producer); }
STAGE_INIT(mirrorInit) { return std::make_unique<LineEffect>(neverFails<scanlinebufMirrorTo>, producer); }
