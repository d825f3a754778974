#pragma once
// Makes an output driver of a description:
//
//     constexpr MODEL description{...};
//     EXPORT_HP_RASTER_DRIVER(description)
//     EXPORT_PAPER_PROFILE(hpraster)        // and the other groups of entry_points.h that not every driver has
//
// The entry points that all have are in driver.cpp.

#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/hp/raster/common/designjets.h"

namespace hpraster {

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup);
std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile);
std::unique_ptr<JOBWRITER> beginJob(OutputDriverObject& object);
std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);
int printerFunction(int printer_id, const std::string& path, unsigned index);

}  // namespace hpraster

#define EXPORT_HP_RASTER_DRIVER(DESCRIPTION)                                                             \
    static_assert(usable(DESCRIPTION),                                                                   \
                  "no default model, flags that differ from the inks or modes, or unprintable colours"); \
    constinit const MODEL& hpraster::model = ::DESCRIPTION;
