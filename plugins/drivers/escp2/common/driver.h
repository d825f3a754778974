#pragma once
// Makes an output driver of a description:
//
//     constexpr MODEL model{...};
//     EXPORT_ESCP2_DRIVER(model)
//     EXPORT_ESCP2_PRINT_MODES              // the print mode is an option, and decides the resolution
//     EXPORT_ESCP2_MEASURING                // the printer has an instrument for charts
//
// The entry points that all models have are in driver.cpp.

#include "plugins/drivers/escp2/common/model.h"

#include "kxlib/draw/painter.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/instrument.h"
#include "kxlib/plugins/output_driver.h"

namespace escp2 {
extern const MODEL& model;  // of this plug-in

int getResolution(PAGESETUP& pagesetup);
int updateOptions(USERGUI& options);
int refuseChart(const KXJOB& job);
}  // namespace escp2

#define EXPORT_ESCP2_DRIVER(DESCRIPTION)                                                                      \
    static_assert(usable(DESCRIPTION), "a table is missing or differs from its option, an id is used twice, " \
                                       "or the printer's unit can't express a mode");                         \
    constinit const MODEL& escp2::model = ::DESCRIPTION;

#define EXPORT_ESCP2_PRINT_MODES                                                                    \
    int OutputDriverGetResolution(PAGESETUP& pagesetup) { return escp2::getResolution(pagesetup); } \
    int OutputDriverUpdateCustomData(int, USERGUI& options, int) { return escp2::updateOptions(options); }

// The engine doesn't drive the instrument: it lays out no charts for it, and one that is sent to it fails.
#define EXPORT_ESCP2_MEASURING                                                                                         \
    std::vector<std::string> OutputDriverDownloadExtrasPath() { return {"lib/epson/plugins/ACCEL_SDK"}; }              \
    int DestinationPrintJob(int, KXJOB& job, const DESTINATION*, const ABORTFLAG&) { return escp2::refuseChart(job); } \
    std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChart(const USERGUI*, const std::vector<KXCOMBOCOLOUR>&, \
                                                                    unsigned, SPECTROREADMODE, bool)                   \
    {                                                                                                                  \
        return nullptr;                                                                                                \
    }                                                                                                                  \
    std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChartForPagesetup(                                       \
        const std::vector<KXCOMBOCOLOUR>&, const PAGESETUP*, unsigned, SPECTROREADMODE, bool, unsigned)                \
    {                                                                                                                  \
        return nullptr;                                                                                                \
    }
