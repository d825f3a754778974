// Just Normlicht's LED light booth, on a serial port. Its commands stand in angle brackets, without a line end.

#include "kxlib/threads/guarded.h"
#include "kxlib/plugins/light_booth.h"
#include "kxlib/system/serial.h"
#include "plugins/meters/common/messages.h"
#include "plugins/meters/common/waits.h"

#include <algorithm>
#include <cmath>

using namespace meters;

const DESCRIPTION meters::description{"booth-just-normlicht", "Just Normlicht LED", "1.02", 0};

namespace {

constexpr int baud = 38400;

// Opening only finds the booth and leaves it in local control. The first property call takes
// control, and remote remembers this so that closing knows whether to give it back.
struct LIGHT_BOOTH {
    UniqueFd port;
    bool remote = false;
    // Until a value has been set, 50 is reported whatever the booth really shows.
    double intensity = 50;  // percent; the booth can't be asked

    bool send(std::string_view command) const
    {
        return KX_SerialWrite(port.get(), command.data(), int(command.size())) >= 0;
    }

    // The reply has no terminating null, so it is viewed by its size, and only after that is known
    // to be positive. What follows the prefix is ignored.
    bool answers() const
    {
        char reply[13];
        if (!send("<GETD50h>")) return false;
        const int size = KX_SerialRead(port.get(), reply, sizeof reply, 1000);
        return size > 0 && std::string_view(reply, size).starts_with("<TD50h");
    }

    int takeControl(const MESSAGES& host)
    {
        if (remote) return 0;
        const MESSAGES messages = host.from("displayPlugin_open");
        if (!send("<R>")) return messages.error("Cannot enable remote mode for Just Normlicht LED light booth");
        // This is set before the fixture is turned on, so that closing still sends <N> if that
        // next command fails.
        remote = true;
        pause(1s);
        return send("<1>") ? 0 : messages.error("Cannot turn on fixture for Just Normlicht LED light booth");
    }
};

}  // namespace

std::vector<DISPLAYPLUGININFO> displayPlugin_getInfo()
{
    return guarded<std::vector<DISPLAYPLUGININFO>>({}, [] {
        return std::vector{DISPLAYPLUGININFO{description.name, description.version, DISPLAYPLUGIN_LIGHT_BOOTH}};
    });
}

// A port that doesn't open or answer is closed again as booth leaves its scope. The first that
// answers moves to the heap and belongs to the host until displayPlugin_close.
void* displayPlugin_open(void*, SPECTRO_MESSAGE_CALLBACK, void*)
{
    return guarded<void*>(nullptr, []() -> void* {
        for (const std::string& name : getSerialPortNames()) {
            LIGHT_BOOTH booth{UniqueFd(KX_OpenSerialPort(name, baud))};
            if (booth.port && booth.answers()) return new LIGHT_BOOTH(std::move(booth));
        }
        return nullptr;
    });
}

void displayPlugin_close(void* handle)
{
    // The pointer deletes the booth on return, so the port is still open for the farewell command.
    // A null handle does nothing.
    const std::unique_ptr<LIGHT_BOOTH> booth(static_cast<LIGHT_BOOTH*>(handle));
    if (booth && booth->remote) booth->send("<N>");
}

int displayPlugin_hasFeature(void* handle, int feature) { return handle && feature == BOOTH_HAS_INTENSITY; }
int displayPlugin_save(void*) { return 0; }
int displayPlugin_reset(void*) { return 0; }

int displayPlugin_getProperty(void* handle, int property, SPECTRO_MESSAGE_CALLBACK message, void* message_user,
                              std::span<double> values)
{
    LIGHT_BOOTH* const booth = static_cast<LIGHT_BOOTH*>(handle);
    // Even reading a property takes control, so the first call pauses for a second.
    if (!booth || booth->takeControl({message, message_user, __func__}) < 0 || values.empty()) return -1;
    if (property == BOOTH_INTENSITY) values[0] = booth->intensity;
    else if (property == BOOTH_READONLY_20 || property == BOOTH_READONLY_21) values[0] = 0;
    else return -1;
    return 0;
}

int displayPlugin_setProperty(void* handle, int property, SPECTRO_MESSAGE_CALLBACK message, void* message_user,
                              std::span<const double> values)
{
    LIGHT_BOOTH* const booth = static_cast<LIGHT_BOOTH*>(handle);
    const MESSAGES messages(message, message_user, __func__);
    if (!booth || booth->takeControl(messages) < 0) return -1;
    // NaN has to be caught here: clamp would let it through, and converting it to unsigned is
    // undefined.
    if (property != BOOTH_INTENSITY || values.empty() || std::isnan(values[0])) return -1;

    const double intensity = std::clamp(values[0], 0.0, 100.0);
    char command[16];
    // Adding 0.5 before the cut rounds to the nearest percent: 49.5 is sent as <H050> and 7.4 as
    // <H007>.
    std::snprintf(command, sizeof command, "<H%03u>", unsigned(intensity + 0.5));
    if (!booth->send(command)) {
        messages.inform("Failed to write to serial port");
        return -1;
    }
    // The value is kept only once it has been sent, and unrounded, so the host reads back what it
    // set within 0 to 100.
    booth->intensity = intensity;
    return 0;
}
