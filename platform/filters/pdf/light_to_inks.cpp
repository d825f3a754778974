#include "light_to_inks.h"

#include "kxlib/colour/icc.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"

namespace {

constexpr unsigned TEXT = 1, PICTURE = 2;  // what Ghostscript says of a pixel

// Where a pixel is black ink or paper, whatever the profiles' rounding says of it.
struct PLAINPIXELS {
    const std::uint8_t *marks, *red, *green, *blue;
    bool blank_white, text_is_marked, black_drawings;
    LIGHT black_ink;

    template <class Sample> void correct(Sample* __restrict inks, unsigned width) const
    {
        constexpr Sample full = Sample(~Sample{});
        for (unsigned x = 0; x < width; ++x) {
            const bool is_text = marks[x] & TEXT, is_picture = marks[x] & PICTURE;
            const bool is_marked =
                (red[x] == MARKED_BLACK[0]) & (green[x] == MARKED_BLACK[1]) & (blue[x] == MARKED_BLACK[2]);
            // Where a highlighter lies over it, less is left of the mark.
            const bool is_black =
                (red[x] <= MARKED_BLACK[0]) & (green[x] <= MARKED_BLACK[1]) & (blue[x] <= MARKED_BLACK[2]);
            // Where there is more than text, something may hide it. Then nothing is left of the mark, which is no grey.
            const bool is_grey = (red[x] == green[x]) & (green[x] == blue[x]);
            const bool is_seen = !text_is_marked | (marks[x] == TEXT) | !is_grey;
            const bool is_black_ink = (red[x] == black_ink[0]) & (green[x] == black_ink[1]) & (blue[x] == black_ink[2]);
            // In a photograph, a colour like the mark would become a light spot.
            const bool is_drawing = black_drawings & ((red[x] | green[x] | blue[x]) == 0);
            const bool black = is_drawing | (is_text ? is_black & is_seen : (is_marked & !is_picture) | is_black_ink);
            const bool white = ((red[x] & green[x] & blue[x]) == 255) & (blank_white | !marks[x]);
            const Sample colours = black | white ? Sample{} : full, black_ink = black ? full : Sample{};
            inks[x] &= colours;
            inks[width + x] &= colours;
            inks[2 * width + x] &= colours;
            inks[3 * width + x] = Sample((inks[3 * width + x] & colours) | black_ink);
        }
    }
};

}  // namespace

std::unique_ptr<LIGHTTOINKS> LIGHTTOINKS::make(const std::string& rgb_profile, const std::string& press_profile,
                                               unsigned intent, bool black_point, unsigned bits, bool text_is_marked,
                                               bool black_drawings)
{
    auto made = std::make_unique<LIGHTTOINKS>();
    made->text_is_marked_ = text_is_marked;
    made->black_drawings_ = black_drawings;
    made->bits_ = bits;
    made->black_ink_ = lightOfTints(press_profile, rgb_profile, intent, black_point)[0];
    constexpr unsigned absolute = 3;  // gives paper a colour, but not where nothing is drawn
    made->blank_white_ = intent != absolute;
    made->colours_ = KXCMSInit({.source = ICC_RGB,
                                .destination = ICC_CMYK,
                                .source_profile = rgb_profile,
                                .destination_profile = press_profile,
                                .intent = intent,
                                .bits = bits,
                                .black_point = black_point});
    return made->colours_ ? std::move(made) : nullptr;
}

void LIGHTTOINKS::convert(const std::uint8_t* pixels, void* planes, unsigned width) const
{
    SCRATCH scratch;
    std::uint8_t* const light = scratch.bytes(std::size_t{width} * 4);
    KX_pixelToInterleavedLine(pixels, light, width, 1, 4, 8);
    const PLAINPIXELS plain{light,        light + width,   light + 2 * width, light + 3 * width,
                            blank_white_, text_is_marked_, black_drawings_,   black_ink_};
    if (bits_ == 8) {
        KXCMSConvert(*colours_, plain.red, planes, width);
        plain.correct(static_cast<std::uint8_t*>(planes), width);
        return;
    }
    SCRATCH more;
    auto* const wide = reinterpret_cast<std::uint16_t*>(more.bytes(std::size_t{width} * 3 * 2));
    for (std::size_t i = 0; i < std::size_t{width} * 3; ++i) wide[i] = std::uint16_t(plain.red[i] * 257);
    KXCMSConvert(*colours_, wide, planes, width);
    plain.correct(static_cast<std::uint16_t*>(planes), width);
}
