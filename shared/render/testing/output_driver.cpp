// Writes the lines as they come. Each module of this source promises other entry points (FLAGS); one lacks what it
// promises. With DISCARD the lines go nowhere, for measuring. With PAGES it prints both sides, as text: a line for each
// side, with the first sample of each of its lines. Words in a job's name make it fail: "init fails", "line 10 fails",
// "close fails". "slow": it takes its time.
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/output_driver.h"

#include <algorithm>
#include <cstdio>
#include <thread>

std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()
{
    return OUTPUTDRIVERINFO{.display_name = NAME,
                            .family = "raw",
                            .version = "2",
                            .extension = ".raw",
                            .flags = FLAGS,
                            .colourspaces = {CS_CMYK}};
}
int OutputDriverGetImagingModel() { return 1; }

struct PAGE {
    unsigned lines = 0;
};

static bool asked(const OutputDriverObject& object, const std::string& words)
{
    return object.job.name.find(words) != std::string::npos;
}

int OutputDriverInit(OutputDriverObject& object)
{
    object.private_data = new PAGE;
    return asked(object, "init fails") ? -1 : OpenOutputDriverScratchFiles(object);
}
int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line)
{
    PAGE& page = *static_cast<PAGE*>(object.private_data);
#ifdef DISCARD
    return line && page.lines++ < object.height ? 0 : -1;
#endif
    if (asked(object, "line " + std::to_string(page.lines++) + " fails")) return -1;
    if (asked(object, "slow")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
#ifdef PAGES
    return std::fputc(*line, object.files[0].get()) == EOF ? -1 : 0;
#endif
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
#ifdef PAGES
static int begin(OutputDriverObject& object, const char* side)
{
    return std::fprintf(object.files[0].get(), "%s %ux%u %s:", side, object.width, object.height,
                        object.job.name.c_str()) < 0
               ? -1
               : 0;
}
int OutputDriverBeginJob(OutputDriverObject& object) { return OutputDriverInit(object); }
int OutputDriverBeginFrontPage(OutputDriverObject& object) { return begin(object, "front"); }
int OutputDriverBeginBackPage(OutputDriverObject& object) { return begin(object, "back"); }
int OutputDriverEndPage(OutputDriverObject& object) { return std::fputc('\n', object.files[0].get()) == EOF ? -1 : 0; }
int OutputDriverEndJob(OutputDriverObject& object) { return OutputDriverClose(object); }
#elif FLAGS & 0x400
int OutputDriverBeginJob(OutputDriverObject&) { return 0; }
int OutputDriverBeginFrontPage(OutputDriverObject&) { return 0; }
int OutputDriverBeginBackPage(OutputDriverObject&) { return 0; }
int OutputDriverEndPage(OutputDriverObject&) { return 0; }
#endif
#if FLAGS & 0x1000
// Eleven inks with dots of two sizes; those of a stored paper profile stand the other way round.
std::optional<PAPERPROFILE> OutputDriverGetPaperProfile(const PAGESETUP& pagesetup)
{
    PAPERPROFILE profile;
    profile.colourspace = pagesetup.colourspace;
    for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE, BAND_GREEN, BAND_VIOLET,
                               BAND_LIGHT_CYAN, BAND_LIGHT_MAGENTA, BAND_GREY, BAND_LIGHT_GREY})
        profile.bands.push_back({.bits = 2, .levels = 3, .dot_values = {0, 1, 3}, .band_type = ink});
    if (pagesetup.paper_profile_key.isSet()) std::reverse(profile.bands.begin(), profile.bands.end());
    return profile;
}
#endif
#if FLAGS & 0x800
struct ColourSepsInfo {};
ColourSepsInfo* OutputDriverColourSepsInit(SERVER_COLOURSPACE, const PAGESETUP&, unsigned,
                                           const std::vector<CMYKCOLOUR>&, std::optional<PAPERPROFILE>&)
{
    return new ColourSepsInfo;
}
int OutputDriverColourSepsConvert(const ColourSepsInfo*, const std::uint8_t* source, std::uint8_t* destination,
                                  unsigned pixels, const std::uint8_t*)
{
    for (unsigned ink = 0; ink < 11; ++ink) std::copy_n(source + ink % 4 * pixels, pixels, destination + ink * pixels);
    return 0;
}
void OutputDriverColourSepsFree(ColourSepsInfo* seps) { delete seps; }
#endif
