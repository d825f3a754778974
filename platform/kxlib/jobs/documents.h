#pragma once
// The pages of a document are jobs of their own. Those that are printed on both sides of their sheets meet again in the
// duplex queue.

#include "kxlib/items/job.h"

#include <map>
#include <memory>
#include <set>
#include <string>

std::string nameOfPage(const std::string& document, unsigned page);
KXJOB jobOfNextPage(const KXJOB& page, unsigned id);  // active; for a document that is being imaged

// The page in front on the sheet that this page is printed on, counted like KXJOB::document_page.
unsigned firstPageOfSheet(const KXJOB& page);

// Documents of which pages can't be joined yet.
struct MISSINGPAGES {                                         // by KXJOB::document
    std::map<unsigned, std::shared_ptr<const KXJOB>> coming;  // the first that is held, or still imaged or rendered
    std::set<unsigned> stopped;                               // some have failed, and may be released
};
MISSINGPAGES missingPages();
