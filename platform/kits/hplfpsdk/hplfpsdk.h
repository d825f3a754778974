#pragma once
// HP's large-format kit: devices, and packers of print and measurement jobs. Factories and newJob are called under
// hpLFPSDKlibMutex(), pages and rasters outside it. So is what may wait for a printer: those calls take turns for each
// address alone.

namespace HPLFPSDK {
namespace Types {
// callers pass 9600
struct MetricDistance {
    double distance;
    double unitsPerInch;
};
enum SolScanStatus : unsigned {
    Idle,
    Preparing,
    Finishing,
    Processing,
    Printing,
    Drying,
    Calibrating,
    Scanning,
    Cancelling,
    Succeeded,
    Failed,
    Cancelled,
    ScanError,
    SkewError,
    Timeout,
    WaitingInQueue
};  // 0 to 15
enum SolPrinterState { Ready, Busy, Working };
enum SolProgressType { None, Percent, Remaining };
}  // namespace Types
struct IPacker {  // what print and measurement packers share
    struct IMemoryHandler {
        virtual unsigned char* acquireBuffer(unsigned size) = 0;                   // null: the call fails with 5
        virtual void releaseBuffer(const unsigned char* data, unsigned size) = 0;  // takes the bytes, in stream order
        virtual ~IMemoryHandler() = default;
    };
    struct IJobSettings {
        virtual unsigned setPartnerId(const char*) = 0;
        virtual unsigned setApplicationName(const char*) = 0;
        virtual unsigned setApplicationVersion(const char*) = 0;
        virtual unsigned setApplicationUuid(const char*) = 0;
        virtual unsigned setJobName(const char*) = 0;
        virtual unsigned setJobUuid(const char*) = 0;
        virtual unsigned setUserName(const char*) = 0;
        virtual unsigned setTimeStamp(const char*) = 0;
        virtual unsigned setAccountId(const char*) = 0;
        virtual unsigned setProjectId(const char*) = 0;
        virtual unsigned setFMToken(const char*) = 0;
        virtual unsigned setAttendedMode(int) = 0;
        virtual unsigned setFMBillable(int) = 0;  // 0 off, 1 on, 2 default
        virtual unsigned setJobCollate(int) = 0;  // 0 none, 1 by document
        virtual unsigned setJobCopies(int) = 0;
        virtual unsigned setPrintingOrder(int) = 0;  // 0 first page on top
        virtual unsigned setCutter(int) = 0;         // 0 off, 1 on
        virtual ~IJobSettings() = default;
    };
    struct IPageSettings {
        virtual unsigned setRenderingResolution(int dpi) = 0;  // 1200, 600, 300
        virtual unsigned setSelector(const char* key, const char* value) = 0;
        virtual unsigned setMarginLayout(int) = 0;  // 0 standard, 2 clip inside
        virtual unsigned setMarginType(int) = 0;    // 0 normal, 1 extended, 2 small, 3 borderless
        virtual unsigned setLeftMargin(Types::MetricDistance) = 0;
        virtual unsigned setRightMargin(Types::MetricDistance) = 0;
        virtual unsigned setTopMargin(Types::MetricDistance) = 0;
        virtual unsigned setBottomMargin(Types::MetricDistance) = 0;
        virtual unsigned setWidth(Types::MetricDistance) = 0;
        virtual unsigned setLength(Types::MetricDistance) = 0;
        virtual unsigned setBorderlessMethod(int) = 0;    // 1 crop
        virtual unsigned setPrintArea(int) = 0;           // 0 full, 1 inked area
        virtual unsigned setOutputRenderIntent(int) = 0;  // 0 to 3 as in ICC
        virtual unsigned setColorSpace(int) = 0;          // 0 sRGB, 1 device calibrated
        virtual unsigned setCopies(int) = 0;
        virtual unsigned setDryTimeMode(int) = 0;  // 0 reduced, 1 normal, 2 extended, 3 none
        virtual unsigned setDualSide(int) = 0;     // 0 off, 1 side A, 2 side B
        // 0 auto, 1 bin, 2 roll, 3 stacker, 4 folder, 5 high capacity, 6 generic
        virtual unsigned setMediaDestination(int) = 0;
        virtual unsigned setMediaId(const char*) = 0;
        virtual unsigned setMediaSource(int) = 0;                // 1 to 6 roll 1 to 6, 7 roll, 8 manual feed
        virtual unsigned setAutomaticRollSwitchPolicy(int) = 0;  // 0 productivity, 1 least paper left, 2 save paper
        virtual unsigned setYCutter(int) = 0;                    // 0 on, 1 off
        virtual ~IPageSettings() = default;
    };
    virtual IJobSettings* getJobSettingsContainer() = 0;  // the packer's own; null: failure
    virtual IPageSettings* getPageSettingsContainer() = 0;
    virtual unsigned addPage(IPageSettings*, unsigned* pageId) = 0;  // never all bits set
    virtual unsigned startRasterKey(unsigned pageId, const char* key, unsigned width, unsigned height,
                                    unsigned* unused) = 0;
    virtual unsigned addRasterData(unsigned pageId, unsigned bytesPerRow, unsigned rows, unsigned firstRow,
                                   const unsigned char* data) = 0;
    virtual unsigned endRaster(unsigned pageId) = 0;
    virtual unsigned endPage(unsigned pageId) = 0;
    virtual unsigned endJob() = 0;  // all output has been handed over
    virtual unsigned jobCancel() = 0;
    virtual ~IPacker() = default;
};
using SOLCALLBACK = void (*)(void* context, unsigned long value);
struct IJobPacker : IPacker {
    virtual unsigned newJob(IJobSettings*, IMemoryHandler*, SOLCALLBACK /* null */, void* context /* null */) = 0;
};
struct ISolPacker : IPacker {
    struct ISolMemoryHandler {
        virtual unsigned char* acquireBuffer(unsigned size) = 0;
        virtual void releaseBuffer(const unsigned char* data, unsigned size) = 0;
        virtual unsigned readData(unsigned char** buffer, unsigned long* size, unsigned timeoutMs) = 0;  // 0, 81, 54
        virtual ~ISolMemoryHandler() = default;
    };
    virtual unsigned newJob(IJobSettings*, ISolMemoryHandler*, SOLCALLBACK, void* context) = 0;
    virtual unsigned getStatus(Types::SolScanStatus*, Types::SolPrinterState*, Types::SolProgressType*,
                               unsigned* progress) = 0;
    virtual unsigned startMeasurement(unsigned flags /* 3 */, bool absolute, const char* scanLayout, unsigned columns,
                                      unsigned patches, int type, int stabilization, unsigned scansPerPatch) = 0;
    virtual unsigned endMeasurement(unsigned char** cgats, unsigned long* length) = 0;  // or no buffer
};
struct IMediaManager {
    virtual unsigned getMediaInformation(const char* mediaId /* "" all */, unsigned char** xml,
                                         unsigned long* size) = 0;
    virtual ~IMediaManager() = default;
};
struct IInfoManager {
    virtual unsigned getPrinterConfiguration(unsigned char** xml, unsigned long* size) = 0;
    virtual unsigned getInkSystemStatus(unsigned char** xml, unsigned long* size) = 0;
    virtual unsigned getPrinterStatus(unsigned char** xml, unsigned long* size) = 0;
    virtual unsigned getDrawersStatus(unsigned char** xml, unsigned long* size) = 0;
    virtual unsigned getAlertStatus(int filter /* 2 */, const char* text /* "" */, unsigned char** xml,
                                    unsigned long* size) = 0;
    virtual ~IInfoManager() = default;
};
struct IDevice {  // any thread
    virtual unsigned getCapabilities(unsigned char** xml, unsigned long* size) = 0;
    virtual IJobPacker* createJobPackerUsingRasterConfiguration(const char* key) = 0;  // null: unknown key
    virtual unsigned discardJobPacker(IJobPacker*) = 0;
    virtual ISolPacker* createSolPackerUsingRasterConfiguration(const char* key) = 0;
    virtual unsigned discardSolPacker(ISolPacker*) = 0;
    virtual IMediaManager* getMediaManager() = 0;  // the device's own, or null
    virtual IInfoManager* getInfoManager() = 0;
    virtual ~IDevice() = default;
};
}  // namespace HPLFPSDK
struct HplfpsdkKit {                        // exports "hplfpsdk_" + name; 0 success
    void (*setLogLevel)(int level);         // 4, before init
    unsigned (*init)(const char* logFile);  // 0 also when ready already
    void (*terminate)();
    unsigned (*getNewPrinter)(const char* host, const char* model, HPLFPSDK::IDevice**);
    unsigned (*discardPrinter)(HPLFPSDK::IDevice*);
    unsigned (*getSupportedPrinterModels)(unsigned char** xml, unsigned long* size);
    void (*deleteBuffer)(unsigned char** buffer);  // frees and clears every buffer above
};

const HplfpsdkKit* hplfpsdk();  // null: not installed
