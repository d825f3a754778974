#include "programs/ovserver/output/copies.h"

#include "kxlib/jobs/jobs.h"

#include <algorithm>

bool hasEnded(const KXJOB& job)
{
    return job.queue == QUEUE_DONE || job.queue == QUEUE_NESTED || job.queue == QUEUE_DUPLEXED;
}

unsigned copiesToDo(const KXJOB& job)
{
    const unsigned copies = std::max(1u, job.copies);
    return hasEnded(job) ? 0 : copies - std::min(copies, job.copies_printed);
}

void setCopiesToDo(KXJOB& job, unsigned copies) { job.copies = job.copies_printed + copies; }

// They stand one under the other: the entry is so many times as high as the page.
RIPJOBPAGE pageOnSheet(const KXJOB& source, const RIPJOBPAGE& page, unsigned times)
{
    return {.width = page.width,
            .height = page.height * times,
            .x_resolution = page.x_resolution,
            .y_resolution = page.y_resolution,
            .type = page.type,
            .page_number = source.id,
            .y_scale = double(times)};
}

// Sheets of earlier versions, whose entries have no resolution, tell only the height.
unsigned timesOnSheet(const RIPJOBPAGE& entry)
{
    if (entry.y_resolution > 0) return static_cast<unsigned>(entry.y_scale);
    const auto source = KXJobFindByJobIDReadonly(entry.page_number);
    const RIPJOBPAGE* const page = source ? KXFindRipJobPageOfType(source->output_pages, entry.type) : nullptr;
    return page && page->height ? std::max(1u, entry.height / page->height) : 1;
}

std::map<unsigned, unsigned> copiesOnSheet(const KXJOB& sheet)
{
    std::map<unsigned, unsigned> copies;
    for (const RIPJOBPAGE& entry : sheet.output_pages)
        if (entry.type == PAGE_NEST || entry.type == PAGE_DUPLEX)
            copies[entry.page_number] += copiesToDo(sheet) * timesOnSheet(entry);
    return copies;
}

JOBPLACES placesOf(const std::set<unsigned>& jobs)
{
    // In this order: what leaves for a sheet meanwhile is found there.
    JOBPLACES places;
    for (const unsigned id : jobs) {
        const auto job = KXJobFindByJobIDReadonly(id);
        auto& its = places[id];
        if (job && !hasEnded(*job)) its.push_back(job);
    }
    const auto isWanted = [&](const RIPJOBPAGE& entry) { return places.contains(entry.page_number); };
    for (const auto& sheet : KXJobGetGenericQueue(QUEUE_PRINT)) {
        if (std::ranges::none_of(sheet->output_pages, isWanted)) continue;  // clients ask for each page of thousands
        for (const auto& [page, copies] : copiesOnSheet(*sheet))
            if (const auto found = places.find(page); found != places.end() && copies) found->second.push_back(sheet);
    }
    return places;
}
