#pragma once

#include "kxlib/items/keys.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

void backupfs_setEnabled(bool on);                     // before KXInitDB; off: nothing goes into `versions`
void backupfs_setTrimEnabled(bool on);
void backupfs_trim();
void backupfs_fsck();                                  // integrity_check; rows that don't decode and lost profile files are logged and removed
std::vector<DBASEFILEINFO> backupfs_getDBItemVersions(KXKEY_ELEMENT key, unsigned storage_class);   // oldest first
int  backupfs_restoreDBItemAll(KXKEY_ELEMENT key, unsigned storage_class, std::uint64_t version = 0);   // 0 = the newest
void backupfs_backupICCProfiles();                     // every profile below lib/icc that has no current copy
void backupfs_saveICCProfile(const std::string& path, bool deleted);   // after storing; before deleting
int  backupfs_restoreICCProfile(const std::string& path);              // 0 restored

int  createSnapshotBackup(std::span<const std::string> items);         // paths below the installation; missing ones count as missing
int  restoreSnapshotBackup(std::span<const std::string> items);
int  removeSnapshotBackup(std::span<const std::string> items);
