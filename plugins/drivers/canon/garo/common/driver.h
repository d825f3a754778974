#pragma once
// Makes an output driver of a description. Its plug-in exports the groups of entry points that the description's flags
// will announce:
//
//     namespace garo { constexpr MODEL description{...}; }
//     EXPORT_GARO_DRIVER(garo::description)
//     EXPORT_GARO_MAINTENANCE       // unless has_maintenance is off
//     EXPORT_DOWNLOAD_EXTRAS(garo)  // where the printer screens

#include "plugins/drivers/canon/common/maintenance.h"
#include "plugins/drivers/canon/garo/common/options.h"
#include "plugins/drivers/common/entry_points.h"

namespace garo {

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);
std::vector<std::string> downloadExtras();
int printerFunction(int printer_id, const std::string& path, unsigned index);

}  // namespace garo

#define EXPORT_GARO_DRIVER(DESCRIPTION)                                                                 \
    static_assert(usable(DESCRIPTION), "an option's id is used twice, or a medium has no resolutions"); \
    constinit const garo::MODEL& garo::model = DESCRIPTION;

#define EXPORT_GARO_MAINTENANCE \
    EXPORT_NOZZLE_CHECK(canon)  \
    EXPORT_PRINTER_FUNCTIONS(garo)
