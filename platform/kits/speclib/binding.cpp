/*
 * Ties the SpeclibKit function table to the exports of libspeclib.so through one static binding,
 * constructed on the first call of speclib() and shared by later calls.
 */
#include "kits/binding.h"

#include "kits/speclib/speclib.h"

namespace {

void fill(SpeclibKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(GetInstrument);
    // Member names keep the library's own spelling because prefix and name together form the
    // export: Set_s_pSpectroPath stands for Spectro_Set_s_pSpectroPath. Tidying a name here would
    // break the lookup.
    KIT_BIND(Set_s_pSpectroPath);
    KIT_BIND(OpenTcpConnection);
    KIT_BIND(Set_s_nEnableSocket);
    KIT_BIND(CloseTcpConnection);
    KIT_BIND(Init);
    KIT_BIND(Get_s_pModel);
    KIT_BIND(Close);
    KIT_BIND(Set_s_bCancel);
    KIT_BIND(SetErrorHandler);
    KIT_BIND(SetDebugMessageHandler);
    KIT_BIND(SetProgressor);
    KIT_BIND(SetDoEventsHandler);
    KIT_BIND(SendCommand);
    KIT_BIND(GetAperture);
    KIT_BIND(SetAperture);
    KIT_BIND(SetReflection);
    KIT_BIND(SetTransmission);
    KIT_BIND(Calibrate);
    KIT_BIND(Get_s_nXYTableHomeX);
    KIT_BIND(Get_s_nXYTableHomeY);
    KIT_BIND(Get_s_nXYTableMaxX);
    KIT_BIND(moveabsxy);
    KIT_BIND(InitTarget);
    KIT_BIND(AutoPositioning);
    KIT_BIND(MeasureTarget);
    KIT_BIND(MeasureLine);
    KIT_BIND(FreeTarget);
    KIT_BIND(MeasureSpotMode);
    KIT_BIND(Get_s_SpectroData);
}

}  // namespace

const SpeclibKit* speclib()
{
    static kits::BINDING<SpeclibKit> binding("Frameworks/libspeclib.so", "Spectro_", fill);
    return binding.table();
}
