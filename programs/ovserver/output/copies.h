#pragma once
// How many copies of a job are still to do. Copies that stand on a sheet are the sheet's to print, and so are those of
// the sides of a document: a job's number of copies is without them. When the sheet is taken apart, they come back.

#include "kxlib/items/job.h"

#include <map>

unsigned copiesToDo(const KXJOB& job);            // of a finished job none
void setCopiesToDo(KXJOB& job, unsigned copies);  // besides those that it has printed

// What a sheet lists of a page that stands there so many times.
RIPJOBPAGE pageOnSheet(const KXJOB& source, const RIPJOBPAGE& page, unsigned times);
// The jobs of its pages, with the copies of each that it still has to print. Other jobs have none.
std::map<unsigned, unsigned> copiesOnSheet(const KXJOB& sheet);
