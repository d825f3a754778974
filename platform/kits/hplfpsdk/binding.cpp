#include "kits/binding.h"

#include "kits/hplfpsdk/hplfpsdk.h"

namespace {

void fill(HplfpsdkKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(setLogLevel);
    KIT_BIND(init);
    KIT_BIND(terminate);
    KIT_BIND(getNewPrinter);
    KIT_BIND(discardPrinter);
    KIT_BIND(getSupportedPrinterModels);
    KIT_BIND(deleteBuffer);
}

}  // namespace

const HplfpsdkKit* hplfpsdk()
{
    static kits::BINDING<HplfpsdkKit> binding("Frameworks/libhplfpsdk.so", "hplfpsdk_", fill);
    return binding.table();
}
