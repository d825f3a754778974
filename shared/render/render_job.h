#pragma once
// The step of the render queue: an imaged page becomes print data, or a page for nesting or duplexing.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/threads/abort.h"

#include <cstdint>
#include <optional>

// `job` is the caller's working copy of an active job. With a page set-up the job is rendered by that one, not by the stored one.
// 0: rendered, split into other jobs, cancelled or stopped; the job stands in its next queue. The caller then wakes nesting or duplexing
// when that is one of theirs. -1: failed and marked so; the caller attaches the messages and reports it.
int RenderJob(KXJOB& job, ABORTFLAG& abort, std::optional<PAGESETUP> pagesetup = {});

// The page set-up and the media set-up travel inside the job, so that every later step works from the same copies.
// Without a media set-up the job gets the page set-up alone.
void attachPagesetupAndMediaToKXJOB(KXJOB& job, const PAGESETUP& pagesetup);

// Progress in percent; from 200 on that of a job's second phase. 1000 more: written at once, with the whole record.
// Small steps are left out, so it may be called on every line.
int KXUpdateJobProgress(KXJOB& job, double value);

// Drop what an earlier run of the step left: pages with their files and the preview. They don't write the job back.
void cleanupImageJobPages(KXJOB& job);
void cleanupRenderJobPages(KXJOB& job);

// Ends a step as failed: status, process time and percent, written back.
void failJobStep(KXJOB& job);
// Puts the errors and warnings that the job's steps have logged since `start` into the job and writes it back.
void AddErrorMessagesToKXJOBAndUpdate(KXJOB& job, std::int64_t start);

// Enters the profile that the document carries into the page, when it fits the colour space. -1: it can't be read.
int updateEmbeddedICCInfoForPage(RIPJOBPAGE& page, SERVER_COLOURSPACE colourspace);
