#include "plugins/meters/myiro1/connection.h"

#include "plugins/meters/myiro1/errors.h"

#include <algorithm>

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
        if (error < 0) events.error = error;
        switch (event) {
        case READY: events.ready = true; break;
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

std::vector<FDXPORT> getMYIRO1Instruments()
{
    const FdxKit* const kit = fdx();
    int count = 0;
    if (!kit || kit->GetDevicePortList(nullptr, &count, 0) < 0 || count <= 0) return {};
    std::vector<FDXPORT> ports(std::min(count, most_instruments));
    if (kit->GetDevicePortList(ports.data(), &count, int(ports.size())) < 0) return {};
    ports.resize(std::clamp(count, 0, int(ports.size())));
    return ports;
}

std::string getMYIRO1InstrumentName(const FDXPORT& port)
{
    char serial[16];
    std::snprintf(serial, sizeof serial, "%08d", port.serial);
    return instrumentName(port.type, serial, fieldText(port.port));
}

}  // namespace

std::string EVENTS::trouble() const
{
    if (error < 0) return Myiro1ErrorCodeToString(error);
    return Myiro1ErrorCodeToString(disconnected ? ERROR_DISCONNECTED : aborted ? ERROR_CANCELLED : ERROR_UNKNOWN);
}

void EVENTS::forgetTrouble()
{
    error = 0;
    calibration_failed = aborted = false;
}

CONNECTION::CONNECTION() : instruments(getMYIRO1Instruments, getMYIRO1InstrumentName) {}

bool CONNECTION::connect(const std::string& choice, const MESSAGES& messages)
{
    bool lost = false;
    events.change([&](EVENTS& reported) { lost = std::exchange(reported, {}).disconnected; });
    if (!name_.empty()) {
        if (!lost && (name_ == choice || name_ == any_instrument)) return true;
        disconnect();
        pause(3s);
        events.reset();
    }

    const std::optional<FDXPORT> port = instruments.choose(choice);
    if (!port) {
        messages.error("There is no Konica Minolta MYIRO-1 connected");
        return false;
    }
    fdx()->RegisterDeviceEventHandler(Myiro1EventHandler);
    if (const int result = fdx()->Connect(&*port, 10); result < 0) {
        messages.error("Could not connect to Konica Minolta MYIRO-1, %s", Myiro1ErrorCodeToString(result).c_str());
        return false;
    }
    name_ = choice.empty() || choice == any_instrument ? any_instrument : getMYIRO1InstrumentName(*port);
    const FDXSOUND silence{};
    fdx()->SetSoundSetting(&silence);
    return true;
}

void CONNECTION::disconnect()
{
    if (!name_.empty()) fdx()->Disconnect();
    name_.clear();
    calibrated = {};
}

// It is never destroyed: the library's thread may report until the process ends.
CONNECTION& connection()
{
    static CONNECTION* const only = new CONNECTION;
    return *only;
}

}  // namespace myiro1
