/*
 * Obtains a software catalog by download or from an update file, and parses it only after its
 * signature has been verified. fetchCatalog() and unpackUpdateFile() each collect the text and the
 * signature, then both end in verifiedCatalog(). Failures come back in CATALOG::result. The
 * channel must have a task, because it is asked for cancellation without a null check.
 */
#include "libs/libfreshen/signed_catalog.h"

#include "kxapp/files.h"
#include "kxlib/system/crypto.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <cstdio>

namespace freshen {
namespace {

CATALOG verifiedCatalog(const QByteArray& text, const QByteArray& signature, const CHANNEL& channel)
{
    const QByteArray key = Freshen::getKelvaroCertificate("dongleCA.pubkey", channel);
    // Asked before the key is used: a cancelled download gives no usable key, and the user would
    // be told of a wrong signature.
    if (channel.task->isCancelled()) return {.result = CANCELLED};
    if (verifySignaturePEM(key.toStdString(), signature.toStdString(), text.toStdString()) != 0)
        return {.result = WRONG_SIGNATURE};
    CATALOG catalog;
    QString problem;
    int line = 0, column = 0;
    if (catalog.document.setContent(QString::fromUtf8(text.constData()), true, &problem, &line, &column))
        return catalog;
    return {.result = NO_CATALOG,
            .problem = QString("%1<br>%2 %3 %4 %5 %6")
                           .arg(Freshen::tr("Failed to parse software catalog from Kelvaro Software"),
                                problem.toHtmlEscaped(), Freshen::tr("at line"), QString::number(line),
                                Freshen::tr("and column"), QString::number(column))};
}

CATALOG failedFetch(const ANSWER& answer, const QString& failure, const QString& url)
{
    if (answer.outcome == ANSWER::CANCELLED) return {.result = CANCELLED};
    return {.result = NO_CATALOG,
            .problem = describeFailure(failure, url, answer),
            .proxy_wants_password = answer.error == QNetworkReply::ProxyAuthenticationRequiredError};
}

}  // namespace

CATALOG fetchCatalog(const QString& url, const CHANNEL& channel)
{
    const ANSWER catalog = transfer({.url = url}, channel);
    if (catalog.outcome != ANSWER::COMPLETE)
        return failedFetch(catalog, Freshen::tr("Failed to download software update catalog from Kelvaro Software"),
                           url);
    const QString signature_url = url + ".sig";
    const ANSWER signature = transfer({.url = signature_url}, channel);
    if (signature.outcome != ANSWER::COMPLETE)
        return failedFetch(signature,
                           Freshen::tr("Failed to download software update catalog signature from Kelvaro Software"),
                           signature_url);
    return verifiedCatalog(catalog.body, signature.body, channel);
}

CATALOG unpackUpdateFile(const QString& file, const QString& directory, const CHANNEL& channel)
{
    const GOON go_on = [&] { return !channel.task->isCancelled(); };
    // The whole archive is checked before anything is extracted, so a damaged one puts nothing
    // into the directory.
    const bool complete = paxFile::verify(file.toStdString(), go_on) == 0;
    const bool unpacked = complete && paxFile::extract(file.toStdString(), directory.toStdString(), {}, go_on) == 0;
    // Asked before the results are judged, since a call that was stopped would otherwise be
    // reported as a damaged archive or a failed extraction.
    if (!go_on()) return {.result = CANCELLED};
    if (!complete) std::fprintf(stderr, "file %s could not be verified\n", qUtf8Printable(file));
    else if (!unpacked)
        std::fprintf(stderr, "could not extract archive %s into %s\n", qUtf8Printable(file), qUtf8Printable(directory));
    if (!unpacked) return {.result = complete ? NOT_EXTRACTED : DAMAGED_ARCHIVE};

    const QByteArray catalog = readFile(directory + "/catalog.xml").value_or(QByteArray());
    // A missing catalog and an empty one count alike. For the signature they differ: a missing
    // file is WRONG_SIGNATURE, an empty one NO_LOCAL_CATALOG.
    if (catalog.isEmpty()) return {.result = NO_LOCAL_CATALOG};
    const std::optional<QByteArray> signature = readFile(directory + "/catalog.xml.sig");
    if (!signature) return {.result = WRONG_SIGNATURE};
    return signature->isEmpty() ? CATALOG{.result = NO_LOCAL_CATALOG} : verifiedCatalog(catalog, *signature, channel);
}

QString describeFailure(const QString& failure, const QString& url, const ANSWER& answer)
{
    // A refusal with status 404 shows 404, while a time-out has no status and shows Qt's own
    // number, 4. The failure text goes in unescaped, so it must already be rich text; the URL is
    // escaped.
    return QString("%1<br>%2 %3, %4<br>%5")
        .arg(failure, Freshen::tr("Error code was"),
             QString::number(answer.http_status ? answer.http_status : answer.error),
             Freshen::networkErrorString(answer.error), url.toHtmlEscaped());
}

}  // namespace freshen
