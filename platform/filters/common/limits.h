#pragma once
// Keeps a program that reads a document to what a document may take of the machine. The server names the limits in the
// environment, 0 for none: KX_MEMORY_LIMIT in megabytes, KX_TIME_LIMIT in seconds of processor time without output,
// after which SIGPROF ends the process, and KX_DISK_RESERVE in megabytes that stay free on the disk of KX_SCRATCH. The
// process also ends when nobody reads its standard output any more.

[[gnu::visibility("hidden")]] void keepToLimits();
[[gnu::visibility("hidden")]] void restartTimeLimit();  // there has been output, or a part is done
