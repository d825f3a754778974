#pragma once

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

// The first of them is the printer's data stream. Empty after logging: the job has none.
inline std::vector<PAGEFILE> printFilesOf(const KXJOB& job)
{
    for (const RIPJOBPAGE& page : job.output_pages)
        if (page.type == PAGE_PRINT && !page.files.empty()) return page.files;
    KXLOG(LOG_LEVEL_ERROR, "Job %s has no print file", job.name.c_str());
    return {};
}
