/*
 * Checks configuredTimeHasArrived for a schedule at 9:00 whose last run was on Monday, 1 June
 * 2026, at 7:00.
 */
#include "kxapp/calc.h"

#include <QDateTime>
#include <gtest/gtest.h>

TEST(Schedule, isDueAtItsTimeOnTheChosenDay)
{
    const auto june = [](int day, int hour) { return QDateTime({2026, 6, day}, {hour, 0}).toSecsSinceEpoch(); };
    const unsigned daily = 1, wednesdays = Calc::setMultiDayFrequency(0, 1 << 2);
    // The Wednesdays after that Monday are the 3rd and the 10th. So "missed" is due at 1:00 on
    // Thursday the 4th, before 9:00, because the 3rd has already counted.
    const struct {
        const char* what;
        unsigned frequency, number;
        std::int64_t now;
        bool due;
    } cases[] = {{"never", 0, 1, june(30, 12), false},
                 {"the same day", daily, 0, june(1, 23), false},
                 {"too early", daily, 1, june(2, 8), false},
                 {"on time", daily, 1, june(2, 9), true},
                 {"missed", wednesdays, 1, june(4, 1), true},
                 {"first of two", wednesdays, 2, june(9, 12), false},
                 {"second of two", wednesdays, 2, june(10, 9), true},
                 {"clock set back", wednesdays, 2, june(1, 1), true}};
    const std::int64_t monday_morning = june(1, 7);
    for (const auto& c : cases)
        EXPECT_EQ(Calc::configuredTimeHasArrived(monday_morning, c.frequency, c.number, 9, 0, 0, c.now), c.due)
            << c.what;
}
