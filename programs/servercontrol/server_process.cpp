// Runs the image server as a child process, or takes charge of one left running, and keeps the
// state that is shown to the user. Output is cut into lines; those of the form <name = value>
// change the progress, status, warnings or speed, and the rest go to a log. The end of either kind
// of server leads to serverExited(), which tells a wanted stop, a restart and a crash apart by
// state_, so state_ must be set before a server is told to end. Calls through rpc_ run on
// relay_thread_, so the GUI does not wait for them.
#define KX_LOG_SOURCE "servercontrol"
#include "programs/servercontrol/server_process.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "libs/libovserver/server_lock.h"
#include "programs/servercontrol/notification.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QSocketNotifier>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <unistd.h>

using namespace std::chrono_literals;

namespace manager {

namespace {

constexpr int restart_seconds = 10;
constexpr std::chrono::seconds shutdown_limit(30);
constexpr int serving_step = 10;  // the uptime counts from this step of the start

// The value of a line "<name = value>", if the line is one of that name.
std::optional<QString> valueOf(const char* name, const QString& line)
{
    const QString prefix = QString("<%1 = ").arg(name);
    if (!line.startsWith(prefix)) return std::nullopt;
    // "<progress = 40>" gives "40". Each > in the value is removed, not just the closing one.
    return line.mid(prefix.size()).remove('>').remove('\r');
}

// Atomic, because start() writes it on the GUI thread while pool tasks read it to connect.
std::atomic<int> port;

// Rounds to two places, so 12.346 becomes 12.35, written in the style of the user's locale.
QString speedText(double speed) { return QString("%L1").arg(std::round(speed * 100) / 100); }

}  // namespace

int serverPort() { return port; }

bool connectToServer(KXRPCclient& client)
{
    return client.connect("127.0.0.1", static_cast<std::uint16_t>(port + node_port_offset));
}

ServerProcess::ServerProcess()
{
    port = KXGetVariables()->port;
    restart_timer_.setSingleShot(true);
    restart_timer_.setTimerType(Qt::PreciseTimer);
    child_.setStandardInputFile(QProcess::nullDevice());
    // Starts from the system's environment because the set given to QProcess replaces the
    // inherited one as a whole.
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(manager_variable, QString::number(QCoreApplication::applicationPid()));
    child_.setProcessEnvironment(environment);
    connect(&restart_timer_, &QTimer::timeout, this, &ServerProcess::start);
    connect(&child_, &QProcess::readyReadStandardOutput, this, &ServerProcess::readOutput);
    connect(&child_, &QProcess::readyReadStandardError, this, &ServerProcess::readOutput);
    connect(&child_, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), this, &ServerProcess::serverExited);
    lookForOtherServer();
}

ServerProcess::~ServerProcess()
{
    // Silences this object's own signals only; those of child_ still arrive, so serverExited() can
    // run during the shutdown.
    blockSignals(true);
    shutdown();
}

void ServerProcess::lookForOtherServer()
{
    if (isRunning()) return;
    // A taken lock first counts as foreign. If the server turns out to be one left behind,
    // takeOver() changes the state to RUNNING.
    state_ = isServerRunning() ? STATE::FOREIGN : STATE::STOPPED;
    if (std::optional<LEFTSERVER> left = findLeftServer()) takeOver(std::move(*left));
}

void ServerProcess::takeOver(LEFTSERVER server)
{
    auto* const ended = new QSocketNotifier(server.process.get(), QSocketNotifier::Read, this);
    connect(ended, &QSocketNotifier::activated, this, [this, ended] {
        // The descriptor stays readable once the process has ended, so the notifier is switched
        // off at once. It is deleted later because its own signal is still being handled.
        ended->setEnabled(false);
        ended->deleteLater();
        // Dropped before serverExited(), which must find no server running.
        left_server_.reset();
        serverExited();
    });
    started_with_ = {.cluster_node = server.cluster_node, .safe_mode = server.safe_mode};
    // Set back by the server's age, so one that has run for 90 seconds shows 90 at once.
    started_ = std::chrono::steady_clock::now() - server.age;
    progress_ = start_complete;
    state_ = STATE::RUNNING;
    // Moved only after its fields are read, and before askForSpeed(), whose answer is dropped
    // while left_server_ is empty.
    left_server_ = std::move(server);
    askForSpeed();
}

// The daemon has told its speed to the manager that started it, which is gone.
void ServerProcess::askForSpeed()
{
    relay_thread_.start([this] {
        const std::optional<double> speed = connectToServer(rpc_) ? rpc_.speed() : std::nullopt;
        // Back on this object's thread, where the server may have ended in the meantime; then the
        // answer is dropped and no further try is made.
        QMetaObject::invokeMethod(this, [this, speed] {
            if (!left_server_) return;
            if (speed) speed_ = speedText(*speed);
            else QTimer::singleShot(std::chrono::seconds(5), this, &ServerProcess::askForSpeed);  // it may be starting
            Q_EMIT changed();
        });
    });
}

void ServerProcess::start()
{
    if (state_ == STATE::FOREIGN) status_.clear();  // which announced this restart after a crash
    if (state_ == STATE::FOREIGN || isRunning()) return;
    // A start by hand may come during the wait after a crash and ends that wait.
    restart_timer_.stop();
    // A cluster node that finds the lock taken ends without an error line, which would be a crash every ten seconds.
    if (isServerRunning()) {
        // A restart arrives here with RESTARTING still set, which would otherwise remain with no
        // server behind it.
        state_ = STATE::STOPPED;
        Q_EMIT failed("server already running, exiting");
        return;
    }
    started_with_ = options_;
    status_.clear();
    QStringList arguments{"etc/kx.conf"};
    if (options_.safe_mode && !options_.cluster_node) arguments.prepend("-safe");
    started_ = std::chrono::steady_clock::now();
    // Somebody may have changed it since this program started, as when another program had taken it.
    port = KXConfiguredPort("etc/kx.conf");
    child_.start(options_.cluster_node ? node_program : "bin/ovserver-compat", arguments);
    // A program that cannot be started never emits finished, so serverExited() will not run and
    // the failure is dealt with here.
    state_ = child_.waitForStarted() ? STATE::RUNNING : STATE::STOPPED;
    if (state_ == STATE::STOPPED)
        KXLOG(LOG_LEVEL_ERROR, "Cannot start %s: %s", qUtf8Printable(child_.program()),
              qUtf8Printable(child_.errorString()));
    Q_EMIT changed();
}

// The argument tells serverExited() what to do after the end: STOPPING leaves the server down,
// RESTARTING starts it again.
void ServerProcess::terminateServer(STATE next)
{
    if (state_ == STATE::FOREIGN) return;
    restart_timer_.stop();
    // After a wanted stop the next crash is reported afresh.
    crash_told_.reset();
    // Set before the signals are sent. With nothing running no exit will follow, so the state goes
    // straight to STOPPED.
    state_ = isRunning() ? next : STATE::STOPPED;
    status_ = isRunning() ? tr("Stopping the server") : QString();
    if (left_server_) left_server_->signal(SIGTERM);
    child_.terminate();
    Q_EMIT changed();
}

void ServerProcess::stop() { terminateServer(STATE::STOPPING); }

void ServerProcess::restart()
{
    if (isRunning()) terminateServer(STATE::RESTARTING);
    else start();
}

void ServerProcess::stopAndWait()
{
    stop();
    QEventLoop loop;
    // changed() also comes for status and progress lines, hence the check. stop() has emitted its
    // own before this connection exists, so the loop is entered only if a server still runs.
    connect(this, &ServerProcess::changed, &loop, [&] {
        if (!isRunning()) loop.quit();
    });
    if (isRunning()) loop.exec(QEventLoop::ExcludeUserInputEvents);
}

qint64 ServerProcess::uptime() const
{
    const auto time = std::chrono::steady_clock::now() - started_;
    // started_ keeps its value after the server ends, so without the check the time would go on
    // counting.
    return isRunning() ? std::chrono::duration_cast<std::chrono::seconds>(time).count() : 0;
}

void ServerProcess::shutdown()
{
    // The waiting below still delivers the exit and with it changed(), which the listeners must no
    // longer get.
    disconnect(this, &ServerProcess::changed, nullptr, nullptr);
    disconnect(this, &ServerProcess::failed, nullptr, nullptr);
    stop();
    if (left_server_ && !left_server_->waitForEnd(shutdown_limit)) left_server_->signal(SIGKILL);
    if (child_.state() != QProcess::NotRunning &&
        !child_.waitForFinished(std::chrono::milliseconds(shutdown_limit).count())) {
        child_.kill();
        // Waits once more so that the killed process is gone before child_ is destroyed.
        child_.waitForFinished();
    }
    // The tasks use this object and rpc_, so they must end before the members do.
    relay_thread_.waitForDone();
}

// A line that is unfinished waits for its end, or for the end of the child.
QStringList ServerProcess::takeLines(QProcess::ProcessChannel channel)
{
    child_.setReadChannel(channel);
    QByteArray text;
    while (child_.canReadLine()) text += child_.readLine();
    // With the child gone no newline will come, so the rest is taken as it is. While it runs,
    // "<progress = 1" stays in the buffer until "0>" and the newline arrive.
    if (!isRunning()) text += child_.readAll();
    return QString::fromUtf8(text).split('\n', Qt::SkipEmptyParts);
}

void ServerProcess::readOutput()
{
    if (!child_.isOpen()) return;  // a server that was taken over has ended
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
        // The server is about to end by itself. Marked as stopping, its exit is not taken for a
        // crash and it is not started again.
        state_ = STATE::STOPPING;
        Q_EMIT failed(*error);
    } else if (const auto warning = valueOf("warning", line)) {
        warnings_ << *warning;
    } else if (const auto speed = valueOf("speed", line)) {
        bool is_number = false;
        const double number = speed->toDouble(&is_number);
        speed_ = is_number ? speedText(number) : *speed;
    } else if (const auto name = valueOf("installDownloadExtras", line)) {
        Q_EMIT downloadExtrasWanted(*name);
    } else {
        relay("stdout", line);
        return;
    }
    Q_EMIT changed();
}

// A negative step means that the start is finished and becomes start_complete; steps above
// start_complete are ignored. At serving_step the uptime begins again from zero, leaving out the
// time spent before it.
void ServerProcess::setProgress(int step)
{
    if (step > start_complete) return;
    progress_ = step < 0 ? start_complete : step;
    if (step < 0) status_.clear();
    if (step == serving_step) started_ = std::chrono::steady_clock::now();
}

// The line goes to the daemon's log while the daemon serves, else to ours.
void ServerProcess::relay(const char* channel, const QString& line)
{
    // Worked out here and copied into the task, since the state may have changed by the time the
    // task runs.
    const bool serving = isRunning() && state_ == STATE::RUNNING && progress_ == start_complete;
    relay_thread_.start([=, this] {
        if (serving) connectToServer(rpc_);
        else rpc_.disconnect();
        rpc_.kxlogmessage(relayed_log_source, channel, LOG_LEVEL_WARNING, line.toStdString());
    });
}

void ServerProcess::serverExited()
{
    // The last output comes first: an error line in it sets STOPPING, which decides the branch
    // below.
    readOutput();
    relay_thread_.start([this] { rpc_.disconnect(); });
    progress_ = 0;
    status_.clear();
    speed_.clear();
    warnings_.clear();
    if (state_ == STATE::RESTARTING) {
        start();
        return;
    }
    if (state_ == STATE::STOPPING) {
        state_ = STATE::STOPPED;
    } else {
        const bool starts_again = options_.restart_on_crash;
        // One that ends soon after each start would send a mail every ten seconds. Once a day will do.
        const auto now = std::chrono::steady_clock::now();
        // A server that crashes within an hour of its start is reported only if the last report is
        // at least 24 hours old. One that ran for two hours is always reported, and so is each
        // crash when no restart follows. Unreported crashes leave crash_told_ alone, so a loop of
        // crashes cannot put off the next report.
        const bool is_known = starts_again && crash_told_ && now - started_ < 1h && now - *crash_told_ < 24h;
        if (!is_known) {
            // Zero stands for no automatic restart.
            notifyCrash(starts_again ? restart_seconds : 0);
            crash_told_ = now;
        }
        KXLOG(LOG_LEVEL_ERROR, "Unexpected image server shutdown");
        if (starts_again) {
            status_ = tr("Unexpected image server shutdown restarting it in %1 seconds").arg(restart_seconds);
            restart_timer_.start(std::chrono::seconds(restart_seconds));
        }
    }
    Q_EMIT changed();
}

}  // namespace manager
