#pragma once
// The road of a page whose half transparent colours are those of a screen, to a printer with the inks of a press.
//
// The inspection finds such pages (inspection/groups.h). Ghostscript draws them in light, since that is how their
// colours blend, and says of each pixel whether text, a picture or an area lies there (command.cpp). Here they are
// converted into inks. On the other pages of a document, black text, greys and tints of black ink are black ink alone,
// and on these they look alike:
// - Greys and tints get the light that they leave on the press (preload/tints.h), so they are as pale as there. What
//   blends keeps the colours of a screen, or it would be paler than colours of the same look beside it. Ghostscript's
//   older reader tells what does (interpreter.cpp); with the newer one, all colours count as blending.
// - Full black ink and the full black of a grey are black ink again. In pictures the pixels are told by the light that
//   it leaves; so a QR code is sharp, and nothing shows in a photograph. Elsewhere it blends as the black of a screen
//   and has a mark (MARKED_BLACK), since an area of that black has all inks.
// - Black text is black ink. Ghostscript doesn't say whether text lies above or below what else a pixel has. So its
//   older reader marks black letters, too (interpreter.cpp): where no mark is left, something hides them.
// In the end, as on any page, text on a black area takes the area's inks (black_on_black.h).

#include "preload/tints.h"

#include "kxlib/colour/transform.h"

#include <cstdint>

class LIGHTTOINKS {
public:
    // Null after logging. text_is_marked: all black text has the mark of black ink. black_drawings: so the black of
    // drawings is black ink alone, too.
    static std::unique_ptr<LIGHTTOINKS> make(const std::string& rgb_profile, const std::string& press_profile,
                                             unsigned intent, bool black_point, unsigned bits, bool text_is_marked,
                                             bool black_drawings);

    // pixels: of four bytes, a sum of what has been drawn there (text 1, a picture 2, an area 4), red, green and blue.
    // planes: cyan, magenta, yellow and black, of 8 or 16 bits.
    void convert(const std::uint8_t* pixels, void* planes, unsigned width) const;

private:
    std::unique_ptr<KXCMS> colours_;
    unsigned bits_ = 8;
    LIGHT black_ink_{};
    bool blank_white_ = true, text_is_marked_ = false, black_drawings_ = false;
};
