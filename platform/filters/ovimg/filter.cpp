// The server's own imaged-page files: for nesting, duplexing and assets, and when somebody drops one.

#include "filters/common/job_file.h"
#include "kxlib/draw/displaylist.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/system/decoder.h"
#include "kxlib/threads/guarded.h"

#include <cstring>
#include <fstream>
#include <sys/mman.h>
#include <unistd.h>

namespace {

// 0, also when the page goes on without its profile, as a picture does. -1: what tried it has failed and said why.
int tryProfileOf(RIPJOBPAGE& page, const ABORTFLAG* abort)
{
    if (!page.icc_profile) return 0;
    const std::vector<unsigned char>& profile = *page.icc_profile;
    const UniqueFd file(::memfd_create("profile", MFD_CLOEXEC));
    // Also catches a memfd that couldn't be created, since writing to descriptor -1 fails. A short
    // write counts as failure, so that the decoder never judges half a profile.
    if (::write(file.get(), profile.data(), profile.size()) != ssize_t(profile.size())) return -1;
    const std::unique_ptr<KXDECODER> decoder = KXDECODER::start("profile", file.get(), abort);
    std::uint8_t usable = 0;
    // No decoder or no answer fails the page, whereas the answer 0 only costs it its profile.
    if (!decoder || decoder->read(usable) != 0) return -1;
    if (usable) return 0;
    KXLOG(LOG_LEVEL_WARNING, "The page's colour profile is damaged. It is printed as if it had none");
    // `profile` refers to what is released here and must not be used afterwards. The flag goes
    // with it, or the page would still claim an embedded profile.
    page.icc_profile.reset();
    page.flags &= ~unsigned(PAGEFLAG_ICC_EMBEDDED);
    return 0;
}

}  // namespace

std::optional<INPUTFILTERINFO> InputFilterGetInfo()
{
    return INPUTFILTERINFO{.display_name = "Imaged pages", .version = "1.0", .job_types = {JOBTYPE_OVIMG}};
}

int InputFilterAutodetectJobtype(KXJOB& job)
{
    return guarded(0, [&] {
        // The zeros matter: a file that is missing or shorter than 8 bytes leaves some of them in
        // place, and the comparison fails without a check of its own.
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
    return guarded(-1, [&] {
        const int result = ovsepsInput_InputFilterGetNextPageInfo(handle, job, pagesetup, object, page);
        // Only a page that was really delivered has its profile tried; any other result goes back
        // to the caller unchanged.
        return result == 0 ? tryProfileOf(page, object.abort) : result;
    });
}

int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number)
{
    return guarded(-1, [&] { return ovsepsInput_InputFilterReadScanline(handle, line, number); });
}

void InputFilterClose(void* handle) { ovsepsInput_InputFilterClose(handle); }

std::optional<USERGUI> InputFilterGetNewCustomData() { return USERGUI{.title = "Imaged pages options"}; }
// The number is ignored: every caller gets the same page, which has a title and nothing to set.
std::optional<USERGUI> InputFilterGetCustomData(int) { return InputFilterGetNewCustomData(); }
// Reports success and stores nothing, in keeping with a page without settings.
int InputFilterPutCustomData(int, const USERGUI&) { return 0; }
