#pragma once
// What people are told of a job: the names of what it is printed with, and why it waits or has failed.

#include "kxlib/items/job.h"

std::string nameOfItem(int id);  // as for a printer; empty: there is none

// empty: there is none
struct JOBNAMES {
    std::string pagesetup, media, output;
};
JOBNAMES namesForJob(const KXJOB& job);

KXKEYTO<TYPE_MEDIASETUP> mediaKeyOfJob(const KXJOB& job);  // its own, else its page set-up's

// Its printer is gone, off or silent, or has an error, such as no paper, even if it has begun with the job; or what its
// last step found missing; the first error of one that has failed; the sheets that are still to be printed with a page.
// Empty: it is in work, has ended, or waits for its turn.
std::string whyJobStands(const KXJOB& job);
