#pragma once
// The SDK, opened for one printer model. One thread at a time uses an object; there may be any number of them.

#include "kxlib/usergui/usergui.h"
#include "libs/libkx_hplfp/capabilities.h"
#include "libs/libkx_hplfp/clock.h"
#include "libs/libkx_hplfp/media_library.h"
#include "libs/libkx_hplfp/sdk.h"

namespace hplfp {

// The documents that a printer on the network can be asked for.
enum class QUERY { CONFIGURATION, INK_SYSTEM, PRINTER_STATUS, ALERTS, MEDIA };

class HPLFPSDKlib {
public:
    // Opens for queries to the printer at that host, with its media library. Null after logging, or after a stop.
    static std::unique_ptr<HPLFPSDKlib> open(const std::string& model, const std::string& host,
                                             const ABORTFLAG* stop = nullptr);

    // The others need no printer. Its address, as the name of a file, chooses the media library.
    static std::unique_ptr<HPLFPSDKlib> openForOptions(const std::string& model, const std::string& address);

    // Opens with the one paper and print mode that the options carry in them. Options that were stored before the
    // printer's papers came carry none, and its media library takes their place. So it does when the printer lists the
    // paper under another id. Null after logging, also when the printer no longer lists the paper.
    static std::unique_ptr<HPLFPSDKlib> openForJob(const USERGUI* options, const std::string& model,
                                                   const std::string& address);

    const DEVICE& device() const { return *device_; }
    const CAPABILITIES& capabilities() const { return capabilities_; }
    const MEDIALIBRARY& media() const { return media_; }

    // The printer's answer. An SDK that hasn't heard from the printer yet is asked again for half a minute. The missing
    // element comes back after a failure, which is logged, and after a stop.
    XMLELEMENT query(QUERY document, const ABORTFLAG& abort, CLOCK& clock) const;

    // Fetches the printer's media library when its file is missing or older than that. Objects that are open keep the
    // library that they have. The result is 0 or, after logging, -1.
    int updateMediaLibrary(const ABORTFLAG& abort, CLOCK& clock,
                           std::chrono::seconds oldest = std::chrono::minutes(15)) const;

private:
    HPLFPSDKlib(const std::string& model, const std::string& host, XMLELEMENT media)
        : model_(model), host_(host), media_(std::move(media))
    {
    }
    static std::unique_ptr<HPLFPSDKlib> create(const std::string& model, XMLELEMENT media, const std::string& host = {},
                                               const ABORTFLAG* stop = nullptr);

    std::string model_, host_;
    std::unique_ptr<DEVICE> device_;
    CAPABILITIES capabilities_;
    MEDIALIBRARY media_;
};

}  // namespace hplfp
