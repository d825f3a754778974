#pragma once
// Makes an output driver of a description:
//
//     constexpr MODEL description{...};
//     EXPORT_ESCP2_DRIVER(description)
//     EXPORT_ESCP2_PRINT_MODES              // the print mode is an option, and decides the resolution
//     EXPORT_ESCP2_MEASURING                // the printer has an instrument for charts
//
// The other entry points are in driver.cpp; the host calls those that the flags announce.

#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/escp2/common/commands.h"
#include "plugins/drivers/escp2/common/model.h"

#include "libs/libkx_epson/spectroproofer.h"

namespace escp2 {

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options);
int updateOptions(int item_id, USERGUI& options, int colourspace);

int deliver(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort);

}  // namespace escp2

#define EXPORT_ESCP2_DRIVER(DESCRIPTION)                                                                      \
    static_assert(usable(DESCRIPTION), "a table is missing or differs from its option, an id is used twice, " \
                                       "or the printer's unit can't express a mode");                         \
    constinit const escp2::MODEL& escp2::model = ::DESCRIPTION;

#define EXPORT_ESCP2_PRINT_MODES EXPORT_RESOLUTION(escp2) EXPORT_OPTION_UPDATE(escp2)

#define EXPORT_ESCP2_MEASURING \
    EXPORT_DOWNLOAD_EXTRAS(epson) EXPORT_DELIVERY(escp2) EXPORT_CHART(epson) EXPORT_CHART_FOR_PAGESETUP(epson)
