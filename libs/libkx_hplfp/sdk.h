#pragma once
// HP's LFP SDK, of which a process has one. Any thread may use what is declared here; it takes hpLFPSDKlibMutex()
// itself.

#include "kits/hplfpsdk/hplfpsdk.h"

#include <memory>
#include <string>

namespace hplfp {

// The results of the SDK that the library acts on or gives.
enum : unsigned { SDK_OK = 0, SDK_ERROR = 54, SDK_TIMEOUT = 81, SDK_NOT_YET_INITIALISED = 82 };
const char* errcodeToString(unsigned code);

// Tells whether a result is a failure, and then logs its text followed by `doing`, for example "while ending page".
bool failed(unsigned result, const char* doing);

// The SDK is initialised as long as a reference exists.
class SDKREFERENCE {
public:
    static bool isInstalled();                    // it logs nothing
    static std::unique_ptr<SDKREFERENCE> take();  // null after logging
    ~SDKREFERENCE();
    SDKREFERENCE(const SDKREFERENCE&) = delete;

private:
    SDKREFERENCE() = default;
};

// A printer in the SDK, which has only one device for an address: all who name the same host share it. Without a host
// the device is unconnected and the caller's alone.
class DEVICE {
public:
    static std::unique_ptr<DEVICE> getPrinter(const std::string& host, const std::string& model);  // null after logging
    ~DEVICE();
    DEVICE(const DEVICE&) = delete;

    HPLFPSDK::IDevice* operator->() const { return device_; }

private:
    DEVICE() = default;

    std::unique_ptr<SDKREFERENCE> sdk_;
    HPLFPSDK::IDevice* device_ = nullptr;
    std::string address_;  // empty: the device isn't shared
};

// Receives a text that the SDK allocates, and gives the memory back. It must not outlive the device.
struct SDKBUFFER {
    unsigned char* data = nullptr;
    unsigned long size = 0;

    SDKBUFFER() = default;
    SDKBUFFER(const SDKBUFFER&) = delete;
    ~SDKBUFFER();
    std::string_view text() const;  // up to the first NUL
};

}  // namespace hplfp
