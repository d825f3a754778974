/*
 * Ties the TechkonKit function table to the exports of libtechkon.so. The prefix "dens" and a
 * member name form the export, as in densInit. One static binding is constructed on the first call
 * of techkon() and serves later calls too.
 */
#include "kits/binding.h"

#include "kits/techkon/techkon.h"

namespace {

void fill(TechkonKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(Init);
    KIT_BIND(Close);
    KIT_BIND(IsConnected);
    KIT_BIND(SetMeasurementMode);
    KIT_BIND(SetIlluminant);
    KIT_BIND(SetObserver);
    KIT_BIND(SetMeasurementCondition);
    KIT_BIND(SetDensityFilter);
    KIT_BIND(SetWhiteReference);
    KIT_BIND(SampleCMYK);
    KIT_BIND(SampleLab);
    KIT_BIND(SampleRemission);
    KIT_BIND(SampleGraphD);
    KIT_BIND(ScanSampleCount);
    KIT_BIND(ScanSampleCMYK);
    KIT_BIND(ScanSampleLab);
    KIT_BIND(ScanSampleRemission);
    KIT_BIND(ScanSampleGraphD);
    KIT_BIND(LastError);
}

}  // namespace

const TechkonKit* techkon()
{
    static kits::BINDING<TechkonKit> binding("Frameworks/libtechkon.so", "dens", fill);
    return binding.table();
}
