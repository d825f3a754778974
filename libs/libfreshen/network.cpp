/*
 * Links the update object to proxies, credentials and background tasks. overNetwork() wraps a work
 * function so that it gets a CHANNEL, and start() or runAndWait() runs the result on a TASK's
 * thread. start() returns at once and calls back from the event loop, while runAndWait() stays in
 * a loop of its own until the task has ended. Destroying a task cancels and joins it, so resetting
 * its pointer is enough to stop the work.
 */
#include "kxlib/items/server.h"
#include "kxlib/system/machine.h"
#include "libs/libfreshen/freshen.h"

#include <QEventLoop>
#include <QInputDialog>
#include <QLabel>
#include <QScopedValueRollback>
#include <future>

using namespace freshen;

QList<QNetworkProxy> Freshen::proxyForQuery(const QNetworkProxyQuery& query)
{
    QList<QNetworkProxy> proxies;
    for (const QNetworkProxy& proxy : QNetworkProxyFactory::systemProxyForQuery(query))
        if (proxy.type() != QNetworkProxy::DefaultProxy) proxies.append(proxy);
    // send() takes first() without a check, so the list must never be empty.
    if (proxies.isEmpty()) proxies.append(QNetworkProxy::NoProxy);
    return proxies;
}

bool Freshen::requestUsernameAndPassword(QWidget* parent)
{
    const QString title = tr("Software Update proxy authentication");
    const auto ask = [&](const QString& label, QLineEdit::EchoMode echo) {
        QInputDialog prompt(parent);
        prompt.setWindowTitle(title);
        prompt.setLabelText(label);
        prompt.setTextEchoMode(echo);
        return prompt.exec() == QDialog::Accepted ? prompt.textValue() : QString();
    };
    const QString user = ask(tr("Username"), QLineEdit::Normal);
    if (user.isEmpty()) return false;
    const QString password = ask(tr("Password"), QLineEdit::Password);
    if (password.isEmpty()) return false;
    // Both values are stored together, after both answers. A cancelled or empty second prompt thus
    // leaves the earlier pair untouched.
    proxy_user_ = user;
    proxy_password_ = password;
    return true;
}

// The service reads this form, whatever the system is.
QString Freshen::userAgent() const
{
    const PRODUCTINFO system = KXGetOSInfo();
    const QString version = QString("%1_%2_%3").arg(system.os_major).arg(system.os_minor).arg(system.os_patch);
    const QString machine = QString::fromStdString(system.os_name + "; " + system.os + "; " + system.processor);
    // One arg() call fills in all four values, so a "%1" inside a product name stays as it is.
    // simplified() turns line breaks in them into spaces, which keeps the header on one line.
    return QString("Mozilla/5.0 (Macintosh; Intel Mac OS X %1; %2; %3) %4/9.1")
        .arg(version, machine, productName(), productShortname())
        .simplified();
}

bool Freshen::urlExists(const QString& url)
{
    if (url.isEmpty() || url.contains('\r') || url.contains('\n')) return false;
    const auto ask = [&] {
        const CHANNEL channel{.silence = std::chrono::seconds(10)};
        trustService(channel);
        return transfer({.url = url, .head_only = true}, channel).outcome == ANSWER::COMPLETE;
    };
    // transfer() runs an event loop, so it gets another thread and the caller's events aren't
    // served meanwhile. get() blocks until the answer is there. The channel has no task, so
    // nothing can cancel this.
    return std::async(std::launch::async, ask).get();
}

QProgressDialog* Freshen::makeProgress(const QString& label, int maximum) const
{
    auto* const dialog = new QProgressDialog(parent_);
    auto* const text = new QLabel("    " + label);
    text->setTextFormat(Qt::PlainText);
    dialog->setLabel(text);
    dialog->setWindowTitle(thisProductName());
    dialog->setMinimumWidth(360);
    dialog->setAutoReset(false);  // one operation may fill the bar several times
    dialog->setRange(0, maximum);
    dialog->setValue(0);
    return dialog;
}

QProgressDialog* Freshen::showProgress(const QString& label, int maximum) const
{
    QProgressDialog* const dialog = makeProgress(label, maximum);
    dialog->show();
    return dialog;
}

// `then` runs in the event loop, after the task and its window have gone.
void Freshen::start(std::unique_ptr<TASK>& task, QProgressDialog* window, std::function<void(TASK&)> work,
                    const std::function<void()>& then)
{
    task = std::make_unique<TASK>(window, std::move(work));
    task->setParent(this);  // goes with it, should the program end before the event loop deletes it
    // The work may be done already, but ended() comes from a call queued to this thread, so
    // connecting after the construction can't miss it.
    connect(task.get(), &TASK::ended, this, [this, &task, then] {
        // This runs inside the task's own signal, so the task can't be deleted directly. Releasing
        // it empties the pointer, and then() may start the next task in it. The pointer must
        // outlive the work.
        task.release()->deleteLater();
        const QScopedValueRollback deciding(user_decides_, true);
        then();
    });
}

// For the updater program, which has nothing else to do meanwhile. The end of the program cancels the work.
void Freshen::runAndWait(QProgressDialog* window, std::function<void(TASK&)> work)
{
    QEventLoop loop;
    task_ = std::make_unique<TASK>(window, std::move(work));
    connect(task_.get(), &TASK::ended, &loop, &QEventLoop::quit);
    loop.exec();
    // If the loop was left early, this cancels the work and blocks until its thread has ended.
    task_.reset();
}

// The work gets a connection that all its requests share.
std::function<void(TASK&)> Freshen::overNetwork(const std::function<void(const CHANNEL&)>& work) const
{
    // Read on the caller's thread. The returned function keeps a copy, so new credentials need a
    // new call.
    const CHANNEL settings{.user_agent = userAgent(),
                           .proxy_user = proxy_user_,
                           .proxy_password = proxy_password_,
                           .silence = timing_.silence};
    return [=](TASK& task) {
        // Made here because a QObject belongs to the thread that creates it.
        QNetworkAccessManager manager;
        CHANNEL channel = settings;
        channel.manager = &manager;
        channel.task = &task;
        trustService(channel);
        work(channel);
    };
}

void Freshen::park() { task_.reset(); }
