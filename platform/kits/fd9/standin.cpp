// A stand-in for the library of the FD9 chart reader. Its data have the keys
//   "devices": [{"type": 1, "name": "usb0", "serial": "0001"}]
//   "chart_ms": 100, "event_ms": 20, "stop_ms": 0   until the chart is in, between events, until a stop has ended
//   "found": -1, "measured": -1                     patches; -1 means all
//   "image_size": 1024
//   "replace": {"5": 101}                           sends another status in place of that one

#include "kits/common/event_thread.h"
#include "kits/common/measurements.h"
#include "kits/fd9/fd9.h"

#include <atomic>
#include <cstring>

using namespace standin;

namespace {

// "replace" is keyed by these numbers.
enum : int {
    IDLE = 1,
    CHART_READY = 3,
    CAPTURING = 4,
    CAPTURED = 5,
    RECOGNISING = 6,
    RECOGNISED = 7,
    MEASURING = 8,
    MEASURED = 9,
    PROGRESS = 11
};
constexpr int invalid_parameter = 1001;

KIT kit("fd9");
// Set by the caller's thread and read when an event is delivered, hence atomic.
std::atomic<FD9EVENT> handler;
// The chart's size from the last StartPatchRecognition. Both are zero before that, so GetData then
// refuses each address.
int rows, per_row;
EVENTTHREAD events;

// Queues one event. The replaced status and the delay are fixed now, but the handler is looked up
// on delivery, so registering null also silences events already queued.
void post(int status, const char* delay_key = "event_ms", int standard_delay = 20, int patches = 0)
{
    const int sent = kit["replace"][QString::number(status)].toInt(status);
    events.post(std::chrono::milliseconds(number(kit[delay_key], standard_delay)), [sent, patches] {
        // The local copy keeps the tested pointer and the called one the same if another thread
        // changes the handler in between.
        if (const FD9EVENT listener = handler) listener(sent, 0, 0, patches);
    });
}

int patchCount(const char* key)
{
    // A missing or negative number means the whole chart, as 24 rows of 30 give 720; 0 is a real
    // count.
    const int patches = kit[key].toInt(-1);
    return patches < 0 ? rows * per_row : patches;
}

// A call that succeeds unless another result is played.
int call(const char* name, const QJsonObject& arguments, const auto& work)
{
    return kit.call(name, arguments, [&] {
        // The work has no result of its own. GetData can refuse its arguments, so it uses kit.call
        // directly.
        work();
        return 0;
    });
}

}  // namespace

STANDIN_EXPORT int FD9_RegisterDeviceEventHandler(FD9EVENT event_handler)
{
    return call("FD9_RegisterDeviceEventHandler", {{"handler", event_handler != nullptr}},
                [&] { handler = event_handler; });
}

STANDIN_EXPORT int FD9_GetDeviceList(FD9DEVICE* devices, int* count, int* capacity)
{
    kit.reload();
    return call("FD9_GetDeviceList", {}, [&] {
        // No more devices are written than the caller has room for: three listed with a capacity
        // of 2 give a count of 2.
        const QJsonArray listed =
            listOr(kit["devices"], {QJsonObject{{"type", 1}, {"name", "usb0"}, {"serial", "0001"}}});
        *count = std::min(listed.size(), *capacity);
        for (int index = 0; index < *count; ++index) {
            FD9DEVICE& device = devices[index];
            device.type = listed[index]["type"].toInt();
            // qstrncpy ends the text within the array, so a name keeps at most 31 bytes and a
            // serial 7.
            qstrncpy(device.name, qPrintable(listed[index]["name"].toString()), sizeof device.name);
            qstrncpy(device.serial, qPrintable(listed[index]["serial"].toString()), sizeof device.serial);
        }
    });
}

// The chart comes also after a played result, which may be a mere warning.
STANDIN_EXPORT int FD9_Connect(const FD9DEVICE* device, const char* application)
{
    post(CHART_READY, "chart_ms", 100);
    return call("FD9_Connect", {{"name", device->name}, {"application", application}}, [] {});
}

STANDIN_EXPORT int FD9_Disconnect()
{
    const int result = call("FD9_Disconnect", {}, [] {});
    // Outside the call's work, so that waiting events are dropped whatever the result.
    events.clear();
    return result;
}

STANDIN_EXPORT int FD9_StartCapture()
{
    return call("FD9_StartCapture", {}, [] {
        post(CAPTURING);
        post(CAPTURED);
    });
}

STANDIN_EXPORT int FD9_GetCaptureResult(int*, FD9CAPTURE*, int* size, FD9IMAGE* image)
{
    return call("FD9_GetCaptureResult", {{"image", image != nullptr}}, [&] {
        *size = kit["image_size"].toInt(1024);
        // Without an image the caller learns only the size. The buffer must hold that many bytes,
        // whatever image->size says.
        if (image) std::memset(image->buffer, 0xFF, *size);
    });
}

STANDIN_EXPORT int FD9_StartPatchRecognition(int*, void*, void*, int* row_count, int* row_length)
{
    return call("FD9_StartPatchRecognition", {{"rows", *row_count}, {"perRow", *row_length}}, [&] {
        // Kept for patchCount and for the addresses of GetData, so recognition has to come before
        // measurement.
        rows = *row_count;
        per_row = *row_length;
        post(RECOGNISING);
        post(RECOGNISED);
    });
}

STANDIN_EXPORT int FD9_GetPatchRecognitionResult2(int*, void*, FD9RECOGNITION* result)
{
    return call("FD9_GetPatchRecognitionResult2", {}, [&] { result->patches = patchCount("found"); });
}

STANDIN_EXPORT int FD9_StartMeasurement2(int*, int*)
{
    return call("FD9_StartMeasurement2", {}, [] {
        post(MEASURING);
        // The only event given a patch count. It is worked out here and travels by value, so
        // delivery doesn't read the chart's size.
        post(PROGRESS, "event_ms", 20, patchCount("measured"));
        post(MEASURED);
    });
}

STANDIN_EXPORT int FD9_StopMeasurement(char*)
{
    return call("FD9_StopMeasurement", {}, [] {
        // Clearing comes first, or a waiting PROGRESS or MEASURED could still follow the stop;
        // clearing after the post would drop IDLE itself.
        events.clear();
        post(IDLE, "stop_ms", 0);
    });
}

STANDIN_EXPORT int FD9_ExitMeasurement(int*, int)
{
    return call("FD9_ExitMeasurement", {}, [] {
        events.clear();
        // IDLE is queued, not sent from here, so a handler that makes this call isn't entered
        // again from within itself.
        post(IDLE);
    });
}

STANDIN_EXPORT int FD9_SetOption(int* option, int* value)
{
    return call("FD9_SetOption", {{"option", *option}, {"value", *value}}, [] {});
}

STANDIN_EXPORT int FD9_GetData(FD9STATUS*, float* values, int* kind, int* address)
{
    const int row = address[1], column = address[2];
    return kit.call("FD9_GetData", {{"kind", *kind}, {"row", row}, {"column", column}}, [&] {
        // Rows and columns count from 0; address[0] isn't looked at.
        if (row < 0 || row >= rows || column < 0 || column >= per_row) return invalid_parameter;
        // Patches are numbered row by row: with 30 to a row, row 2 and column 3 make patch 63.
        const unsigned patch = row * per_row + column;
        // Each kind but 3 gets the spectrum, so the caller's array needs room for 36 floats then.
        if (*kind == 3) std::ranges::copy(patchLab(kit, patch), values);
        else std::ranges::copy(patchSpectrum(kit, patch, 36), values);
        return 0;
    });
}
