#pragma once

#include "kxlib/items/job.h"
#include "libs/hp_common/rgb_numbers.h"
#include "libs/libkx_hp/printer.h"

namespace hpraster {

// Where the library hands over the printer's data.
struct DATACALLBACK {
    HPDRLGLWRITE write;
    void* user_data;
};

// The element "JobInfo", which tells the library all about a job but its pages. It holds the PIN and addresses of this
// process, so it is never logged.
XMLELEMENT getStartJobXML(const HPRasterlib& printer, const KXJOB& job, const XMLELEMENT& printmode,
                          const USERGUI* options, hp::RGBNUMBERS numbers, DATACALLBACK callback);

}  // namespace hpraster
