/*
 * Keeps the single connection to a MYIRO-1 and turns the library's event callbacks into flags that
 * other code waits for. The handler touches nothing but connection().events, and only through
 * change(), because it runs on the library's thread. connect() empties the flags, chooses an
 * instrument and registers the handler before connecting, so that events during the connecting are
 * caught. disconnect() also forgets the calibrations, which end with the connection.
 */
#include "plugins/meters/myiro1/connection.h"

#include "plugins/meters/myiro1/errors.h"
#include "plugins/meters/myiro1/instruments.h"

#include <utility>

namespace myiro1 {
namespace {

using namespace meters;

enum : int {
    READY = 1,
    BUSY = 2,
    MEASURED = 3,
    ABORTED = 4,
    DISCONNECTED = 6,
    CALIBRATING = 7,
    CALIBRATED = 8,
    CALIBRATION_FAILED = 9
};
enum : int { ERROR_UNKNOWN = -9999, ERROR_DISCONNECTED = -9997, ERROR_CANCELLED = -9791 };

void Myiro1EventHandler(int event, int, int error)
{
    connection().events.change([&](EVENTS& events) {
        // An error stays until it is forgotten: a later event with a code of 0 or more doesn't
        // erase it.
        if (error < 0) events.error = error;
        switch (event) {
        case READY: events.ready = true; break;
        // Busy takes back an earlier result, so a waiting reader sees only a MEASURED that comes
        // after it.
        case BUSY: events.measured = events.ready = false; break;
        case MEASURED: events.measured = true; break;
        case ABORTED: events.aborted = true; break;
        case DISCONNECTED:
            events.disconnected = true;
            events.ready = events.measured = events.calibration_done = false;
            break;
        case CALIBRATING:
            events.calibration_begun = true;
            events.calibration_done = events.calibration_failed = events.ready = false;
            break;
        case CALIBRATED: events.calibration_done = true; break;
        case CALIBRATION_FAILED: events.calibration_failed = true; break;
        }
    });
}

}  // namespace

std::string EVENTS::trouble() const
{
    if (error < 0) return Myiro1ErrorCodeToString(error);
    // A lost connection outranks a cancel. A failed calibration without an error code reads as an
    // unknown error.
    return Myiro1ErrorCodeToString(disconnected ? ERROR_DISCONNECTED : aborted ? ERROR_CANCELLED : ERROR_UNKNOWN);
}

void EVENTS::forgetTrouble()
{
    // disconnected is left set on purpose of its meaning: the loss lasts until connect() empties
    // the flags.
    error = 0;
    calibration_failed = aborted = false;
}

bool CONNECTION::connect(const std::string& choice, const MESSAGES& messages)
{
    bool lost = false;
    // The loss is read and the flags are emptied in one change, so no event can slip in between
    // and get lost.
    events.change([&](EVENTS& reported) { lost = std::exchange(reported, {}).disconnected; });
    if (!name_.empty()) {
        if (!lost && (name_ == choice || name_ == any_instrument)) return true;
        disconnect();
        pause(3s);
        // Events that arrived during the disconnecting and the pause belong to the old connection
        // and must not mark the new one.
        events.reset();
    }

    const std::optional<FDXPORT> port = attached.choose(choice);
    if (!port) {
        messages.error("There is no Konica Minolta MYIRO-1 connected");
        return false;
    }
    fdx()->RegisterDeviceEventHandler(Myiro1EventHandler);
    if (const int result = fdx()->Connect(&*port, 10); result < 0) {
        attached.forget();  // another one may have taken its place
        messages.error("Could not connect to Konica Minolta MYIRO-1, %s", Myiro1ErrorCodeToString(result).c_str());
        return false;
    }
    name_ = choice.empty() || choice == any_instrument ? any_instrument : nameOf(*port);
    const FDXSOUND silence{};
    fdx()->SetSoundSetting(&silence);
    return true;
}

void CONNECTION::disconnect()
{
    if (!name_.empty()) fdx()->Disconnect();
    name_.clear();
    calibrated = {};
    white_tile_failed = false;
}

// It is never destroyed: the library's thread may report until the process ends.
CONNECTION& connection()
{
    static CONNECTION* const only = new CONNECTION;
    return *only;
}

}  // namespace myiro1
