/*
 * Ties the IpfmKit function table to the exports of libipfmlib.so. The first call of ipfmlib()
 * constructs the single static binding with fill, and later calls return that same binding's
 * table, which is null when the library is not installed.
 */
#include "kits/binding.h"

#include "kits/ipfmlib/ipfmlib.h"

namespace {

void fill(IpfmKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(Create);
    KIT_BIND(Init);
    KIT_BIND(Terminate);
    KIT_BIND(MediaCount);
    KIT_BIND(MediaID);
    KIT_BIND(MediaString);
    KIT_BIND(FilterOptimizeMode);
    KIT_BIND(OptimizeModeOption);
    KIT_BIND(SupportedPrintQuality);
    KIT_BIND(SupportedResolution);
    KIT_BIND(ResolutionOption);
    KIT_BIND(SupportedResoParam);
    KIT_BIND(TableInputGamma);
    KIT_BIND(TableCSC);
    KIT_BIND(TableOutputGamma);
    KIT_BIND(TableResConv);
    KIT_BIND(TableED);
    KIT_BIND(TableIndexData);
}

}  // namespace

const IpfmKit* ipfmlib()
{
    static kits::BINDING<IpfmKit> binding("Frameworks/libipfmlib.so", "IPFML_", fill);
    return binding.table();
}
