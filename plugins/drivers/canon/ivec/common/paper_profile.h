#pragma once
// The inks of a page: its paper profile, and the separation of its colours into them.

#include "plugins/drivers/canon/ivec/common/model.h"
#include "plugins/drivers/common/separations.h"

namespace ivec {

// These are the colour spaces of the page set-ups that a driver accepts.
std::span<const SERVER_COLOURSPACE> colourspacesOf(const MODEL& model);

// The result is empty after logging.
std::optional<PAPERPROFILE> paperProfileOf(const MODEL& model, const PAGESETUP& pagesetup);

// This is for models with inks. The request needs only the source, page set-up, bits and spots; see makeSeparation.
std::unique_ptr<ColourSepsInfo> separationOf(const MODEL& model, SEPARATIONREQUEST request,
                                             std::optional<PAPERPROFILE>& profile);

}  // namespace ivec
