#pragma once
// The step of the image queue: a document becomes one job a page, each with its imaged-page file. Jobs of the asset
// queue, which are images for layouts, take it too; the same set-up serves them all.

#include "kxlib/items/job.h"
#include "kxlib/log/step.h"
#include "shared/render/job/slots.h"

// The job was made for a page that did not come: it goes, with the files that were fetched for the document.
void endDocument(KXJOB job);

// The page stays as a failed job of its own, and a release images it alone. `job` becomes that of the page behind it,
// still active; if there is none, the filter says so. False: the fault isn't the page's, so the next one has to wait
// for it, too.
bool passOver(KXJOB& job, KXSTEPLOG& log, const std::function<void(const KXJOB& page)>& page_failed);

// Logs that the job fails, since its page is behind the last one that the document may have until somebody releases it.
void refuseFurtherPages(const KXJOB& job, unsigned last_page);

// `job` is the caller's working copy of an active job of either queue. It becomes each page's job in turn, and so does
// the log: name, id and pages change, and each page's job moves on as soon as it is imaged. A page that fails stays as
// a failed job of its own, and the document goes on with the next one. The slot's abort flag ends the step. 0: the
// document has ended, was cancelled or was stopped. -1: the job `job.id`, which is still active, can't be imaged, and
// stands for the pages after it.
int ImageJob(KXJOB& job, JOBSLOT& slot, KXSTEPLOG& log);
