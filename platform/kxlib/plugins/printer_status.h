#pragma once
// What a printer says of itself. Only a changed record is handed on.

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/fields.h"

#include <cstdint>
#include <string>
#include <vector>

enum PRINTERSTATE : unsigned {  // named where several drivers agree on a number; the words on screen are the clients'
    PRINTERSTATE_UNKNOWN = 0,
    PRINTERSTATE_READY = 1,
    PRINTERSTATE_ERROR = 2,
    PRINTERSTATE_PROCESSING = 3,
    PRINTERSTATE_WAITING = 4,
    PRINTERSTATE_STOPPED = 5,  // paused, maintenance
    PRINTERSTATE_DRYING = 6,
    PRINTERSTATE_CLEANING = 7,
    PRINTERSTATE_MEDIA_NEEDED = 8,
    PRINTERSTATE_LOADING = 9,
    PRINTERSTATE_ADJUSTING = 10,
    PRINTERSTATE_STARTING = 11,
    PRINTERSTATE_SLEEPING = 12,
    PRINTERSTATE_SCANNING = 13,
    PRINTERSTATE_PRINTING = 14,  // also whenever the printer names a job
    PRINTERSTATE_HEATING = 15
};
enum PRINTERINKSTATE : unsigned {
    INK_OK = 0,
    INK_LOW = 1,      // tank: almost full
    INK_EMPTY = 2,    // tank: full
    INK_UNKNOWN = 3,  // no valid level, missing, wrong
    INK_REPLACE = 4   // expired, foreign
};
enum PRINTERLINECATEGORY : unsigned { LINE_GENERAL = 1, LINE_INK = 3, LINE_MEDIA = 4 };  // ink covers print heads

struct PRINTERSTATUSLINE {
    unsigned code = 0;
    PRINTERLINECATEGORY category = LINE_GENERAL;
    std::string text;
    KX_FIELDS(PRINTERSTATUSLINE, code, category, text)
};
struct PRINTERINKINFO {  // type 95
    std::string name, short_name;
    BANDTYPE colour = BAND_UNKNOWN;  // tanks 0
    PRINTERINKSTATE state = INK_OK;
    double level = 0;     // percent
    double capacity = 0;  // millilitres; tanks 0
    KX_FIELDS(PRINTERINKINFO, name, short_name, colour, state, level, capacity)
};
struct PRINTERHEATERINFO {
    std::string name, short_name;
    unsigned state = 0;      // 0 off, 1 and 2 as the printer says
    double temperature = 0;  // fourth field, second byte of the triple
    double target = 0;       // fifth field, first byte; below 2 no temperature is set
    bool on = false;
    KX_FIELDS(PRINTERHEATERINFO, name, short_name, state, temperature, target, on)
};
struct PRINTERSTATUS {  // type 96
    int printer_id = 0;
    PRINTERSTATE state = PRINTERSTATE_UNKNOWN;
    std::vector<PRINTERSTATUSLINE> infos, warnings, errors;
    std::vector<PRINTERINKINFO> inks, tanks;
    std::vector<PRINTERHEATERINFO> heaters;
    std::string jobname;               // the job that the printer reports
    std::int64_t silent_since = 0;     // when it stopped answering, seconds since 1970; 0: it answers
    std::string model, serial_number;  // as the printer tells them, where it does
    KX_FIELDS(PRINTERSTATUS, printer_id, state, infos, warnings, errors, inks, tanks, heaters, jobname, silent_since,
              model, serial_number)
};
// row of a driver's constant table; value is read by nothing
struct STATUSCODEENTRY {
    unsigned code = 0, value = 0;
    const char* text = "";
};
