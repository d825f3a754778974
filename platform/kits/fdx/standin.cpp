// A stand-in for the library of the FDX instruments. Besides those of every hand-held instrument, its data have the
// keys
//   "ports": [{"type": 1, "port": "usb0", "serial": 1234}]
//   "failing_calibrations": 0   so many fail before one works
//   "tries_again": true         false: the user gives up after a failed calibration
//   "ready": true               false: the instrument never becomes ready
//   "warning": 0                the result of successful GetMeasureData
//   "unplug_at_stop": false     the instrument is lost while StopMeasurement runs
//   "radiance": 0.001           of a display at all wavelengths, times the number of the reading
// A strip stays until its spectra have been read.

#include "kits/common/event_thread.h"
#include "kits/common/hand_held.h"
#include "kits/common/measurements.h"
#include "kits/fdx/fdx.h"

using namespace standin;
using namespace std::chrono_literals;

namespace {

enum : int {
    READY = 1,
    BUSY = 2,
    MEASURED = 3,
    DISCONNECTED = 6,
    CALIBRATING = 7,
    CALIBRATED = 8,
    CALIBRATION_FAILED = 9
};
enum : int { SPOTS = 0, STRIPS = 1 };
enum : int { LAB = 0, DENSITIES = 9, SPECTRUM = 10 };
enum : int { ERROR_DISCONNECTED = -9997, ERROR_OUT_OF_RANGE = -9982 };

KIT kit("fdx");
HANDHELD user(kit);
std::atomic<FDXEVENT> handler;
std::atomic<int> failing_calibrations, display_readings;
int measuring = SPOTS;
EVENTTHREAD events;

void send(int event, int error = 0)
{
    if (event == READY && !kit["ready"].toBool(true)) return;
    if (const FDXEVENT listener = handler) listener(event, 0, error);
}

// After a failure the user puts the instrument on the tile again, if that is his job.
void calibrate(bool by_user)
{
    events.post(user.period(), [] { send(CALIBRATING); });
    events.post(user.period(), [by_user] {
        if (failing_calibrations-- <= 0) {
            send(CALIBRATED);
            return send(READY);
        }
        send(CALIBRATION_FAILED, ERROR_OUT_OF_RANGE);
        send(READY);
        if (by_user && kit["tries_again"].toBool(true)) calibrate(true);
    });
}

void measure(bool again_and_again)
{
    events.post(user.period(), [again_and_again] {
        if (user.unplugged()) return send(DISCONNECTED, ERROR_DISCONNECTED);
        if (!again_and_again) ++display_readings;
        for (const int event : {BUSY, MEASURED, READY}) send(event);
        if (again_and_again) measure(true);
    });
}

std::vector<double> valuesOf(int kind, unsigned patch)
{
    const auto listed = [](const auto& values) { return std::vector<double>(values.begin(), values.end()); };
    switch (kind) {
    case LAB: return listed(patchLab(kit, patch));
    case DENSITIES: return listed(user.densities());
    case SPECTRUM: return patchSpectrum(kit, patch, 36);
    default: return std::vector<double>(75, kit["radiance"].toDouble(0.001) * display_readings);
    }
}

}  // namespace

STANDIN_EXPORT int FDX_GetDevicePortList(FDXPORT* ports, int* count, int capacity)
{
    kit.reload();
    return kit.call("FDX_GetDevicePortList", {{"capacity", capacity}}, [&] {
        const QJsonArray listed = listOr(kit["ports"], {QJsonObject{{"type", 1}, {"port", "usb0"}, {"serial", 1234}}});
        *count = ports ? std::min(listed.size(), capacity) : listed.size();
        for (int index = 0; ports && index < *count; ++index) {
            ports[index] = {.type = listed[index]["type"].toInt(), .serial = listed[index]["serial"].toInt()};
            qstrncpy(ports[index].port, qPrintable(listed[index]["port"].toString()), sizeof ports[index].port);
        }
        return 0;
    });
}

STANDIN_EXPORT int FDX_Connect(const FDXPORT* port, int)
{
    failing_calibrations = int(number(kit["failing_calibrations"]));
    display_readings = 0;
    return kit.call("FDX_Connect", {{"port", port->port}, {"serial", port->serial}}, [] { return 0; });
}

STANDIN_EXPORT void FDX_Disconnect()
{
    kit.call("FDX_Disconnect", {}, [] {});
    events.clear();
}

STANDIN_EXPORT void FDX_RegisterDeviceEventHandler(FDXEVENT event_handler)
{
    kit.call("FDX_RegisterDeviceEventHandler", {}, [&] { handler = event_handler; });
}

STANDIN_EXPORT void FDX_SetSoundSetting(const FDXSOUND* sound)
{
    kit.call("FDX_SetSoundSetting", {{"on", sound->on}}, [] {});
}

STANDIN_EXPORT int FDX_SetMeasureCondition(const FDXCONDITION* condition)
{
    return kit.call("FDX_SetMeasureCondition", {{"code", condition->code}}, [&] {
        events.clear();
        user.begin();
        measuring = condition->code;
        events.post(0ms, [] { send(READY); });
        if (measuring == SPOTS || measuring == STRIPS) measure(true);
        return 0;
    });
}

STANDIN_EXPORT int FDX_SetCalibration(int type)
{
    return kit.call("FDX_SetCalibration", {{"type", type}}, [&] {
        if (type == 0) calibrate(true);
        return 0;
    });
}

STANDIN_EXPORT int FDX_Calibration(int type)
{
    return kit.call("FDX_Calibration", {{"type", type}}, [] {
        calibrate(false);
        return 0;
    });
}

STANDIN_EXPORT int FDX_StartMeasurement()
{
    return kit.call("FDX_StartMeasurement", {}, [] {
        measure(false);
        return 0;
    });
}

// Events go on during a played delay.
STANDIN_EXPORT int FDX_StopMeasurement()
{
    return kit.call("FDX_StopMeasurement", {}, [] {
        events.clear();
        if (kit["unplug_at_stop"].toBool()) events.post(0ms, [] { send(DISCONNECTED, ERROR_DISCONNECTED); });
        return 0;
    });
}

STANDIN_EXPORT int FDX_GetMeasureData(FDXDESCRIPTOR* descriptors, int* count, int*, int capacity,
                                      const FDXREQUEST* request)
{
    const QJsonObject arguments{
        {"kind", request->kind}, {"condition", request->condition}, {"densityStatus", request->densityStatus}};
    return kit.call("FDX_GetMeasureData", arguments, [&] {
        const int patches = measuring == STRIPS ? user.stripLength() : 1;
        *count = descriptors ? std::min(patches, capacity) : patches;
        for (int patch = 0; descriptors && patch < *count; ++patch) {
            const std::vector<double> values = valuesOf(request->kind, user.firstPatch() + patch);
            std::copy_n(values.begin(), std::min<int>(values.size(), descriptors[patch].capacity),
                        descriptors[patch].values);
        }
        // Of a strip the spectra are read last, of a spot they are read first.
        if (descriptors && (request->kind == SPECTRUM) == (measuring == STRIPS)) user.next(patches);
        return int(number(kit["warning"]));
    });
}
