#pragma once
// What a module is told about a job and its page.

#include "plugins/drivers/epson_modules/emodule/common/modules.h"
#include "plugins/drivers/epson_modules/emodule/common/page.h"

#include "kits/epson-emodule/epson_emodule.h"

namespace emodule {

// The bits that say which fields of the media adjustments count.
enum : std::uint32_t {
    ADJUST_INK_DUTY = 0x1,
    ADJUST_FEED = 0x2,
    ADJUST_PASS_DRYING_TIME = 0x4,
    ADJUST_THICKNESS = 0x8,
    ADJUST_SUCTION = 0x10,
    ADJUST_DRYING_TIME = 0x40,
    ADJUST_PLATEN_GAP = 0x80,
    ADJUST_ROLL_TENSION = 0x400,
    ADJUST_CHANNEL_DUTY = 0x100000
};

// The records point to each other and to the texts here, so they stay where they are until the module's job has ended.
struct RECORDS {
    RECORDS(const MODEL& model, const PAGE& layout, MODULEPATHS files, const KXJOB& printed);
    RECORDS(const RECORDS&) = delete;
    RECORDS& operator=(const RECORDS&) = delete;

    _tagPRTSTRUCT3 job{};
    tagOPTION option{};
    tagHTSTRUCT3 page{};
    tagMEDIAADJUST adjust{};
    tagBORDERLESS borderless{.code = 0x20001};
    tagJOBINFO info{};
    tagPATHINFO path_info{};
    tagABWPINFO abwp{};

    const MODULEPATHS paths;
    std::string document, paper, system;
    std::array<std::uint8_t, 4> output_method{};
};

// An amendment that several printers make.
void printBlackAndWhiteWithoutEscP3(const PAGE& page, RECORDS& records);

}  // namespace emodule
