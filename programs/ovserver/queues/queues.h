#pragma once
// The threads that serve the queues of the job queue. Each is a task that waits for its queue to change and ends with a
// stop.

int KXStartQueueManagers();  // 0, or -1: no thread to be had
