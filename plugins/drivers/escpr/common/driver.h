#pragma once
// Makes an output driver of a description, with the entry points of driver.cpp:
//
//     constexpr MODEL description{...};
//     EXPORT_ESCPR_DRIVER(description)

#include "plugins/drivers/escpr/common/model.h"

#define EXPORT_ESCPR_DRIVER(DESCRIPTION) constinit const escpr::MODEL& escpr::model = ::DESCRIPTION;
