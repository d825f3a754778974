#include "libs/libfreshen/transfer.h"

#include "kxlib/system/start.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QApplication>
#include <QAuthenticator>
#include <QBuffer>
#include <QEventLoop>
#include <QInputDialog>
#include <QProgressDialog>
#include <QScopeGuard>
#include <QTimer>
#include <future>

namespace freshen {
namespace {

constexpr int http_ok = 200, http_not_modified = 304;

QNetworkReply* send(QNetworkAccessManager& manager, const REQUEST& request, const QString& user_agent)
{
    QNetworkRequest message(request.url);
    if (!user_agent.isEmpty()) message.setHeader(QNetworkRequest::UserAgentHeader, user_agent);
    // Otherwise Qt inflates what the server calls compressed: without a limit, and also a package that is a gzip file.
    message.setRawHeader("Accept-Encoding", "identity");
    if (request.if_modified_since.isValid())
        message.setHeader(QNetworkRequest::IfModifiedSinceHeader, request.if_modified_since);
    const QNetworkProxy proxy = Freshen::proxyForQuery(QNetworkProxyQuery(request.url)).first();
    manager.setProxy(proxy.type() == QNetworkProxy::NoProxy ? QNetworkProxy() : proxy);
    if (request.head_only) return manager.head(message);
    message.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::NoLessSafeRedirectPolicy);
    return manager.get(message);
}

// The bar never moves back.
void showProgress(QProgressDialog& dialog, qint64 received, qint64 total)
{
    if (received <= 0 || total <= 0) return;
    const int percent = qRound(100.0 * static_cast<double>(std::min(received, total)) / static_cast<double>(total));
    if (percent > dialog.value()) dialog.setValue(percent);
}

ANSWER answerOf(const QNetworkReply& reply, const QByteArray& body)
{
    if (reply.error() != QNetworkReply::NoError) return {.error = reply.error()};
    const int status = reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    if (status == http_not_modified) return {.outcome = ANSWER::NOT_MODIFIED};
    if (status != http_ok) return {.error = QNetworkReply::ProtocolFailure};
    return {.outcome = ANSWER::COMPLETE,
            .body = body,
            .last_modified = reply.header(QNetworkRequest::LastModifiedHeader).toDateTime()};
}

}  // namespace

ANSWER transfer(const REQUEST& request, const CHANNEL& channel)
{
    if (channel.progress && channel.progress->wasCanceled()) return {.outcome = ANSWER::CANCELLED};
    std::optional<QNetworkAccessManager> own_manager;
    QNetworkAccessManager& manager = channel.manager ? *channel.manager : own_manager.emplace();
    const std::unique_ptr<QNetworkReply> reply(send(manager, request, channel.user_agent));

    QBuffer memory;
    memory.open(QIODevice::WriteOnly);
    QIODevice& sink = request.sink ? *request.sink : memory;
    std::optional<ANSWER> failure;
    QEventLoop loop;
    const auto giveUp = [&](const ANSWER& reason) {
        if (!failure) failure = reason;
        loop.quit();
    };
    const auto store = [&] {
        const QByteArray bytes = reply->readAll();
        if (sink.write(bytes) != bytes.size()) giveUp({.outcome = ANSWER::NOT_STORED});
        if (memory.size() > largest_document) giveUp({.error = QNetworkReply::UnknownContentError});
    };

    QTimer silence;
    silence.start(channel.silence);
    // While the user is asked for the proxy's password, it is not the server that is silent.
    QObject::connect(&silence, &QTimer::timeout, &loop, [&] {
        if (!qobject_cast<QInputDialog*>(QApplication::activeModalWidget()))
            giveUp({.error = QNetworkReply::TimeoutError});
    });
    QObject::connect(&manager, &QNetworkAccessManager::proxyAuthenticationRequired, &loop, [&] { silence.start(); });
    QObject::connect(reply.get(), &QNetworkReply::readyRead, &loop, [&] {
        silence.start();
        store();
    });
    QObject::connect(reply.get(), &QNetworkReply::finished, &loop, &QEventLoop::quit);
    if (channel.progress) {
        channel.progress->setValue(0);
        QObject::connect(channel.progress, &QProgressDialog::canceled, &loop, &QEventLoop::quit);
        QObject::connect(reply.get(), &QNetworkReply::downloadProgress, &loop,
                         [&](qint64 received, qint64 total) { showProgress(*channel.progress, received, total); });
    }
    if (!reply->isFinished()) loop.exec();

    const bool cancelled = !reply->isFinished() || (channel.progress && channel.progress->wasCanceled());
    if (cancelled) reply->abort();
    else if (reply->error() == QNetworkReply::NoError) store();
    if (failure) return *failure;
    return cancelled ? ANSWER{.outcome = ANSWER::CANCELLED} : answerOf(*reply, memory.data());
}

void runBesideEventLoop(const std::function<void()>& work)
{
    QEventLoop loop;
    std::future<void> done = std::async(std::launch::async, [&] {
        const auto wake = qScopeGuard([&] { QMetaObject::invokeMethod(&loop, "quit", Qt::QueuedConnection); });
        work();
    });
    loop.exec();
    done.get();
}

QString serviceAddress()
{
    QString address = QString::fromStdString(KXGetVariables()->update_service);
    if (!address.contains("://")) address.prepend("https://");
    while (address.endsWith('/')) address.chop(1);
    const QUrl url(address);
    return url.scheme() == "https" && !url.host().isEmpty() ? address : QString();
}

}  // namespace freshen
