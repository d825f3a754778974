#pragma once
// Makes an output driver of a description:
//
//     constexpr MODEL model{...};
//     EXPORT_ESCP2_DRIVER(model)
//     EXPORT_ESCP2_PRINT_MODES(model)       // the print mode is an option, and decides the resolution
//     EXPORT_ESCP2_MEASURING(model)         // the printer measures charts
//
// The functions do what the entry points of their names promise (kxlib/plugins/output_driver.h).

#include "plugins/drivers/common/separations.h"
#include "plugins/drivers/escp2/common/model.h"

#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/entry.h"
#include "kxlib/plugins/instrument.h"
#include "kxlib/plugins/output_driver.h"

#include "kxlib/draw/painter.h"

namespace escp2 {
std::optional<OUTPUTDRIVERINFO> getInfo(const MODEL& model);
int  init(const MODEL& model, OutputDriverObject& object);
int  writeScanline(OutputDriverObject& object, const std::uint8_t* line);
int  close(OutputDriverObject& object);
void cleanup(void* private_data);
std::optional<USERGUI> getCustomData(const MODEL& model, int item_id);
int  putCustomData(const MODEL& model, int item_id, USERGUI& options);
int  updateCustomData(const MODEL& model, USERGUI& options);
int  getResolution(const MODEL& model, PAGESETUP& pagesetup);
std::optional<PAPERPROFILE> getPaperProfile(const MODEL& model, const PAGESETUP& pagesetup);
int  getHardwareMargins(const MODEL& model, MEDIASETUP& media);
ColourSepsInfo* colourSepsInit(const MODEL& model, SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,
                               const std::vector<CMYKCOLOUR>& device_spots, std::optional<PAPERPROFILE>& profile);
int  refuseChart(const KXJOB& job);
}

#define ESCP2_ENTRY(FAILED, CALL) { return guarded(FAILED, [&] { return CALL; }); }

#define EXPORT_ESCP2_DRIVER(MODEL)                                                                                                                   \
    std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo() ESCP2_ENTRY(std::optional<OUTPUTDRIVERINFO>(), escp2::getInfo(MODEL))                      \
    int OutputDriverGetImagingModel() { return 3; }                                                                                                  \
    int OutputDriverInit(OutputDriverObject& object) ESCP2_ENTRY(-1, escp2::init(MODEL, object))                                                     \
    int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line) ESCP2_ENTRY(-1, escp2::writeScanline(object, line))          \
    int OutputDriverClose(OutputDriverObject& object) ESCP2_ENTRY(-1, escp2::close(object))                                                          \
    void OutputDriverCleanup(void* private_data) { escp2::cleanup(private_data); }                                                                   \
    std::optional<USERGUI> OutputDriverGetCustomData(int item_id) ESCP2_ENTRY(std::optional<USERGUI>(), escp2::getCustomData(MODEL, item_id))        \
    int OutputDriverPutCustomData(int item_id, USERGUI& options) ESCP2_ENTRY(-1, escp2::putCustomData(MODEL, item_id, options))                      \
    std::optional<PAPERPROFILE> OutputDriverGetPaperProfile(const PAGESETUP& pagesetup)                                                              \
        ESCP2_ENTRY(std::optional<PAPERPROFILE>(), escp2::getPaperProfile(MODEL, pagesetup))                                                         \
    int OutputDriverGetHardwareMargins(MEDIASETUP& media) ESCP2_ENTRY(-1, escp2::getHardwareMargins(MODEL, media))                                   \
    ColourSepsInfo* OutputDriverColourSepsInit(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,                                 \
                                               const std::vector<CMYKCOLOUR>& device_spots, std::optional<PAPERPROFILE>& profile)                    \
        ESCP2_ENTRY((ColourSepsInfo*)nullptr, escp2::colourSepsInit(MODEL, source, pagesetup, bits, device_spots, profile))                          \
    int OutputDriverColourSepsConvert(const ColourSepsInfo* seps, const std::uint8_t* source, std::uint8_t* destination,                             \
                                      unsigned pixels, const std::uint8_t* spot_planes)                                                              \
        ESCP2_ENTRY(-1, convertSeparation(seps, source, destination, pixels, spot_planes))                                                           \
    void OutputDriverColourSepsFree(ColourSepsInfo* seps) { delete seps; }                                                                           \
    int OutputDriverCreateNozzleCheckJob(int, const std::string& path, MAINTENANCEKIND kind)                                                         \
        ESCP2_ENTRY(-1, writeNozzleCheck(MODEL.auto_nozzle_check, path, kind))                                                                       \
    int OutputDriverCreatePrinterFunctionJob(int, const std::string& path, unsigned index)                                                           \
        ESCP2_ENTRY(-1, writePrinterFunction(MODEL.functions, MODEL.auto_nozzle_check, path, index))                                                 \
    /* No monitor yet: the printer simply has none. */                                                                                               \
    void* OutputDriverStatusMonitorCreate(int, PRINTERSTATUSCALLBACK, ABORTFLAG*) { return nullptr; }                                                \
    void  OutputDriverStatusMonitorDestroy(void*) {}                                                                                                 \
    void  OutputDriverStatusMonitorJobStart(void*, unsigned) {}                                                                                      \
    void  OutputDriverStatusMonitorJobEnd(void*, unsigned) {}

#define EXPORT_ESCP2_PRINT_MODES(MODEL)                                                                                                              \
    int OutputDriverGetResolution(PAGESETUP& pagesetup) ESCP2_ENTRY(-1, escp2::getResolution(MODEL, pagesetup))                                      \
    int OutputDriverUpdateCustomData(int, USERGUI& options, int) ESCP2_ENTRY(-1, escp2::updateCustomData(MODEL, options))

/* No measuring yet: charts can't be made for the printer's instrument, and one that is sent to it fails. */
#define EXPORT_ESCP2_MEASURING(MODEL)                                                                                                                \
    std::vector<std::string> OutputDriverDownloadExtrasPath() { return {"lib/epson/plugins/ACCEL_SDK"}; }                                            \
    int DestinationPrintJob(int, KXJOB& job, const DESTINATION*, const ABORTFLAG&) { return escp2::refuseChart(job); }                               \
    std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChart(const USERGUI*, const std::vector<KXCOMBOCOLOUR>&, unsigned,                     \
                                                                    SPECTROREADMODE, bool) { return nullptr; }                                       \
    std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChartForPagesetup(const std::vector<KXCOMBOCOLOUR>&, const PAGESETUP*,                 \
                                                                                unsigned, SPECTROREADMODE, bool, unsigned) { return nullptr; }
