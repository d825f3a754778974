#pragma once

#include "programs/servercontrol/server_process.h"

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QStackedWidget>

namespace manager {

// The product's logo, or a complaint when the installation lacks it.
QLabel* makeLogoLabel();

// The inside of the main window: the product, and below it the server's start or its uptime.
class ServerPanel : public QWidget {
    Q_OBJECT
public:
    ServerPanel();

    void display(const ServerProcess& server);
    QPushButton* button() const { return button_; }  // starts and stops

    static QString uptimeText(qint64 seconds);
    static QString foreignServerText();  // HTML

private:
    QWidget* makeUptimePage();
    QWidget* makeProgressPage();

    const QString description_;  // kept, because the item store is closed during a backup
    QLabel* const info_ = new QLabel;
    QLabel* const safe_mode_ = new QLabel(tr("** STARTED IN SAFE MODE **"));
    QStackedWidget* const pages_ = new QStackedWidget;
    QLabel* const uptime_ = new QLabel;
    QLabel* const speed_ = new QLabel;
    QPushButton* const button_ = new QPushButton;
    QProgressBar* const progress_ = new QProgressBar;
};

}  // namespace manager
