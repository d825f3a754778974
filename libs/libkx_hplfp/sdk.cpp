#include "libs/libkx_hplfp/sdk.h"

#include "kits/bundle.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/makers.h"

#include <map>
#include <unistd.h>

namespace hplfp {
namespace {

constexpr const char* module_path = "Frameworks/libhplfpsdk.so";

struct HPLFPDEVICE {
    HPLFPSDK::IDevice* device = nullptr;
    int usecount = 0;
};

// Both are guarded by hpLFPSDKlibMutex().
int refcount = 0;
std::map<std::string, HPLFPDEVICE> hplfpdevicemap;  // by numeric address, or by a name that doesn't resolve

}  // namespace

bool failed(unsigned result, const char* doing)
{
    if (result != SDK_OK) KXLOG(LOG_LEVEL_ERROR, "%s %s", errcodeToString(result), doing);
    return result != SDK_OK;
}

bool SDKREFERENCE::isInstalled() { return ::access(pathInInstallation(module_path).c_str(), F_OK) == 0; }

std::unique_ptr<SDKREFERENCE> SDKREFERENCE::take()
{
    constexpr int log_level = 4;
    const HplfpsdkKit* const kit = hplfpsdk();
    if (!kit) {
        KXLOG(LOG_LEVEL_ERROR, "Initialisation of HPLFP SDK failed: %s cannot be loaded", module_path);
        return nullptr;
    }
    const std::lock_guard lock(hpLFPSDKlibMutex());
    if (refcount == 0) {
        kit->setLogLevel(log_level);
        if (kit->init((KXGetVariables()->temp_dir + "/hplfp.log").c_str()) != SDK_OK) {
            KXLOG(LOG_LEVEL_ERROR, "Initialisation of HPLFP SDK failed");
            return nullptr;
        }
    }
    std::unique_ptr<SDKREFERENCE> reference(new SDKREFERENCE);
    ++refcount;
    return reference;
}

SDKREFERENCE::~SDKREFERENCE()
{
    const std::lock_guard lock(hpLFPSDKlibMutex());
    if (--refcount == 0) hplfpsdk()->terminate();
}

std::unique_ptr<DEVICE> DEVICE::getPrinter(const std::string& host, const std::string& model)
{
    std::unique_ptr<DEVICE> printer(new DEVICE);
    printer->sdk_ = SDKREFERENCE::take();
    if (!printer->sdk_) {
        KXLOG(LOG_LEVEL_ERROR, "hplfpsdk has not been initialised");
        return nullptr;
    }
    std::string address = host.empty() ? "" : KX_ResolveTCPIPHostName(host);
    if (address.empty()) address = host;

    const std::lock_guard lock(hpLFPSDKlibMutex());
    HPLFPSDK::IDevice* device = nullptr;
    if (const auto shared = hplfpdevicemap.find(address); shared != hplfpdevicemap.end()) {
        device = shared->second.device;
    } else if (const unsigned result = hplfpsdk()->getNewPrinter(address.c_str(), model.c_str(), &device);
               result != SDK_OK || !device) {
        KXLOG(LOG_LEVEL_ERROR, "%s, failed to get printer for %s", errcodeToString(result), model.c_str());
        return nullptr;
    }
    if (!address.empty()) {
        HPLFPDEVICE& shared = hplfpdevicemap[address];
        shared.device = device;
        ++shared.usecount;
    }
    printer->device_ = device;
    printer->address_ = std::move(address);
    return printer;
}

DEVICE::~DEVICE()
{
    if (!device_) return;
    const std::lock_guard lock(hpLFPSDKlibMutex());
    if (!address_.empty() && --hplfpdevicemap.at(address_).usecount > 0) return;
    hplfpdevicemap.erase(address_);
    hplfpsdk()->discardPrinter(device_);
}

SDKBUFFER::~SDKBUFFER()
{
    if (data) hplfpsdk()->deleteBuffer(&data);
}

std::string_view SDKBUFFER::text() const
{
    const std::string_view all(reinterpret_cast<const char*>(data), data ? size : 0);
    return all.substr(0, all.find('\0'));
}

}  // namespace hplfp
