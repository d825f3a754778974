#pragma once
// Makes an output driver of a description:
//
//     namespace ivec { constexpr MODEL description{...}; }
//     EXPORT_IVEC_DRIVER(ivec::description)           // the printer screens
//     EXPORT_IVEC_SCREENED_DRIVER(ivec::description)  // or the RIP does, into the description's inks

#include "plugins/drivers/canon/ivec/common/inks.h"
#include "plugins/drivers/canon/ivec/common/options.h"
#include "plugins/drivers/canon/ivec/common/paper_profile.h"
#include "plugins/drivers/common/entry_points.h"

namespace ivec {

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);

}  // namespace ivec

#define EXPORT_IVEC_DRIVER(DESCRIPTION)                                                                        \
    static_assert(usable(DESCRIPTION), "a printer is misnamed, an option is missing, or an id is used twice"); \
    constinit const ivec::MODEL& ivec::model = DESCRIPTION;

#define EXPORT_IVEC_SCREENED_DRIVER(DESCRIPTION) \
    EXPORT_IVEC_DRIVER(DESCRIPTION)              \
    EXPORT_SEPARATION(ivec)
