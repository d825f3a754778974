#pragma once
// A restore moves the server's data into the snapshot directory until the backup's data are complete. The working
// directory is the installation.

#include <string>
#include <vector>

inline constexpr const char* snapshot_directory = "snapshot";

// What a backup holds and a restore replaces.
inline const std::vector<std::string> backup_items{
    "lib/icc",   "lib/defaultkx.dbd", "lib/defaultkx.dbh", "lib/databases", "lib/postinstall",
    "lib/media", "etc/serverid",      "etc/jobid.seq",     "etc/mktmp.seq", "lib/logos"};

// True while a restore is under way, and after one that broke off. The data are incomplete then, and nobody may use
// them.
bool isRestoreUnfinished();

// Puts back what a restore had moved aside when it broke off. The caller holds the installation's lock and has not
// opened the item store yet. 0, also when there is nothing to do, or -1 after logging the reason.
int undoUnfinishedRestore();
