#pragma once
// The entry points of an output driver, a group for each capability. A plug-in names the groups that its flags
// announce, outside all namespaces:
//
//     EXPORT_DRIVER(escp2)
//     EXPORT_RESOLUTION(escp2)
//
// The argument is the namespace of the family, which has the functions that stand above the group. These may throw: no
// exception leaves an entry point. An int is 0 or, after logging why, -1; likewise null and empty are failures.

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/common/separations.h"

#include "kxlib/draw/painter.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/plugins/instrument.h"
#include "kxlib/plugins/output_driver.h"

#include <memory>

// The page in work. It is destroyed, finished or not, before the driver object and its files.
class PAGEWRITER {
public:
    virtual ~PAGEWRITER() = default;
    virtual int writeLine(OutputDriverObject& object, const std::uint8_t* line) = 0;
    virtual int close(OutputDriverObject& object) = 0;  // after the last line; it ends with checkPrintFile
};

// A job of several sides in one print file. The host ends it with `endJob` and doesn't call `close`. A side without
// lines is blank.
class JOBWRITER : public PAGEWRITER {
public:
    enum KIND { ONE_PAGE, DUPLEX };
    enum SIDE { FRONT, BACK };
    virtual int beginSide(OutputDriverObject& object, SIDE side) = 0;
    virtual int endSide(OutputDriverObject& object) = 0;
    virtual int endJob(OutputDriverObject& object) = 0;
};

namespace entry_points {

inline int keep(OutputDriverObject& object, std::unique_ptr<PAGEWRITER> writer)
{
    object.private_data = writer.release();
    return object.private_data ? 0 : -1;
}

template <class Writer, class... Parameters, class... Arguments>
int call(int (Writer::*step)(OutputDriverObject&, Parameters...), OutputDriverObject& object, Arguments... arguments)
{
    auto* const writer = static_cast<Writer*>(static_cast<PAGEWRITER*>(object.private_data));
    if (writer) return guarded(-1, [&] { return (writer->*step)(object, arguments...); });
    KXLOG(LOG_LEVEL_ERROR, "The printer driver has no page in work");
    return -1;
}

// For calls without a result.
template <class Body> void guard(const Body& body)
{
    guarded(0, [&] {
        body();
        return 0;
    });
}

}  // namespace entry_points

// Every driver:
//     OUTPUTDRIVERINFO describe();
//     int imagingModel();
//     std::optional<USERGUI> getOptions(int item_id);
//     int putOptions(int item_id, USERGUI& options);
//     std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);
#define EXPORT_DRIVER(FAMILY)                                                                                    \
    std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()                                                        \
    {                                                                                                            \
        return guarded(std::optional<OUTPUTDRIVERINFO>(), [] { return FAMILY::describe(); });                    \
    }                                                                                                            \
    int OutputDriverGetImagingModel() { return FAMILY::imagingModel(); }                                         \
    std::optional<USERGUI> OutputDriverGetCustomData(int item_id)                                                \
    {                                                                                                            \
        return guarded(std::optional<USERGUI>(), [&] { return FAMILY::getOptions(item_id); });                   \
    }                                                                                                            \
    int OutputDriverPutCustomData(int item_id, USERGUI& options)                                                 \
    {                                                                                                            \
        return guarded(-1, [&] { return FAMILY::putOptions(item_id, options); });                                \
    }                                                                                                            \
    int OutputDriverInit(OutputDriverObject& object)                                                             \
    {                                                                                                            \
        return guarded(-1, [&] { return entry_points::keep(object, FAMILY::beginPage(object)); });               \
    }                                                                                                            \
    int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line)                          \
    {                                                                                                            \
        return entry_points::call(&PAGEWRITER::writeLine, object, line);                                         \
    }                                                                                                            \
    int OutputDriverClose(OutputDriverObject& object) { return entry_points::call(&PAGEWRITER::close, object); } \
    void OutputDriverCleanup(void* writer) { delete static_cast<PAGEWRITER*>(writer); }

// Options that depend on each other; no flag announces this.
//     int updateOptions(int item_id, USERGUI& options, int colourspace);
#define EXPORT_OPTION_UPDATE(FAMILY)                                                              \
    int OutputDriverUpdateCustomData(int item_id, USERGUI& options, int colourspace)              \
    {                                                                                             \
        return guarded(-1, [&] { return FAMILY::updateOptions(item_id, options, colourspace); }); \
    }

// OUTPUTDRIVER_RESOLUTION:
//     int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options);
#define EXPORT_RESOLUTION(FAMILY)                                                                           \
    int OutputDriverGetResolution(PAGESETUP& pagesetup)                                                     \
    {                                                                                                       \
        return guarded(-1, [&] { return FAMILY::getResolution(pagesetup, pagesetup.driver_options_key); }); \
    }                                                                                                       \
    int OutputDriverGetResolutionOfOptions(PAGESETUP& pagesetup, const USERGUI& options)                    \
    {                                                                                                       \
        return guarded(-1, [&] { return FAMILY::getResolution(pagesetup, &options); });                     \
    }

// OUTPUTDRIVER_PAPER_PROFILE:
//     std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup);
#define EXPORT_PAPER_PROFILE(FAMILY)                                                                    \
    std::optional<PAPERPROFILE> OutputDriverGetPaperProfile(const PAGESETUP& pagesetup)                 \
    {                                                                                                   \
        return guarded(std::optional<PAPERPROFILE>(), [&] { return FAMILY::paperProfile(pagesetup); }); \
    }

// OUTPUTDRIVER_HARDWARE_MARGINS:
//     int hardwareMargins(MEDIASETUP& media);
#define EXPORT_HARDWARE_MARGINS(FAMILY)                                     \
    int OutputDriverGetHardwareMargins(MEDIASETUP& media)                   \
    {                                                                       \
        return guarded(-1, [&] { return FAMILY::hardwareMargins(media); }); \
    }

// OUTPUTDRIVER_DOWNLOAD_EXTRAS:
//     std::vector<std::string> downloadExtras();
#define EXPORT_DOWNLOAD_EXTRAS(FAMILY)                                                       \
    std::vector<std::string> OutputDriverDownloadExtrasPath()                                \
    {                                                                                        \
        return guarded(std::vector<std::string>(), [] { return FAMILY::downloadExtras(); }); \
    }

// A family whose pages read more of the installation than the driver's own file. The address is empty or fit to be the
// name of a file:
//     std::vector<std::string> needs(const PAGESETUP& pagesetup, const std::string& address);
#define EXPORT_NEEDS(FAMILY)                                                                           \
    std::vector<std::string> OutputDriverNeeds(const PAGESETUP& pagesetup, const std::string& address) \
    {                                                                                                  \
        return guarded(std::vector<std::string>(), [&] { return FAMILY::needs(pagesetup, address); }); \
    }

// OUTPUTDRIVER_COLOUR_SEPS. The request has the host's part and the driver's paper profile. The family adds at least
// the colour spaces that it separates, and hands the request to makeSeparation:
//     std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request,
//         std::optional<PAPERPROFILE>& profile);
#define EXPORT_SEPARATION(FAMILY)                                                                                    \
    ColourSepsInfo* OutputDriverColourSepsInit(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits, \
                                               const std::vector<CMYKCOLOUR>& spots,                                 \
                                               std::optional<PAPERPROFILE>& profile)                                 \
    {                                                                                                                \
        return guarded<ColourSepsInfo*>(nullptr, [&] {                                                               \
            SEPARATIONREQUEST request{source, pagesetup, bits, spots};                                               \
            request.printer = [&] { return FAMILY::paperProfile(pagesetup); };                                       \
            return FAMILY::beginSeparation(request, profile).release();                                              \
        });                                                                                                          \
    }                                                                                                                \
    int OutputDriverColourSepsConvert(const ColourSepsInfo* seps, const std::uint8_t* source,                        \
                                      std::uint8_t* destination, unsigned pixels, const std::uint8_t* spot_planes)   \
    {                                                                                                                \
        return guarded(-1, [&] { return convertSeparation(seps, source, destination, pixels, spot_planes); });       \
    }                                                                                                                \
    void OutputDriverColourSepsFree(ColourSepsInfo* seps) { delete seps; }

// OUTPUTDRIVER_PAGE_API. A duplex job begins with this in place of beginPage:
//     std::unique_ptr<JOBWRITER> beginJob(OutputDriverObject& object);
#define EXPORT_JOB_AND_PAGE_CALLS(FAMILY)                                                                           \
    int OutputDriverBeginJob(OutputDriverObject& object)                                                            \
    {                                                                                                               \
        return guarded(-1, [&] { return entry_points::keep(object, FAMILY::beginJob(object)); });                   \
    }                                                                                                               \
    int OutputDriverBeginFrontPage(OutputDriverObject& object)                                                      \
    {                                                                                                               \
        return entry_points::call(&JOBWRITER::beginSide, object, JOBWRITER::FRONT);                                 \
    }                                                                                                               \
    int OutputDriverBeginBackPage(OutputDriverObject& object)                                                       \
    {                                                                                                               \
        return entry_points::call(&JOBWRITER::beginSide, object, JOBWRITER::BACK);                                  \
    }                                                                                                               \
    int OutputDriverEndPage(OutputDriverObject& object) { return entry_points::call(&JOBWRITER::endSide, object); } \
    int OutputDriverEndJob(OutputDriverObject& object) { return entry_points::call(&JOBWRITER::endJob, object); }

// OUTPUTDRIVER_NOZZLE_CHECK:
//     int nozzleCheck(int printer_id, const std::string& path, MAINTENANCEKIND kind);
#define EXPORT_NOZZLE_CHECK(FAMILY)                                                                     \
    int OutputDriverCreateNozzleCheckJob(int printer_id, const std::string& path, MAINTENANCEKIND kind) \
    {                                                                                                   \
        return guarded(-1, [&] { return FAMILY::nozzleCheck(printer_id, path, kind); });                \
    }

// A driver that describes printer functions:
//     int printerFunction(int printer_id, const std::string& path, unsigned index);
#define EXPORT_PRINTER_FUNCTIONS(FAMILY)                                                              \
    int OutputDriverCreatePrinterFunctionJob(int printer_id, const std::string& path, unsigned index) \
    {                                                                                                 \
        return guarded(-1, [&] { return FAMILY::printerFunction(printer_id, path, index); });         \
    }

// OUTPUTDRIVER_STATUS_MONITOR. Monitor is a class with jobStart(job_id) and jobEnd(job_id).
//     std::unique_ptr<Monitor> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG* abort);
#define EXPORT_STATUS_MONITOR(FAMILY)                                                                              \
    using EXPORTEDMONITOR = decltype(FAMILY::createStatusMonitor(0, nullptr, nullptr))::element_type;              \
    void* OutputDriverStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG* abort)        \
    {                                                                                                              \
        return guarded<void*>(nullptr,                                                                             \
                              [&] { return FAMILY::createStatusMonitor(printer_id, callback, abort).release(); }); \
    }                                                                                                              \
    void OutputDriverStatusMonitorDestroy(void* monitor) { delete static_cast<EXPORTEDMONITOR*>(monitor); }        \
    void OutputDriverStatusMonitorJobStart(void* monitor, unsigned job_id)                                         \
    {                                                                                                              \
        if (monitor) entry_points::guard([&] { static_cast<EXPORTEDMONITOR*>(monitor)->jobStart(job_id); });       \
    }                                                                                                              \
    void OutputDriverStatusMonitorJobEnd(void* monitor, unsigned job_id)                                           \
    {                                                                                                              \
        if (monitor) entry_points::guard([&] { static_cast<EXPORTEDMONITOR*>(monitor)->jobEnd(job_id); });         \
    }

// OUTPUTDRIVER_DELIVERS_PRINT and OUTPUTDRIVER_MEASURES_CHARTS:
//     int deliver(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort);
#define EXPORT_DELIVERY(FAMILY)                                                                                 \
    int DestinationPrintJob(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort) \
    {                                                                                                           \
        return guarded(-1, [&] { return FAMILY::deliver(printer_id, job, destination, abort); });               \
    }

// OUTPUTDRIVER_MEASURES_CHARTS: a chart for the printer's own instrument, in two forms.
//     std::unique_ptr<KXPAINTER> chart(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
//         unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane);
#define EXPORT_CHART(FAMILY)                                                                              \
    std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChart(                                      \
        const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours, unsigned patches_per_row,     \
        SPECTROREADMODE mode, bool one_plane)                                                             \
    {                                                                                                     \
        return guarded<std::unique_ptr<KXPAINTER>>(                                                       \
            nullptr, [&] { return FAMILY::chart(settings, colours, patches_per_row, mode, one_plane); }); \
    }

//     std::unique_ptr<KXPAINTER> chartForPagesetup(const std::vector<KXCOMBOCOLOUR>& colours,
//         const PAGESETUP* pagesetup, unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane, unsigned job_id);
#define EXPORT_CHART_FOR_PAGESETUP(FAMILY)                                                                  \
    std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChartForPagesetup(                            \
        const std::vector<KXCOMBOCOLOUR>& colours, const PAGESETUP* pagesetup, unsigned patches_per_row,    \
        SPECTROREADMODE mode, bool one_plane, unsigned job_id)                                              \
    {                                                                                                       \
        return guarded<std::unique_ptr<KXPAINTER>>(nullptr, [&] {                                           \
            return FAMILY::chartForPagesetup(colours, pagesetup, patches_per_row, mode, one_plane, job_id); \
        });                                                                                                 \
    }
