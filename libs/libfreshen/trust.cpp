// The service's CA certificate and public key, with their copies in etc/tls.
#define KX_LOG_SOURCE "freshen"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QDir>
#include <QSslConfiguration>
#include <sys/stat.h>

using namespace freshen;

namespace {

bool isPublicKey(const QString& name) { return name.endsWith(".pubkey"); }

bool isWellFormed(const QString& name, const QByteArray& content)
{
    if (!isPublicKey(name)) return !QSslCertificate(content).isNull();
    return content.contains("-----BEGIN PUBLIC KEY-----") && content.contains("-----END PUBLIC KEY-----");
}

bool isFresh(const QString& name, const QByteArray& content, const QDateTime& modified)
{
    if (content.isEmpty()) return false;
    const QDateTime now = QDateTime::currentDateTimeUtc();
    if (isPublicKey(name)) return isWellFormed(name, content) && modified >= now.addYears(-5);
    const QSslCertificate certificate(content);
    if (certificate.isNull()) qDebug() << "re-downloading invalid certificate" << name;
    else if (certificate.expiryDate() < now.addDays(30)) qDebug() << "re-downloading expired certificate" << name;
    else return true;
    return false;
}

// Whoever can replace these files decides what is installed, so only the owner may.
void keepCopy(const QString& path, const QByteArray& content, const QDateTime& modified)
{
    if (!replaceFile(path, content)) return;
    ::chmod(qUtf8Printable(path), 0644);
    QFile file(path);
    if (!modified.isValid() || !file.open(QIODevice::ReadOnly)) return;
    file.setFileTime(modified, QFile::FileAccessTime);
    file.setFileTime(modified, QFile::FileModificationTime);
}

void trust(const QByteArray& authorities)
{
    QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
    for (const QSslCertificate& certificate : QSslCertificate::fromData(authorities)) {
        if (configuration.caCertificates().contains(certificate)) continue;
        // A list of one's own stops Qt from loading the system's authorities on demand.
        if (configuration.caCertificates().isEmpty())
            configuration.addCaCertificates(QSslConfiguration::systemCaCertificates());
        configuration.addCaCertificate(certificate);
        QSslConfiguration::setDefaultConfiguration(configuration);
    }
}

}  // namespace

QByteArray Freshen::getKelvaroCertificate(const QString& name, const CHANNEL& channel)
{
    if (!isPlainFileName(name.toStdString())) return {};
    const QString etc = findEtcDirectory().value_or("etc");
    const QString directory = etc + "/tls/";
    if (!QFile::exists(directory) && QDir().mkpath(directory)) ::chmod(qUtf8Printable(directory), 0755);
    const QString path = directory + name;
    const QByteArray copy = readFile(path).value_or(QByteArray());
    // A copy that is of no use must not be answered with "not modified".
    QDateTime modified = isWellFormed(name, copy) ? QFileInfo(path).lastModified().toUTC() : QDateTime();
    if (isFresh(name, copy, modified) || serviceAddress().isEmpty()) return copy;

    if (!isPublicKey(name)) trust(copy);  // it may be the only one that vouches for the service
    const QByteArray published = downloadFile(serviceAddress() + "/certificates/" + name, modified, channel);
    // A web server may answer with a page of its own, which must not take the place of a copy that works.
    if (!isWellFormed(name, published)) return copy;
    qDebug() << "saving downloaded certificate" << name;
    keepCopy(path, published, modified);
    return published;
}

QByteArray Freshen::downloadFile(const QString& url, QDateTime& time, const CHANNEL& channel)
{
    const ANSWER answer = transfer({.url = url, .if_modified_since = time}, channel);
    if (answer.outcome == ANSWER::NETWORK_ERROR)
        KXLOG(LOG_LEVEL_ERROR, "%s", qUtf8Printable(networkErrorString(answer.error)));
    if (answer.last_modified.isValid()) time = answer.last_modified;
    return answer.body;
}

// Runs before the service is used, not when the object is made: a slow network must not hold up the host's start.
void Freshen::trustService(const CHANNEL& channel)
{
    if (serviceAddress().isEmpty()) return;
    const QByteArray content = getKelvaroCertificate("kelvaro_freshen_ca.pem", channel);
    if (content.isEmpty())
        KXLOG(LOG_LEVEL_ERROR, "Failed to fetch Kelvaro freshen CA certificate, software updates will not work");
    trust(content);
}
