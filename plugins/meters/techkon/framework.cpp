// The instrument on USB, through the maker's library.

#include "kits/techkon/techkon.h"
#include "plugins/meters/common/instrument.h"
#include "plugins/meters/techkon/transport.h"

namespace spectrodens {
namespace {

// The library may still report while it closes, so the handler lives longer than any transport.
struct LISTENER {
    std::mutex mutex;
    EVENTHANDLER handler;

    void set(EVENTHANDLER next)
    {
        const std::lock_guard lock(mutex);
        handler = std::move(next);
    }
} listener;

void densEventHandler(int event, void*)
{
    const std::lock_guard lock(listener.mutex);
    if (listener.handler) listener.handler(event);
}

// An array of the library is valid only until its next call.
std::vector<double> copied(const double* values, unsigned count)
{
    return values ? std::vector<double>(values, values + count) : std::vector<double>();
}

SPECTROMEASUREMENT measurementOf(const std::vector<double>& lab, const double* remission)
{
    return meters::makeMeasurement<double>(lab.empty() ? nullptr : lab.data(), copied(remission, bands),
                                           first_wavelength);
}

class FRAMEWORK final : public TechkonTransport {
public:
    FRAMEWORK(const TechkonKit& kit, EVENTHANDLER handler) : kit_(kit)
    {
        listener.set(std::move(handler));
        kit_.Init(densEventHandler, nullptr);
    }

    ~FRAMEWORK() override
    {
        listener.set(nullptr);
        kit_.Close();
    }

    bool isConnected() override { return kit_.IsConnected(); }

    bool set(SETTING setting, int code, const ABORTFLAG*) override
    {
        switch (setting) {
        case SETTING::MODE: return kit_.SetMeasurementMode(code);
        case SETTING::WHITE_REFERENCE: return kit_.SetWhiteReference(code);
        case SETTING::DENSITY_FILTER: return kit_.SetDensityFilter(code);
        case SETTING::ILLUMINANT: return kit_.SetIlluminant(code);
        case SETTING::OBSERVER: return kit_.SetObserver(code);
        // An old instrument has only one condition, and refuses to take another. A fault is an event.
        case SETTING::CONDITION: kit_.SetMeasurementCondition(code); return true;
        }
        return false;
    }

    std::string lastError() override
    {
        const char* const text = kit_.LastError();
        return text ? text : "";
    }

    SPECTROMEASUREMENT spot() override
    {
        const std::vector<double> lab = copied(kit_.SampleLab(), 3);
        return measurementOf(lab, kit_.SampleRemission());
    }

    std::optional<std::array<double, 4>> densities() override
    {
        const double* const cmyk = kit_.SampleCMYK();
        if (!cmyk) return std::nullopt;
        return std::array{cmyk[0], cmyk[1], cmyk[2], cmyk[3]};
    }

    int scanSampleCount() override { return kit_.ScanSampleCount(); }

    SPECTROMEASUREMENT scanSample(int index) override
    {
        const std::vector<double> lab = copied(kit_.ScanSampleLab(index), 3);
        return measurementOf(lab, kit_.ScanSampleRemission(index));
    }

private:
    const TechkonKit& kit_;
};

}  // namespace

std::unique_ptr<TechkonTransport> densInit_framework(EVENTHANDLER handler)
{
    const TechkonKit* const kit = techkon();
    return kit ? std::make_unique<FRAMEWORK>(*kit, std::move(handler)) : nullptr;
}

}  // namespace spectrodens
