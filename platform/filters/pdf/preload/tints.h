#pragma once
// What tints of black ink look like. On a page that is drawn in light, greys and tints of black ink get the colour that
// they have on the other pages of the document, where both are black ink alone. The filter and the library that it
// loads into Ghostscript work out the same.

#include <array>
#include <cstdint>
#include <string>

using LIGHT = std::array<std::uint8_t, 3>;  // red, green, blue

// Except in pictures, full black ink gets this mark in place of its own colour. It is nearly the black of RGB, as which
// it is to blend, and hardly any gradient meets it on its way to black. It has a part of each primary, so that
// something of it is left below a highlighter of any colour.
inline constexpr LIGHT MARKED_BLACK = {1, 3, 1};

using TINTS = std::array<LIGHT, 256>;  // from full black ink to paper, as greys are counted

// With the intent (of ICC) and black point compensation with which the page is converted into inks afterwards. All zero
// when a profile can't be read.
[[gnu::visibility("hidden")]] TINTS lightOfTints(const std::string& press_profile, const std::string& rgb_profile,
                                                 unsigned intent, bool black_point);
