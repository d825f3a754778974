#pragma once
// Schedules. A frequency word is 0 for never, else bit 31 and the bits of the days.

#include <cstdint>
#include <ctime>

using WEEKDAYS = unsigned;  // bit 0 Monday ... bit 6 Sunday
constexpr WEEKDAYS EVERY_DAY = 0x7f;

namespace Calc {
// No day means every day.
unsigned setMultiDayFrequency(unsigned word, WEEKDAYS days);
// An older plain frequency, without bit 31, becomes every day.
unsigned ensureMultiDayFrequency(unsigned word);
// True once the local time of day has come on the `number`-th chosen day after the day of `last`; at once if `last` is
// 0 or in the future.
bool configuredTimeHasArrived(std::int64_t last, unsigned frequency, unsigned number, unsigned hour, unsigned minute,
                              unsigned second, std::int64_t now = std::time(nullptr));
}  // namespace Calc

namespace PacketableUtil {
WEEKDAYS getDaysFromBits(unsigned word);
}
