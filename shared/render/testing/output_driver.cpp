// Writes the lines as they come. Each module of this source promises other entry points (FLAGS); one lacks what it promises.
// Words in a job's name make it fail: "init fails", "line 10 fails", "close fails".
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/output_driver.h"

#include <cstdio>

std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()
{
    return OUTPUTDRIVERINFO{.display_name = NAME, .family = "raw", .version = "2", .extension = ".raw", .flags = FLAGS, .colourspaces = {CS_CMYK}};
}
int OutputDriverGetImagingModel() { return 1; }

struct PAGE { unsigned lines = 0; };

static bool asked(const OutputDriverObject& object, const std::string& words) { return object.job.name.find(words) != std::string::npos; }

int OutputDriverInit(OutputDriverObject& object)
{
    object.private_data = new PAGE;
    return asked(object, "init fails") ? -1 : OpenOutputDriverScratchFiles(object);
}
int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line)
{
    PAGE& page = *static_cast<PAGE*>(object.private_data);
    if (asked(object, "line " + std::to_string(page.lines++) + " fails")) return -1;
    return std::fwrite(line, 1, object.bytes_per_line, object.files[0].get()) == object.bytes_per_line ? 0 : -1;
}
int OutputDriverClose(OutputDriverObject& object) { return asked(object, "close fails") ? -1 : 0; }
void OutputDriverCleanup(void* page) { delete static_cast<PAGE*>(page); }
std::optional<USERGUI> OutputDriverGetCustomData(int) { return USERGUI{.title = NAME " options"}; }
int OutputDriverPutCustomData(int, USERGUI&) { return -1; }

#if FLAGS & 0x80
int OutputDriverGetResolution(PAGESETUP& pagesetup)
{
    pagesetup.x_resolution = 300;
    return pagesetup.copies == 99 ? -1 : 0;
}
#endif
#if (FLAGS & 0x21) == 0x21
void OutputDriverGetScreenLevels(const PAGESETUP&, int& levels, int& bits) { levels = 4, bits = 2; }
#endif
#if FLAGS & 0x400
int OutputDriverBeginJob(OutputDriverObject&) { return 0; }
int OutputDriverBeginFrontPage(OutputDriverObject&) { return 0; }
int OutputDriverBeginBackPage(OutputDriverObject&) { return 0; }
int OutputDriverEndPage(OutputDriverObject&) { return 0; }
#endif
