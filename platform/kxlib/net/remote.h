#pragma once
// Sources that jobs are fetched from, and the polls of input filters. Failures are logged, passwords never.

#include "kxlib/items/input.h"
#include "kxlib/items/server.h"
#include "kxlib/threads/abort.h"

#include <memory>
#include <string>
#include <vector>

// An FTP connection, for one thread at a time. Paths that begin with a slash count from the source's root, others from
// the directory of the login. A pause of 30 seconds ends a transfer, and so does an abort, at once.
class REMOTESESSION {
public:
    ~REMOTESESSION();
    // files and directories, as the source orders them
    int list(const std::string& directory, std::vector<DIRENTRY>& entries);
    // the whole file or none
    int get(const std::string& remote_path, const std::string& local_path, const ABORTFLAG* abort);
    void setNice(int nice);  // 0 full speed, n at most 8 MiB / n a second

private:
    friend std::unique_ptr<REMOTESESSION> FtpOpen(const std::string&, const std::string&, const std::string&);
    REMOTESESSION();
    struct STATE;
    std::unique_ptr<STATE> state_;
};

// Connects and logs in, anonymously without a user. Null: it can't. The host may end in ":" and a port.
std::unique_ptr<REMOTESESSION> FtpOpen(const std::string& host, const std::string& user, const std::string& password);
// null: there are none
std::unique_ptr<REMOTESESSION> FtpRemotefsOpen(const std::string& host, const std::string& plugin_file);
std::unique_ptr<REMOTESESSION> FtpAgentOpen(const std::string& agent_host);  // null: there are none

void KXStopRemoteSessions();  // a stop: from now on every call of every session fails at once

int FtpGetFiles(REMOTESESSION& session, const std::string& remote_dir, const std::string& local_dir,
                const std::string& remote_name, const std::string& local_name, const ABORTFLAG* abort);

// Lets the input filter's plug-in look at its source, puts the jobs that are new there into the spool queue and stores
// the time of the poll. POLL_UNCHANGED is set in `options` when the job list is as it was. -1: the poll failed.
int KXPollInputFilter(const SYSTEMSETTINGS& settings, const DBASEFILEINFO& info, INPUTFILTER& filter,
                      unsigned& options);
