// The entry points of every instrument that measures displays.

#include "kxlib/plugins/display_measurement.h"
#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/instrument.h"

using namespace meters;

constexpr unsigned display_types = 3;

void* MonitorCal_Open(const USERGUI* settings, void*, int display_kind, SPECTRO_MESSAGE_CALLBACK message,
                      void* message_user)
{
    const MESSAGES messages(message, message_user, __func__);
    return guarded<INSTRUMENT*>(nullptr,
                                [&] { return display_functions.open(settings, display_kind, messages).release(); });
}

void MonitorCal_Close(void* instrument) { delete static_cast<INSTRUMENT*>(instrument); }

// The answer is 1 for needed, 0 for not needed and -1 for a failure. Without a meter it is a fixed
// value of the instrument.
int MonitorCal_NeedsCalibration(void* instrument, std::string& prompt)
{
    if (DISPLAYMETER* const meter = behindHandle<DISPLAYMETER>(instrument))
        return guarded(-1, [&] { return meter->needsCalibration(prompt) ? 1 : 0; });
    const int needed = display_functions.without_handle.needs_calibration;
    // An old text in the host's string must not pass for a prompt when calibration is needed.
    if (needed == 1) prompt.clear();
    return needed;
}

int MonitorCal_Calibrate(void* instrument, const ABORTFLAG& cancel, SPECTRO_MESSAGE_CALLBACK message,
                         void* message_user)
{
    DISPLAYMETER* const meter = behindHandle<DISPLAYMETER>(instrument);
    // Without a meter nothing is measured, and the instrument's fixed answer is returned.
    if (!meter) return display_functions.without_handle.calibrate;
    const MESSAGES messages(message, message_user, __func__);
    return guarded(-1, [&] { return meter->calibrate(cancel, messages); });
}

// This and the black point do no work of their own: an open instrument gets 0, a missing one the
// fixed answer.
int MonitorCal_CalibrateWhitePoint(void* instrument)
{
    return instrument ? 0 : display_functions.without_handle.white_point;
}

int MonitorCal_CalibrateBlackPoint(void* instrument)
{
    return instrument ? 0 : display_functions.without_handle.black_point;
}

int MonitorCal_SetDisplayType(void* instrument, int display_type, SPECTRO_MESSAGE_CALLBACK message, void* message_user)
{
    DISPLAYMETER* const meter = behindHandle<DISPLAYMETER>(instrument);
    // An instrument that doesn't check the type accepts any number, provided that it is open.
    if (!display_functions.checks_display_type) return meter ? 0 : -1;
    const MESSAGES messages(message, message_user, __func__);
    if (!meter) return messages.error("Instrument has not been activated yet");
    // The conversion turns a negative type into a huge number, so one comparison refuses both -1
    // and 3.
    if (unsigned(display_type) >= display_types)
        return messages.error("Undefined display type %d requested", display_type);
    // The meter isn't told the type; the call only lets it act on the request and send messages.
    return guarded(-1, [&] { return meter->useDisplayType(messages); });
}

int MonitorCal_ReadXYZ(void* instrument, double& X, double& Y, double& Z, SPECTRO_MESSAGE_CALLBACK message,
                       void* message_user)
{
    DISPLAYMETER* const meter = behindHandle<DISPLAYMETER>(instrument);
    if (!meter) return -1;
    const MESSAGES messages(message, message_user, __func__);
    const auto light = guarded<std::optional<XYZ>>({}, [&] { return meter->readXYZ(messages); });
    // X, Y and Z are written only after a successful reading, so on failure the host's variables
    // keep their values.
    if (!light) return -1;
    X = light->X;
    Y = light->Y;
    Z = light->Z;
    return 0;
}

// No instrument needs to know the colour that it is shown.
int MonitorCal_SetRGB(void* instrument, int, int, int) { return instrument ? 0 : -1; }
