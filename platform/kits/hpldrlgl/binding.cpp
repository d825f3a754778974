/*
 * Gives callers a table of function pointers into HP's raster library. Each field of HpldrlglKit
 * has its line in fill, and the static binding is constructed once, on the first call of
 * hpldrlgl().
 */
#include "kits/binding.h"

#include "kits/hpldrlgl/hpldrlgl.h"

namespace {

void fill(HpldrlglKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(QueryPrinterInfo);
    KIT_BIND(QueryPrinterInfoXML);
    KIT_BIND(JobStart);
    KIT_BIND(PageStart);
    KIT_BIND(RasterStart);
    KIT_BIND(RasterRow);
    KIT_BIND(RasterEnd);
    KIT_BIND(EmbedPrintPreview);
    KIT_BIND(PageEnd);
    KIT_BIND(JobEnd);
    KIT_BIND(JobAbort);
    KIT_BIND(ReconfigureMediaSettingsByBuffer);
}

}  // namespace

const HpldrlglKit* hpldrlgl()
{
    static kits::BINDING<HpldrlglKit> binding("Frameworks/libhpldrlgl.so", "HPDRLGL_", fill);
    return binding.table();
}
