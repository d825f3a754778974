#pragma once
// Whose a folder is. A hot folder takes all files in it and below. So it can't overlap with another one, nor with the
// folder of a destination, whose print files would be printed again. Of two items the older one keeps its place.

#include "programs/ovserver/inputs/inputs.h"

std::string dropFolderPath(const KXINPUT& input);

void findFolderOwners(const std::vector<std::shared_ptr<KXINPUT>>& inputs);  // sets KXINPUT::folder_owner

bool overlaps(const KXINPUT& hot_folder, const std::string& folder);  // unless that is a place for everybody's folders

// Where a destination with these options may put print files.
std::vector<std::string> foldersIn(const USERGUI& destination_options);

bool takesFilesOf(const KXINPUT& hot_folder, const DESTINATION& destination);
