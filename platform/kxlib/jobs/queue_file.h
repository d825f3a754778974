#pragma once
// The job queue on disk: "<item database>.jobs".

#include "kxlib/jobs/jobs.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct JOBROW {  // what lists, the scheduler and removal need; holds over the job's record
    unsigned id = 0;
    KXQUEUE queue = {};
    std::int64_t position = 0;
    JOBSTATUS status = JOBSTATUS_ACTIVE;
    int printer = 0;
    unsigned flags = 0;
    OWNERSHIP owner;
    std::int64_t done = 0;
    std::string received;                    // the first received file; jobs that share it share all
    unsigned document = 0, page = 0;         // as in the record
    std::optional<KXCANCELSCOPE> cancelled;  // it ends when its worker lets go of it
    std::vector<unsigned> pages;             // the jobs that stand on this sheet. Not stored: the record lists them
};
struct JOBCHANGE {
    std::optional<JOBROW> row;            // none: the job goes
    std::shared_ptr<const KXJOB> record;  // null: stays as it was. Its attached copies are those that `share` gave
};

class QUEUEFILE {
public:
    QUEUEFILE();
    ~QUEUEFILE();
    int open(const std::string& path, std::vector<JOBROW>& rows);  // rows in queue order. -1 after logging
    void close();

    // One transaction; one thread at a time. False: nothing was written, since there is no room. Only a change that
    // must not fail may use the space kept in reserve, and while that is gone no other is written.
    bool write(const std::map<unsigned, JOBCHANGE>& changes, bool must_not_fail);
    void renewReserve();  // when there is room for it again; like a write
    // What was written so far outlives a power cut, too, and not only a kill. Any thread, also beside a write; those
    // who come at the same time share the wait for the disk. False after logging.
    bool sync();

    // Any thread, also beside a write.
    std::shared_ptr<KXJOB> read(unsigned id);  // null: gone or damaged
    // Without their attached copies. False: some may be missing.
    bool readAll(const std::function<void(const KXJOB& job)>& use);
    void share(KXJOB& job);  // equal attached copies become one object
    void tidy();             // after a change, with no lock held: moves the log into the file

private:
    struct STATE;
    std::unique_ptr<STATE> state_;
};
