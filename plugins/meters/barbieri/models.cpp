// This file is built once for each module; BARBIERI_MODEL names its instrument.

#include "plugins/meters/barbieri/model.h"

namespace barbieri {

constexpr SPECTRO_ILLUMINATION_CONDITION all_but_m1[] = {SPECTRO_M0, SPECTRO_M2, SPECTRO_M3};

// The gadget ids start at 2 because aperture_id, which is 1, belongs to the aperture's own gadget.
// A row of 255 holds 42, 25 or 21 patches for apertures of 2, 6 and 8 mm.
[[maybe_unused]] constexpr MODEL qb{.description = {"meter-barbieri-qb", "Barbieri Spectro LFP qb", "1.02",
                                                    INSTRUMENT_CHARTS | INSTRUMENT_READ_MODE | INSTRUMENT_SPOT_LAB},
                                    .model_words = {"LFP", "qb"},
                                    .wrong_model = "No Barbieri Spectro LFP connected qb",
                                    .settings_version = 3,
                                    .conditions = meters::m0_to_m3,
                                    .network = NETWORKGADGETS{.connection = 2, .host = 3, .port = 4},
                                    .longest_row = 255,
                                    .shortest_side_mark = 30,
                                    .target_2612 = 9999};

// With a shortest_side_mark of 70, a chart 50 high gets an outer side piece of 30, from 53 to 83.
[[maybe_unused]] constexpr MODEL spectro{
    .description = {"meter-barbieri-spectro", "Barbieri Spectro LFP", "3.09", INSTRUMENT_CHARTS | INSTRUMENT_READ_MODE},
    .model_words = {"LFP", ""},
    .wrong_model = "No Barbieri Spectro LFP connected",
    .settings_version = 1,
    .conditions = all_but_m1,
    .transmission_only_m0 = true,
    .longest_row = 225,
    .shortest_side_mark = 70};

// Id 1 is free for the connection here, since a hand-held instrument's aperture is never looked up
// in the settings. The fixed pitch of 12 allows 22 patches in a row of 270.
[[maybe_unused]] constexpr MODEL pad{
    .description = {"meter-barbieri-pad", "Barbieri Spectropad", "1.01", INSTRUMENT_CHARTS | INSTRUMENT_SPOT_LAB},
    .model_words = {"pad", ""},
    .wrong_model = "No Barbieri Spectropad connected",
    .settings_version = 2,
    .conditions = meters::m0_to_m2,
    .network = NETWORKGADGETS{.connection = 1, .host = 2, .port = 3},
    .hand_held = true,
    .longest_row = 270};

// Only the chosen constant is used in a build, hence maybe_unused on all three. Other files reach
// it through this reference.
const MODEL& model = BARBIERI_MODEL;

}  // namespace barbieri

const meters::DESCRIPTION meters::description = barbieri::BARBIERI_MODEL.description;
