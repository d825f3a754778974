#pragma once
// Makes an output driver of a description:
//
//     constexpr MODEL description{...};
//     EXPORT_EMODULE_DRIVER(description)
//
// The entry points that all printers have are in driver.cpp. A description adds the groups that only some have:
// EXPORT_OPTION_UPDATE, EXPORT_NOZZLE_CHECK and EXPORT_PRINTER_FUNCTIONS with this namespace, and
// EXPORT_EMODULE_MEASURING.

#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/epson_modules/emodule/common/catalogue.h"
#include "plugins/drivers/epson_modules/emodule/common/records.h"
#include "plugins/drivers/epson_modules/emodule/common/sheet_sizes.h"
#include "plugins/drivers/epson_modules/emodule/common/sources.h"

namespace emodule {

extern const MODEL& model;  // of this plug-in

int updateOptions(int item_id, USERGUI& options, int colourspace);
int nozzleCheck(int printer_id, const std::string& path, MAINTENANCEKIND kind);
int printerFunction(int printer_id, const std::string& path, unsigned index);
std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup);
int deliver(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort);

}  // namespace emodule

#define EXPORT_EMODULE_DRIVER(DESCRIPTION)                                                  \
    static_assert(emodule::usable(DESCRIPTION),                                             \
                  "a table is missing or differs from its option, or an id is used twice"); \
    constinit const emodule::MODEL& emodule::model = DESCRIPTION;

// The printer has an instrument for charts.
#define EXPORT_EMODULE_MEASURING  \
    EXPORT_PAPER_PROFILE(emodule) \
    EXPORT_DELIVERY(emodule)      \
    EXPORT_CHART(epson)           \
    EXPORT_CHART_FOR_PAGESETUP(epson)
