#pragma once

struct KXJOB;

// Reads the options that a dropped file's name carries after "#" signs, as in "Poster#copies=3#pages=2-5", into the
// job, whose name holds them. With at least one known option the name becomes what stands before the first "#". -1: an
// option names an item that isn't stored, logged.
int parseFilenameMetadata(KXJOB& job);
