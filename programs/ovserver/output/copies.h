#pragma once
// How many copies of a job are still to do. Copies that stand on a sheet are the sheet's to print, and so are those of
// the sides of a document: a job's number of copies is without them. When the sheet is taken apart, they come back.

#include "kxlib/items/job.h"

#include <map>
#include <memory>
#include <set>
#include <vector>

bool hasEnded(const KXJOB& job);                  // copies of it may still stand on sheets
unsigned copiesToDo(const KXJOB& job);            // of a job that has ended none
void setCopiesToDo(KXJOB& job, unsigned copies);  // besides those that it has printed

// What a sheet lists of a page that stands there so many times.
RIPJOBPAGE pageOnSheet(const KXJOB& source, const RIPJOBPAGE& page, unsigned times);
unsigned timesOnSheet(const RIPJOBPAGE& entry);
// The jobs of its pages, with the copies of each that it still has to print. Other jobs have none.
std::map<unsigned, unsigned> copiesOnSheet(const KXJOB& sheet);

// Where copies of each of these jobs still come from: first the job itself, unless it has ended, then the sheets in the
// print queue on which it stands. Nowhere: all of it has ended.
using JOBPLACES = std::map<unsigned, std::vector<std::shared_ptr<const KXJOB>>>;
JOBPLACES placesOf(const std::set<unsigned>& jobs);
