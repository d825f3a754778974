#pragma once
// What printers with a built-in instrument share: the pages of a job that is to be measured, and the label with the
// results, which is printed on the same sheet. Failures are logged here.

#include "kxlib/draw/checkchart.h"
#include "kxlib/plugins/output_driver.h"

#include <memory>
#include <optional>
#include <string>

struct CHARTPAGES {           // both are the job's
    RIPJOBPAGE& chart;        // has patches, patches per row and a resolution; it takes the results
    const RIPJOBPAGE& print;  // has a file and a resolution
};
std::optional<CHARTPAGES> findChartPages(KXJOB& job);

// The page is out, but its chart must still dry and be measured, which may take a day. From here on neither a stop nor
// a kill prints the page again, unless it is nothing but the chart.
void notePrintedPage(KXJOB& job);

// Profiling and calibration charts never get a label.
bool takesInlineLabel(const KXJOB& job);

// The driver that writes the label. Inside a plug-in, LABELDRIVER{".ep2"} is that plug-in itself.
struct LABELDRIVER {
    const char* extension = "";
    decltype(&OutputDriverGetPaperProfile) paper_profile = OutputDriverGetPaperProfile;
    decltype(&OutputDriverGetImagingModel) imaging_model = OutputDriverGetImagingModel;
    decltype(&OutputDriverInit) init = OutputDriverInit;
    decltype(&OutputDriverWriteScanline) write_line = OutputDriverWriteScanline;
    decltype(&OutputDriverClose) close = OutputDriverClose;
    decltype(&OutputDriverCleanup) cleanup = OutputDriverCleanup;
};

class INLINELABEL {
public:
    // The label shows the results of the chart page, at that page's resolution. It borrows both arguments.
    static std::optional<INLINELABEL> make(const KXJOB& job, const RIPJOBPAGE& chart_page);
    unsigned height() const { return picture_->height(); }

    // Has the driver write a page with the label in black, `x` pixels from the left, and blank lines below it. The
    // answer is the path of the print file, which is removed with this object; it is empty after a failure.
    std::string print(const LABELDRIVER& driver, unsigned x, unsigned blank_lines);

private:
    INLINELABEL(const KXJOB& job, const RIPJOBPAGE& chart_page, std::unique_ptr<CHECKCHARTLABEL> picture)
        : job_(job), chart_page_(chart_page), picture_(std::move(picture))
    {
    }
    std::unique_ptr<OutputDriverObject> createPage(const LABELDRIVER& driver, unsigned x, unsigned blank_lines) const;
    int writeLines(const LABELDRIVER& driver, unsigned x);

    const KXJOB& job_;
    const RIPJOBPAGE& chart_page_;
    std::unique_ptr<CHECKCHARTLABEL> picture_;
    std::unique_ptr<OutputDriverObject> page_;  // owns the print file
};
