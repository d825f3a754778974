#pragma once
// The inks of a page: its paper profile, and the separation of its colours into them.

#include "plugins/drivers/canon/ivec/common/model.h"
#include "plugins/drivers/common/separations.h"

namespace ivec {

// These are the colour spaces of the page set-ups that a driver accepts.
std::span<const SERVER_COLOURSPACE> colourspaces();

// The result is empty after logging.
std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup);

// This is for models with inks.
std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile);

}  // namespace ivec
