#pragma once
// Calibration checks on printers with a SpectroProofer, which measures a chart while the sheet leaves the printer.

#include "libs/libovserver/inline_label.h"

#include "kxlib/items/output.h"

#include <memory>
#include <vector>

namespace epson {

struct SPECTROPROOFER {
    const char* printer_name = "";      // by which the measuring library knows the series
    bool label_by_default = false;      // for options that lack the label's gadget
    double margins = 6;                 // millimetres, of two opposite sides together
    bool label_lengthens_page = false;  // a label below the chart lengthens the page too, not only the paper
};

// These are gadget ids of the driver's options; 0 where it has no such option.
struct MEASURINGOPTIONS {
    unsigned label = 0, illumination = 0, drying_time = 0, skip_always = 0, skip_charts = 0;
};

// These lay out the patches where the instrument looks for them, and serve as a driver's two chart entry points. The
// result is null without colours.
std::unique_ptr<KXPAINTER> chartForPagesetup(const std::vector<KXCOMBOCOLOUR>& colours, const PAGESETUP* pagesetup,
                                             unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane,
                                             unsigned job_id);
inline std::unique_ptr<KXPAINTER> chart(const USERGUI*, const std::vector<KXCOMBOCOLOUR>& colours,
                                        unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane)
{
    return chartForPagesetup(colours, nullptr, patches_per_row, mode, one_plane, 0);
}

// The measuring library, as the download extra of a driver. Without a page set-up that measures nobody needs it.
std::vector<std::string> downloadExtras();

// This prints the job's print file, has its chart measured, stores the results on the chart page and, if the options
// say so, has the driver write a label and prints that too. The answer is that of DestinationPrintJob; 0 also when it
// was stopped. Failures are logged.
int printAndMeasure(const SPECTROPROOFER& printer, const MEASURINGOPTIONS& options, const LABELDRIVER& driver,
                    KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort);

}  // namespace epson
