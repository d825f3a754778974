#pragma once
// Options as tables. A single check box has its caption as the only choice and no label.

#include "kxlib/usergui/usergui.h"

#include <span>
#include <string>
#include <vector>

struct OPTIONROW {                       // constexpr, one a gadget
    USERGUIKIND kind = UG_CHOICE; unsigned id = 0; const char* label = ""; std::span<const char* const> choices = {}; int value = 0; USERGUIDISPLAY display = UGD_NONE;
    int minimum = 0, maximum = 0, step = 0; double float_value = 0, float_minimum = 0, float_maximum = 0, float_step = 0;
    const char* unit = ""; int position = -1;              // -1: its place in the list
};
USERGUI buildOptions(const std::string& display_name, int version, std::span<const OPTIONROW>);  // title "%s options"
void appendOption(USERGUI&, const OPTIONROW&);  // a given position is kept even when it repeats
int optionValue(const USERGUI*, unsigned id, int missing);
int optionChoice(const USERGUI*, unsigned id, int count, int missing, int outside);  // within 0 to count - 1, else `outside`
double optionFloat(const USERGUI*, unsigned id, double missing);
std::string optionText(const USERGUI*, unsigned id);  // the chosen choice, or the text value; "" when none

class OPTIONEDITOR {
public:
    OPTIONEDITOR(USERGUI&, int& position);  // where the next gadget goes
    bool after(unsigned anchor);  // counter:= behind that gadget; false, and unchanged, when it is missing
    // By id. A missing gadget is made from the row at the counter, one that stands elsewhere is moved there; sets its position and
    // GADGET_MAINTAINED; counter + 1. The reference holds until the next call.
    USERGUIGADGET& place(const OPTIONROW&);
    USERGUIGADGET& keep(const OPTIONROW&);  // found: stays, not counted; missing: at the end, with the counter's position
    void remove(unsigned id);  // the counter stays; absent is no error

private:
    USERGUI& options_;
    int& position_;
};
enum class LOST { KEEP_INDEX, USE_FALLBACK };  // when no new choice has the old text
void refillChoices(USERGUIGADGET&, std::vector<std::string> choices, int fallback, LOST = LOST::KEEP_INDEX, bool first_match = false);
