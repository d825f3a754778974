#pragma once

#include "kxlib/plugins/output_driver.h"

#include <memory>
#include <string>

struct PRINTERDRIVEROBJECT {             // the host's record of a loaded driver; its destructor takes everything down
    double x_resolution = 0, y_resolution = 0;
    std::string path;
    void*  handle = nullptr;
    const OUTPUTDRIVERINFO* info = nullptr;             // the driver table's
    std::unique_ptr<OutputDriverObject> object;         // the current page
    decltype(&::OutputDriverInit) OutputDriverInit = nullptr;    // and so on, one for each entry point bound but GetResolution
};
