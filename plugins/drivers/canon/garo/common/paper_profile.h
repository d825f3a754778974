#pragma once

#include "plugins/drivers/canon/garo/common/model.h"
#include "plugins/drivers/common/paper_profile.h"

namespace garo {

// These are the colour spaces that the driver offers.
std::span<const SERVER_COLOURSPACE> colourspaces();

// The stored profile that the page set-up names, else the built-in one. The result is empty after logging.
std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup);

}  // namespace garo
