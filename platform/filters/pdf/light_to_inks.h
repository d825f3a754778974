#pragma once
// Lines of a page that was drawn as on a screen, because its colours blend there, converted into the inks of a press.
// Black text becomes black ink alone, and so do lines and areas that have it in the document (preload/marked_black.h).

#include "preload/tints.h"

#include "kxlib/colour/transform.h"

#include <cstdint>

class LIGHTTOINKS {
public:
    // Null after logging. text_is_marked: all black text has the mark of black ink.
    static std::unique_ptr<LIGHTTOINKS> make(const std::string& rgb_profile, const std::string& press_profile,
                                             unsigned intent, bool black_point, unsigned bits, bool text_is_marked);

    // pixels: of four bytes, a sum of what has been drawn there (text 1, a picture 2, an area 4), red, green and blue.
    // planes: cyan, magenta, yellow and black, of 8 or 16 bits.
    void convert(const std::uint8_t* pixels, void* planes, unsigned width) const;

private:
    std::unique_ptr<KXCMS> colours_;
    unsigned bits_ = 8;
    LIGHT black_ink_{};
    bool blank_white_ = true, text_is_marked_ = false;
};
