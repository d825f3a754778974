#pragma once
// What stays in memory for the next page. A program that has run for a while gives it back now and then; work that is
// under way goes on undisturbed. Any thread may call.

void KXReleaseIdleScratch();  // working memory of threads that use none now
void KXReleaseIdleTables();   // large colour tables that nobody has used since the call before
