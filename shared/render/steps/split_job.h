#pragma once
// Screen printing renders some jobs as several: each plate becomes a waiting job of the render queue.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/threads/abort.h"

#include <optional>
#include <vector>

// The jobs of its parts, with their files. None: it stays whole. Empty optional: failed or aborted, and nothing is
// left.
std::optional<std::vector<KXJOB>> splitJob(KXJOB& job, const PAGESETUP& pagesetup, const ABORTFLAG& abort);

unsigned originOfParts(const KXJOB& job);  // the job of their page, also where that lies on a template's sheet

// The job is done and its parts wait, in one step. -1: they and their files are gone again.
int replaceByParts(const KXJOB& job, std::vector<KXJOB> parts);
