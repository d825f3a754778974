#pragma once
// A page whose colours blend as on a screen is drawn in light and then converted into inks. There, black ink alone and
// the full black of a grey have this colour, which tells them from the black of RGB. On its way to black hardly any
// gradient meets it.

constexpr unsigned MARKED_BLACK[3] = {0, 2, 1};  // of 255
