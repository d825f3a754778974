// A stand-in for the library of the SpectroDens. Besides those of every hand-held instrument, its data have the keys
//   "connected": true
//   "error_after": "densSetObserver"   this setting is answered by an error event
// Strips are scanned from right to left, and stay until their sample 0 has been read.

#include "kits/common/event_thread.h"
#include "kits/common/hand_held.h"
#include "kits/common/measurements.h"
#include "kits/techkon/techkon.h"

#include <cmath>

using namespace standin;

namespace {

enum : int { EVENT_ERROR = 1, EVENT_SPOT = 4, EVENT_STRIP = 5 };
constexpr int mode_strips = 27;
constexpr unsigned bands = 31;

KIT kit("techkon");
HANDHELD user(kit);
DENSEVENT handler;
void* handler_user;
// The one buffer behind every sample pointer. The next sample call that succeeds overwrites or
// moves it, so callers copy values before asking for more.
std::vector<double> handed_out;
// Lets densSampleRemission and densSampleGraphD describe the patch of the last densSampleLab,
// although the user has moved on by then.
unsigned patch_of_last_lab;
// Declared last and therefore destroyed first, while the state that its callbacks use still
// exists.
EVENTTHREAD events;

// Posts one event after the user's period, and that event posts the next once the handler has
// returned. Unplugging sends a single error event and ends the chain, because nothing is posted
// after it.
void measureAgainAndAgain(int event)
{
    events.post(user.period(), [event] {
        if (user.unplugged()) return handler(EVENT_ERROR, handler_user);
        handler(event, handler_user);
        measureAgainAndAgain(event);
    });
}

// The error event is delivered inside the call, before it returns, and the setting still answers
// 1. A caller thus learns of the refusal from its handler, not from the result.
int setting(const char* name, int code)
{
    return kit.call(name, {{"code", code}}, [&] {
        if (kit["error_after"] == name) handler(EVENT_ERROR, handler_user);
        return 1;
    });
}

double* handOut(const auto& values)
{
    handed_out.assign(values.begin(), values.end());
    return handed_out.data();
}

std::vector<double> spectralDensity(unsigned patch)
{
    std::vector<double> values = patchSpectrum(kit, patch, bands);
    for (double& value : values) value = -std::log10(value);
    return values;
}

// Turns the index round, as strips run from right to left. With first patch 20 and length 10,
// index 0 is patch 29 and index 9 is patch 20. An index outside the strip gives null and leaves
// the buffer as it was.
double* scanSample(const char* name, int index, const auto& valuesOf)
{
    return kit.call(name, {{"index", index}}, [&]() -> double* {
        if (index < 0 || index >= user.stripLength()) return nullptr;
        return handOut(valuesOf(user.firstPatch() + user.stripLength() - 1 - index));
    });
}

}  // namespace

// Stores the handler before anything can call it. Measuring events do not start here but with
// densSetMeasurementMode.
STANDIN_EXPORT int densInit(DENSEVENT event_handler, void* event_user)
{
    kit.reload();
    handler = event_handler;
    handler_user = event_user;
    user.begin();
    return kit.call("densInit", {}, [] { return 1; });
}

// Events go on during a played delay.
STANDIN_EXPORT void densClose()
{
    kit.call("densClose", {}, [] {});
    events.clear();
}

STANDIN_EXPORT int densIsConnected()
{
    return kit.call("densIsConnected", {}, [] { return int(kit["connected"].toBool(true) && !user.unplugged()); });
}

STANDIN_EXPORT int densSetMeasurementMode(int mode)
{
    // Ends the chain of the former mode first; otherwise both chains would go on posting events
    // side by side.
    events.clear();
    user.begin();
    const int result = setting("densSetMeasurementMode", mode);
    if (result) measureAgainAndAgain(mode == mode_strips ? EVENT_STRIP : EVENT_SPOT);
    return result;
}

STANDIN_EXPORT int densSetIlluminant(int code) { return setting("densSetIlluminant", code); }
STANDIN_EXPORT int densSetObserver(int code) { return setting("densSetObserver", code); }
STANDIN_EXPORT int densSetMeasurementCondition(int code) { return setting("densSetMeasurementCondition", code); }
STANDIN_EXPORT int densSetDensityFilter(int code) { return setting("densSetDensityFilter", code); }
STANDIN_EXPORT int densSetWhiteReference(int code) { return setting("densSetWhiteReference", code); }

// The values are in the buffer before the user moves to the next patch. patch_of_last_lab is not
// touched, so a spectrum read afterwards still belongs to the last Lab reading.
STANDIN_EXPORT double* densSampleCMYK()
{
    double* const values = kit.call("densSampleCMYK", {}, [] { return handOut(user.densities()); });
    user.next(1);
    return values;
}

// Notes the patch before moving on, since the two spectral calls below need it. Call this first
// for each spot, then those two in either order.
STANDIN_EXPORT double* densSampleLab()
{
    patch_of_last_lab = user.firstPatch();
    user.next(1);
    return kit.call("densSampleLab", {}, [] { return handOut(patchLab(kit, patch_of_last_lab)); });
}

STANDIN_EXPORT double* densSampleRemission()
{
    return kit.call("densSampleRemission", {}, [] { return handOut(patchSpectrum(kit, patch_of_last_lab, bands)); });
}

STANDIN_EXPORT double* densSampleGraphD()
{
    return kit.call("densSampleGraphD", {}, [] { return handOut(spectralDensity(patch_of_last_lab)); });
}

STANDIN_EXPORT int densScanSampleCount()
{
    return kit.call("densScanSampleCount", {}, [] { return user.stripLength(); });
}

// Every sample of the strip gets the same densities; the index matters just for the range check.
STANDIN_EXPORT double* densScanSampleCMYK(int index)
{
    return scanSample("densScanSampleCMYK", index, [](unsigned) { return user.densities(); });
}

STANDIN_EXPORT double* densScanSampleLab(int index)
{
    return scanSample("densScanSampleLab", index, [](unsigned patch) { return patchLab(kit, patch); });
}

// Reading index 0 here moves the user to the next strip, after its values have been taken. The
// strip's Lab, CMYK and density samples must therefore be read before it, and index 0 must be the
// last of the remissions.
STANDIN_EXPORT double* densScanSampleRemission(int index)
{
    double* const values =
        scanSample("densScanSampleRemission", index, [](unsigned patch) { return patchSpectrum(kit, patch, bands); });
    if (index == 0) user.next(user.stripLength());
    return values;
}

STANDIN_EXPORT double* densScanSampleGraphD(int index)
{
    return scanSample("densScanSampleGraphD", index, spectralDensity);
}

// Both answers are string literals, so they stay valid and the caller must not free them.
STANDIN_EXPORT const char* densLastError() { return user.unplugged() ? "device removed" : "refused"; }
