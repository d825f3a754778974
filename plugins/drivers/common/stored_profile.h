#pragma once
// A paper profile that a page set-up names was made for one driver, one resolution and one ink set.

#include "kxlib/items/setup.h"

#include <functional>
#include <optional>
#include <span>

struct STOREDPROFILECHECK {
    const char* driver_file_name = "";
    std::span<const SERVER_COLOURSPACE> colourspaces = {};         // of page set-ups that may name a profile
    const char* advice = "Please change it in the media editor";
    bool same_colourspace = true;
    bool complete_dots = false;                                    // its first band has a dot value for each level
    // What speaks against the options that the profile was made with; null: nothing.
    std::function<const char*(const USERGUI* made_with)> objection = {};
};

enum class STOREDPROFILE { NONE, FITS, REFUSED };                  // NONE: none is named, or it is gone; take the built-in one
STOREDPROFILE findStoredProfile(const PAGESETUP& pagesetup, const STOREDPROFILECHECK& check, std::optional<PAPERPROFILE>& profile);
