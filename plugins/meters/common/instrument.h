#pragma once
// What stands behind the entry points. A plug-in derives its instrument from these classes, defines the functions and
// tables that are declared with them, and links the groups of entry points that it offers.

#include "plugins/meters/common/messages.h"

#include <array>
#include <atomic>

namespace meters {

// A handle points to one of these. Destroying it closes the instrument.
class INSTRUMENT {
public:
    INSTRUMENT() = default;
    INSTRUMENT(const INSTRUMENT&) = delete;
    virtual ~INSTRUMENT() = default;
};

// This answers null for a null handle.
template <class KIND> KIND* behindHandle(void* handle) { return dynamic_cast<KIND*>(static_cast<INSTRUMENT*>(handle)); }

// An instrument that can be open only once holds one of these. It is false while another exists in the plug-in.
class SOLEUSE {
public:
    SOLEUSE();
    SOLEUSE(const SOLEUSE&) = delete;
    ~SOLEUSE();
    explicit operator bool() const { return sole_; }

private:
    const bool sole_;
};

// One read of a chart, of spots or of densities.
struct READ {
    const ABORTFLAG& cancel;
    MESSAGES messages;
    SPECTRO_MEASUREMENT_CALLBACK measured = nullptr;
    void* user = nullptr;

    void report(const SPECTROMEASUREMENT& measurement) const;
};

struct DENSITYREAD {
    READ read;
    int standard;  // 0 to 4 are known
    const std::atomic<unsigned>& channel;
    SPECTRO_DENSITY_CALLBACK measured;

    void report(const std::array<double, 4>& cmyk) const;
};

// The chart that is read. The first `skip` patches keep their places, but aren't reported.
struct CHARTREQUEST {
    unsigned patches;
    unsigned wanted_per_row;
    unsigned skip;
};

// The spectrum is in steps of 10 nm.
template <class VALUE>
SPECTROMEASUREMENT makeMeasurement(const VALUE* lab, std::span<const VALUE> spectrum, double first_wavelength)
{
    SPECTROMEASUREMENT result{.first_wavelength = first_wavelength, .wavelength_step = 10};
    if (lab) {
        result.flags |= SPECTRO_HAS_LAB;
        result.L = lab[0];
        result.a = lab[1];
        result.b = lab[2];
    }
    if (!spectrum.empty()) result.flags |= SPECTRO_HAS_SPECTRUM;
    result.values.assign(spectrum.begin(), spectrum.end());
    return result;
}

// The functions answer as their entry points do. Those that a plug-in doesn't export needn't be overridden.
class CHARTREADER : public virtual INSTRUMENT {
public:
    virtual int apply(const USERGUI* settings) = 0;
    SPECTRO_ILLUMINATION_CONDITION condition() const { return condition_; }
    virtual int readChart(const READ& read, const CHARTREQUEST& chart) = 0;
    virtual int readSpots(const READ&) { return -1; }
    virtual int readDensities(const DENSITYREAD&) { return -1; }
    virtual int setReadMode(SPECTROREADMODE, const MESSAGES&) { return -1; }

protected:
    SPECTRO_ILLUMINATION_CONDITION condition_ = SPECTRO_M0;  // apply() takes it from the settings
};

// This makes an instrument and calls its `bool open(settings, messages)`.
template <class READER> std::unique_ptr<CHARTREADER> openReader(const USERGUI* settings, const MESSAGES& messages)
{
    auto reader = std::make_unique<READER>();
    if (!reader->open(settings, messages)) return nullptr;
    return reader;
}

struct CHARTFUNCTIONS {
    SPECTRO_ILLUMINATION_CONDITION standard_condition;
    USERGUI (*settings)();                                                                    // with their defaults
    std::unique_ptr<CHARTREADER> (*open)(const USERGUI* settings, const MESSAGES& messages);  // null after a message
    // There is at least one colour.
    std::unique_ptr<KXPAINTER> (*paint)(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                        unsigned wanted_per_row, bool one_plane);
    void (*interrupt)() = nullptr;      // ends a call of the maker's library from another thread
    bool refuses_linearisation = true;  // otherwise it is passed over in silence
};
extern const CHARTFUNCTIONS chart_functions;

struct XYZ {
    double X, Y, Z;
};

class DISPLAYMETER : public virtual INSTRUMENT {
public:
    virtual bool needsCalibration(std::string& /* prompt */) { return false; }
    virtual int calibrate(const ABORTFLAG&, const MESSAGES&) { return 0; }
    virtual int useDisplayType(const MESSAGES&) { return 0; }
    virtual std::optional<XYZ> readXYZ(const MESSAGES& messages) = 0;
};

struct DISPLAYFUNCTIONS {
    std::unique_ptr<DISPLAYMETER> (*open)(const USERGUI* settings, int display_kind, const MESSAGES& messages);
    bool checks_display_type;
    // These are the results of the entry points for a null handle.
    struct {
        int needs_calibration, calibrate, white_point, black_point;
    } without_handle;
};
extern const DISPLAYFUNCTIONS display_functions;

}  // namespace meters
