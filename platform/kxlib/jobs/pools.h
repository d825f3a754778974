#pragma once
// What the printers of a pool have to do, for whoever shares it out.

#include "kxlib/items/job.h"

#include <map>
#include <set>
#include <vector>

// Nothing that is drawn waits for the printer or is rendered for it; it may print. Pages that wait for others to fill a
// sheet don't count.
bool KXPrinterHasNothingToPrint(int printer_id);

// It was taken out of the pool, which has others. It begins none of the pool's documents then, even if these are busy.
bool KXHasLeftPool(int printer_id, KXKEY_ELEMENT pool);

std::set<int> KXPrintersWithJobs();  // also deleted ones

// What a delivery shows, which for many printers is all that there is to know.
void KXNotePrinterInReach(int printer_id, bool in_reach);
bool KXPrinterIsInReach(int printer_id);  // or nobody has tried
void KXNoteDataTaken(int printer_id);     // when sending begins, and as it goes on
void KXNoteSendingEnds(int printer_id);
// When it last took data, if it is being sent some and has taken none for a minute; else 0.
std::int64_t KXPrinterStandsSince(int printer_id);

struct KXDOCUMENTJOBS {
    std::vector<unsigned> ids;     // that are active or waiting
    bool waits_for_sheet = false;  // with all that is left of it
    bool is_held_in_part = false;  // somebody holds others of its pages, or these wait for their media
};
std::map<unsigned, KXDOCUMENTJOBS> KXJobsOfPrinter(int printer_id);  // by document, the oldest first
