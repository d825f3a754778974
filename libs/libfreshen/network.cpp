#include "kxlib/items/server.h"
#include "kxlib/system/machine.h"
#include "libs/libfreshen/freshen.h"

#include <QAuthenticator>
#include <QInputDialog>
#include <QLabel>

using namespace freshen;

QList<QNetworkProxy> Freshen::proxyForQuery(const QNetworkProxyQuery& query)
{
    QList<QNetworkProxy> proxies;
    for (const QNetworkProxy& proxy : QNetworkProxyFactory::systemProxyForQuery(query))
        if (proxy.type() != QNetworkProxy::DefaultProxy) proxies.append(proxy);
    if (proxies.isEmpty()) proxies.append(QNetworkProxy::NoProxy);
    return proxies;
}

void Freshen::requestauthentication(const QNetworkProxy&, QAuthenticator* authenticator)
{
    // The manager remembers an answer, so it asks again only when the proxy has refused it.
    if (std::exchange(proxy_answered_, true)) proxy_user_.clear();
    if (proxy_user_.isEmpty() && !requestUsernameAndPassword(progress_ && progress_->isVisible() ? progress_ : parent_))
        return;
    authenticator->setUser(proxy_user_);
    authenticator->setPassword(proxy_password_);
}

bool Freshen::requestUsernameAndPassword(QWidget* parent)
{
    const QString title = tr("Software Update proxy authentication");
    const QString user = QInputDialog::getText(parent, title, tr("Username"));
    if (user.isEmpty()) return false;
    const QString password = QInputDialog::getText(parent, title, tr("Password"), QLineEdit::Password);
    if (password.isEmpty()) return false;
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
    return QString("Mozilla/5.0 (Macintosh; Intel Mac OS X %1; %2; %3) %4/9.1")
        .arg(version, machine, productName(), productShortname())
        .simplified();
}

bool Freshen::urlExists(const QString& url)
{
    if (url.isEmpty() || url.contains('\r') || url.contains('\n')) return false;
    const CHANNEL channel{.silence = std::chrono::seconds(10)};
    trustService(channel);
    return transfer({.url = url, .head_only = true}, channel).outcome == ANSWER::COMPLETE;
}

QProgressDialog* Freshen::newProgressDialog(const QString& label, int maximum) const
{
    auto* const dialog = new QProgressDialog(parent_, Qt::WindowStaysOnTopHint);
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

void Freshen::beginProgress(const QString& label, int maximum)
{
    delete progress_;
    progress_ = newProgressDialog(label, maximum);
    progress_->show();
}

CHANNEL Freshen::openChannel(const QString& label)
{
    if (!network_) {
        network_ = std::make_unique<QNetworkAccessManager>();
        connect(network_.get(), &QNetworkAccessManager::proxyAuthenticationRequired, this,
                &Freshen::requestauthentication);
    }
    beginProgress(label, 100);
    const CHANNEL channel{
        .manager = network_.get(), .progress = progress_, .user_agent = userAgent(), .silence = timing_.silence};
    trustService(channel);
    return channel;
}

void Freshen::park()
{
    network_.reset();
    proxy_answered_ = false;
    delete progress_;
}
