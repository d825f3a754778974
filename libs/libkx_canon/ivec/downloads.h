#pragma once
// Copies an IVEC printer's media records and ICC profiles into the media library of its model.

#include "libs/libkx_canon/ivec/link.h"

namespace canon {

// Fetches the records that are new or have changed, unless the printer's list is less than a day old, and then the
// profiles that are missing. If a record can't be fetched, it and those behind it stay as they were stored.
// The result is 0 or -1.
int ivecUpdateMediaLibrary(HTTP_KX& link, const std::string& model, const std::string& serial_number);

}  // namespace canon
