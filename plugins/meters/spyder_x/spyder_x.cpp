// The Datacolor SpyderX, a colorimeter for displays and for the light that falls on them.

#include "kxlib/plugins/display_measurement.h"
#include "plugins/meters/common/waits.h"
#include "plugins/meters/spyder_x/protocol.h"

#include <cmath>

namespace spyder_x {
namespace {

using namespace meters;

constexpr unsigned hardware_with_calibration_choice = 11;

std::string textOf(ERRORCODE code)
{
    if (code == BAD_REPLY) return "API error";
    char text[32];
    std::snprintf(text, sizeof text, "Unknown error %x", code);
    return text;
}

double cutToThreeDecimals(double value) { return std::trunc(value * 1000) / 1000; }

class DCX_DISPLAY final : public DISPLAYMETER {
public:
    explicit DCX_DISPLAY(int display_kind) : ambient_(display_kind == DISPLAYKIND_AMBIENT) {}

    bool start()
    {
        if (!sole_use_) return false;
        try {
            hardware_version_ = readHardwareVersion();
            return true;
        } catch (const FAILURE& failure) {
            METER_LOG("Cannot start the instrument, error %x", failure.code);
            return false;
        }
    }

    bool needsCalibration(std::string& prompt) override
    {
        prompt.clear();
        return !calibrated_;
    }

    int calibrate(const ABORTFLAG&, const MESSAGES&) override
    {
        calibrated_ = true;
        return 0;
    }

    // One calibration serves all types of display.
    int useDisplayType(const MESSAGES& messages) override
    {
        if (hardware_version_ != hardware_with_calibration_choice)
            return messages.error("Cannot configure display type, error %s", textOf(NO_CALIBRATION_CHOICE).c_str());
        calibration_ = 1;
        return 0;
    }

    std::optional<XYZ> readXYZ(const MESSAGES& messages) override
    {
        try {
            return ambient_ ? readAmbient() : readDisplay();
        } catch (const FAILURE& failure) {
            messages.error("Cannot read XYZ value, error %s", textOf(failure.code).c_str());
            return std::nullopt;
        }
    }

private:
    // Only a second reading counts.
    static XYZ readAmbient()
    {
        ReadAmbientLight();
        pause(1s);
        return {0, double(ReadAmbientLight()), 0};
    }

    XYZ readDisplay() const
    {
        const XYZ light = ReadXYZ(calibration_);
        return {cutToThreeDecimals(light.X), cutToThreeDecimals(light.Y), cutToThreeDecimals(light.Z)};
    }

    SOLEUSE sole_use_;
    const bool ambient_;
    unsigned hardware_version_ = 0;
    std::uint8_t calibration_ = 0;
    bool calibrated_ = false;
};

std::unique_ptr<DISPLAYMETER> open(const USERGUI*, int display_kind, const MESSAGES& messages)
{
    auto instrument = std::make_unique<DCX_DISPLAY>(display_kind);
    if (instrument->start()) return instrument;
    messages.error("Error during startup, is the Spyderx connected?");
    return nullptr;
}

}  // namespace
}  // namespace spyder_x

const meters::DESCRIPTION meters::description{"meter-datacolor-spyder-x", "Datacolor SpyderX", "1.01",
                                              INSTRUMENT_DISPLAY | INSTRUMENT_DISPLAY_CALIBRATION};
const meters::DISPLAYFUNCTIONS meters::display_functions{
    .open = spyder_x::open,
    .checks_display_type = true,
    .without_handle = {.needs_calibration = 1, .calibrate = -1, .white_point = -1, .black_point = 0}};
