#include "opacities.h"

namespace {

constexpr const char* OPACITY_OF[] = {"/ca", "/CA"};  // areas, lines

bool isTooHigh(QPDFObjectHandle opacity) { return opacity.isNumber() && opacity.getNumericValue() > 1; }

}  // namespace

USES OPACITIES::state(QPDFObjectHandle state)
{
    for (const char* const key : OPACITY_OF)
        if (isTooHigh(state.getKey(key))) states_.push_back(state);
    return 0;
}

bool OPACITIES::change()
{
    for (QPDFObjectHandle& state : states_)
        for (const char* const key : OPACITY_OF)
            if (isTooHigh(state.getKey(key))) state.replaceKey(key, QPDFObjectHandle::newInteger(1));
    return !states_.empty();
}
