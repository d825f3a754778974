#pragma once
// What the steps of a job have in common. `job` is always the working copy of the step's thread, which has taken the
// job with KXJobTake.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/log/step.h"
#include "kxlib/threads/abort.h"

#include <cstdint>
#include <string>

// The page set-up and the media set-up travel inside the job, so that every later step works from the same copies.
// Without a media set-up the job gets the page set-up alone.
void attachPagesetupAndMediaToKXJOB(KXJOB& job, const PAGESETUP& pagesetup);

// Rendering begins: the job gets its printer and the driver that makes its print data, whatever becomes of the page
// set-up from here on. Without its printer it has neither.
void choosePrinter(KXJOB& job, KXKEYTO<TYPE_PRINTER> printer);
// Imaging has attached the media set-up of its page set-up. After choosePrinter it goes, if it is that of a printer
// that the page set-up no longer has, or was deleted since: the page is rendered for the one that has taken its place.
// Else it is renewed.
void dropFormerMedia(KXJOB& job);

// Progress in percent; from 200 on that of a job's second phase. 1000 more: written at once, with the whole record.
// Small steps are left out, so it may be called often.
int KXUpdateJobProgress(KXJOB& job, double value);

// The pages are about to be made: the job carries its set-ups, and its errors and time are those of this run.
// On a render slave its time began when the master handed it over.
void beginJobStep(KXJOB& job, const PAGESETUP& pagesetup);
// Puts the working copy in the job's place. That is for steps which make most of a record, and for them alone: others
// leave a job alone while it is active. -1: the job is gone.
int writeJobBack(const KXJOB& job);
void replaceJob(KXJOB& queued, const KXJOB& job);  // the same, within a larger change
// The same, also for the master of a render slave: the job as it is, or as one that waits again after a stop.
void updateJobStep(KXJOB& job, unsigned percent);
void stopJobStep(KXJOB& job);

// Warnings stay with a job through all its steps; errors go when it is tried again, and what rendering and printing had
// to say when the job is rendered anew. None of these writes it back.
void addMessages(KXJOB& job, const std::vector<LOGMESSAGE>& messages);  // those whose text it doesn't have yet
void forgetErrors(KXJOB& job);
void forgetRenderingMessages(KXJOB& job);
void keepWarnings(KXJOB& job, const KXSTEPLOG& log);  // of a step that has just succeeded
void takeErrors(KXJOB& job, const KXSTEPLOG& log);    // and warnings, in place of earlier errors

// The step ends and its job has failed: it keeps its place and its files, and whoever sees it failed also sees why.
// Nothing else of `job` is written.
void AddErrorMessagesToKXJOBAndUpdate(KXJOB& job, const KXSTEPLOG& log);

// Drop what an earlier run of the step left: pages with their files and the preview. They don't write the job back.
void cleanupImageJobPages(KXJOB& job);
void cleanupRenderJobPages(KXJOB& job);
const RIPJOBPAGE* imagedPageOf(const KXJOB& job);  // with its file; or null
unsigned newJobId();                               // for a further job that the step makes
void recountJobSize(KXJOB& job);                   // from the files of its output pages

// Enters the profile that the document carries into the page, when it fits the colour space. -1: it can't be read.
int updateEmbeddedICCInfoForPage(RIPJOBPAGE& page, SERVER_COLOURSPACE colourspace);
