#include "libs/libkx_hplfp/sdk.h"

#include "kits/bundle.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/makers.h"
#include "kxlib/xml/xml.h"
#include "libs/libkx_hplfp/network_printer.h"

#include <algorithm>
#include <ranges>
#include <unistd.h>

using namespace std::chrono_literals;

namespace hplfp {
namespace {

constexpr const char* module_path = "Frameworks/libhplfpsdk.so";

constexpr std::chrono::milliseconds longest_call = 30s;

int refcount = 0;  // guarded by hpLFPSDKlibMutex()

// The list of models has no fixed form.
bool holds(const XMLELEMENT& element, const std::string& text)
{
    return element.text == text || std::ranges::count(std::views::values(element.attributes), text) > 0 ||
           std::ranges::any_of(element.children, [&](const XMLELEMENT& child) { return holds(child, text); });
}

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

bool isSupportedModel(const std::string& name)
{
    SDKBUFFER models;
    return hplfpsdk()->getSupportedPrinterModels(&models.data, &models.size) == SDK_OK &&
           holds(KXXmlRead(models.text()), name);
}

std::unique_ptr<DEVICE> DEVICE::getPrinter(const std::string& host, const std::string& model, const ABORTFLAG* stop)
{
    std::unique_ptr<DEVICE> device(new DEVICE);
    device->sdk_ = SDKREFERENCE::take();
    if (!device->sdk_) {
        KXLOG(LOG_LEVEL_ERROR, "hplfpsdk has not been initialised");
        return nullptr;
    }
    unsigned result = SDK_TIMEOUT;
    if (host.empty()) {
        const std::lock_guard lock(hpLFPSDKlibMutex());
        result = hplfpsdk()->getNewPrinter("", model.c_str(), &device->unconnected_);
        if (result == SDK_OK && !device->unconnected_) result = SDK_ERROR;
    } else {
        const std::string address = KX_ResolveTCPIPHostName(host);
        const std::shared_ptr<NETWORKPRINTER> printer = NETWORKPRINTER::at(address.empty() ? host : address);
        const auto opened = std::make_shared<unsigned>(SDK_TIMEOUT);
        const auto open = [=, sdk = device->sdk_] { *opened = printer->open(model.c_str()); };
        const auto close = [=, sdk = device->sdk_] {
            if (*opened == SDK_OK) printer->close();
        };
        if (!printer->hangs() && printer->wait(*printer->begin(open, close), deviceTime(longest_call), stop))
            result = *opened;
        if (result == SDK_OK) device->printer_ = printer;
    }
    if (result == SDK_OK) return device;
    KXLOG(LOG_LEVEL_ERROR, "%s, failed to get printer for %s", errcodeToString(result), model.c_str());
    return nullptr;
}

DEVICE::~DEVICE()
{
    if (printer_) printer_->finish([printer = printer_, sdk = sdk_] { printer->close(); });
    if (!unconnected_) return;
    const std::lock_guard lock(hpLFPSDKlibMutex());
    hplfpsdk()->discardPrinter(unconnected_);
}

SDKANSWER DEVICE::ask(QUESTION question, const ABORTFLAG* stop) const
{
    const auto answerOf = [question = std::move(question)](HPLFPSDK::IDevice& device) {
        SDKBUFFER buffer;
        const std::optional<unsigned> result = question(device, &buffer.data, &buffer.size);
        return SDKANSWER{result, std::string(buffer.text())};
    };
    if (!printer_) {
        const std::lock_guard lock(hpLFPSDKlibMutex());
        return answerOf(*unconnected_);
    }
    const auto answer = std::make_shared<SDKANSWER>();
    const auto call = [=, printer = printer_, sdk = sdk_] { *answer = answerOf(printer->device()); };
    if (!printer_->hangs() && printer_->wait(*printer_->begin(call), deviceTime(longest_call), stop))
        return std::move(*answer);
    return {.result = SDK_TIMEOUT};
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
