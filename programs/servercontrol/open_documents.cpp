// Each path ends with a NUL, an empty one ends the list, and the receiver answers with one byte.
#include "programs/servercontrol/open_documents.h"

#include "kxapp/files.h"
#include "kxlib/files/unique_fd.h"

#include <QLocalSocket>
#include <QTimer>
#include <fcntl.h>
#include <sys/file.h>

namespace manager {

namespace {

constexpr int longest_list = 64 * 1024;
constexpr int wait_milliseconds = 60'000;  // a server manager that is ending stops its server first

QString socketName()
{
    return QString::fromStdString("orvane-servercontrol-" + KXDir::shortDigest(".")) +
           qEnvironmentVariable("DISPLAY").remove('/');
}

// Held while the socket's name comes or goes. Else one that ends could remove the next one's.
UniqueFd lockName()
{
    UniqueFd installation(::open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::flock(installation.get(), LOCK_EX);
    return installation;
}

bool reachRunningManager(QLocalSocket& socket)
{
    socket.connectToServer(socketName());
    return socket.waitForConnected(wait_milliseconds);
}

// Answers once the list is complete.
void receive(QLocalSocket* sender, QWidget* window, const OpenDocumentsService::OPEN& open)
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
    QTimer::singleShot(0, window, [open, files] { open(files); });
}

}  // namespace

bool handToRunningManager(const QStringList& files)
{
    QLocalSocket socket;
    if (!reachRunningManager(socket)) return false;
    socket.write(files.join(QChar::Null).toUtf8() + QByteArray(2, '\0'));
    return socket.waitForReadyRead(wait_milliseconds);
}

OpenDocumentsService::OpenDocumentsService()
{
    const UniqueFd lock = lockName();
    if (QLocalSocket probe; reachRunningManager(probe)) return;
    removeServer(socketName());
    setSocketOptions(UserAccessOption);
    listen(socketName());
}

OpenDocumentsService::~OpenDocumentsService() { close(); }

void OpenDocumentsService::close()
{
    const UniqueFd lock = lockName();
    QLocalServer::close();
}

void OpenDocumentsService::serve(QWidget* window, const OPEN& open)
{
    connect(this, &QLocalServer::newConnection, window, [=, this] {
        QLocalSocket* sender = nextPendingConnection();
        connect(sender, &QLocalSocket::disconnected, sender, &QObject::deleteLater);
        connect(sender, &QLocalSocket::readyRead, window, [=] { receive(sender, window, open); });
    });
}

}  // namespace manager
