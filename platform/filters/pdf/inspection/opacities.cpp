/*
 * Gathers graphics states and annotations whose opacity needs a change, and makes it in change():
 * values above 1 become 1, and a note's /CA is copied to /ca.
 */
#include "opacities.h"

namespace {

constexpr const char *OF_AREAS = "/ca", *OF_LINES = "/CA";

bool isTooHigh(QPDFObjectHandle opacity) { return opacity.isNumber() && opacity.getNumericValue() > 1; }

}  // namespace

USES OPACITIES::state(QPDFObjectHandle state)
{
    if (isTooHigh(state.getKey(OF_AREAS)) || isTooHigh(state.getKey(OF_LINES))) states_.push_back(state);
    return 0;
}

USES OPACITIES::annotation(QPDFObjectHandle note)
{
    QPDFObjectHandle opacity = note.getKey(OF_LINES);
    const bool half_transparent = opacity.isNumber() && opacity.getNumericValue() < 1;
    // A note that has /ca or an appearance of its own already says how its area looks, so it is
    // left alone.
    if (half_transparent && !note.hasKey(OF_AREAS) && !note.hasKey("/AP")) notes_.push_back(note);
    return 0;
}

bool OPACITIES::change()
{
    for (QPDFObjectHandle& state : states_)
        for (const char* const key : {OF_AREAS, OF_LINES})
            if (isTooHigh(state.getKey(key))) state.replaceKey(key, QPDFObjectHandle::newInteger(1));
    for (QPDFObjectHandle& note : notes_) note.replaceKey(OF_AREAS, note.getKey(OF_LINES));
    return !states_.empty() || !notes_.empty();
}
