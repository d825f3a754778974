#pragma once
// What was printed: a row for the copies that a printer has printed of a job before it left it, and on a shared sheet
// for those of each page. And the length of media that each copy took.

#include "kxlib/items/job.h"
#include "programs/ovserver/web/sqldb.h"

#include <map>
#include <memory>

// Which rows a report is about. A job id or time of 0 or less doesn't restrict.
struct JOBSTATSFILTER {
    int job_id = -1;
    std::int64_t from = 0, to = 0;           // when the job was done
    std::int64_t first_id = 0, last_id = 0;  // of the rows; see JobStatsDB::findRows
};

class JobStatsDB : public SqlDB {
public:
    JobStatsDB();

    // Columns that a client may ask for, in the table's order; the packed record is none of them. Widths and heights
    // are inches.
    static std::vector<std::string> columns();

    bool findRows(JOBSTATSFILTER& filter);  // fills in the ids between which its rows lie. False: see error()
    // Steps through the rows in the order of their ids, and gives each one's id behind the columns.
    SQLSTATEMENT selectJobStats(const std::vector<std::string>& columns, const JOBSTATSFILTER& filter);
};

SQLVALUE jobticketName(const KXJOB& job);  // "Custom" for a job's own ticket, "Default" for none
// As a table keeps it, which everybody on the machine may read: without the driver's options, which may hold a PIN.
std::vector<std::uint8_t> packJob(KXJOB job);

// The jobs of a sheet's pages, by number. Empty: the job is no such sheet, or is cancelled with a page. To be taken
// before it is printed: meanwhile somebody may move a page's further copies to another page set-up.
using SHEETPAGES = std::map<unsigned, std::shared_ptr<const KXJOB>>;
SHEETPAGES pagesOfSheet(const KXJOB& job);

void insertJobStats(const KXJOB& job, const SHEETPAGES& pages = {});  // for the copies that aren't listed yet

// Shares of the job's media supply in percent that had been used before and after a copy.
struct MEDIAUSE {
    double before = 0, after = 0;
};
std::optional<MEDIAUSE> insertMediaUse(const KXJOB& job);  // none: no media set-up, or its supply isn't tracked
