/*
 * Shows the state of a ServerProcess in the main window. The constructor builds the widgets once,
 * with a stack of two pages for the uptime and the progress of a start, and display() then sets
 * every changing text, page and button state anew from the server it is given. The panel keeps no
 * server state between calls, so display() has to be called after each change and regularly for
 * the uptime to advance. The button is only drawn here; its clicks are for the owner to connect.
 */
#include "programs/servercontrol/server_panel.h"

#include "kxwidgets/widgets.h"
#include "programs/servercontrol/product.h"

#include <QBoxLayout>
#include <QFile>
#include <QTime>

namespace manager {

namespace {

enum PAGE { UPTIME_PAGE, PROGRESS_PAGE };

void embolden(QLabel* label)
{
    QFont font;
    font.setBold(true);
    label->setFont(font);
}

}  // namespace

QLabel* makeLogoLabel()
{
    const QString file = "lib/images/logo-" + productKey();
    // The path is relative, so the current directory must be the installation. An SVG is
    // preferred; without one the PNG is tried, and if that is missing too the pixmap is null and
    // the text below replaces it.
    const QPixmap logo =
        QFile::exists(file + ".svg") ? KXGfx::svgToPixmap(file + ".svg", {400, 55}) : QPixmap(file + ".png");
    auto* label = new QLabel;
    label->setObjectName("logo_label");
    label->setAlignment(Qt::AlignCenter);
    if (logo.isNull()) label->setText(ServerPanel::tr("Product is damaged, please reinstall to correct"));
    else label->setPixmap(logo);
    return label;
}

ServerPanel::ServerPanel() : description_(productDescription())
{
    setObjectName("ServerPanel_UI");
    info_->setObjectName("info_label");
    info_->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    info_->setWordWrap(true);
    // Keeps room for three lines, so that a short message coming or going does not move the
    // widgets below.
    info_->setMinimumHeight(3 * fontMetrics().lineSpacing());
    safe_mode_->setObjectName("safe_mode_label");
    safe_mode_->setAlignment(Qt::AlignCenter);
    safe_mode_->setStyleSheet("background: #f2c14e; color: #1d2329; border-radius: 4px; padding: 4px 12px");
    embolden(safe_mode_);
    pages_->setObjectName("happening_stack");
    pages_->insertWidget(UPTIME_PAGE, makeUptimePage());
    pages_->insertWidget(PROGRESS_PAGE, makeProgressPage());

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(24, 20, 24, 0);
    // This stretch and the equal one below the text keep the logo and text in the middle of the
    // free height.
    column->addStretch(1);
    column->addWidget(makeLogoLabel());
    column->addSpacing(12);
    column->addWidget(info_);
    column->addStretch(1);
    column->addWidget(safe_mode_, 0, Qt::AlignHCenter);
    column->addWidget(pages_);
}

QWidget* ServerPanel::makeUptimePage()
{
    uptime_->setObjectName("uptime_label");
    speed_->setObjectName("kxmips_text");
    // The speed can be text just as the server printed it, so it must not be read as markup.
    speed_->setTextFormat(Qt::PlainText);
    for (QLabel* value : {uptime_, speed_}) {
        // Made bold before measuring, since bold digits are wider. The minimum is the width of
        // 00:00:00, which keeps the row steady as the digits change.
        embolden(value);
        value->setMinimumWidth(value->fontMetrics().horizontalAdvance(uptimeText(0)));
    }
    button_->setObjectName("restart_button");
    button_->setMinimumSize(140, 34);

    auto* page = new QWidget;
    auto* row = new QHBoxLayout(page);
    row->addStretch();
    row->addWidget(new QLabel(tr("Uptime:")));
    row->addWidget(uptime_);
    row->addSpacing(16);
    row->addWidget(button_);
    row->addSpacing(16);
    row->addWidget(new QLabel(tr("Speed:")));
    row->addWidget(speed_);
    row->addStretch();
    return page;
}

QWidget* ServerPanel::makeProgressPage()
{
    progress_->setObjectName("init_progress");
    progress_->setRange(0, ServerProcess::start_complete);
    auto* page = new QWidget;
    (new QHBoxLayout(page))->addWidget(progress_);
    return page;
}

void ServerPanel::display(const ServerProcess& server)
{
    // A server that is stopping or restarting still runs but does not count as serving, so no
    // listening port is shown for it.
    const bool running = server.isRunning(), serving = running && server.state() == ServerProcess::STATE::RUNNING;
    const bool stopping = running && server.state() == ServerProcess::STATE::STOPPING;
    const bool foreign = server.state() == ServerProcess::STATE::FOREIGN;
    QString info = description_;
    const int port = serverPort();
    if (serving && server.isClusterNode())
        info += QString("<br>%1 %2").arg(tr("Listening for master connections on port")).arg(port + node_port_offset);
    else if (serving) info += QString("<br>%1 %2").arg(tr("Listening for client connections on port")).arg(port);
    // The text is shown as HTML, so the warnings are escaped, while foreignServerText() brings its
    // own line breaks and is not.
    for (const QString& warning : server.warnings()) info += "<br>" + warning.toHtmlEscaped();
    if (foreign) info += "<br><br>" + foreignServerText();
    info_->setText(info);
    safe_mode_->setVisible(server.isInSafeMode());

    pages_->setCurrentIndex(running && server.progress() < ServerProcess::start_complete ? PROGRESS_PAGE : UPTIME_PAGE);
    progress_->setValue(server.progress());
    uptime_->setText(foreign ? QString() : uptimeText(server.uptime()));
    speed_->setText(server.speed());
    // Stopping is tested first because such a server is still running. During a restart the button
    // says Stop server and stays enabled, so the restart can be turned into a stop.
    button_->setText(stopping ? tr("Stopping...") : running ? tr("Stop server") : tr("Start server"));
    button_->setIcon(QIcon(running ? ":/servercontrol/stop.svg" : ":/servercontrol/start.svg"));
    button_->setEnabled(!foreign && !stopping);
}

// Days are split off because QTime wraps at midnight. 90061 seconds are one day and 3661 seconds,
// which gives "1 day 01:01:01"; 59 seconds give "00:00:59" with no day part.
QString ServerPanel::uptimeText(qint64 seconds)
{
    constexpr int day = 24 * 60 * 60;
    const qint64 days = seconds / day;
    const QString clock = QTime(0, 0).addSecs(static_cast<int>(seconds % day)).toString("hh:mm:ss");
    return days == 0 ? clock : QString("%1 %2 %3").arg(days).arg(days == 1 ? tr("day") : tr("days"), clock);
}

QString ServerPanel::foreignServerText()
{
    return tr("The server has already been started by another program<br>") +
           tr("Please stop it using the program that started it and try again");
}

}  // namespace manager
