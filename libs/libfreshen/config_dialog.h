#pragma once
// The schedule of automatic checks, its place in the user's settings, and the dialog "Update Options".

#include <QDialog>
#include <cstdint>
#include <string>

class DaysCombo;
class QCheckBox;
class QComboBox;
class QLabel;
class QSpinBox;
class QTimeEdit;

struct FRESHENCONFIG {
    unsigned frequency = 1;         // a frequency word of kxapp/calc.h; 0 = never
    unsigned frequency_number = 3;  // every so many of the chosen days, 1 to 365
    unsigned hour = 0, minute = 0, second = 0;
    bool popup_notification = true;
    std::int64_t last_check_time = 0;  // seconds since 1970
};

class FreshenConfigDialog : public QDialog {
    Q_OBJECT
public:
    explicit FreshenConfigDialog(QWidget* parent);

    // The store belongs to the working directory. The results are 0 or -1; what isn't stored has its default.
    static std::string getRegname();
    static int loadFromRegistry(FRESHENCONFIG& schedule);
    static int saveToRegistry(const FRESHENCONFIG& schedule);

    unsigned getDayFrequency() const;
    unsigned getDays() const;
    unsigned getHour() const;
    unsigned getMinute() const;

public Q_SLOTS:
    void accept() override;  // saves, and makes a check due at once
    void onoffActivated();

private:
    void layOut();

    QComboBox* const onoff_;
    QSpinBox* const number_;
    DaysCombo* const days_;
    QLabel* const time_label_;
    QTimeEdit* const time_;
    QCheckBox* const popup_;
};
