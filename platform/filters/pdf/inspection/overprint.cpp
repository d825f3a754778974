#include "overprint.h"

#include <cstring>
#include <qpdf/Pipeline.hh>

namespace {

// Looks for numbers followed by the operator k or K, which sets a CMYK colour.
class CMYKFINDER : public Pipeline {
public:
    CMYKFINDER() : Pipeline("colours", nullptr) {}
    void write(const unsigned char* data, std::size_t size) override
    {
        for (std::size_t i = 0; i < size; ++i) {
            const unsigned char c = data[i];
            const bool blank = std::strchr(" \t\r\n", c) != nullptr;
            if (blank && state_ == OPERATOR) found = true;
            if ((c >= '0' && c <= '9') || c == '.') state_ = NUMBER;
            else if (blank) state_ = state_ == NUMBER || state_ == AFTER_NUMBER ? AFTER_NUMBER : OTHER;
            else state_ = (c == 'k' || c == 'K') && state_ == AFTER_NUMBER ? OPERATOR : OTHER;
        }
    }
    void finish() override {}
    bool found = false;

private:
    enum { OTHER, NUMBER, AFTER_NUMBER, OPERATOR } state_ = OTHER;
};

}  // namespace

USES OVERPRINTFINDER::state(QPDFObjectHandle state)
{
    const auto isTrue = [&](const char* key) { return state.getKey(key).isBool() && state.getKey(key).getBoolValue(); };
    if (!isTrue("/OP") && !isTrue("/op")) return 0;
    QPDFObjectHandle mode = state.getKey("/OPM");
    return mode.isInteger() && mode.getIntValue() == 1 ? OVERPRINT : OVERPRINT_NAMED;
}

USES OVERPRINTFINDER::drawing(QPDFObjectHandle streams, QPDFObjectHandle)
{
    for (QPDFObjectHandle stream : streams.isArray() ? streams.getArrayAsVector() : std::vector{streams})
        if (stream.isStream()) drawings_.push_back(stream);
    return 0;
}

USES OVERPRINTFINDER::colourSpace(SPACEPLACE place)
{
    cmyk_ |= place.space().isNameAndEquals("/DeviceCMYK") || isCmykByProfile(place.space());
    return 0;
}

bool OVERPRINTFINDER::isSeen(USES uses)
{
    return (uses & OVERPRINT || (uses & OVERPRINT_NAMED && uses & NAMED_INKS)) && hasCmyk();
}

bool OVERPRINTFINDER::hasCmyk()
{
    for (; !cmyk_ && searched_ < drawings_.size(); ++searched_) {
        CMYKFINDER finder;
        drawings_[searched_].pipeStreamData(&finder, 0, qpdf_dl_generalized, true);
        cmyk_ = finder.found;
    }
    return cmyk_;
}
