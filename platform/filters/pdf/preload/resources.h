#pragma once
// What a document may take of the machine. The server names the limits in the environment, 0 for none: KX_MEMORY_LIMIT
// in megabytes, and KX_TIME_LIMIT in seconds of processor time without output, after which SIGPROF ends the process.

[[gnu::visibility("hidden")]] void restartTimeLimit();  // there has been output
