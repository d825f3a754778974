#pragma once
// The names by which people know what a job was printed with.

#include "kxlib/items/job.h"

// empty: there is none
struct JOBNAMES {
    std::string pagesetup, media, output;
};
JOBNAMES namesForJob(const KXJOB& job);

KXKEYTO<TYPE_MEDIASETUP> mediaKeyOfJob(const KXJOB& job);  // its own, else its page set-up's
