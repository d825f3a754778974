#pragma once

#include "kxlib/net/rpc.h"

// Serves the start-job call: takes a slot for the job and works on it in this thread, with what it fetches from the
// caller. 0: refused, or ended in order. -1: the connection is to be closed.
int processStartJob(KXRPC& connection);
void KXInitialiseJobReports();  // before the first job
