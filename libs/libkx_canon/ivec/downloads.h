#pragma once
// Copies an IVEC printer's media records and ICC profiles into the media library of its model.

#include "libs/libkx_canon/ivec/link.h"

#include <functional>

namespace canon {

enum class MEDIALIST { FRESH_FOR_A_DAY, ASK_PRINTER };

// Fetches the records that are new or have changed, unless the printer's list is still fresh, and then the profiles
// that are missing. A record that the printer can't give stays as it was stored, and so do those behind it if the
// connection is lost or `goes_on`, which is called between two of them, answers false. What has come is stored then
// too, but the list doesn't count as fresh, so that the next call goes on. The result is 0, or -1 if any record is
// missing.
int ivecUpdateMediaLibrary(
    HTTP_KX& link, const std::string& model, const std::string& serial_number,
    MEDIALIST list = MEDIALIST::FRESH_FOR_A_DAY, const std::function<bool()>& goes_on = [] { return true; });

// While a printer of that model sends its papers: how many have come, and how many there are. Else both are 0.
struct IVECARRIVALS {
    unsigned received = 0, expected = 0;
};
IVECARRIVALS ivecArrivingPapers(const std::string& model);

// A user wants the printer's papers now. That wakes the monitor of the printer, which takes the request after its next
// answer, and puts it back if they can't be fetched. Any thread may call these; the first two give 0 or, after logging
// why, -1.
int ivecRequestMedia(int printer_id);
int ivecPutMediaRequest(const std::string& address);
bool ivecTakeMediaRequest(const std::string& address);

}  // namespace canon
