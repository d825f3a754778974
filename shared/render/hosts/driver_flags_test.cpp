// Every output driver of the build exports what its capability flags promise, and of the rest only what an engine has
// for all its members.

#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"
#include "shared/render/hosts/printer_driver.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <set>

namespace {

// Asks nm for the dynamic symbols that the library itself defines. When nm can't be started or
// prints nothing, the set is empty, and the names each driver must have are reported as missing.
std::set<std::string> exportedBy(const std::string& path)
{
    std::set<std::string> names;
    // pclose is the deleter, and a unique_ptr doesn't call it for a null pointer, so a failed
    // popen needs no case of its own.
    const std::unique_ptr<FILE, int (*)(FILE*)> nm(
        ::popen(("nm -D --defined-only --format=just-symbols '" + path + "'").c_str(), "r"), ::pclose);
    char line[256];
    while (nm && std::fgets(line, sizeof line, nm.get()))
        names.insert(std::string(line).substr(0, std::string(line).find('\n')));
    return names;
}

}  // namespace

TEST(OutputDrivers, exportWhatTheirFlagsPromise)
{
    const std::string directory = KX_TREE "/lib/drivers";
    // Fills the global table first, because the driver object made at the end of the loop looks up
    // its plug-in there.
    kxdrivers = {directory, KXGetOutputDriverList(directory)};
    // With an empty list the loop below would have nothing to check and the test would pass.
    ASSERT_FALSE(kxdrivers.infos.empty());
    for (const OUTPUTDRIVERINFO& info : kxdrivers.infos) {
        // Asks for all the bits given, so the entry for screen levels is promised only when both
        // of its flags are set.
        const auto has = [&info](unsigned flags) { return (info.flags & flags) == flags; };
        const struct {
            bool promised;
            std::vector<const char*> names;
            bool of_whole_engines = false;
        } entries[] = {
            {true,
             {"kx_interface", "OutputDriverGetInfo", "OutputDriverInit", "OutputDriverWriteScanline",
              "OutputDriverClose", "OutputDriverCleanup", "OutputDriverGetImagingModel", "OutputDriverGetCustomData",
              "OutputDriverPutCustomData"}},
            {has(OUTPUTDRIVER_SIX_COLOUR),
             {"OutputDriverInit6Colour", "OutputDriverConvert6Colour", "OutputDriverFree6Colour"}},
            {has(OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_SCREEN_LEVELS), {"OutputDriverGetScreenLevels"}},
            {has(OUTPUTDRIVER_PAPER_PROFILE), {"OutputDriverGetPaperProfile"}, true},
            {has(OUTPUTDRIVER_RESOLUTION), {"OutputDriverGetResolution"}},
            {has(OUTPUTDRIVER_LUTS), {"OutputDriverGetLuts"}},
            {has(OUTPUTDRIVER_PAGE_API),
             {"OutputDriverBeginJob", "OutputDriverBeginFrontPage", "OutputDriverBeginBackPage", "OutputDriverEndPage",
              "OutputDriverEndJob"}},
            {has(OUTPUTDRIVER_COLOUR_SEPS),
             {"OutputDriverColourSepsInit", "OutputDriverColourSepsConvert", "OutputDriverColourSepsFree"},
             true},
            {has(OUTPUTDRIVER_NOZZLE_CHECK), {"OutputDriverCreateNozzleCheckJob"}, true},
            {!info.printer_functions.empty(), {"OutputDriverCreatePrinterFunctionJob"}, true},
            {has(OUTPUTDRIVER_DOWNLOAD_EXTRAS), {"OutputDriverDownloadExtrasPath"}},
            {has(OUTPUTDRIVER_HARDWARE_MARGINS), {"OutputDriverGetHardwareMargins"}, true},
            {has(OUTPUTDRIVER_STATUS_MONITOR),
             {"OutputDriverStatusMonitorCreate", "OutputDriverStatusMonitorDestroy",
              "OutputDriverStatusMonitorJobStart", "OutputDriverStatusMonitorJobEnd"}},
            {has(OUTPUTDRIVER_DELIVERS_PRINT) || has(OUTPUTDRIVER_MEASURES_CHARTS), {"DestinationPrintJob"}},
        };
        const std::set<std::string> exported = exportedBy(directory + "/" + info.file_name);
        for (const auto& entry : entries)
            for (const char* name : entry.names) {
                // For these entries an export without its flag is accepted, but a flag without its
                // export still fails.
                if (!entry.promised && entry.of_whole_engines) continue;
                // Compares both ways: an entry point without its flag fails just as a flag without
                // its entry point does.
                EXPECT_EQ(exported.count(name) > 0, entry.promised) << info.file_name << ' ' << name;
            }
        // Without a page set-up the driver isn't asked for its resolution, so this checks only
        // that it loads and binds.
        EXPECT_TRUE(CreatePrinterDriverObjectUsingDll(nullptr, info.file_name)) << info.file_name;
    }
}
