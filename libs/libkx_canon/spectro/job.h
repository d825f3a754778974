#pragma once
// A calibration check on a printer with a built-in spectrophotometer, for a driver's own delivery: the chart is printed
// and measured, and a label with the results may follow on the same sheet.

#include "kxlib/files/membuf.h"
#include "libs/libovserver/inline_label.h"

#include <functional>

namespace canon {

// What the driver knows about the job.
struct CANONSPECTROJOBINFO {
    std::uint8_t chartDataByte = 0;
    // These are values of the measure job's attributes, as in the driver's print files.
    std::uint8_t quality = 0;
    std::uint8_t cutMethod = 0;   // 0 leaves it to the printer
    std::uint8_t mediaClass = 0;  // 0 means glossy paper
    std::uint8_t mediaFlag = 0, mediaCode = 0;
    unsigned leftMargin = 0, rightMargin = 0, topMargin = 0, bottomMargin = 0;  // tenths of a millimetre
    // Appends the driver's raster set-up to the measure job. A negative result is a failure.
    std::function<int(const PAGESETUP&, KXMEMBUF&)> appendPlaneSetup;
    // The driver that writes the label; without one there is no label.
    std::optional<LABELDRIVER> label;
};

// Stores the results on the job's chart page. The result is 0, also after an abort, or -1. The results stay when only
// the label has failed.
int canonSpectroPrintJob(const CANONSPECTROJOBINFO& info, int printer_id, KXJOB& job, const ABORTFLAG& abort);

}  // namespace canon
