#pragma once
// The drivers of printers with HP's LFP SDK. They take contone RGB and hand it to libkx_hplfp, which knows what a model
// can do. A plug-in defines `series` and exports its entry points.

#include "libs/libovserver/status_monitor.h"
#include "plugins/drivers/common/entry_points.h"
#include "plugins/drivers/common/options.h"

#include <span>

namespace hp_lfp {

struct SERIES {
    const char* name = "";
    const char* file_name = "";
    const char* version = "";
    int options_version = 1;
    std::span<const char* const> models = {};  // as users see them and as the SDK knows them
    int default_model = 0;
    bool measures_charts = false;  // the plug-in also exports delivery and charts
};
extern const SERIES series;

// The model that the options choose; the default one without options.
const char* modelOf(const USEROPTIONS& options);

// While a plug-in is loaded, the SDK stays initialised.
void holdSdk();
void releaseSdk();

// These are described in entry_points.h.
OUTPUTDRIVERINFO describe();
inline int imagingModel() { return 1; }
std::optional<USERGUI> getOptions(int item_id);
int putOptions(int item_id, USERGUI& options);
int updateOptions(int item_id, USERGUI& options, int colourspace);
int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options);
int hardwareMargins(MEDIASETUP& media);
std::vector<std::string> needs(const PAGESETUP& pagesetup, const std::string& address);
std::unique_ptr<STATUSMONITOR> createStatusMonitor(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG* abort);
std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object);
int deliver(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort);
std::unique_ptr<KXPAINTER> chart(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                 unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane);
std::unique_ptr<KXPAINTER> chartForPagesetup(const std::vector<KXCOMBOCOLOUR>& colours, const PAGESETUP* pagesetup,
                                             unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane,
                                             unsigned job_id);

}  // namespace hp_lfp

#define EXPORT_HP_LFP_DRIVER                          \
    int KXplugin_init()                               \
    {                                                 \
        entry_points::guard(hp_lfp::holdSdk);         \
        return 0;                                     \
    }                                                 \
    void KXplugin_cleanup() { hp_lfp::releaseSdk(); } \
    EXPORT_DRIVER(hp_lfp)                             \
    EXPORT_NEEDS(hp_lfp)                              \
    EXPORT_OPTION_UPDATE(hp_lfp)                      \
    EXPORT_RESOLUTION(hp_lfp)                         \
    EXPORT_HARDWARE_MARGINS(hp_lfp)                   \
    EXPORT_STATUS_MONITOR(hp_lfp)
