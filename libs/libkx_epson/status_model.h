#pragma once
// How a printer model's status replies are read: which records count, and what their codes mean.

#include "kxlib/plugins/printer_status.h"

#include <array>
#include <cstdint>
#include <span>

namespace epson {

// Every model reads state, error, warnings, tanks, cartridges and job name. These are the further records, and the
// forms that they come in.
enum RECORDS : unsigned {
    CLEANING_TIME = 1 << 0,
    SERIAL_NUMBER = 1 << 1,
    NEW_SERIAL_NUMBER = 1 << 2,  // the same under another record type
    PAPER_LEFT = 1 << 3,
    PAPER_LEFT_PADDED = 1 << 4,  // 16 bits in a record of five bytes or more
    PAPER_LEFT_32_BITS = 1 << 5,
    BLACK_INK_IN_USE = 1 << 6,
    MEDIA_WIDTH = 1 << 7,
    MEDIA_LOADED = 1 << 8,  // the driver names the media
    PLAIN_PAPER_LOADED = 1 << 9,
    THREE_HEATERS = 1 << 10,
    ONE_HEATER = 1 << 11,
    MEDIA_INFO = 1 << 12,
    MEDIA_INFO_WIDTH_ONLY = 1 << 13,
    MARGINS = 1 << 14,
};

enum class TANK { NONE, FIRST, FIRST_OF_TWO, SECOND, SECOND_OF_THREE, LAST };

struct WARNING {  // the first row that fits counts
    unsigned code = 0;
    const char* text = "";
    BANDTYPE ink = BAND_UNKNOWN;  // which is low
    const char* ink_name = "";    // tells inks of one colour apart
    TANK tank = TANK::NONE;       // which is almost full
    bool only_with_ink = false;   // the row fits only a printer that holds that ink
};

struct WARNINGSOFMODEL {  // one driver serves several printers, whose codes differ
    const char* model_text = "";
    std::span<const WARNING> warnings = {};
};

struct CARTRIDGENAME {
    std::uint8_t code = 0;
    const char* name = "";
};

struct CARTRIDGECOLOUR {
    std::uint8_t code = 0;
    BANDTYPE colour = BAND_UNKNOWN;
};

using TANKNAMES = std::array<const char*, 3>;  // a name for each byte of a tank record

struct EQUIPMENT {
    std::uint8_t bit = 0;
    const char* text = "";
};

struct STATUSMODEL {
    unsigned records = 0;                       // RECORDS
    std::span<const std::uint8_t> states = {};  // PRINTERSTATE by the printer's code
    std::span<const STATUSCODEENTRY> errors = {};
    std::span<const WARNING> warnings = {};
    std::span<const WARNINGSOFMODEL> warnings_by_model = {};  // the first whose text the model's holds replaces them
    std::span<const CARTRIDGENAME> cartridge_names = {};
    std::span<const CARTRIDGECOLOUR> cartridge_colours = {};
    double capacity = 0;                    // millilitres
    double bulk_capacity = 0;               // of the models with "0L" in their name, if there are any
    unsigned cartridge_bytes = 4;           // the fourth is the size in percent of the capacity
    std::span<const TANKNAMES> tanks = {};  // a row for each length of the record that is taken
    std::span<const EQUIPMENT> equipment = {};
    bool tells_model = true;  // the status begins with model and firmware
};

}  // namespace epson
