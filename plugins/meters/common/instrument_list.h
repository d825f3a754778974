#pragma once
// The instruments that a maker's library finds, of which the user chooses one.

#include "kxlib/threads/guarded.h"
#include "kxlib/usergui/usergui.h"
#include "plugins/meters/common/waits.h"

#include <cstring>
#include <string>
#include <vector>

namespace meters {

inline constexpr unsigned instrument_gadget_id = 1;
inline constexpr char any_instrument[] = "Auto";
inline constexpr int most_instruments = 8;

// A text field of a library's record, which needn't be terminated.
template <std::size_t Size> std::string fieldText(const char (&field)[Size]) { return {field, ::strnlen(field, Size)}; }

inline std::string instrumentName(int connection, const std::string& serial, const std::string& port)
{
    return std::string(connection == 0 ? "Ethernet" : "USB") + ": serial " + serial + ", " + port;
}

// A search takes time, so what it found counts for two minutes.
template <class DEVICE> class INSTRUMENTLIST {
public:
    INSTRUMENTLIST(std::vector<DEVICE> (*search)(), std::string (*name)(const DEVICE&)) : search_(search), name_(name)
    {
        devices_.reserve(most_instruments);
    }

    // This lends a host the list, which stays at its address. It answers 0, or -1 for a null argument.
    int lend(const DEVICE** devices, int* count)
    {
        if (count) *count = 0;
        if (!count || !devices) return -1;
        return guarded(-1, [&] {
            refresh();
            *devices = devices_.data();
            *count = int(devices_.size());
            return 0;
        });
    }

    USERGUIGADGET gadget()
    {
        refresh();
        USERGUIGADGET gadget{.kind = UG_CHOICE, .id = instrument_gadget_id, .label = "Instrument"};
        gadget.choices.push_back(any_instrument);
        for (const DEVICE& device : devices_) gadget.choices.push_back(name_(device));
        return gadget;
    }

    // This answers the instrument of that name, or else the first.
    std::optional<DEVICE> choose(const std::string& name)
    {
        refresh();
        for (const DEVICE& device : devices_)
            if (name_(device) == name) return device;
        if (devices_.empty()) return std::nullopt;
        return devices_.front();
    }

    void forget() { devices_.clear(); }  // the next call searches anew

private:
    void refresh()
    {
        if (!devices_.empty() && Clock::now() - searched_ <= deviceTime(120s)) return;
        searched_ = Clock::now();
        const std::vector<DEVICE> found = search_();
        devices_.assign(found.begin(), found.end());
    }

    std::vector<DEVICE> (*const search_)();
    std::string (*const name_)(const DEVICE&);
    std::vector<DEVICE> devices_;
    Clock::time_point searched_;
};

}  // namespace meters
