/*
 * Bytes gather in `waiting_` until they suffice for a frame, then move with their header to
 * `output_`, which passes them on to the file. `finish` comes last, once.
 */
#include "plugins/drivers/canon/common/framed_stream.h"

#include <algorithm>

namespace canon {

FRAMEDSTREAM::FRAMEDSTREAM(FILE* file, FRAMING framing, std::string_view opening)
    : file_(file), framing_(std::move(framing))
{
    output_.bytes() += opening;
}

int FRAMEDSTREAM::write(std::string_view bytes)
{
    waiting_ += bytes;
    makeFrames(true);
    return output_.passOn(file_);
}

int FRAMEDSTREAM::finish(std::string_view tail, std::string_view closing)
{
    waiting_ += tail;
    makeFrames(false);
    output_.bytes() += closing;
    return output_.finish(file_);
}

void FRAMEDSTREAM::makeFrames(bool more_to_come)
{
    std::string_view rest = waiting_;
    // With shortest 4 and longest 10, 23 waiting bytes give two frames of 10 and leave 3. At the
    // end even one byte makes a frame.
    while (rest.size() >= (more_to_come ? framing_.shortest : 1)) {
        const std::string_view frame = rest.substr(0, framing_.longest);
        rest.remove_prefix(frame.size());
        output_.bytes() += framing_.header(frame.size(), more_to_come || !rest.empty());
        output_.bytes() += frame;
    }
    // `rest` points into `waiting_`, so the string is changed only after the loop.
    waiting_.erase(0, waiting_.size() - rest.size());
}

}  // namespace canon
