#pragma once
// Calibration charts that a client has printed and measured. They are rendered at once, beside the render queue.

#include "kxlib/items/job.h"

#include <optional>

struct CHARTPRINT {
    std::optional<PAGESETUP> pagesetup;
    KXJOB job;  // its origin is the temporary chart item, if there is one
};

int KXPrintChart(CHARTPRINT print);  // 0, or -1: no thread is to be had. The job stands in the render queue, active

// At the start, before anything is rendered: gives up the charts that were being rendered when the server was killed.
void removeInterruptedCharts();

// For each copy that was delivered: records and judges the chart that its printer should have measured. A chart that
// wasn't measured or has failed its tolerances says so in the job's messages. After an automatic check the failure also
// takes the printer offline, and the jobs that wait for it tell why.
void judgeChart(int printer_id, const KXJOB& job);
