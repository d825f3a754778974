#pragma once
// On a full disk pages that were imaged give way to one that finds no room beside them. Their files go, and they are
// imaged again when it has left.

#include "kxlib/items/job.h"

#include <memory>
#include <vector>

// A page that gave way is imaged alone, since the others of its document are jobs of their own. So is that of a
// template.
inline bool isForOnePage(const KXJOB& job)
{
    return job.draxel_frame || (job.document_page > 0 && job.document_name.empty());
}

// Pages of older documents come first, and those of one document in their order.
std::vector<unsigned> KXOldestPagesFirst(const std::vector<unsigned>& ids);

// The pages that can give way to this one, in the order in which they do: first those that are held or have failed,
// then those behind it, the last one first.
std::vector<std::shared_ptr<const KXJOB>> KXPagesThatGiveWay(const KXJOB& to);

int KXJobGiveWay(unsigned id);  // -1: somebody works on the page by now
