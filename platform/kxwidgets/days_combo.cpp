/*
 * Each entry carries its set of days as a bit mask in the item data, so selecting and reading work
 * on masks and not on texts.
 */
#include "kxwidgets/widgets.h"

namespace {

// Monday is 1 in Qt and gets bit 0, so Sunday gets 64.
constexpr WEEKDAYS bitOf(int day) { return 1u << (day - Qt::Monday); }

}  // namespace

DaysCombo::DaysCombo(QWidget* parent) : QComboBox(parent)
{
    addItem(tr("Day"), EVERY_DAY);
    for (int day = Qt::Monday; day <= Qt::Sunday; ++day) addItem(locale().dayName(day), bitOf(day));
}

void DaysCombo::setSelectedDays(WEEKDAYS days)
{
    // Bits outside the week are dropped; an empty set becomes every day.
    days = days & EVERY_DAY ? days & EVERY_DAY : EVERY_DAY;
    if (findData(days) < 0) {
        QStringList names;
        for (int day = Qt::Monday; day <= Qt::Sunday; ++day)
            if (days & bitOf(day)) names << locale().dayName(day, QLocale::ShortFormat);
        addItem(names.join(", "), days);
    }
    setCurrentIndex(findData(days));
}

WEEKDAYS DaysCombo::selectedDays() const { return currentData().toUInt(); }
