#pragma once
// The paper profile of a page set-up: the stored one that it names, which was made for one driver, one resolution and
// one ink set; else the driver's built-in one.

#include "kxlib/items/setup.h"

#include <functional>
#include <optional>
#include <span>

// Pages that have an ink.
enum INKUSE : unsigned { EVERY_PAGE, COLOUR_PAGES, SIX_COLOUR_PAGES, NCOLOUR_PAGES };
bool isUsedOn(SERVER_COLOURSPACE page, INKUSE use);

// Whether a driver takes pages in that colour space; if not, that is logged. The second takes separated plates too.
bool takesColourspace(SERVER_COLOURSPACE page, std::span<const SERVER_COLOURSPACE> taken);
bool takesColoursOrPlates(SERVER_COLOURSPACE page, std::span<const SERVER_COLOURSPACE> taken);

// A band for each ink. White and clear ink are kept from the ink limiter.
PAPERPROFILE profileOfInks(std::span<const BANDTYPE> inks, unsigned bits);

struct PROFILESOURCE {
    const char* driver_file_name = "";
    std::span<const SERVER_COLOURSPACE> colourspaces = {};  // of page set-ups that may name a profile
    const char* advice = "Please change it in the media editor";
    const char* colourspace_advice = advice;  // null: a profile for another colour space will do
    bool complete_dots = false;               // its first band must have a dot value for each level
    // The message that speaks against the options that the profile was made with; null: nothing does.
    std::function<const char*(const USERGUI* made_with)> objection = {};
    // The bands and limits of the built-in profile; the rest is taken from the page set-up.
    std::function<std::optional<PAPERPROFILE>()> built_in = {};
};

// Empty after logging. A stored profile that is gone is no error: the built-in one takes its place.
std::optional<PAPERPROFILE> choosePaperProfile(const PAGESETUP& pagesetup, const PROFILESOURCE& source);
