#pragma once
// On a full disk pages that were imaged give way to one that finds no room beside them. Their files go, and they are
// imaged again when it has left. So are pages whose files a power cut has taken, since nobody waits for the disk when
// they are made, and those that move to a printer for which they are drawn otherwise.

#include "kxlib/items/job.h"

// A page that gave way is imaged alone, since the others of its document are jobs of their own. So is that of a
// template.
inline bool isForOnePage(const KXJOB& job)
{
    return job.draxel_frame || (job.document_page > 0 && job.document_name.empty());
}

bool canBeImagedAgain(const KXJOB& job);  // its document is still there; charts and parts of pages have none

bool hasWholePages(const KXJOB& job);  // its files are as long as they were made

// What was made of its document, for a job that goes to the image queue. The files are left to the caller.
void forgetPages(KXJOB& job);

int KXJobGiveWay(unsigned id);  // -1: somebody works on the page by now
