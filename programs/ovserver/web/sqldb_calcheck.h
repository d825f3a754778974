#pragma once
// Past calibration checks: of media set-ups, and of jobs that were printed with a chart.

#include "kxlib/items/client.h"
#include "kxlib/items/job.h"
#include "programs/ovserver/web/sqldb.h"

class MediaCalcheckHistoryDB : public SqlDB {
public:
    MediaCalcheckHistoryDB();
    std::vector<MEDIACALCHECKROW> selectMediaCalcheckHistory(const DATERANGE& range);
    std::vector<PACKETITEM> getMediasForRowIDs(const std::vector<unsigned>& ids)
    {
        return itemsOfRows(ids, "mediapk", TYPE_MEDIASETUP);
    }
};

class JobCalcheckHistoryDB : public SqlDB {
public:
    JobCalcheckHistoryDB();
    std::vector<JOBCALCHECKROW> selectJobCalcheckHistory(const DATERANGE& range);
    std::vector<PACKETITEM> getKXJOBsForRowIDs(const std::vector<unsigned>& ids)
    {
        return itemsOfRows(ids, "jobpk", TYPE_KXJOB);
    }
};

// Both do nothing while the history is switched off.
void SQLDBInsertCalcheckForKXJob(const KXJOB& job);  // when it was printed with a chart that has been measured
void insertCalcheckForMedia(KXKEYTO<TYPE_MEDIASETUP> media, const CALCHECKCHART& chart, const CALCHECKRESULTS& results);
