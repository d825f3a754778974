#pragma once
// The CPCA2 packets of a print file: those that describe the job, those that carry its print stream, and its end.

#include "plugins/drivers/canon/common/framed_stream.h"
#include "plugins/drivers/canon/garo/common/paper.h"
#include "plugins/drivers/canon/garo/common/print_mode.h"

namespace garo {

// All that is known of a page before its first line.
struct TICKET {
    const SETTINGS& settings;
    std::string_view job_name;
    const PRINTMODE& mode;
    PAPER paper;
};

std::string openingPackets(const TICKET& ticket);
canon::FRAMING dataPackets();
std::string closingPackets();

}  // namespace garo
