#pragma once
// Jobs whose ticket names a Draxel template: each page of the document gets a sheet, and stands there in every frame.
//
//   1. The document becomes an asset, a job a page.
//   2. An available page gives way to frame jobs, one for each turn and scale that the frames ask for. They image the
//      page anew, at the printer's resolution, and wait in the nest queue with their colours converted.
//   3. When all have come they are put together into one imaged page, which is screened and printed.
//
// Every step leaves its state in the job queue, so the conversion goes on after a stop.

#include "kxlib/items/job.h"

#include <vector>

bool asksForDraxelTemplate(const JOBTICKET& ticket);

// The frames of the ticket's template that hold a job. Empty after logging: it can't be read, is spoiled or has none.
std::vector<DRAXELFRAME> draxelFramesFor(const KXJOB& job, const JOBTICKET& ticket);
// One frame job serves both.
bool showPageAlike(DRAXELFRAME a, DRAXELFRAME b);

// step 1, for an active job of the autodetect queue whose ticket asks for a template. -1: the caller fails it
int jobConvertToDraxelJob(KXJOB& job);
int layOutNextAsset(KXQUEUE queue);  // step 2, for a manager of the asset queue. 1: there was one
