#pragma once
// Following the state of an Epson printer over the network.

#include "kxlib/plugins/output_driver.h"

#include <cstdint>
#include <string>
#include <vector>

struct EPSONSTATUSMONITORINFO {       // what a driver's reply parser gets
    std::vector<std::uint8_t> reply;  // from its marker on
    std::string model, firmware;      // empty until read
    PRINTERSTATUS status;
    PRINTERSTATUSCALLBACK callback = nullptr;
    int printerId = 0;
    int modelClass = 0;          // this and the next two are the parser's
    std::int64_t calibTime = 0;  // last good run of its calibration or media-data task
    int calibResult = 0;         // non-zero runs that task again at the next poll
};
