#pragma once
// What one job has from its master: stored items, the profiles and pictures that they name, and the job's own files.
// Items and profiles are shared by the jobs of one master and go with the last of them; a job's files lie in a directory of its own.
// All of it goes with the object.

#include "kxlib/items/job.h"
#include "programs/ovslave/master.h"

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

class FETCHED {
public:
    explicit FETCHED(MASTER& master) : master_(master) {}
    FETCHED(const FETCHED&) = delete;
    ~FETCHED();

    // Fetches what the step of the job needs and enters the local paths into the job. -1: something is missing, which is logged.
    int fetchAll(KXJOB& job);
    std::string masterPath(const std::string& path) const;     // of a file that was fetched for the job; empty: it is none

private:
    int  fetchItems(KXJOB& job);
    int  fetchItem(unsigned type, KXKEY_ELEMENT key);
    void localise(PACKETITEM& item);
    int  fetchFile(std::string& path);
    std::string shared(const std::string& master_path, const std::string& local_path);
    void hold(const std::string& local_path);

    MASTER& master_;
    std::string master_name_, master_spool_, master_icc_;
    std::string directory_;
    std::map<std::string, std::string> files_;                 // local path, path on the master
    std::set<std::pair<unsigned, KXKEY_ELEMENT>> items_;
    std::vector<std::string> shared_files_;                    // one entry for each use
};
