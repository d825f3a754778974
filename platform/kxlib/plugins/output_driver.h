#pragma once
// The interface of output drivers. The comment at an entry point names the capability flag that binds it.

#include "kxlib/files/stream.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/plugins/printer_status.h"
#include "kxlib/threads/abort.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct OutputDriverObject {  // one page (or duplex job) in a driver; made by CreateOutputDriverObject
    unsigned planes = 0;
    SERVER_COLOURSPACE colourspace = CS_BLACK;  // set anew before each side of a duplex job
    int intent = -1;
    unsigned width = 0, height = 0;
    unsigned bytes_per_plane_line = 0;  // contone: SAMPLES of one plane line; screened: bytes of one bit plane
    double x_resolution = 0, y_resolution = 0;
    ~OutputDriverObject();      // removes the files that no job has taken over
    std::vector<KXFILE> files;  // in the order added; the first is the print file
    std::vector<std::string> file_names;
    KXKEYTO<TYPE_USERGUI> driver_options_key;
    void* private_data = nullptr;  // the driver's own state; the only field that a driver writes
    KXJOB job;                     // this and the next two are copies: the caller's records may go
    PAGESETUP pagesetup;
    PAPERPROFILE paper_profile;
    unsigned bytes_per_line = 0;  // all planes
    unsigned plane_stride = 0;    // bytes from plane 0 to plane 1
    std::vector<unsigned> bits_per_plane;
    unsigned job_id = 0;
    int imaging_model = 1;  // what OutputDriverGetImagingModel gave; without effect
    std::string extension;
    bool inline_label = false;  // the page is the label with a chart's results, which is printed on the chart's sheet
};

using PRINTERSTATUSCALLBACK = int (*)(int printer_id, const PRINTERSTATUS& status);
using DRIVERLUTS = std::array<std::array<std::uint8_t, 256>, 10>;
enum MAINTENANCEKIND : unsigned {
    MAINTENANCE_HEAD_CLEAN = 0,
    MAINTENANCE_NOZZLE_PRINT = 1,
    MAINTENANCE_NOZZLE_AUTO = 2
};

KX_PLUGIN std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo();                                // always
KX_PLUGIN int OutputDriverGetImagingModel();                                                    // always
KX_PLUGIN int OutputDriverInit(OutputDriverObject& object);                                     // always
KX_PLUGIN int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line);  // always
KX_PLUGIN int OutputDriverClose(OutputDriverObject& object);                                    // always
KX_PLUGIN void OutputDriverCleanup(void* private_data);                                         // always

KX_PLUGIN std::optional<USERGUI> OutputDriverGetCustomData(int item_id);  // always; asked for with CUSTOM_DATA
KX_PLUGIN int OutputDriverPutCustomData(int item_id, USERGUI& options);   // always
KX_PLUGIN int OutputDriverUpdateCustomData(int item_id, USERGUI& options, int colourspace);  // when exported

KX_PLUGIN int OutputDriverGetResolution(PAGESETUP& pagesetup);  // RESOLUTION
// RESOLUTION, when exported: the same for options that aren't stored
KX_PLUGIN int OutputDriverGetResolutionOfOptions(PAGESETUP& pagesetup, const USERGUI& options);
KX_PLUGIN std::optional<PAPERPROFILE> OutputDriverGetPaperProfile(const PAGESETUP& pagesetup);  // PAPER_PROFILE
// SCREENED and SCREEN_LEVELS
KX_PLUGIN void OutputDriverGetScreenLevels(const PAGESETUP& pagesetup, int& levels, int& bits);
KX_PLUGIN void OutputDriverGetLuts(const PAGESETUP& pagesetup, DRIVERLUTS& luts);  // LUTS
KX_PLUGIN int OutputDriverGetHardwareMargins(MEDIASETUP& media);                   // HARDWARE_MARGINS
KX_PLUGIN std::vector<std::string> OutputDriverDownloadExtrasPath();               // DOWNLOAD_EXTRAS

// When exported: the files of the installation, relative to it, that a page of this set-up reads for a printer at that
// address. The driver's own file belongs to them without being named.
KX_PLUGIN std::vector<std::string> OutputDriverNeeds(const PAGESETUP& pagesetup, const std::string& address);

// SIX_COLOUR
KX_PLUGIN void* OutputDriverInit6Colour(const PAGESETUP& pagesetup, SERVER_COLOURSPACE source,
                                        SERVER_COLOURSPACE destination);
// SIX_COLOUR
KX_PLUGIN int OutputDriverConvert6Colour(void* converter, const std::uint8_t* source, std::uint8_t* destination,
                                         unsigned pixels);
KX_PLUGIN void OutputDriverFree6Colour(void* converter);  // SIX_COLOUR

struct ColourSepsInfo;  // the driver's own
KX_PLUGIN ColourSepsInfo* OutputDriverColourSepsInit(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup,
                                                     unsigned bits, const std::vector<CMYKCOLOUR>& device_spots,
                                                     std::optional<PAPERPROFILE>& profile);  // COLOUR_SEPS
KX_PLUGIN int OutputDriverColourSepsConvert(const ColourSepsInfo* seps, const std::uint8_t* source,
                                            std::uint8_t* destination, unsigned pixels,
                                            const std::uint8_t* spot_planes);  // COLOUR_SEPS
KX_PLUGIN void OutputDriverColourSepsFree(ColourSepsInfo* seps);               // COLOUR_SEPS

KX_PLUGIN int OutputDriverBeginJob(OutputDriverObject& object);        // PAGE_API
KX_PLUGIN int OutputDriverBeginFrontPage(OutputDriverObject& object);  // PAGE_API
KX_PLUGIN int OutputDriverBeginBackPage(OutputDriverObject& object);   // PAGE_API
KX_PLUGIN int OutputDriverEndPage(OutputDriverObject& object);         // PAGE_API
KX_PLUGIN int OutputDriverEndJob(OutputDriverObject& object);          // PAGE_API

// NOZZLE_CHECK
KX_PLUGIN int OutputDriverCreateNozzleCheckJob(int printer_id, const std::string& path, MAINTENANCEKIND kind);
// printer_functions is not empty
KX_PLUGIN int OutputDriverCreatePrinterFunctionJob(int printer_id, const std::string& path, unsigned index);

// STATUS_MONITOR
KX_PLUGIN void* OutputDriverStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG* abort);
KX_PLUGIN void OutputDriverStatusMonitorDestroy(void* monitor);                    // STATUS_MONITOR
KX_PLUGIN void OutputDriverStatusMonitorJobStart(void* monitor, unsigned job_id);  // STATUS_MONITOR
KX_PLUGIN void OutputDriverStatusMonitorJobEnd(void* monitor, unsigned job_id);    // STATUS_MONITOR
// DELIVERS_PRINT, MEASURES_CHARTS: DestinationPrintJob, see Destinations. Measuring drivers also export the two chart
// makers, see Instruments
