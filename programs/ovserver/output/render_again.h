#pragma once
// Pages whose print data their printer can't use: its driver was changed, or the job goes to another printer. And
// sheets whose pages are to be printed otherwise than together.

#include "programs/ovserver/output/copies.h"

// The printer has got another driver since the job was rendered, and would misread its print data.
bool isForFormerDriver(const KXJOB& job);
bool refuseFormerDriver(const KXJOB& job);  // the same; logged with both names

// A page whose set-ups have changed since it was drawn is drawn anew if it needs that. If its document is gone, the job
// says what is lost.
void drawAnew(const KXJOB& page, const KXJOB& changed);

// Renders what has been rendered once more: with another page set-up, or for the printer that the job's own has now.
// What isn't imaged yet just gets the page set-up. What that draws otherwise is imaged anew, if its document is still
// there. A page that comes to a template begins once more. A ready print file goes as it is to a printer with the same
// driver, and to no other. The pages of sheets take their place in the queues, with the copies that the sheets still
// had to print. Jobs that share pages go all at once or stay. If a pool has chosen the page set-up, or it prints on
// both sides, that holds for all of them. Without a pool somebody has chosen it, and the jobs stay with that printer.
// Jobs that are being worked on stay, unless it is their worker who calls.
//
// Gives those that stay as they are, each with the reason for its user, such as "it is being worked on".
std::map<unsigned, const char*> renderAgain(const std::vector<unsigned>& job_ids, KXKEY_ELEMENT pagesetup = {},
                                            KXKEYTO<TYPE_PAGESETUPPOOL> pool = {}, bool by_worker = false);

// The same for those of the jobs whose paper has changed since they were rendered. Gives those that don't stay; `busy`
// gets those that stay only while somebody works on their pages.
std::set<unsigned> renderForNewPaper(const std::vector<std::shared_ptr<const KXJOB>>& jobs,
                                     std::set<unsigned>* busy = nullptr);

// The pages come off the sheets among these places and are held, with all copies that the sheets still had to print.
// The other pages wait to be joined anew. A sheet stays when it or one of its pages is being worked on, or not all of
// them are there any more, and so do those that share pages with it.
void takeOffSheets(const JOBPLACES& pages);

// At a start: a power cut has taken files of pages whose jobs were stored. They are made again.
void makeLostPagesAgain();
