#pragma once
// The pages of a document are jobs of their own, which name the same received file. Those that are printed on both
// sides of their sheets meet again in the duplex queue.

#include "kxlib/items/job.h"

#include <map>
#include <memory>
#include <set>
#include <string>

std::string documentOf(const KXJOB& page);  // the received file's path, or a name for the job alone

// The page in front on the sheet that this page is printed on, counted like KXJOB::document_page.
unsigned firstPageOfSheet(const KXJOB& page);

// Documents of which pages haven't come to the duplex queue yet.
struct MISSINGPAGES {
    std::map<std::string, std::shared_ptr<const KXJOB>> coming;  // the first that is still to be imaged or rendered
    std::set<std::string> stopped;                               // some are held or have failed, and may be released
};
MISSINGPAGES missingPages();
