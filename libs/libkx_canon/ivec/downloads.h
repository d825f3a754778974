#pragma once
// Copies an IVEC printer's media records and ICC profiles into the media library of its model. All give 0 or -1.

#include "libs/libkx_canon/ivec/link.h"

namespace canon {

// Fetches the records that are new or have changed, unless the printer's list is less than a day old, and then the
// profiles that are missing. If a record can't be fetched, it and those behind it stay as they were stored.
int ivecUpdateMediaLibrary(HTTP_KX& link, const std::string& model, const std::string& serial_number);

// One update of the printer at an address, or of every enabled printer of a driver. Only the server does anything.
int ivecUpdateMediaLibraryFromIP(const std::string& address, const ABORTFLAG* abort);
int ivecUpdateMediaLibraryFromDLL(const std::string& driver_file_name, const ABORTFLAG* abort);

}  // namespace canon
