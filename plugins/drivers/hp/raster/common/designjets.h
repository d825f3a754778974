#pragma once
// The printers that have two drivers: one for which the server screens, and one that leaves it to the printer.

#include "plugins/drivers/hp/raster/common/model.h"

namespace hpraster {

constexpr PRINTERMODEL t2530_models[] = {{"HP Designjet T930"}, {"HP Designjet T1530"}, {"HP Designjet T2530"}};
constexpr PRINTERMODEL t2500_models[] = {{"HP Designjet T920"}, {"HP Designjet T1500"}, {"HP Designjet T2500"}};
constexpr PRINTERMODEL t790_models[] = {
    {"HP Designjet T790", "HP Designjet T790 24in"},
    {"HP Designjet T795"},
    {"HP Designjet T1300"},
    {"HP Designjet T1500"},
    {"HP Designjet T2300"},
    {"HP Designjet T2500"},
    {"HP Designjet T3500"},
    {"HP Designjet T7200"},
};
constexpr PRINTERMODEL z5600_models[] = {
    {"HP Designjet Z2600", "HP DesignJet Z2600 PostScript"},
    {"HP Designjet Z5600", "HP DesignJet Z5600 PostScript"},
};
constexpr PRINTERMODEL d5800_models[] = {{"HP Designjet D5800"}};

constexpr INK t_series_inks[] = {
    {'C', BAND_CYAN, COLOUR_PAGES}, {'M', BAND_MAGENTA, COLOUR_PAGES}, {'Y', BAND_YELLOW, COLOUR_PAGES},
    {'n', BAND_GREY, EVERY_PAGE},   {'k', BAND_BLACK, EVERY_PAGE},
};

}  // namespace hpraster
