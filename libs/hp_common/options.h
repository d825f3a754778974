#pragma once
// The options that follow from what a kit says of a printer.

#include "kxlib/usergui/options.h"

#include <functional>

namespace hp {

using CHOICES = std::vector<std::string>;

// What a refresh does with the choices of an option that is there already.
enum REFRESH {
    KEPT,
    REFILLED,  // the chosen text stays chosen
    COMPLETED  // a list of another length is replaced, and the chosen index stays
};

struct OPTION {
    unsigned id;
    const char* label;
    USERGUIDISPLAY display;
    bool offered;
    int preset;
    REFRESH refresh;
    CHOICES choices;
    int maximum = 0;  // above 0 for a number, which begins at 0
};

// Puts the option at the editor's next place. One that isn't offered, or has nothing to choose from, is removed.
void place(OPTIONEDITOR& editor, const OPTION& option);

// Places the option for the print modes of the chosen paper. If that is gone, its print mode stays as it was.
void placePrintModes(OPTIONEDITOR& editor, const USERGUI& options, unsigned paper_id, unsigned id,
                     const std::function<CHOICES(const std::string& paper)>& modes_of);

// For pages: the refreshed options may have another print mode than the stored ones.
void warnOfGonePrintmode(const USERGUI& stored, const USERGUI& present, unsigned paper_id, unsigned id);

}  // namespace hp
