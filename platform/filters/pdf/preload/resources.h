#pragma once
// What a document may take of the machine. The server names the limits in the environment, 0 for none: KX_MEMORY_LIMIT
// in megabytes, KX_TIME_LIMIT in seconds of processor time without output, after which SIGPROF ends the process, and
// KX_DISK_RESERVE in megabytes that stay free on the disk of KX_SCRATCH. The process also ends with the server.

constexpr int EXIT_DISK_IS_FULL = 75;

[[gnu::visibility("hidden")]] void restartTimeLimit();  // there has been output
