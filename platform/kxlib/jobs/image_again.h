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

// Its document is still there. Charts and parts of pages have none.
bool KXCanGiveWay(const KXJOB& job);

// Of two pages that wait for room the one of the older document goes first.
bool KXBelongsToOlderDocument(unsigned id, unsigned than);

// The youngest page that can give way to this job, or 0. With `also_sides` a page, too, that waits for the other side
// of its sheet, if its document is younger.
unsigned KXJobThatGivesWay(const KXJOB& to, bool also_sides);

// Since nobody may be about to take the page, this is for the thread that takes jobs from the render queue. Pages that
// wait to be printed after `to` are taken by nobody, and the thread that joins sides looks where they are when it has
// taken them. -1: the page doesn't wait any more.
int KXJobGiveWay(unsigned id);
