#pragma once
// The daemon as a child process: starts and stops it, reads the lines in which it tells of its start, passes its other
// output on to its log, and deals with a crash. A daemon that an earlier manager left behind is taken over. It has no
// widgets; the main window shows it. For the GUI thread only. The working directory is the installation.

#include "kxapp/rpcclient.h"
#include "programs/servercontrol/background.h"
#include "programs/servercontrol/left_server.h"

#include <QProcess>
#include <QTimer>

namespace manager {

inline constexpr const char* relayed_log_source = "external task";
inline constexpr const char* node_program = "bin/ovslave-compat";
inline constexpr int node_port_offset = 3;  // from the configured port to the RPC port, the only one of a node

int serverPort();  // for clients, as the server that runs or ran last has read it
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
        FOREIGN  // another program has started the server; we never start or stop it
    };
    struct OPTIONS {
        bool restart_on_crash = true;
        bool cluster_node = false;
        bool safe_mode = false;  // a cluster node has none
    };
    static constexpr int start_complete = 11;  // the last step of progress()

    ServerProcess();
    ~ServerProcess() override;

    // Sees whether another program's server has come or gone. Not while this program holds the installation's lock.
    void lookForOtherServer();
    void setOptions(const OPTIONS& options) { options_ = options; }
    void start();
    void stop();  // doesn't wait; it also calls off the restart after a crash
    void restart();
    void stopAndWait();  // windows are painted meanwhile, but take no input
    // Stops it, and kills it after 30 seconds. Only downloadExtrasWanted() still comes: the server names what its
    // drivers lack while it ends.
    void shutdown();

    STATE state() const { return state_; }
    bool isRunning() const { return left_server_ || child_.state() != QProcess::NotRunning; }
    bool startsSoon() const { return restart_timer_.isActive(); }  // after a crash
    bool isClusterNode() const { return isRunning() && started_with_.cluster_node; }
    bool isInSafeMode() const { return isRunning() && started_with_.safe_mode && !started_with_.cluster_node; }
    int progress() const { return progress_; }
    const QString& status() const { return status_; }          // the step of the start that is under way, or the stop
    const QStringList& warnings() const { return warnings_; }  // what the last start had to do without
    const QString& speed() const { return speed_; }
    qint64 uptime() const;  // seconds

Q_SIGNALS:
    void changed();
    void failed(const QString& error);  // the daemon gives up its start
    void downloadExtrasWanted(const QString& name);

private:
    void takeOver(LEFTSERVER server);
    void askForSpeed();
    void terminateServer(STATE next);
    void readOutput();
    QStringList takeLines(QProcess::ProcessChannel channel);
    void handleLine(const QString& line);
    void setProgress(int step);
    void relay(const char* channel, const QString& line);
    void serverExited();

    QProcess child_;
    std::optional<LEFTSERVER> left_server_;  // runs in place of the child
    STATE state_ = STATE::STOPPED;
    OPTIONS options_, started_with_;
    int progress_ = 0;
    QString status_, speed_;
    QStringList warnings_;
    std::chrono::steady_clock::time_point started_;
    QTimer restart_timer_;
    std::optional<std::chrono::steady_clock::time_point> crash_told_;
    KXRPCclient rpc_;          // only the relay thread uses it
    BACKGROUND relay_thread_;  // a daemon that doesn't answer must not hold up the window
};

}  // namespace manager
