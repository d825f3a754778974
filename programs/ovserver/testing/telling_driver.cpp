// A printer whose print data tell what it would print: a line for each page or side, as "A 100 dpi, 60 x 40". Its one
// option is the resolution. It needs the preview of each front side. A job named "slow" takes its time.
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/output_driver.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/settings.h"

#include <cstdio>
#include <thread>
#include <unistd.h>

std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()
{
    return OUTPUTDRIVERINFO{.display_name = NAME,
                            .version = "1",
                            .extension = ".txt",
                            .flags = OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_PAGE_API,
                            .colourspaces = {CS_CMYK}};
}

// The value of the first gadget, or 100 if the key finds no stored options. Stored options without
// a gadget make at(0) throw.
static int resolutionOf(KXKEYTO<TYPE_USERGUI> options)
{
    const auto stored = KXGetDBFileUsingKey(options);
    return stored ? stored->gadgets.at(0).value : 100;
}
int OutputDriverGetResolution(PAGESETUP& pagesetup)
{
    pagesetup.x_resolution = pagesetup.y_resolution = resolutionOf(pagesetup.driver_options_key);
    return 0;
}
std::optional<USERGUI> OutputDriverGetCustomData(int item_id) { return KXOutputDriverGetCustomData(item_id); }
int OutputDriverPutCustomData(int, USERGUI&) { return -1; }

// Writes one line to the first scratch file, so the files must have been opened before. A failed
// write gives -1.
static int beginSide(OutputDriverObject& object)
{
    return std::fprintf(object.files[0].get(), "%s %d dpi, %u x %u\n", NAME, resolutionOf(object.driver_options_key),
                        object.width, object.height) < 0
               ? -1
               : 0;
}
int OutputDriverGetImagingModel() { return 1; }
// Without pages of its own the job is a single side, so its line is written as soon as the files
// are open. In the page calls OutputDriverBeginJob opens the files, and each side adds its own
// line.
int OutputDriverInit(OutputDriverObject& object)
{
    return OpenOutputDriverScratchFiles(object) == 0 ? beginSide(object) : -1;
}
int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t*)
{
    // The wait is for each scanline, so a side of 40 lines takes at least 0.4 seconds.
    if (object.job.name == "slow") std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return 0;
}
int OutputDriverClose(OutputDriverObject&) { return 0; }
void OutputDriverCleanup(void*) {}

int OutputDriverBeginJob(OutputDriverObject& object) { return OpenOutputDriverScratchFiles(object); }
int OutputDriverBeginFrontPage(OutputDriverObject& object)
{
    // A preview that is missing or unreadable fails the front page before its line is written.
    // Back pages don't look for one.
    const bool has_preview = ::access(object.job.imaged_preview.c_str(), R_OK) == 0;
    return has_preview ? beginSide(object) : -1;
}
int OutputDriverBeginBackPage(OutputDriverObject& object) { return beginSide(object); }
int OutputDriverEndPage(OutputDriverObject&) { return 0; }
int OutputDriverEndJob(OutputDriverObject&) { return 0; }
