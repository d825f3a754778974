#pragma once

#include "kxlib/items/job.h"

// The job was rendered for a roll or kind of paper that its media set-up no longer has. What else has changed there
// doesn't count: it is for the next document. So is another sheet, which is chosen for each document, but not for a
// page that doesn't fit on its own or still waits for its other side. Nothing counts once the job's set-ups belong to
// another printer or are gone, nor for data that came ready.
bool isForFormerPaper(const KXJOB& job);
// Another kind of paper doesn't count: as much of the page fits on it.
bool isForFormerSize(const KXJOB& job);
