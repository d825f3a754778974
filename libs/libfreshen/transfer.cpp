/*
 * Carries out one HTTP request and waits for it in a local event loop. send() builds the request,
 * signals pass the body on as it arrives, and the loop ends when the reply finishes, the task is
 * cancelled or a first failure is noted. answerOf() then translates a finished reply.
 * serviceAddress() stands apart and accepts only an https address from the configuration.
 */
#include "libs/libfreshen/transfer.h"

#include "kxlib/system/start.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QAuthenticator>
#include <QBuffer>
#include <QEventLoop>
#include <QTimer>

namespace freshen {
namespace {

constexpr int http_ok = 200, http_not_modified = 304, http_first_refusal = 400;

QNetworkReply* send(QNetworkAccessManager& manager, const REQUEST& request, const QString& user_agent)
{
    QNetworkRequest message(request.url);
    if (!user_agent.isEmpty()) message.setHeader(QNetworkRequest::UserAgentHeader, user_agent);
    // Otherwise Qt inflates what the server calls compressed: without a limit, and also a package that is a gzip file.
    message.setRawHeader("Accept-Encoding", "identity");
    if (request.if_modified_since.isValid())
        message.setHeader(QNetworkRequest::IfModifiedSinceHeader, request.if_modified_since);
    const QNetworkProxy proxy = Freshen::proxyForQuery(QNetworkProxyQuery(request.url)).first();
    // Without a system proxy the manager gets Qt's default type, so a proxy set for the
    // application still applies.
    manager.setProxy(proxy.type() == QNetworkProxy::NoProxy ? QNetworkProxy() : proxy);
    if (request.head_only) return manager.head(message);
    // Follows redirections, but not from https to http.
    message.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::NoLessSafeRedirectPolicy);
    return manager.get(message);
}

ANSWER answerOf(const QNetworkReply& reply, const QByteArray& body)
{
    const int status = reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    if (reply.error() != QNetworkReply::NoError)
        return {.error = reply.error(), .http_status = status >= http_first_refusal ? status : 0};
    if (status == http_not_modified) return {.outcome = ANSWER::NOT_MODIFIED};
    // Other successes fail as well: a 206, for instance, brings just a part of the body.
    if (status != http_ok) return {.error = QNetworkReply::ProtocolFailure};
    return {.outcome = ANSWER::COMPLETE,
            .body = body,
            .last_modified = reply.header(QNetworkRequest::LastModifiedHeader).toDateTime()};
}

}  // namespace

ANSWER transfer(const REQUEST& request, const CHANNEL& channel)
{
    // Declared before the reply, so it is destroyed after it.
    std::optional<QNetworkAccessManager> own_manager;
    QNetworkAccessManager& manager = channel.manager ? *channel.manager : own_manager.emplace();
    QEventLoop loop;
    // Connected before the first check, so a cancel between the two isn't lost: its queued call
    // ends the loop once that runs.
    if (channel.task) QObject::connect(channel.task, &TASK::cancelled, &loop, &QEventLoop::quit);
    const auto isCancelled = [&] { return channel.task && channel.task->isCancelled(); };
    if (isCancelled()) return {.outcome = ANSWER::CANCELLED};
    const std::unique_ptr<QNetworkReply> reply(send(manager, request, channel.user_agent));

    QBuffer memory;
    memory.open(QIODevice::WriteOnly);
    QIODevice& sink = request.sink ? *request.sink : memory;
    std::optional<ANSWER> failure;
    const auto giveUp = [&](const ANSWER& reason) {
        if (!failure) failure = reason;
        loop.quit();
    };
    const auto store = [&] {
        const QByteArray bytes = reply->readAll();
        if (sink.write(bytes) != bytes.size()) giveUp({.outcome = ANSWER::NOT_STORED});
        // `memory` stays empty when the request has a sink, so the limit doesn't apply to packages
        // written to a file.
        if (memory.size() > largest_document) giveUp({.error = QNetworkReply::UnknownContentError});
    };

    QTimer silence;
    silence.start(channel.silence);
    QObject::connect(&silence, &QTimer::timeout, &loop, [&] { giveUp({.error = QNetworkReply::TimeoutError}); });
    QObject::connect(reply.get(), &QNetworkReply::readyRead, &loop, [&] {
        // Restarted with each arrival, so the limit is on the pause and not on the whole download.
        silence.start();
        store();
    });
    QObject::connect(reply.get(), &QNetworkReply::finished, &loop, &QEventLoop::quit);
    // A proxy that refuses the password asks again. Then the request fails, and the user can be asked.
    QObject::connect(&manager, &QNetworkAccessManager::proxyAuthenticationRequired, &loop,
                     [&, offered = false](const QNetworkProxy&, QAuthenticator* authenticator) mutable {
                         if (std::exchange(offered, true) || channel.proxy_user.isEmpty()) return;
                         authenticator->setUser(channel.proxy_user);
                         authenticator->setPassword(channel.proxy_password);
                     });
    if (channel.task) {
        channel.task->showValue(0);
        QObject::connect(reply.get(), &QNetworkReply::downloadProgress, &loop, [&](qint64 received, qint64 total) {
            // 512 of 2048 bytes show 25. The total is -1 while the length is unknown, and then the
            // bar stays still.
            if (received > 0 && total > 0) channel.task->showValue(static_cast<int>(100 * received / total));
        });
    }
    if (!reply->isFinished()) loop.exec();

    const bool cancelled = !reply->isFinished() || isCancelled();
    if (cancelled) reply->abort();
    else if (reply->error() == QNetworkReply::NoError) store();
    // Comes before the cancellation, because giveUp() also leaves the reply unfinished.
    if (failure) return *failure;
    return cancelled ? ANSWER{.outcome = ANSWER::CANCELLED} : answerOf(*reply, memory.data());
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
