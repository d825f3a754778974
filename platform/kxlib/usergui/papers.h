#pragma once
// The paper among the options of a driver whose printer lists its papers. The option remembers the id and the name of
// the paper that was chosen, so that another one never takes its place because the printer's list has changed.

#include "kxlib/usergui/usergui.h"

#include <optional>
#include <string>
#include <vector>

struct LISTEDPAPER {
    std::string id, name;
};
enum : unsigned {                      // beside GADGET_MAINTAINED
    GADGET_PRESET = 0x40000000,        // nobody has chosen or stored the value yet
    GADGET_OTHERS_PAPERS = 0x20000000  // the printer hasn't listed its papers yet; others of its model have these
};

// The chosen paper in the printer's present list: the one with its id, else the one with its name, as a paper that was
// made again has another id. Null: it is gone.
const LISTEDPAPER* findListed(const LISTEDPAPER& paper, const std::vector<LISTEDPAPER>& listed);

// The option gets the printer's present list, which is empty while nothing is known of it. If the chosen paper is gone,
// nothing is chosen. A new option begins with the first paper, which counts as chosen once it has been stored.
void refillPapers(USERGUIGADGET& option, const std::vector<LISTEDPAPER>& listed);

// Notes whether these are only the papers of other printers (GADGET_OTHERS_PAPERS). The option may be missing.
void noteWhosePapers(USERGUIGADGET* option, bool of_others);

// Also a paper that is gone; both texts are empty where none was ever chosen. Options of earlier versions have no ids.
LISTEDPAPER chosenPaper(const USERGUIGADGET* option);

// A paper was chosen, but the last list lacked it or was empty.
bool isPaperGone(const USERGUIGADGET* option);

// The present name of the chosen paper, or nothing, after logging, if the list lacks it. It is empty if none was ever
// chosen.
std::optional<std::string> findPaper(const USERGUIGADGET* option, const std::vector<LISTEDPAPER>& listed);

// Logs that jobs and options need another paper.
void refuseGonePaper(const std::string& name);
