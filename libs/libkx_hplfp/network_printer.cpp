#include "libs/libkx_hplfp/network_printer.h"

#include "kxlib/threads/makers.h"
#include "libs/libkx_hplfp/sdk.h"

#include <map>
#include <utility>

namespace hplfp {

std::shared_ptr<NETWORKPRINTER> NETWORKPRINTER::at(const std::string& address)
{
    static auto* const printers = new std::map<std::string, std::shared_ptr<NETWORKPRINTER>>;
    const std::lock_guard lock(hpLFPSDKlibMutex());
    std::shared_ptr<NETWORKPRINTER>& printer = (*printers)[address];
    if (!printer) printer.reset(new NETWORKPRINTER(address));
    return printer;
}

unsigned NETWORKPRINTER::open(const char* model)
{
    if (usecount_ == 0)
        if (const unsigned result = hplfpsdk()->getNewPrinter(address_.c_str(), model, &device_)) return result;
    if (!device_) return SDK_ERROR;
    ++usecount_;
    return SDK_OK;
}

void NETWORKPRINTER::close()
{
    if (--usecount_ == 0) hplfpsdk()->discardPrinter(std::exchange(device_, nullptr));
}

}  // namespace hplfp
