#pragma once
// What the user of a hand-held instrument measures: strips or spots, one after the other. These keys of the data count:
//   "event_ms": 350         the time from one measurement to the next
//   "strips": [10, 10, 5]   the patches of each strip; after the last comes the first again
//   "first_patch": 0        the patch with which the first strip, or the first spot, begins
//   "unplug_after": 3       the instrument is lost in place of the measurement after so many strips or spots were read

#include "kits/common/measurements.h"

#include <array>
#include <atomic>
#include <climits>

namespace standin {

// Any thread may call it.
class HANDHELD {
public:
    explicit HANDHELD(const KIT& kit) : kit_(kit) {}

    std::chrono::milliseconds period() const { return std::chrono::milliseconds(number(kit_["event_ms"], 350)); }
    bool unplugged() const { return read_ >= number(kit_["unplug_after"], INT_MAX); }

    void begin() { read_ = patches_ = 0; }
    unsigned firstPatch() const { return unsigned(number(kit_["first_patch"]) + patches_); }

    int stripLength() const
    {
        const QJsonArray strips = listOr(kit_["strips"], {10, 10, 5});
        return strips.isEmpty() ? 0 : strips[read_ % strips.size()].toInt();
    }

    // A measurement stays until this says that it has been read.
    void next(int patches)
    {
        patches_ += patches;
        ++read_;
    }

    // Cyan, magenta, yellow and black rise by a tenth from spot to spot.
    std::array<double, 4> densities() const
    {
        const double rise = firstPatch() % 10 / 10.0;
        return {0.1234 + rise, 0.2346 + rise, 0.3456 + rise, 0.4567 + rise};
    }

private:
    const KIT& kit_;
    std::atomic<int> read_ = 0, patches_ = 0;
};

}  // namespace standin
