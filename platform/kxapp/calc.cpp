/*
 * Decides whether a schedule is due by counting the chosen weekdays, in local time, since the day
 * of the last run. Frequency words of both forms go through ensureMultiDayFrequency first, so the
 * count sees day bits only.
 */
#include "kxapp/calc.h"

#include <QDateTime>

constexpr unsigned multi_day_mark = 1u << 31;

unsigned Calc::setMultiDayFrequency(unsigned word, WEEKDAYS days)
{
    days &= EVERY_DAY;
    return (word & ~EVERY_DAY) | multi_day_mark | (days ? days : EVERY_DAY);
}

unsigned Calc::ensureMultiDayFrequency(unsigned word)
{
    if (word == 0) return 0;
    return setMultiDayFrequency(0, word & multi_day_mark ? word : EVERY_DAY);
}

bool Calc::configuredTimeHasArrived(std::int64_t last, unsigned frequency, unsigned number, unsigned hour,
                                    unsigned minute, unsigned second, std::int64_t now)
{
    if (frequency == 0) return false;
    if (last <= 0 || last > now) return true;
    const WEEKDAYS days = PacketableUtil::getDaysFromBits(ensureMultiDayFrequency(frequency));
    const QDateTime clock = QDateTime::fromSecsSinceEpoch(now);
    const bool time_has_come = clock.time().msecsSinceStartOfDay() / 1000u >= (hour * 60 + minute) * 60 + second;
    // Until the time of day has come, today doesn't count: at 8:00 on Wednesday, for 9:00, the
    // last day looked at is Tuesday.
    const QDate latest = time_has_come ? clock.date() : clock.date().addDays(-1);
    unsigned chosen_days = 0;
    for (QDate day = QDateTime::fromSecsSinceEpoch(last).date().addDays(1); day <= latest; day = day.addDays(1))
        if (days & 1u << (day.dayOfWeek() - Qt::Monday)) ++chosen_days;
    // A number of 0 counts as 1, or the schedule would be due with no chosen day passed.
    return chosen_days >= std::max(number, 1u);
}

WEEKDAYS PacketableUtil::getDaysFromBits(unsigned word) { return word & EVERY_DAY; }
