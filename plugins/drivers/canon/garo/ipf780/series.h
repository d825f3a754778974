#pragma once

#include "plugins/drivers/canon/garo/common/driver.h"

namespace garo {

inline constexpr PRINTERMODEL printers[] = {
    {.name = "iPF680"},
    {.name = "iPF681"},
    {.name = "iPF685", .stores_jobs = true},
    {.name = "iPF780"},
    {.name = "iPF781"},
    {.name = "iPF785", .stores_jobs = true},
    {.name = "iPF786", .stores_jobs = true},
    {.name = "iPF670"},
    {.name = "iPF671"},
    {.name = "iPF770"},
    {.name = "iPF771"},
};

// The iPF686 prints like the iPF685, with which it shares its width and its disk.
inline constexpr PRINTERNAME further_names[] = {{"iPF686", 2}};

inline constexpr SERIES series{
    .name = "Canon iPF670 iPF671 iPF680 iPF681 iPF685 iPF686 iPF770 iPF771 iPF780 iPF781 iPF785 iPF786",
    .printers = printers,
    .further_names = further_names,
    .data_directory = "lib/canon/iPF780",
};

}  // namespace garo
