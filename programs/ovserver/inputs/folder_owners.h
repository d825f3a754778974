#pragma once
// Whose a folder is. A hot folder takes all files in it and below. So it can't overlap with another one, nor with the
// folder of a destination, whose print files would be printed again. Of two items the older one keeps its place.

#include "programs/ovserver/inputs/inputs.h"

std::string dropFolderPath(const KXINPUT& input);

void findFolderOwners(const std::vector<std::shared_ptr<KXINPUT>>& inputs);  // sets KXINPUT::folder_owner and place

bool overlaps(const KXINPUT& hot_folder, const std::string& folder);  // unless that is a place for everybody's folders

// Where a destination with these options may put print files.
std::vector<std::string> foldersIn(const USERGUI& destination_options);

// Asked before each delivery, so it leaves the hot folder's own disk alone: a network drive that hangs would stop all
// printers.
bool takesFilesOf(const KXINPUT& hot_folder, const DESTINATION& destination);

// The files in a default hot folder stay with its item, which a list on disk knows. These are called while no input
// serves a folder that changes hands.
// Without a list, as in an installation of an earlier version, each folder is that of the input which asks for it.
// With one, the empty folders in it that no input serves any more are closed, or removed with their items. The inputs
// must have their places.
void beginFolderList(const std::vector<std::shared_ptr<KXINPUT>>& inputs);
// The files follow a renamed item. What lay in its folder before is another's, and is put aside. False, after logging,
// if it can't be.
bool takeOverFolder(const KXINPUT& input);

// What a hot folder leaves alone: what is hidden, the mark of an office program that a document is open, and folders in
// which a network drive keeps deleted files, thumbnails or snapshots.
bool isPassedOver(const std::string& name, bool is_folder);
std::size_t countFilesIn(const std::string& hot_folder);  // those that it would print
