/*
 * Gives callers a table of function pointers into the FDX library, with a line in fill for each
 * field of FdxKit. The first call of fdx() constructs the static binding that later calls share.
 */
#include "kits/binding.h"

#include "kits/fdx/fdx.h"

namespace {

void fill(FdxKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(GetDevicePortList);
    KIT_BIND(Connect);
    KIT_BIND(Disconnect);
    KIT_BIND(RegisterDeviceEventHandler);
    KIT_BIND(SetSoundSetting);
    KIT_BIND(SetMeasureCondition);
    KIT_BIND(SetCalibration);
    KIT_BIND(Calibration);
    KIT_BIND(StartMeasurement);
    KIT_BIND(StopMeasurement);
    KIT_BIND(GetMeasureData);
}

}  // namespace

const FdxKit* fdx()
{
    static kits::BINDING<FdxKit> binding("Frameworks/libfdx.so", "FDX_", fill);
    return binding.table();
}
