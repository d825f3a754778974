#pragma once
// Calibration checks: the chart, and what was measured on it.

#include "kxlib/colour/colours.h"
#include "kxlib/plugins/plugin_info.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum CALCHECKFLAGS : unsigned {  // what the patches are; none of the four: L*a*b*
    CALCHECK_CMYK = 0x4,
    CALCHECK_NCOLOUR = 0x8,
    CALCHECK_RGB = 0x10,
    CALCHECK_BLACK = 0x20,
    CALCHECK_DEVICE_COLOURS = 0x3c  // mask: a device-colour chart, printed as an item of the page
};
enum DELTAETYPE : unsigned { DELTAE_1976 = 0, DELTAE_1994 = 1, DELTAE_CMC = 2, DELTAE_2000 = 3 };

struct CALCHECKCHART {  // type 75, stored
    std::string name;
    DELTAETYPE deltae_type = DELTAE_1976;
    unsigned flags = 0;                  // CALCHECKFLAGS
    unsigned patches_per_row = 0;        // 0 becomes 16 before printing; malformed when measured
    unsigned job_id = 0;                 // the job it is printed with
    std::vector<KXCOMBOCOLOUR> patches;  // in reading order
    KX_FIELDS(CALCHECKCHART, name, deltae_type, flags, patches_per_row, job_id, patches)
};
struct CALCHECKDELTAS {  // part of the results
    double paper = 0, cyan = 0, magenta = 0, yellow = 0, black = 0, average = 0, maximum = 0, standard_deviation = 0;
    // 0: not judged; the third for all single patches
    double paper_tolerance = 0, average_tolerance = 0, maximum_tolerance = 0;
    double gray = 0;
    KX_FIELDS(CALCHECKDELTAS, paper, cyan, magenta, yellow, black, average, maximum, standard_deviation,
              paper_tolerance, average_tolerance, maximum_tolerance, gray)
};
struct CALCHECKRESULTS {  // type 88
    std::int64_t date = 0;
    double score = 0;
    std::optional<CALCHECKDELTAS> delta_e, delta_h, delta_ch;
    std::vector<KXCOMBOCOLOUR> measured;
    std::string instrument;
    SPECTRO_ILLUMINATION_CONDITION condition = SPECTRO_NONE;
    KX_FIELDS(CALCHECKRESULTS, date, score, delta_e, delta_h, delta_ch, measured, instrument, condition)
};
