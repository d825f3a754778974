/*
 * Derives the job of a document's next page from the job of the page before, and looks through the
 * image, render and duplex queues for documents whose pages can't all be joined yet.
 */
#include "kxlib/jobs/documents.h"

#include "kxlib/jobs/jobs.h"

#include <algorithm>
#include <ctime>

// A document of which no page is imaged yet has none.
static unsigned pageInDocument(const KXJOB& job) { return std::max(1u, job.document_page); }

std::string nameOfPage(const std::string& document, unsigned page)
{
    return document + " page " + std::to_string(page);
}

KXJOB jobOfNextPage(const KXJOB& page, unsigned id)
{
    KXJOB next = page;
    next.id = id;
    next.status = JOBSTATUS_ACTIVE;
    // Later pages copy this from their predecessor, so page 3 still names the job of page 1, not
    // that of page 2.
    if (page.queue == QUEUE_ASSET && !page.origin_id) next.origin_id = page.id;
    next.submit_time = std::time(nullptr);
    next.percent = 0;
    next.process_time = next.done_time = 0;
    next.image_time = 0;
    next.output_pages.clear();
    next.imaged_preview.clear();
    next.log.clear();
    next.document_page = pageInDocument(page) + 1;
    if (next.document_page == 2) next.flags2 |= JOB2_COPIES_APART;
    next.name = nameOfPage(page.document_name, next.document_page);
    return next;
}

// The integer division pairs the pages: 3 and 4 both give 3, and 5 gives 5.
unsigned firstPageOfSheet(const KXJOB& page) { return (pageInDocument(page) - 1) / 2 * 2 + 1; }

MISSINGPAGES missingPages()
{
    MISSINGPAGES documents;
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_DUPLEX})
        for (const auto& job : KXJobGetGenericQueue(queue)) {
            const bool is_held = job->status == JOBSTATUS_HELD || job->status == JOBSTATUS_WAITING_MEDIA;
            // This relies on the order of the JOBSTATUS values.
            if (job->status > JOBSTATUS_WAITING && !is_held) {
                documents.stopped.insert(job->document);
            } else if (is_held || queue != QUEUE_DUPLEX) {
                // A page in the duplex queue that isn't held has arrived, so it doesn't count as
                // coming. A new entry is null until the next line fills it.
                auto& first = documents.coming[job->document];
                if (!first || pageInDocument(*job) < pageInDocument(*first)) first = job;
            }
        }
    return documents;
}
