#pragma once
// What was printed: a row for each finished job, and the length of media that each copy took.

#include "kxlib/items/job.h"
#include "programs/ovserver/web/sqldb.h"

class JobStatsDB : public SqlDB {
public:
    JobStatsDB();

    // Columns that a client may ask for, in the table's order; the packed record is none of them. Widths and heights
    // are inches.
    static std::vector<std::string> columns();

    // Steps through the rows in the order of their ids. A job id or time of 0 or less doesn't restrict.
    SQLSTATEMENT selectJobStats(const std::vector<std::string>& columns, int job_id, std::int64_t from,
                                std::int64_t to);
};

SQLVALUE jobticketName(const KXJOB& job);  // "Custom" for a job's own ticket, "Default" for none

void insertJobStats(const KXJOB& job);

// Shares of the job's media supply in percent that had been used before and after a copy.
struct MEDIAUSE {
    double before = 0, after = 0;
};
std::optional<MEDIAUSE> insertMediaUse(const KXJOB& job);  // none: no media set-up, or its supply isn't tracked
