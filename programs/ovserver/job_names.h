#pragma once
// The names by which people know what a job was printed with.

#include "kxlib/items/job.h"

struct JOBNAMES { std::string pagesetup, media, output; };     // empty: there is none
JOBNAMES namesForJob(const KXJOB& job);

KXKEYTO<TYPE_MEDIASETUP> mediaKeyOfJob(const KXJOB& job);      // its own, else its page set-up's
