#pragma once
// HP's LFP SDK, of which a process has one. Any thread may use what is declared here; it takes hpLFPSDKlibMutex()
// itself, but never while a printer keeps it waiting.

#include "kits/hplfpsdk/hplfpsdk.h"
#include "kxlib/threads/abort.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace hplfp {

class NETWORKPRINTER;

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

// Tells whether the SDK, of which the caller has a reference, lists a printer model of that name.
bool isSupportedModel(const std::string& name);

// The answer to a question.
struct SDKANSWER {
    std::optional<unsigned> result;  // the SDK's; nothing if the device can't be asked this
    std::string text;
};

// A printer in the SDK, which has only one device for an address: all who name the same host share it. Without a host
// the device is unconnected and the caller's alone.
//
// A printer can keep a call waiting for ever. Calls to a device on the network therefore have a time limit and end at a
// stop; the one that still waits then is left behind, and until it ends by itself, that printer isn't asked again.
class DEVICE {
public:
    // Null after logging. The flag may be null, here and below.
    static std::unique_ptr<DEVICE> getPrinter(const std::string& host, const std::string& model,
                                              const ABORTFLAG* stop = nullptr);
    ~DEVICE();
    DEVICE(const DEVICE&) = delete;

    // Asks for a text. The question may outlive the caller, so it owns what it uses.
    using QUESTION = std::function<std::optional<unsigned>(HPLFPSDK::IDevice&, unsigned char** text, unsigned long*)>;
    SDKANSWER ask(QUESTION question, const ABORTFLAG* stop = nullptr) const;

    // For calls that need no printer, to an unconnected device.
    HPLFPSDK::IDevice* operator->() const { return unconnected_; }

private:
    DEVICE() = default;

    std::shared_ptr<SDKREFERENCE> sdk_;
    std::shared_ptr<NETWORKPRINTER> printer_;  // null for an unconnected device
    HPLFPSDK::IDevice* unconnected_ = nullptr;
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
