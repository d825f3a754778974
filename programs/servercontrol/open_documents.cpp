// Each path ends with a NUL, an empty one ends the list, and the receiver answers with one byte.
#include "programs/servercontrol/open_documents.h"

#include "kxapp/files.h"

#include <QLocalSocket>
#include <QTimer>

namespace manager {

namespace {

constexpr int longest_list = 64 * 1024;
constexpr int wait_milliseconds = 10'000;

QString socketName() { return QString::fromStdString("orvane-servercontrol-" + KXDir::shortDigest(".")); }

bool reachRunningManager(QLocalSocket& socket)
{
    socket.connectToServer(socketName());
    return socket.waitForConnected(wait_milliseconds);
}

}  // namespace

bool handToRunningManager(const QStringList& files)
{
    QLocalSocket socket;
    if (!reachRunningManager(socket)) return false;
    socket.write(files.join(QChar::Null).toUtf8() + QByteArray(2, '\0'));
    return socket.waitForReadyRead(wait_milliseconds);
}

OpenDocumentsService::OpenDocumentsService(std::function<void(const QStringList& files)> open) : open_(std::move(open))
{
    if (QLocalSocket probe; reachRunningManager(probe)) return;
    connect(this, &QLocalServer::newConnection, this, [this] {
        QLocalSocket* sender = nextPendingConnection();
        connect(sender, &QLocalSocket::disconnected, sender, &QObject::deleteLater);
        connect(sender, &QLocalSocket::readyRead, this, [this, sender] { receive(sender); });
    });
    removeServer(socketName());
    setSocketOptions(UserAccessOption);
    listen(socketName());
}

void OpenDocumentsService::receive(QLocalSocket* sender)
{
    const QByteArray list = sender->peek(longest_list);
    if (!list.endsWith(QByteArray(2, '\0'))) {
        if (list.size() == longest_list) sender->abort();
        return;
    }
    QStringList files;
    for (const QByteArray& path : list.chopped(2).split('\0')) files << QString::fromUtf8(path);
    sender->write("1");
    sender->flush();
    sender->disconnectFromServer();
    // Later, because a question may stay open for longer than the socket lives.
    QTimer::singleShot(0, this, [this, files] { open_(files); });
}

}  // namespace manager
