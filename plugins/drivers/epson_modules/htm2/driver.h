#pragma once
// Makes an output driver of a description:
//
//     constexpr MODEL description{...};
//     EXPORT_HTM2_DRIVER(description)
//     EXPORT_HARDWARE_MARGINS(htm2)         // with that flag
//     EXPORT_HTM2_SPECIAL_INKS              // with special_ink_flags
//
// The entry points that all models have are in driver.cpp.

#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/epson_modules/htm2/config.h"
#include "plugins/drivers/epson_modules/htm2/rows.h"

namespace htm2 {

int hardwareMargins(MEDIASETUP& media);

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup);
std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile);

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);

}  // namespace htm2

#define EXPORT_HTM2_DRIVER(DESCRIPTION)                                                                       \
    static_assert(htm2::usable(DESCRIPTION), "the status is missing, or paper types and print modes differ"); \
    constinit const htm2::MODEL& htm2::model = ::DESCRIPTION;

#define EXPORT_HTM2_SPECIAL_INKS EXPORT_PAPER_PROFILE(htm2) EXPORT_SEPARATION(htm2)
