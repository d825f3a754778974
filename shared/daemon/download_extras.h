#pragma once

struct MEDIASETUP;

// Tells the server manager which software the driver of a stored media set-up still lacks. True: something is missing.
// It loads the driver, so nobody calls it who must not wait for a plug-in.
bool reportMissingDownloadExtras(int media_id);
bool reportMissingDownloadExtras(const MEDIASETUP& media);
void reportAllMissingDownloadExtras();  // of every stored media set-up
