#pragma once
// The XML commands that stand around the raster stream in a print file.

#include "plugins/drivers/canon/ivec/common/media.h"
#include "plugins/drivers/canon/ivec/common/paper.h"

namespace ivec {

struct TICKET {
    const SETTINGS& settings;
    const std::string& job_name;
    const PRINTQUALITY& quality;
    const PAPER& paper;
};

// These are StartJob, SetJobConfiguration and SetConfiguration, one after the other.
std::string startDocuments(const TICKET& ticket);

// This announces so many bytes of the raster stream, which follow it at once.
std::string sendDataDocument(std::size_t length, bool more);

std::string endJobDocument();

}  // namespace ivec
