// The entries of the host's menu, and the automatic checks that begin with them.
#include "kxapp/calc.h"
#include "libs/libfreshen/freshen.h"

#include <QMenu>
#include <QTimer>
#include <QTimerEvent>

void Freshen::appendMenuItems(QMenu* menu)
{
    if (!menu || findSoftwareUpdateBinary(false).isEmpty()) return;
    menu->addSeparator();
    const bool has_catalog = isKelvaroProduct() || catalogXMLAccessible();
    if (has_catalog) addMenuEntry(*menu, tr("Update Options"), &Freshen::configure);
    if (!enabled()) return;
    if (has_catalog) {
        const bool is_first = !check_action_;
        check_action_ = addMenuEntry(*menu, tr("Check for Updates"), &Freshen::checkForUpdates);
        if (is_first) setupAutomaticCheckForUpdates();
    }
    addMenuEntry(*menu, tr("Install Local Updates"), &Freshen::installLocalUpdates);
    if (haveDownloadExtras()) {
        addMenuEntry(*menu, tr("Install Additional Software"), &Freshen::installDownloadExtras);
        addMenuEntry(*menu, tr("Rebuild Additional Software"), &Freshen::rebuildDownloadExtras);
    }
    addMenuEntry(*menu, tr("Clear Updates Cache"), &Freshen::cleanupCache);
}

QAction* Freshen::addMenuEntry(QMenu& menu, const QString& text, void (Freshen::*slot)())
{
    QAction*& action = actions_[text];
    if (!action) {
        action = new QAction(text + "...", this);
        connect(action, &QAction::triggered, this, slot);
    }
    menu.addAction(action);
    return action;
}

void Freshen::configure()
{
    if (FreshenConfigDialog(parent_).exec() == QDialog::Accepted) setupAutomaticCheckForUpdates();
}

void Freshen::setupAutomaticCheckForUpdates()
{
    if (check_timer_) killTimer(std::exchange(check_timer_, 0));
    FreshenConfigDialog::loadFromRegistry(schedule_);
    if (schedule_.frequency == 0 || !enabled() || freshen::serviceAddress().isEmpty()) return;
    if (!isKelvaroProduct() && !catalogXMLAccessible()) return;
    check_timer_ = startTimer(timing_.schedule_poll);
    QTimer::singleShot(0, this, &Freshen::autoCheckForUpdates);
}

void Freshen::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == check_timer_) autoCheckForUpdates();
}

void Freshen::autoCheckForUpdates()
{
    if (isBusy() ||
        !Calc::configuredTimeHasArrived(schedule_.last_check_time, schedule_.frequency, schedule_.frequency_number,
                                        schedule_.hour, schedule_.minute, schedule_.second, timing_.clock()))
        return;
    checkForUpdates();
}
