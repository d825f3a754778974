#pragma once

#include "kxlib/items/job.h"

#include <functional>
#include <memory>

// As KXJobGetNextJob, but the first that `wanted` takes: one that nobody can take now doesn't hold up those behind it.
// `wanted` is asked without a lock of the queue, and of the first thousand jobs only.
std::shared_ptr<const KXJOB> KXJobGetNextWantedJob(KXQUEUE queue, const std::function<bool(const KXJOB& job)>& wanted);
