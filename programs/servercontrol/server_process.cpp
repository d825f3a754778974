#define KX_LOG_SOURCE "servercontrol"
#include "programs/servercontrol/server_process.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "libs/libovserver/server_lock.h"
#include "programs/servercontrol/notification.h"

#include <QEventLoop>

namespace manager {

namespace {

constexpr int restart_seconds = 10;
constexpr int shutdown_milliseconds = 30'000;
constexpr int serving_step = 10;  // the uptime counts from this step of the start

// The value of a line "<name = value>", if the line is one of that name.
std::optional<QString> valueOf(const char* name, const QString& line)
{
    const QString prefix = QString("<%1 = ").arg(name);
    if (!line.startsWith(prefix)) return std::nullopt;
    return line.mid(prefix.size()).remove('>').remove('\r');
}

}  // namespace

bool connectToServer(KXRPCclient& client)
{
    return client.connect("127.0.0.1", static_cast<std::uint16_t>(KXGetVariables()->port + 3));
}

ServerProcess::ServerProcess() : state_(isServerRunning() ? STATE::FOREIGN : STATE::STOPPED)
{
    restart_timer_.setSingleShot(true);
    restart_timer_.setTimerType(Qt::PreciseTimer);
    child_.setStandardInputFile(QProcess::nullDevice());
    connect(&restart_timer_, &QTimer::timeout, this, &ServerProcess::start);
    connect(&child_, &QProcess::readyReadStandardOutput, this, &ServerProcess::readOutput);
    connect(&child_, &QProcess::readyReadStandardError, this, &ServerProcess::readOutput);
    connect(&child_, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), this, &ServerProcess::serverExited);
}

ServerProcess::~ServerProcess() { shutdown(); }

void ServerProcess::start()
{
    if (state_ == STATE::FOREIGN || isRunning()) return;
    restart_timer_.stop();
    // A cluster node that finds the lock taken ends without an error line, which would be a crash every ten seconds.
    if (isServerRunning()) {
        state_ = STATE::STOPPED;
        Q_EMIT failed("server already running, exiting");
        return;
    }
    started_with_ = options_;
    QStringList arguments{"etc/kx.conf"};
    if (options_.safe_mode && !options_.cluster_node) arguments.prepend("-safe");
    uptime_.start();
    child_.start(options_.cluster_node ? node_program : "bin/ovserver-compat", arguments);
    state_ = child_.waitForStarted() ? STATE::RUNNING : STATE::STOPPED;
    if (state_ == STATE::STOPPED)
        KXLOG(LOG_LEVEL_ERROR, "Cannot start %s: %s", qUtf8Printable(child_.program()),
              qUtf8Printable(child_.errorString()));
    Q_EMIT changed();
}

void ServerProcess::terminateChild(STATE next)
{
    if (state_ == STATE::FOREIGN) return;
    restart_timer_.stop();
    state_ = isRunning() ? next : STATE::STOPPED;
    child_.terminate();
}

void ServerProcess::stop() { terminateChild(STATE::STOPPING); }

void ServerProcess::restart()
{
    if (isRunning()) terminateChild(STATE::RESTARTING);
    else start();
}

void ServerProcess::stopAndWait()
{
    stop();
    QEventLoop loop;
    connect(&child_, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &loop, &QEventLoop::quit);
    if (isRunning()) loop.exec(QEventLoop::ExcludeUserInputEvents);
}

void ServerProcess::shutdown()
{
    blockSignals(true);
    stop();
    if (isRunning() && !child_.waitForFinished(shutdown_milliseconds)) {
        child_.kill();
        child_.waitForFinished();
    }
    relay_thread_.waitForDone();
}

// A line that is unfinished waits for its end, or for the end of the child.
QStringList ServerProcess::takeLines(QProcess::ProcessChannel channel)
{
    child_.setReadChannel(channel);
    QByteArray text;
    while (child_.canReadLine()) text += child_.readLine();
    if (!isRunning()) text += child_.readAll();
    return QString::fromUtf8(text).split('\n', Qt::SkipEmptyParts);
}

void ServerProcess::readOutput()
{
    for (const QString& line : takeLines(QProcess::StandardOutput)) handleLine(line);
    for (const QString& line : takeLines(QProcess::StandardError))
        if (!line.startsWith("TIFFReadDirectory: Warning")) relay("stderr", line);
}

void ServerProcess::handleLine(const QString& line)
{
    if (const auto step = valueOf("progress", line)) {
        setProgress(step->toInt());
    } else if (const auto status = valueOf("status", line)) {
        status_ = *status;
    } else if (const auto error = valueOf("error", line)) {
        status_ = *error;
        state_ = STATE::STOPPING;
        Q_EMIT failed(*error);
    } else if (const auto speed = valueOf("speed", line)) {
        bool is_number = false;
        const double number = speed->toDouble(&is_number);
        speed_ = is_number ? QString("%L1").arg(number) : *speed;
    } else if (const auto name = valueOf("installDownloadExtras", line)) {
        Q_EMIT downloadExtrasWanted(*name);
    } else {
        relay("stdout", line);
        return;
    }
    Q_EMIT changed();
}

void ServerProcess::setProgress(int step)
{
    if (step > start_complete) return;
    progress_ = step < 0 ? start_complete : step;
    if (step < 0) status_.clear();
    if (step == serving_step) uptime_.start();
}

// The line goes to the daemon's log while the daemon serves, else to ours.
void ServerProcess::relay(const char* channel, const QString& line)
{
    const bool serving = isRunning() && state_ == STATE::RUNNING && progress_ == start_complete;
    relay_thread_.start([=, this] {
        if (serving) connectToServer(rpc_);
        else rpc_.disconnect();
        rpc_.kxlogmessage(relayed_log_source, channel, LOG_LEVEL_WARNING, line.toStdString());
    });
}

void ServerProcess::serverExited()
{
    readOutput();
    relay_thread_.start([this] { rpc_.disconnect(); });
    progress_ = 0;
    status_.clear();
    speed_.clear();
    if (state_ == STATE::RESTARTING) {
        start();
        return;
    }
    if (state_ == STATE::STOPPING) {
        state_ = STATE::STOPPED;
    } else if (options_.restart_on_crash) {
        notifyCrash(restart_seconds);
        KXLOG(LOG_LEVEL_ERROR, "Unexpected image server shutdown restarting it in %d seconds", restart_seconds);
        restart_timer_.start(std::chrono::seconds(restart_seconds));
    } else {
        notifyCrash(0);
        KXLOG(LOG_LEVEL_ERROR, "Unexpected image server shutdown");
    }
    Q_EMIT changed();
}

}  // namespace manager
