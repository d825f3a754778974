/*
 * Gives callers a table of function pointers into the FD9 library. The binding is a static local,
 * so the first call of fd9() constructs it, once even when threads race, and later calls reuse it.
 */
#include "kits/binding.h"

#include "kits/fd9/fd9.h"

namespace {

void fill(Fd9Kit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(RegisterDeviceEventHandler);
    KIT_BIND(GetDeviceList);
    KIT_BIND(Connect);
    KIT_BIND(Disconnect);
    KIT_BIND(StartCapture);
    KIT_BIND(GetCaptureResult);
    KIT_BIND(StartPatchRecognition);
    KIT_BIND(GetPatchRecognitionResult2);
    KIT_BIND(StartMeasurement2);
    KIT_BIND(StopMeasurement);
    KIT_BIND(ExitMeasurement);
    KIT_BIND(SetOption);
    KIT_BIND(GetData);
}

}  // namespace

const Fd9Kit* fd9()
{
    static kits::BINDING<Fd9Kit> binding("Frameworks/libfd9.so", "FD9_", fill);
    return binding.table();
}
