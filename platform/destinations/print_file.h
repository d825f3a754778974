#pragma once

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

// The file that goes to the printer. Empty after logging: the job has none.
inline std::string printFileOf(const KXJOB& job)
{
    for (const RIPJOBPAGE& page : job.output_pages)
        if (page.type == PAGE_PRINT && !page.files.empty()) return page.files.front().path;
    KXLOG(LOG_LEVEL_ERROR, "Job %s has no print file", job.name.c_str());
    return {};
}
