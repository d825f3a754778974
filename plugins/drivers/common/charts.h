#pragma once
// What drivers do differently for charts that calibrate a printer.

#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/output_driver.h"

#include <algorithm>

inline bool isMeasuredByPrinter(const KXJOB& job)
{
    return std::ranges::any_of(job.output_pages, [](const RIPJOBPAGE& page) {
        return page.type == PAGE_CALCHECK && (page.flags & PAGEFLAG_MEASURED_BY_PRINTER);
    });
}

// Tells whether the head of the page stays empty, by the options "always" and "for charts".
inline bool skipsHead(const OutputDriverObject& object, bool always, bool for_charts)
{
    if (object.inline_label) return false;
    return always || (for_charts && ((object.job.flags & JOB_ICC_TARGET) || isCalcheckChart(object.job)));
}
