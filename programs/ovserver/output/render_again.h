#pragma once
// Pages whose print data their printer can't use: its driver was changed, or the job goes to another printer. And
// sheets whose pages are to be printed otherwise than together.

#include "kxlib/items/job.h"

#include <memory>
#include <vector>

// The printer has got another driver since the job was rendered, and would misread its print data.
bool isForFormerDriver(const KXJOB& job);
bool refuseFormerDriver(const KXJOB& job);  // the same; logged with both names

// Renders what has been rendered once more: with another page set-up, or for the printer that the job's own has now.
// What isn't imaged yet just gets the page set-up. The pages of a sheet take its place in the queues. False, and
// nothing has changed: somebody works on the job, it has ended, or not all of its pages are there any more.
bool renderAgain(unsigned job_id, KXKEY_ELEMENT pagesetup = {});

// The jobs whose pages are printed together as this one; null for those that are gone. Of other jobs there are none.
std::vector<std::shared_ptr<const KXJOB>> jobsOnSheet(const KXJOB& sheet);
// The sheet goes, and its pages wait to be joined anew, but for those that are to be held. False, and nothing has
// changed: the sheet is being printed, or not all of its pages are there any more.
bool takeSheetApart(const std::shared_ptr<const KXJOB>& sheet, const std::vector<unsigned>& held);
// At a start: a power cut has taken files of pages whose jobs were stored. They are made again.
void makeLostPagesAgain();
