#pragma once
// Options as tables. A single check box has its caption as the only choice and no label.

#include "kxlib/usergui/papers.h"

#include <span>
#include <string>
#include <vector>

struct OPTIONROW {  // constexpr, one a gadget
    USERGUIKIND kind = UG_CHOICE;
    unsigned id = 0;
    const char* label = "";
    std::span<const char* const> choices = {};
    int value = 0;
    USERGUIDISPLAY display = UGD_NONE;
    int minimum = 0, maximum = 0, step = 0;
    double float_value = 0, float_minimum = 0, float_maximum = 0, float_step = 0;
    const char* unit = "";
    int position = -1;  // -1: its place in the list; a given one is kept even when it repeats
};
USERGUI buildOptions(const std::string& display_name, int version, std::span<const OPTIONROW>);  // title "%s options"
void appendOption(USERGUI&, const OPTIONROW&);

// What is stored, by gadget id. `missing` is the answer without such a gadget, also for a null record.
int optionValue(const USERGUI*, unsigned id, int missing);
// within 0 to count - 1, else `outside`
int optionChoice(const USERGUI*, unsigned id, int count, int missing, int outside);
double optionFloat(const USERGUI*, unsigned id, double missing);
std::string optionText(const USERGUI*, unsigned id);  // the chosen choice, or the text value; "" when none

// Refreshes the gadgets that depend on others, whenever options are read, stored or edited.
class OPTIONEDITOR {
public:
    OPTIONEDITOR(USERGUI&, int& position);  // the place in the list where the next gadget goes

    // The next place is that behind a gadget. False, and unchanged, when that is missing.
    bool after(unsigned anchor);

    // Makes a missing gadget from the row, or moves the one with its id, to the next place, and goes on behind it. The
    // gadget is GADGET_MAINTAINED. References hold until the next call.
    USERGUIGADGET& place(const OPTIONROW&);

    // The option for the papers that a printer lists. It isn't there while none is listed and none was chosen.
    void placePapers(const OPTIONROW&, const std::vector<LISTEDPAPER>&);

    // One that is there stays where it is; a missing one goes to the end of the list.
    USERGUIGADGET& keep(const OPTIONROW&);

    void remove(unsigned id);  // absent is no error

private:
    USERGUI& options_;
    int& position_;
};

// New choices, with the text of the old selection selected: of several equal ones the last, or the first. When no new
// choice has that text, the number stays if there is such a choice, else it is `fallback`; or it is `fallback` at once.
enum class LOST { KEEP_INDEX, USE_FALLBACK };
void refillChoices(USERGUIGADGET&, std::vector<std::string> choices, int fallback, LOST = LOST::KEEP_INDEX,
                   bool first_match = false);
