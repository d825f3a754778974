#pragma once
// A page whose colours blend as on a screen is drawn in light and then converted into inks. There, black ink alone and
// the full black of a grey have this colour, which tells them from the black of RGB. On its way to black hardly any
// gradient meets it. It has a part of each primary, so that something of it is left below a highlighter of any colour
// and where text is multiplied with what lies below it.

constexpr unsigned MARKED_BLACK[3] = {1, 3, 1};  // of 255
