#pragma once
// What one job has from its master: stored items, the profiles and logos that they name, and the job's own files. Those
// lie in a directory of the job's own, whatever their paths are on the master, and go with this object.

#include "programs/ovslave/kept_files.h"
#include "programs/ovslave/kept_items.h"

#include <map>
#include <string>

class FETCHED {
public:
    explicit FETCHED(MASTER& master) : master_(master) {}
    ~FETCHED();

    // Fetches all that the job and the master's settings name, and enters the paths and keys that it has here. -1:
    // aborted, or something is missing, which is logged.
    int SlaveFetchAllReferences(KXJOB& job, SYSTEMSETTINGS& settings, const ABORTFLAG& abort);

    // The settings, and what the page reads of the master's installation, where this one differs. Null: aborted, or it
    // can't be had.
    std::shared_ptr<const PAGEDATA> fetchPageData(const PAGENEEDS& needs, const SYSTEMSETTINGS& settings,
                                                  const ABORTFLAG& abort);

    std::string masterPath(const std::string& path) const;  // of a file that was fetched for the job; empty: it is none
    void nameAsOnMaster(KXJOB& results) const { kept_items_.nameAsOnMaster(results); }

private:
    void localise(PACKETITEM& item, const KXJOB& job);
    JOBITEMS fetchItems(KXJOB& job, const SYSTEMSETTINGS& settings);
    int fetchFiles(KXJOB& job, const ABORTFLAG& abort);
    int fetchFile(std::string& path);
    int makeDirectory();

    MASTER& master_;
    std::string master_spool_, master_icc_;
    std::string directory_;
    std::map<std::string, std::string> job_files_;   // local path by path on the master
    std::map<std::string, std::string> kept_names_;  // name below "lib/icc" by path on the master
    bool complete_ = true;                           // no transfer of a profile or logo has failed
    KEPTFILES kept_files_;
    KEPTITEMS kept_items_;
};
