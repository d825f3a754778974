#pragma once
// The settings of any plug-in, as clients show and edit them.

#include "kxlib/items/fields.h"

#include <string>
#include <vector>

enum USERGUIKIND : unsigned {
    UG_CHOICE = 0,
    UG_FLOAT = 1,
    UG_INTEGER = 2,
    UG_MULTINONEX = 5,  // check boxes
    UG_SEPARATOR = 6,
    UG_TEXT = 7,
    UG_FILE = 8,
    UG_DATA = 16  // hidden driver data
};
enum USERGUIDISPLAY : unsigned {  // where a client shows the gadget; any number is kept
    UGD_NONE = 0,
    UGD_PAPER_SOURCE = 1,
    UGD_PRINT_MODE = 2,
    UGD_CUTTER = 3,
    UGD_DIRECTION = 4,
    UGD_DRYING_TIME = 5,
    UGD_PASS_DRYING_TIME = 6,
    UGD_BORDERLESS = 7,
    UGD_MORE = 8,
    UGD_SHEET_SIZE = 9,
    UGD_UNITS = 10,
    UGD_SHEET_WIDTH = 11,
    UGD_SHEET_HEIGHT = 12
};
enum : unsigned { GADGET_MAINTAINED = 0x80000000 };  // made and refilled by the plug-in's update step

struct USERGUIGADGET {  // type 25
    USERGUIKIND kind = UG_CHOICE;
    unsigned id = 0;                   // the key by which a plug-in finds it
    unsigned flags = 0;                // GADGET_
    unsigned position = 0;             // may differ from its place in the list
    std::string label, unit;           // unit for example "mm"
    std::vector<std::string> choices;  // a single check box has its caption here and no label
    int value = 0;  // chosen index (check it against choices); bit mask of check boxes; integer value
    double float_value = 0;
    std::string text_value;                  // UG_TEXT, UG_FILE (the file's content), UG_DATA
    int minimum = 0, maximum = 0, step = 0;  // minimum = maximum = 0: no limits, below too
    double float_minimum = 0, float_maximum = 0, float_step = 0;
    USERGUIDISPLAY display = UGD_NONE;
    std::string choice_id;  // of the chosen row, where rows come and go; text_value has its name then
    KX_FIELDS(USERGUIGADGET, kind, id, flags, position, label, unit, choices, value, float_value, text_value, minimum,
              maximum, step, float_minimum, float_maximum, float_step, display, choice_id)
};
struct USERGUI {        // type 26, stored: the settings of any plug-in
    std::string title;  // "%s options"
    int version = 0;    // layout; raised when the set of gadgets changes
    std::vector<USERGUIGADGET> gadgets;
    KX_FIELDS(USERGUI, title, version, gadgets)
};
