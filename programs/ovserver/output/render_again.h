#pragma once
// Pages whose print data their printer can't use: its driver was changed, or the job goes to another printer. And
// sheets whose pages are to be printed otherwise than together.

#include "kxlib/items/job.h"

#include <map>
#include <memory>
#include <set>
#include <vector>

// The printer has got another driver since the job was rendered, and would misread its print data.
bool isForFormerDriver(const KXJOB& job);
bool refuseFormerDriver(const KXJOB& job);  // the same; logged with both names

// Renders what has been rendered once more: with another page set-up, or for the printer that the job's own has now.
// What isn't imaged yet just gets the page set-up. What was drawn in light is imaged anew for inks, and the other way
// round. The pages of sheets take their place in the queues, with the copies that the sheets still had to print. Jobs
// that share pages go all at once or stay. `pool` has chosen the page set-up; without it somebody has, and the jobs
// stay with that printer.
//
// Gives those that stay as they are, each with the reason for its user, such as "it is being worked on".
std::map<unsigned, const char*> renderAgain(const std::vector<unsigned>& job_ids, KXKEY_ELEMENT pagesetup = {},
                                            KXKEYTO<TYPE_PAGESETUPPOOL> pool = {});

// The sheets go, and their pages wait to be joined anew, but for those that are to be held. Gives those of the latter
// that stay: a sheet is being printed, or not all of its pages are there any more.
std::set<unsigned> takeSheetsApart(const std::vector<std::shared_ptr<const KXJOB>>& sheets,
                                   const std::set<unsigned>& to_hold);
// At a start: a power cut has taken files of pages whose jobs were stored. They are made again.
void makeLostPagesAgain();
