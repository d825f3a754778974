#include "kxlib/jobs/documents.h"

#include "kxlib/jobs/jobs.h"

#include <algorithm>

// A document of which no page is imaged yet has none.
static unsigned pageInDocument(const KXJOB& job) { return std::max(1u, job.document_page); }

unsigned firstPageOfSheet(const KXJOB& page) { return (pageInDocument(page) - 1) / 2 * 2 + 1; }

MISSINGPAGES missingPages()
{
    MISSINGPAGES documents;
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_DUPLEX})
        for (const auto& job : KXJobGetGenericQueue(queue)) {
            if (job->status > JOBSTATUS_WAITING) {
                documents.stopped.insert(job->document);
            } else if (queue != QUEUE_DUPLEX) {
                auto& first = documents.coming[job->document];
                if (!first || pageInDocument(*job) < pageInDocument(*first)) first = job;
            }
        }
    return documents;
}
