#pragma once
// The remote sources of jobs and books that are visited at intervals.

#include "programs/ovserver/polling/poller.h"

#include <optional>
#include <string>

struct BOOKFILTER;

POLLER& inputPoller();  // input filters that are polled
POLLER& bookPoller();   // book filters

int KXStartPolling();  // 0, or -1

// A client's locks end with its connection. The restart of the inputs that the lock held back begins then.
void releasePollingLocks(int connection);

// Lets the book filter's plug-in try its source: what is wrong, or an empty text. No text: the plug-in has no such
// test.
std::optional<std::string> testBookfilter(const BOOKFILTER& filter);

// Forgets what the last polls of a book filter found and makes it due, or deletes its book list with it.
void BookfilterInvalidateJobQueueAndCache(int id, bool deleted);
