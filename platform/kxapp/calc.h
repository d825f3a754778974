#pragma once
// Schedules and units. A frequency word is 0 for never, else bit 31 and the bits of the days.

#include "kxlib/items/server.h"

#include <cstdint>

using WEEKDAYS = unsigned;  // bit 0 Monday ... bit 6 Sunday
namespace Calc {
unsigned setMultiDayFrequency(unsigned word, WEEKDAYS days);
unsigned ensureMultiDayFrequency(unsigned word);
bool configuredTimeHasArrived(std::int64_t last, unsigned frequency, unsigned number, unsigned hour, unsigned minute,
                              unsigned second);
double convert(double value, OV_UNITS from, OV_UNITS to);
}  // namespace Calc
namespace PacketableUtil {
WEEKDAYS getDaysFromBits(unsigned word);
}
