#pragma once
// The daemon as a child process: starts and stops it, reads the lines in which it tells of its start, passes its other
// output on to its log, and deals with a crash. It has no widgets; the main window shows it. For the GUI thread only.
// The working directory is the installation.

#include "kxapp/rpcclient.h"
#include "programs/servercontrol/background.h"

#include <QElapsedTimer>
#include <QProcess>
#include <QTimer>

namespace manager {

inline constexpr const char* relayed_log_source = "external task";
inline constexpr const char* node_program = "bin/ovslave-compat";

// Connects to the RPC port of this installation's daemon.
bool connectToServer(KXRPCclient& client);

class ServerProcess : public QObject {
    Q_OBJECT
public:
    enum class STATE {
        RUNNING,     // an end of the child is a crash
        STOPPING,    // its end is expected
        RESTARTING,  // it starts again when it has ended
        STOPPED,
        FOREIGN  // another program had started the server; we never start or stop it
    };
    struct OPTIONS {
        bool restart_on_crash = true;
        bool cluster_node = false;
        bool safe_mode = false;  // a cluster node has none
    };
    static constexpr int start_complete = 11;  // the last step of progress()

    ServerProcess();
    ~ServerProcess() override;

    void setOptions(const OPTIONS& options) { options_ = options; }
    void start();
    void stop();  // doesn't wait; it also calls off the restart after a crash
    void restart();
    void stopAndWait();  // windows are painted meanwhile, but take no input
    void shutdown();     // stops it, and kills it after 30 seconds; no signal follows

    STATE state() const { return state_; }
    bool isRunning() const { return child_.state() != QProcess::NotRunning; }
    bool isClusterNode() const { return isRunning() && started_with_.cluster_node; }
    bool isInSafeMode() const { return isRunning() && started_with_.safe_mode && !started_with_.cluster_node; }
    int progress() const { return progress_; }
    const QString& status() const { return status_; }  // the step of the start that is under way
    const QString& speed() const { return speed_; }
    qint64 uptime() const { return isRunning() ? uptime_.elapsed() / 1000 : 0; }  // seconds

Q_SIGNALS:
    void changed();
    void failed(const QString& error);  // the daemon gives up its start
    void downloadExtrasWanted(const QString& name);

private:
    void terminateChild(STATE next);
    void readOutput();
    QStringList takeLines(QProcess::ProcessChannel channel);
    void handleLine(const QString& line);
    void setProgress(int step);
    void relay(const char* channel, const QString& line);
    void serverExited();

    QProcess child_;
    STATE state_;
    OPTIONS options_, started_with_;
    int progress_ = 0;
    QString status_, speed_;
    QElapsedTimer uptime_;
    QTimer restart_timer_;
    KXRPCclient rpc_;          // only the relay thread uses it
    BACKGROUND relay_thread_;  // a daemon that doesn't answer must not hold up the window
};

}  // namespace manager
