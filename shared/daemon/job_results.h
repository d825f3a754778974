#pragma once
// What a job brings back from a render node: all that its step has made or changed, as if it had run on the server.

#include "kxlib/items/job.h"

KXJOB resultsOf(const KXJOB& made);  // which the node sends; all other fields are as in a new record
// The server enters them into the job as it stands there, which may have changed since the node got it. `pagesetup` is
// the one that the node was given; nesting and duplexing go on with what the step has worked with.
void enterResults(const KXJOB& results, KXJOB& job, PAGESETUP& pagesetup);
