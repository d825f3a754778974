#pragma once
// On a full disk pages that were imaged give way to one that finds no room beside them. Their files go, and they are
// imaged again when it has left.

#include "kxlib/items/job.h"

// A page that gave way is imaged alone, since the others of its document are jobs of their own. So is that of a
// template.
inline bool isForOnePage(const KXJOB& job)
{
    return job.draxel_frame || (job.document_page > 0 && job.document_name.empty());
}

// The youngest page that can give way to this job, or 0.
unsigned KXJobThatGivesWay(const KXJOB& to);

// Since nobody may be about to take the page, this is for the thread that takes jobs from the render queue. Pages that
// wait to be printed after `to` are taken by nobody. -1: the page doesn't wait any more.
int KXJobGiveWay(unsigned id);

// Whether the queue has a job with such a status.
bool KXAnyJob(KXQUEUE queue, bool (*wanted)(JOBSTATUS status));
