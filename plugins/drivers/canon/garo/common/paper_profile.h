#pragma once

#include "plugins/drivers/canon/garo/common/model.h"
#include "plugins/drivers/common/paper_profile.h"

namespace garo {

// These are the colour spaces that the driver offers.
std::span<const SERVER_COLOURSPACE> colourspacesOf(const MODEL& model);

// The stored profile that the page set-up names, else the built-in one. The result is empty after logging.
std::optional<PAPERPROFILE> paperProfileOf(const MODEL& model, const PAGESETUP& pagesetup);

}  // namespace garo
