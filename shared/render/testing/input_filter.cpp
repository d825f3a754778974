// Reads documents of painted pages. Each line of the file is a page: "width height [word ...]".
//   cmyk (else), grey, rgb, separations    its colours; alpha adds a half-transparent plane
//   broken=N                               line N can't be read
//   uneven                                 its plates differ in depth
//   margins, blank                         see PAINTEDPAGE
//   nopage                                 the page can't be described
//   twice                                  the document asks for two copies of it
//   slow                                   its lines wait until the job is aborted
#include "shared/render/testing/painted.h"

#include "kxlib/colour/colours.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/input_filter.h"

#include <fstream>
#include <sstream>

namespace {

struct DOCUMENT {
    std::ifstream file;
    unsigned first = 1, last = 0xFFFF, page = 0;
    PAINTEDPAGE now;
    const ABORTFLAG* abort = nullptr;
    bool inverts = false;
};

}  // namespace

std::optional<INPUTFILTERINFO> InputFilterGetInfo()
{
    return INPUTFILTERINFO{.display_name = "Painted",
                           .version = "1",
                           .flags = INPUTFILTER_MARKS_PAGES | INPUTFILTER_NEGATIVE,
                           .job_types = {PAINTED_DOCUMENT}};
}

void* InputFilterOpen(KXJOB& job, PAGESETUP&, INPUTFILTER* settings, InputFilterObject& object, double, double)
{
    auto document = std::make_unique<DOCUMENT>();
    document->file.open(job.input_pages.at(0).received_files.at(0).path);
    document->abort = object.abort;
    document->inverts = settings && settings->flags & INPUTFILTER_INVERT;
    if (job.flags2 & JOB2_PAGE_RANGE) {
        document->first = job.input_pages[0].page_number >> 16;
        document->last = job.input_pages[0].page_number & 0xFFFF;
    }
    return document->file ? document.release() : nullptr;
}

int InputFilterGetNextPageInfo(void* handle, KXJOB&, PAGESETUP&, InputFilterObject& object, RIPJOBPAGE& page)
{
    DOCUMENT& document = *static_cast<DOCUMENT*>(handle);
    std::string line;
    do
        if (!std::getline(document.file, line) || ++document.page > document.last) return 1;
    while (document.page < document.first);
    document.now = PAINTEDPAGE(line, document.page);
    if (document.now.has("nopage")) return -1;

    object.copies = document.now.has("twice") ? 2 : 1;
    page.width = static_cast<unsigned>(document.now.width * object.antialias);
    page.height = static_cast<unsigned>(document.now.height * object.antialias);
    page.x_resolution = object.x_resolution;
    page.y_resolution = object.y_resolution;
    PAGEFILE& file = page.files.emplace_back();
    if (document.now.has("grey")) file.plates = {{SEP_GREY, SEP_GREY}};
    else if (document.now.has("rgb")) file.plates = {{SEP_RGB, SEP_RGB}};
    else if (document.now.has("separations")) file.plates = {{SEP_BLACK, SEP_BLACK}, {SEP_EXTRA, SEP_EXTRA}};
    else file.plates = {{SEP_CMYK, SEP_CMYK}};
    if (document.now.has("alpha")) file.flags = PAGEFILE_ALPHA;
    if (document.now.has("uneven")) page.bits = {8, 16, 8, 8};
    return 0;
}

int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number)
{
    const DOCUMENT& document = *static_cast<DOCUMENT*>(handle);
    if (document.now.has("slow")) KX_sleepCancelAllowed(std::chrono::seconds(20), document.abort);
    if (document.now.has("broken=" + std::to_string(number))) {
        KXLOG(LOG_LEVEL_ERROR, "Page %u is damaged", document.page);
        return -1;
    }
    document.now.paint(line, number);
    if (document.inverts) scanlinebufNegative(line);
    return 0;
}

void InputFilterClose(void* handle) { delete static_cast<DOCUMENT*>(handle); }
