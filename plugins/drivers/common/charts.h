#pragma once
// What drivers do differently for charts that calibrate a printer.

#include "kxlib/output/pagesetup.h"
#include "libs/libovserver/inline_label.h"

#include <algorithm>

inline bool isMeasuredByPrinter(const KXJOB& job)
{
    return std::ranges::any_of(job.output_pages, [](const RIPJOBPAGE& page) {
        return page.type == PAGE_CALCHECK && (page.flags & PAGEFLAG_MEASURED_BY_PRINTER);
    });
}

// Tells whether the head of the page stays empty, by the options "always" and "for charts".
inline bool skipsHead(const KXJOB& job, bool always, bool for_charts)
{
    if (job.name == INLINE_LABEL_JOB_NAME) return false;
    return always || (for_charts && ((job.flags & JOB_ICC_TARGET) || isCalcheckChart(job)));
}
