// This file is built once for each module; CS200_SPEED names its measuring speed.

#include "plugins/meters/cs200/commands.h"

namespace {

enum { s_slow, slow, automatic };

constexpr struct {
    const char *source, *name, *command;
} speeds[] = {
    {"meter-minolta-cs-200-s-slow", "Konica Minolta CS-200 Chroma Meter (S-Slow)", "SPS,4, 0"},
    {"meter-minolta-cs-200-slow", "Konica Minolta CS-200 Chroma Meter (Slow)", "SPS,3, 0"},
    {"meter-minolta-cs-200-auto", "Konica Minolta CS-200 Chroma Meter (Auto)", "SPS,6, 0"},
};
constexpr auto speed = speeds[CS200_SPEED];

}  // namespace

const meters::DESCRIPTION meters::description{speed.source, speed.name, "2.02", INSTRUMENT_DISPLAY};
const char* const cs200::speed_command = speed.command;
