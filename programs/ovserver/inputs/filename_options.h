#pragma once

struct KXJOB;

// Reads the options that a dropped file's name carries after "#" signs, as in "Poster#copies=3#pages=2-5", into the
// job, whose name holds them. With at least one known option the name becomes what stands before the first "#". A
// warning tells of what looks like an option and isn't understood. -1: an option can't be fulfilled, logged.
int parseFilenameMetadata(KXJOB& job);
