#pragma once
// On pages that are drawn in inks, a trace of cyan tells the black of grey pictures from that of text, which may have
// to be hidden. Areas and lines have none, since words are drawn as such, too. The filter takes it away again
// (black_on_black.h).

#include <cstdint>

inline constexpr std::uint16_t NO_TEXT = 385;  // of 65535; with 8 bits 1, however it is rounded
