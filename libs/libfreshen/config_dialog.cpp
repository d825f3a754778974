#include "libs/libfreshen/config_dialog.h"

#include "kxwidgets/widgets.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QDir>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QSpinBox>
#include <QTimeEdit>

namespace {

constexpr const char* section = "freshen_auto";
enum { NEVER, EVERY };  // the entries of the first combo box

constexpr std::pair<const char*, unsigned FRESHENCONFIG::*> stored_numbers[] = {
    {"frequency", &FRESHENCONFIG::frequency},
    {"frequency_number", &FRESHENCONFIG::frequency_number},
    {"time_hour", &FRESHENCONFIG::hour},
    {"time_min", &FRESHENCONFIG::minute},
    {"time_sec", &FRESHENCONFIG::second}};

template <class Object> Object* named(const char* name, Object* object)
{
    object->setObjectName(name);
    return object;
}

}  // namespace

FreshenConfigDialog::FreshenConfigDialog(QWidget* parent)
    : QDialog(parent), onoff_(named("onoff_combo", new QComboBox)), number_(named("frequency_spin", new QSpinBox)),
      days_(named("days_combo", new DaysCombo)), time_label_(named("time_label", new QLabel(tr("at")))),
      time_(named("time_edit", new QTimeEdit)),
      popup_(named("popup_notify_check", new QCheckBox(tr("Notify when updates are available"))))
{
    setObjectName("FreshenConfigDialog_UI");
    setWindowTitle(tr("Software Update"));
    onoff_->addItems({tr("Never"), tr("Every")});
    number_->setRange(1, 365);
    time_->setMinimumWidth(100);
    time_->setDisplayFormat("h:mm AP");
    layOut();

    FRESHENCONFIG schedule;
    loadFromRegistry(schedule);
    onoff_->setCurrentIndex(schedule.frequency == 0 ? NEVER : EVERY);
    number_->setValue(static_cast<int>(schedule.frequency_number));
    days_->setSelectedDays(PacketableUtil::getDaysFromBits(Calc::ensureMultiDayFrequency(schedule.frequency)));
    time_->setTime(QTime(schedule.hour, schedule.minute, schedule.second));
    popup_->setChecked(schedule.popup_notification);
    connect(onoff_, qOverload<int>(&QComboBox::currentIndexChanged), this, &FreshenConfigDialog::onoffActivated);
    onoffActivated();
}

void FreshenConfigDialog::layOut()
{
    auto* const group = named("time_group", new QGroupBox(tr("Check for Updates")));
    auto* const grid = new QGridLayout(group);
    grid->addWidget(named("when_label", new QLabel(tr("When:"))), 0, 1, Qt::AlignRight | Qt::AlignVCenter);
    grid->addWidget(onoff_, 0, 2);
    grid->addWidget(number_, 0, 3);
    grid->addWidget(days_, 0, 4);
    grid->addWidget(time_label_, 1, 2, Qt::AlignRight | Qt::AlignVCenter);
    grid->addWidget(time_, 1, 3);
    grid->addWidget(popup_, 2, 2, 1, 3);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(5, 1);

    auto* const buttons = named("bbox", new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
    connect(buttons, &QDialogButtonBox::accepted, this, &FreshenConfigDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* const column = new QVBoxLayout(this);
    column->addWidget(group);
    column->addWidget(buttons);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    resize(483, 177);
}

std::string FreshenConfigDialog::getRegname()
{
    return KXRegistry::getregname(QDir::currentPath().toStdString(), "ovfreshen");
}

int FreshenConfigDialog::loadFromRegistry(FRESHENCONFIG& schedule)
{
    schedule = {};
    KXRegistry store;
    if (!store.open(getRegname())) return -1;
    for (const auto& [key, field] : stored_numbers)
        schedule.*field = static_cast<unsigned>(store.getulong(section, key, schedule.*field));
    schedule.popup_notification = store.getbool(section, "popup_notification", true);
    schedule.last_check_time = static_cast<std::uint32_t>(store.getulong(section, "last_check_time"));
    return 0;
}

int FreshenConfigDialog::saveToRegistry(const FRESHENCONFIG& schedule)
{
    KXRegistry store;
    for (const auto& [key, field] : stored_numbers) store.putulong(section, key, schedule.*field);
    store.putbool(section, "popup_notification", schedule.popup_notification);
    store.putulong(section, "last_check_time", static_cast<std::uint32_t>(schedule.last_check_time));
    return store.save(getRegname());
}

unsigned FreshenConfigDialog::getDayFrequency() const
{
    return onoff_->currentIndex() == NEVER ? 0 : Calc::setMultiDayFrequency(0, days_->selectedDays());
}

unsigned FreshenConfigDialog::getDays() const { return number_->value(); }

unsigned FreshenConfigDialog::getHour() const { return time_->time().hour(); }

unsigned FreshenConfigDialog::getMinute() const { return time_->time().minute(); }

void FreshenConfigDialog::accept()
{
    saveToRegistry({.frequency = getDayFrequency(),
                    .frequency_number = getDays(),
                    .hour = getHour(),
                    .minute = getMinute(),
                    .second = static_cast<unsigned>(time_->time().second()),
                    .popup_notification = popup_->isChecked()});
    QDialog::accept();
}

void FreshenConfigDialog::onoffActivated()
{
    for (QWidget* field : std::initializer_list<QWidget*>{number_, days_, time_label_, time_})
        field->setVisible(onoff_->currentIndex() == EVERY);
}
