#pragma once
// What tells Barbieri's instruments apart. Lengths are millimetres.

#include "plugins/meters/common/charts.h"
#include "plugins/meters/common/settings.h"

namespace barbieri {

struct NETWORKGADGETS {
    unsigned connection, host, port;  // their ids
};

struct MODEL {
    meters::DESCRIPTION description;
    std::array<const char*, 2> model_words;  // which the library's model text has to hold
    const char* wrong_model;                 // the message when it doesn't
    int settings_version;
    meters::CONDITIONS conditions;
    std::optional<NETWORKGADGETS> network;
    bool hand_held = false;             // scans strips with a fixed aperture; the others have a table
    bool transmission_only_m0 = false;  // otherwise only M3 is impossible in transmission
    double longest_row;
    double shortest_side_mark = 0;  // a table finds the chart by marks along two sides
    int target_2612 = 0;            // a field of the library's target record
};
extern const MODEL& model;

inline constexpr unsigned aperture_id = 1;
// Hosts may ask for the chosen aperture too.
KX_PLUGIN double apertureSizeFromUSERGUI(const USERGUI* settings);

// The size of a chart, as it is printed and as the library is told.
struct TARGETSIZE {
    TARGETSIZE(std::size_t patches, unsigned wanted_per_row, double aperture);

    double pitch;
    meters::ROWS rows;
    unsigned target_rows;  // more than the rows of a chart that is too low to be found
    double width, height;
};

std::unique_ptr<KXPAINTER> paint(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                 unsigned wanted_per_row, bool one_plane);

}  // namespace barbieri
