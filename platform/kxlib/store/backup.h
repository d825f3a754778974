#pragma once
// The rolling backup: what stored items and ICC profiles hold, and held before they changed or went; and the snapshot
// of a restore. Paths count from the installation directory.

#include "kxlib/items/keys.h"
#include "kxlib/items/packet.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

void backupfs_setEnabled(bool on);      // off at first: then no old contents are kept
void backupfs_setTrimEnabled(bool on);  // trim once a day

// Keeps the ten newest versions of an item and all that were in force in the last 7 days; of what was deleted the last
// one for 90 days.
void backupfs_trim();
void backupfs_fsck();  // versions that don't read and profiles without their copy are logged and removed

// earlier ones, oldest first
std::vector<DBASEFILEINFO> backupfs_getDBItemVersions(KXKEY_ELEMENT key, unsigned storage_class);
std::optional<PACKETITEM> backupfs_getDBItem(KXKEY_ELEMENT key, unsigned storage_class, std::uint64_t version);
std::vector<DBASEFILEINFO> backupfs_getLostDBItems();  // those that the store lacks though nobody deleted them
// An item that is there keeps its name. A removed one gets its old one back, or another if that was given away since.
std::string backupfs_nameOnReturn(const DBASEFILEINFO& version);
// With its old id, key, owner and J4 mark. -1: there is no such version. Version 0 is the one before the present;
// for an item that is missing or damaged, the last that can be read here or in the daily copy. A damaged one gets only
// its content back.
int backupfs_restoreDBItemAll(KXKEY_ELEMENT key, unsigned storage_class, std::uint64_t version = 0);

// Only whole profiles are backed up. Their copies are files of their own, so they outlast a profile that is written in
// place.
bool isWholeICCProfile(const std::string& path);  // it has a profile's header and is as long as that says
void backupfs_backupICCProfiles();                // every profile below lib/icc that has no current copy
// "lib/icc/..."; after storing, and before deleting
void backupfs_saveICCProfile(const std::string& path, bool deleted);
int backupfs_restoreICCProfile(const std::string& path);  // a file that is in its way is kept among the copies

// Moves the items aside, so that a restore extracts into a clean place and the way back is a rename; what is missing
// now is missing again afterwards. It closes the store. A start that finds the directory "snapshot" restores it: that
// restore broke off.
int createSnapshotBackup(std::span<const std::string> items);
int restoreSnapshotBackup(std::span<const std::string> items);
int removeSnapshotBackup(std::span<const std::string> items);
