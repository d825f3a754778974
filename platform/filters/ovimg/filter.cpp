// The server's own imaged-page files: for nesting, duplexing and assets, and when somebody drops one.

#include "filters/common/job_file.h"
#include "kxlib/draw/displaylist.h"
#include "kxlib/threads/guarded.h"

#include <cstring>
#include <fstream>

std::optional<INPUTFILTERINFO> InputFilterGetInfo()
{
    return INPUTFILTERINFO{.display_name = "Imaged pages", .version = "1.0", .job_types = {JOBTYPE_OVIMG}};
}

int InputFilterAutodetectJobtype(KXJOB& job)
{
    return guarded(0, [&] {
        char start[8] = {};
        std::ifstream(receivedFile(job).path, std::ios::binary).read(start, sizeof start);
        return claim(job, std::memcmp(start, "OVIMG\r\n\x1A", sizeof start) == 0 ? unsigned(JOBTYPE_OVIMG)
                                                                                 : unsigned(JOBTYPE_UNKNOWN));
    });
}

void* InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER* filter, InputFilterObject& object,
                      double x_resolution, double y_resolution)
{
    return guarded<void*>(nullptr, [&] {
        return ovsepsInput_InputFilterOpen(job, pagesetup, filter, object, x_resolution, y_resolution);
    });
}

int InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object,
                               RIPJOBPAGE& page)
{
    return guarded(-1, [&] { return ovsepsInput_InputFilterGetNextPageInfo(handle, job, pagesetup, object, page); });
}

int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number)
{
    return guarded(-1, [&] { return ovsepsInput_InputFilterReadScanline(handle, line, number); });
}

void InputFilterClose(void* handle) { ovsepsInput_InputFilterClose(handle); }

std::optional<USERGUI> InputFilterGetNewCustomData() { return USERGUI{.title = "Imaged pages options"}; }
std::optional<USERGUI> InputFilterGetCustomData(int) { return InputFilterGetNewCustomData(); }
int InputFilterPutCustomData(int, const USERGUI&) { return 0; }
