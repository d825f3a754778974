#pragma once
// The profiles and logos of masters, in "lib/icc/_slave_icc_dir_". A copy has the digest of its content in its name, so
// it serves every master that has such a file, and none whose file has changed. Any thread may call.

#include "programs/ovslave/master.h"

#include <chrono>
#include <string>
#include <vector>

class KEPTFILES {  // those that one job uses
public:
    KEPTFILES() = default;
    KEPTFILES(const KEPTFILES&) = delete;
    ~KEPTFILES();

    // The name of the copy below "lib/icc", fetched unless it is here. For a file that the master lacks it is the name
    // of none, so that the step fares as it would there. Empty: the transfer failed.
    std::string use(MASTER& master, const std::string& master_path);

private:
    int fetchOnce(MASTER& master, const std::string& master_path, const std::string& name, const std::string& digest);
    std::vector<std::string> used_;
};

void dropKeptFiles(std::chrono::seconds unused_for);
void dropAllKeptFiles();  // while no job runs; also what an earlier run left
