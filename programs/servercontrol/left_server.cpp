/*
 * Finds a daemon whose manager has died, and lets the caller signal it and wait for its end. The
 * lock file gives the process id, and /proc shows whether the manager named in the daemon's
 * environment is still its parent. Signals and waiting go through a process descriptor, so they
 * cannot reach a later process with the same id.
 */
#include "programs/servercontrol/left_server.h"

#include "libs/libovserver/server_lock.h"

#include <QFile>
#include <filesystem>
#include <poll.h>

extern "C" {  // Debian 12's header lacks it.
#include <sys/pidfd.h>
}

namespace fs = std::filesystem;

namespace manager {

namespace {

QByteArray contentOf(const QString& path)
{
    QFile file(path);
    file.open(QIODevice::ReadOnly);
    return file.readAll();
}

// A process whose parent has died gets another one.
bool isChildOf(const QByteArray& parent, const QString& process)
{
    // The line breaks on both sides make the match exact: 12 is not found in 123.
    return contentOf(process + "status").contains("\nPPid:\t" + parent + '\n');
}

}  // namespace

void LEFTSERVER::signal(int number) const { ::pidfd_send_signal(process.get(), number, nullptr, 0); }

bool LEFTSERVER::waitForEnd(std::chrono::milliseconds at_most) const
{
    pollfd ended{process.get(), POLLIN, 0};
    // False means that the time ran out or poll() failed.
    return ::poll(&ended, 1, static_cast<int>(at_most.count())) > 0;
}

std::optional<LEFTSERVER> findLeftServer()
{
    if (!isServerRunning()) return std::nullopt;
    const int id = contentOf(SERVERLOCK::path).toInt();
    // An empty or unreadable file gives 0.
    if (id <= 0) return std::nullopt;
    LEFTSERVER server{.process = UniqueFd(::pidfd_open(id, 0))};
    if (!server.process) return std::nullopt;

    const QString process = QString("/proc/%1/").arg(id);
    const QByteArray mark = QByteArray(manager_variable) + '=';
    for (const QByteArray& variable : contentOf(process + "environ").split('\0')) {
        if (!variable.startsWith(mark) || isChildOf(variable.mid(mark.size()), process)) continue;
        const QList<QByteArray> arguments = contentOf(process + "cmdline").split('\0');
        server.cluster_node = arguments.first().contains("ovslave");
        server.safe_mode = arguments.contains("-safe");
        std::error_code error;
        const auto started = fs::last_write_time(SERVERLOCK::path, error);
        server.age = std::chrono::duration_cast<std::chrono::seconds>(fs::file_time_type::clock::now() - started);
        return server;
    }
    return std::nullopt;
}

}  // namespace manager
