#pragma once

#include "kxlib/items/input.h"
#include "kxlib/items/server.h"
#include "kxlib/threads/abort.h"

#include <memory>
#include <string>
#include <vector>

class REMOTESESSION {                                  // one thread at a time; closes itself
public:
    int  list(const std::string& directory, std::vector<DIRENTRY>& entries);
    int  get(const std::string& remote_path, const std::string& local_path, const ABORTFLAG* abort);
    void setNice(int nice);                            // 0 full speed, n at most 8 MiB / n a second
};
std::unique_ptr<REMOTESESSION> FtpOpen(const std::string& host, const std::string& user, const std::string& password);
std::unique_ptr<REMOTESESSION> FtpRemotefsOpen(const std::string& host, const std::string& plugin_file);   // null
std::unique_ptr<REMOTESESSION> FtpAgentOpen(const std::string& agent_host);                                // null
int FtpGetFiles(REMOTESESSION&, const std::string& remote_dir, const std::string& local_dir,
                const std::string& remote_name, const std::string& local_name, const ABORTFLAG* abort);
int KXPollInputFilter(const SYSTEMSETTINGS&, const DBASEFILEINFO&, INPUTFILTER&, unsigned& options);
