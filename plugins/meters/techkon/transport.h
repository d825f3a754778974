#pragma once
// The two ways to a SpectroDens: the maker's library over USB, and the network.

#include "kxlib/plugins/instrument.h"

#include <array>
#include <functional>

namespace spectrodens {

enum : int { EVENT_ERROR = 1, EVENT_SPOT = 4, EVENT_STRIP = 5 };
// It is called on any thread, until the transport has been destroyed.
using EVENTHANDLER = std::function<void(int event)>;

// The numbers are the instrument's request codes.
enum class SETTING : std::uint16_t {
    MODE = 0x3000,
    WHITE_REFERENCE = 0x3002,
    DENSITY_FILTER = 0x3003,
    ILLUMINANT = 0x3006,
    OBSERVER = 0x3007,
    CONDITION = 0x300F
};

inline constexpr unsigned bands = 31;
inline constexpr double first_wavelength = 400;

class TechkonTransport {
public:
    virtual ~TechkonTransport() = default;
    virtual bool isConnected() = 0;
    // A cancel, which may be null, ends the wait for the instrument's answer as a failure.
    virtual bool set(SETTING setting, int code, const ABORTFLAG* cancel) = 0;
    virtual std::string lastError() = 0;

    // These two describe the last spot.
    virtual SPECTROMEASUREMENT spot() = 0;
    virtual std::optional<std::array<double, 4>> densities() = 0;

    // This counts the samples of the last strip, which can then be fetched.
    virtual int scanSampleCount() = 0;
    virtual SPECTROMEASUREMENT scanSample(int index) = 0;
};

// Both answer null after logging why.
std::unique_ptr<TechkonTransport> densInit_framework(EVENTHANDLER handler);
std::unique_ptr<TechkonTransport> densInit_wifi(EVENTHANDLER handler, const std::string& address);

}  // namespace spectrodens
