#pragma once
// Lines are planar: all samples of plane 0, then plane 1, alpha last, no gaps. 8 bits: a byte; 16 bits: a word in host
// order; 1 bit: eight pixels a byte, the first one in the top bit, spare bits 0. A screened plate of b bits is b planes
// of 1 bit. Everything here is pure; two lines of one depth may be one buffer. Blocks of lines work like single
// ones: the shorter of two blocks counts.

#include "kxlib/colour/colourspace.h"

#include <cstddef>
#include <cstdint>
#include <memory>

constexpr unsigned SCANLINE_ALPHA = 0x80;           // the last plane is alpha
constexpr unsigned SCANLINE_PREMULTIPLIED = 0x100;  // the colours are multiplied by it
constexpr unsigned SCANLINE_PREMULTIPLIED_ALPHA = SCANLINE_ALPHA | SCANLINE_PREMULTIPLIED;

// One line, or a block of lines one after the other. Set up in place over any pixels, or owner of its own.
// A copy is another view of the same pixels.
struct SCANLINEBUF {
    unsigned width = 0, bits = 8;  // bits a sample: 1, 8, 16
    unsigned channels = 1;         // planes, alpha included
    unsigned fill = 0;             // byte of an empty colour sample: 0 or 255
    unsigned flags = 0;            // SCANLINE_
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    unsigned lines = 1;
    std::uint8_t* pixels = nullptr;
    std::shared_ptr<std::uint8_t[]> memory = {};  // only where the pixels are its own

    unsigned bytes_per_sample() const { return bits == 16 ? 2 : 1; }
    std::size_t bytes_per_plane_line() const { return (std::size_t{width} * bits + 7) / 8; }
    std::size_t bytes_per_pixel() const { return std::size_t{bytes_per_sample()} * channels; }
    std::size_t bytes_per_line() const { return bytes_per_plane_line() * channels; }
    std::uint8_t* plane(unsigned channel) const { return pixels + channel * bytes_per_plane_line(); }
    SCANLINEBUF line(unsigned number) const  // a view, which lives as long as the pixels do
    {
        return {width, bits, channels, fill, flags, colourspace, 1, pixels + number * bytes_per_line()};
    }
};

// Pixels of its own in that format: 64-byte aligned, 64 spare bytes behind them, cleared.
std::unique_ptr<SCANLINEBUF> scanlinebufAlloc(SCANLINEBUF format);

inline bool scanlinebufHaveAlpha(const SCANLINEBUF& line) { return line.flags & SCANLINE_ALPHA; }
// the file's alpha_flags
inline unsigned scanlinebuf_OVIMGAlphaFlags(const SCANLINEBUF& line)
{
    return line.flags & SCANLINE_PREMULTIPLIED_ALPHA;
}
// planes without alpha
inline unsigned scanlinebufColours(const SCANLINEBUF& line)
{
    return line.channels - (scanlinebufHaveAlpha(line) ? 1 : 0);
}

// Colour to the fill value, but a* and b* to their middle, where white is; alpha to 0.
void scanlinebufClear(SCANLINEBUF&);

// Converts the depth; 0 and full scale stay exact. A narrower source leaves the rest of the destination; -1 when the
// planes differ in number. Dithering of 16 bits to 8 is a fixed pattern of column and line (`line` is that of the first
// one), so blocks and single lines give the same bytes.
int scanlinebufCopy(SCANLINEBUF& to, const SCANLINEBUF& from, unsigned line = 0);

// Also onto a 1-bit plane (set from half scale on); a source without alpha counts as opaque. -1: no alpha in `to`.
int scanlinebufCopyAlpha(SCANLINEBUF& to, const SCANLINEBUF& from);

// Both lines have one format. The mirror turns alpha too.
void scanlinebufNegativeTo_KeepAlpha(SCANLINEBUF& to, const SCANLINEBUF& from);
void scanlinebufMirrorTo(SCANLINEBUF& to, const SCANLINEBUF& from);
inline void scanlinebufNegative(SCANLINEBUF& line) { scanlinebufNegativeTo_KeepAlpha(line, line); }

// Do nothing when SCANLINE_PREMULTIPLIED already says so; alpha 0 gives the fill value.
void scanlinebufPremultiplyAlpha(SCANLINEBUF&);
void scanlinebufUnpremultiplyAlpha(SCANLINEBUF&);

// Colour x alpha + background x (1 - alpha). `onto` is opaque, of the same depth and has one plane fewer, else -1.
int scanlinebufCompose(SCANLINEBUF& onto, const SCANLINEBUF& from);

// All colour samples empty. Stages answer a blank line with one made before.
bool scanlinebufIsBlank(const SCANLINEBUF&);
