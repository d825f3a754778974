#pragma once
// The interface of input filters.

#include "kxlib/items/input.h"
#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/threads/abort.h"

#include <optional>
#include <string>
#include <vector>

struct InputFilterObject;
KX_PLUGIN std::optional<INPUTFILTERINFO> InputFilterGetInfo();
KX_PLUGIN void* InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER* filter, InputFilterObject& object,
                                double x_resolution, double y_resolution);
KX_PLUGIN int InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object,
                                         RIPJOBPAGE& page);
KX_PLUGIN int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number);
KX_PLUGIN void InputFilterClose(void* handle);
KX_PLUGIN int InputFilterAutodetectJobtype(KXJOB& job);  // optional
// optional; the names of the programs that it starts, which a machine must have to image such jobs
KX_PLUGIN std::vector<std::string> InputFilterPrograms();
KX_PLUGIN std::optional<USERGUI> InputFilterGetCustomData(int item_id);
KX_PLUGIN std::optional<USERGUI> InputFilterGetNewCustomData();
KX_PLUGIN int InputFilterPutCustomData(int item_id, const USERGUI& settings);
// optional; called by KXPollInputFilter
KX_PLUGIN int InputFilterPoll(const SYSTEMSETTINGS& settings, const DBASEFILEINFO& info, INPUTFILTER& filter,
                              unsigned& options);

struct InputFilterObject {                      // one opened input filter; the host's, lent to the plug-in
    double x_resolution = 0, y_resolution = 0;  // times antialias
    double antialias = 1;                       // 1 to 4
    std::string path;
    void* handle = nullptr;
    std::optional<INPUTFILTER> filter;  // the job's stored input filter
    unsigned flags = 0;                 // of its INPUTFILTERINFO
    const ABORTFLAG* abort = nullptr;   // every wait inside the plug-in ends with it
    // Answer of InputFilterOpen: spot colours that come without plates, in the colours that stand for them.
    std::vector<std::string> painted_spots;
    unsigned copies = 1;  // answer of InputFilterGetNextPageInfo: so many of the page, for each that the job asks for
    decltype(&::InputFilterOpen) InputFilterOpen = nullptr;
    decltype(&::InputFilterGetNextPageInfo) InputFilterGetNextPageInfo = nullptr;
    decltype(&::InputFilterReadScanline) InputFilterReadScanline = nullptr;
    decltype(&::InputFilterClose) InputFilterClose = nullptr;
};
