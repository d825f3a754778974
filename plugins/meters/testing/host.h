#pragma once
// The program that loads a plug-in, as the tests play it.

#include "kxapp/registry.h"
#include "kxlib/plugins/display_measurement.h"
#include "kxlib/threads/device_time.h"
#include "tests/support/standins.h"

#include <algorithm>
#include <gtest/gtest.h>

using TEXTS = std::vector<std::string>;
using NUMBERS = std::vector<double>;

// While it exists, a second of the plug-ins' pauses and time limits lasts so many milliseconds.
struct SHORTSECONDS {
    explicit SHORTSECONDS(int second) { setDeviceSecond(std::chrono::milliseconds(second)); }
    ~SHORTSECONDS() { setDeviceSecond(std::chrono::seconds(1)); }
};

#define ENTRY(host, name) (host).entry<decltype(name)>(#name)

// It loads a copy of the module, so it begins like a host that has just been started.
class HOST {
public:
    // The stand-in of the module's kit gets these keys of a JSON object, and short times unless they say otherwise.
    explicit HOST(const std::string& module, const std::string& keys = {});
    ~HOST();

    template <class FUNCTION> FUNCTION* entry(const char* name) const { return KXDllSymbol<FUNCTION>(module_, name); }
    static int onMessage(void* host, SPECTRO_MESSAGE_TYPE type, const char* source, const char* function,
                         const char* format, ...);

    USERGUI& settings();  // as the plug-in gave them at the first call
    USERGUIGADGET& gadget(const std::string& label);
    bool open();
    bool openDisplay(int kind = 0);
    void close();
    void abort() { ENTRY(*this, SpectrophotometerAbort)(handle, &cancel); }

    int readChart(unsigned patches, unsigned per_row, unsigned skip = 0);
    // These two cancel after so many readings.
    int readSpots(unsigned count);
    int readDensities(int standard, const std::vector<unsigned>& channels);
    NUMBERS readXYZ();  // empty after a failure

    // The values of one field in the recorded calls of that name.
    NUMBERS recorded(const std::string& call, const char* field) const;
    bool heard(const std::string& text) const { return std::ranges::count(messages, text); }
    // This expects the stand-in's patches from `first` to just before `end`.
    void expectPatches(unsigned first, unsigned end, unsigned bands, double first_wavelength) const;

    KITDATA data;
    const std::string name, kit;
    KXRegistry store;
    void* handle = nullptr;
    ABORTFLAG cancel = 0;
    std::function<void(const std::string&)> on_message;
    bool cancels_at_error = false;

    TEXTS messages, errors;  // errors are among the messages too
    std::vector<SPECTROMEASUREMENT> measurements;
    std::vector<SPECTRO_DENSITY> densities;

private:
    static void onMeasurement(void* host, const SPECTROMEASUREMENT& measurement);

    void* module_;
    bool display_ = false;
    std::optional<USERGUI> settings_;
    std::size_t wanted_ = 0;
};

// A row of a stand-in's "play", as the keys of its data.
std::string played(const std::string& call, int result, int nth = 1);
